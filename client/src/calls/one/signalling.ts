/*
 * Asks the service for a sign of life, and if none comes, calls for a reconnect and waits up to
 * seven seconds for it.
 */
import { sleep } from "@/core/base/async.ts"
import { listen, raise } from "@/core/base/window-events.ts"
import type { SocketActions } from "@/core/chats/app-store.ts"

/** True: the connection to the service answers. "back": it was dead, and stands again. */
export async function probeSignalling(
  request: SocketActions["request"],
  log: (step: string) => void = () => {},
): Promise<boolean | "back"> {
  const answers = await request("ice:get", null, 2500).then(
    () => true,
    () => false,
  )
  if (answers) return true
  log("signalling-dead")
  let stop = () => {}
  const back = new Promise<"back">((resolve) => {
    // Listening begins before the kick, so that a quick reconnect is not missed.
    stop = listen("vm:socket-connect", () => resolve("back"))
  })
  raise("vm:net-kick", { dead: true })
  const result = await Promise.race([back, sleep(7000).then(() => false as const)])
  // Needed when the sleep won, too: the listener would stay.
  stop()
  log(result ? "signalling-back" : "signalling-lost")
  return result
}
