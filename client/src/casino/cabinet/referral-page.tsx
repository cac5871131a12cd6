/*
 * Draws the referral section of the casino cabinet from one `CasinoReferral` object, handed down
 * as `r`. Without a link it stops at a notice; with one it goes on to the invitation, the figures,
 * the conditions and the last accrual. The data belongs to the caller: the blocks at the bottom
 * report changes through `onCab` and `onChanged`, and which of them appear depends on the fields
 * the cabinet carries. The only state kept here is the short-lived "copied" mark on the
 * invitation's button.
 */
import type { CasinoReferral, ReferralCabinet, ReferrerInfo } from "@contract/partners.ts"
import { useEffect, useState } from "react"
import { canShare } from "@/core/native/share.ts"
import { copyAndTell } from "@/core/ui/copy-and-tell.ts"
import { Icon, useToast } from "@/core/ui/kit.ts"
import { SectionHead } from "../catalog/section-head.tsx"
import { fmtCasinoVlm } from "../context.tsx"
import { AgentCabinet, MyAgentCard } from "./agent-cabinet.tsx"
import { AttachReferrer } from "./attach-referrer.tsx"
import cabinet from "./cabinet.module.css"
import { CabinetFigures } from "./cabinet-figures.tsx"
import { CabinetTabs } from "./cabinet-tabs.tsx"
import { PartnerCabinet } from "./partner-cabinet.tsx"
import { PromoCodes } from "./promo-codes.tsx"
import css from "./referral.module.css"
import { shareLink } from "./share-link.ts"

/**
 * In milliseconds: the check mark stays on the copy button for 1.6 seconds.
 */
const COPIED_MS = 1600

/**
 * `onCab` hands the caller a whole cabinet, while `onChanged` only says that something is
 * different and carries no data.
 */
interface Props {
  r: CasinoReferral
  onCab: (cabinet: ReferralCabinet) => void
  onChanged: () => void
}

function Invitation({ r, link }: { r: CasinoReferral; link: string }) {
  const toast = useToast()
  const [isCopied, setCopied] = useState(false)
  // The cleanup stops the timer when the invitation goes away early. Copying again while the mark
  // is up leaves the state as it was, so the effect doesn't run again and the mark still ends 1.6
  // seconds after the first copy.
  useEffect(() => {
    if (!isCopied) return
    const timer = setTimeout(() => setCopied(false), COPIED_MS)
    return () => clearTimeout(timer)
  }, [isCopied])
  // The mark is set only after the copying has succeeded. `shareLink` gets this same function as
  // its fallback, so where sharing fails the bare link is copied, not the longer text with the
  // name.
  const copy = async () => {
    if (await copyAndTell(toast, link, "Ссылка скопирована")) setCopied(true)
  }
  // A missing or unreadable value becomes 0 and shows no notice. With "-120.5" the number is
  // negative, so the notice appears and names 120.5, the sign having been turned round.
  const carry = Number(r.carry) || 0
  return (
    <article className={css.invitation}>
      <h3>Приглашайте друзей — получайте {r.pct}%</h3>
      <small>Ссылка для друзей</small>
      <code>{link}</code>
      <div className={cabinet.actions}>
        <button type="button" className="btn amber" onClick={() => void copy()}>
          <Icon name={isCopied ? "check" : "copy"} size={18} /> {isCopied ? "Скопирована" : "Копировать"}
        </button>
        {canShare() && (
          <button
            type="button"
            className="btn ghost"
            onClick={() =>
              void shareLink(
                `Играю в Vellomirk Casino — присоединяйся: ${link}\nПри регистрации укажи, кто пригласил: @${r.handle}`,
                copy,
              )
            }
          >
            <Icon name="share" size={18} /> Поделиться
          </button>
        )}
      </div>
      <p>
        Ваше @имя: <b>@{r.handle}</b> — друг может указать его при регистрации
      </p>
      <p>
        Каждый месяц вы получаете {r.pct}% от дохода казино с игр всех приглашённых: их ставки минус их выигрыши.
        Начисление приходит 1-го числа на кошелёк, без отыгрыша — его можно сразу вывести.
      </p>
      {carry < 0 && (
        <p className="notice">
          Сейчас общий итог по друзьям в минусе на <b>{fmtCasinoVlm(-carry)}</b>: начисления продолжатся, когда он будет
          покрыт.
        </p>
      )}
    </article>
  )
}

