export { deals } from "./deal-routes.ts"
export { products } from "./products.ts"
export { profile } from "./profile.ts"
