/*
 * Serves the casino's legal texts and records a player's consent to them. The texts are fixed in
 * the code, and only their date is filled in per request, from the edition held in the house
 * record. The same edition ties reading to consent: the client sends back the one it showed, and
 * it is stored only while it is still current. Accepting also marks the account as adult, which
 * the age check of other casino requests depends on.
 */
import type { ConsentState } from "../../contract/casino.ts"
import type { LegalDocument, LegalReply } from "../../contract/legal.ts"
import { Failure } from "../base/failure.ts"
import type { Service } from "../base/service.ts"
import { changePlayer, consentOf, houseOf } from "./players.ts"

/**
 * A string in `body` stands by itself, while a nested array keeps several short strings together
 * as one group. `date_text` is left out of the type because it is added for each reply.
 */
const DOCS: Omit<LegalDocument, "date_text">[] = [
  {
    id: "terms",
    short: "Правила",
    title: "Правила и условия",
    sections: [
      {
        title: "",
        body: ["Играя в казино Vellomirk, вы соглашаетесь с этими правилами. Они короткие — прочитайте их."],
      },
      {
        title: "Кто может играть",
        body: [
          [
            "Только люди старше 18 лет.",
            "Один человек — один аккаунт.",
            "Играть можно там, где это разрешает закон вашей страны.",
          ],
        ],
      },
      {
        title: "Деньги и ставки",
        body: [
          "Все ставки и выигрыши — в USDT VLM, на том же балансе, что и в мессенджере.",
          "Ставка списывается в начале раунда, выигрыш приходит в его конце. Если связь прервалась, раунд досчитывается без вас, и выигрыш приходит на баланс.",
        ],
      },
      {
        title: "Бонусы",
        body: [
          "Бонус лежит на отдельном балансе. Условия отыгрыша написаны в его карточке. От бонуса можно отказаться в любой момент.",
        ],
      },
      { title: "Споры", body: ["Если раунд посчитан неверно, напишите в поддержку: у нас есть запись каждой ставки."] },
    ],
  },
  {
    id: "privacy",
    short: "Данные",
    title: "Политика конфиденциальности",
    sections: [
      {
        title: "Что мы храним",
        body: [["Ваши ставки и их исход.", "Бонусы и их отыгрыш.", "Согласие с этими правилами и его дату."]],
      },
      {
        title: "Что видят другие",
        body: ["В ленте и рейтинге вы — «Игрок», пока сами не разрешите показывать имя. Переписку казино не видит."],
      },
    ],
  },
  {
    id: "responsible",
    short: "Ответственная игра",
    title: "Ответственная игра",
    sections: [
      { title: "", body: ["Азартные игры — развлечение, а не способ заработка."] },
      {
        title: "Держите игру под контролем",
        body: [
          [
            "Решите заранее, сколько готовы потратить, и остановитесь на этой сумме.",
            "Не играйте в долг и не пытайтесь отыграться.",
            "Делайте перерывы.",
          ],
          "Если игра перестала быть развлечением, напишите в поддержку: мы закроем вам казино.",
        ],
      },
    ],
  },
]

/**
 * An edition is a year and a month, so "2024-03" becomes 1 March 2024. Parsing and formatting both
 * use UTC: in a zone behind it, the same instant would print as the last day of February.
 */
const editionText = (edition: string) =>
  new Date(`${edition}-01T00:00:00Z`).toLocaleDateString("ru-RU", { dateStyle: "long", timeZone: "UTC" })

export function legal(app: Service) {
  const { http, accounts } = app
  http.open.get("/api/legal", (): LegalReply => {
    const date_text = editionText(houseOf(app).edition)
    return { docs: DOCS.map((doc) => ({ ...doc, date_text })) }
  })

  http.get("/api/legal/consent", ({ user }): ConsentState => consentOf(app, user.id))

  http.post("/api/legal/consent", ({ user, body }): ConsentState => {
    const { edition } = houseOf(app)
    // A page opened before the edition changed still sends the old value and gets a 409 with
    // nothing written, so the client has to load the texts again.
    if (body.edition !== edition)
      throw new Failure(409, "Правила обновились — прочитайте новую редакцию", "CONSENT_STALE")
    changePlayer(app, user.id, { accepted_edition: edition })
    // The rules tell the age as well: no other question asks for it, and `checkAge` would refuse for ever.
    accounts.users.put(Object.assign(user, { adult: true }))
    // Read again after both writes, so that the reply already shows the new acceptance.
    return consentOf(app, user.id)
  })
}
