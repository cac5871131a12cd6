export { products } from "./products.ts"
export { profile } from "./profile.ts"
