export { buying } from "./buying.ts"
export { cases } from "./cases.ts"
export { listings } from "./listings.ts"
export { orders } from "./order-routes.ts"
