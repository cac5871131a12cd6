import { sleep } from "../base/async.ts"
import { BUILT_IN_BASES, FALLBACK_BASE } from "../base/config.ts"
import { readJson, readKey, writeKey } from "../base/storage.ts"
import { raise } from "../base/window-events.ts"

interface ProbeResult {
  base: string
  ok: boolean
  /** Milliseconds from the start of the probe to this mirror's answer. */
  ms: number
}

interface ProbeRecord {
  /** In the order of the answers. */
  results: ProbeResult[]
  reported: boolean
}

interface Probe {
  /** Null when no mirror answered. */
  winner: string | null
  checks: Map<string, Promise<string>>
}

/** How long announced mirrors are believed: one that was given up may belong to somebody else one day. */
const ANNOUNCED_MS = 30 * 86_400_000

export let apiBases: readonly string[] = BUILT_IN_BASES
// Where the built-in ones are blocked, nobody else could announce the others again.
const announced = readJson<{ hosts?: unknown; until?: number }>("vm_api_hosts")
if (announced?.until && announced.until > Date.now()) applyEndpointHosts(announced.hosts, announced.until)

let lastProbe: Promise<ProbeRecord> | null = null
let lastEndpointRefresh = Number.NEGATIVE_INFINITY
let reprobing: Promise<string> | null = null

/** The address that was stored last. When the device is wiped, requests that still run need it. */
let lastBase: string | null = null
const storedBase = () => {
  lastBase = readKey("vm_api_base") ?? lastBase
  return lastBase !== null && apiBases.includes(lastBase) ? lastBase : null
}
const storeBase = (base: string) => void writeKey("vm_api_base", base)

export const getBase = (): string => storedBase() ?? apiBases[0] ?? ""

/** For links that other devices open; empty like `getBase` when the page's own origin serves. */
export function getShareBase(): string {
  const base = getBase()
  return base === FALLBACK_BASE ? (apiBases[0] ?? "") : base
}

export function mirrorUrl(path: string): string {
  const base = getBase()
  const own = location.origin
  return base !== own && apiBases.includes(own) ? base + path : path
}

/** A server path as an address on the current mirror; null for none. */
export function mediaUrl(path: string | null | undefined): string | null {
  if (!path) return null
  return /^(https?|blob|data):/.test(path) ? path : getBase() + path
}

async function checkHealth(base: string, signal: AbortSignal): Promise<void> {
  const response = await fetch(`${base}/api/health`, { cache: "no-store", signal })
  const { ok } = (await response.json()) as { ok?: boolean }
  if (!response.ok || ok !== true) throw new Error(`${base} is not healthy`)
}

/** Rejects when no check succeeds. */
function pickWinner(checks: Map<string, Promise<string>>): Promise<string> {
  const reserve = checks.get(FALLBACK_BASE)
  const first = Promise.any([...checks].filter(([base]) => base !== FALLBACK_BASE).map(([, check]) => check))
  if (!reserve) return first
  const patience = new Promise<string>((resolve) => {
    reserve.then(
      (base) => setTimeout(resolve, 2500, base),
      () => {},
    )
  })
  return Promise.race([first.catch(() => reserve), patience])
}

async function probe(limit: number): Promise<Probe> {
  const stop = new AbortController()
  const timer = setTimeout(() => stop.abort(), limit)
  const started = performance.now()
  const results: ProbeResult[] = []
  const checks = new Map(
    apiBases.map((base) => {
      const note = (ok: boolean) => results.push({ base, ok, ms: Math.round(performance.now() - started) })
      const check = checkHealth(base, stop.signal).then(
        () => {
          note(true)
          return base
        },
        (error) => {
          if (!stop.signal.aborted) note(false)
          throw error
        },
      )
      return [base, check]
    }),
  )
  lastProbe = Promise.allSettled(checks.values()).then(() => ({ results, reported: false }))
  try {
    const winner = await pickWinner(checks)
    storeBase(winner)
    void refreshEndpoints(winner)
    return { winner, checks }
  } catch {
    return { winner: null, checks }
  } finally {
    clearTimeout(timer)
  }
}

