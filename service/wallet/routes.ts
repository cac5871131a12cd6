export { wallet } from "./wallet.ts"
