import { Failure } from "../base/failure.ts"
import { textOf } from "../base/input.ts"
import type { Service } from "../base/service.ts"
import { ANSWER_DELAY, botListeners, serviceBot } from "../chats/bots.ts"
import { postMessage } from "../chats/chat-ops.ts"
import { chatStore } from "../chats/chat-store.ts"
import { botNameFor } from "./own-bots-names.ts"
import { createBot } from "./own-bots-records.ts"

/** What somebody has told of the bot that they are making. */
interface Making {
  /** The user's id. */
  id: number
  name?: string
}

/** Makes bots in a chat: "/newbot", a name, an @name. */
export function botFather(app: Service) {
  const making = app.state.table<Making>("bots_in_the_making")

  const answer = (userId: number, text: string): string => {
    if (text === "/newbot") {
      making.put({ id: userId })
      return "Как назовём бота? Это имя увидят пользователи."
    }
    // The entry exists: the listener lets text other than "/newbot" through only if it has found
    // one.
    const { name } = making.get(userId)!
    if (!name) {
      making.put({ id: userId, name: textOf(text, "имя", 64) })
      return "Теперь @имя бота: латиница, 5–32 символа, заканчивается на bot. Например: krossy_bot"
    }
    const username = botNameFor(app, text)
    const { token } = createBot(app, userId, { username, display_name: name, about: "" })
    making.remove(userId)
    return `Готово! Ваш бот — @${username}\n\nТокен:\n${token}\n\nКто знает токен — управляет ботом. Новый токен, фото и настройки: Продукты → Мои боты.`
  }

  botListeners(app).push(({ bot, chat, text }) => {
    if (bot.id !== serviceBot(app, "botfather").id) return false
    const member = chatStore(app)
      .membersOf(chat.id)
      .find(({ user_id }) => user_id !== bot.id)
    if (!member) return false
    const command = text.toLowerCase()
    // Opening the chat again, or any other command, begins anew.
    if (command.startsWith("/") && command !== "/newbot") making.remove(member.user_id)
    if (command !== "/newbot" && !making.get(member.user_id)) return false
    let said: string
    try {
      said = answer(member.user_id, command === "/newbot" ? command : text)
    } catch (error) {
      if (!(error instanceof Failure)) throw error
      said = `${error.message}. Попробуйте ещё раз.`
    }
    app.clock.after(ANSWER_DELAY, () => {
      // The chat may have been removed during the delay.
      if (chatStore(app).chats.get(chat.id)) postMessage(app, chat, bot.id, { type: "text", content: said })
    })
    return true
  })
}
