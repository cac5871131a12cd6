/*
 * Checks the interface kit in a real browser, because the results hang on layout, picture
 * decoding, pointer events and focus. The tests render a kit component or a small host around a
 * gesture hook, drive it with made-up fingers or DOM events, and read back the DOM or the recorded
 * calls. What arrives later, such as an import or a picture, is polled for; what must not happen
 * is checked after a pause longer than the time limit concerned. The retry test keeps its progress
 * in a module-level list that it uses up, so it can run only once per load of the module.
 */
import { useLayoutEffect, useState } from "react"
import { createRoot } from "react-dom/client"
import { expect, test, vi } from "vitest"
import { cdp, page } from "vitest/browser"
import { render } from "vitest-browser-react"
import { fingers } from "../../../../tests/fakes/fingers.ts"
import { sleep } from "../base/async.ts"
import { raise } from "../base/window-events.ts"
import { ErrorBoundary } from "./error-boundary.tsx"
import { type DragOptions, trackDrag, useLongPress } from "./gestures.ts"
import { iconNamed } from "./icon.tsx"
import { ICON_PATHS } from "./icon-paths.ts"
import { Avatar, Field, Icon, PremiumStar, Row, Screen, Toggle } from "./kit.ts"
import { type LazyScreen, lazyScreen } from "./lazy-screen.tsx"
import { MORE_ICON_PATHS } from "./more-icon-paths.ts"
import { ZoomImage } from "./zoom-image.tsx"

const PIXEL = "data:image/gif;base64,R0lGODlhAQABAIAAAP///wAAACwAAAAAAQABAAACAkQBADs="

test("a face falls back from its picture, and tries a new one", async () => {
  const user = { display_name: "Анна Ковалёва", avatar: "/uploads/gone.png" }
  const screen = await render(<Avatar user={user} />)
  await expect.element(page.getByText("АК")).toBeVisible()
  // The earlier failure must not stick to the component: the same avatar gets a new address and
  // has to try it, so the initials go.
  await screen.rerender(<Avatar user={{ ...user, avatar: PIXEL }} />)
  await expect.element(page.getByText("АК")).not.toBeInTheDocument()
  const picture = screen.container.querySelector("img")!
  expect(picture.src).toBe(PIXEL)
  await expect.element(picture).toBeVisible()
  // A file of some kilobytes that takes gigabytes once it is drawn.
  const huge = Object.assign(document.createElement("canvas"), { width: 3000, height: 3000 }).toDataURL()
  // The blank canvas has nine million pixels but packs into a short address, so the file's length
  // gives no warning. It is a valid picture, and still the initials must come back.
  await screen.rerender(<Avatar user={{ ...user, avatar: huge }} />)
  await expect.element(page.getByText("АК")).toBeVisible()
  await screen.rerender(<Avatar user={{ display_name: "Анна", saved: true }} />)
  expect(screen.container.querySelector("path")!.getAttribute("d")).toBe(ICON_PATHS.lock)
  await screen.rerender(<Avatar user={{ display_name: "Погода", is_bot: true }} />)
  await expect.element(page.getByText("🦎")).toBeVisible()
})

/**
 * Without `marks` the join throws while drawing, which is how the test makes a row that can't be
 * drawn.
 */
const Line = ({ marks }: { marks?: string[] }) => <p>{marks!.join()}</p>

test("what can't be drawn takes only itself away, and comes back with its next state", async () => {
  // The broken row is keyed "два", the same key it gets once its marks arrive. So React keeps the
  // failed boundary, and only the changed `resetKey` can bring the row back; a new key would mount
  // a fresh boundary and prove nothing.
  const rows = (second?: string[]) =>
    [["раз"], second, ["три"]].map((marks) => (
      <ErrorBoundary silent key={marks?.[0] ?? "два"} resetKey={marks}>
        <Line marks={marks} />
      </ErrorBoundary>
    ))
  // React reports errors that a boundary catches to the console; this one is expected, so it is
  // kept out of the output.
  const log = vi.spyOn(console, "error").mockImplementation(() => {})
  const screen = await render(rows())
  expect(screen.container.textContent).toBe("разтри")
  await screen.rerender(rows(["два"]))
  expect(screen.container.textContent).toBe("раздватри")
  log.mockRestore()
})

