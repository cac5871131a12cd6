import { onAccountWipe } from "@/core/base/wipe.ts"
import { pictureUrl } from "@/core/media/pictures.ts"
import { getAccountId } from "@/core/net/session.ts"
import { apiBlob } from "@/core/net/uploads.ts"

/** By the photo's id: each is loaded once a page. */
const urls = new Map<string, string>()
const running = new Map<string, Promise<string>>()

export function revokeDatingPhoto(id: string): void {
  const url = urls.get(id)
  if (url) URL.revokeObjectURL(url)
  urls.delete(id)
}

onAccountWipe(() => {
  for (const id of [...urls.keys()]) revokeDatingPhoto(id)
  running.clear()
})

export const knownDatingPhoto = (id: string) => urls.get(id)

async function load(id: string): Promise<string> {
  const account = getAccountId()
  const url = await pictureUrl(await apiBlob(`/api/dating/photos/${encodeURIComponent(id)}/file`))
  // Not kept for another account that has signed in meanwhile.
  if (account === getAccountId()) urls.set(id, url)
  return url
}

/** The address under which the page shows the photo. */
export async function fetchDatingPhoto(id: string): Promise<string> {
  const known = urls.get(id) ?? running.get(id)
  if (known) return known
  const job = load(id).finally(() => running.delete(id))
  running.set(id, job)
  return job
}
