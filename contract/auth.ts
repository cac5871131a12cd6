import type { Sealed, ServerTime } from "./common.ts"
import type { User } from "./user.ts"

export interface IceServer {
  urls: string | string[]
  username?: string
  credential?: string
}

/** The signed-in user's own record. */
export interface Me extends User {
  login?: string
}

/** What sign-in, registration, QR sign-in and the refresh answer, as far as the session keeps it. */
export interface SessionReply {
  access_token: string
  refresh_token?: string
  session_id?: string
  user?: Me
}

export interface AuthReply extends SessionReply {
  refresh_token: string
  session_id: string
  user: Me
  enc_identity_priv: Sealed
  /** Given when the sign-in asked to trust this device. */
  trust_token?: string
  /** Given once, at registration. */
  recovery_code?: string
}

/** GET "/api/me" */
export interface MeReply {
  user: Me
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
  ip?: string
  created_at: ServerTime
  last_seen_at: ServerTime
  current?: boolean
}
