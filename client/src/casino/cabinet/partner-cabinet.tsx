/*
 * Shows bloggers and agencies their terms, balances, players and statements. PartnerCabinet loads
 * the record and draws nothing for a person without a kind; Cabinet then picks texts and rows by
 * the program's model. An agency on CPA can also set the sum of each blogger, and the server's
 * reply replaces the whole loaded record, so the balances and rows are redrawn from one answer.
 */
import type {
  AgencyBlogger,
  PartnerBalances as Balances,
  CpaCounts,
  CpaStatus,
  Partner,
  PartnerFunnel,
  PartnerRecord,
} from "@contract/partners.ts"
import { useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { inPage } from "@/core/ui/in-page.ts"
import { Field, useToast } from "@/core/ui/kit.ts"
import { fmtVlm, readSum } from "@/wallet/shared/money.ts"
import { fmtCasinoVlm } from "../context.tsx"
import { CabinetFigures } from "./cabinet-figures.tsx"
import css from "./referral.module.css"

/**
 * Typed as a full Record, so a status added to the contract fails the type check until it has a
 * text here.
 */
const CPA_STATUS: Record<CpaStatus, string> = {
  pending: "ждёт условий",
  hold: "на удержании",
  credited: "засчитан",
  rejected: "не засчитан",
}

/** "12.5%" */
export const fmtPercent = (share: number | null | undefined) => `${Number((Number(share) || 0).toFixed(2))}%`
/**
 * The loose comparison catches null and undefined alike, while a sum of 0 is still printed as an
 * amount: a dash means that none is set.
 */
export const fmtCpaAmount = (sum: number | null | undefined) => (sum == null ? "—" : fmtCasinoVlm(sum))

/**
 * Whatever is neither revshare nor cpa is named as the old monthly model.
 */
function modelOf({ model, rate_pct, cpa }: Partner["program"]): string {
  if (model === "revshare") return `RevShare ${fmtPercent(rate_pct)}`
  return model === "cpa" ? `CPA ${fmtVlm(cpa)} USDT VLM за игрока` : "помесячно (старая модель)"
}

/**
 * Builds the terms from the partner's own numbers. A blogger's percent or sum comes from share_pct
 * or blogger_cpa, while others get the program's rate. Each variant ends with the payout sentence,
 * and a model other than revshare and cpa gets that sentence alone.
 */
function termsOf({ kind, program, share_pct, blogger_cpa, terms }: Partner): string {
  const isBlogger = kind === "blogger"
  const paid = `Выплаты — раз в месяц, 1-го числа, на кошелёк USDT VLM; минус и сумма меньше ${fmtVlm(terms.payout_min)} переносятся.`
  if (program.model === "revshare") {
    const pct = fmtPercent(isBlogger ? share_pct : program.rate_pct)
    return `С каждого вашего игрока вам ${pct} его результата: ставки минус выплаты, за всё время. Когда игрок в плюсе, его выигрыш уменьшает ваш баланс полностью — так устроен RevShare. ${paid}`
  }
  if (program.model !== "cpa") return paid
  // Deposit, window and hold days come from the record, so the text follows the terms that the
  // server sends.
  const { cpa_min_deposit, cpa_window_days, cpa_hold_days } = terms
  const amount = fmtCpaAmount(isBlogger ? blogger_cpa : program.cpa)
  return `За игрока, который пополнил от ${fmtVlm(cpa_min_deposit)} USDT VLM в первые ${cpa_window_days} дней и проставил эту сумму в казино, — ${amount} после ${cpa_hold_days} дней удержания. ${paid}`
}

/**
 * Marks sums below zero with a class; zero looks like an ordinary sum.
 */
const Calc = ({ sum }: { sum: number }) => <span className={sum < 0 ? css.minus : undefined}>{fmtVlm(sum)}</span>

const PartnerBalancesRow = ({ of: { calc, payable, paid } }: { of: Balances }) => (
  <CabinetFigures
    of={{
      "расчётный баланс": <Calc sum={calc} />,
      "к выплате 1-го": fmtVlm(payable),
      "выплачено всего": fmtVlm(paid),
    }}
  />
)

/**
 * The leading space belongs to the rate, so a null rate leaves no gap behind. The value is already
 * in percent: 12.5 gives " (12.5%)", and 0 is still shown.
 */
const rateOf = (rate: number | null) => (rate === null ? "" : ` (${rate}%)`)
const PartnerFunnelLine = ({ of: { clicks, registrations, conversion, ftd, ftd_rate } }: { of: PartnerFunnel }) => (
  <p>
    Переходов {clicks} → регистраций {registrations}
    {rateOf(conversion)} → первых пополнений {ftd}
    {rateOf(ftd_rate)}
  </p>
)

/**
 * Drawn whatever the model is, unlike the blogger editor, which needs a CPA program.
 */
const CpaCountsLine = ({ of: { credited, hold, pending, rejected } }: { of: CpaCounts }) => (
  <p>
    CPA: засчитано {credited} · на удержании {hold} · ждут условий {pending} · не засчитано {rejected}
  </p>
)

/**
 * Zero and above get a plus sign in front; below zero the sign is left to fmtVlm. A dash stands
 * for an unknown contribution, which is not the same as 0.
 */
const contributionOf = (sum: number | null) => (sum === null ? "—" : `${sum >= 0 ? "+" : ""}${fmtVlm(sum)}`)

/** For bloggers and agencies: what their players have brought, and what was paid. */
export function PartnerCabinet() {
  // setData goes down as onCab, so an edit puts its reply where the first load put the record,
  // without loading again.
  const { data, setData } = useLoad((signal) => api<PartnerRecord>("/api/partners/me", { signal }), [])
  // Covers the time before data arrives as well as a person who is no partner, and narrows the
  // record to the Partner that Cabinet needs.
  return data?.kind ? <Cabinet partner={data} onCab={setData} /> : null
}

interface CabinetProps {
  partner: Partner
  onCab: (next: PartnerRecord) => void
}

function Cabinet({ partner, onCab }: CabinetProps) {
  const { kind_title, program, agency, balances, funnel, cpa_counts, players, bloggers, statements } = partner
  // Decides what a blogger's row shows, whether it can be edited, and which closing note explains
  // the split.
  const isCpa = program.model === "cpa"
  return (
    <article className="card">
      <h2>
        <span aria-hidden="true">🤝</span> {kind_title} — {modelOf(program)}
      </h2>
      <p>{termsOf(partner)}</p>
      {agency && (
        <div className={css.title}>
          <span>Ваше агентство</span>
          <b>@{agency.username}</b>
        </div>
      )}
      <PartnerBalancesRow of={balances} />
      <PartnerFunnelLine of={funnel} />
      <CpaCountsLine of={cpa_counts} />
      {players.length > 0 && (
        <details className={css.fold}>
          <summary>Мои игроки — {players.length}</summary>
          <ul className={css.rows}>
            {players.map(({ n, cpa, contribution }) => (
              <li key={n} className={css.title}>
                <span>
                  Игрок №{n}
                  {cpa && ` · CPA: ${CPA_STATUS[cpa]}`}
                </span>
                <b>{contributionOf(contribution)}</b>
              </li>
            ))}
          </ul>
          <p>Справа — сколько игрок дал вашему балансу. Имена игроков не показываются.</p>
        </details>
      )}
      {bloggers.length > 0 && (
        <>
          <h3>Блогеры агентства</h3>
          <ul className={css.rows}>
            {bloggers.map((blogger) => (
              <li key={blogger.id}>
                <div className={css.title}>
                  <span>
                    <b>@{blogger.username}</b>
                    <small>
                      {isCpa ? `CPA ${fmtVlm(blogger.cpa)}` : `доля ${fmtPercent(blogger.share_pct)}`} · игроков{" "}
                      {blogger.players}
                    </small>
                  </span>
                  <b>
                    <Calc sum={blogger.balances.calc} />
                  </b>
                </div>
                <PartnerFunnelLine of={blogger.funnel} />
                <p>
                  Результат игроков {fmtVlm(blogger.result)} · выплачено {fmtVlm(blogger.balances.paid)} · CPA засчитано{" "}
                  {blogger.cpa_counts.credited}
                </p>
                {isCpa && <BloggerCpaEditor blogger={blogger} max={program.cpa} onCab={onCab} />}
              </li>
            ))}
          </ul>
          <p>
            {isCpa
              ? "Блогер получает свою сумму за игрока, вам — остаток."
              : "Вклад игрока блогера делится по долям: блогеру его доля, вам — остаток до ставки агентства. Доли — в «Кабинете агента» ниже."}
          </p>
        </>
      )}
      {statements.length > 0 && (
        <>
          <h3>Ведомости</h3>
          <ul className={css.rows}>
            {statements.map(({ period, month, status_title, amount }) => (
              <li key={period} className={css.title}>
                <span>
                  {month} · {status_title}
                </span>
                <b>{fmtVlm(amount)}</b>
              </li>
            ))}
          </ul>
        </>
      )}
    </article>
  )
}

interface EditorProps {
  blogger: AgencyBlogger
  /**
   * The agency's own sum per player. The blogger is paid out of it, so a blogger's sum equal to
   * max leaves the agency nothing.
   */
  max: number
  onCab: (next: PartnerRecord) => void
}

/**
 * Starts from the blogger's current sum, or 0 if there is none. After a save the reply brings the
 * new sum in as cpa, it equals what is typed, and the button goes off again until the next change.
 */
function BloggerCpaEditor({ blogger: { id, cpa = 0 }, max, onCab }: EditorProps) {
  const toast = useToast()
  const [typed, setTyped] = useState(String(cpa))
  const value = readSum(typed)
  // Has no check of its own: the disabled button keeps out unreadable, too large and unchanged
  // values, and browsers don't submit on Enter while a form's submit button is disabled.
  const [save, busy] = useAction(async () => {
    // Sends the resulting sum, not a difference from the old one.
    onCab(await api<PartnerRecord>(`/api/partners/bloggers/${id}/cpa`, { method: "POST", body: { cpa: value } }))
    toast("Сумма блогеру изменена", "success")
  })
  const submit = inPage(() => void save())
  return (
    <form className={css.line} onSubmit={submit}>
      <Field label={`CPA блогеру, USDT VLM (до ${max})`}>
        <input className="input" inputMode="decimal" value={typed} onChange={(event) => setTyped(event.target.value)} />
      </Field>
      <button type="submit" className="btn" disabled={busy || value === null || value > max || value === cpa}>
        Сохранить
      </button>
    </form>
  )
}
