import { expect, test } from "vitest"
import { installPhoneShell } from "../../../../tests/fakes/phone-shell.ts"

const shell = installPhoneShell({ platform: "android", answers: { "MediaSave.begin": { id: "7" } } })
const { openFileSink, saveFile } = await import("./save-file.ts")

test("a phone takes a large file piece by piece, under a harmless name", async () => {
  shell.answer("MediaSave.finish", { place: "Загрузки" })
  const bytes = crypto.getRandomValues(new Uint8Array(65_536))
  const file = new Blob(new Array(15).fill(bytes), { type: "application/pdf" })
  expect(await saveFile(file, "../отчёт.pdf")).toBe("Сохранено: Загрузки")
  const parts = shell.callsOf("MediaSave.append").map((options) => options as { id: string; data: string })
  expect(parts.map(({ data }) => atob(data).length)).toEqual([786_432, 983_040 - 786_432])
  expect(shell.callsOf("MediaSave.finish")).toEqual([{ id: "7", name: "отчёт.pdf", mime: "application/pdf" }])

  shell.answer("MediaSave.finish", undefined)
  const sink = await openFileSink("копия.vmbak")
  await sink.write(new Uint8Array(3))
  expect(await sink.close()).toBe("телефон")
})
