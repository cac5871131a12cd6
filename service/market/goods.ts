import { base64, decryptJson, encryptJson, newKey } from "../../client/src/core/base/crypto.ts"
import { type Service, shared } from "../base/service.ts"

// Passwords and keys that are sold, in stock and in deals: whoever reads the service's files doesn't have them.

const goodsKey = shared(({ state }) => base64.dec(state.secret("board_stock", () => base64.enc(newKey()))))

export const sealGoods = (app: Service, text: string): string => encryptJson(goodsKey(app), text)
export const openGoods = (app: Service, sealed: string): string => decryptJson<string>(goodsKey(app), sealed)
