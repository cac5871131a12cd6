import type { Message } from "@contract/message.ts"
import type { StickerPack } from "@contract/stickers.ts"

export interface NetChange {
  type?: string
  vpn?: boolean
  /** Call signalling found the link dead. */
  dead?: boolean
}

/** A sticker pack: at hand, by the number of one of its stickers, or by its link. */
export type PackTarget = { pack: StickerPack } | { sticker: number } | { slug: string }

/** The named window events by which screens reach each other, with their details. */
export interface WindowEvents {
  "app:back": undefined
  "app:state": { isActive: boolean }
  "vm:locked": undefined
  "vm:unlocked": undefined
  "vm:base-changed": string
  "vm:net-changed": NetChange
  "vm:net-kick": NetChange
  /** Whether an answer is late by so much that the person should know. */
  "vm:net-slow": boolean
  "vm:socket-connect": undefined
  /** `edits`: it was the new text of that message. */
  "vm:outbox-sent": { chat_id: number; client_id: string; edits?: number; message: Message }
  /** Bytes of its file have gone out, perhaps after tries that failed. */
  "vm:outbox-moves": { chat_id: number; client_id: string }
  "vm:outbox-refused": { chat_id: number; client_id: string; edits?: number; error: string; code?: string }
  /** The message was taken out of its chat already, and has to come back. */
  "vm:not-deleted": Message
  /** Files of a backup are on this device again. */
  "vm:media-restored": undefined
  /** The person goes to another screen, or is led there: forms that it takes the place of keep what was typed. */
  "vm:elsewhere": undefined
  "vm:open-chat": number
  "vm:open-case": number
  "vm:open-wallet": { p2p?: string; deal?: number | null } | undefined
  "vm:open-join": string
  "vm:open-deal": { seller: string; amount: string; title: string }
  "vm:open-shop": string
  /** `outside`: an address led to it that any other page or app can have opened. */
  "vm:open-handle": string | { handle: string; outside: true }
  "vm:open-qr": { code: string; pub: string }
  "vm:open-product": string | { key: string; deal: number }
  /** A link's token. Whoever has pressed "Войти" already isn't asked again. */
  "vm:open-call": string | { token: string; agreed: true }
  "vm:open-legal": string | undefined
  "vm:open-rules": string | undefined
  "vm:open-manage": { target?: string; focus?: string } | undefined
  "vm:open-hidden": { focus?: string } | undefined
  /** Closes the pack when there is no detail. */
  "vm:sticker-pack": PackTarget | undefined
  "vm:sticker-packs": undefined
  "vm:p2p-listing": undefined
  "vm:p2p-seen": { id: number }
  /** Sums are shown in roubles, or no longer. */
  "vm:show-rub": boolean
  "vm:need-vlm": { need?: number; amount?: number; reason?: string }
  "vm:focus-composer": undefined
  "vm:notify-text": boolean
  "vm:quiet-hours": { from?: string | null; to?: string | null }
  "vm:notify-launch": undefined
  "vm:notify-setup": undefined
  "vm:recovery-code": undefined
  "vm:incoming-call": number
  /** The person has taken or begun a call: whatever else listens to them stops. */
  "vm:talk-begins": undefined
  "vm:call-ended": undefined
  "vm:accept-call": string
  "vm:decline-call": string
  "vm:callkit-hangup": string
  "vm:call-end-push": Record<string, unknown>
  "vm:call-user": { user: unknown; type: string }
  /** The person signs out, or was signed out: nothing of theirs may go on. */
  "vm:session-over": undefined
}

type Detail<K extends keyof WindowEvents> = undefined extends WindowEvents[K]
  ? [detail?: WindowEvents[K]]
  : [detail: WindowEvents[K]]

/** False when a listener cancelled the event. */
export function raise<K extends keyof WindowEvents>(name: K, ...[detail]: Detail<K>): boolean {
  return window.dispatchEvent(new CustomEvent(name, { detail, cancelable: true }))
}

export function listen<K extends keyof WindowEvents>(
  name: K,
  handler: (detail: WindowEvents[K], event: CustomEvent) => void,
): () => void {
  const onEvent = (event: Event) => handler((event as CustomEvent).detail, event as CustomEvent)
  window.addEventListener(name, onEvent)
  return () => window.removeEventListener(name, onEvent)
}
