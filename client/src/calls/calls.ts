import type { CallKind } from "@contract/calls.ts"
import type { User } from "@contract/user.ts"
import { silence } from "@/core/base/one-sound.ts"
import { listen, raise } from "@/core/base/window-events.ts"
import type { AppStore } from "@/core/chats/app-store.ts"
import { tellFailure } from "@/core/hooks/use-action.ts"
import { askConfirm } from "@/core/ui/kit.ts"
import { peerName } from "@/core/ui/person.ts"
import type { ShowToast } from "@/core/ui/toasts.tsx"
import { createGroupEngine, type StartOptions } from "./group/group-engine.ts"
import { createCallEngine } from "./one/call-engine.ts"
import type { CallMoved } from "./one/call-state.ts"
import type { CallHandle } from "./shared/call-handle.ts"

export type Calls = ReturnType<typeof createCalls>

const running = new WeakMap<CallHandle, Calls>()

/** The calls of this session. Outside the components: a screen that fails must not leave a call without its end. */
export function callsOf(handle: CallHandle, app: AppStore, toast: ShowToast): Calls {
  const calls = running.get(handle) ?? createCalls(handle, app, toast)
  running.set(handle, calls)
  return calls
}

/** Any page can lead to a link, under any words: nobody is heard or seen by that alone. Waits behind the app lock. */
const askToEnter = (type: CallKind) =>
  askConfirm({
    title: "Войти в звонок?",
    text: `Участники будут вас слышать${type === "video" ? " и видеть" : ""}.`,
    confirmLabel: "Войти",
    isUnasked: true,
  })

/** Calls of two and of many: one at a time, whoever begins it. */
function createCalls(handle: CallHandle, app: AppStore, toast: ShowToast) {
  const direct = createCallEngine(app, (to) => void goOn(to))
  const group = createGroupEngine(app, toast)
  const refuse = (text: string) => toast(text, "error")

  async function told(job: Promise<unknown>): Promise<boolean> {
    try {
      await job
      return true
    } catch (failure) {
      tellFailure(toast, failure)
      return false
    }
  }
  const enterGroup = (chat: { id: number; name?: string | null }, type: CallKind, options?: StartOptions) =>
    told(group.start(chat, type, options))
  /** A call between two goes on as one of several. */
  async function goOn({ chat_id, call_type, ...options }: CallMoved) {
    // Both may have added somebody at the same moment: each hears of it twice.
    if (group.getState().call?.chat_id !== chat_id) await enterGroup({ id: chat_id, name: null }, call_type, options)
  }
  const inGroup = () => {
    const { call } = group.getState()
    return call !== null && call.status !== "ringing-in"
  }

  // Each engine hears of the other's call.
  direct.subscribe(({ call }, old) => {
    if (Boolean(call) !== Boolean(old.call)) group.setBusyElsewhere(call !== null)
    // Whoever has taken a call must neither hear another one ring into it nor be heard in two.
    if (call?.status !== "connecting") return
    if (inGroup()) group.leave()
    else if (group.getState().call?.adhoc) group.decline("busy")
  })
  group.subscribe(({ call }, old) => {
    if (call?.status !== old.call?.status) direct.setBusyElsewhere(inGroup())
  })

  /** What records would send on what is said in the call. */
  const onTalk = () => {
    silence()
    raise("vm:talk-begins")
  }
  // The browser's other tabs listen to the same microphone.
  const tabs = globalThis.BroadcastChannel && new BroadcastChannel("vm-calls")
  tabs?.addEventListener("message", onTalk)
  listen("vm:session-over", () => tabs?.close())

  let before = ""
  /** Over what plays here nobody hears the phone. */
  const makeRoom = () => {
    const [directly, inRoom] = [direct.getState().call, group.getState().call]
    const rings = directly !== null || inRoom?.adhoc
    const now = inGroup() || (directly && directly.status !== "ringing-in") ? "talks" : rings ? "rings" : ""
    if (now === before) return
    before = now
    if (now === "rings") silence()
    if (now !== "talks") return
    onTalk()
    tabs?.postMessage(null)
  }

  const tellShell = () => {
    makeRoom()
    const { rooms, call } = group.getState()
    const isDirect = direct.getState().call !== null
    const overLock = isDirect || (call !== null && (call.adhoc || call.status !== "ringing-in"))
    handle.setState({ busy: isDirect || call !== null, overLock, group: { rooms, call } })
  }
  direct.subscribe(({ call }, old) => void (call !== old.call && tellShell()))
  group.subscribe(({ call, rooms }, old) => void ((call !== old.call || rooms !== old.rooms) && tellShell()))

  for (const [event, payload] of handle.takeEarly()) {
    direct.take(event, payload)
    group.take(event, payload)
  }
  tellShell()
  handle.setState({
    actions: {
      start(chat, type) {
        if (chat.type === "group") {
          if (direct.getState().call) refuse("Сначала завершите текущий звонок")
          else if (type === "voice") void enterGroup(chat, "audio", { voice: true })
          else void enterGroup(chat, type)
        } else if (inGroup()) refuse("Сначала выйдите из группового звонка")
        else void told(direct.startCall(chat, type === "video" ? "video" : "audio"))
      },
      joinLink(link) {
        if (direct.getState().call) refuse("Сначала завершите текущий звонок")
        else if (inGroup()) refuse("Вы уже в звонке")
        else if (typeof link === "object") void told(group.joinLink(link.token))
        else void told(group.joinLink(link, askToEnter))
      },
    },
  })

  return {
    direct,
    group,
    /** The group call that rings here. */
    async join() {
      const { call } = group.getState()
      if (!call) return
      const { chat_id: id, adhoc, call_type } = call
      const chat = adhoc ? { id, name: null } : app.getState().chats.find((chat) => chat.id === id)
      if (!chat || !(await enterGroup(chat, call_type))) group.decline()
    },
    async add(user: User) {
      await (direct.getState().call ? direct.addPerson(user) : group.invite(user))
      toast(`Вызываем ${peerName(user)}…`)
    },
  }
}