test("a portrait photo is cut to the circle, which stands where it should", async () => {
  const photo = Object.assign(document.createElement("canvas"), { width: 60, height: 200 }).toDataURL()
  const screen = await render(<Avatar user={{ avatar: photo }} size={50} />)
  const picture = screen.container.querySelector("img")!
  // Until the picture is decoded its own 60 by 200 proportions may not count in the layout, and
  // the sizes below would prove little.
  await picture.decode()
  // The container's height is measured too: it would be more than 50 if the circle sat on a text
  // line with room left beneath it.
  expect([picture.offsetWidth, picture.offsetHeight, screen.container.offsetHeight]).toEqual([50, 50, 50])
})

test("each icon draws something; one that only the service knows keeps its square", async () => {
  const names = Object.keys({ ...ICON_PATHS, ...MORE_ICON_PATHS })
  // "Back" differs from a real name only in its capital, and "toString" exists on every plain
  // object; neither may find a path.
  const screen = await render([...names, "Back", "toString"].map((name) => <Icon key={name} name={iconNamed(name)} />))
  // An empty path has length 0, so a length above 5 tells a drawn icon from an empty square.
  const look = () => [...screen.container.querySelectorAll("path")].map((path) => path.getTotalLength() > 5)
  // Polled, since the names from the second set get their outline only after its import has
  // finished.
  await expect.poll(look).toEqual([...names.map(() => true), false, false])
  expect(screen.container.querySelector("svg:last-child")!.getBoundingClientRect().width).toBe(22)
})

test("a switch changes alone and has the name of its row; a row takes the keyboard", async () => {
  const [onRow, onSwitch] = [vi.fn(), vi.fn()]
  const right = <Toggle checked={false} onChange={onSwitch} />
  await render(<Row title="Звук" onClick={onRow} right={right} />)
  await page.getByRole("switch", { name: "Звук" }).click()
  // The switch reports the value it wants, the opposite of `checked`. The press must also stop
  // there, or the row would act as well.
  expect(onSwitch).toHaveBeenCalledExactlyOnceWith(true)
  expect(onRow).not.toHaveBeenCalled()
  const row = page.getByRole("button").element() as HTMLElement
  row.focus()
  // The browser makes no click out of a scripted key event, so the one call counted below has to
  // come from the row's own key handling.
  row.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true }))
  expect(onRow).toHaveBeenCalledOnce()
  // Within another button VoiceOver finds none.
  expect(row.querySelector("button")).toBeNull()
  // Two levels above the title lies outside the text itself: a press there must also reach the
  // row, and just once, making two calls in all.
  page.getByText("Звук").element().parentElement!.parentElement!.click()
  expect(onRow).toHaveBeenCalledTimes(2)
})

test("headers show only what is given; an error takes the place of the hint; stars don't share a gradient", async () => {
  const screen = await render(<Screen right={<b>Действие</b>} subtitle="Ниже" />)
  expect(screen.container.querySelector("header")).toBeNull()
  await screen.rerender(<Screen left={<b>Лицо</b>} />)
  expect(screen.container.querySelector("header")!.textContent).toBe("Лицо")
  await screen.rerender(
    <Field label="Логин" hint="Латиница" error="Занят">
      <input />
    </Field>,
  )
  expect(screen.container.textContent).toBe("ЛогинЗанят")
  await screen.rerender([1, 2].map((key) => <PremiumStar key={key} user={{ premium: true }} />))
  // Gradients are referred to by id across the whole document, so two stars with the same id would
  // both paint with the first one's gradient. A shared id would leave one entry in the set.
  expect(new Set([...document.querySelectorAll("linearGradient")].map((gradient) => gradient.id)).size).toBe(2)
})

