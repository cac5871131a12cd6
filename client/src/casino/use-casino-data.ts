/*
 * Loads the casino summary, the catalogue and the public lobby on mount and hands them out as one
 * object. Of the three only the summary changes between loads: balance events patch it in place,
 * and callers can do so through `setSummary`. A bonus event or a reconnected socket loads it anew.
 * Errors of the summary are split in two, a demand to confirm one's age and anything else, and
 * only the latter are shown as a toast.
 */
import type { CasinoCatalog, CasinoLobby, CasinoSummary } from "@contract/casino.ts"
import { useEffect } from "react"
import { listen } from "@/core/base/window-events.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { type ApiError, api } from "@/core/net/api.ts"
import { useAppStore } from "@/core/session/use-app.ts"
import { useToast } from "@/core/ui/kit.ts"

/** The data once its summary is there: nothing is drawn before that. */
export type CasinoData = ReturnType<typeof useCasinoData> & { summary: CasinoSummary }

/** What the signed-in casino knows, kept up to date. */
export function useCasinoData() {
  const toast = useToast()
  const app = useAppStore()
  const summary = useLoad((signal) => api<CasinoSummary>("/api/casino", { signal }), [])
  const catalog = useLoad((signal) => api<CasinoCatalog>("/api/casino/provider", { signal }), [])
  const lobby = useLoad((signal) => api<CasinoLobby>("/api/casino-public/lobby", { auth: false, signal }), [])

  const { reload, setData, error } = summary
  const isHeld = summary.data !== undefined
  useEffect(
    () =>
      app.getState().on("vlm:updated", ({ balances, reason }) => {
        // A bonus event loads the summary whole, even if it brings a balance: the patch below
        // would leave the rest of the summary stale.
        if (reason === "casino_bonus") return void reload()
        const balance = balances?.VLM
        // Before the first load `old` is undefined, and the patch would make a summary of nothing
        // but a balance. A balance of 0 passes, as only null and undefined are ruled out.
        if (isHeld && balance != null) setData((old) => ({ ...old!, balance }))
      }),
    [app, isHeld, reload, setData],
  )
  // Events sent while there was no connection are lost.
  useEffect(() => listen("vm:socket-connect", () => void reload()), [reload])

  // The caller is told through `isUnderage`, so the toast is skipped; `failed` is true in this
  // case too.
  const isUnderage = (error as ApiError | undefined)?.code === "ADULT_CONFIRM"
  useEffect(() => {
    if (error && !isUnderage) toast(error.message, "error")
  }, [error, isUnderage, toast])

  return {
    summary: summary.data,
    setSummary: setData,
    reload,
    isUnderage,
    failed: error !== undefined && !summary.loading,
    reloadAll: () => {
      void reload()
      void catalog.reload()
    },
    catalog: catalog.data,
    /** The catalogue has come, or has failed to. */
    hasCatalog: catalog.data !== undefined || catalog.error !== undefined,
    lobby: lobby.data,
  }
}
