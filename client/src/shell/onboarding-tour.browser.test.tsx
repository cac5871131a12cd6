/*
 * Swipes and clicks through the tour in a browser and reads the visible "n из 5" counter to see
 * which slide is current.
 */
import { expect, test, vi } from "vitest"
import { page } from "vitest/browser"
import { render } from "vitest-browser-react"
import { fingers } from "../../../tests/fakes/fingers.ts"
import { OnboardingTour } from "./onboarding-tour.tsx"

const at = (step: number) => expect.element(page.getByText(`${step} из 5`)).toBeVisible()
const button = (name: string) => page.getByRole("button", { name, exact: true })

function swipe(x: number, y = 0) {
  const finger = fingers(page.getByRole("heading").first().element())
  finger.down(0)
  finger.move(y / 2, x / 2)
  finger.up(y, x)
}

test("a clear swipe turns the page, and only the last button ends the tour", async () => {
  const onDone = vi.fn()
  await render(<OnboardingTour onDone={onDone} />)
  // One pixel short of the threshold, then more vertical than horizontal, then backwards from the
  // first slide: the counter must still say 1 after all three.
  swipe(-49)
  swipe(-60, 80)
  swipe(60)
  await at(1)
  swipe(-50)
  await at(2)
  swipe(50)
  await at(1)

  await button("Экран 5").click()
  await at(5)
  await expect.element(button("Пропустить")).not.toBeInTheDocument()
  // Past the last slide a swipe is clamped; it must not count as finishing.
  swipe(-200)
  await at(5)
  expect(onDone).not.toHaveBeenCalled()
  await button("Начать").click()
  expect(onDone).toHaveBeenCalledTimes(1)
})
