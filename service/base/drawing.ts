/** A drawing that stands for a photo. Clients show no SVG that comes from outside. */
export async function pictureReply(svg: string): Promise<Response> {
  const { default: sharp } = await import("sharp")
  const png = await sharp(Buffer.from(svg)).png().toBuffer()
  return new Response(new Uint8Array(png), { headers: { "Content-Type": "image/png" } })
}
