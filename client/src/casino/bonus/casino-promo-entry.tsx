/*
 * Asks for a casino promo code and sends it to the server. The input is filtered while typing, the
 * button opens at the shortest allowed length, and `onApplied` runs after the server has accepted
 * the code; `onNo` leaves without a request.
 */
import { useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { useOneEffect } from "@/core/hooks/use-one-effect.ts"
import { api } from "@/core/net/api.ts"
import { inPage } from "@/core/ui/in-page.ts"
import { useToast } from "@/core/ui/kit.ts"
import { VERBATIM } from "@/core/ui/verbatim.ts"
import css from "./bonus.module.css"

const LONGEST = 20
const SHORTEST = 4

export function CasinoPromoEntry({ onApplied, onNo }: { onApplied: () => void; onNo: () => void }) {
  const toast = useToast()
  const once = useOneEffect()
  const [code, setCode] = useState("")
  const [apply, busy] = useAction(async () => {
    // The code itself is the key for `once`, so another code counts as another action.
    await once(code, (idemKey) => api("/api/casino/promo", { method: "POST", body: { code }, idemKey }))
    toast("Промокод принят", "success")
    onApplied()
  })
  // Anything but Latin letters, digits and underscores is dropped before the cut to 20, so pasted
  // spaces or dashes take up no room: "ab-12 cd" becomes "ab12cd".
  return (
    <form className={css.promo} onSubmit={inPage(() => void apply())}>
      <p>
        Промокод даёт приветственное колесо: бонус до 250 USDT VLM или фриспины. Промокоды раздают партнёры Vellomirk —
        в своих каналах, блогах и на стримах. Ввести можно один раз — до первой ставки.
      </p>
      <input
        className="input"
        aria-label="Промокод"
        placeholder="ПРОМОКОД"
        value={code}
        onChange={(event) => setCode(event.target.value.replace(/\W/g, "").slice(0, LONGEST))}
        {...VERBATIM}
        autoCapitalize="characters"
      />
      <button className="btn primary block" type="submit" disabled={busy || code.length < SHORTEST}>
        Применить
      </button>
      <button type="button" className="btn ghost block" onClick={onNo}>
        Нет промокода
      </button>
    </form>
  )
}
