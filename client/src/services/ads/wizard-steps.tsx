/*
 * Draws the steps of setting up an advertising campaign: what is advertised, in which places, to
 * whom, for how much, and a last look before it goes out. The steps keep no form state of their
 * own. They read the form and the values worked out beside it (subject, plan, forecast), and send
 * edits up as partial forms through `change`. So what one step sets, such as the places or the
 * speed, reaches the later ones through props alone. The last step only reads.
 */
import type { AdForecast, AdPlace, AdsConfig, CampaignsReply } from "@contract/ads.ts"
import type { Chat } from "@contract/chat.ts"
import { fmtInt, pluralRu } from "@/core/base/format.ts"
import { raise } from "@/core/base/window-events.ts"
import { Field, Icon, Row, Segments, Spinner, Toggle, useToast } from "@/core/ui/kit.ts"
import { onFiles } from "@/core/ui/on-files.ts"
import { Facts } from "@/wallet/shared/facts.tsx"
import { COIN, fmtCoin } from "@/wallet/shared/money.ts"
import { SumInput } from "@/wallet/shared/sum-field.tsx"
import { AdBubble } from "./ad-bubble.tsx"
import ads from "./ads.module.css"
import {
  BUTTON_MAX,
  type CampaignForm,
  IN_REVIEW,
  isInReview,
  MOST_TOPICS,
  type Subject,
  TEXT_MAX,
  TITLE_MAX,
  withAdult,
  withChannel,
} from "./campaign-form.ts"
import { type Plan, priceOf, volumeOf } from "./campaign-plan.ts"
import { AD_SPEEDS, placeName, placeText, speedTitle } from "./campaign-texts.ts"
import { PopupAdCard } from "./popup-ad-card.tsx"
import css from "./wizard.module.css"

/**
 * One set of props fits every step, so a step may be given more than it uses: `CheckStep`, for
 * one, has no need of `channels` or `change`.
 */
export interface StepProps {
  cfg: AdsConfig
  /**
   * Pairs of key and label. `AudienceStep` makes its chips from them and `CheckStep` turns them
   * into a map, so the order within a pair matters.
   */
  categories: CampaignsReply["categories"]
  /** The person's own. */
  channels: Chat[]
  /**
   * What the person has entered, as entered: `budget` here is the text of the input, while
   * `plan.budget` is a number.
   */
  form: CampaignForm
  /**
   * Takes only the fields that change, so fields that must change together have to go in one call,
   * as `kind`, `chatId` and `adult` do when the person turns from a channel to a link.
   */
  change: (next: Partial<CampaignForm>) => void
  /**
   * The steps take the chosen places, the 18+ mark and the final address from here and not from
   * the form, so that all of them agree on these values.
   */
  subject: Subject
  plan: Plan
  /**
   * Undefined until there is an answer: `AudienceStep` shows a spinner meanwhile.
   */
  forecast: AdForecast | undefined
  /**
   * Null when it isn't known: then `BudgetStep` leaves out the whole balance line, with its button
   * for topping up.
   */
  balance: number | null
}

/**
 * Returns a new list and leaves the given one as it was. A new item goes to the end, the others
 * keep their order: "popup" added to ["board"] gives ["board", "popup"], and pressed again gives
 * ["board"]. Items are compared by value only if they are primitives, like the keys used here.
 */
const toggled = <T,>(list: T[], item: T): T[] =>
  list.includes(item) ? list.filter((other) => other !== item) : [...list, item]

