import type { ContactsReply, RelationReply } from "../../contract/user.ts"
import { badInput, notFound } from "../base/failure.ts"
import { nameOf, textOf } from "../base/input.ts"
import type { Service } from "../base/service.ts"
import { personFor } from "./people.ts"
import { contactsOf, contactsTable } from "./person-records.ts"

export function contacts(app: Service) {
  const { http, accounts } = app
  const table = contactsTable(app)

  http.get("/api/contacts", ({ user }): ContactsReply => {
    const people = contactsOf(app)(user.id).flatMap(({ user_id }) => accounts.users.get(user_id) ?? [])
    return { contacts: people.map((person) => personFor(app, user.id, person)) }
  })

  http.post("/api/contacts", ({ user, body }) => {
    const person = body.user_id ? accounts.users.get(Number(body.user_id)) : accounts.byUsername(nameOf(body.username))
    if (!person) throw notFound("Такого @имени нет")
    if (person === user) throw badInput("Это вы сами")
    const id = `${user.id}:${person.id}`
    // Added once more without a name of one's own, a person keeps the one they had.
    const alias = textOf(body.alias, "имя контакта", 64, false) || table.get(id)?.alias || null
    table.put({ id, owner_id: user.id, user_id: person.id, alias })
  })

  http.delete("/api/contacts/:id{[0-9]+}", ({ user, params }) => table.remove(`${user.id}:${params.id}`))

  http.get("/api/users/:id{[0-9]+}/relation", ({ user, params }): RelationReply => {
    return { contact: table.get(`${user.id}:${params.id}`) !== undefined }
  })
}
