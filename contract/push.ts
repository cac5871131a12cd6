/** POST "/api/push/token" */
export interface PushTokenRequest {
  /** For a browser: its push subscription as JSON text. */
  token: string
  platform: "web" | "android" | "ios" | "voip"
  /** The disguise that the phone app was built with. */
  skin?: string
  /** "nmsg": the phone app builds message notifications itself. */
  caps?: string[]
}

export interface PushTokenReply {
  /** With it the phone app acts for the person from a notification. Only for tokens with the capability "nmsg". */
  action_key?: string
}

/** GET "/api/push/vapid" */
export interface VapidReply {
  /** Public key of the application server, base64url without padding. */
  key?: string
}

type Id = number | string

/** Where a tap on a notification leads. A phone's push carries every value as text. */
export interface PushData {
  /** None: a message or a notice. */
  type?: "call" | "call_end" | "reminder"
  chat_id?: Id
  /** With "call" and "call_end". */
  call_id?: Id
  /** With "reminder". */
  msg_id?: Id
  order_id?: Id
  /** The order's dispute case. */
  p2p_case?: boolean | string
  /** Sent without sound. */
  silent?: boolean
  /** Address of the site, under "/p/", that opens inside the app. */
  open?: string
}

/** Body of a web push. */
export interface PushPayload {
  title?: string
  body?: string
  data?: PushData
}

/** What the push worker tells a window of the app after a tap on a notification. */
export type SwOpenMessage =
  | { type: "vm:open-link"; url: string }
  | { type: "vm:open-case" | "vm:open-p2p"; order_id: Id }
  | { type: "vm:open-chat"; chat_id: Id | null }
