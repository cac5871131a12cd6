import { useId } from "react"
import { cls } from "./cls.ts"
import type { Face } from "./person.ts"
import css from "./premium-star.module.css"

export interface PremiumStarProps {
  user?: Face | null
  size?: number
  className?: string
}

export function PremiumStar({ user, size = 16, className }: PremiumStarProps) {
  const id = useId().replaceAll(":", "")
  if (!user?.premium) return null
  return (
    <svg
      className={cls(css.star, className)}
      width={size}
      height={size}
      viewBox="0 0 24 24"
      role="img"
      aria-label="Premium"
    >
      <title>Vellomirk Premium</title>
      <defs>
        <linearGradient id={id} x1="0" y1="0" x2="1" y2="1">
          <stop offset="0" stopColor="#ffe9a0" />
          <stop offset="0.45" stopColor="#ffd24a" />
          <stop offset="1" stopColor="#e89a12" />
        </linearGradient>
      </defs>
      <path
        d="M12 1.9l3.05 6.5 7.1.9-5.22 4.9 1.34 7.04L12 17.8l-6.27 3.44 1.34-7.04L1.85 9.3l7.1-.9z"
        fill={`url(#${id})`}
        stroke="#c47d08"
        strokeWidth="0.7"
        strokeLinejoin="round"
      />
    </svg>
  )
}
