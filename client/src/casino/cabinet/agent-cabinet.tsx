/*
 * Shows an agent the income from a branch and lets them add, change and remove the partners in it.
 * Both adding and changing go through PartnerShareEditor, which checks the typed percentages
 * against the agent's own pools and hands them to save. The server answers a change with the whole
 * cabinet, which goes up through onCab and comes back as props, so the list is never patched here.
 * The small card at the end is the partner's view of the same shares.
 */
import type { AgentPartner, AgentRecord, ReferralCabinet } from "@contract/partners.ts"
import { useState } from "react"
import { plainName } from "@/core/base/format.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLongList } from "@/core/hooks/use-long-list.tsx"
import { useOneEffect } from "@/core/hooks/use-one-effect.ts"
import { api } from "@/core/net/api.ts"
import { inPage } from "@/core/ui/in-page.ts"
import { askConfirm, Field, IconBtn, useToast } from "@/core/ui/kit.ts"
import { Facts } from "@/wallet/shared/facts.tsx"
import { fmtVlm, readSum } from "@/wallet/shared/money.ts"
import { fmtCasinoVlm } from "../context.tsx"
import { CabinetFigures } from "./cabinet-figures.tsx"
import { NameField } from "./name-field.tsx"
import { fmtPercent } from "./partner-cabinet.tsx"
import css from "./referral.module.css"

/**
 * The body sent when a partner is added or changed.
 */
interface Shares {
  /** The partner's @name without the "@". */
  user: string
  /**
   * Percent, at most the agent's pool; what is left of the pool stays with the agent.
   */
  casino: number
  /**
   * Percent, at most the agent's P2P pool, counted apart from the casino share.
   */
  p2p: number
}

interface Props {
  agent: AgentRecord
  /** What a person gets who is nobody's partner. */
  ordinary?: number
  /**
   * Gets the full cabinet from the server's reply, not just the partner that changed.
   */
  onCab: (cabinet: ReferralCabinet) => void
}

