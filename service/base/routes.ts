export { captcha } from "./captcha.ts"
export { ice } from "./ice.ts"
export { info } from "./info.ts"
export { rules } from "./rules.ts"
