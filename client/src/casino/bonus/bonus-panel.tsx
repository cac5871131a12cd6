/*
 * Shows what a player can do with casino bonuses at the moment: claim free spins, enter a promo
 * code, turn the wheel, or follow and give up what already runs. `Panel` picks the blocks from the
 * state `b` and owns the two sheets, one for the code and one for the wheel; a code that is
 * accepted leads from the first to the second. Actions go to the server, and `onChanged` then
 * tells the owner that the state may be different. `FreeSpinsBar` stands apart from the panel and
 * needs just the bonus and the list of games.
 */
import type { AsideWinnings, CasinoBonus, CasinoBonusState, CasinoGame } from "@contract/casino.ts"
import { type ReactNode, useEffect, useRef, useState } from "react"
import { fmtDayMonth } from "@/core/base/dates.ts"
import { readKey, writeKey } from "@/core/base/storage.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useOneEffect } from "@/core/hooks/use-one-effect.ts"
import { api } from "@/core/net/api.ts"
import { Sheet, useToast } from "@/core/ui/kit.ts"
import { Figures } from "@/wallet/shared/figures.tsx"
import { COIN, fmtVlm } from "@/wallet/shared/money.ts"
import { isSlot } from "../games.ts"
import type { ChooseSlot } from "../play-rules.ts"
import { Bar } from "../status/status.tsx"
import css from "./bonus.module.css"
import { CasinoPromoEntry } from "./casino-promo-entry.tsx"
import { useCancelBonus } from "./use-cancel-bonus.ts"
import { WelcomeWheel } from "./welcome-wheel.tsx"

export interface BonusPanelProps {
  b: CasinoBonusState | null
  games: CasinoGame[]
  /**
   * Used solely to keep the mark "already asked for a code" separate for each user of the same
   * device.
   */
  userId: number | undefined
  onPlay: (game: CasinoGame) => void
  onChooseSlot: ChooseSlot
  onChanged: () => void
  /** Shows only the offers that can still be taken. */
  offersOnly?: boolean
  /** Another question is open: the promo code is asked for after it. */
  waits?: boolean
}

/**
 * Keeps the null check outside `Panel`, whose hooks must run on every render and need a state.
 */
export const BonusPanel = ({ b, ...rest }: BonusPanelProps) => b && <Panel b={b} {...rest} />

/**
 * Each block has its own condition, so several can show together. The free spins offer needs both
 * `bonus` and `aside` to be empty; the wheel and the promo button need just `bonus` to be empty.
 * `offersOnly` takes away the current bonus, the waiting winnings and the queue, but not the
 * sheets.
 */
