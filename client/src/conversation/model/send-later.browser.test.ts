import { expect, test, vi } from "vitest"
import { saveSession } from "@/core/net/session.ts"

test("words whose scheduling got no answer keep their send id over a reload, until they are taken", async () => {
  saveSession({ user: { id: 1, username: "anna", display_name: "Анна" } })
  const used: string[] = []
  const press = async (caption: string, answer: () => Promise<object>) => {
    // As after a reload.
    vi.resetModules()
    const { sendLater } = await import("./send-later.ts")
    const screen = {
      chatId: 5,
      toast: () => {},
      attachments: { getState: () => ({ items: [] }) },
      composer: { readWords: () => ({ caption }), link: { cardFor: () => null }, dropWords() {}, takeWords() {} },
      conversation: {
        scheduleText(_text: string, _date: Date, { sendId }: { sendId: string }) {
          used.push(sendId)
          return answer()
        },
      },
    }
    await sendLater(screen as never, new Date()).catch(() => {})
  }
  const lost = () => Promise.reject(new Error("Нет соединения с сервером"))
  const taken = async () => ({ send_at: new Date().toISOString() })
  await press("Утром", lost)
  await press("Утром", taken)
  await press("Утром", lost)
  await press("Вечером", lost)
  expect(used[1]).toBe(used[0])
  expect(new Set(used).size).toBe(3)
})
