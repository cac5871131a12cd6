import type { User } from "@contract/user.ts"
import type { ReactNode } from "react"
import type { GroupCallEngine } from "../group/group-engine.ts"
import type { GroupCallState, GroupPeer } from "../group/group-state.ts"

export interface GroupOverlayProps {
  gc: GroupCallEngine
  me: User
  /** Over the app lock nothing else can be reached. */
  locked?: boolean
  onJoin: () => void
  onAdd?: () => void
  canModerate?: boolean
}

export interface Tile extends Partial<GroupPeer> {
  user: User
}

/** What every view of the call is drawn from. */
export interface ViewProps extends GroupOverlayProps {
  call: GroupCallState
  tiles: Tile[]
  ringing: User[]
  hands: number[]
  title: string
  clock: ReactNode
  video: boolean
  isActive: boolean
}

export interface FullProps extends ViewProps {
  onMinimise: () => void
}
