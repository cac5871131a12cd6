import { APP_NAME } from "@/core/base/config.ts"

let app = APP_NAME
let disguise = ""

const show = () => {
  document.title = disguise || app
}

export function setAppTitle(title: string): void {
  app = title
  show()
}

/** While a disguise is on the screen the window must not name the messenger. An empty text ends it. */
export function setDisguiseTitle(title: string): void {
  disguise = title
  show()
}
