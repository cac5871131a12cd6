import { hashOf, type LoginRecord, newSecret } from "../base/accounts.ts"
import { badInput } from "../base/failure.ts"
import { type Service, siteOf } from "../base/service.ts"

/** What the letters carry, by the hash of their secret. */
const lettersTable = ({ state }: Service) =>
  state.table<{ id: string; user_id: number; email: string }>("email_letters")

/** Asks for a confirmation of the address. No letters go out from here: whoever runs the service gets to see the link. */
export function askToConfirm(app: Service, { id, email }: LoginRecord) {
  if (!email) return
  const token = newSecret()
  lettersTable(app).put({ id: hashOf(token), user_id: id, email })
  if (!app.options.test) console.log(`A letter to ${email}: ${siteOf(app)}/email/confirm/?token=${token}`)
}

export function email(app: Service) {
  const { http, accounts } = app

  // Good for more than one press: the first answer may have been lost.
  http.open.post("/api/auth/email/confirm", ({ body }) => {
    const letter = lettersTable(app).get(hashOf(String(body.token)))
    const login = letter && accounts.logins.get(letter.user_id)
    if (!login || login.email !== letter.email) throw badInput("Ссылка недействительна или уже использована.")
    login.email_confirmed = true
    accounts.logins.put(login)
  })
}