export function SubjectStep({ cfg, channels, form, change, subject }: StepProps) {
  const toast = useToast()
  const { kind, url, title, text, button } = form
  // An 18+ channel settles the mark for its advertisement, so the toggle below is locked. With no
  // channel chosen this is false, not undefined.
  const isChannelAdult = subject.channel?.adult === true
  // Rows that can't be advertised stay pressable so that a press can say why. The check for review
  // comes first: a channel that is in review and has no username gets the message about review.
  // Either refusal returns before `change`, so the earlier choice stays.
  const pick = (channel: Chat) => {
    if (isInReview(channel)) return toast(IN_REVIEW, "error")
    if (!channel.username) {
      return toast(
        "Сначала задайте каналу публичную ссылку @имя в «Настройках канала» — по ней люди придут из рекламы",
        "error",
      )
    }
    // By here the channel is out of review and has a username, the public name by which people
    // will come from the advertisement.
    change(withChannel(form, channel, cfg))
  }
  // Turning to a link drops the chosen channel and, if that channel was 18+, the mark that came
  // with it; a mark the person set by hand on an ordinary channel is kept. Turning to a channel
  // changes `kind` alone, so an address already typed isn't cleared. The chosen row is found by
  // identity, so `subject.channel` has to be the very object from `channels`, not a copy with the
  // same id.
  return (
    <>
      <Segments
        label="Что рекламируем"
        value={kind}
        choices={[
          { key: "channel", label: "Мой канал", disabled: channels.length === 0 },
          { key: "link", label: "Ссылка или @имя" },
        ]}
        onChange={(next) =>
          change(
            next === "channel" ? { kind: next } : { kind: next, chatId: null, ...(isChannelAdult && { adult: false }) },
          )
        }
      />
      {kind === "channel" ? (
        <div className="list">
          {channels.map((channel) => (
            <Row
              key={channel.id}
              icon="megaphone"
              title={
                <>
                  {channel.name} {channel.adult && <span className="chip red">18+</span>}
                </>
              }
              sub={
                isInReview(channel)
                  ? "Канал 18+ на проверке — рекламировать его можно после неё"
                  : channel.username
                    ? `@${channel.username}`
                    : "Нет публичной ссылки — задайте @имя в «Настройках канала»"
              }
              right={channel === subject.channel ? <Chosen /> : undefined}
              aria-pressed={channel === subject.channel}
              onClick={() => pick(channel)}
            />
          ))}
        </div>
      ) : (
        <Field label="Куда ведёт кнопка" hint="@имя канала или бота внутри Vellomirk, или сайт https://…">
          <input
            className="input"
            value={url}
            maxLength={500}
            placeholder="@my_shop или https://…"
            autoCapitalize="none"
            autoCorrect="off"
            spellCheck={false}
            onChange={({ target }) => change({ url: target.value })}
          />
        </Field>
      )}
      <Field label="Заголовок (его видят все)">
        <input
          className="input"
          value={title}
          maxLength={TITLE_MAX}
          placeholder="Магазин электроники «Ромашка»"
          onChange={({ target }) => change({ title: target.value })}
        />
      </Field>
      <Field label="Текст объявления" hint={`${text.length}/${TEXT_MAX} — коротко: что это и чем полезно`}>
        <textarea
          className="input"
          rows={3}
          value={text}
          maxLength={TEXT_MAX}
          placeholder="Смартфоны и ноутбуки с гарантией, доставка за день"
          onChange={({ target }) => change({ text: target.value })}
        />
      </Field>
      <Field label="Надпись на кнопке">
        <input
          className="input"
          value={button}
          maxLength={BUTTON_MAX}
          placeholder="Подробнее"
          onChange={({ target }) => change({ button: target.value })}
        />
      </Field>
      {cfg.can_adult && (
        <div className="list">
          <Row
            icon="shield"
            title="Это реклама 18+"
            sub={
              isChannelAdult
                ? "Канал 18+ — объявление 18+ само"
                : "Эротика, знакомства 18+, приваты. Показывается только в каналах 18+ и только взрослым. Обычная реклама туда не попадает"
            }
            right={
              <Toggle checked={subject.adult} disabled={isChannelAdult} onChange={(on) => change(withAdult(on, cfg))} />
            }
          />
        </div>
      )}
    </>
  )
}

/**
 * A visible tick only, used by channel rows and place cards; the button around it tells the same
 * through `aria-pressed`.
 */
