import type { UserReply } from "../contract/user.ts"
import { notFound } from "./failure.ts"
import { personFor } from "./people.ts"
import type { Service } from "./service.ts"

export function users(app: Service) {
  const { http, accounts } = app

  http.get("/api/users/:id{[0-9]+}", ({ user, params }): UserReply => {
    const person = accounts.users.get(Number(params.id))
    if (!person) throw notFound("Пользователь не найден")
    return { user: personFor(app, user.id, person) }
  })
}
