/*
 * Shows the sheet for the current step of creating something, from the menu to the pickers and
 * forms. The step is held by the parent: the menu asks for another through onStep, and null
 * closes. Paths that end in a chat pass it to onOpen. Those that wait for a chat here first check
 * that the component is still mounted, so a slow reply can't pull the user into a chat after the
 * sheet was closed.
 */
import type { Chat } from "@contract/chat.ts"
import type { User } from "@contract/user.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { useMounted } from "@/core/hooks/use-mounted.ts"
import { useApp, useAppStore } from "@/core/session/use-app.ts"
import { Row, Sheet, useToast, Waiting } from "@/core/ui/kit.ts"
import { CallLinksSheet, ChannelCreateForm, ContactsList, MyContactSheet, PeoplePicker } from "@/screens.ts"
import { loadContacts } from "../shared/contacts.ts"
import type { Creation } from "../shared/list-windows.ts"
import { createGroupWithPhoto } from "./create-group.ts"
import { listView } from "./list-view.ts"

interface Props {
  step: Creation
  onStep: (step: Creation | null) => void
  onOpen: (chat: Chat) => void
}

export function CreateSheets({ step, onStep, onOpen }: Props) {
  // Read once from the store without subscribing, as the sheets needn't redraw when the store
  // changes.
  const { openSaved } = useAppStore().getState()
  const isMounted = useMounted()
  const close = () => onStep(null)
  // The safe has no step of its own: the menu stays up while the chat is fetched, and onStep isn't
  // called here.
  const [openSafe] = useAction(async () => {
    const chat = await openSaved()
    if (isMounted()) onOpen(chat)
  })
  // One step gives one sheet, so moving on from the menu replaces it instead of stacking a second
  // one.
  switch (step) {
    case "menu":
      return <Menu onStep={onStep} onOpenSafe={() => void openSafe()} />
    case "contacts":
      return (
        <Sheet open tall title="Контакты" onClose={close}>
          <ContactsList onOpenChat={onOpen} />
        </Sheet>
      )
    case "direct":
      return <DirectPicker onClose={close} onOpen={onOpen} />
    case "group":
      return <GroupPicker onClose={close} onOpen={onOpen} />
    case "channel":
      return (
        <Sheet open tall title="Новый канал" onClose={close}>
          <ChannelCreateForm onCreated={onOpen} />
        </Sheet>
      )
    case "call":
      return <CallLinksSheet onClose={close} />
    case "invite":
      return <MyContactSheet onClose={close} />
  }
}

function Menu({ onStep, onOpenSafe }: Pick<Props, "onStep"> & { onOpenSafe: () => void }) {
  // Returns a handler: go("group") does nothing yet, and the press then calls onStep("group").
  const go = (step: Creation) => () => onStep(step)
  return (
    <Sheet open title="Создать" onClose={() => onStep(null)}>
      <div className="list">
        <Row
          icon="user"
          title="Контакты"
          sub="Только те, кого вы сами добавили. Переписка сюда никого не записывает"
          onClick={go("contacts")}
        />
        <Row
          icon="chat"
          title="Написать не из контактов"
          sub="Найти по @имени и открыть чат, не добавляя в контакты"
          onClick={go("direct")}
        />
        <Row icon="users" title="Группа" sub="До 256 участников, общий ключ чата" onClick={go("group")} />
        <Row
          icon="megaphone"
          title="Канал"
          sub="Лента постов для любой аудитории: подписчики, просмотры, статистика, реклама в USDT VLM"
          onClick={go("channel")}
        />
        <Row
          icon="exchange"
          title="Объявление P2P"
          sub="Продать USDT VLM за рубли. После выставления закрепится вверху чатов"
          onClick={() => {
            // The P2P inbox is a layer of the chat list and not a step, so the menu closes and the
            // flag in listView brings the inbox up.
            onStep(null)
            listView.setState({ p2p: true })
          }}
        />
        <Row
          icon="lock"
          title="Сейф"
          sub="Зашифрованный чат с самим собой: заметки, файлы, пароли, пересланные сообщения"
          onClick={onOpenSafe}
        />
        <Row
          icon="link"
          title="Звонок по ссылке"
          sub="Ссылка, по которой заходят в общий звонок — до 8 человек"
          onClick={go("call")}
        />
        <Row
          icon="share"
          title="Пригласить друга"
          sub="Ссылка на ваш контакт — в Telegram, WhatsApp или SMS"
          onClick={go("invite")}
        />
      </div>
    </Sheet>
  )
}

interface PickerProps {
  onClose: () => void
  onOpen: (chat: Chat) => void
}

/**
 * Picks one person, also from outside the contacts and with bots, and opens the direct chat with
 * them.
 */
function DirectPicker({ onClose, onOpen }: PickerProps) {
  const createDirect = useApp((app) => app.createDirect)
  const isMounted = useMounted()
  // The picker hands over a list even in single mode, so the first entry is taken. It relies on
  // the picker not finishing with an empty choice.
  const open = async ([person]: User[]) => {
    const chat = await createDirect(person!)
    if (isMounted()) onOpen(chat)
  }
  return <PeoplePicker title="Написать" single remote withBots onClose={onClose} onDone={open} />
}

/**
 * Lets the user choose members among the contacts, then name the group and give it a photo.
 */
function GroupPicker({ onClose, onOpen }: PickerProps) {
  const app = useAppStore()
  const toast = useToast()
  const myId = useApp(({ user }) => user.id)
  const isMounted = useMounted()
  // Undefined or null until loaded, during which the picker gets no users and shows the waiting
  // child with its retry.
  const { data: contacts, error, reload } = useLoad(loadContacts, [])
  // The whole store is passed on, because the upload step must also put the updated chat into the
  // list.
  const create = async (members: User[], name: string, photo: File | null) => {
    const chat = await createGroupWithPhoto(app, toast, { name, members, photo })
    // If the picker was closed meanwhile, the group still exists and merely isn't opened.
    if (isMounted()) onOpen(chat)
  }
  // The user's own id is filtered out of the choice. A contact added from the picker triggers a
  // reload, so that they can be chosen at once.
  return (
    <PeoplePicker
      title="Новая группа"
      groupName
      // Without a key nobody can be given the group's.
      users={contacts?.filter(({ id, identity_pub }) => identity_pub && id !== myId)}
      onClose={onClose}
      onDone={create}
      onContactAdded={() => void reload()}
    >
      {!contacts && <Waiting error={error} onRetry={reload} />}
    </PeoplePicker>
  )
}
