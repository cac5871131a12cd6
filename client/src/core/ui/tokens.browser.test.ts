import { afterEach, expect, test } from "vitest"
import "./tokens.css"

type Color = [red: number, green: number, blue: number, alpha: number]

const page = document.documentElement
const canvas = new OffscreenCanvas(1, 1).getContext("2d", { willReadFrequently: true })!

function token(name: string): Color {
  canvas.clearRect(0, 0, 1, 1)
  canvas.fillStyle = getComputedStyle(page).getPropertyValue(`--${name}`)
  canvas.fillRect(0, 0, 1, 1)
  const [red, green, blue, alpha] = canvas.getImageData(0, 0, 1, 1).data as unknown as Color
  return [red, green, blue, alpha / 255]
}

const over = ([red, green, blue, alpha]: Color, ground: Color): Color => {
  const mix = (upper: number, lower: number) => upper * alpha + lower * (1 - alpha)
  return [mix(red, ground[0]), mix(green, ground[1]), mix(blue, ground[2]), 1]
}

function light([red, green, blue]: Color): number {
  const part = (value: number) => (value <= 10 ? value / 3295 : ((value / 255 + 0.055) / 1.055) ** 2.4)
  return 0.2126 * part(red) + 0.7152 * part(green) + 0.0722 * part(blue)
}

function contrast(text: Color, ground: Color): number {
  const [dark, bright] = [light(text), light(ground)].sort((a, b) => a - b) as [number, number]
  return (bright + 0.05) / (dark + 0.05)
}

afterEach(() => delete page.dataset.theme)

test.each(["dark", "light"])("in the %s theme every word stands out from what it can stand on", (theme) => {
  page.dataset.theme = theme
  const weak: string[] = []
  const check = (word: string, ground: string, tint?: string) => {
    const below = tint ? over(token(tint), token(ground)) : token(ground)
    const ratio = contrast(token(word), below)
    if (ratio < 4.5) weak.push(`${word} on ${ground}${tint ? ` with ${tint}` : ""}: ${ratio.toFixed(2)}`)
  }
  for (const ground of ["bg", "tone-1", "tone-2", "tone-3", "bubble-in"]) {
    for (const word of ["text", "text-2", "text-3", "accent", "danger", "amber"]) check(word, ground)
  }
  for (const ground of ["bg", "tone-1", "tone-2"]) {
    for (const word of ["accent", "danger", "amber"]) check(word, ground, `${word}-soft`)
  }
  for (const word of ["on-bubble-out", "accent"]) check(word, "bubble-out")
  check("on-accent", "accent")
  expect(weak).toEqual([])
})
