import { expect, test } from "vitest"
import type { ChatMessage } from "../../shared/message.ts"
import { followReactions } from "./reaction-marks.ts"

const MY_ID = 1
const sent = (id: number, ...reactions: [emoji: string, count: number, me?: boolean][]) =>
  ({
    id,
    sender_id: MY_ID,
    reactions: reactions.map(([emoji, count, me = false]) => ({ emoji, count, me })),
  }) as unknown as ChatMessage

test("celebrates what others added since the last look, and nothing that was only loaded late", () => {
  localStorage.removeItem("vm_rx_7")
  const look = followReactions(7)
  const hit = (...messages: ChatMessage[]) => look(messages, MY_ID)
  expect(hit(sent(10, ["🔥", 2]), sent(11))).toBeNull()
  expect(hit(sent(10, ["🔥", 2]), sent(11, ["👍", 1]))).toBe("👍")
  expect(hit(sent(10, ["🔥", 3, true]), sent(11, ["👍", 1]))).toBeNull()
  expect(hit(sent(5, ["😂", 4]), sent(10, ["🔥", 2]), sent(11))).toBeNull()
  expect(hit(sent(5, ["😂", 5]), sent(10, ["🔥", 2]), sent(11))).toBe("😂")
  expect(hit(sent(5, ["😂", 5]), sent(10, ["🔥", 2]), { ...sent(12, ["👍", 9]), sender_id: 2 })).toBeNull()

  const later = followReactions(7)
  expect(later([sent(10, ["🔥", 2])], MY_ID)).toBeNull()
  expect(later([sent(10, ["🔥", 2]), sent(13, ["👍", 1])], MY_ID)).toBe("👍")
})
