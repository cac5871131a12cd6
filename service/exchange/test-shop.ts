/*
 * Plays a shop, so that the payment page can be tried out without a real one. Its form makes an
 * order, stored as a deal and a ShopOrder with a random id, and the order's page then shows the
 * payment page in a frame and lists the messages it sends. Where the shop handles disputes, a
 * button opens one through act. Blocks on customers' addresses can be lifted here too.
 */
import { randomBytes } from "node:crypto"
import { html, raw } from "hono/html"
import { fmtCoin, fmtRubExact } from "../../client/src/wallet/shared/money.ts"
import { badInput, notFound } from "../base/failure.ts"
import { textOf } from "../base/input.ts"
import { backTo, page } from "../base/pages.ts"
import type { Service } from "../base/service.ts"
import { balanceOf, MILLION } from "../people/balances.ts"
import { newOrder, readRub } from "./offers.ts"
import { blockedBuyers, ordersTable } from "./order-records.ts"
import { canDo } from "./order-rules.ts"
import { act } from "./orders.ts"
import { shopOrders } from "./shop-records.ts"

const NAME = "Магазин для проб"

/**
 * raw keeps the template from escaping the markup, so only fixed text may go through it, never a
 * value from a request.
 */
const STYLE = raw(`<style>
  .notice { justify-content: start; max-width: 480px; min-height: 0; }
  iframe { width: 100%; height: 720px; border: 0; border-radius: 18px; }
  h1 { font-size: 22px; }
  label { display: flex; gap: 8px; }
  label input { width: auto; }
  ol { padding: 0; list-style: none; }
</style>`)

/** What the payment page tells the shop's window, one line each. */
const LISTEN = raw(`<script>
  addEventListener("message", ({ data, source }) => {
    if (source !== document.querySelector("iframe").contentWindow || data.type !== "vellomirk:pay") return
    const line = document.createElement("li")
    line.textContent = "#" + data.deal_id + " " + data.status
    document.querySelector("ol").append(line)
  })
</script>`)

/** Another site than this page's, as a real shop is: the two names of this machine. */
const otherSite = (origin: string) => {
  const url = new URL(origin)
  // Scheme and port stay, so the same server answers under both names. Any host other than
  // localhost becomes localhost.
  url.hostname = url.hostname === "localhost" ? "127.0.0.1" : "localhost"
  return url.origin
}

/** Plays a shop that takes payments in a frame of its page. */
export function testShop(app: Service) {
  const { http, accounts } = app
  const table = shopOrders(app)
  // Looked up at each use and added at the first, so opening the shop's list doesn't create it.
  const account = () =>
    accounts.byUsername("vellomirk_shop") ?? accounts.addUser({ username: "vellomirk_shop", display_name: NAME })
  const find = (id: string | undefined) => {
    const shop = table.get(id ?? "")
    if (!shop) throw notFound("Заказ не найден")
    // The order is taken for granted once the shop record is found: the route that makes an order
    // stores both.
    return { shop, order: ordersTable(app).get(shop.order_id)! }
  }

  /** Addresses of customers without an account. On one machine everybody has the same. */
  const blocked = () => blockedBuyers(app).filter(({ id }) => typeof id === "string")
  http.open.post("/api/shop/unblock", () => {
    // Blocked accounts have numbers for ids and are left as they are.
    for (const { id } of blocked()) blockedBuyers(app).remove(id)
    return backTo("/api/shop")
  })

  // The order form names no address and so posts to this same path. The form for unblocking shows
  // up only while some address is blocked.
  http.open.get("/api/shop", () =>
    page(
      NAME,
      html`<p>${NAME}: настоящих денег здесь нет</p>
        <form method="post" enctype="multipart/form-data">
          <input name="rub" type="number" min="100" step="0.01" value="834" aria-label="Сумма, ₽" />
          <input name="description" value="Кофе в зёрнах, 1 кг" maxlength="200" aria-label="Описание" />
          <label><input name="dispute_mode" type="checkbox" value="merchant" /> Споры открывает магазин</label>
          <button class="button">Оформить заказ</button>
        </form>
        ${
          blocked().length > 0 &&
          html`<form method="post" action="/api/shop/unblock">
            <p>Модератор закрыл оплату переводом покупателям с адреса ${blocked()
              .map(({ id }) => id)
              .join(", ")}</p>
            <button class="button plain">Снова открыть</button>
          </form>`
        }
        ${STYLE}`,
    ),
  )
  http.open.post("/api/shop", ({ form, origin }) => {
    // A missing field becomes 0 and unreadable text NaN; judging the amount is left to readRub.
    // The customer has no account, hence no buyer_id.
    const order = newOrder(app, readRub(Number(form?.get("rub"))), { kind: "proc", buyer_id: null })
    // The payment page looks for offers on behalf of merchant_id, so it has to be set before the
    // order is stored.
    Object.assign(order, { merchant: { name: NAME }, merchant_id: account().id })
    const id = randomBytes(12).toString("hex")
    // Without an address of its own the order leads back to its page in this shop, which is why
    // the id is made first.
    const return_url = textOf(form?.get("return_url"), "адрес", 2000, false) || `${origin}/api/shop/${id}`
    // A "javascript:" address would run with the rights of the payment page's site.
    if (!URL.canParse(return_url) || new URL(return_url).protocol === "javascript:") throw badInput("Непонятный адрес")
    ordersTable(app).put(order)
    // No device is listed yet: the first gets in by accepting an offer, which also sets the code.
    table.put({
      id,
      order_id: order.id,
      devices: [],
      wrong_codes: 0,
      closed_until: 0,
      return_url,
      description: textOf(form?.get("description"), "описание", 200, false) || undefined,
      dispute_mode: form?.get("dispute_mode") === "merchant" ? "merchant" : undefined,
    })
    return backTo(`/api/shop/${id}`)
  })

  http.open.get("/api/shop/:id", ({ params, origin }) => {
    const { shop, order } = find(params.id)
    return page(
      NAME,
      html`<h1>Заказ #${order.id} · ${fmtRubExact(order.amount_rub)}</h1>
        <iframe src="${otherSite(origin)}/pay/${shop.id}?embed=1" title="Оплата"></iframe>
        <ol aria-label="Сообщения страницы оплаты"></ol>
        ${
          shop.dispute_mode &&
          html`<form method="post" action="/api/shop/${shop.id}/dispute" enctype="multipart/form-data">
            <button class="button plain">Проверить платёж</button>
          </form>`
        }
        <p>На счёте магазина ${fmtCoin(balanceOf(app, account().id) / MILLION, 6)}</p>
        ${STYLE}${LISTEN}`,
    )
  })
  http.open.post("/api/shop/:id/dispute", ({ params }) => {
    const { shop, order } = find(params.id)
    // Asked ahead of act, so that a press too early gets a page with an explanation and not a 409.
    if (!canDo(order, "customer", app.clock.stamp()).dispute) {
      return page(
        NAME,
        html`<p>Проверить платёж можно, когда получатель не подтвердил его вовремя</p>
          <a class="button plain" href="/api/shop/${shop.id}">Назад</a>`,
      )
    }
    // The shop uses the customer's rights but is recorded as "merchant". The dispute_mode check of
    // the payment routes isn't on this path.
    act(app, order, "customer", "dispute", "", "merchant")
    return backTo(`/api/shop/${shop.id}`)
  })
}