function Swiped({ onPress, ...options }: DragOptions & { onPress: () => void }) {
  return (
    <button type="button" onClick={onPress} onPointerDown={(event) => void trackDrag(event, options)}>
      Строка
    </button>
  )
}

test("a swipe follows its axis, ends with a second finger, and presses nothing", async () => {
  const ends: (string | number)[][] = []
  const onPress = vi.fn()
  const onEnd: DragOptions["onEnd"] = ({ dx }, how) => ends.push([dx, how])
  await render(<Swiped axis="x" slop={8} onEnd={onEnd} onPress={onPress} />)
  const row = page.getByRole("button").element() as HTMLElement
  const drag = (...steps: [x: number, y: number][]) => {
    const hand = fingers(row)
    hand.down(0)
    // The steps read as x, y, but the fake finger takes y first, so they are turned round here;
    // `up` below is called in the finger's own order.
    for (const [x, y] of steps) hand.move(y, x)
    return hand
  }
  // The first step, 5 px, is within the slop of 8. The second goes clearly sideways and settles
  // the axis, so the later 60 px downwards no longer matters and the swipe ends with dx 70.
  drag([5, 0], [40, 5], [70, 60]).up(60, 70)
  row.click()
  // Here 20 px down comes before the sideways travel, so the gesture belongs to the other axis and
  // adds nothing to `ends`.
  drag([5, 20], [90, 20]).up(20, 90)
  const first = drag([50, 0])
  // A second finger ends the swipe at the 50 px reached so far, as "lost". The first finger's
  // later release at 90 must not report a second end.
  fingers(row, "touch", false).down(0)
  first.up(0, 90)
  drag([30, 0]).cancel()
  expect(ends).toEqual([
    [70, "up"],
    [50, "lost"],
    [30, "cancel"],
  ])
  expect(onPress).not.toHaveBeenCalled()
})

function Pressed({ onLong, onPress }: { onLong: () => void; onPress: () => void }) {
  const press = useLongPress(onLong, { ms: 40, contextMenu: true })
  return (
    <button type="button" onClick={onPress} {...press}>
      Строка
    </button>
  )
}

test("a held press fires once and its click is swallowed; a moved or short one is a press", async () => {
  const [onLong, onPress] = [vi.fn(), vi.fn()]
  await render(<Pressed onLong={onLong} onPress={onPress} />)
  const row = page.getByRole("button").element() as HTMLElement
  const menu = () => row.dispatchEvent(new MouseEvent("contextmenu", { bubbles: true, cancelable: true }))
  const held = fingers(row)
  held.down(0)
  // Longer than the 40 ms of the hold, so its timer has fired before the menu event arrives.
  await sleep(60)
  // `dispatchEvent` returns false when the default was prevented: the browser's own menu stays
  // shut, and the count below shows that the event didn't fire the long press again.
  expect(menu()).toBe(false)
  held.up(0)
  row.click()
  expect([onLong, onPress].map((call) => call.mock.calls.length)).toEqual([1, 0])

  const moved = fingers(row)
  moved.down(0)
  // Moving 12 px gives up the hold, so waiting past 40 ms fires nothing and the click goes through
  // as an ordinary press.
  moved.move(12)
  await sleep(60)
  moved.up(12)
  row.click()
  expect([onLong, onPress].map((call) => call.mock.calls.length)).toEqual([1, 1])
  // With no finger down, a menu event, as from a right click, counts as a long press of its own.
  menu()
  expect(onLong).toHaveBeenCalledTimes(2)
})

