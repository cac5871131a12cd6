import type { ChannelCategory, DiscoverReply } from "@contract/channels.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"

/** Topics of channels; while they aren't known, only that none is chosen. */
export function useCategories(): ChannelCategory[] {
  const { data } = useLoad((signal) => api<DiscoverReply>("/api/channels/discover", { signal }), [])
  return [["", "Не выбрана"], ...(data?.categories ?? [])]
}
