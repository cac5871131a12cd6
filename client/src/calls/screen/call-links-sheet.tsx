/*
 * Lets a user create, share, enter and revoke links that lead into a group call. The list is
 * loaded from `/api/call-links` and then kept current locally: creating puts a link at the front,
 * revoking takes it out after the server has agreed. A created link is copied to the clipboard and
 * put in `shared`, which swaps this sheet for the share sheet until that one is closed.
 */
import type { CallKind, CallLinkRecord, CallLinkReply, CallLinksReply } from "@contract/calls.ts"
import { useState } from "react"
import { copyOnArrival } from "@/core/base/clipboard.ts"
import { SITE_ORIGIN } from "@/core/base/config.ts"
import { fmtDayMonth } from "@/core/base/dates.ts"
import { raise } from "@/core/base/window-events.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { useOneEffect } from "@/core/hooks/use-one-effect.ts"
import { withoutScheme } from "@/core/links/links.ts"
import { api } from "@/core/net/api.ts"
import { askConfirm, Icon, Row, Sheet, useToast, Waiting } from "@/core/ui/kit.ts"
import { ShareSheet } from "@/screens.ts"
import css from "./calls-tab.module.css"

const callLinkUrl = (token: string) => `${SITE_ORIGIN}/call/${token}`

/**
 * `as const` keeps the literal types, so `kind` can be passed to `create` as a CallKind.
 */
const KINDS = [
  { kind: "audio", icon: "phone", label: "Аудио" },
  { kind: "video", icon: "video", label: "Видео" },
] as const

/** Links by which several people come into one call. */
export function CallLinksSheet({ onClose }: { onClose: () => void }) {
  const toast = useToast()
  // While set, the share sheet is drawn instead of the list; both a new link and the share button
  // of a row set it.
  const [shared, setShared] = useState<CallLinkRecord | null>(null)
  const { data, error, reload, setData, take } = useLoad(
    async (signal) => (await api<CallLinksReply>("/api/call-links", { signal })).links,
    [],
  )
  // Supplies the idempotency key of the creating request. It is asked per call type, so an audio
  // link and a video link do not share one.
  const once = useOneEffect()
  const [create, creating] = useAction(async (call_type: CallKind) => {
    const making = once(call_type, (idemKey) =>
      api<CallLinkReply>("/api/call-links", { method: "POST", body: { call_type }, idemKey }),
    )
    // Copying starts with the promise of the address, before the answer is awaited. Browsers tie
    // clipboard access to a recent user gesture, and a copy begun after the network wait could be
    // refused.
    const copying = copyOnArrival(making.then(({ link }) => callLinkUrl(link.token)))
    const answer = await making
    const { link } = answer
    // Alone, it would look like the whole list.
    if (!data) void reload()
    else
      void take(answer, (links = []) => [{ ...link, in_call: 0 }, ...links.filter(({ token }) => token !== link.token)])
    // A failed copy only costs the toast; the share sheet opens either way, so the link can still
    // be passed on.
    if (await copying) toast("Ссылка скопирована — отправьте её тем, кого зовёте", "success")
    setShared(link)
  })
  const [revoke, revoking] = useAction(async ({ token }: CallLinkRecord) => {
    const agreed = await askConfirm({
      title: "Отозвать ссылку?",
      text: "По ней больше никто не войдёт. Идущий звонок продолжится.",
      confirmLabel: "Отозвать",
      danger: true,
    })
    // Declining the question leaves both the server and the list untouched.
    if (!agreed) return
    // Awaited before the list changes: if the request fails, the row stays, since the link may
    // still work.
    await api(`/api/call-links/${token}`, { method: "DELETE" })
    // Filters the list as it is at that moment, not as it was when the question was asked; a list
    // not yet loaded counts as empty.
    setData((links = []) => links.filter((link) => link.token !== token))
  })

  if (shared) {
    const kind = shared.call_type === "video" ? "Видеозвонок" : "Звонок"
    return (
      <ShareSheet
        url={callLinkUrl(shared.token)}
        title="Звонок по ссылке"
        text={`${kind} в Vellomirk — заходите по ссылке`}
        onClose={() => setShared(null)}
      />
    )
  }
  // Both create buttons are disabled while either kind is being made. Until there is data, the
  // waiting block shows progress or the error with a retry. A loaded but empty list draws neither
  // that block nor the heading.
  return (
    <Sheet open title="Звонок по ссылке" onClose={onClose}>
      <p>
        Кто откроет ссылку и войдёт в Vellomirk, попадёт в звонок — до 8 человек. Ссылка работает 30 дней или пока вы её
        не отзовёте.
      </p>
      <div className={css.create}>
        {KINDS.map(({ kind, icon, label }) => (
          <button
            key={kind}
            type="button"
            className="btn primary"
            disabled={creating}
            onClick={() => void create(kind)}
          >
            <Icon name={icon} size={18} /> {label}
          </button>
        ))}
      </div>
      {!data && <Waiting error={error} onRetry={reload} />}
      {data && data.length > 0 && (
        <>
          <h2 className="section-h">Мои ссылки</h2>
          <div className="list">
            {data.map((link) => {
              // A link that comes without `in_call` counts as empty, and the line about people in
              // the call is then left out.
              const { token, call_type, in_call = 0, expires_at } = link
              return (
                <Row
                  key={token}
                  icon={call_type === "video" ? "video" : "phone"}
                  title={<span className={css.link}>{withoutScheme(callLinkUrl(token))}</span>}
                  sub={`${in_call > 0 ? `Сейчас в звонке: ${in_call} · ` : ""}до ${fmtDayMonth(expires_at)}`}
                >
                  <span className={css.buttons}>
                    <button
                      type="button"
                      className="btn primary sm"
                      onClick={() => {
                        // This sheet closes first, so it does not remain over the call that the
                        // event opens.
                        onClose()
                        raise("vm:open-call", { token, agreed: true })
                      }}
                    >
                      Войти
                    </button>
                    <button type="button" className="btn ghost sm" onClick={() => setShared(link)}>
                      Поделиться
                    </button>
                    <button
                      type="button"
                      className="btn danger sm"
                      disabled={revoking}
                      onClick={() => void revoke(link)}
                    >
                      Отозвать
                    </button>
                  </span>
                </Row>
              )
            })}
          </div>
        </>
      )}
    </Sheet>
  )
}
