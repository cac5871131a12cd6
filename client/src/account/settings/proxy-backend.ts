import { desktopBridge, type ProxyConfig } from "@/core/base/platform.ts"
import { plugin, tell } from "@/core/native/plugin.ts"
import { getBase } from "@/core/net/mirrors.ts"

export interface ProxyTest {
  ok: boolean
  /** Milliseconds until the service answered. */
  ms?: number
  error?: string
}

interface ProxyBackend {
  get(): Promise<ProxyConfig | null>
  test(proxy: ProxyConfig): Promise<ProxyTest>
  save(proxy: ProxyConfig): Promise<{ ok: boolean; proxy?: ProxyConfig | null; error?: string }>
  off(): Promise<unknown>
}

interface ProxyPlugin {
  get(): Promise<Partial<ProxyConfig> | undefined>
  /** For the moment only, until `clear` or `save`. */
  apply(proxy: ProxyConfig): Promise<unknown>
  save(proxy: ProxyConfig): Promise<unknown>
  /** Brings back what was in force before `apply`; with `forget` no proxy at all. */
  clear(options?: { forget: true }): Promise<unknown>
}

const PROBE_MS = 10_000

function desktopProxy(): ProxyBackend | null {
  const bridge = desktopBridge
  if (!bridge?.setProxy) return null
  return {
    get: async () => (await bridge.getProxy?.()) ?? null,
    test: async (proxy) => (await bridge.testProxy?.(proxy)) ?? { ok: false },
    save: (proxy) => bridge.setProxy!(proxy),
    off: () => bridge.setProxy!(null),
  }
}

function phoneProxy(): ProxyBackend | null {
  const shell = plugin<ProxyPlugin>("Proxy", "android")
  if (!shell) return null
  return {
    async get() {
      const { type, host, port } = (await shell.get()) ?? {}
      return host ? ({ type, host, port } as ProxyConfig) : null
    },
    async test(proxy) {
      try {
        await shell.apply(proxy)
      } catch (error) {
        return { ok: false, error: (error as Error).message }
      }
      const started = performance.now()
      try {
        // Past the request function, which would go on to another mirror.
        const signal = AbortSignal.timeout(PROBE_MS)
        const { ok } = await fetch(`${getBase()}/api/health`, { cache: "no-store", signal })
        return ok ? { ok, ms: Math.round(performance.now() - started) } : { ok }
      } catch {
        return { ok: false }
      } finally {
        await tell(() => shell.clear())
      }
    },
    async save(proxy) {
      await shell.save(proxy)
      return { ok: true, proxy: { ...proxy } }
    },
    off: () => shell.clear({ forget: true }),
  }
}

/** Null where the host can't route the traffic: in a browser and on an iPhone. */
export const proxyBackend = desktopProxy() ?? phoneProxy()
export const hasProxyBackend = proxyBackend !== null