function Panel(props: BonusPanelProps & { b: CasinoBonusState }) {
  const { b, games, userId, onPlay, onChooseSlot, onChanged, offersOnly = false, waits = false } = props
  const { bonus, aside, queued = [], welcome, wheel } = b
  const toast = useToast()
  const once = useOneEffect()
  const cancelBonus = useCancelBonus(b, onChanged)
  // Lives in the device's storage and outlasts a reload. It holds back just the automatic
  // question: the promo button ignores it.
  const askedKey = `vm_casino_promo_asked_${userId ?? ""}`
  const [isAsking, setAsking] = useState(false)
  const [isWheelOpen, setWheelOpen] = useState(false)

  // The question for a promo code opens by itself only if it was due when the panel opened.
  const [isDue, setDue] = useState(() => wheel?.can_promo === true && !readKey(askedKey))
  // While `waits` is true, `isDue` stays set, and the effect runs again when `waits` changes.
  // Clearing `isDue` before opening makes this happen once per mount; otherwise a later change of
  // `waits` would open the sheet again after the person had closed it.
  useEffect(() => {
    if (!isDue || waits) return
    setDue(false)
    setAsking(true)
  }, [isDue, waits])

  // A code can count although its answer was lost.
  const endAsking = () => {
    // Every way out of the question comes through here: closing the sheet, saying no, and an
    // accepted code. The mark is therefore written even when no code was entered.
    writeKey(askedKey, "1")
    setAsking(false)
    onChanged()
  }

  // The steps after the request wait for it to resolve, so the slots are offered only once the
  // spins have been credited. `once` is given the path as its key and supplies the `idemKey` that
  // goes with the request.
  const [claim, isClaiming] = useAction(async () => {
    const path = "/api/casino/welcome/claim"
    await once(path, (idemKey) => api(path, { method: "POST", idemKey }))
    toast("Фриспины начислены — выберите слот: все фриспины будут в нём", "success")
    onChanged()
    onChooseSlot("bonus")
  })

  // Cancelling is one shared function: the blocks differ in the id and in the sentence about what
  // is lost.
  return (
    <>
      {welcome?.can && !bonus && !aside && (
        <Block icon="🎰" title={`${welcome.spins} фриспинов за регистрацию`} isOffer>
          <p>
            По {fmtVlm(welcome.spin_value)} {COIN} в одном слоте на ваш выбор (первый фриспин закрепляет слот),{" "}
            {welcome.days} дн. Выигрыш (до {fmtVlm(welcome.win_cap)} {COIN}) потом отыгрывается ставками своих денег в
            слотах ×{welcome.wager_x} — и до {fmtVlm(welcome.cap)} {COIN} приходят на основной баланс.
          </p>
          <button type="button" className="btn amber" disabled={isClaiming} onClick={() => void claim()}>
            Забрать фриспины
          </button>
        </Block>
      )}
      {!offersOnly && aside && <Aside aside={aside} onChooseSlot={onChooseSlot} onCancel={cancelBonus} />}
      {!offersOnly &&
        queued.map(({ id, title, cash, wager_need, cap }) => (
          <Block key={id} icon="🕓" title={`${title}: ${fmtVlm(cash)} ${COIN} — в очереди`}>
            <p>
              Начнётся, когда закончится текущий бонус. Отыгрыш {fmtVlm(wager_need)} {COIN}, на основной баланс — до{" "}
              {fmtVlm(cap)} {COIN}.
            </p>
            <button
              type="button"
              className="btn ghost sm"
              onClick={() => void cancelBonus(id, "Бонус в очереди не начнётся.")}
            >
              Отказаться
            </button>
          </Block>
        ))}
      {wheel?.can && !bonus && (
        <button type="button" className={css.wheelCard} onClick={() => setWheelOpen(true)}>
          <span aria-hidden="true">🎡</span>
          <span>
            <b>Приветственное колесо — крутите!</b>
            <small>Ваш промокод {wheel.promo}: до 250 USDT VLM бонусом или до 200 фриспинов. Один раз.</small>
          </span>
        </button>
      )}
      {wheel?.can_promo && !bonus && (
        <button type="button" className="btn ghost block" onClick={() => setAsking(true)}>
          🎟 Есть промокод? Введите — получите приветственное колесо
        </button>
      )}
      {!offersOnly && bonus && (
        <Current b={b} bonus={bonus} games={games} onPlay={onPlay} onChooseSlot={onChooseSlot} onCancel={cancelBonus} />
      )}
      <Sheet open={isAsking} title="Есть промокод?" onClose={endAsking}>
        <CasinoPromoEntry
          onNo={endAsking}
          onApplied={() => {
            // Closes the question first, so that the wheel's sheet takes its place and doesn't
            // open on top of it.
            endAsking()
            setWheelOpen(true)
          }}
        />
      </Sheet>
      <WheelSheet
        b={b}
        open={isWheelOpen}
        onClose={() => {
          // The wheel's own `onDone` does nothing here, so closing the sheet is the moment at
          // which the owner is told to look for the prize.
          setWheelOpen(false)
          onChanged()
        }}
      />
    </>
  )
}

function WheelSheet({ b, open, onClose }: { b: CasinoBonusState; open: boolean; onClose: () => void }) {
  // The prize changes the state at once: the wheel goes on turning to it.
  const known = useRef(b.wheel?.drum)
  // Overwritten only when the new state brings a drum. After the prize the state may come without
  // one, and the ref then still holds the last drum, so the wheel stays mounted. Keeping it in a
  // ref and not in state avoids another render.
  known.current = b.wheel?.drum ?? known.current
  // Undefined until a first drum has been seen; the sheet then shows its text without a wheel.
  const drum = known.current
  return (
    // Tall: the word that the code was taken stands below the wheel's button.
    <Sheet open={open} tall title="Приветственное колесо" onClose={onClose}>
      <div className={css.promo}>
        {drum && <WelcomeWheel prizes={drum} onDone={() => {}} />}
        <p>
          Приз — бонус: его отыгрывают в слотах ×{b.terms?.wager_x}, потом он переходит на основной баланс. Подробно — в
          карточке бонуса после вращения.
        </p>
      </div>
    </Sheet>
  )
}