/**
 * The titles also serve as React keys in the list, so they have to differ from each other. The
 * percentage goes only into the last step.
 */
const stepsFor = (pct: number | undefined) => [
  {
    title: "Друг регистрируется",
    text: "по вашей ссылке или указывает ваше @имя — в казино или в мессенджере Vellomirk.",
  },
  { title: "Играет на свои деньги", text: "в слоты и столы казино Vellomirk." },
  {
    title: "1-го числа — начисление",
    text: `${pct}% от дохода казино с игр всех друзей за прошлый месяц — на кошелёк, без отыгрыша.`,
  },
]

/**
 * `changes` is what remains of the props without `r`, that is the two callbacks, and it is spread
 * onto `Cabinets` at the end.
 */
export function ReferralPage({ r, ...changes }: Props) {
  // The defaults stand in for undefined only, not for null. `months` and `last` have none, because
  // their absence hides the line or the section that would show them.
  const { link, pct, invited = 0, playing = 0, expected = 0, earned = 0, months, last } = r
  // An empty link counts as none. This return leaves out the cabinets too, and below it `link` is
  // known to be a string, which `Invitation` requires.
  if (!link) {
    return (
      <>
        <CabinetTabs active="referral" />
        <p className="notice">Реферальная программа сейчас недоступна.</p>
      </>
    )
  }
  // The two counts go in as they are; the two amounts are formatted first.
  const figures = {
    Друзей: invited,
    Играют: playing,
    "Сейчас за месяц вам": fmtCasinoVlm(expected),
    "Получено всего": fmtCasinoVlm(earned),
  }
  return (
    <>
      <CabinetTabs active="referral" />
      <section>
        <SectionHead title="Реферальная программа" icon="users" />
        <div className={css.top}>
          <Invitation r={r} link={link} />
          <CabinetFigures of={figures} />
        </div>
      </section>
      <section>
        <SectionHead title="Как это работает" icon="info" />
        <ol className={cabinet.steps}>
          {stepsFor(pct).map(({ title, text }) => (
            <li key={title}>
              <div>
                <b>{title}</b>
                <p className={css.note}>{text}</p>
              </div>
            </li>
          ))}
        </ol>
        <ul className={css.notes}>
          <li>
            Доход казино с игр друзей — сумма их ставок за месяц минус их выигрыши, по всем друзьям вместе. Игра на
            бонусном балансе не считается.
          </li>
          <li>
            Если итог месяца отрицательный, начисления нет, а минус переносится: следующие месяцы сначала покрывают его.
          </li>
          {Boolean(months) && <li>Каждый приглашённый приносит начисления {months} мес. после регистрации.</li>}
          <li>Каналы и блогеры могут стать партнёрами — с повышенной долей: напишите в чат «Vellomirk».</li>
        </ul>
      </section>
      {last && (
        <section>
          <SectionHead title="Последнее начисление" icon="coin" />
          <p className={css.last}>
            За {last.month}: доход казино {fmtCasinoVlm(last.ggr)} → вам {fmtCasinoVlm(last.reward)}
            {Number(last.carry) < 0 && `, перенесено ${fmtCasinoVlm(last.carry)}`}.
          </p>
        </section>
      )}
      <Cabinets me={r.me} cab={r.cabinet ?? {}} {...changes} />
    </>
  )
}

/**
 * The callbacks are picked from `Props`, so a change of their signatures there reaches this
 * component as well.
 */
interface CabinetsProps extends Pick<Props, "onCab" | "onChanged"> {
  me: ReferrerInfo | undefined
  /**
   * The page passes an empty object when the referral has no cabinet, so each field has to be
   * checked before use.
   */
  cab: ReferralCabinet
}

/**
 * The partner block and the form for a referrer are drawn regardless of the data; the three
 * between them need their field. An empty list of promo codes is still truthy, so `PromoCodes` is
 * drawn for it too.
 */
const Cabinets = ({ me, cab, onCab, onChanged }: CabinetsProps) => (
  <section className={css.cabinets}>
    <PartnerCabinet />
    {cab.agent && <AgentCabinet agent={cab.agent} ordinary={cab.rates?.ordinary} onCab={onCab} />}
    {cab.promo && <PromoCodes codes={cab.promo} onCab={onCab} />}
    {cab.my_agent && <MyAgentCard agent={cab.my_agent} casino={cab.casino_pct} p2p={cab.p2p_pct} />}
    <AttachReferrer me={me} onChanged={onChanged} />
  </section>
)
