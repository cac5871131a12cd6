export { callLinks } from "./call-links.ts"
export { callList } from "./call-list.ts"
export { calls } from "./calls.ts"
export { groupCalls } from "./group-calls.ts"
