import { expect, test } from "vitest"
import { holdsUnsent } from "@/core/base/unsent.ts"
import { saveSession } from "@/core/net/session.ts"
import { wipeAccountData } from "@/core/vault/key-store.ts"
import { idb } from "@/core/vault/local-db.ts"
import { saveNoTrace } from "@/core/vault/lock-config.ts"
import {
  dropUnsent,
  getDraft,
  getDraftReply,
  getUnsent,
  giveBack,
  keepUnsent,
  setDraft,
  setDraftReply,
} from "./drafts.ts"

const copies = () => idb.keys("kv").then((keys) => keys.filter((key) => String(key).startsWith("outbox:draft:")))

test("an app that was killed before the browser wrote the drafts to the disk has them all the same", async () => {
  await wipeAccountData()
  saveSession({ user: { id: 7, username: "anna", display_name: "Анна" } })
  setDraft(1, "отправлено")
  await expect.poll(copies).toHaveLength(1)
  const disk = { ...localStorage }

  setDraft(1, "")
  keepUnsent(1, { key: "sent", text: "отправлено" })
  dropUnsent(1, "sent")
  setDraft(2, "набрано")
  setDraftReply(2, 20)
  keepUnsent(3, { key: "hangs", text: "боту" })
  await expect.poll(copies).toHaveLength(5)
  localStorage.clear()
  Object.assign(localStorage, disk)

  const next = "../../core/vault/draft-copies.ts?after=the-kill"
  const { restoreDrafts }: typeof import("@/core/vault/draft-copies.ts") = await import(/* @vite-ignore */ next)
  expect(await restoreDrafts()).toBe(true)
  expect([getDraft(1), getUnsent(1), getDraft(2), getDraftReply(2)]).toEqual(["", [], "набрано", 20])
  expect(localStorage.vm_draft_unsent_3).toContain("боту")

  await wipeAccountData()
  expect(await copies()).toEqual([])
  // Its request fails only now.
  giveBack(3, "hangs", "next")
  expect(getUnsent(3)).toEqual([])
})

test("no-trace mode takes drafts off the disk, and the page keeps them", async () => {
  await wipeAccountData()
  saveSession({ user: { id: 7, username: "anna", display_name: "Анна" } })
  setDraft(1, "до режима")
  await expect.poll(copies).toHaveLength(1)
  await saveNoTrace(true)
  setDraft(2, "в режиме")
  expect([getDraft(1), getDraft(2), holdsUnsent()]).toEqual(["до режима", "в режиме", true])
  expect([Object.keys(localStorage).filter((key) => key.startsWith("vm_draft")), await copies()]).toEqual([[], []])
  await saveNoTrace(false)
  expect([localStorage.vm_draft_1, localStorage.vm_draft_2, holdsUnsent()]).toEqual(["до режима", "в режиме", false])
})
