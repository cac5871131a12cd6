/*
 * Chooses the words for removing a chat: the menu row, the question asked first and the toast
 * afterwards. Nothing is deleted here; the caller does that with one call for all kinds. The first
 * matching case wins, so special chats are tested before the general rules for channels and
 * groups.
 */
import type { Chat } from "@contract/chat.ts"

interface Deletion {
  title: string
  sub: string
  question: { title: string; text: string; confirmLabel: string }
  done: string
}

/** What taking the chat out of the list means, and is called, for this user. Null where it can't be done. */
export function deletionOf({ name, type, saved, service, official, my_role, banned }: Chat): Deletion | null {
  // Stands before every test of the type, so a service chat gets these words whatever its type is.
  if (service) {
    return {
      title: "Удалить чат",
      sub: "Исчезнет из списка и вернётся со следующим сообщением",
      question: {
        title: "Удалить чат?",
        text: `«${name}» исчезнет из списка и вернётся со следующим сообщением.`,
        confirmLabel: "Удалить",
      },
      done: "Чат удалён",
    }
  }
  // Has to precede the owner's case, or an owner of the official channel would be told that it is
  // deleted for good.
  if (official && type === "channel") {
    return {
      title: "Удалить из списка",
      sub: "Официальный канал Vellomirk: вернётся со следующей новостью",
      question: {
        title: "Удалить из списка?",
        text: "«Новости Vellomirk» исчезнут из списка и вернутся со следующей новостью. Чтобы не отвлекали, можно просто выключить уведомления.",
        confirmLabel: "Удалить",
      },
      done: "Канал скрыт до следующей новости",
    }
  }
  if (type === "channel" && my_role === "owner") {
    // The only case without a deletion. Someone who isn't the owner goes on to unsubscribing,
    // banned or not.
    if (banned) return null
    return {
      title: "Удалить канал",
      sub: "Канал, посты и подписчики будут удалены безвозвратно",
      question: { title: "Удалить канал?", text: "Это нельзя отменить.", confirmLabel: "Удалить" },
      done: "Канал удалён",
    }
  }
  if (type === "channel") {
    return {
      title: "Отписаться",
      sub: "Канал исчезнет из списка",
      question: {
        title: "Отписаться от канала?",
        text: "Вы перестанете получать посты канала.",
        confirmLabel: "Отписаться",
      },
      done: "Вы отписались",
    }
  }
  // The owner gets these words too, since ending the group for everyone is a separate row of the
  // menu.
  if (type === "group") {
    return {
      title: "Покинуть группу",
      sub: "Вы выйдете из группы",
      question: {
        title: "Покинуть группу?",
        text: "Вы перестанете получать сообщения этой группы.",
        confirmLabel: "Покинуть",
      },
      done: "Вы покинули группу",
    }
  }
  if (saved) {
    return {
      title: "Удалить Сейф",
      sub: "Вместе со всеми заметками и файлами",
      question: {
        title: "Удалить Сейф?",
        text: "Все заметки, пароли и файлы в нём пропадут навсегда: больше их нет ни у кого.",
        confirmLabel: "Удалить навсегда",
      },
      done: "Сейф удалён",
    }
  }
  // What remains are direct and bot chats that are neither service nor saved.
  return {
    title: "Удалить чат",
    sub: "История исчезнет у вас. Если собеседник напишет — чат появится снова",
    question: {
      title: "Удалить чат?",
      text: "Сообщения будут скрыты у вас; у собеседника они останутся.",
      confirmLabel: "Удалить",
    },
    done: "Чат удалён",
  }
}
