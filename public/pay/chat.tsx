/** @jsxImportSource hono/jsx/dom */

import { useLayoutEffect, useRef, useState } from "hono/jsx/dom"
import { nameByKind } from "../../client/src/core/media/file-name.ts"
import { isClosedOrder, needsModerator } from "../../client/src/exchange/order-texts.ts"
import type { P2PMessage } from "../../contract/p2p.ts"
import { ask, download, viewPicture } from "./dialogs.tsx"
import { act, change, drop, msUntil, type Outgoing, say, send, state } from "./order.ts"
import { getFile } from "./requests.ts"
import { keepText, texts } from "./texts.ts"

/**
 * Promises by message id, not finished addresses: whoever asks during a download joins it instead
 * of starting another.
 */
const files = new Map<number, Promise<string>>()

/** Local address of a message's file, fetched once. */
function urlOf(id: number): Promise<string> {
  const url = files.get(id) ?? getFile(id).then(URL.createObjectURL)
  files.set(id, url)
  // A failed load is forgotten: the next press tries again.
  url.catch(() => files.delete(id))
  // This is the promise itself, not the one that catch made, so the caller still hears of the
  // failure.
  return url
}

type FileMessage = P2PMessage & { file: NonNullable<P2PMessage["file"]> }

/**
 * 10000 by 6000 just passes. At the usual four bytes a pixel that is about 240 MB once unpacked.
 */
const MAX_PIXELS = 60_000_000

/**
 * A broken picture can't. A small file can unpack to gigabytes, and whoever sends one closes this page to the customer.
 */
async function canBeDrawn(url: string): Promise<boolean> {
  const picture = new Image()
  // Either event ends the wait, so it never rejects. A broken picture shows by its size, which is
  // zero below.
  await new Promise((done) => {
    picture.onload = picture.onerror = done
    picture.src = url
  })
  const pixels = picture.naturalWidth * picture.naturalHeight
  return pixels > 0 && pixels <= MAX_PIXELS
}

/**
 * Loads its picture by itself as soon as it is drawn. Then a press opens the picture, or tries
 * again if the file didn't come. A file that came but can't be drawn is offered as an Attachment
 * instead.
 */
function Thumbnail(message: FileMessage) {
  const { id, file } = message
  const [url, setUrl] = useState("")
  const [isMissing, setMissing] = useState(false)
  const [isPlainFile, setPlainFile] = useState(false)
  // Two failures part here: a rejected urlOf means there is no file to offer, while a picture that
  // can't be drawn is still good for download.
  const open = async () => {
    try {
      const found = await urlOf(id)
      if (await canBeDrawn(found)) setUrl(found)
      else setPlainFile(true)
    } catch {
      setMissing(true)
    }
  }
  // An effect may return only a cleanup, and open returns a promise, hence the void.
  useLayoutEffect(() => void open(), [id])
  const press = () => {
    if (url) return viewPicture({ url, name: file.name })
    // Brings the dots back while the new attempt runs. A press during the first load asks for
    // nothing twice, since urlOf hands out the same promise.
    setMissing(false)
    void open()
  }
  // Its address is already in files, so a press there downloads without another request.
  if (isPlainFile) return <Attachment {...message} />
  return (
    <button type="button" class="thumbnail" title="Открыть" onClick={press}>
      {url ? <img src={url} alt={file.name} /> : <span>{isMissing ? "файл недоступен" : "…"}</span>}
    </button>
  )
}

function Attachment({ id, file }: FileMessage) {
  const name = file.name || "file"
  // Unlike a picture, the file is fetched only when pressed. A failure is told through the page's
  // common error, and the button stays for another try.
  const press = () =>
    urlOf(id).then(
      (url) => download({ url, name }),
      () => change({ error: "Файл недоступен" }),
    )
  return (
    <button type="button" class="file" onClick={press}>
      📎 {name} · скачать
    </button>
  )
}

/**
 * A sender without an entry here gets no label above the message.
 */
const SENDERS: Partial<Record<P2PMessage["sender"], string>> = {
  operator: "Получатель",
  moderator: "Модератор",
  merchant: "Магазин",
}

function Message(message: P2PMessage) {
  const { sender, text, kind } = message
  // The name is settled once for both ways of showing the file. Below, file has to stand after the
  // spread message, or the message's own file would win.
  const file = message.file && { ...message.file, name: nameByKind(message.file.name, message.file.mime) }
  const label = SENDERS[sender]
  return (
    <li class={sender}>
      {label && <b>{label}</b>}
      {text && <p>{text}</p>}
      {file &&
        (file.mime.startsWith("image/") ? (
          <Thumbnail {...message} file={file} />
        ) : (
          <Attachment {...message} file={file} />
        ))}
      {kind === "receipt" && <small>чек</small>}
    </li>
  )
}

