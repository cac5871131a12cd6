/*
 * Draws the burst of a reaction around a point of the window: a glow, three rings, 28 flying
 * particles and the emoji itself. The emoji chooses a palette, and the palette chooses a set of
 * particles that is computed on first use and kept. This code only sets positions, colours, sizes
 * and timings as styles and CSS variables; the movement is left to the style sheet.
 */
import type { CSSProperties } from "react"
import { cls } from "@/core/ui/cls.ts"
import css from "./reaction-burst.module.css"

/** The first colours the flash, the first three the rings, all of them the particles. */
const BURST_PALETTES: Partial<Record<string, readonly string[]>> = {
  "❤️": ["#ff4d6d", "#ff8fa3", "#ffd166", "#fff"],
  "👍": ["#3ddc84", "#4fc3f7", "#ffd86b", "#fff"],
  "🔥": ["#ff6b35", "#ffd166", "#ff3d00", "#fff3b0"],
  "😂": ["#ffd86b", "#ff9f1c", "#3ddc84", "#fff"],
  "😮": ["#7c4dff", "#4fc3f7", "#ffd86b", "#fff"],
  "😢": ["#4fc3f7", "#7c4dff", "#b3e5fc", "#fff"],
  "🦎": ["#3ddc84", "#1b8a4a", "#ffd86b", "#fff"],
  "🪙": ["#ffd86b", "#f2a516", "#fff3b0", "#fff"],
}
const DEFAULT_BURST_PALETTE: readonly string[] = [
  "#3ddc84",
  "#f7b93d",
  "#ff5d73",
  "#7c4dff",
  "#4fc3f7",
  "#ffd86b",
  "#ff8a65",
  "#fff",
]

const PARTICLES = 28
/**
 * Dealt out in turn by id, so 28 particles make 7 of each kind.
 */
const KINDS = ["mini", "dot", "spark", "shard"] as const
/** Smallest and largest, px. */
const SIZES = { mini: [16, 26], dot: [5, 11], spark: [12, 19], shard: [8, 14] } as const

interface Particle {
  id: number
  kind: (typeof KINDS)[number]
  style: CSSProperties
}

/**
 * A random number from the first bound up to the second.
 */
const between = ([from, to]: readonly [number, number]) => from + Math.random() * (to - from)

function makeParticle(id: number, palette: readonly string[]): Particle {
  const kind = KINDS[id % KINDS.length]!
  // Spread evenly, about 12.9 degrees apart, then shifted by up to 9 either way so that the circle
  // looks uneven. The result is in radians for Math.cos and Math.sin.
  const angle = ((id / PARTICLES) * 360 + between([-9, 9])) * (Math.PI / 180)
  const distance = between([70, 160])
  const size = between(SIZES[kind])
  // Dots and shards are empty boxes and need a width and height; the other two kinds are
  // characters, sized by their font.
  const isBox = kind === "dot" || kind === "shard"
  // Particle 7 of 28 sits at 90 degrees, straight down on the screen: at distance 100 and without
  // the shift, --dx is 0 and --dy is 100 - 36 = 64px. The longest delay and duration add up to
  // 1.49 s.
  const style = {
    "--dx": `${Math.cos(angle) * distance}px`,
    // The whole burst leans upwards.
    "--dy": `${Math.sin(angle) * distance - 36}px`,
    "--spin": `${between([-360, 360])}deg`,
    color: palette[id % palette.length],
    animationDelay: `${between([0, 0.14])}s`,
    animationDuration: `${between([0.85, 1.35])}s`,
    ...(isBox ? { width: size, height: size } : { fontSize: size }),
  }
  return { id, kind, style }
}

/**
 * Keyed by the palette array itself, not its colours, so it works because the palettes are
 * constants of this module. An array built anew for each call would never be found and would add
 * an entry every time.
 */
const made = new Map<readonly string[], Particle[]>()

function particlesOf(palette: readonly string[]): Particle[] {
  const known = made.get(palette)
  // The same styles on every draw: new random values in a rerender would make running particles
  // jump.
  if (known) return known
  const particles = Array.from({ length: PARTICLES }, (_, id) => makeParticle(id, palette))
  made.set(palette, particles)
  return particles
}

interface Props {
  emoji: string
  /** Its middle, px of the window. */
  x: number
  y: number
  big?: boolean
}

/** A reaction that bursts. It is over after some 1.5 s; whoever drew it takes it away. */
export function ReactionBurst({ emoji, x, y, big = false }: Props) {
  // An emoji without a palette of its own gets the default one, and all such emoji share one set
  // of particles.
  const palette = BURST_PALETTES[emoji] ?? DEFAULT_BURST_PALETTE
  return (
    <div className={cls(css.burst, big && css.big)} style={{ left: x, top: y }} aria-hidden="true">
      <i className={css.glow} style={{ color: palette[0] }} />
      {palette.slice(0, 3).map((color) => (
        <i key={color} className={css.ring} style={{ color }} />
      ))}
      {particlesOf(palette).map(({ id, kind, style }) => (
        <i key={id} className={cls(css.particle, css[kind])} style={style}>
          {kind === "mini" ? emoji : kind === "spark" ? "✦" : null}
        </i>
      ))}
      <span className={css.copy}>{emoji}</span>
      <span className={css.copy}>{emoji}</span>
      <b className={css.emoji}>{emoji}</b>
    </div>
  )
}
