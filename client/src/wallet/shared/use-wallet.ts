import type { HistoryReply, RatesRecord, WalletRecord } from "@contract/wallet.ts"
import { useCallback, useEffect, useState } from "react"
import { readKey, writeKey } from "@/core/base/storage.ts"
import { listen, raise } from "@/core/base/window-events.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { usePages } from "@/core/hooks/use-pages.ts"
import { api } from "@/core/net/api.ts"

const ON = { on: ["vlm:updated"] }

/** The balance with all that goes with it. Every caller has a copy of its own; all of them follow the service. */
export function useWallet() {
  const { data, error, reload } = useLoad((signal) => api<WalletRecord>("/api/vlm/wallet", { signal }), [], ON)
  const { data: rates } = useLoad((signal) => api<RatesRecord>("/api/vlm/rates", { signal }), [])
  const dollarsPerRub = rates?.rates?.RUB
  return {
    wallet: data ?? null,
    rates: rates ?? null,
    /** Null as long as no rate is known. */
    rubPerUsdt: data?.rub_per_usdt || rates?.rub_per_usdt || (dollarsPerRub ? 1 / dollarsPerRub : null),
    reload,
    /** Of the last failed load; the wallet from before stays. */
    err: error?.message ?? "",
  }
}

/** The person's operations, newest first. `dir`: all of them without one. */
export function useWalletHistory(dir: "in" | "out" | null = null) {
  const filter = dir ? `&dir=${dir}` : ""
  const { items, loading, ...pages } = usePages(
    async (before: number | null) => {
      const { items, next } = await api<HistoryReply>(
        `/api/vlm/history?limit=50${before ? `&before=${before}` : ""}${filter}`,
      )
      return { items: items ?? [], next: next ?? null }
    },
    dir,
    ON,
  )
  return { ...pages, loading, items: loading && items.length === 0 ? null : items }
}

const SHOW_RUB = "vm_show_rub"

/** Whether sums are shown in roubles: one switch for the whole page. */
export function useShowRub(): [show: boolean, setShow: (show: boolean) => void] {
  const [show, setShow] = useState(() => readKey(SHOW_RUB) === "1")
  useEffect(() => listen("vm:show-rub", (next) => setShow(Boolean(next))), [])
  const change = useCallback((next: boolean) => {
    writeKey(SHOW_RUB, next ? "1" : "0")
    raise("vm:show-rub", next)
  }, [])
  return [show, change]
}
