/*
 * Exercises link warnings in a real browser, from the bare verdict to the click that shows it. Two
 * tables call `linkRisk` directly; the click tests render links, install the interceptor and watch
 * where each click ends up. `window.open` is replaced for the whole run, so no window appears. The
 * spies and the `handles` array are shared by the tests, which is why each group clears what it
 * counts before it starts.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { render } from "vitest-browser-react"
import { copyToClipboard } from "../base/clipboard.ts"
import { listen } from "../base/window-events.ts"
import { ToastProvider } from "../ui/kit.ts"
import { installLinkInterceptor, linkRisk, openOnArrival } from "./link-safety.ts"

/**
 * These must match the sentences in link-safety.ts letter for letter, because the dialog test also
 * looks for them inside the full warning.
 */
const DIGITS = "адрес — одни цифры, без названия сайта"
const LETTERS = "в адресе спрятаны похожие буквы другого алфавита"
const SHORT = "короткая ссылка прячет, куда она ведёт на самом деле"
const BRAND = "адрес похож на известный сайт, но это не он"
const LOGIN = "в адрес вставлены лишние данные — так подменяют сайт"

test.each([
  ["http://192.168.1.20:8080/login", DIGITS],
  ["http://3232235796/", DIGITS],
  ["http://[::1]/", null],
  ["https://сбербанк.рф", LETTERS],
  ["https://xn--80ak6aa92e.bit.ly", LETTERS],
  ["https://bit.ly/x", SHORT],
  ["https://go.Clck.ru./x", SHORT],
  ["https://orbit.ly/x", null],
  ["https://sberbank.ru.login.example", BRAND],
  ["https://my-gosuslugi.example", BRAND],
  ["https://lk.gosuslugi.ru/x", null],
  ["https://www.ozon.ru@shop.example/", LOGIN],
  ["https://example.com/sberbank.ru?to=bit.ly", null],
  ["/relative", null],
])("%s", (link, reason) => {
  // Without a second argument the label equals the link, which skips the comparison of words with
  // destination.
  expect(linkRisk(link)).toBe(reason)
})

// Labels are compared after NFKC folding and removal of invisible characters, so full-width
// letters and zero-width spaces still spell bank.example. "отчёт.pdf" looks like a host but has a
// file ending, "2.5" has no letters after its dot, and a space after the dot breaks up the
// sentence.
test.each([
  ["https://bank.example/login", BRAND],
  ["bank.example", BRAND],
  ["\u200b«www.bank.example»: вход", BRAND],
  ["Войти: http://bank.example", BRAND],
  ["https://bank.\u200bexam\u2060ple/login", BRAND],
  ["https://ｂank．example", BRAND],
  ["сбербанк.рф", BRAND],
  ["https://evil.example/a?b", null],
  ["www.evil.example", null],
  ["example.com", BRAND],
  ["отчёт.pdf", null],
  ["Наш сайт. Заходите", null],
  ["версия 2.5", null],
])("%s, which leads to another site", (label, reason) => {
  expect(linkRisk("https://evil.example/", label)).toBe(reason)
  // A label may name a parent of the real host: evil.example is accepted for m.evil.example.
  expect(linkRisk("https://m.evil.example/", label)).toBe(reason)
})

/**
 * Null is what a blocked window gives, and `openOnArrival` answers it by asking for another press.
 */
const opened = vi.spyOn(window, "open").mockReturnValue(null)
const handles: unknown[] = []
listen("vm:open-handle", (name) => handles.push(name))
let remove: () => void
/** What the interceptor leaves to the browser arrives here, and stops. */
const left = vi.fn((event: MouseEvent) => event.preventDefault())

