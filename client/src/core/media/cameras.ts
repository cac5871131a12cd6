export type Facing = "user" | "environment"

export const stopTracks = (stream: MediaStream | null) => {
  for (const track of stream?.getTracks() ?? []) track.stop()
}

/** Many phones open one camera at a time: the old one closes when it must, and comes back when there is no other. */
export async function switchCamera(
  old: MediaStream,
  [before, next]: [Facing, Facing],
  open: (facing: Facing) => Promise<MediaStream>,
): Promise<{ stream: MediaStream; facing: Facing }> {
  const early = await open(next).catch(() => null)
  stopTracks(old)
  if (early) return { stream: early, facing: next }
  const late = await open(next).catch(() => null)
  return late ? { stream: late, facing: next } : { stream: await open(before), facing: before }
}
