/** POST "/api/push/token" */
export interface PushTokenRequest {
  /** Of a browser: its push subscription as JSON text. */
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
