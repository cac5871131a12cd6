import type { PayOrder } from "../../contract/pay.ts"
import { type Service, shared } from "../base/service.ts"

/** What belongs to a shop's order beside the deal itself. */
export interface ShopOrder extends Pick<PayOrder, "description" | "dispute_mode" | "return_url"> {
  /** In the address of its payment page. */
  id: string
  order_id: number
  /** Tokens of the browsers that may see the requisites, the chat and its files. */
  devices: string[]
  /** Lets another device in. */
  code?: string
  wrong_codes: number
  /** Until then no code is right, in milliseconds. */
  closed_until: number
  /** The address of the device that came last. */
  ip?: string
}

export const shopOrders = ({ state }: Pick<Service, "state">) => state.table<ShopOrder>("shop_orders")
const byOrder = shared((app) => shopOrders(app).index((shop) => shop.order_id))
export const shopOrderOf = (app: Service, orderId: number) => byOrder(app)(orderId)[0]
