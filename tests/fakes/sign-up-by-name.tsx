/*
 * Passes on the client's real screens but puts its own sign-in form in place of theirs: a module's
 * own export wins over the same name from a star export.
 */
import type { FormEvent } from "react"
import { startSession, waitWipe } from "@/account/shared/session-guard.ts"
import { adoptIdentity } from "@/core/key-store.ts"
import { getBase } from "@/core/mirrors.ts"
import { Screen } from "@/core/ui/kit.ts"
import { newPerson } from "../people.ts"

// The client's own screens, but for the way in: a name is enough.

export * from "../../client/src/screens.ts"

export function AuthScreen({ onAuth }: { onAuth: () => void }) {
  const signUp = async (event: FormEvent<HTMLFormElement>) => {
    event.preventDefault()
    // Read before the first await, because currentTarget is null once the event has been handled.
    const name = String(new FormData(event.currentTarget).get("name"))
    await waitWipe()
    const { tokens, user, identity } = await newPerson(getBase(), { name })
    // The identity is adopted first, as startSession gets only the tokens here.
    await adoptIdentity(identity.priv, user.identity_pub!)
    await startSession(tokens)
    onAuth()
  }
  return (
    <Screen title="Вход" bodyClass="pad">
      <form onSubmit={(event) => void signUp(event)}>
        <input className="input" name="name" aria-label="Имя" />
      </form>
    </Screen>
  )
}
