/*
 * Drives the group form of the people picker in a browser and checks that the photo reaches
 * `onDone` although the create button is pressed before shrinking can finish.
 */
import { expect, test } from "vitest"
import { page } from "vitest/browser"
import { render } from "vitest-browser-react"
import { ToastProvider } from "@/core/ui/kit.ts"
import { PeoplePicker } from "./people-picker.tsx"

/**
 * 4000 × 3000 is far above the 480 that the photo picker shrinks to, so there is real work to wait
 * for.
 */
async function picture(): Promise<File> {
  const canvas = new OffscreenCanvas(4000, 3000)
  canvas.getContext("2d")!.fillRect(0, 0, 4000, 3000)
  return new File([await canvas.convertToBlob()], "Дача.png", { type: "image/png" })
}

test("a group gets its photo, also when it is made before that is small", async () => {
  const photos: (File | null)[] = []
  const users = [{ id: 2, username: "boris", display_name: "Борис" }]
  await render(
    <ToastProvider>
      <PeoplePicker
        groupName
        title="Новая группа"
        users={users}
        onClose={() => {}}
        onDone={(_, __, photo) => photos.push(photo)}
      />
    </ToastProvider>,
  )
  await page.getByRole("button", { name: "Борис" }).click()
  await page.getByLabelText("Название группы").fill("Дача")
  // Looked up beforehand, so that the click can follow the change event with no `await` between
  // them.
  const create = page.getByRole("button", { name: "Создать группу" }).element() as HTMLElement
  const field = page.getByLabelText("Фото группы").element() as HTMLInputElement
  // An input's `files` takes only a `FileList`, and a `DataTransfer` can make one.
  const files = new DataTransfer()
  files.items.add(await picture())
  field.files = files.files
  // Setting `files` from a script fires nothing, and React hears the event only if it bubbles.
  field.dispatchEvent(new Event("change", { bubbles: true }))
  create.click()
  await expect.poll(() => photos).toEqual([expect.any(File)])
})
