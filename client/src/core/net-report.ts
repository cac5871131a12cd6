/** Tells the server once how the mirrors answered the last probe. */
export async function reportNetProbe(): Promise<void> {
  throw new Error("not built yet")
}
