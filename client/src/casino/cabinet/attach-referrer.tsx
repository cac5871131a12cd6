/*
 * Lets an invited player name the inviter, or shows who it was once that is settled. The field
 * starts with the name or code kept in storage under vm_ref, and a successful reply clears that
 * key, shows a toast and tells the parent through onChanged, whose fresh me then decides what is
 * drawn.
 */
import type { AttachReply, ReferrerInfo } from "@contract/partners.ts"
import { useState } from "react"
import { plainName } from "@/core/base/format.ts"
import { readKey, writeKey } from "@/core/base/storage.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useOneEffect } from "@/core/hooks/use-one-effect.ts"
import { api } from "@/core/net/api.ts"
import { inPage } from "@/core/ui/in-page.ts"
import { useToast } from "@/core/ui/kit.ts"
import { NameField } from "./name-field.tsx"
import css from "./referral.module.css"

interface Props {
  me: ReferrerInfo | undefined
  onChanged: () => void
}

/** Whoever was invited can say so, as long as that counts. */
export function AttachReferrer({ me, onChanged }: Props) {
  const toast = useToast()
  const once = useOneEffect()
  // The function form reads storage on the first render only, so typing isn't overwritten later.
  const [typed, setTyped] = useState(() => readKey("vm_ref") ?? "")
  const ref = plainName(typed)
  const [attach, busy] = useAction(async () => {
    const reply = await once(ref, (idemKey) =>
      api<AttachReply>("/api/ref/attach", { method: "POST", body: { ref }, idemKey }),
    )
    // Reached only after the request succeeded; a refused one leaves the stored value for another
    // try.
    writeKey("vm_ref", null)
    toast(reply.promo ? `Промокод ${reply.promo} принят` : `Пригласивший указан: @${reply.handle}`, "success")
    onChanged()
  })
  // The form needs me to be loaded, unset and still allowed by can_set. Otherwise the card appears
  // if an inviter with a handle is known, and nothing is drawn in the remaining cases.
  if (!me || me.set || !me.can_set) {
    return (
      me?.set &&
      me.handle && (
        <p className="card">
          <span>
            Вас пригласил <b>@{me.handle}</b>
            {me.promo && ` · промокод ${me.promo}`}
          </span>
        </p>
      )
    )
  }
  const submit = inPage(() => void attach())
  return (
    <form className="card" onSubmit={submit}>
      <p>
        Вас кто-то пригласил? Укажите его @имя — это можно сделать до первой ставки и в первые 72 часа после
        регистрации.
      </p>
      <div className={css.line}>
        <NameField label="Кто пригласил" placeholder="@имя" value={typed} onChange={setTyped} />
        <button type="submit" className="btn amber" disabled={busy || ref.length < 3}>
          Указать
        </button>
      </div>
    </form>
  )
}
