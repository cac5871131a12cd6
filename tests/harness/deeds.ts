import type { Page } from "playwright/test"
import { expect, type Person } from "./page.ts"

// What people do in many journeys.

type Method = "GET" | "POST" | "PUT" | "PATCH" | "DELETE"

/** What somebody does on another device. `as`: some addresses take a form. */
export async function ask<T = unknown>(
  { page, tokens }: Pick<Person, "page" | "tokens">,
  method: Method,
  path: string,
  data?: object,
  as: "data" | "multipart" = "data",
): Promise<T> {
  const headers = { Authorization: `Bearer ${tokens.access_token}` }
  const reply = await page.request.fetch(path, { method, headers, [as]: data })
  expect(reply.ok(), `${method} ${path}: ${await reply.text()}`).toBe(true)
  return reply.json()
}

export async function addContacts(person: Person, ...others: Pick<Person, "user">[]): Promise<void> {
  for (const { user } of others) await ask(person, "POST", "/api/contacts", { username: user.username })
}

/** Leaves its owner in the new group's chat. */
export async function makeGroup(owner: Person, name: string, ...members: Pick<Person, "user">[]): Promise<void> {
  const { page } = owner
  await addContacts(owner, ...members)
  await page.getByRole("button", { name: "Новый чат" }).first().click()
  await page.getByRole("dialog", { name: "Создать" }).getByText("Группа", { exact: true }).click()
  for (const { user } of members) await page.getByRole("button", { name: user.display_name }).click()
  await page.getByPlaceholder("Название группы").fill(name)
  await page.getByRole("button", { name: `Создать группу (${members.length})` }).click()
}

/** In the open chat. */
export async function say(page: Page, text: string): Promise<void> {
  await page.getByRole("textbox", { name: "Сообщение" }).fill(text)
  await page.getByRole("button", { name: "Отправить" }).click()
}

export const balanceOf = async (person: Person): Promise<number> =>
  (await ask<{ balances: { VLM: number } }>(person, "GET", "/api/vlm/wallet")).balances.VLM

/** Tells the app what a link, a notification or a part of it tells: "vm:open-handle" opens the chat with that name. */
export const raise = (page: Page, name: string, detail?: unknown): Promise<boolean> =>
  page.evaluate(([name, detail]) => dispatchEvent(new CustomEvent(name as string, { detail })), [name, detail])
