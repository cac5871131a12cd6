import type { Chat } from "@contract/chat.ts"
import type { GroupRoom } from "@contract/group-calls.ts"
import { createStore, type StoreApi } from "zustand/vanilla"
import { isNative } from "@/core/base/platform.ts"
import type { WindowEvents } from "@/core/base/window-events.ts"
import type { SocketActions } from "@/core/chats/app-store.ts"

/** "voice" joins a group's voice room without ringing anybody. */
export type StartCall = (chat: Chat, type: "audio" | "video" | "voice") => void

/** What an open chat knows of the group calls. */
export interface GroupCallView {
  /** By chat id. */
  rooms: Record<number, GroupRoom | undefined>
  /** The one that this person is in, or is called to. */
  call: { chat_id: number; status: string } | null
}

/** What the shell knows of the calls; written by whoever runs the call engines. */
export interface CallOverview {
  /** Any call, also one that rings in a group without a sound. */
  busy: boolean
  /** A call to be shown above the app lock: one to one, an ad hoc group, or a group call past its ringing-in. */
  overLock: boolean
  group?: GroupCallView
  /** Missing until the engines are loaded. */
  actions?: CallActions
  /** The engines are needed now; without that they come once the start is over. */
  wanted: boolean
}

interface CallActions {
  start: StartCall
  joinLink(link: WindowEvents["vm:open-call"]): void
}

export interface CallHandle extends StoreApi<CallOverview> {
  /** Now, or as soon as the engines are there. */
  withActions(run: (actions: CallActions) => void): void
  startCall: StartCall
  /** What came before the engines listened, in order; from then on they hear it themselves. */
  takeEarly(): [event: string, payload: unknown][]
}

const EARLY_EVENTS = [
  "call:incoming",
  "call:ice",
  "call:hangup",
  "call:taken",
  "gcall:ring",
  "gcall:state",
  "gcall:ended",
]
const MOST_EARLY = 200

/** A call that began by itself long after the press would surprise both sides. */
const PATIENCE_MS = 15_000

/** `tell`: of a press that came to nothing. */
export function createCallHandle(on: SocketActions["on"], tell: (text: string) => void): CallHandle {
  // A phone's shell may have been woken by a call.
  const store = createStore<CallOverview>(() => ({ busy: false, overLock: false, wanted: isNative }))
  const want = () => store.setState({ wanted: true })
  const early: [string, unknown][] = []
  // The call that woke the app comes before the code that answers it.
  const stops = EARLY_EVENTS.map((event) =>
    on(event, (payload: never) => {
      if (early.length < MOST_EARLY) early.push([event, payload])
      want()
    }),
  )
  let forget = () => {}
  const withActions = (run: (actions: CallActions) => void) => {
    const { actions } = store.getState()
    if (actions) return run(actions)
    // Who presses again means the same call, or another one in its place.
    forget()
    const stop = store.subscribe(({ actions }) => {
      if (!actions) return
      forget()
      run(actions)
    })
    const timer = setTimeout(() => {
      forget()
      tell("Звонки не загрузились. Проверьте интернет и попробуйте ещё раз")
    }, PATIENCE_MS)
    forget = () => {
      stop()
      clearTimeout(timer)
    }
    want()
  }
  return Object.assign(store, {
    withActions,
    startCall: (...call: Parameters<StartCall>) => withActions(({ start }) => start(...call)),
    takeEarly() {
      for (const stop of stops.splice(0)) stop()
      return early.splice(0)
    },
  })
}
