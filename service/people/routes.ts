export { contacts } from "./contacts.ts"
export { push } from "./push.ts"
