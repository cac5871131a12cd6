/*
 * Runs the whole editor in a browser and checks the pixels of its stage and of the files it makes.
 * openEditor renders it and waits for the picture; the `finish` it returns presses the button and
 * waits for the result. Places for seen, drag and write are CSS px from the stage's middle, while
 * those for pixelsOf are the file's own pixels from its top left corner. Changes on the stage are
 * polled for, as they may be painted a little later than the event. Buttons are found by their
 * Russian labels, so these are part of what is tested.
 */
import type { ComponentProps } from "react"
import { expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { render } from "vitest-browser-react"
import { raise } from "@/core/base/window-events.ts"
import { drawScaled, loadBitmap } from "@/core/media/pictures.ts"
import { ToastProvider } from "@/core/ui/kit.ts"
import { fingers, type Hand } from "../../../../tests/fakes/fingers.ts"
import person from "../../../../tests/fakes/person.jpg?url"
import { makePhoto } from "../../../../tests/harness/media.ts"
import { PhotoEditor } from "./photo-editor.tsx"

type Colour = [r: number, g: number, b: number, opacity: number]

const button = (name: string) => page.getByRole("button", { name, exact: true })
const stage = () => document.querySelector<HTMLCanvasElement>(".ped canvas")!

async function openEditor(file: File, options: Partial<ComponentProps<typeof PhotoEditor>> = {}) {
  const onDone = vi.fn<(result: File) => void>()
  const onCancel = vi.fn()
  const url = URL.createObjectURL(file)
  const screen = await render(
    <ToastProvider>
      <PhotoEditor file={file} url={url} onDone={onDone} onCancel={onCancel} {...options} />
    </ToastProvider>,
  )
  // The button is disabled until the picture is loaded, so the tests can begin right after this.
  // With the text tool the text dialog may offer another one of that name, and two matches would
  // fail without last().
  await expect.element(page.getByRole("button", { name: "Готово" }).last()).toBeEnabled()
  const finish = async () => {
    await button("Готово").click()
    // Making the file takes a while. Exactly one call is expected, so this works once for each
    // editor.
    await expect.poll(() => onDone.mock.calls.length).toBe(1)
    return onDone.mock.calls[0]![0]
  }
  return { onDone, onCancel, finish, close: screen.unmount }
}

const fileOf = async (photo: Blob | Promise<Blob>, name: string) => {
  const blob = await photo
  return new File([blob], name, { type: blob.type })
}

/** What the stage shows, px from its middle. */
function seen(x: number, y: number): Colour {
  const { width, height, clientWidth } = stage()
  // The canvas may have more pixels than CSS px. At 800 pixels over 400 px, x = 100 is read at 400
  // + 200 = 600.
  const scale = width / clientWidth
  const { data } = stage()
    .getContext("2d")!
    .getImageData(width / 2 + x * scale, height / 2 + y * scale, 1, 1)
  return [...data] as Colour
}

async function pixelsOf(file: Blob) {
  const { source, width, height } = await loadBitmap(file)
  const surface = drawScaled(source, width, height).getContext("2d")!
  return { source, width, height, at: (x: number, y: number) => [...surface.getImageData(x, y, 1, 1).data] as Colour }
}

/**
 * Ten equal steps, so that the line has points on its way. Without `lift` the pointer stays down,
 * and another can come in between. The hand takes y before x, the places here are x before y.
 */
function drag(hand: Hand, [x1, y1]: [number, number], [x2, y2]: [number, number], lift = true) {
  hand.down(y1, x1)
  for (let i = 1; i <= 10; i++) hand.move(y1 + ((y2 - y1) * i) / 10, x1 + ((x2 - x1) * i) / 10)
  if (lift) hand.up(y2, x2)
}

/**
 * Needs the text tool and a spot without a text: a tap there opens the field, while a tap on a
 * text would open that one.
 */
async function write(text: string, [x, y]: [number, number] = [0, 0]) {
  const hand = fingers(stage())
  hand.down(y, x)
  hand.up(y, x)
  await page.getByPlaceholder("Текст").fill(text)
  await page.getByRole("dialog", { name: "Текст на фото" }).getByText("Готово").click()
}

test("the file shows what was seen", async () => {
  const { finish } = await openEditor(await fileOf((await fetch(person)).blob(), "портрет.v2.jpeg"))
  await button("Обрезка").click()
  await button("3:4").click()
  await button("Повернуть").click()
  await button("Отразить").click()
  await button("Фильтры").click()
  await button("Тёплый").click()
  await button("Рисовать").click()
  // The lines all cross in the middle, and the eraser comes last, so it goes over the other three.
  for (const [i, brush] of ["Ручка", "Маркер", "Неон", "Ластик"].entries()) {
    await button(brush).click()
    drag(fingers(stage()), [-100, 40 * i - 60], [100, 60 - 40 * i])
  }
  await button("Текст").click()
  await write("Привет из Тулы", [0, -60])
  await button("Эмодзи").click()
  await button("🤩").click()
  await button("Рисовать").click()

  // The picture fills the stage up to 8 px from its edges. Small copies of both are compared.
  const { clientWidth, clientHeight } = stage()
  const file = await finish()
  // Only the last ending is replaced; the dot inside the name stays.
  expect([file.name, file.type]).toEqual(["портрет.v2.jpg", "image/jpeg"])
  const { source, width, height } = await pixelsOf(file)
  // A 3:4 crop after a quarter turn is 4:3.
  expect([width, height]).toEqual([512, 384])
  // 8 px on either side make the 16.
  const scale = Math.min((clientWidth - 16) / width, (clientHeight - 16) / height)
  const part = document.createElement("canvas").getContext("2d")!
  Object.assign(part.canvas, { width: 128, height: 96 })
  const ratio = stage().width / clientWidth
  const [left, top] = [(clientWidth - width * scale) / 2, (clientHeight - height * scale) / 2]
  // Cuts the picture out of the stage. The source rectangle is in canvas pixels, hence `ratio`.
  part.drawImage(stage(), left * ratio, top * ratio, width * scale * ratio, height * scale * ratio, 0, 0, 128, 96)
  const small = drawScaled(source, 128, 96).getContext("2d")!
  const [shown, made] = [part, small].map((surface) => surface.getImageData(0, 0, 128, 96).data)
  // 128 by 96 pixels with four values each are 49152 differences. Their mean must be below 4, and
  // at most 491 of them may be above 40.
  const differences = Array.from(shown!, (value, i) => Math.abs(value - made![i]!))
  expect(differences.reduce((sum, difference) => sum + difference) / differences.length).toBeLessThan(4)
  // Along the edges two ways of making a picture small differ.
  expect(differences.filter((difference) => difference > 40).length).toBeLessThan(differences.length / 100)
})

test("a file that can't be made leaves the editor open, and the photo as it was stays here", async () => {
  const { onDone, finish } = await openEditor(await fileOf(makePhoto(400, 300), "паспорт.png"))
  // Without a change the photo would be handed back as it is, and nothing would be encoded.
  drag(fingers(stage()), [-50, 0], [50, 0])
  // A browser gives null when it can't encode a canvas. Only the next call does so here.
  const encode = vi.spyOn(HTMLCanvasElement.prototype, "toBlob").mockImplementationOnce((take) => take(null))
  await button("Готово").click()
  await expect.element(page.getByText("Не удалось сохранить фото")).toBeVisible()
  expect(onDone).not.toHaveBeenCalled()
  encode.mockRestore()
  // The same editor then makes the file, so the failure cost neither the stroke nor the button.
  expect((await finish()).name).toBe("паспорт.jpg")
})

test("only a picture that nothing was drawn on keeps its transparency; in a JPEG it is white", async () => {
  const picture = await fileOf(makePhoto(400, 300, "transparent"), "знак.png")
  const first = await openEditor(picture)
  await button("Обрезка").click()
  await button("1:1").click()
  const cropped = await first.finish()
  expect([cropped.name, cropped.type]).toEqual(["знак.png", "image/png"])
  const { width, height, at } = await pixelsOf(cropped)
  // The largest square in 400 by 300, still fully transparent near its corner.
  expect([width, height, at(5, 5)]).toEqual([300, 300, [0, 0, 0, 0]])
  // Otherwise two editors would be on the page, and stage() would find the first one.
  await first.close()

  const second = await openEditor(picture)
  drag(fingers(stage()), [-50, 0], [50, 0])
  // 60 px below the stroke, where only the background shows: the stage turns white as well, not
  // just the file.
  await expect.poll(() => seen(0, 60)).toEqual([255, 255, 255, 255])
  const painted = await second.finish()
  expect([painted.name, painted.type]).toEqual(["знак.jpg", "image/jpeg"])
  expect((await pixelsOf(painted)).at(5, 5)).toEqual([255, 255, 255, 255])
})

test("only the finger that began a stroke draws it; a pen draws beside a resting hand", async () => {
  await openEditor(await fileOf(makePhoto(400, 400, "black"), "x.png"))
  // The photo is black, so a high red value can only come from a stroke.
  const isRed = (x: number, y: number) => seen(x, y)[0] > 200
  // The second finger must not be a primary pointer: such a press makes the hand forget the first
  // one.
  const [first, second] = [fingers(stage()), fingers(stage(), "touch", false)]
  drag(first, [-100, -100], [100, -100], false)
  drag(second, [-100, 0], [100, 0])
  first.up(-100, 100)
  await expect.poll(() => isRed(0, -100)).toBe(true)
  // Neither the second finger's own way nor a jump between the two may leave a line.
  expect([isRed(0, 0), isRed(0, -50)]).toEqual([false, false])

  const palm = fingers(stage())
  // The palm comes first and begins a stroke of its own. The pen's press drops that stroke, and
  // the palm's later events belong to no known pointer.
  palm.down(120, 100)
  const pen = fingers(stage(), "pen")
  drag(pen, [-100, 50], [50, 50], false)
  palm.move(130, 90)
  pen.up(50, 50)
  palm.cancel()
  await expect.poll(() => isRed(0, 50)).toBe(true)
  expect([isRed(100, 120), isRed(95, 125)]).toEqual([false, false])

  // One step back takes away the pen's line and leaves the first finger's, so the palm added no
  // step in between.
  await button("Отменить").click()
  await expect.poll(() => isRed(0, 50)).toBe(false)
  expect(isRed(0, -100)).toBe(true)
})

test("a text is moved by one finger, sized and turned by two, and written again after a tap", async () => {
  await openEditor(await fileOf(makePhoto(400, 400, "black"), "x.png"), { initialTool: "text" })
  // The spaces at the end are gone when the text is opened again below.
  await page.getByPlaceholder("Текст").fill("■■■  ")
  await page.getByRole("button", { name: "Готово" }).last().click()
  const size = page.getByRole("slider", { name: "Размер" })
  await expect.element(size).toHaveValue("9")
  const isRed = (x: number, y: number) => seen(x, y)[0] > 200
  await expect.poll(() => isRed(0, 0)).toBe(true)

  drag(fingers(stage()), [0, 0], [0, 100])
  await expect.poll(() => [isRed(0, 0), isRed(0, 100)]).toEqual([false, true])

  // Both beside it, and a quarter turn.
  const [finger, other] = [fingers(stage()), fingers(stage(), "touch", false)]
  // From 100 px apart, one above the other, to 200 px side by side: the size doubles from 9 to 18,
  // and the text turns by a quarter. The first finger lands beside the text and drops the
  // selection, yet the pinch must still take that text.
  finger.down(0, -50)
  other.down(0, 50)
  finger.move(-100, 0)
  other.move(100, 0)
  other.up(100, 0)
  finger.up(-100, 0)
  await expect.element(size).toHaveValue("18")
  // The upright text reaches 50 px up from its middle at (0, 100), but not 60 px to the side.
  await expect.poll(() => [isRed(0, 50), isRed(60, 100)]).toEqual([true, false])
  // The first finger began like a tap on an empty spot; the pinch must have taken the place of
  // that.
  await expect.element(page.getByPlaceholder("Текст")).not.toBeInTheDocument()

  const tap = fingers(stage())
  tap.down(100)
  // 3 px away is within the slop, so this is still a tap.
  tap.up(103)
  const field = page.getByPlaceholder("Текст")
  await expect.element(field).toHaveValue("■■■")
  // Escape leaves the field open with what was typed; the "app:back" event then closes it.
  await userEvent.keyboard("другое{Escape}")
  await expect.element(field).toHaveValue("■■■другое")
  raise("app:back")
  await expect.element(field).not.toBeInTheDocument()
  // With the field closed, the key removes the whole selected text and not a letter.
  await userEvent.keyboard("{Delete}")
  await expect.poll(() => isRed(0, 100)).toBe(false)
  await userEvent.keyboard("{Control>}z{/Control}")
  await expect.poll(() => isRed(0, 100)).toBe(true)
})

test("the keys still work when the button that was pressed is gone", async () => {
  await openEditor(await fileOf(makePhoto(), "x.png"))
  const remove = button("Удалить")
  // Both ways take the button off the page. After the click it also had the focus, which the
  // editor must take back for the keys below to reach it.
  for (const press of [() => userEvent.keyboard("{Delete}"), () => remove.click()]) {
    await button("Эмодзи").click()
    await button("🍏").last().click()
    await expect.element(remove).toBeVisible()
    await press()
    await expect.element(remove).not.toBeInTheDocument()
    // Two steps: the first brings the emoji back, the second takes back its adding, and nothing is
    // left to undo.
    await userEvent.keyboard("{Control>}zz{/Control}")
    await expect.element(button("Отменить")).toBeDisabled()
  }
})

test("what was drawn on a video is drawn on, and taken away by the eraser", async () => {
  const still = await fileOf(makePhoto(400, 300), "")
  // Covers the whole frame in red, so that what the eraser takes away can be told from what stays.
  const layer = URL.createObjectURL(await makePhoto(400, 300, "red"))
  const options = { overlayOnly: true, layerUrl: layer, initialTool: "draw" } as const
  const untouched = await openEditor(still, options)
  await expect.element(button("Обрезка")).not.toBeInTheDocument()
  await button("Готово").click()
  // The earlier layer alone is no change, so the editor is left without a result.
  await expect.poll(() => untouched.onCancel.mock.calls.length).toBe(1)
  expect(untouched.onDone).not.toHaveBeenCalled()
  await untouched.close()

  const { finish } = await openEditor(still, options)
  await button("Ластик").click()
  drag(fingers(stage()), [-100, 0], [100, 0])
  const { at } = await pixelsOf(await finish())
  // The middle is erased down to transparency, with nothing of the still in it; 100 pixels above,
  // the earlier layer is intact.
  expect([at(200, 150), at(200, 50)]).toEqual([
    [0, 0, 0, 0],
    [255, 0, 0, 255],
  ])
})

test("a photo that nothing was done to comes back itself; one that can't be opened closes the editor", async () => {
  const photo = await fileOf(makePhoto(), "x.png")
  // The very same File object, not an equal copy.
  expect(await (await openEditor(photo)).finish()).toBe(photo)
  const onCancel = vi.fn()
  await render(<PhotoEditor file={photo} url="blob:gone" onDone={vi.fn()} onCancel={onCancel} />)
  await expect.poll(() => onCancel.mock.calls.length).toBe(1)
})
