import { createStore } from "zustand/vanilla"
import { base64 } from "@/core/base/crypto.ts"
import { makeImageThumb, refuseHugePicture } from "@/core/media/pictures.ts"
import { api } from "@/core/net/api.ts"
import { clampText, DATA_IMAGE_RE, firstUrl, LIMITS, linkPreviewsOn } from "../shared/link-previews.ts"
import type { LinkPreview } from "../shared/message.ts"

const WAIT_MS = 500
const IMAGE_SIDE = 240

interface PreviewState {
  /** The address in the message field. */
  url: string | null
  loading: boolean
  preview: LinkPreview | null
}

/** Small enough to travel within the sealed message. */
async function shrinkPreviewImage(image: string): Promise<string | null> {
  // The picture comes from a site that anybody may have made.
  await refuseHugePicture(image)
  const [type, data] = image.slice("data:".length).split(";base64,") as [string, string]
  return makeImageThumb(new Blob([base64.dec(data) as Uint8Array<ArrayBuffer>], { type }), IMAGE_SIDE, 0.7)
}

async function askFor(url: string): Promise<LinkPreview | null> {
  const answer = await api<Record<string, unknown>>(`/api/link-preview?url=${encodeURIComponent(url)}`)
  const title = clampText(answer.title, LIMITS.title)
  const description = clampText(answer.description, LIMITS.description)
  if (!title && !description) return null
  const { image } = answer
  const small =
    typeof image === "string" && DATA_IMAGE_RE.test(image) && (await shrinkPreviewImage(image).catch(() => null))
  return { url, site: clampText(answer.site, LIMITS.site), title, description, ...(small && { image: small }) }
}

/** The card of the address that is being typed: the sender asks for it, the readers nobody. */
export function createLinkPreview() {
  const none: PreviewState = { url: null, loading: false, preview: null }
  const store = createStore(() => none)
  const { getState: get, setState: set } = store
  let dismissed: string | null = null
  let timer: ReturnType<typeof setTimeout> | undefined

  const load = async (url: string) => {
    const isWanted = () => get().url === url
    set({ loading: true })
    const preview = await askFor(url).catch(() => null)
    if (isWanted()) set({ loading: false, preview })
  }

  const cardFor = (text: string) => {
    const { preview } = get()
    return preview && text.includes(preview.url) ? preview : undefined
  }

  return {
    ...store,

    /** Null: there is nothing whose card could go out. */
    consider(text: string | null) {
      const found = text === null || !linkPreviewsOn() ? null : firstUrl(text)
      const url = found === dismissed ? null : found
      if (url === get().url) return
      clearTimeout(timer)
      set({ ...none, url })
      if (url) timer = setTimeout(() => void load(url), WAIT_MS)
    },

    dismiss() {
      dismissed = get().url
      clearTimeout(timer)
      set(none)
    },

    cardFor,

    /** For this text, which goes out now. The next one may have the same card again. */
    take(text: string): LinkPreview | undefined {
      const preview = cardFor(text)
      dismissed = null
      clearTimeout(timer)
      set(none)
      return preview
    },
  }
}

export type TypedLink = ReturnType<typeof createLinkPreview>
