/*
 * Shows a sheet in which people are ticked, or answered with a single tap, and hands them to
 * `onDone`. `PeoplePicker` is the frame, while `Picker` holds the search text, the ticked people,
 * the group's name and the promise of its photo. People come either from the `users` prop,
 * filtered here, or from the server through `useFoundPeople`, with the found bots below them. A
 * tap in the single form, a tap on a bot and the button at the bottom all end in the same `answer`
 * action. When there is no row to show, the owner's `children`, a load error, a waiting sign or
 * `Nobody` takes the list's place, in that order.
 */
import type { User } from "@contract/user.ts"
import { type ReactNode, useState } from "react"
import { plainName } from "@/core/base/format.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { Avatar, Empty, Icon, LoadError, Row, SearchField, Sheet, Spinner, Waiting } from "@/core/ui/kit.ts"
import { PhotoPicker, type PickedPhoto } from "../shared/photo-picker.tsx"
import { useFoundPeople } from "../shared/use-found-people.ts"
import foot from "../sheet-footer.module.css"
import { AddContactSheet } from "./add-contact-sheet.tsx"
import css from "./people-picker.module.css"

interface PeoplePickerProps {
  /** The people offered when the server isn't searched. */
  users?: readonly User[]
  title: string
  /**
   * Called by the sheet only. An answer doesn't close anything, so the owner has to do that in
   * `onDone`.
   */
  onClose: () => void
  /**
   * The chosen people, in the group form with the group's name and photo. While a promise is pending nothing can be
   * sent twice; its failure is shown, and the choice stays.
   */
  onDone: (people: User[], name: string, photo: File | null) => unknown
  /** The first tap on a person is the answer: nothing is ticked. */
  single?: boolean
  /** Asks for a group's name and photo too. */
  groupName?: boolean
  /**
   * Lists found bots under the people. A tap on a bot answers at once with that bot alone, even
   * where people are ticked.
   */
  withBots?: boolean
  /** Searches everybody on the server. */
  remote?: boolean
  /** Somebody was added to the contacts from here. */
  onContactAdded?: () => void
  /** Stands in the list's place: the people are on their way, or could not be loaded. */
  children?: ReactNode
}

const NONE: readonly User[] = []

/** The one sheet for choosing people. */
export function PeoplePicker(props: PeoplePickerProps) {
  const { title, onClose } = props
  return (
    <Sheet open tall title={title} onClose={onClose}>
      <Picker {...props} />
    </Sheet>
  )
}

/**
 * The list wins over everything else: `children` is seen only while neither a person nor a bot
 * fits. The button at the bottom needs at least one ticked person and, in the group form, a name
 * that isn't just spaces.
 */
