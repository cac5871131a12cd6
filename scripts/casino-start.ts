import type { Plugin } from "vite"
import { chunkFiles } from "./chunk-files.ts"
import { allowScript } from "./site.ts"

/**
 * The casino's site is a page of the same client. Its files would be asked for only once the client runs: the start page
 * names them at once, where the address leads to the casino.
 */
export function casinoStart(): Plugin {
  return {
    name: "casino-start",
    apply: "build",
    transformIndexHtml: {
      order: "post",
      handler(html, { bundle = {} }) {
        const files = chunkFiles(bundle, ({ moduleIds }) =>
          moduleIds.some((id) => /\/(casino-app|more-icon-paths)\.tsx?$/.test(id)),
        )
        const links = [...files].filter((file) => !html.includes(file)).map((file) => `/${file}`)
        const script = `/^\\/casino(\\/|$)/.test(location.pathname)&&!("mozInnerScreenX"in self)&&${JSON.stringify(links)}.forEach(f=>{const c=f.endsWith("css");document.head.append(Object.assign(document.createElement("link"),{rel:c?"preload":"modulepreload",as:c?"style":"script",crossOrigin:"",href:f}))})`
        // Before the styles, for which scripts wait.
        return allowScript(html, script).replace("<title>", (title) => `<script>${script}</script>\n    ${title}`)
      },
    },
  }
}