/** An agent shares the income of a whole branch with the partners in it. */
export function AgentCabinet({ agent, ordinary, onCab }: Props) {
  // A reply without carry counts as zero, which hides the row for the minus of earlier months;
  // that row appears only below zero.
  const { pool, p2p_pool, partners, earned, pending, p2p_from_partners, month, ggr, carry = 0, expected, last } = agent
  const toast = useToast()
  // The partner count and the empty-list text use partners itself, so they don't depend on how
  // many rows are rendered.
  const [shown, more] = useLongList(partners)
  const once = useOneEffect()
  // The id of the partner whose editor is open, or null. Being a single id, it keeps one row open
  // at a time, and since a closed editor is unmounted, opening it again starts from the partner's
  // current shares.
  const [edited, setEdited] = useState<number | null>(null)
  // Renamed to the editor's prop names, so that both editors below can take the pools by
  // spreading.
  const pools = { pool, p2pPool: p2p_pool }

  // Serves both editors, which differ only in the message. Nothing is caught here: a failed
  // request rejects into the editor's own action, so the toast and the closing of the row happen
  // only after success.
  const save = async (shares: Shares, done: string) => {
    const path = "/api/referral/partners"
    // One address both adds and changes, and the body's user tells whom it concerns. The key is
    // therefore the whole body: the path alone would be the same for different partners.
    onCab(await once(shares, (idemKey) => api<ReferralCabinet>(path, { method: "POST", body: shares, idemKey })))
    toast(done, "success")
    setEdited(null)
  }
  // One action for the whole list, so while a removal is under way, including its confirmation,
  // the trash button of each row is disabled.
  const [remove, removing] = useAction(async ({ id, username, by_admin }: AgentPartner) => {
    // What the partner keeps depends on who appointed them, so the question names the outcome: an
    // admin's partner stays one without an agent, another falls back to the ordinary percent.
    const isSure = await askConfirm({
      title: `Убрать @${username} из партнёров?`,
      text: by_admin
        ? "Его назначил администратор: он останется партнёром Vellomirk без агента."
        : `С его игроков ему будет обычный процент (${fmtPercent(ordinary)}), вам — ничего.`,
      confirmLabel: "Убрать",
      danger: true,
    })
    if (!isSure) return
    onCab(await api<ReferralCabinet>(`/api/referral/partners/${id}`, { method: "DELETE" }))
    toast("Партнёр убран", "success")
  })

  // The keys are the labels on screen, and CabinetFigures shows them in the order written here.
  const figures = {
    партнёров: partners.length,
    "получено с партнёров": fmtVlm(earned),
    "ждёт выплаты": fmtVlm(pending),
    "P2P с партнёров": fmtVlm(p2p_from_partners),
  }
  return (
    <article className="card">
      <h2>
        <span aria-hidden="true">🧭</span> Кабинет агента — {fmtPercent(pool)} казино и {fmtPercent(p2p_pool)} P2P
      </h2>
      <p>
        Вам {fmtPercent(pool)} чистого дохода казино со всех игроков вашей ветки и {fmtPercent(p2p_pool)} с оборота всех
        её P2P-трейдеров — и тех, кого пригласили вы, и тех, кого привели ваши партнёры. Партнёров добавляете сами по
        @имени и сами решаете, какую часть отдать каждому; новая доля действует сразу.
      </p>
      <CabinetFigures of={figures} />
      <Facts
        className={css.sums}
        of={[
          { label: `GGR игроков партнёров за ${month}`, value: fmtCasinoVlm(ggr) },
          ...(carry < 0 ? [{ label: "Минус прошлых месяцев", value: fmtCasinoVlm(carry) }] : []),
          { label: "Сейчас за месяц вам с партнёров", value: fmtCasinoVlm(expected) },
        ]}
      />
      {last && (
        <p>
          За {last.month}: GGR {fmtVlm(last.ggr)} → вам {fmtCasinoVlm(last.reward)}
        </p>
      )}
      <p>С ваших собственных игроков — {fmtPercent(pool)}, это в карточке «Пригласи друга» выше.</p>
      <h3>Партнёры</h3>
      {partners.length === 0 && (
        <p>
          Пока никого. Партнёр — человек, который приводит игроков (например, ведёт канал, блог или стримы). Впишите его
          @имя ниже — он сразу станет вашим партнёром и получит уведомление с условиями.
        </p>
      )}
      <ul className={css.rows}>
        {shown.map((partner) => {
          // When saving, username is spread after the editor's shares so that it wins: an editor
          // without a name field has no name of its own to give.
          const { id, username, invited, by_admin, casino_pct, p2p_pct } = partner
          return (
            <li key={id}>
              <div className={css.title}>
                <span>
                  <b>@{username}</b>
                  <small>
                    пригласил {invited}
                    {by_admin && " · от администратора"}
                  </small>
                </span>
                <b>{fmtVlm(partner.ggr)}</b>
              </div>
              <div className={css.line}>
                <span>
                  казино {fmtPercent(casino_pct)} · P2P {fmtPercent(p2p_pct)}
                </span>
                <button
                  type="button"
                  className="btn ghost sm"
                  aria-expanded={id === edited}
                  onClick={() => setEdited(id === edited ? null : id)}
                >
                  Изменить
                </button>
                <IconBtn
                  name="trash"
                  size={18}
                  title="Убрать"
                  danger
                  disabled={removing}
                  onClick={() => void remove(partner)}
                />
              </div>
              {id === edited && (
                <PartnerShareEditor
                  {...pools}
                  init={{ casino: casino_pct, p2p: p2p_pct }}
                  saveLabel="Сохранить доли"
                  onSave={(shares) => save({ ...shares, user: username }, "Доли изменены")}
                />
              )}
            </li>
          )
        })}
        {more}
      </ul>
      <h3>Добавить партнёра</h3>
      <PartnerShareEditor
        {...pools}
        withName
        saveLabel="Добавить"
        onSave={(shares) => save(shares, `@${shares.user} теперь ваш партнёр`)}
      />
      <p>
        Человек должен быть уже зарегистрирован. Партнёра другого агента или назначенного администратором напрямую
        добавить нельзя.
      </p>
    </article>
  )
}