/**
 * `isOffer` marks something the player can still take or use and adds the offer style; the other
 * blocks describe what is already under way.
 */
interface BlockProps {
  icon: string
  title: string
  isOffer?: boolean
  children: ReactNode
}

/**
 * The icon is hidden from screen readers, because the title beside it carries the meaning.
 */
const Block = ({ icon, title, isOffer, children }: BlockProps) => (
  <section className={isOffer ? `${css.block} ${css.offer}` : css.block}>
    <h3>
      <span aria-hidden="true">{icon}</span> {title}
    </h3>
    {children}
  </section>
)

/**
 * A need of 0 gives an empty bar instead of a division by zero; 30 of 120 gives 0.25. The share
 * isn't capped here, so `Bar` is handed more than 1 when `done` passes `need`.
 */
const Progress = ({ name, done, need }: { name: string; done: number; need: number }) => (
  <div className={css.progress}>
    <span>{name}</span>
    <b>
      {fmtVlm(done)} из {fmtVlm(need)} {COIN}
    </b>
    <Bar share={need > 0 ? done / need : 0} />
  </div>
)

interface AsideProps {
  aside: AsideWinnings
  onChooseSlot: ChooseSlot
  /**
   * Without `lost`, the cancel hook falls back to its general sentence about the bonus balance and
   * the free spins. Callers here drop the promise with `void`.
   */
  onCancel: (id: number, lost?: string) => Promise<boolean>
}

/**
 * The title names the full winnings, while the text promises no more than the cap: with 80 won and
 * a cap of 50, the title says 80 and the text 50. The button opens the slots in real mode, since
 * only stakes of own money count.
 */
function Aside({ aside, onChooseSlot, onCancel }: AsideProps) {
  const { id, won, cap, done, need, wager_x, expires_at } = aside
  return (
    <Block icon="⏳" title={`Выигрыш с фриспинов ждёт: ${fmtVlm(won)} ${COIN}`}>
      <Progress name="Ставки своими деньгами в слотах" done={done} need={need} />
      <p>
        Отыгрыш ×{wager_x}: ставки в слотах с основного баланса до {fmtDayMonth(expires_at)}. Столы, риск-игра и игра на
        бонус не считаются. Когда наберётся, {fmtVlm(Math.min(won, cap))} {COIN} придут на основной баланс.
      </p>
      <div className={css.buttons}>
        <button type="button" className="btn primary sm" onClick={() => onChooseSlot("real")}>
          К слотам
        </button>
        <button
          type="button"
          className="btn ghost sm"
          onClick={() => void onCancel(id, "Выигрыш с фриспинов пропадёт.")}
        >
          Отказаться
        </button>
      </div>
    </Block>
  )
}

/**
 * Built from the neighbouring props, so that a change to a handler's type reaches all three
 * components at once.
 */
interface CurrentProps extends Omit<AsideProps, "aside">, Pick<BonusPanelProps, "games" | "onPlay"> {
  b: CasinoBonusState
  bonus: CasinoBonus
}

/**
 * A ready bonus swaps the progress, the deadline and the play button for `Ready`. Giving up and
 * the explanation stay available in both cases.
 */
