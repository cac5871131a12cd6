interface ShellCall {
  plugin: string
  method: string
  options?: Record<string, unknown>
}

interface PhoneShellOptions {
  platform: "android" | "ios"
  /** The plugins that this shell has; all of its platform when not given. */
  plugins?: string[]
  /** By "Plugin.method". */
  answers?: Record<string, unknown>
}

interface PhoneShell {
  /** Every call of the page, in order, but for the listeners it adds. */
  calls: ShellCall[]
  /** The options of each call of "Plugin.method". */
  callsOf(name: string): (Record<string, unknown> | undefined)[]
  /** What "Plugin.method" answers from now on. An Error fails the call, a function makes the answer. */
  answer(name: string, value: unknown): void
  /** Raises a plugin's event in the page. */
  raise(plugin: string, event: string, payload?: unknown): void
  listeners(plugin: string, event: string): number
}

declare global {
  interface Window {
    phoneShell: PhoneShell
  }
}

/**
 * Makes the page believe that it runs in the phone shell. Must run before the client's modules load: in a browser test
 * before `await import("@/core/…")`, in a journey as `page.addInitScript(installPhoneShell, { platform: "android" })`.
 * That script travels as text, so nothing outside this function is there for it.
 */
export function installPhoneShell({ platform, plugins, answers: given = {} }: PhoneShellOptions): PhoneShell {
  const both = {
    App: "minimizeApp exitApp getInfo getLaunchUrl",
    BiometricUnlock: "status authenticate",
    HumanCheck: "start finish cancel",
    IncomingCall: "ring stop endSession peek endRing setupStatus openSetup setProfile",
    Keyboard: "",
    PushNotifications:
      "checkPermissions requestPermissions register createChannel getDeliveredNotifications " +
      "removeDeliveredNotifications removeAllDeliveredNotifications",
    SplashScreen: "hide",
    StatusBar: "setStyle setBackgroundColor",
  }
  const own = {
    android: {
      AppUpdate: "info downloadAndInstall openInstallSettings",
      CallSession: "start stop setSpeaker enterPip",
      EarPlayer: "watch play stop",
      GameOrientation: "lock",
      LaunchLink: "take",
      MediaSave: "begin append finish",
      NotifyBridge: "setup soundOf pickSound takeLaunch replyDone",
      Proxy: "get apply save clear",
      ScreenSecure: "set",
      SystemShare: "share",
    },
    ios: {
      CallKit: "enable state takePending endCall",
      IosCallAudio: "getRoute vibrate setProximity",
    },
  }
  const methods: Record<string, string> = { ...both, ...own[platform] }
  const answers: Record<string, unknown> = {
    "PushNotifications.checkPermissions": { receive: "granted" },
    "PushNotifications.getDeliveredNotifications": { notifications: [] },
    ...given,
  }
  const handlers = new Map<string, { on: string; handler: (payload: unknown) => void }>()
  let lastId = 0

  const shell: PhoneShell = {
    calls: [],
    callsOf: (name) =>
      shell.calls.filter(({ plugin, method }) => `${plugin}.${method}` === name).map(({ options }) => options),
    answer(name, value) {
      answers[name] = value
    },
    raise(plugin, event, payload) {
      for (const { on, handler } of [...handlers.values()]) if (on === `${plugin}.${event}`) handler(payload)
    },
    listeners: (plugin, event) => [...handlers.values()].filter(({ on }) => on === `${plugin}.${event}`).length,
  }

  Object.assign(window, {
    phoneShell: shell,
    CapacitorCustomPlatform: { name: platform },
    Capacitor: {
      PluginHeaders: (plugins ?? Object.keys(methods)).map((name) => ({
        name,
        methods: [
          { name: "addListener" },
          { name: "removeListener" },
          ...(methods[name] ?? "")
            .split(" ")
            .filter(Boolean)
            .map((method) => ({ name: method, rtype: "promise" })),
        ],
      })),
      async nativePromise(plugin: string, method: string, options?: Record<string, unknown>) {
        shell.calls.push({ plugin, method, options })
        const answer = answers[`${plugin}.${method}`]
        const value = typeof answer === "function" ? await answer(options) : answer
        if (value instanceof Error) throw value
        return value
      },
      nativeCallback(
        plugin: string,
        method: string,
        options: { eventName: string; callbackId?: string },
        handler: (payload: unknown) => void,
      ) {
        if (method === "removeListener") {
          handlers.delete(options.callbackId ?? "")
          return
        }
        const id = String(++lastId)
        handlers.set(id, { on: `${plugin}.${options.eventName}`, handler })
        return id
      },
    },
  })
  if (platform === "ios") {
    const agent = `${navigator.userAgent} (iPhone)`
    Object.defineProperty(navigator, "userAgent", { configurable: true, get: () => agent })
  }
  return shell
}
