import type { CallInvite, CallKind, CallRefusal, Description } from "@contract/calls.ts"
import type { User } from "@contract/user.ts"
import type { CaptureState } from "../media/capture.ts"
import type { AudioRoute } from "../media/native-audio.ts"

export interface CallState extends CaptureState, AudioRoute {
  status: "connecting" | "ringing-out" | "ringing-in" | "active" | "failed"
  call_type: CallKind
  peer: User
  chat_id: number
  call_id?: number | null
  /** Of a call that rings here. */
  offer?: Description
  relay?: boolean
  /** When it became active, ms; kept over reconnections. */
  since?: number
  reconnecting?: boolean
  /** A poor link for three seconds, and for ten. */
  weak?: boolean
  weakLong?: boolean
  /** The person called has a device online. */
  peerOnline?: boolean
  /** In a voice call: the other's camera is on, mine is, and the other can take a picture. */
  peerVideo?: boolean
  myVideo?: boolean
  canVideo?: boolean
  route?: "relay" | "direct"
  /** The same four on both sides, or somebody stands between. */
  emoji?: string[] | null
  pip?: boolean
  failReason?: string
}

export interface CallDenied extends CallRefusal {
  peer: User
  chat_id: number
  call_type: CallKind
}

/** A call as the phone's own call screen names it. */
export interface SystemCall {
  chat_id?: number
  call_id?: number | null
}

/** A call between two that goes on as a group call, and what was switched on and off in it. */
export interface CallMoved extends Pick<CaptureState, "muted" | "camOff" | "voiceMask"> {
  /** Below zero. */
  chat_id: number
  call_type: CallKind
  speaker?: boolean
  blurred?: boolean
  /** The device's id, in a voice call too when one's face is shown there. */
  camera?: string
  /** What the phone knows it as. The app lock waits for its end. */
  moved: SystemCall
}

export interface CallView {
  call: CallState | null
  localStream: MediaStream | null
  remoteStream: MediaStream | null
  denied: CallDenied | null
  /** A second call that waits during the first. */
  waiting: CallInvite | null
}
