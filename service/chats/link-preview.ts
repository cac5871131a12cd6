import { badInput } from "../base/failure.ts"
import type { Service } from "../base/service.ts"

const PICTURE =
  "data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAPAAAAB+AQMAAAAgIQ55AAAAA1BMVEUvtFfhzZPsAAAAG0lEQVR42u3BgQAAAADDoPlTH+ECVQEAAADfAA9CAAGei1nOAAAAAElFTkSuQmCC"

/** No page is ever asked: the card tells only what stands in the address. */
export function linkPreview(app: Service) {
  app.http.get("/api/link-preview", ({ query }) => {
    if (!URL.canParse(query.url ?? "")) throw badInput("Это не адрес")
    const { hostname: site, pathname } = new URL(query.url!)
    return { site, title: `Страница ${site}`, description: `Здесь стояло бы описание ${pathname}`, image: PICTURE }
  })
}
