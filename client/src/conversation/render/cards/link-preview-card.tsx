/*
 * Draws the preview of a link as one large anchor that opens in a new tab. A card without a host,
 * or with neither title nor description, isn't drawn.
 */
import { clampText, DATA_IMAGE_RE, hostOf, LIMITS } from "../../shared/link-previews.ts"
import type { LinkPreview } from "../../shared/message.ts"
import css from "./link-preview-card.module.css"

/** A card can say anything: it must belong to an address that the reader sees. */
export function LinkPreviewCard({ preview, text }: { preview: LinkPreview; text: string }) {
  const url = String(preview.url)
  // Demands http or https, so that a "javascript:" address doesn't get into href, and the very
  // same string in the message's text.
  const host = /^https?:\/\//i.test(url) && text.includes(url) ? hostOf(url) : ""
  const title = clampText(preview.title, LIMITS.title)
  const description = clampText(preview.description, LIMITS.description)
  if (!host || !(title || description)) return null
  const site = clampText(preview.site, LIMITS.site)
  // A site called "Example.com" on the host example.com would only say the host twice.
  const place = site && site.toLowerCase() !== host ? `${site} · ${host}` : host
  // Becomes false for anything that isn't a matching string, and the card goes without a picture.
  const image = typeof preview.image === "string" && DATA_IMAGE_RE.test(preview.image) && preview.image
  return (
    <a
      className={css.card}
      href={url}
      target="_blank"
      rel="noopener noreferrer"
      data-site={place}
      onClick={(event) => event.stopPropagation()}
    >
      <small>{place}</small>
      {title && <b>{title}</b>}
      {description && <span>{description}</span>}
      {image && <img src={image} alt="" loading="lazy" />}
    </a>
  )
}
