/*
 * Starts a real service, registers a person with it and picks the confirmation link out of the
 * captured console output, then posts the link's token to the confirm route.
 */
import { expect, test, vi } from "vitest"
import { newPerson } from "../../tests/harness/people.ts"
import { startService } from "../start.ts"

test("who registers with an e-mail finds the letter's link where the service runs", async () => {
  const log = vi.spyOn(console, "log").mockImplementation(() => {})
  // Port 0 lets the system choose a free port, so the address is read back from the service.
  const service = await startService({ ports: [0] })
  const origin = service.origins[0]!
  const confirm = async (token: string | null) => {
    const headers = { "Content-Type": "application/json" }
    const body = JSON.stringify({ token })
    return (await fetch(`${origin}/api/auth/email/confirm`, { method: "POST", headers, body })).status
  }
  try {
    const { user } = await newPerson(origin)
    // The letter has to be the last thing logged, since lastCall sees nothing earlier.
    const [address, link] = /letter to (\S+): (\S+)/.exec(log.mock.lastCall?.[0] as string)!.slice(1)
    expect(address).toBe(`${user.username}@example.com`)
    const { pathname, searchParams } = new URL(link!)
    expect(pathname).toBe("/email/confirm/")
    // Again after a lost answer.
    for (let i = 0; i < 2; i++) expect(await confirm(searchParams.get("token"))).toBe(200)
    expect(await confirm("other")).toBe(400)
  } finally {
    await service.close()
  }
})
