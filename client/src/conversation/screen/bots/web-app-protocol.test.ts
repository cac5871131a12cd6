import { expect, test } from "vitest"
import { colorOf, inkOn, mainButtonOf, popupOf, WEBAPP_THEME } from "./web-app-protocol.ts"

test("what a page sends in place of texts can still be drawn", () => {
  expect(mainButtonOf({ text: { a: 1 } }).text).toBe("")
  expect(popupOf({ title: {}, message: "Точно?", buttons: [null, { id: "yes", text: ["Да"] }] })).toEqual({
    title: "",
    message: "Точно?",
    buttons: [{ id: "yes", type: "default", text: "" }],
  })
  expect(popupOf({ buttons: null }).buttons).toEqual([])
})

test("a header can be read on any colour", () => {
  const colors = ["#ffffff", "#FFD400", "rgb(232,239,233)", "#1240ab"]
  expect(colors.map((color) => inkOn(colorOf({ color }, "header_bg_color")))).toEqual([
    WEBAPP_THEME.button_text_color,
    WEBAPP_THEME.button_text_color,
    WEBAPP_THEME.text_color,
    WEBAPP_THEME.text_color,
  ])
})