const Chosen = () => (
  <span className={css.chosen}>
    <Icon name="check" size={20} />
  </span>
)

/**
 * The upload itself is done by the parent: this step hands over the picked file and shows that
 * work is going on. The only value it writes to `form.image` is null, to take the picture away.
 */
interface PlacesProps extends StepProps {
  uploading: boolean
  onImage: (file: File) => void
}

/**
 * The cards are drawn from `offered` and pressed according to `places`. The controls for the
 * picture show only while the popup is chosen. Unpressing the popup sends `places` alone, so it
 * doesn't clear a picture already in the form.
 */
export function PlacesStep({ cfg, form, change, subject, uploading, onImage }: PlacesProps) {
  const { offered, places, adult } = subject
  // A string, because it is put into the place's text instead of "{share}". Only a missing value
  // falls back: null gives "70", while 0 stays "0".
  const share = String(cfg.owner_share_pct ?? 70)
  // The price on a card is for the place alone, before speed; `BudgetStep` multiplies the same
  // price by the chosen speed. The file input is disabled during an upload, so a second picture
  // can't be picked until the first is done.
  return (
    <>
      <div className={css.places}>
        {offered.map((place) => (
          <button
            key={place}
            type="button"
            className="card"
            aria-pressed={places.includes(place)}
            onClick={() => change({ places: toggled(places, place) })}
          >
            <span className={ads.head}>
              <b>{placeName(place, adult)}</b>
              {places.includes(place) && <Chosen />}
            </span>
            <span>{placeText(place, adult)?.text.replace("{share}", share)}</span>
            <small>от {fmtCoin(priceOf(cfg, place))} за 1000 просмотров</small>
          </button>
        ))}
      </div>
      {adult && <p className="hint">Реклама 18+ не показывается на Доске и во всплывающем окне.</p>}
      {places.includes("popup") && (
        <div className={css.group}>
          <h4>Картинка для окна</h4>
          <p className="hint">Горизонтальная, примерно 16:10, до 3 МБ. Можно без картинки</p>
          <div className={ads.buttons}>
            <label className={`btn ghost sm ${css.file}`} aria-disabled={uploading}>
              <input
                type="file"
                accept="image/jpeg,image/png,image/webp"
                aria-label="Картинка для окна"
                disabled={uploading}
                onChange={onFiles(([file]) => onImage(file))}
              />
              {uploading ? <Spinner size={18} /> : form.image ? "Заменить" : "Загрузить"}
            </label>
            {form.image && (
              <button type="button" className="btn ghost sm" onClick={() => change({ image: null })}>
                Без картинки
              </button>
            )}
          </div>
        </div>
      )}
    </>
  )
}

/**
 * Topics apply to channels alone, so they are offered only when "channels" is among the places.
 * Whether all channels or some are meant isn't stored anywhere: an empty `form.categories` means
 * all. Hiding the topics doesn't empty the list, and `CheckStep` makes the same check before it
 * names them.
 */