test("what a held finger opens doesn't hear of the system's own long press", async () => {
  const { send } = cdp() as { send(method: string, params: object): Promise<unknown> }
  const [onMenu, onClose] = [vi.fn(), vi.fn()]
  const over = document.createElement("div")
  over.style.cssText = "position: fixed; inset: 0"
  over.addEventListener("contextmenu", onClose)
  // The long press lays a sheet over the whole window while the finger is still down, so the
  // system's menu event could land on that sheet and close it at once.
  await render(<Pressed onLong={() => document.body.append(over)} onPress={() => {}} />)
  const { x, y } = page.getByRole("button").element().getBoundingClientRect()
  // The frame may be drawn smaller than it is.
  const frame = window.frameElement!.getBoundingClientRect()
  // The browser's input commands take coordinates of the outer page, not of the frame. With a
  // frame 600 px wide inside but drawn 300 wide, the factor is 0.5, and a point at 105 lies 52.5
  // from the frame's edge.
  const scale = frame.width / innerWidth
  const at = { x: frame.x + (x + 5) * scale, y: frame.y + (y + 5) * scale, button: "left", clickCount: 1 }
  // Listening on the window in the capture phase sees the event before a handler further down can
  // stop it, which proves that the system's long press really came.
  window.addEventListener("contextmenu", onMenu, { capture: true, once: true })
  await send("Emulation.setEmitTouchEventsForMouse", { enabled: true, configuration: "mobile" })
  void send("Input.dispatchMouseEvent", { type: "mousePressed", ...at })
  await expect.poll(() => onMenu.mock.calls.length).toBe(1)
  void send("Input.dispatchMouseEvent", { type: "mouseReleased", ...at })
  await send("Emulation.setEmitTouchEventsForMouse", { enabled: false })
  over.remove()
  expect(onClose).not.toHaveBeenCalled()
})

/**
 * The first entry says what goes wrong now. Both the loader and the component read it, and the
 * test drops it to move on to the next state.
 */
const tries = ["no network", "broken", "fine"]
function Greeting({ name }: { name: string }) {
  if (tries[0] === "broken") throw new Error("broken")
  return <p>Привет, {name}</p>
}

test("a screen that didn't load or broke says so and can be tried again", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {})
  const load = vi.fn(async () => {
    if (tries[0] === "no network") throw new Error("no network")
    return Greeting
  })
  const Lazy = lazyScreen(load)
  await expect(Lazy.preload()).rejects.toThrow("Экран не загрузился")
  await render(<Lazy name="Анна" />)
  // `left` takes the length once, since the list shrinks inside the loop: it runs for 3 and 2, one
  // round per failure. The entry is dropped before the press, because the retry reads the list
  // right away.
  for (let left = tries.length; left > 1; left--) {
    await expect.element(page.getByText("Не удалось загрузить")).toBeVisible()
    tries.shift()
    await page.getByRole("button", { name: "Повторить" }).click()
  }
  await expect.element(page.getByText("Привет, Анна")).toBeVisible()
  // The failed preload is the first call, the first drawing the second, and the retry after the
  // lost network the third. When the component itself broke, the retry only draws it again,
  // without loading.
  expect(load).toHaveBeenCalledTimes(3)
})

test("a screen that didn't load comes by itself when the connection is back", async () => {
  let isOnline = false
  const Lazy = lazyScreen(async () => {
    if (!isOnline) throw new Error("no network")
    return () => <p>Готово</p>
  })
  await render(<Lazy />)
  await expect.element(page.getByText("Не удалось загрузить")).toBeVisible()
  isOnline = true
  // Nobody presses the retry button here: the event alone must make the failed screen load again.
  raise("vm:socket-connect")
  await expect.element(page.getByText("Готово")).toBeVisible()
})

function Early({ screen: Lazy }: { screen: LazyScreen<object> }) {
  // A layout effect runs before the lazy screen's own effect, so loading starts after the screen
  // was drawn as missing but before it waits for the result. It must still notice that the
  // component has arrived.
  useLayoutEffect(() => void Lazy.preload())
  return <Lazy />
}

