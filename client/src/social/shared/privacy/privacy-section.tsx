/*
 * Draws the privacy part of the settings and opens its sheets. Presence and calls come from the
 * `Privacy` object handed in, and the presence choice is written back through its `save`. The
 * blocklist is loaded here, while the link preview switch is kept apart from both. One piece of
 * state names the open sheet, so no two of them can be open together.
 */
import type { UsersReply } from "@contract/user.ts"
import { useState } from "react"
import { linkPreviewsOn, setLinkPreviews } from "@/conversation/shared/link-previews.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { Chevron, Row, Segments, Toggle } from "@/core/ui/kit.ts"
import { HiddenStoriesSheet } from "@/screens.ts"
import { BlocklistSheet } from "./blocklist-sheet.tsx"
import { CallPrivacySheet } from "./call-privacy-sheet.tsx"
import { callsText } from "./call-rules.ts"
import css from "./privacy.module.css"
import type { Privacy } from "./use-privacy.ts"

/**
 * The keys are the values sent as `last_seen`. There is no choice for contacts here, unlike the
 * rules for calls.
 */
const SEEN_BY = [
  { key: "all", label: "Все" },
  { key: "nobody", label: "Никто" },
] as const

/**
 * `settings` is kept whole beside its parts because the calls sheet gets it spread into its props,
 * with `privacy` passed separately as the loaded reply.
 */
export function PrivacySection({ privacy: settings }: { privacy: Privacy }) {
  const { data: privacy, save } = settings
  // The sheet gets this whole load and not just the list, so the number in the row and the sheet's
  // content come from the same data.
  const blocks = useLoad(async (signal) => (await api<UsersReply>("/api/me/blocks", { signal })).users, [])
  const [previews, setPreviews] = useState(linkPreviewsOn)
  // "calls" has a second condition where it is drawn: its sheet needs the loaded reply, and its
  // row has no click handler before that.
  const [open, setOpen] = useState<"calls" | "blocks" | "stories" | null>(null)
  // The default also stands in while the reply loads. The choices are invisible then, and the line
  // under the title shows "…" in place of a claim that everyone can see.
  const seenBy = privacy?.last_seen ?? "all"
  // Undefined means not loaded and shows "…", while 0 means that nobody is blocked. Falling back
  // to 0 here would claim an empty list before the answer is known.
  const blocked = blocks.data?.length
  return (
    <>
      <h2 className="section-h">Приватность</h2>
      <div className="list">
        <Row
          icon="eye"
          title="Кто видит, когда я в сети"
          sub={
            !privacy
              ? "…"
              : seenBy === "nobody"
                ? "Никто: вместо «в сети» и времени собеседники видят «был(а) недавно»"
                : "Все, с кем у вас есть чат"
          }
        >
          {/* Hidden rather than left out while they load: the rows below must not jump. */}
          <div className={css.choices} style={privacy ? undefined : { visibility: "hidden" }}>
            <Segments
              label="Кто видит, когда я в сети"
              choices={SEEN_BY}
              value={seenBy}
              onChange={(last_seen) => last_seen !== seenBy && void save({ last_seen })}
            />
          </div>
        </Row>
        <Row
          icon="phone"
          title="Кто может мне звонить"
          sub={privacy ? callsText(privacy) : "…"}
          right={<Chevron />}
          onClick={privacy && (() => setOpen("calls"))}
        />
        <Row
          icon="ban"
          title="Чёрный список"
          sub={blocked === undefined ? "…" : blocked > 0 ? `${blocked} — не могут писать и звонить вам` : "Никого"}
          right={<Chevron />}
          onClick={() => setOpen("blocks")}
        />
        <Row
          icon="link"
          title="Превью ссылок"
          sub="Карточку собирает сервер Vellomirk: ему уходит только адрес ссылки, текст сообщения — нет"
          right={
            <Toggle
              checked={previews}
              onChange={(on) => {
                // This switch doesn't go through `save`: there is no request to wait for here and
                // no rollback. `setLinkPreviews` changes the setting itself, and the state below
                // is the copy that makes the toggle redraw.
                setLinkPreviews(on)
                setPreviews(on)
              }}
            />
          }
        />
        <Row
          icon="eyeOff"
          title="Скрытые истории"
          sub="Чьи истории вы не смотрите"
          right={<Chevron />}
          onClick={() => setOpen("stories")}
        />
      </div>
      {open === "calls" && privacy && (
        <CallPrivacySheet privacy={privacy} {...settings} onClose={() => setOpen(null)} />
      )}
      {open === "blocks" && <BlocklistSheet blocks={blocks} onClose={() => setOpen(null)} />}
      {open === "stories" && <HiddenStoriesSheet onClose={() => setOpen(null)} />}
    </>
  )
}
