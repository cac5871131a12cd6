import { type ChildProcess, spawn } from "node:child_process"
import { appendFileSync, mkdtempSync, readFileSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { afterAll, expect, test } from "vitest"
import type { RecoveryCodeReply } from "../../contract/auth.ts"
import { newPerson } from "../../tests/harness/people.ts"
import { openState } from "./state.ts"

const dir = mkdtempSync(join(tmpdir(), "vm-state-"))
const runs: ChildProcess[] = []
afterAll(() => {
  for (const run of runs) run.kill("SIGKILL")
  rmSync(dir, { recursive: true, force: true })
})

/** The service as `npm start` runs it. */
async function start(): Promise<{ run: ChildProcess; origin: string }> {
  const env = { ...process.env, PORT: "0", VM_DATA_DIR: dir, VM_SITE_DIR: "" }
  const run = spawn(process.execPath, ["--import", "tsx", "service/main.ts"], {
    env,
    stdio: ["ignore", "pipe", "inherit"],
  })
  runs.push(run)
  const line = await new Promise<string>((done) => run.stdout!.once("data", (data) => done(String(data))))
  return { run, origin: line.match(/http:\S+/)![0] }
}

test("whatever was answered outlives a kill in the middle of the work", async () => {
  const { run, origin } = await start()
  const anna = await newPerson(origin)
  const headers = { Authorization: `Bearer ${anna.tokens.access_token}`, "Content-Type": "application/json" }
  // Repeated under its key, a request must not be carried out again by the next run.
  const newCode = async (origin: string) => {
    const body = JSON.stringify({ auth_key: anna.authKey })
    const request = { method: "POST", headers: { ...headers, "Idempotency-Key": "one" }, body }
    return (await (await fetch(`${origin}/api/auth/recovery-code`, request)).json()) as RecoveryCodeReply
  }
  const code = await newCode(origin)
  const answered: string[] = []
  const write = async () => {
    for (let i = 0; ; i++) {
      const from = `${String(i % 24).padStart(2, "0")}:${String(i % 60).padStart(2, "0")}`
      const body = JSON.stringify({ quiet_from: from })
      const response = await fetch(`${origin}/api/privacy`, { method: "PATCH", headers, body }).catch(() => null)
      if (!response?.ok) return from
      answered.push(from)
      // In the middle of the work, however slow the machine is.
      if (answered.length === 20) setTimeout(() => run.kill("SIGKILL"))
    }
  }
  const last = await write()
  expect(answered.length).toBeGreaterThan(5)
  appendFileSync(join(dir, "state.jsonl"), '\n[["users",1,{"id":1,"usern')

  expect(readFileSync(join(dir, "state.jsonl"), "utf8")).not.toContain(code.recovery_code)
  const next = await start()
  expect(await newCode(next.origin)).toEqual({ ...code, repeated: true })
  const kept = await fetch(`${next.origin}/api/privacy`, { headers })
  // The change under way may have been kept although its answer never came.
  expect([answered.at(-1), last]).toContain(((await kept.json()) as { quiet_from: string }).quiet_from)
  const user = await fetch(`${next.origin}/api/users/1`, { headers })
  expect(user.status).toBe(200)
  await expect(openState(dir)).rejects.toThrow("in use")
})

test("rows put together are one line; an index follows its rows", async () => {
  const folder = join(dir, "own")
  const state = await openState(folder)
  const pets = state.table<{ id: number; owner: string }>("pets")
  const petsOf = pets.index((pet) => pet.owner)
  const cat = pets.put({ id: 1, owner: "anna" })
  pets.put({ id: 2, owner: "anna" })
  cat.owner = "boris"
  pets.put(cat)
  pets.remove(2)
  expect([petsOf("anna"), petsOf("boris")]).toEqual([[], [cat]])
  state.flush()
  expect(readFileSync(join(folder, "state.jsonl"), "utf8").trim().split("\n")).toHaveLength(1)
  state.close()
  const again = await openState(folder)
  expect([...again.table("pets").values()]).toEqual([cat])
  again.close()
})

test("what is told of a change waits until the change is kept, also the rows that are put after the telling", async () => {
  const folder = join(dir, "told")
  const state = await openState(folder)
  const pets = state.table<{ id: number }>("pets")
  const told: number[] = []
  const tell = () => told.push(readFileSync(join(folder, "state.jsonl"), "utf8").split('"pets"').length - 1)
  pets.put({ id: 1 })
  state.whenKept(tell)
  pets.put({ id: 2 })
  expect(told).toEqual([])
  await expect.poll(() => told).toEqual([2])
  state.close()
})
