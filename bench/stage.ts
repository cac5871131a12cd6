import type { Page } from "playwright"
import type { World } from "./world.ts"

/** What every measure stands on. */
export interface Stage {
  world: World
  /** A page in a browser of its own. */
  open(): Promise<Page>
  /** Signed in, each where their chats are. */
  anna: Page
  boris: Page
  /** Signed in as somebody without chats. */
  lab: Page
}
