import { expect, test } from "vitest"
import { dropWait } from "./socket.ts"
import { retryWait } from "./start-up.ts"

test("a service that stays away is asked less and less often", () => {
  const seconds = (wait: (tries: number) => number) => [0, 1, 2, 3, 4, 5, 50].map((tries) => wait(tries) / 1000)
  expect(seconds(retryWait)).toEqual([5, 10, 20, 40, 60, 60, 60])
  expect(seconds(dropWait)).toEqual([1, 2, 4, 8, 16, 30, 30])
})