test("a lazy screen that arrives while it is first drawn shows itself", async () => {
  const place = document.body.appendChild(document.createElement("div"))
  const root = createRoot(place)
  // Not by the test library: it runs the effects before anything can arrive.
  root.render(<Early screen={lazyScreen(async () => () => <p>Готово</p>)} />)
  await expect.element(page.getByText("Готово")).toBeVisible()
  root.unmount()
  place.remove()
})

function Viewer({ src, onZoom }: { src: string; onZoom: (zoomed: boolean) => void }) {
  // Counts the clicks that get through the picture to the viewer around it, where each would close
  // a real one.
  const [clicks, setClicks] = useState(0)
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: stands for a viewer that closes on a press
    // biome-ignore lint/a11y/useKeyWithClickEvents: stands for a viewer that closes on a press
    <div style={{ height: 300, width: 300 }} data-clicks={clicks} onClick={() => setClicks(clicks + 1)}>
      <ZoomImage src={src} onZoom={onZoom} />
    </div>
  )
}

const square = (colour: string) =>
  `data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg" width="300" height="300"><rect width="300" height="300" fill="${colour}"/></svg>`

test("a picture zooms about the point, pinches without a jump, and settles within its limits", async () => {
  const told: boolean[] = []
  const onZoom = (zoomed: boolean) => void told.push(zoomed)
  const screen = await render(<Viewer src={square("red")} onZoom={onZoom} />)
  const image = () => screen.container.querySelector("img")!
  await expect.poll(() => image().naturalWidth).toBe(300)
  // In the transform's matrix `a` is the horizontal scale and `e`, read below, the shift to the
  // right in pixels.
  const scale = () => new DOMMatrix(image().style.transform).a
  const left = () => new DOMMatrix(image().style.transform).e
  const rest = image().getBoundingClientRect()
  const middle = { x: rest.left + 150, y: rest.top + 150 }

  const turn = (deltaY: number) => {
    const event = new WheelEvent("wheel", {
      deltaY,
      clientX: middle.x,
      clientY: middle.y,
      cancelable: true,
      bubbles: true,
    })
    // False means that the wheel's default was prevented, so the page doesn't scroll under the
    // picture.
    expect(image().dispatchEvent(event)).toBe(false)
  }
  turn(-2000)
  expect(scale()).toBe(4)
  turn(2000)
  expect([scale(), left()]).toEqual([1, 0])
  // Told once for each change between zoomed and at rest, not for each wheel event.
  expect(told).toEqual([true, false])

  // Two fingers 40 px apart go 6 times as far: 5 while they are down, 4 after.
  const [a, b] = [fingers(image()), fingers(image(), "touch", false)]
  a.down(0, -20)
  b.down(0, 20)
  b.move(0, 220)
  expect(scale()).toBe(5)
  b.up(0, 220)
  const before = left()
  // The finger that is left hasn't moved, so the picture mustn't either. Were its drag still
  // measured from the middle between the two fingers, it would jump here.
  a.move(0, -20)
  expect(left()).toBe(before)
  a.up(0, -20)
  expect(scale()).toBe(4)

  // Another picture starts at rest.
  await screen.rerender(<Viewer src={square("blue")} onZoom={onZoom} />)
  // The pinch added the second true, and the new address the last false: the viewer hears of the
  // return to rest although no gesture caused it.
  expect(told).toEqual([true, false, true, false])

  const tap = () => {
    const finger = fingers(image())
    finger.down(-50, -50)
    finger.up(-50, -50)
    image().click()
  }
  tap()
  tap()
  expect(scale()).toBe(2.5)
  // The first tap is held back until it is clear that no second follows; otherwise a double tap
  // would also press the viewer.
  expect(screen.container.firstElementChild).toHaveAttribute("data-clicks", "0")
  // The pause lets the time for a double tap run out, so the next two taps, 350 ms apart, count as
  // single ones and leave the scale at 2.5.
  await sleep(350)
  tap()
  await sleep(350)
  tap()
  expect(scale()).toBe(2.5)
})