function Current({ b, bonus, games, onPlay, onChooseSlot, onCancel }: CurrentProps) {
  const [isExplained, setExplained] = useState(false)
  const { source, status, spins_left, spin_value, game_id, wagered, wager_need, cap } = bonus
  // Set only if free spins are left, a slot has been fixed, and that slot is found in `games`.
  // Then the button starts that game directly; otherwise it leads to choosing a slot, which is
  // also the way when the spins are used up and just the wagering remains.
  const bound = spins_left > 0 && game_id ? games.find((game) => game.id === game_id && isSlot(game)) : undefined
  // For a welcome bonus the balance is what the spins have won so far, so its label differs and
  // the rule about the bonus balance is left out.
  const isWelcome = source === "welcome"
  return (
    <Block icon="🎁" title={bonus.title || "Приветственный бонус"}>
      <Figures
        of={[
          { label: isWelcome ? "выиграно на фриспинах" : "бонусный баланс", value: fmtVlm(bonus.balance) },
          source === "deposit"
            ? { label: "ваше пополнение", value: fmtVlm(bonus.deposit) }
            : { label: `фриспинов${spins_left > 0 ? ` по ${fmtVlm(spin_value)}` : ""}`, value: spins_left },
          { label: "можно вывести", value: `до ${fmtVlm(cap)}` },
        ]}
      />
      {status === "ready" ? (
        <Ready bonus={bonus} />
      ) : (
        <>
          {wager_need > 0 && <Progress name="Отыгрыш" done={wagered} need={wager_need} />}
          {spins_left > 0 && <p>{spinsText(b, bonus, bound?.title)}</p>}
          <p>
            До {fmtDayMonth(bonus.expires_at)}.{" "}
            {isWelcome
              ? "Фриспины — только в слотах, без покупки бонусов."
              : `На бонус — только слоты, ставка от ${fmtVlm(bonus.min_stake)} до ${b.terms?.max_bet} ${COIN}, без покупки бонусов. Когда на бонусном балансе останется меньше минимальной ставки, бонус закроется.`}
          </p>
          <button type="button" className="btn amber" onClick={() => (bound ? onPlay(bound) : onChooseSlot("bonus"))}>
            {spins_left > 0 ? "Крутить фриспины" : "Играть на бонус"}
          </button>
        </>
      )}
      <div className={css.buttons}>
        <button
          type="button"
          className="btn ghost sm"
          aria-expanded={isExplained}
          onClick={() => setExplained(!isExplained)}
        >
          {isExplained ? "Скрыть" : "Как это работает"}
        </button>
        <button type="button" className="btn ghost sm" onClick={() => void onCancel(bonus.id)}>
          Отказаться
        </button>
      </div>
      {isExplained && <p>{explain(b, bonus)}</p>}
    </Block>
  )
}

/**
 * Tells what still holds up the transfer, according to `waits`. With a value other than the three
 * handled below, or none, only the line about the completed wagering shows.
 */
function Ready({ bonus }: { bonus: CasinoBonus }) {
  // Missing amounts count as 0. With `own_need` 50 and `own_done` 20, the text asks for stakes of
  // 30 more.
  const { waits, balance, cap, own_need = 0, own_done = 0 } = bonus
  // No more than the cap moves: a balance of 120 with a cap of 100 announces 100.
  const moves = `${fmtVlm(Math.min(balance, cap))} ${COIN}`
  return (
    <p>
      <b>Отыгрыш выполнен ✅</b>{" "}
      {waits === "own" &&
        `Чтобы перевести ${moves} на основной баланс, сделайте в казино ставок на свои деньги ещё на ${fmtVlm(Math.max(0, own_need - own_done))} ${COIN} — перевод придёт сразу.`}
      {(waits === "box" || waits === "limit") &&
        `${moves} переведём на основной баланс в ближайшее время — автоматически, придёт уведомление.`}
    </p>
  )
}

/**
 * `bound` is the title of the fixed slot. When it is undefined, the text warns that the first spin
 * will fix one.
 */
function spinsText({ welcome, terms }: CasinoBonusState, bonus: CasinoBonus, bound: string | undefined): string {
  const stake = `Фриспины — ставка ровно ${fmtVlm(bonus.spin_value)} ${COIN}`
  // The two kinds of spins pay out differently: welcome winnings are collected up to `win_cap` and
  // then wagered with own money, the others go to the bonus balance and have a multiplier of their
  // own.
  if (bonus.source === "welcome") {
    const where = bound ? `в слоте «${bound}»` : "в одном слоте: первый фриспин закрепит его"
    return `${stake} ${where}. Выигрыш (до ${fmtVlm(bonus.win_cap)} ${COIN}) ждёт до конца фриспинов, потом отыгрывается ставками своих денег в слотах ×${welcome?.wager_x}.`
  }
  const where = bound ? `в «${bound}»` : "в одном слоте (первый фриспин закрепит его)"
  return `${stake} ${where}; выигрыш с них — на бонусный баланс, отыгрыш ×${terms?.fs_wager_x}.`
}

/**
 * One text per way of earning the bonus. The two special sources return early, so the last text
 * serves any other source.
 */