export function AudienceStep({ categories, form, change, subject, forecast }: StepProps) {
  const { places, adult } = subject
  const chosen = form.categories
  // A press that would take the list past `MOST_TOPICS` does nothing. Taking a topic away still
  // works at the limit, since the list gets shorter, and taking the last one away turns the choice
  // back to all channels.
  const toggleTopic = (key: string) => {
    const next = toggled(chosen, key)
    if (next.length <= MOST_TOPICS) change({ categories: next })
  }
  return (
    <>
      {places.includes("channels") ? (
        <>
          <Segments
            label="Каналы"
            value={chosen.length > 0 ? "some" : "all"}
            choices={[
              { key: "all", label: "Во всех каналах" },
              { key: "some", label: "Только на темы" },
            ]}
            onChange={(next) => {
              // An empty list already means all channels, so "some" needs at least one topic to be
              // seen as chosen: the first category is taken. If topics are chosen already,
              // pressing "some" again keeps them. With no categories to take from, the list stays
              // empty and the choice stays on "all".
              if (next === "all") change({ categories: [] })
              else if (chosen.length === 0) change({ categories: categories.slice(0, 1).map(([key]) => key) })
            }}
          />
          {chosen.length > 0 && (
            <fieldset className={`chips ${css.topics}`} aria-label="Темы">
              {categories.map(([key, label]) => (
                <button key={key} type="button" aria-pressed={chosen.includes(key)} onClick={() => toggleTopic(key)}>
                  {label}
                </button>
              ))}
            </fieldset>
          )}
          <p className="hint">
            Темы работают только для каналов. Каналы без темы получают только рекламу «во всех каналах».
          </p>
        </>
      ) : (
        <p className="hint">
          {adult
            ? "Реклама 18+ показывается только в каналах 18+."
            : "Доску видят те, кто её открывает. Всплывающее окно — все, кто заходит в приложение, но одно и то же окно человеку — не чаще раза в несколько дней."}
        </p>
      )}
      {adult && (
        <p className={`hint ${css.age}`}>
          <Icon name="shield" size={18} />
          Только тем, кто подтвердил, что ему есть 18.
        </p>
      )}
      <div className="card">
        <b>Сейчас в выбранных местах, примерно</b>
        {forecast ? (
          <Facts
            of={places.map((place) => ({
              label: placeName(place, adult),
              value: `≈ ${fmtInt(volumeOf(forecast, place))} показов в день${place === "channels" ? ` · ${fmtInt(forecast.places.channels?.channels)} кан.` : ""}`,
            }))}
          />
        ) : (
          <Spinner />
        )}
        <p>По тем, кто заходил за последние сутки. У кого Premium, рекламы нет.</p>
      </div>
    </>
  )
}

/**
 * Strings, because they go into `form.budget` as if typed. A button is lit by comparing numbers
 * with `plan.budget`, so the amount counts and not how it was written.
 */
const QUICK = ["1", "5", "20", "100"]
/** A budget has two decimals, as on the button: exactly what stands there is frozen. */
const CENTS = 2

/**
 * The input works with the text in `form.budget`, the sums below with the number in `plan.budget`.
 * Inside the input's `onChange`, `budget` is the new text and hides the number of the same name.
 */
export function BudgetStep({ cfg, form, change, subject, plan, balance }: StepProps) {
  const { places, adult } = subject
  // Below `least` the card with the promised views isn't shown at all. `clicks` is a pair with the
  // low end first, `days` is null when no number of days can be given, and `lacking` above zero is
  // what the button offers to top up.
  const { budget, least, views, clicks, days, perDay, lacking } = plan
  // Speed is a multiplier of the price: a place that costs 2 for a thousand views is listed at 6
  // when the speed is 3. Names are in lower case because they stand in the middle of a sentence.
  const prices = places.map(
    (place) => `${placeName(place, adult).toLowerCase()} — ${fmtCoin(priceOf(cfg, place) * form.speed)}`,
  )
  // The speeds on offer come from the config and may include one that has no entry in `AD_SPEEDS`.
  // The empty object then leaves `hint` undefined, and the line shows the title without an
  // explanation.
  const { hint } = AD_SPEEDS[form.speed] ?? {}
  return (
    <>
      <Field label={`Сколько потратить максимум, ${COIN}`}>
        <SumInput digits={CENTS} value={form.budget} onChange={(budget) => change({ budget })} />
      </Field>
      <fieldset className={`chips ${css.quick}`} aria-label="Сумма">
        {QUICK.map((sum) => (
          <button key={sum} type="button" aria-pressed={budget === Number(sum)} onClick={() => change({ budget: sum })}>
            {sum}
          </button>
        ))}
      </fieldset>
      <div className={css.group}>
        <h4>Скорость показа — кто платит больше, того показывают чаще</h4>
        <Segments
          label="Скорость показа"
          value={form.speed}
          choices={cfg.speeds.map((speed) => ({ key: speed, label: speedTitle(speed) }))}
          onChange={(speed) => change({ speed })}
        />
        <p className="hint">
          {speedTitle(form.speed)}
          {hint && `: ${hint}`}. Цена за 1000 просмотров: {prices.join(", ")}.
        </p>
      </div>
      {budget >= least && (
        <div className="card">
          <p>
            Вы заплатите <b>не больше {fmtCoin(budget)}</b>. Это ≈ {fmtInt(views)} просмотров ≈ {fmtInt(clicks[0])}–
            {fmtInt(clicks[1])} переходов (обычно нажимают 0,5–1,5%).
          </p>
          {days !== null && (
            <p>
              Сейчас в выбранных местах ≈ {fmtInt(perDay)} показов в день — хватит примерно на{" "}
              {pluralRu(days, "день", "дня", "дней")}.
            </p>
          )}
          <p>
            Один человек в одном месте оплачивается не чаще раза в день. Сумма замораживается и списывается только за
            просмотры; остановите — остаток вернётся.
          </p>
        </div>
      )}
      {balance !== null && (
        <div className={css.balance}>
          <span>
            На балансе <b className={lacking > 0 ? css.short : undefined}>{fmtCoin(balance)}</b>
          </span>
          {lacking > 0 && (
            <button type="button" className="btn amber sm" onClick={() => raise("vm:open-wallet", { p2p: "buy" })}>
              Пополнить на {fmtCoin(lacking)}
            </button>
          )}
        </div>
      )}
    </>
  )
}

