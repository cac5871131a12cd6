/*
 * Gathers notes on one call in memory and posts them to the server once. While the call runs, its
 * owner logs steps, counts ICE candidates by type and side, and sets plain fields such as
 * `connected` and `pair`; `send` then packs all of it into one body. The same counts serve
 * `failureText`, which picks the words for the user. Steps and errors are capped, so a call that
 * keeps retrying can't swell the report.
 */
import type { Candidate } from "@contract/calls.ts"
import { CLIENT_VERSION } from "@/core/base/config.ts"
import { api } from "@/core/net/api.ts"
import { getBase } from "@/core/net/mirrors.ts"

const MOST_STEPS = 40
const MOST_ERRORS = 20

type Counts = Record<"host" | "srflx" | "relay" | "prflx", number>
const noCounts = (): Counts => ({ host: 0, srflx: 0, relay: 0, prflx: 0 })

interface NetworkInfo {
  type?: string
  effectiveType?: string
}

/** What one call tells the server at its end: how it went, never what was said. */
export function createCallDiag(role: "caller" | "callee", peer: number) {
  const startedAt = Date.now()
  const steps: string[] = []
  const counts = { local: noCounts(), remote: noCounts() }
  const relays = new Set<string>()
  const errors: string[] = []
  let sent = false

  const diag = {
    servers: undefined as number | undefined,
    relayOnly: false,
    pair: null as string | null,
    connected: false,

    log(text: string) {
      // A text logged 1500 ms after the start is kept as "1.5s text"; once the list is full, later
      // ones are dropped and `has` won't find them.
      if (steps.length < MOST_STEPS) steps.push(`${((Date.now() - startedAt) / 1000).toFixed(1)}s ${text}`)
    },
    // The "s " that ends the time is part of the match, so a step "2.0s disconnected" doesn't pass
    // for "connected".
    has: (...texts: string[]) => steps.some((step) => texts.some((text) => step.endsWith(`s ${text}`))),
    count(side: "local" | "remote", candidate: string | Candidate | null | undefined) {
      const line = typeof candidate === "string" ? candidate : (candidate?.candidate ?? "")
      const type = / typ (\w+)/.exec(line)?.[1]
      // The type comes from the other side's text too, so it must be one of the four own keys; an
      // unknown word would otherwise add a NaN entry to the report.
      if (type && Object.hasOwn(counts[side], type)) counts[side][type as keyof Counts]++
    },
    countSdp(side: "local" | "remote", sdp: string | undefined) {
      for (const line of (sdp ?? "").split(/\r?\n/)) if (line.startsWith("a=candidate")) diag.count(side, line)
    },
    relayWorked: (url: string) => void relays.add(url),
    iceError({ url, address, errorCode, errorText }: RTCPeerConnectionIceErrorEvent) {
      if (errors.length < MOST_ERRORS) errors.push([url || address, errorCode, errorText].join(" ").trim())
    },

    /** Each call reports once. */
    send(result: "ended" | "failed", reason: string, restarts: number) {
      if (sent) return
      // Set before the request goes out, and a failed request is swallowed: the report is not
      // tried again.
      sent = true
      const net = (navigator as { connection?: NetworkInfo }).connection
      const agent = /\b(?:Chrome|Version)\/[\d.]+/.exec(navigator.userAgent)?.[0] ?? ""
      const body = {
        peer,
        role,
        v: CLIENT_VERSION,
        host: getBase() || location.host,
        net: net ? `${net.type ?? ""}/${net.effectiveType ?? ""}` : "",
        result: diag.connected ? "connected" : result,
        reason,
        ms: Date.now() - startedAt,
        ...counts,
        relays_ok: [...relays],
        ice_errors: [`servers=${diag.servers ?? "?"}`, `ua=${agent}`, ...errors],
        states: steps,
        pair: diag.pair,
        restarts,
      }
      api("/api/calls/diag", { method: "POST", body }).catch(() => {})
    },

    /** Why it didn't connect, as far as the candidates tell. */
    failureText(): string {
      const { local, remote } = counts
      // Without a relay of our own, and with relays required or no public address found, the
      // trouble is on this side. With local srflx 2, relay 0 and `relayOnly` false, the next line
      // decides by the other side's relays.
      if (!local.relay && (diag.relayOnly || !local.srflx)) return "Не удалось соединиться — проверьте интернет"
      return remote.relay
        ? "Не удалось соединиться — попробуйте ещё раз"
        : "Не удалось соединиться — у собеседника плохая связь"
    },
  }
  return diag
}

export type CallDiag = ReturnType<typeof createCallDiag>
