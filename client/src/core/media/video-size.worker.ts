import { BlobSource, Input, MATROSKA, MP4, QTFF, UrlSource, WEBM } from "mediabunny"

/** How many dots the largest picture of a video has. Null: its file doesn't tell. */
export type VideoSize = number | null

async function read(file: Blob | string): Promise<VideoSize> {
  const source = typeof file === "string" ? new UrlSource(file, { getRetryDelay: () => null }) : new BlobSource(file)
  const input = new Input({ source, formats: [MP4, QTFF, WEBM, MATROSKA] })
  try {
    const tracks = await input.getVideoTracks()
    const sizes = tracks.map(async (track) => (await track.getCodedWidth()) * (await track.getCodedHeight()))
    return (await Promise.all(sizes)).reduce((most, size) => Math.max(most, size), 0) || null
  } catch {
    return null
  } finally {
    input.dispose()
  }
}

self.onmessage = async ({ data, ports }: MessageEvent<Blob | string>) => ports[0]!.postMessage(await read(data))