describe("clicks", () => {
  beforeEach(async () => {
    opened.mockClear()
    left.mockClear()
    // Emptied in place, since the listener above keeps pushing to this same array.
    handles.length = 0
    // Listens on window in the bubbling phase. The interceptor captures on document and stops the
    // clicks it takes, so they don't get this far; the rest are cancelled here before the test
    // page can navigate away.
    window.addEventListener("click", left)
    remove = installLinkInterceptor()
    await render(
      <ToastProvider>
        <div className="messages">
          <a href="http://10.0.0.1/pay">в сообщении</a>
          <a href="https://example.com">обычная</a>
          <a href="https://shop.example" data-site="shop.example">
            <small>shop.example</small>
            <b>iPhone</b>
          </a>
          <a href="https://evil.example">https://bank.example/login</a>
          <a href="/@ivan">
            <b>внутренняя</b>
          </a>
        </div>
        <p className="lightbox" style={{ position: "static" }}>
          <a href="http://10.0.0.1/photo">под фото</a>
        </p>
        <a href="http://10.0.0.1/help">в справке</a>
      </ToastProvider>,
    )
  })
  afterEach(() => {
    remove()
    window.removeEventListener("click", left)
  })

  test("a risky link of a message opens only after the person insists", async () => {
    await page.getByText("в сообщении").click()
    await expect
      .element(
        page.getByText(`Ссылка ведёт на 10.0.0.1: ${DIGITS}. Не вводите там пароли, коды из СМС и данные карты.`),
      )
      .toBeVisible()
    await userEvent.keyboard("{Escape}")
    await expect.element(page.getByText("Открыть ссылку?")).not.toBeInTheDocument()
    expect(opened).not.toHaveBeenCalled()

    // The address alone raises no suspicion; the warning comes from its text, which names
    // bank.example while the link leads to evil.example.
    await page.getByText("https://bank.example/login").click()
    await expect.element(page.getByText(`Ссылка ведёт на evil.example: ${BRAND}.`)).toBeVisible()
    await userEvent.keyboard("{Escape}")
    await expect.element(page.getByText("Открыть ссылку?")).not.toBeInTheDocument()

    await page.getByText("под фото").click()
    await page.getByRole("button", { name: "Всё равно открыть" }).click()
    // Exactly one call also shows that the two dismissed dialogs opened nothing.
    expect(opened).toHaveBeenCalledExactlyOnceWith("http://10.0.0.1/photo", "_blank", "noopener,noreferrer")
    // Presses on the dialog's own button do reach this listener, so just the clicks inside a link
    // are counted.
    expect(left.mock.calls.filter(([event]) => (event.target as Element).closest("a"))).toEqual([])
  })

  test("links into the app open inside it; everything else is the browser's", async () => {
    await page.getByText("внутренняя").click()
    expect([handles, left.mock.calls.length]).toEqual([["ivan"], 0])
    await page.getByText("обычная").click()
    await page.getByText("в справке").click()
    // `data-site` takes precedence over the text here. The card's joined text,
    // "shop.exampleiPhone", would read as another host and raise a warning.
    await page.getByText("iPhone").click()
    await page.getByText("в сообщении").click({ modifiers: ["Control"] })
    await page.getByText("внутренняя").click({ modifiers: ["Shift"] })
    // The one handle is from the first click. The five left to the browser are the ordinary link,
    // the risky one outside messages, the card and the two with a modifier key.
    expect([handles.length, left.mock.calls.length, opened.mock.calls.length]).toEqual([1, 5, 0])
  })
})

test("where nothing opens without a press, a link that came after a wait gets one", async () => {
  await render(<ToastProvider>{null}</ToastProvider>)
  opened.mockClear()
  // Not awaited: the promise stays pending until the button below is pressed.
  void openOnArrival("https://shop.example/pay")
  await page.getByRole("button", { name: "Открыть" }).click()
  // The first call is the attempt that returned null, the second follows the press. Polling is
  // needed because the second runs after the dialog's promise resolves.
  await expect.poll(() => opened.mock.calls).toHaveLength(2)
})

test("without a clipboard the text is copied by selecting it", async () => {
  const write = vi.spyOn(navigator.clipboard, "writeText").mockRejectedValue(new Error("refused"))
  const copied: string[] = []
  const command = vi.spyOn(document, "execCommand").mockImplementation(() => {
    // Read while the command runs, because the textarea is gone from the page afterwards.
    copied.push((document.activeElement as HTMLTextAreaElement).value)
    return true
  })
  expect([await copyToClipboard("текст"), await copyToClipboard(undefined)]).toEqual([true, true])
  expect(copied).toEqual(["текст", ""])
  // With both ways refused the result is false rather than an exception, and the textarea must
  // still be removed.
  command.mockImplementation(() => {
    throw new Error("refused too")
  })
  expect(await copyToClipboard("x")).toBe(false)
  expect(document.querySelector("textarea")).toBeNull()
  write.mockRestore()
  command.mockRestore()
})
