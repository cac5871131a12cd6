interface DesktopShellOptions {
  /** Methods that this shell is too old for. */
  without?: string[]
  /** What a method's promise answers. */
  answers?: Record<string, unknown>
}

interface DesktopShell {
  /** Every call of the page, in order. */
  calls: [method: string, ...args: unknown[]][]
  /** The arguments of each call of the method. */
  callsOf(method: string): unknown[][]
  answer(method: string, value: unknown): void
  /** Tells the page a new state of the shell's own update. */
  update(state: unknown): void
}

declare global {
  interface Window {
    desktopShell: DesktopShell
  }
}

/**
 * Gives the page the desktop shell's bridge. Must run before the client's modules load: in a browser test before
 * `await import("@/core/…")`, in a journey as `page.addInitScript(installDesktopShell, {})`. That script travels as
 * text, so nothing outside this function is there for it.
 */
export function installDesktopShell({ without = [], answers: given = {} }: DesktopShellOptions = {}): DesktopShell {
  const answers: Record<string, unknown> = {
    updateState: { state: "idle" },
    info: { autostart: false },
    setAutostart: (on: boolean) => on,
    getProxy: null,
    testProxy: { ok: true, ms: 40 },
    setProxy: (proxy: unknown) => ({ ok: true, proxy }),
    ...given,
  }
  const listeners: ((state: unknown) => void)[] = []
  const shell: DesktopShell = {
    calls: [],
    callsOf: (method) => shell.calls.filter(([name]) => name === method).map(([, ...args]) => args),
    answer(method, value) {
      answers[method] = value
    },
    update(state) {
      for (const listener of listeners) listener(state)
    },
  }

  const bridge: Record<string, unknown> = {
    onUpdate: (listener: (state: unknown) => void) => listeners.push(listener),
  }
  for (const method of "setTheme setBadge show attention refocus frameGuard checkUpdate installUpdate".split(" "))
    bridge[method] = (...args: unknown[]) => void shell.calls.push([method, ...args])
  for (const method of "updateState info setAutostart getProxy testProxy setProxy".split(" "))
    bridge[method] = async (...args: unknown[]) => {
      shell.calls.push([method, ...args])
      const answer = answers[method]
      const value = typeof answer === "function" ? await answer(...args) : answer
      if (value instanceof Error) throw value
      return value
    }
  for (const method of without) delete bridge[method]
  Object.assign(window, { desktopShell: shell, vellomirkDesktop: bridge })
  return shell
}