/** Whether the mirror's check succeeds within so many milliseconds from now. */
function answersWithin(ms: number, check: Promise<string> | undefined): Promise<boolean> {
  const answer = check?.then(
    () => true,
    () => false,
  )
  return Promise.race([answer ?? false, sleep(ms).then(() => false)])
}

export async function probeBases(limit = 7000): Promise<string> {
  if (apiBases.length < 2) return getBase()
  return (await probe(limit)).winner ?? getBase()
}

// The quickest mirror changes from one start to the next. A stored one that still works is kept, or every start would
// move the socket and load all pictures again.
async function chooseAtStart(initial: string): Promise<string> {
  if (apiBases.length < 2) return initial
  const { winner, checks } = await probe(7000)
  if (winner === null || winner === initial) return getBase()
  if (initial !== FALLBACK_BASE && (await answersWithin(1500, checks.get(initial)))) {
    storeBase(initial)
    return initial
  }
  raise("vm:base-changed", winner)
  return winner
}

function start(): Promise<string> {
  const initial = getBase()
  const choice = chooseAtStart(initial)
  return storedBase() !== null && initial !== FALLBACK_BASE ? Promise.resolve(initial) : choice
}

/** Settles with the chosen mirror once the choice at start is made. */
export const baseReady = start()

async function reprobe(): Promise<string> {
  const current = getBase()
  if (apiBases.length < 2) return current
  const { winner, checks } = await probe(6000)
  if (current !== FALLBACK_BASE && (await answersWithin(800, checks.get(current)))) {
    storeBase(current)
    return current
  }
  return winner ?? getBase()
}

/** Looks for the mirror to use now; callers at the same time share one search. Raises no event. */
export function reprobeBases(): Promise<string> {
  reprobing ??= reprobe().finally(() => {
    reprobing = null
  })
  return reprobing
}

/** The search that runs, if any. */
export const pendingReprobe = () => reprobing

/** Moves on from the mirror that failed, once for all requests that it failed; null when there is no other. */
export function rotateBase(failed = getBase()): string | null {
  if (apiBases.length < 2) return null
  const current = getBase()
  if (current !== failed) return current
  const next = apiBases[(apiBases.indexOf(current) + 1) % apiBases.length]!
  storeBase(next)
  return next
}

async function refreshEndpoints(base: string): Promise<void> {
  if (performance.now() - lastEndpointRefresh < 600_000) return
  lastEndpointRefresh = performance.now()
  try {
    const response = await fetch(`${base}/api/net/endpoints`, { cache: "no-store", signal: AbortSignal.timeout(8000) })
    const { ok, hosts } = (await response.json()) as { ok?: boolean; hosts?: unknown }
    if (response.ok && ok === true) applyEndpointHosts(hosts)
  } catch {}
}

function originOf(host: unknown): string | null {
  if (typeof host !== "string") return null
  const address = host.includes("://") ? host : `https://${host}`
  if (!URL.canParse(address)) return null
  const { protocol, hostname, origin } = new URL(address)
  return protocol === "https:" || (protocol === "http:" && hostname === "localhost") ? origin : null
}

/**
 * Takes the server's list of mirrors: hosts or origins. The tokens go wherever this list points, so the built-in
 * mirrors always stay, and no other is reached unencrypted.
 */
export function applyEndpointHosts(hosts: unknown, until = Date.now() + ANNOUNCED_MS): void {
  if (!BUILT_IN_BASES.length || !Array.isArray(hosts)) return
  const origins = hosts.map(originOf).filter((origin) => origin !== null)
  apiBases = [...new Set([...BUILT_IN_BASES, ...origins])]
  writeKey("vm_api_hosts", JSON.stringify({ hosts: origins, until }))
}

/** The latest probe, once all its mirrors have answered or failed; null when there was none. */
export const getLastProbe = () => lastProbe
