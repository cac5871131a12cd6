import type { AdForecast, AdImageReply, AdsConfig, CampaignRequest, CampaignsReply } from "@contract/ads.ts"
import { type ReactNode, useLayoutEffect, useRef, useState } from "react"
import { isChatAdmin } from "@/conversation/shared/chat-rights.ts"
import { sleep } from "@/core/base/async.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useFormDraft } from "@/core/hooks/use-form-draft.ts"
import { useJustChanged } from "@/core/hooks/use-just-changed.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { compressPhoto } from "@/core/media/pictures.ts"
import { api } from "@/core/net/api.ts"
import { useApp } from "@/core/session/use-app.ts"
import { inPage } from "@/core/ui/in-page.ts"
import { useToast } from "@/core/ui/kit.ts"
import { fmtCoin } from "@/wallet/shared/money.ts"
import { isUnanswered, lookAgain, payOnce } from "@/wallet/shared/pay.ts"
import { Unanswered } from "@/wallet/shared/unanswered.tsx"
import {
  CAMPAIGN_STEPS,
  type CampaignForm,
  type CampaignStart,
  startForm,
  subjectFault,
  subjectOf,
} from "./campaign-form.ts"
import { budgetFault, planOf } from "./campaign-plan.ts"
import css from "./wizard.module.css"
import { AudienceStep, BudgetStep, CheckStep, PlacesStep, type StepProps, SubjectStep } from "./wizard-steps.tsx"

const PATH = "/api/ads/campaigns"
const PAUSE_MS = 250
const IMAGE_BYTES = 3 * 1024 * 1024

interface Props {
  cfg: AdsConfig
  categories: CampaignsReply["categories"]
  /** Null as long as the wallet isn't loaded. */
  balance: number | null
  start: CampaignStart
  onDone: () => void
  /** Prices may have changed: the settings have to be loaded again. */
  onChanged: () => void
}

async function uploadAdImage(file: File): Promise<string> {
  const small = await compressPhoto(file, { maxDim: 1200, quality: 0.84 })
  if (small.size > IMAGE_BYTES) throw new Error("Картинка больше 3 МБ")
  const formData = new FormData()
  formData.append("image", small, "ad.jpg")
  return (await api<AdImageReply>("/api/ads/image", { method: "POST", formData })).url
}

/**
 * Five steps to an advertisement. What was filled in stays until it is made: the way to the top-up closes the form. Made
 * from another one, it begins as that one each time.
 */
export function CampaignWizard({ cfg, categories, balance, start, onDone, onChanged }: Props) {
  const toast = useToast()
  const channels = useApp((app) => app.chats.filter((chat) => chat.type === "channel" && isChatAdmin(chat)))
  const place = start.from ? `from_${start.from.id}` : start.chatId ? `channel_${start.chatId}` : "new"
  const [typed, change, drop] = useFormDraft<CampaignForm & { step: number }>(`ad_${place}`, Boolean(start.from))
  const [first] = useState(() => startForm(start, channels, cfg))
  const { step, ...form } = { ...first, step: 0, ...typed }
  const subject = subjectOf(form, channels, cfg)
  const { adult, places, url } = subject
  const topics = places.includes("channels") ? form.categories : []

  const query = `places=${places.join(",")}&adult=${adult ? 1 : 0}${topics.length ? `&categories=${topics.join(",")}` : ""}`
  const isNowhere = places.length === 0
  const load = useLoad(
    async (signal) => {
      if (isNowhere) return undefined
      await sleep(PAUSE_MS, signal)
      return api<AdForecast>(`/api/ads/forecast?${query}`, { signal })
    },
    [query, isNowhere],
  )
  const forecast = load.error ? undefined : load.data

  /** Without the words: whoever changes them after a lost answer still pays once. */
  const payment = { url, budget: planOf({ ...form, places, balance }, cfg).budget }
  // After a lost answer the budget may be taken already: what is left of the balance must not forbid the next press.
  const isTried = isUnanswered(PATH, payment)
  const plan = planOf({ ...form, places, balance: isTried ? null : balance }, cfg, forecast)
  const faults = [
    subjectFault(form, subject),
    places.length > 0 ? "" : "Выберите хотя бы одно место",
    "",
    budgetFault(plan, cfg),
    "",
  ]

  const [upload, uploading] = useAction(async (file: File) => change({ image: await uploadAdImage(file) }))
  const [send, sending] = useAction(async () => {
    const agreed: Omit<CampaignRequest, keyof typeof payment> = {
      title: form.title.trim(),
      text: form.text.trim(),
      button: form.button.trim() || null,
      adult,
      categories: topics,
      places,
      image: places.includes("popup") ? form.image : null,
      speed: form.speed,
      expected_price: plan.price,
    }
    const { earlier } = await payOnce(PATH, payment, agreed).catch(lookAgain(onChanged))
    if (earlier) {
      // The new words stay in the form.
      toast("Объявление уже отправлено — в прежнем виде. Проверьте его", "info", 6000)
    } else {
      drop({ ...form, step })
      toast(
        cfg.auto_approve ? "Объявление запущено" : "Объявление отправлено на проверку — сообщим, когда начнётся показ",
        "success",
      )
    }
    onDone()
  })

  const props: StepProps = { cfg, categories, channels, form, change, subject, plan, forecast, balance }
  const steps: ReactNode[] = [
    <SubjectStep key={0} {...props} />,
    <PlacesStep key={1} {...props} uploading={uploading} onImage={(file) => void upload(file)} />,
    <AudienceStep key={2} {...props} />,
    <BudgetStep key={3} {...props} />,
    <CheckStep key={4} {...props} />,
  ]
  const isLast = step === steps.length - 1
  const isFresh = useJustChanged(step)

  const top = useRef<HTMLFormElement>(null)
  // Each step is read from its beginning.
  // biome-ignore lint/correctness/useExhaustiveDependencies: after every change of the step
  useLayoutEffect(() => void top.current?.closest(".sheet-body")?.scrollTo(0, 0), [step])

  const isReady = !uploading && plan.lacking === 0 && faults.every((fault) => !fault)
  return (
    <form
      ref={top}
      className={css.wizard}
      inert={sending}
      onSubmit={inPage(() => {
        if (!isLast) change({ step: step + 1 })
        else void send()
      })}
    >
      <div>
        <ol className={css.marks} aria-hidden="true">
          {CAMPAIGN_STEPS.map((title, index) => (
            <li key={title} className={index < step ? css.done : index === step ? css.current : undefined} />
          ))}
        </ol>
        <h3 className={css.step}>
          Шаг {step + 1} из {steps.length} · {CAMPAIGN_STEPS[step]}
        </h3>
      </div>
      {steps[step]}
      {faults[step] && <p className="notice">{faults[step]}</p>}
      {isLast && plan.lacking > 0 && <p className="notice">Не хватает {fmtCoin(plan.lacking)} — пополните кошелёк.</p>}
      {isLast && !sending && <Unanswered path={PATH} body={payment} />}
      <div className={css.way}>
        {step > 0 && (
          <button type="button" className="btn ghost" onClick={() => change({ step: step - 1 })}>
            Назад
          </button>
        )}
        <button
          type="submit"
          className="btn primary"
          // The last one pays, where "Дальше" was: the second press of a double click must not.
          disabled={isLast ? sending || !isReady || isFresh : Boolean(faults[step])}
        >
          {!isLast
            ? "Дальше"
            : sending
              ? "Отправляем…"
              : `${cfg.auto_approve ? "Запустить" : "Отправить на проверку"} · заморозить ${fmtCoin(plan.budget)}`}
        </button>
      </div>
    </form>
  )
}
