import type { Sealed, ServerTime } from "./common.ts"
import type { User } from "./user.ts"

export interface IceServer {
  urls: string | string[]
  username?: string
  credential?: string
}

/** What sign-in, registration, QR sign-in and the refresh answer, as far as the session keeps it. */
export interface SessionReply {
  access_token: string
  refresh_token?: string
  session_id?: string
  user?: User
}

export interface AuthReply extends SessionReply {
  refresh_token: string
  session_id: string
  user: User
  enc_identity_priv: Sealed
  /** Given when the sign-in asked to trust this device. */
  trust_token?: string
  /** Given once, at registration. */
  recovery_code?: string
  /** What became of the e-mail given at registration. */
  email_status?: "sent" | "saved"
}

/** POST "/api/auth/login" */
export interface LoginRequest {
  login: string
  auth_key: string
  device: string
  install?: string
  trust_tokens: string[]
  trust_device: boolean
  recovery_code?: string
  captcha?: string
}

/** The password was right, but the sign-in waits until somebody allows it. */
export interface PendingLogin {
  pending: true
  login_id: string
  secret: string
  /** Seconds; none means 600. */
  expires_in?: number
  /** "owners": no device of the account is signed in, its owner decides. */
  approver: "devices" | "owners"
  /** An approval can make this device trusted. */
  trust: boolean
}

/** POST "/api/auth/login/pending/<login_id>/poll" */
export type PendingLoginReply = { status: "waiting" | "denied" | "expired" } | ({ status: "approved" } & AuthReply)

/** POST "/api/auth/register" */
export interface RegisterRequest {
  login: string
  username: string
  display_name: string
  salt: string
  auth_key: string
  identity_pub: string
  enc_identity_priv: Sealed
  ref?: string
  device: string
  install?: string
  email?: string
  /** The proof of the phone shell's human check. */
  human?: { challenge: string; [field: string]: unknown }
  captcha?: string
}

/** POST "/api/auth/human": positions are fractions of the field's width. */
export interface HumanChallenge {
  start: { x: number; y: number }
  target: { x: number; y: number }
  challenge: string
}

/** A sign-in that waits for this device's decision. */
export interface LoginApprovalRequest {
  id: string
  /** The account being entered. */
  user_id: number
  username: string
  device: string
  ip: string
  at: ServerTime
  expires_at: ServerTime
  /** Allowing it makes the device trusted. */
  trust: boolean
}

/** GET "/api/auth/pending" */
export interface LoginApprovalsReply {
  requests: LoginApprovalRequest[]
}

/** GET "/api/auth/recovery-code" */
export interface RecoveryCodeStatus {
  has_code: boolean
  created_at?: ServerTime | null
}

/** POST "/api/auth/recovery-code" */
export interface RecoveryCodeReply {
  recovery_code: string
  created_at: ServerTime
}

/** GET and POST "/api/me/login-approval" */
export interface LoginApprovalState {
  on: boolean
  has_code: boolean
  /** A team account: the choice is not its own. */
  team: boolean
}

/** POST "/api/qr/start" */
export interface QrStartReply {
  code: string
  secret: string
  /** Seconds. */
  expires_in: number
}

/** POST "/api/qr/<code>/poll" */
export type QrPollReply =
  | { status: "waiting"; seen: boolean }
  | { status: "denied" }
  | ({
      status: "approved"
      /** The phone's identity key, sealed for the computer's one-time key. */
      sealed: Sealed
    } & AuthReply)

/** GET "/api/qr/<code>" */
export interface QrRequestReply {
  /** One-time key of the computer, base64url. */
  pub: string
  device: string
  created_at: ServerTime
}

/** GET "/api/me/username" */
export interface UsernameInfo {
  next_change_at: ServerTime | null
  /** Days between two changes. */
  every_days: number
}

/** GET "/api/vlm/ton" */
export interface ExternalWalletReply {
  wallet?: {
    /** `{words}`, sealed with the password like the identity key. */
    enc_mnemonic?: Sealed
  } | null
}

/** POST "/api/me/password" */
export interface PasswordChangeRequest {
  auth_key: string
  new_salt: string
  new_auth_key: string
  enc_identity_priv: Sealed
  enc_mnemonic?: Sealed
  logout_others: boolean
}

export interface PasswordChangeReply {
  others_signed_out: boolean
}

/** GET "/api/me" */
export interface MeReply {
  user: User
  enc_identity_priv: Sealed
  login_same_as_handle: boolean
  tour_seen: boolean
  keep_media?: boolean
  ice_servers?: IceServer[]
  /** The public origin of the site. */
  site?: string
}

/** GET "/api/auth/salt", "/api/me/salt" */
export interface SaltReply {
  salt: string
}

/** GET "/api/config" */
export interface ConfigReply {
  limits: {
    /** Megabytes of 1,048,576 bytes. */
    max_file_mb: number
    max_file_mb_premium?: number
  }
  [key: string]: unknown
}

export interface SessionInfo {
  id: string
  device: string
  platform: "android" | "ios" | "web"
  ip?: string
  created_at: ServerTime
  last_seen_at: ServerTime
  /** The session of the device that asks. */
  current?: boolean
}

/** GET "/api/sessions", and the list after a session was ended. */
export interface SessionsReply {
  sessions: SessionInfo[]
}

/** What the service tells about the account's sessions. */
export interface SessionEvents {
  "session:terminated": { reason?: string }
  "session:new": { session_id: string; device: string; at: ServerTime }
  "login:pending": LoginApprovalRequest
  "login:decided": { id: string }
}