/**
 * Shows one preview for each chosen place and then the terms. Facts that don't apply are passed as
 * false, such as the topics when channels aren't chosen, or the 18+ line for an ordinary
 * advertisement.
 */
export function CheckStep({ cfg, categories, form, subject, plan }: StepProps) {
  // The address comes from `subject` and is laid over the form's own for the previews, so the
  // previews and the facts show the same one.
  const { places, adult, url } = subject
  const labels = new Map(categories)
  // A key that has no label in `categories` is shown as it is and not dropped. With no topics this
  // is an empty string, which the facts below turn into "все".
  const topics = form.categories.map((key) => labels.get(key) ?? key).join(", ")
  return (
    <>
      {places.map((place) => (
        <AdPreview key={place} place={place} form={{ ...form, url }} />
      ))}
      <div className="card">
        <Facts
          of={{
            "Куда ведёт": url,
            Где: places.map((place) => placeName(place, adult)).join(", "),
            "Темы каналов": places.includes("channels") && (topics || "все"),
            Скорость: speedTitle(form.speed),
            Максимум: fmtCoin(plan.budget),
            "18+": adult && "только взрослым",
          }}
        />
      </div>
      <p className="hint">
        Нельзя: обман, запрещённые товары, чужие бренды без разрешения
        {adult ? ", несовершеннолетние в любом виде" : ", материалы 18+ (для них — «Это реклама 18+»)"}.{" "}
        {cfg.auto_approve
          ? "Объявление начнёт показываться сразу; нарушения снимает модератор, остаток возвращается."
          : "Модератор проверит объявление; при отказе деньги вернутся целиком."}
      </p>
    </>
  )
}

/** As people will see it there. */
function AdPreview({ place, form }: { place: AdPlace; form: CampaignForm }) {
  const { url, image } = form
  const title = form.title || "Заголовок"
  const text = form.text || "Текст объявления"
  const button = form.button || "Подробнее"
  if (place === "popup") {
    const ad = { id: 0, title, text, button, image, url: url || "https://", sponsored: true }
    return <PopupAdCard inline ad={ad} onGo={() => {}} />
  }
  // The board and the channels share one bubble and differ only in the caption. Without an address
  // there is no button, the same rule `SponsoredPost` follows for a served advertisement.
  return (
    <div className={css.preview}>
      <span>{place === "board" ? "Над списком объявлений Доски" : "В конце ленты канала"}</span>
      <AdBubble title={title} text={text} button={url ? button : undefined} />
    </div>
  )
}