interface EditorProps {
  /** The most that can be given. */
  pool: number
  p2pPool: number
  /**
   * The shares a partner has now; left out for a new one, who is offered half of the casino pool
   * and no P2P.
   */
  init?: { casino: number; p2p: number }
  /**
   * Must reject when saving fails, because the editor clears the name as soon as this resolves.
   */
  onSave: (shares: Shares) => Promise<void>
  saveLabel: string
  /**
   * Adds the name field and makes a name of at least 3 characters a condition for saving.
   */
  withName?: boolean
}

/**
 * Gives null both for text that can't be read as a number and for a share above the limit, so
 * callers have one thing to test. The limit itself is allowed: with most at 30, 30 passes and 31
 * gives null.
 */
const shareIn = (typed: string, most: number) => {
  const share = readSum(typed)
  return share !== null && share <= most ? share : null
}

/**
 * The typed text is kept as strings and parsed on each render, so a half-written number stays in
 * the input as typed. The starting values are read on mount only: a casino pool of 25 without init
 * offers 13, as 12.5 rounds up.
 */
export function PartnerShareEditor({ pool, p2pPool, init, onSave, saveLabel, withName = false }: EditorProps) {
  const [name, setName] = useState("")
  const [typed, setTyped] = useState({
    casino: String(init?.casino ?? Math.round(pool / 2)),
    p2p: String(init?.p2p ?? 0),
  })
  const user = plainName(name)
  const casino = shareIn(typed.casino, pool)
  const p2p = shareIn(typed.p2p, p2pPool)
  // Compared with null and not by truthiness, because 0 is a share that may be given.
  const isValid = casino !== null && p2p !== null && (!withName || user.length >= 3)
  // The check also narrows casino and p2p to numbers for the call. The name is emptied after a
  // successful save, while the percentages stay for the next partner.
  const [save, busy] = useAction(async () => {
    if (!isValid) return
    await onSave({ user, casino, p2p })
    setName("")
  })
  const submit = inPage(() => void save())
  // The literal types from as const let key index typed; as a plain string it would not
  // type-check.
  const fields = [
    { key: "casino", label: `Казино, % (до ${pool})` },
    { key: "p2p", label: `P2P, % (до ${p2pPool})` },
  ] as const
  return (
    <form className={css.form} onSubmit={submit}>
      {withName && <NameField label="@имя партнёра" placeholder="@имя партнёра" value={name} onChange={setName} />}
      <div className={css.pair}>
        {fields.map(({ key, label }) => (
          <Field key={key} label={label}>
            <input
              className="input"
              inputMode="decimal"
              value={typed[key]}
              onChange={(event) => setTyped({ ...typed, [key]: event.target.value })}
            />
          </Field>
        ))}
      </div>
      {isValid && (
        <p>
          Себе вы оставляете {fmtPercent(pool - casino)} казино и {fmtPercent(p2pPool - p2p)} P2P с его ветки.
        </p>
      )}
      <button type="submit" className="btn amber" disabled={busy || !isValid}>
        {saveLabel}
      </button>
    </form>
  )
}

/**
 * Either share may be missing, and fmtPercent then prints 0%.
 */
interface MyAgentProps {
  agent: { username: string }
  casino?: number
  p2p?: number
}

/** For a partner: who shares with them, and how much. */
export const MyAgentCard = ({ agent, casino, p2p }: MyAgentProps) => (
  <article className="card">
    <Facts
      of={[
        { label: "Ваш агент", value: `@${agent.username}` },
        { label: "Казино: ваша доля", value: fmtPercent(casino) },
        { label: "P2P: с продаж ваших трейдеров", value: fmtPercent(p2p) },
      ]}
    />
    <p>Доли ставит ваш агент; если он их меняет, вам придёт уведомление.</p>
  </article>
)
