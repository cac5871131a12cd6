import { expect, test, vi } from "vitest"
import { renderHook } from "vitest-browser-react"
import { raise } from "../base/window-events.ts"
import { useLoad } from "./use-load.ts"
import { usePages } from "./use-pages.ts"

/** Requests that the test answers, in the order it likes. */
function openRequests<T>() {
  const open: { resolve: (answer: T) => void; reject: (error: Error) => void }[] = []
  const ask = (_what?: unknown) => new Promise<T>((resolve, reject) => open.push({ resolve, reject }))
  return { open, ask }
}

test("a load that was overtaken changes nothing; what is there outlives a failure", async () => {
  const { open, ask } = openRequests<string>()
  const { result, rerender, act } = await renderHook(({ id }: { id: number } = { id: 1 }) =>
    useLoad(() => ask(id), [id]),
  )
  await rerender({ id: 2 })
  await act(async () => open[1]!.resolve("second"))
  await act(async () => open[0]!.resolve("first"))
  expect(result.current).toMatchObject({ data: "second", loading: false })

  await act(async () => void result.current.reload())
  await act(async () => result.current.setData("changed"))
  await act(async () => open[2]!.resolve("from before the change"))
  expect(result.current.data).toBe("changed")
  await act(async () => open[3]!.reject(new Error("offline")))
  expect(result.current).toMatchObject({ data: "changed", error: { message: "offline" }, loading: false })

  await act(async () => raise("vm:socket-connect"))
  await act(async () => open[4]!.resolve("back"))
  await act(async () => raise("vm:socket-connect"))
  expect(result.current).toMatchObject({ data: "back", error: undefined })
  expect(open).toHaveLength(5)
})

test("what falls due in a hidden tab waits until somebody looks, but for what must go on", async () => {
  const hidden = vi.spyOn(document, "hidden", "get").mockReturnValue(true)
  const ask = vi.fn(async (what: string) => what)
  await renderHook(() => {
    useLoad(() => ask("list"), [], { every: 10 })
    useLoad(() => ask("payment"), [], { every: 10, evenHidden: true })
  })
  const asked = (name: string) => ask.mock.calls.filter(([what]) => what === name).length
  await expect.poll(() => asked("payment")).toBeGreaterThan(3)
  expect(asked("list")).toBe(1)
  hidden.mockRestore()
  document.dispatchEvent(new Event("visibilitychange"))
  await expect.poll(() => asked("list")).toBeGreaterThan(2)
})

test("pages bring no item twice and none of the list before", async () => {
  const { open, ask } = openRequests<{ items: { id: number }[]; next: number | null }>()
  const { result, rerender, act } = await renderHook(({ key }: { key: string } = { key: "a" }) => usePages(ask, key))
  const items = (...ids: number[]) => ids.map((id) => ({ id }))
  await act(async () => open[0]!.resolve({ items: items(1, 2), next: 2 }))
  await act(async () => void result.current.more())
  await act(async () => void result.current.more())
  expect(open).toHaveLength(2)
  await act(async () => open[1]!.resolve({ items: items(2, 3), next: 3 }))
  expect(result.current).toMatchObject({ items: items(1, 2, 3), hasMore: true })

  await act(async () => void result.current.more())
  await rerender({ key: "b" })
  await act(async () => open[2]!.resolve({ items: items(4), next: 4 }))
  await act(async () => open[3]!.resolve({ items: items(7), next: null }))
  expect(result.current).toMatchObject({ items: items(7), hasMore: false })
})

test("a list that couldn't be begun anew is, once the connection is back", async () => {
  const { open, ask } = openRequests<{ items: { id: number }[]; next: number | null }>()
  const { result, act } = await renderHook(() => usePages(ask, "a"))
  const items = (...ids: number[]) => ids.map((id) => ({ id }))
  await act(async () => open[0]!.resolve({ items: items(9, 8), next: 8 }))
  await act(async () => void result.current.reload())
  await act(async () => open[1]!.reject(new Error("offline")))
  await act(async () => raise("vm:socket-connect"))
  await act(async () => open[2]!.resolve({ items: items(10, 9), next: 9 }))
  expect(result.current.items).toEqual(items(10, 9))
})