function Picker(props: PeoplePickerProps) {
  const { users = NONE, onDone, single, groupName, withBots = false, remote = false } = props
  const [text, setText] = useState("")
  // Whole users, not ids: somebody ticked stays chosen when the next search no longer lists them.
  // The order is that of the ticking.
  const [chosen, setChosen] = useState<User[]>([])
  const [name, setName] = useState("")
  // A promise, so that the group can be created while the photo is still being made small. Null
  // means that none was picked or that the last one failed.
  const [photo, setPhoto] = useState<PickedPhoto | null>(null)
  // The flags are independent: without `remote`, bots can still be searched for while the people
  // come from `users`.
  const found = useFoundPeople(text, { people: remote, bots: withBots })
  // `await` lets null through at once. If the photo's promise fails, `onDone` isn't called; the
  // photo picker also sets the photo back to null, so a later press goes without one. Returning
  // what `onDone` gives keeps `busy` on until that has settled.
  const [answer, busy] = useAction(async (people: User[]) => onDone(people, name.trim(), await photo))

  const query = plainName(text).toLowerCase()
  // An empty query is part of any string, so everybody is offered before something is typed. With
  // the query "бор", a user named "Борис" fits by display name even if the username is in Latin
  // letters.
  const fits = (value: string) => value.toLowerCase().includes(query)
  // What the server found is shown as it came and isn't filtered a second time.
  const people = remote ? found.users : users.filter((user) => fits(user.username) || fits(user.display_name))

  // Compares ids, because a new search can bring the same person as another object. With 2 ticked,
  // a press on 5 gives 2, 5, and another press on 2 leaves 5.
  const press = (user: User) => {
    if (single) void answer([user])
    else if (chosen.some(({ id }) => id === user.id)) setChosen(chosen.filter(({ id }) => id !== user.id))
    else setChosen([...chosen, user])
  }

  return (
    <div className={css.picker}>
      {groupName && (
        <div className={css.group}>
          <PhotoPicker title={photo ? "Сменить фото группы" : "Фото группы"} photo={photo} onPick={setPhoto} />
          <input
            className="input"
            value={name}
            onChange={(event) => setName(event.target.value)}
            placeholder="Название группы"
            aria-label="Название группы"
            maxLength={64}
          />
        </div>
      )}
      <SearchField
        text={text}
        onChange={setText}
        placeholder={withBots ? "Поиск по имени, @имени или боту" : "Поиск по имени или @имени"}
        autoFocus={remote}
      />
      {people.length + found.bots.length > 0 ? (
        <div className={`list ${css.people}`} aria-busy={busy}>
          {people.map((user) => (
            <Person
              key={user.id}
              user={user}
              chosen={single ? undefined : chosen.some(({ id }) => id === user.id)}
              onPress={press}
            />
          ))}
          {found.bots.map(({ user_id, username, name, about }) => (
            <Row
              key={user_id}
              left={<Avatar user={{ display_name: name, is_bot: true }} size={42} />}
              title={
                <>
                  {name} <span className="chip">бот</span>
                </>
              }
              sub={`@${username}${about ? ` · ${about}` : ""}`}
              onClick={() => void answer([{ id: user_id, username, display_name: name, is_bot: true }])}
            />
          ))}
        </div>
      ) : (
        <div className={css.nobody}>
          {props.children ||
            (found.error ? (
              <LoadError error={found.error} onRetry={found.reload} />
            ) : found.loading && !found.tooShort ? (
              <Waiting />
            ) : (
              <Nobody remote={remote} tooShort={found.tooShort} onContactAdded={props.onContactAdded} />
            ))}
        </div>
      )}
      {!single && (
        <div className={foot.footer}>
          <button
            type="button"
            className="btn primary block"
            disabled={busy || chosen.length === 0 || (groupName && !name.trim())}
            onClick={() => void answer(chosen)}
          >
            {busy ? <Spinner size={18} /> : `${groupName ? "Создать группу" : "Добавить"} (${chosen.length})`}
          </button>
        </div>
      )}
    </div>
  )
}

interface NobodyProps extends Pick<PeoplePickerProps, "onContactAdded"> {
  remote: boolean
  tooShort: boolean
}

/**
 * Three reasons for an empty list. A server search with too little typed asks for more, one with
 * enough says that there is no such name, and a list given by the owner offers to add a contact,
 * whatever `tooShort` says.
 */
function Nobody({ remote, tooShort, onContactAdded }: NobodyProps) {
  const [adding, setAdding] = useState(false)
  if (remote && tooShort) {
    return (
      <Empty icon="search" title="Найдите человека" text="Введите @имя. Чат откроется, в контакты он сам не попадёт." />
    )
  }
  if (remote) return <Empty icon="users" title="Никого не найдено" text="Такого @имени нет" />
  return (
    <Empty icon="users" title="Никого не найдено" text="Группа собирается из контактов. Добавьте людей в контакты.">
      <button type="button" className="btn ghost" onClick={() => setAdding(true)}>
        <Icon name="plus" size={18} />
        Добавить контакт по @имени
      </button>
      <AddContactSheet
        open={adding}
        onClose={() => setAdding(false)}
        onAdded={() => {
          // Closes the sheet before the owner hears of it: once the owner's new list has a row to
          // show, `Picker` drops this component and the add sheet with it.
          setAdding(false)
          onContactAdded?.()
        }}
      />
    </Empty>
  )
}

interface PersonProps {
  user: User
  /** Left out where one tap answers. */
  chosen?: boolean
  onPress: (user: User) => void
}

/**
 * `chosen` has three states: undefined leaves out both the mark and `aria-pressed`, false draws
 * the free mark, true the ticked one. Somebody without `identity_pub` gets a warning chip but can
 * still be pressed.
 */
function Person({ user, chosen, onPress }: PersonProps) {
  const { display_name, username, online, identity_pub } = user
  return (
    <Row
      left={<Avatar user={user} size={42} {...(online && { online })} />}
      title={display_name}
      sub={`@${username}${online ? " · в сети" : ""}`}
      aria-pressed={chosen}
      onClick={() => onPress(user)}
      right={
        <>
          {!identity_pub && <span className="chip amber">нет ключей</span>}
          {chosen !== undefined && (
            <span className={chosen ? css.chosen : css.free}>
              {chosen && <Icon name="check" size={15} stroke={3} />}
            </span>
          )}
        </>
      }
    />
  )
}
