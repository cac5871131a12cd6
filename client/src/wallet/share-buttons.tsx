import { cutSum } from "./shared/money.ts"
import css from "./wallet.module.css"

const SHARES = { "25%": 0.25, "50%": 0.5, Всё: 1 }

interface ShareProps {
  shares: (keyof typeof SHARES)[]
  /** The balance; undefined until it is loaded. */
  of: number | undefined
  digits: number
  onPick: (text: string) => void
}

/** Parts of what there is, never more than that. */
export function ShareButtons({ shares, of, digits, onPick }: ShareProps) {
  return (
    <div className={css.shares}>
      {shares.map((name) => (
        <button
          key={name}
          type="button"
          className="btn ghost sm"
          disabled={of === undefined}
          // As it is typed: a very small sum would else read "1e-6".
          onClick={() =>
            onPick(
              cutSum((of ?? 0) * SHARES[name], digits)
                .toFixed(digits)
                .replace(/\.?0+$/, ""),
            )
          }
        >
          {name}
        </button>
      ))}
    </div>
  )
}
