export { presence } from "./presence.ts"
export { privacy } from "./privacy.ts"
export { users } from "./users.ts"
