import type { MeReply } from "@contract/auth.ts"
import type { User, UsersReply } from "@contract/user.ts"
import { createStore } from "zustand/vanilla"
import { latest, sleep, withTimeout } from "../base/async.ts"
import { writeKey } from "../base/storage.ts"
import { raise } from "../base/window-events.ts"
import type { AppContextValue, AppSettings, AppStore } from "../chats/app-store.ts"
import { createChatActions } from "../chats/chat-actions.ts"
import { createChatCache, readFirstChats } from "../chats/chat-cache.ts"
import { findBotChat } from "../chats/chat-list.ts"
import { createChatSync } from "../chats/chat-sync.ts"
import { createGroupUpkeep } from "../chats/group-upkeep.ts"
import { runLiveSharer } from "../chats/live-location.ts"
import { driveOutbox } from "../chats/outbox-driver.ts"
import { createTypingMarks } from "../chats/typing-marks.ts"
import { api } from "../net/api.ts"
import { DEFAULT_ICE_SERVERS, isIceServerList, readIceCache, writeIceCache } from "../net/ice-cache.ts"
import {
  clearSession,
  endSession,
  getAccessToken,
  getCachedUser,
  getRefreshToken,
  saveSession,
  saveSiteOrigin,
} from "../net/session.ts"
import { installQuickReply } from "../notifications/quick-reply.ts"
import { fetchChatKey } from "../vault/chat-keys.ts"
import { forgetKeys } from "../vault/key-store.ts"
import { onNoTrace } from "../vault/lock-config.ts"
import { applyAppearance, loadSettings } from "./appearance.ts"
import { reportPresence } from "./presence.ts"
import { createSessionEvents, takeOwnProfile } from "./session-events.ts"
import { createRealtimeSocket } from "./socket.ts"
import { retryWait, runStartUp } from "./start-up.ts"
import { pollTeamAlerts } from "./team-alerts.ts"

const CACHE_PAUSE_MS = 800
const LOGOUT_MS = 4000
const LOOKS = ["theme", "textSize", "wallpaper"] as const satisfies (keyof AppSettings)[]
/** Until the server has told who is signed in, when this device has forgotten it. */
const NOBODY: User = { id: 0, username: "", display_name: "" }

interface SessionStore extends AppStore {
  start(): void
  /** Ends every timer, listener and connection. The store can be started again. */
  stop(): void
}

const change = <T>(old: T, next: T | ((old: T) => T)) =>
  typeof next === "function" ? (next as (old: T) => T)(old) : next

/** Runs `begin` while `select` gives a value, anew for every other value. */
function runWhile(store: AppStore, select: (app: AppContextValue) => unknown, begin: () => (() => void)[]) {
  let held: unknown
  let stops: (() => void)[] = []
  const end = () => {
    for (const stop of stops.splice(0)) stop()
  }
  const look = () => {
    const value = select(store.getState())
    if (value === held) return
    held = value
    end()
    if (value) stops = begin()
  }
  look()
  const off = store.subscribe(look)
  return () => {
    off()
    end()
  }
}

/** Calls back when the chat list has changed; with a pause, only once it has been quiet for so long. */
function onChats(store: AppStore, react: (app: AppContextValue) => void, pause?: number): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const off = store.subscribe((app, old) => {
    if (app.chats === old.chats) return
    if (pause === undefined) return react(app)
    clearTimeout(timer)
    timer = setTimeout(() => react(store.getState()), pause)
  })
  return () => {
    clearTimeout(timer)
    off()
  }
}

