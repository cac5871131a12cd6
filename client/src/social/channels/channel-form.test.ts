/*
 * Checks which fields a save of the channel settings sends, and in what form. The helper edits a
 * form made from the channel and turns the resulting pairs into an object.
 */
import type { Chat } from "@contract/chat.ts"
import { expect, test } from "vitest"
import { type ChannelForm, changesSince, formOf } from "./channel-form.ts"

const chat = {
  id: 1,
  type: "channel",
  name: "Кошки",
  username: "cats",
  is_public: true,
  adult: true,
  sub_price: 10,
} as Chat
/**
 * By default the channel is the same at the start and at the save; passing now plays a change made
 * elsewhere.
 */
const sent = (change: Partial<ChannelForm>, isOwner = true, now = chat) =>
  Object.fromEntries(changesSince(chat, now, { ...formOf(chat), ...change }, isOwner))
const ALWAYS = ["name", "about", "category", "ads_enabled", "signatures", "comments", "is_public"]

test("link, 18+ mark and prices go out only when they changed", () => {
  expect(Object.keys(sent({}))).toEqual(ALWAYS)
  expect(sent({ username: "", is_public: false })).toMatchObject({ username: "", is_public: "false" })
  expect(sent({ username: "@dogs", is_public: false })).toMatchObject({ username: "dogs", is_public: "true" })
  expect(sent({ sub_price: "12,5", private_price: "2" })).toMatchObject({ sub_price: "12.5", private_price: "2" })
  expect(sent({ sub_price: "" })).toMatchObject({ sub_price: "0" })
  // "10,0" reads as 10, the price already set, so it isn't sent.
  expect(Object.keys(sent({ sub_price: "10,0" }))).toEqual(ALWAYS)
  expect(Object.keys(sent({ sub_price: "5", adult: false }, false))).toEqual(ALWAYS)
  expect(() => sent({ sub_price: "1,2,3" })).toThrow("Не понимаю цену")
})

test("what another device has changed meanwhile stays as it is", () => {
  const now = { ...chat, username: "dogs", sub_price: 20 }
  expect(Object.keys(sent({}, false, now))).toEqual(ALWAYS)
  // The form still says 10 while the channel now has 20, yet sub_price stays out: it equals the
  // starting value.
  expect(Object.keys(sent({ private_price: "2" }, true, now))).toEqual([...ALWAYS, "private_price"])
})