function explain({ welcome, terms }: CasinoBonusState, bonus: CasinoBonus): string {
  const { source, spin_value, win_cap, cap, wager_need, expires_at, min_stake } = bonus
  if (source === "welcome") {
    return `Фриспины крутятся в одном слоте: первый фриспин закрепляет его, остальные — только там. Вверху выберите «Бонус» — каждый спин ставкой ${fmtVlm(spin_value)} ${COIN} оплачивает казино. Всё выигранное (до ${fmtVlm(win_cap)} ${COIN}) копится и после последнего фриспина ждёт в бонусах. Чтобы забрать его, сделайте за ${welcome?.days} дн. ставки своими деньгами в слотах на ×${welcome?.wager_x} от выигрыша — тогда до ${fmtVlm(cap)} ${COIN} придут на основной баланс. Столы, риск-игра и игра на бонус в отыгрыш не идут.`
  }
  // Here the cap is described as the amount of the deposit, so `cap` is printed where the text
  // speaks of that amount.
  if (source === "deposit") {
    return `Бонус лежит на отдельном бонусном балансе — ваше пополнение на основном балансе он не трогает, выводить свои деньги можно как обычно. Играйте на бонус в любом слоте: вверху выберите «Бонус». Бонус нужно прокрутить ставками на ${fmtVlm(wager_need)} ${COIN} (ставка до ${terms?.max_bet} ${COIN}, без покупки бонусов) до ${fmtDayMonth(expires_at)} — тогда остаток, но не больше суммы пополнения (${fmtVlm(cap)} ${COIN}), перейдёт на основной баланс. Если бонусный баланс закончится раньше — бонус закроется.`
  }
  return `Бонус лежит на отдельном бонусном балансе — вывести его сразу нельзя, ваш основной баланс он не трогает. Играйте на него в любом слоте лобби: вверху выберите «Бонус» — игры открываются как обычно, ставки идут с бонусного баланса. Бонусные деньги нужно прокрутить ставками на сумму ×${terms?.wager_x} от бонуса, выигрыш с фриспинов — ×${terms?.fs_wager_x}. Когда отыгрыш выполнен и вы сделали ставок на свои хотя бы на ${terms?.own_bets} ${COIN}, бонусный баланс (до ${fmtVlm(cap)} ${COIN}) переходит на основной — его можно выводить. Срок — ${terms?.days} дней. Если на бонусном балансе осталось меньше минимальной ставки (${fmtVlm(min_stake)} ${COIN}) и отыгрыш не выполнен — бонус закрывается, придёт уведомление.`
}

/**
 * Accepts null and undefined, so that a caller can pass the bonus on without checking it first.
 */
interface FreeSpinsProps extends Pick<BonusPanelProps, "games" | "onPlay" | "onChooseSlot"> {
  bonus: CasinoBonus | null | undefined
}

/** Reminds of the free spins above the games. */
export function FreeSpinsBar({ bonus, games, onPlay, onChooseSlot }: FreeSpinsProps) {
  // One test for several cases: a missing bonus has no status and leaves here too, so the lines
  // below can rely on `bonus` being there.
  if (bonus?.status !== "active" || !(bonus.spins_left > 0)) return null
  // A fixed game that isn't in `games` counts as not fixed, and the bar then asks for a slot
  // instead of starting one.
  const bound = bonus.game_id ? games.find(({ id }) => id === bonus.game_id) : undefined
  // Counts the spins left, unlike the card on the bonus page, which counts those played: after 5
  // of 20 this says 15 of 20.
  const title = `Фриспины: ${bonus.spins_left} из ${bonus.spins_total} · ставка ${fmtVlm(bonus.spin_value)} ${COIN}`
  return (
    <Block icon="🎰" title={title} isOffer>
      <p>
        {bound
          ? `Все фриспины — в слоте «${bound.title}». В других слотах они не крутятся.`
          : "Выберите один слот: первый фриспин закрепит его, и все остальные будут только в нём."}
      </p>
      <button type="button" className="btn amber sm" onClick={() => (bound ? onPlay(bound) : onChooseSlot("bonus"))}>
        {bound ? `Крутить в «${bound.title}»` : "Выбрать слот"}
      </button>
    </Block>
  )
}