export function createSessionStore({ onLoggedOut }: { onLoggedOut: (reason?: string) => void }): SessionStore {
  const cachedUser = getCachedUser() ?? NOBODY
  const cachedChats = readFirstChats(cachedUser.id)
  const beginSearch = latest()
  let startUp: ReturnType<typeof runStartUp> | undefined
  let alerts: ReturnType<typeof pollTeamAlerts> | undefined
  let stops: (() => void)[] = []
  let connection: AbortController | undefined
  let leaving: Promise<void> | undefined
  let ended = false

  const getState = () => store.getState()
  const sync = createChatSync(
    () => getState().chats,
    (next) => getState().setChats(next),
  )

  function end(reason?: string) {
    if (ended) return
    ended = true
    // While the socket still stands: a running call is hung up.
    raise("vm:session-over")
    stop()
    if (leaving) clearSession()
    else if (!endSession()) return
    forgetKeys()
    // The server also tells this device about the end that it asked for itself.
    onLoggedOut(leaving ? undefined : reason)
  }

  async function signOut() {
    raise("vm:session-over")
    // Whoever registers here next was not invited by those whose links this person has opened.
    writeKey("vm_ref", null)
    const body = { refresh_token: getRefreshToken() }
    await withTimeout(api("/api/auth/logout", { method: "POST", auth: false, body }), LOGOUT_MS).catch(() => {})
    end()
  }

  /** What was sent before a connection stood is known only to a list asked for after it. */
  async function catchUp(signal: AbortSignal) {
    for (let attempt = 0; ; attempt++) {
      try {
        await sync.load()
        return takeOwnProfile(store, getState().chats)
      } catch {
        await sleep(retryWait(attempt), signal)
      }
    }
  }

  const socket = createRealtimeSocket({
    onEvent: (event, payload) => (events as Record<string, ((payload: unknown) => void) | undefined>)[event]?.(payload),
    onConnect() {
      store.setState({ connected: true })
      connection = new AbortController()
      if (!startUp?.asksForChats()) catchUp(connection.signal).catch(() => {})
    },
    onDisconnect() {
      if (!getState().connected) return
      store.setState({ connected: false })
      connection?.abort()
      typing.forget()
    },
    onRefused: () => end(),
  })

  const store = createStore<AppContextValue>()((set, get) => ({
    user: cachedUser,
    setUser: (next) => set(({ user }) => ({ user: change(user, next) })),
    chats: cachedChats ?? [],
    setChats: (next) =>
      set((old) => {
        const chats = change(old.chats, next)
        return chats === old.chats ? old : { chats, botChat: findBotChat(chats) }
      }),
    botChat: findBotChat(cachedChats ?? []),
    users: [],
    async loadUsers(query = "") {
      const isLatest = beginSearch()
      const { users } = await api<UsersReply>(`/api/users${query && `?q=${encodeURIComponent(query)}`}`)
      if (isLatest()) set({ users })
      return users
    },
    loadChats: sync.load,
    typingMap: {},
    iceServers: readIceCache() ?? DEFAULT_ICE_SERVERS,
    connected: false,
    settings: loadSettings(),
    setSettings(patch) {
      const old = get().settings
      const settings = { ...old, ...patch }
      set({ settings })
      writeKey("vm_settings", JSON.stringify(settings))
      if (LOOKS.some((look) => settings[look] !== old[look])) applyAppearance(settings)
    },
    ready: cachedChats !== null,
    bootError: "",
    on: socket.on,
    emit: socket.emit,
    request: socket.request,
    ...createChatActions(getState, sync),
    logout() {
      leaving ??= signOut()
      return leaving
    },
    tourDue: false,
    finishTour() {
      set({ tourDue: false })
      api("/api/me/tour-seen", { method: "POST" }).catch(() => {})
    },
    teamAlerts: null,
    reloadAlerts: () => alerts?.reload(),
  }))
  const typing = createTypingMarks(store)
  const events = createSessionEvents(store, sync, typing.take, socket.emit, end)

  function takeMe({ user, site, tour_seen, ice_servers }: MeReply) {
    store.setState({ user, tourDue: tour_seen === false })
    saveSiteOrigin(site ?? "")
    try {
      saveSession({ access_token: getAccessToken() ?? "", user })
    } catch (error) {
      // On a full disk the record of the last time stays, and the chats come all the same.
      console.warn("[session]", error)
    }
    if (!isIceServerList(ice_servers)) return
    store.setState({ iceServers: ice_servers })
    writeIceCache(ice_servers)
  }

  /** Another tab may change the looks; this one's next choice must not undo that. */
  function followLooks() {
    const onStorage = ({ key }: StorageEvent) => {
      if (key !== "vm_settings") return
      const settings = loadSettings()
      store.setState({ settings })
      applyAppearance(settings)
    }
    addEventListener("storage", onStorage)
    return () => removeEventListener("storage", onStorage)
  }

  /** What a person who is signed in needs, whatever the state of the chat list. */
  function serveUser() {
    const getChats = () => getState().chats
    return [driveOutbox(store), installQuickReply(getChats)]
  }

  function serveSession() {
    const { id: userId } = getState().user
    const upkeep = createGroupUpkeep()
    const cache = createChatCache(userId)
    const keepChats = () => void cache.write(() => getState().chats).catch(() => {})
    // The boot guard takes the first ones away when the app doesn't come up: then the rest is not to be trusted either.
    if (cachedChats) void sync.addKept(cache.read())
    const polling = pollTeamAlerts(socket.on, (teamAlerts) => store.setState({ teamAlerts }))
    alerts = polling
    socket.start()
    return [
      onChats(store, ({ chats }) => upkeep.check(chats)),
      upkeep.stop,
      onChats(store, keepChats, CACHE_PAUSE_MS),
      onNoTrace(keepChats),
      polling.stop,
      runLiveSharer({
        userId,
        emit(event, payload) {
          const { connected } = getState()
          if (connected) socket.emit(event, payload)
          return connected
        },
        request: socket.request,
        async getKey(chatId) {
          const chat = getState().chats.find(({ id }) => id === chatId)
          return chat ? fetchChatKey(chat) : null
        },
      }),
      reportPresence(socket.emit),
      socket.stop,
    ]
  }

  function start() {
    if (ended || stops.length > 0) return
    applyAppearance(getState().settings)
    startUp = runStartUp({
      cached: cachedChats !== null,
      takeMe,
      loadLists: () => Promise.all([sync.load(), getState().loadUsers()]),
      onReady: () => store.setState({ ready: true, bootError: "" }),
      onFailed: (bootError) => store.setState({ bootError, ready: true }),
      end,
    })
    stops = [
      startUp.stop,
      followLooks(),
      runWhile(store, ({ user }) => user.id, serveUser),
      runWhile(store, ({ ready, user }) => ready && user.id, serveSession),
    ]
  }

  function stop() {
    for (const end of stops.splice(0)) end()
  }

  return Object.assign(store, { start, stop })
}
