/*
 * Decides what happens between a tap on a casino game and its open frame. `play` asks `decidePlay`
 * for a verdict and acts on it, `launch` opens the frame, and `windows` holds the frame and the
 * consent sheet for the caller to render. A game that runs into unaccepted rules moves from `open`
 * to `wanted` and back once they are accepted. Closing a frame reloads the summary, so that the
 * balance follows what was played.
 */
import type { CasinoGame } from "@contract/casino.ts"
import { useState } from "react"
import { readKey, writeKey } from "@/core/base/storage.ts"
import { useMounted } from "@/core/hooks/use-mounted.ts"
import { askConfirm, useToast } from "@/core/ui/kit.ts"
import { needVlm } from "@/wallet/shared/need-vlm.ts"
import { GameFrame } from "./frame/game-frame.tsx"
import { pushRecent } from "./game-lists.ts"
import { ConsentSheet } from "./legal/consent-sheet.tsx"
import { decidePlay, type PlayMode } from "./play-rules.ts"
import type { CasinoData } from "./use-casino-data.ts"

const LATER = "vm_consent_later"

interface OpenGame {
  game: CasinoGame
  mode: PlayMode
}

export type Play = ReturnType<typeof usePlay>

/** Opens one game at a time, on the balance that the player has chosen, once the rules are accepted. */
export function usePlay({ summary, reload, setSummary }: CasinoData, games: CasinoGame[]) {
  const toast = useToast()
  const isMounted = useMounted()
  const [open, setOpen] = useState<OpenGame | null>(null)
  /** The service wants the rules accepted; then this game goes on. */
  const [wanted, setWanted] = useState<OpenGame | null>(null)
  // Kept in the session storage, so putting the rules off lasts for the browser tab's session and
  // not beyond it.
  const [isLater, setLater] = useState(() => readKey(LATER, "sessionStorage") === "1")
  const [purse, setPurse] = useState<PlayMode | null>(null)
  // An active bonus is the default purse: with `purse` still null this is true. Only the explicit
  // choice "real" turns it off.
  const onBonus = summary.bonus?.bonus?.status === "active" && purse !== "real"
  // A wanted game brings the sheet up even after "later" was chosen, for without consent it can't
  // go on.
  const isAsked = wanted !== null || (summary.consent.needed && !isLater)

  const launch = (game: CasinoGame, mode: PlayMode) => {
    pushRecent(game.id)
    setOpen({ game, mode })
  }
  const play = async (game: CasinoGame) => {
    const verdict = decidePlay(game, summary, games, onBonus)
    if (verdict.say) toast(verdict.say, "info")
    if (verdict.need) needVlm(null, { need: verdict.need })
    // The question is asked only if the verdict would open the game at all.
    if (!verdict.open || (verdict.ask && !(await askConfirm(verdict.ask)))) return
    // The page may have been left while the question stood open.
    if (isMounted()) launch(game, verdict.open)
  }
  const playBonus = (game: CasinoGame) => {
    setPurse("bonus")
    launch(game, "bonus")
  }

  const windows = (
    <>
      {open && (
        <GameFrame
          key={`${open.game.id} ${open.mode}`}
          {...open}
          onClose={(closed) => {
            // The frame goes at once; the reload waits for `closed`.
            setOpen(null)
            // Asked for earlier, the balance would still lack what the last round has won.
            void closed.then(reload)
          }}
          onSwitchReal={
            open.mode === "bonus"
              ? (game, closed) => {
                  // The purse is switched too, so that games opened after this one also run on
                  // real money. The new mode changes the frame's `key`, which mounts a fresh frame
                  // instead of reusing the bonus one.
                  setPurse("real")
                  setOpen({ game, mode: "real" })
                  void closed.then(reload)
                }
              : undefined
          }
          onNeedConsent={() => {
            setOpen(null)
            setWanted(open)
          }}
        />
      )}
      {isAsked && (
        <ConsentSheet
          consent={summary.consent}
          onAccepted={({ refreshed, ...consent }) => {
            setSummary((old) => ({ ...old!, consent }))
            // The sheet now has the newer consent to show, and `wanted` stays set, so the game
            // still waits for its acceptance.
            if (refreshed) return
            setWanted(null)
            if (wanted) setOpen(wanted)
          }}
          onClose={() => {
            // Forgetting the wanted game is needed as well: `isAsked` would otherwise hold the
            // sheet open in spite of `isLater`.
            setWanted(null)
            setLater(true)
            writeKey(LATER, "1", "sessionStorage")
          }}
        />
      )}
    </>
  )
  return { play, playBonus, onBonus, setPurse, hasWindow: isAsked || open !== null, windows }
}
