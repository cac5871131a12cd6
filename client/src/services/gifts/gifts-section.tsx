import type { GiftsReply, KeptGift } from "@contract/gifts.ts"
import type { User } from "@contract/user.ts"
import { useState } from "react"
import { formatDate } from "@/core/base/dates.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { type Load, useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { Avatar, Empty, Row, Segments, Sheet, Toggle, Waiting } from "@/core/ui/kit.ts"
import { GiftPicker } from "@/screens.ts"
import { loadContacts } from "@/social/shared/contacts.ts"
import { Figures } from "@/wallet/shared/figures.tsx"
import { fmtCoin } from "@/wallet/shared/money.ts"
import css from "./gifts.module.css"

type List = "received" | "sent"

const EMPTY = {
  received: { title: "Подарков пока нет", text: "Подарки от друзей появятся здесь и на вашем профиле." },
  sent: { title: "Вы ещё никого не радовали", text: "Отправьте подарок из чата или выберите контакт кнопкой выше." },
}

/** What the person was given and has given, and the way to a new gift. */
export function GiftsSection() {
  const { data, error, reload } = useLoad((signal) => api<GiftsReply>("/api/gifts", { signal }), [], {
    on: ["vlm:updated"],
  })
  const [list, setList] = useState<List>("received")
  const [choosing, setChoosing] = useState(false)
  const [peer, setPeer] = useState<User | null>(null)
  const [wasAsked, setAsked] = useState(false)
  const contacts = useLoad(async (signal) => (wasAsked ? loadContacts(signal) : undefined), [wasAsked])
  if (!data) return <Waiting error={error} onRetry={reload} />

  const gifts = data[list]
  const counted = (label: string, { length }: unknown[]) => (length ? `${label} · ${length}` : label)
  return (
    <>
      <div className="card">
        <Figures
          of={[
            { label: "Получено", value: data.stats.received },
            { label: "Отправлено", value: data.sent.length },
          ]}
        />
        <button
          type="button"
          className="btn primary"
          onClick={() => {
            setAsked(true)
            setChoosing(true)
          }}
        >
          🎁 Отправить подарок
        </button>
        <p>Подарок остаётся у получателя — его видно на профиле. Лимитированные — с номером, коллекционные.</p>
      </div>
      <div className={css.lists}>
        <Segments
          label="Подарки"
          value={list}
          choices={[
            { key: "received", label: counted("Полученные", data.received) },
            { key: "sent", label: counted("Отправленные", data.sent) },
          ]}
          onChange={setList}
        />
      </div>
      {gifts.length > 0 ? (
        <div className="list">
          {gifts.map((gift) => (
            <GiftRow key={gift.id} gift={gift} isOwn={list === "received"} onChanged={reload} />
          ))}
        </div>
      ) : (
        <Empty icon="gift" {...EMPTY[list]} />
      )}
      <Sheet open={choosing} tall title="Кому подарок?" onClose={() => setChoosing(false)}>
        <Contacts
          load={contacts}
          onPick={(contact) => {
            setChoosing(false)
            setPeer(contact)
          }}
        />
      </Sheet>
      {peer && (
        <GiftPicker
          open
          peer={peer}
          // Also when nobody was told that it was sent: the answer may have been lost.
          onClose={() => {
            setPeer(null)
            void reload()
          }}
        />
      )}
    </>
  )
}

function Contacts({ load, onPick }: { load: Load<User[] | undefined>; onPick: (contact: User) => void }) {
  const { data, error, reload } = load
  if (!data) return <Waiting error={error} onRetry={reload} />
  if (data.length === 0) {
    return (
      <Empty
        icon="users"
        title="Контактов нет"
        text="Добавьте контакты в «Настройки» → «Контакты» или отправьте подарок прямо из чата (⋮ → Отправить подарок)."
      />
    )
  }
  return (
    <div className="list">
      {data.map((contact) => (
        <Row
          key={contact.id}
          left={<Avatar user={contact} size={36} />}
          title={contact.alias || contact.display_name}
          sub={`@${contact.username}`}
          onClick={() => onPick(contact)}
        />
      ))}
    </div>
  )
}

interface GiftRowProps {
  gift: KeptGift
  /** The person was given it. */
  isOwn: boolean
  onChanged: () => Promise<void>
}

function GiftRow({ gift, isOwn, onChanged }: GiftRowProps) {
  const { id, emoji, title, edition_no, supply, from, to, price_vlm, attached_vlm, message, created_at } = gift
  const [show, busy] = useAction(async (shown_on_profile: boolean) => {
    await api(`/api/gifts/${id}`, { method: "PATCH", body: { shown_on_profile } })
    await onChanged()
  })
  const facts = [
    isOwn ? `от ${from?.display_name ?? "Анонимно"}` : `для ${to.display_name}`,
    `${fmtCoin(price_vlm)}${attached_vlm ? ` + ${fmtCoin(attached_vlm)}` : ""}`,
    message && `«${message}»`,
    formatDate(created_at),
  ]
  return (
    <Row
      title={`${emoji} ${title}${edition_no ? ` №${edition_no}${supply ? `/${supply}` : ""}` : ""}`}
      sub={facts.filter(Boolean).join(" · ")}
    >
      {isOwn && (
        <div className={css.shown}>
          <span>Показывать на профиле</span>
          <Toggle
            label="Показывать на профиле"
            checked={gift.shown_on_profile}
            disabled={busy}
            onChange={(on) => void show(on)}
          />
        </div>
      )}
    </Row>
  )
}
