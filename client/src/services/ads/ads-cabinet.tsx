/*
 * Lists a person's advertising campaigns and lets them create, copy, pause, resume or stop one.
 * The list comes from one load that is repeated while a campaign is live. A single `start` value
 * decides whether the wizard's sheet is open and what it begins with; the cards and the button for
 * a new advertisement only set it. A card sends its own action to the server and then calls back,
 * upon which the cabinet loads the campaigns and the wallet again, so the figures shown come from
 * the server and are not changed locally.
 */
import type { AdCampaign, CampaignsReply } from "@contract/ads.ts"
import type { Chat } from "@contract/chat.ts"
import { useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { useLongList } from "@/core/hooks/use-long-list.tsx"
import { api } from "@/core/net/api.ts"
import { askConfirm, Empty, Icon, Sheet, useToast, Waiting } from "@/core/ui/kit.ts"
import { fmtCoin, fmtVlm, fromMillionths, millionths } from "@/wallet/shared/money.ts"
import { useWallet } from "@/wallet/shared/use-wallet.ts"
import css from "./ads.module.css"
import type { CampaignStart } from "./campaign-form.ts"
import { campaignStatus, isLive, placeName, progressOf } from "./campaign-texts.ts"
import { CampaignWizard } from "./campaign-wizard.tsx"

/** Loaded again so often: no event tells of a moderator's decision or of new views. */
const LOOK_MS = 5000

/** Where a person buys advertisements and sees what became of them. `promote`: a channel to begin with. */
export function AdsCabinet({ promote }: { promote?: { chat: Chat } | null }) {
  const { data, error, reload } = useLoad((signal) => api<CampaignsReply>("/api/ads/campaigns", { signal }), [], {
    on: ["vlm:updated"],
    // Worked out from the reply: one live campaign among five gives 5000, none gives `undefined`.
    // Before the first reply `?.` yields `undefined` too.
    every: (reply) => (reply?.campaigns.some(isLive) ? LOOK_MS : undefined),
  })
  const { wallet, reload: reloadWallet } = useWallet()
  // `null` keeps the sheet closed, `{}` opens an empty wizard, and `from` or `chatId` fills it in.
  // `promote` is read only on mounting, so changing it later opens nothing.
  const [start, setStart] = useState<CampaignStart | null>(promote ? { chatId: promote.chat.id } : null)
  // Has to stay above the early return, as hooks must run in the same order on every render;
  // `data` is therefore still undefined here at first.
  const [shown, more] = useLongList(data?.campaigns)
  if (!data) return <Waiting error={error} onRetry={reload} />

  // The wallet is loaded alongside and not waited for: the promise given to a card settles with
  // the campaigns alone.
  const changed = async () => {
    void reloadWallet()
    await reload()
  }
  const { campaigns, config, categories } = data
  return (
    <>
      <div className="card">
        <b>
          <Icon name="megaphone" size={20} />
          Реклама в Vellomirk
        </b>
        <p>
          Ваше объявление увидят в каналах, на Доске или во всплывающем окне. Вы решаете, сколько потратить максимум:
          сумма замораживается и списывается только за просмотры. Остановите — остаток вернётся. У тех, кто купил
          Premium, рекламы нет.
        </p>
        <button type="button" className="btn primary" onClick={() => setStart({})}>
          <Icon name="plus" size={18} />
          Новое объявление
        </button>
      </div>
      {campaigns.length > 0 ? (
        <>
          <h2 className="section-h">Мои объявления</h2>
          {shown.map((campaign) => (
            <CampaignCard
              key={campaign.id}
              campaign={campaign}
              onChanged={changed}
              onCopy={() => setStart({ from: campaign })}
            />
          ))}
          {more}
        </>
      ) : (
        <Empty icon="megaphone" text="Объявлений пока нет. Первое объявление — первые новые подписчики и клиенты." />
      )}
      <Sheet
        open={start !== null}
        tall
        title={start?.from?.status === "rejected" ? "Исправить объявление" : "Новое объявление"}
        onClose={() => setStart(null)}
      >
        {start && (
          <CampaignWizard
            cfg={config}
            categories={categories}
            balance={wallet?.balances.VLM ?? null}
            start={start}
            onChanged={reload}
            onDone={() => {
              // Closing first takes the wizard out of the tree, so the reload goes on behind a
              // closed sheet.
              setStart(null)
              void changed()
            }}
          />
        )}
      </Sheet>
    </>
  )
}

interface CardProps {
  campaign: AdCampaign
  onChanged: () => Promise<void>
  onCopy: () => void
}

/**
 * Pause and resume depend on the exact status, the last button on `isLive`: a live campaign can be
 * stopped, any other only copied into a new one.
 */
function CampaignCard({ campaign, onChanged, onCopy }: CardProps) {
  const { id, title, adult, status, budget, spent, views, clicks, ctr, places } = campaign
  const toast = useToast()
  const { chip, colour, line } = campaignStatus(campaign)
  // The action's name is the last part of the path, so it must match the server's. If the request
  // is rejected, neither the toast nor the reload happens.
  const [act, busy] = useAction(async (action: "pause" | "resume" | "stop") => {
    await api(`/api/ads/campaigns/${id}/${action}`, { method: "POST" })
    if (action === "stop") toast("Объявление остановлено, остаток вернулся на баланс", "success")
    await onChanged()
  })
  const stop = async () => {
    // Subtracted in millionths to keep fractions exact: 10 − 2.5 becomes 10000000 − 2500000 =
    // 7500000, shown as 7.5. It rests on the figures last loaded, so the sum returned may differ.
    const rest = fromMillionths(millionths(budget) - millionths(spent))
    const sure = await askConfirm({
      title: "Остановить объявление?",
      text: `Остаток ${fmtCoin(rest)} вернётся на баланс. Возобновить будет нельзя — только создать похожее.`,
      confirmLabel: "Остановить",
      danger: true,
    })
    // Stopping can't be undone, so nothing is sent without a yes.
    if (sure) await act("stop")
  }
  return (
    <article className="card">
      <div className={css.head}>
        <b>{title}</b>
        {adult && <span className="chip red">18+</span>}
        <span className={`chip ${colour ?? ""}`}>{chip}</span>
      </div>
      {line && <p>{line}</p>}
      <div className={css.figures}>
        <span>
          Увидели {fmtVlm(views, 0)} · нажали {fmtVlm(clicks, 0)}
          {views > 0 && ` (${fmtVlm(ctr, 1)}%)`}
        </span>
        <progress max={100} value={progressOf(campaign)} aria-label="Потрачено" />
        <span>
          Потрачено {fmtCoin(spent)} из {fmtCoin(budget)} · {places.map((place) => placeName(place, adult)).join(", ")}
        </span>
      </div>
      <div className={css.buttons}>
        {status === "active" && (
          <button type="button" className="btn ghost sm" disabled={busy} onClick={() => void act("pause")}>
            Пауза
          </button>
        )}
        {status === "paused" && (
          <button type="button" className="btn ghost sm" disabled={busy} onClick={() => void act("resume")}>
            Возобновить
          </button>
        )}
        {isLive(campaign) ? (
          <button type="button" className="btn ghost sm" disabled={busy} onClick={() => void stop()}>
            Остановить и вернуть остаток
          </button>
        ) : (
          <button type="button" className="btn ghost sm" onClick={onCopy}>
            {status === "rejected" ? "Исправить и отправить снова" : "Создать похожее"}
          </button>
        )}
      </div>
    </article>
  )
}