/**
 * Without refused the message is still on its way and offers no buttons. With it the reason is
 * shown, and both buttons pass on this same object, so text and file needn't be entered again.
 */
function Unsent({ message }: { message: Outgoing }) {
  const { text, file, refused } = message
  return (
    <li class="customer unsent">
      {text && <p>{text}</p>}
      {file && <p>📎 {file.name}</p>}
      {refused ? (
        <>
          <small class="red">не отправлено: {refused}</small>
          <button type="button" onClick={() => void send(message)}>
            Повторить
          </button>
          <button type="button" onClick={() => drop(message)}>
            Убрать
          </button>
        </>
      ) : (
        <small>отправляем…</small>
      )}
    </li>
  )
}

async function invite() {
  const sure = await ask({
    text: "Пригласить модератора? Сделка остановится и будет ждать его решения: время не идёт. Закрыть её самим можно будет только кнопкой «Я не переводил».",
    confirm: "Пригласить",
  })
  // Compared with null and not tested for truth, so that an empty string from the dialog would
  // count as a yes too.
  if (sure !== null) await act("/invite")
}

const CLIP = "M15 7l-6.5 6.5a1.5 1.5 0 0 0 3 3l6.5 -6.5a3 3 0 0 0 -6 -6l-6.5 6.5a4.5 4.5 0 0 0 9 9l6.5 -6.5"

function Field() {
  const pickFile = ({ target }: Event) => {
    const input = target as HTMLInputElement
    // The list can be null or empty; file is then undefined and nothing is sent.
    const [file] = input.files ?? []
    if (file) say(file)
    // The same one can be picked again.
    input.value = ""
  }
  const typed = ({ target }: Event) => {
    // Stored before change is called, so that a redraw finds the new text: the input takes its
    // value from texts.
    keepText("message", (target as HTMLInputElement).value)
    change()
  }
  const pressed = ({ key, isComposing }: KeyboardEvent) => {
    // While an input method is composing, Enter accepts the word and must not send the message.
    if (key === "Enter" && !isComposing) say()
  }
  return (
    <div class="field">
      <label class="clip" title="Приложить чек">
        <svg viewBox="0 0 24 24" aria-hidden="true">
          <path d={CLIP} />
        </svg>
        <input type="file" accept="image/*,application/pdf" aria-label="Приложить чек" onChange={pickFile} />
      </label>
      <input
        class="input"
        placeholder="Сообщение"
        aria-label="Сообщение"
        maxlength={2000}
        autocomplete="off"
        enterkeyhint="send"
        value={texts.message}
        onInput={typed}
        onKeyDown={pressed}
      />
      <button type="button" class="button" aria-label="Отправить" disabled={state.busy} onClick={() => say()}>
        →
      </button>
    </div>
  )
}

/**
 * Needs state.view to be there already. Messages the server has come first, those still in
 * outgoing after them. The field outlives the order: a closed one takes messages until its
 * appeal_until has passed.
 */
export function Chat() {
  const { messages, outgoing, view, busy } = state
  const { order } = view!
  const list = useRef<HTMLDivElement>(null)
  // Scrolls when the sum changes, not either part. When a sent message moves from one list to the
  // other, 5 + 1 becomes 6 + 0 and the customer's place in the talk is kept.
  useLayoutEffect(() => void list.current?.scrollTo(0, 0), [messages.length + outgoing.length])
  return (
    <section class="card chat">
      <h2>Чат с получателем</h2>
      <p class="hint">
        Пишите только здесь: если возникнет спор, модератор увидит эту переписку. Чек прикрепляйте скрепкой 📎.
      </p>
      <div ref={list} class="talk">
        <ul aria-live="polite">
          {messages.map((message) => (
            <Message key={message.id} {...message} />
          ))}
          {outgoing.map((message) => (
            <Unsent key={message.key} message={message} />
          ))}
        </ul>
      </div>
      {needsModerator(order, messages) && (
        <div class="help">
          <p>Не получается договориться? Пригласите модератора — он прочитает всю переписку и поможет решить.</p>
          <button type="button" class="button plain" disabled={busy} onClick={() => void invite()}>
            Пригласить модератора
          </button>
        </div>
      )}
      {(!isClosedOrder(order) || msUntil(order.appeal_until) > 0) && <Field />}
    </section>
  )
}
