/** What `probe.js` gives every page. */
declare const probe: {
  /**
   * A selector has its promise here once `watchFor` was called with it; each new document starts
   * with none.
   */
  seen: Record<string, Promise<number>>
  watchFor(...selectors: string[]): void
  longestTask(since?: number): number
  framesAfterClick(selector: string): Promise<number>
  clicked(): Promise<number>
  told(text: string): Promise<number>
  keys: number[]
  watchKeys(): void
  scrollFrames(selector: string, part?: number, most?: number): Promise<number[]>
}
