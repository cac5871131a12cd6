const LINE = "#141418"

/** The face of the voice assistant, a program of its own for Windows. */
export function AssistantLogo({ size = 64 }: { size?: number }) {
  return (
    <svg width={size} height={size} viewBox="0 0 100 100" stroke={LINE} aria-hidden="true">
      <path d="M50 6L94 88H6Z" fill="#5aa53c" strokeWidth={5} strokeLinejoin="round" />
      <ellipse cx={50} cy={58} rx={17} ry={12} fill="#fbf6d6" strokeWidth={4} />
      <circle cx={50} cy={58} r={7.5} fill="#ffd23f" strokeWidth={3} />
      <ellipse cx={50} cy={58} rx={2.5} ry={5} fill={LINE} stroke="none" />
    </svg>
  )
}
