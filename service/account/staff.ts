import { base64, derivePasswordKeys, encryptToBase64, newKeyPair, newSalt } from "../../client/src/core/base/crypto.ts"
import { forbidden } from "../base/failure.ts"
import { hashPassword } from "../base/passwords.ts"
import type { Service } from "../base/service.ts"

/** The one account that can see what only the team sees. The service listens on this machine only. */
export const STAFF = { login: "team", password: process.env.VM_STAFF_PASSWORD ?? "vellomirk" }

export async function seedStaff({ accounts }: Service) {
  if (accounts.users.find((user) => user.staff === true)) return
  const salt = newSalt()
  const { authKey, wrapKey } = await derivePasswordKeys(STAFF.password, salt)
  const { priv, pub } = newKeyPair()
  const user = accounts.addUser({
    username: "vellomirk_team",
    display_name: "Команда Vellomirk",
    identity_pub: base64.enc(pub),
    staff: true,
  })
  accounts.logins.put({
    id: user.id,
    login: STAFF.login,
    salt,
    password: await hashPassword(authKey),
    enc_identity_priv: encryptToBase64(wrapKey, priv),
    tour_seen: true,
  })
}

/** What only the team gets to see. */
export function staff({ http }: Service) {
  http.get("/api/team/alerts", ({ user }) => {
    if (!user.staff) throw forbidden()
    return { total: 0 }
  })
}
