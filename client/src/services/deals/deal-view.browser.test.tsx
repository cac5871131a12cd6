import type { DealReply, EscrowDeal } from "@contract/deals.ts"
import { expect, test, vi } from "vitest"
import { page } from "vitest/browser"
import { render } from "vitest-browser-react"
import { createStore } from "zustand/vanilla"
import type { AppStore } from "@/core/chats/app-store.ts"
import { api } from "@/core/net/api.ts"
import { getBase } from "@/core/net/mirrors.ts"
import { saveSession } from "@/core/net/session.ts"
import { AppContext } from "@/core/session/use-app.ts"
import { ToastProvider } from "@/core/ui/kit.ts"
import { newPerson } from "../../../../tests/harness/people.ts"
import { DealButtons } from "./deal-buttons.tsx"
import { DealChecklist } from "./deal-checklist.tsx"
import { DealGoods } from "./deal-goods.tsx"

async function newDeal(): Promise<EscrowDeal> {
  const [buyer, seller] = await Promise.all([newPerson(getBase()), newPerson(getBase())])
  saveSession(buyer.tokens)
  const body = { seller: seller.user.username, amount: 5, title: "Ключ", checklist: ["Подошёл", "Не занят"] }
  return (await api<DealReply>("/api/deals", { method: "POST", body })).deal
}

test("a press that meant what was there before neither cancels nor pays", async () => {
  const deal = await newDeal()
  const act = vi.fn(async () => true)
  const app = createStore(() => ({ user: { id: 1 } })) as unknown as AppStore
  const buttons = (status: EscrowDeal["status"]) => (
    <AppContext value={app}>
      <DealButtons deal={{ ...deal, status }} busy={false} act={act} />
    </AppContext>
  )
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] })
  const screen = await render(buttons("funded"))
  const cancel = page.getByRole("button", { name: "Отменить сделку" })
  const { left, top } = cancel.element().getBoundingClientRect()
  const press = () => (document.elementFromPoint(left + 9, top + 9) as HTMLElement).click()
  // The second tap of two on the list.
  press()
  // The seller accepts just as the buyer cancels.
  await screen.rerender(buttons("accepted"))
  press()
  vi.runAllTimers()
  vi.useRealTimers()
  const pay = page.getByRole("button", { name: "Подтвердить получение" })
  await pay.click()
  expect(act.mock.calls).toEqual([[`/api/vlm/escrow/${deal.id}/release`]])
  press()
  expect(act).toHaveBeenCalledOnce()
})

test("goods that the seller has written down go to the buyer with «Выполнено»", async () => {
  const deal: EscrowDeal = { ...(await newDeal()), role: "seller", status: "accepted" }
  const act = vi.fn(async () => true)
  await render(
    <ToastProvider>
      <DealGoods deal={deal} busy={false} act={act} />
      <DealButtons deal={deal} busy={false} act={act} />
    </ToastProvider>,
  )
  await page.getByLabelText("Цифровой товар").fill("AAAA-1111 ")
  await page.getByRole("button", { name: "Выполнено", exact: true }).click()
  expect(act.mock.calls).toEqual([[`/api/deals/${deal.id}/secret`, { secret: "AAAA-1111" }]])
})

test("of two quick ticks both stay", async () => {
  const deal = await newDeal()
  await render(
    <ToastProvider>
      <DealChecklist deal={deal} canTick onReply={() => {}} />
    </ToastProvider>,
  )
  for (const { text } of deal.checklist) (page.getByLabelText(text).element() as HTMLElement).click()
  const ticks = async () => (await api<DealReply>(`/api/deals/${deal.id}`)).deal.checklist.map(({ done }) => done)
  await expect.poll(ticks).toEqual([true, true])
})
