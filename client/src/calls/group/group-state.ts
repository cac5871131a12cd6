import type { CallKind } from "@contract/calls.ts"
import type { GroupRoom } from "@contract/group-calls.ts"
import type { User } from "@contract/user.ts"
import type { CaptureState } from "../media/capture.ts"
import type { AudioRoute } from "../media/native-audio.ts"

/** Tells the server in which size somebody's picture is looked at: without that it comes too large, or not at all. */
export interface SfuPicture {
  attach(element: HTMLVideoElement): void
  detach(element: HTMLVideoElement): void
}

export interface GroupCallState extends CaptureState, AudioRoute {
  status: "connecting" | "ringing-in" | "active"
  /** Below zero: no chat stands behind the call. */
  chat_id: number
  chat_name: string | null
  adhoc: boolean
  voice?: boolean
  call_type: CallKind
  /** When it was entered, ms. */
  since?: number
  sfu?: boolean
  pip?: boolean
  /** Who rings. */
  from_user?: User
  call_id?: number | null
}

/** Somebody else in the call. */
export interface GroupPeer {
  user: User
  stream: MediaStream | null
  reconnecting: boolean
  /** Their picture is a screen. */
  screen: boolean
  /** In a large call: the server sends it as large as it is looked at. */
  picture?: SfuPicture | null
}

export interface GroupCallEngineView {
  call: GroupCallState | null
  peers: Record<number, GroupPeer>
  rooms: Record<number, GroupRoom | undefined>
  localStream: MediaStream | null
}

export const nameOf = (user: User | undefined, nobody = "…") => user?.display_name || nobody
