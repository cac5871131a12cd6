/*
 * Turns a voice or round recording into text through the server, and holds the result in a store
 * that views subscribe to by message id. A request passes the one-time question, marks the message
 * busy, fetches the audio, sends it and notes the text. The busy entry does double duty: it blocks
 * a second request, and its absence afterwards tells that the answer is no longer wanted.
 */
import type { TranscribeReply } from "@contract/message.ts"
import { useStore } from "zustand"
import { createStore } from "zustand/vanilla"
import { onAccountWipe } from "@/core/base/wipe.ts"
import { api } from "@/core/net/api.ts"
import { withLimit } from "@/core/net/uploads.ts"
import type { ChatKey } from "@/core/vault/chat-keys.ts"
import type { MediaMessage } from "../shared/message.ts"
import { askOnce } from "./ask-once.ts"
import { messageFile } from "./message-file.ts"

/** A long recording takes minutes, a silent connection for ever. */
const LONGEST_MS = 5 * 60_000

type Transcript = "busy" | { text: string }
type MessageId = MediaMessage["id"]

/** What was said, by message id. Only as long as the page stays. */
const store = createStore<Readonly<Record<MessageId, Transcript>>>(() => ({}))
/** The person is being asked. */
const asking = new Set<MessageId>()

export const getTranscript = (id: MessageId): Transcript | null => store.getState()[id] ?? null
export const useTranscript = (id: MessageId): Transcript | null => useStore(store, (all) => all[id] ?? null)

const note = (id: MessageId, transcript: Transcript) => store.setState({ [id]: transcript })

/**
 * The store's setState merges by default, so leaving the id out would keep it; the true replaces
 * the whole state.
 */
export function dropTranscript(id: MessageId): void {
  const { [id]: _, ...others } = store.getState()
  store.setState(others, true)
}

function clearTranscripts(): void {
  // A question still open must not keep its message blocked for the next account.
  asking.clear()
  store.setState({}, true)
}
onAccountWipe(clearTranscripts)

const mayTranscribe = () =>
  askOnce("v2t", {
    title: "Расшифровать голосовое?",
    text: "Запись уйдёт на сервер Vellomirk — там её превратит в текст наша программа распознавания речи. Ни запись, ни текст не сохраняются и никому не передаются. Спросим один раз.",
    confirmLabel: "Расшифровать",
  })

async function transcribeAudio(id: MessageId, getAudio: () => Promise<Blob>): Promise<void> {
  // Nothing is noted in the store while the question is open, so a second press in that time is
  // caught by the set alone. A finished text, even an empty one, is an object and also stops here.
  if (getTranscript(id) || asking.has(id)) return
  asking.add(id)
  const agreed = await mayTranscribe().finally(() => asking.delete(id))
  if (!agreed) return
  note(id, "busy")
  try {
    const raw = await getAudio()
    // The limit covers the upload and the recognition, not the fetching of the audio before it.
    const { text = "" } = await withLimit(LONGEST_MS, undefined, (signal) =>
      api<Partial<TranscribeReply>>("/api/transcribe", { method: "POST", raw, signal }),
    )
    // The account may have gone meanwhile, with all it has heard.
    if (getTranscript(id)) note(id, { text: String(text).trim() })
  } catch (error) {
    // A busy entry left behind would turn every later try away at the guard above.
    dropTranscript(id)
    throw error
  }
}

export const transcribeMessage = (message: MediaMessage, chatKey: ChatKey | null): Promise<void> =>
  transcribeAudio(message.id, () => messageFile(message, chatKey))
