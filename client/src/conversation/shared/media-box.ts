/** One photo or video in the viewer; an album brings all of its own. */
export interface MediaBox {
  url: string
  kind: "image" | "video"
  name: string
  list?: MediaBox[]
  index?: number
}
