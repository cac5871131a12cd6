export { presence } from "./presence.ts"
export { privacy } from "./privacy.ts"
export { stickers } from "./stickers.ts"
export { users } from "./users.ts"
