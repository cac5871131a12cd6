/*
 * Checks for which user agents inviteTargets offers an SMS, and how the link to it begins.
 */
import { expect, test } from "vitest"
import { type Invitation, inviteTargets } from "./invitation.ts"

/**
 * The "&" in the text matters: unless encoded as %26, it would end the body early.
 */
const invitation: Invitation = { link: "https://a.example/@anna", around: "Привет", whole: "Привет & пока" }
const smsOf = (agent: string, inShell = false) =>
  inviteTargets(invitation, agent, inShell).find(({ label }) => label === "SMS")?.href

test("only phones send an SMS, each in its own way", () => {
  const body = `body=${encodeURIComponent(invitation.whole)}`
  expect(smsOf("Mozilla/5.0 (Windows NT 10.0)")).toBeUndefined()
  expect(smsOf("Mozilla/5.0 (Linux; Android 14)")).toBe(`sms:?${body}`)
  expect(smsOf("Mozilla/5.0 (iPhone; CPU iPhone OS 17_0)", true)).toBe(`sms:&${body}`)
})
