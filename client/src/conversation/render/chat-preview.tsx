/*
 * Draws two fixed messages through the same MessageRow that takes real ones, so the preview
 * follows its looks. The block is inert and hidden from screen readers: its rows can't be pressed
 * or focused.
 */
import type { ChatMessage } from "../shared/message.ts"
import css from "./chat-preview.module.css"
import { MessageRow } from "./message-row.tsx"

const NOBODY = { id: 0, username: "", display_name: "" }

/**
 * The payload is given ready to read, which goes with the null chatKey below.
 */
const say = (id: string, text: string): ChatMessage => ({
  id,
  chat_id: 0,
  sender_id: 0,
  sender: NOBODY,
  type: "e2e",
  content: "",
  meta: {},
  created_at: "2025-01-01 09:41:00",
  reads: [],
  reactions: [],
  payload: { t: "text", text },
})
const QUESTION = say("look-1", "Привет! Как тебе новый фон?")
const ANSWER = say("look-2", "Отлично, и текст читается легко")
/**
 * Kept outside the component, so each render passes the same object.
 */
const NO_ACTIONS = {}

/** Two messages that show how a chat looks with the settings of the moment. */
export function ChatPreview() {
  return (
    <div className={css.preview} aria-hidden="true" inert>
      <MessageRow msg={QUESTION} mine={false} actions={NO_ACTIONS} myId={0} chatKey={null} />
      <MessageRow msg={ANSWER} mine delivered actions={NO_ACTIONS} myId={0} chatKey={null} />
    </div>
  )
}
