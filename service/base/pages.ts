import { html } from "hono/html"

type Html = ReturnType<typeof html>

/** A page of somebody whom this service plays: a bank, a shop. */
export async function page(title: string, body: Html): Promise<Response> {
  const text = await html`<!doctype html>
    <html lang="ru">
      <head>
        <meta charset="utf-8" />
        <meta name="viewport" content="width=device-width, initial-scale=1" />
        <title>${title}</title>
        <link rel="stylesheet" href="/page.css" />
        <style>
          h1 { margin: 0; }
          form { display: grid; gap: 16px; width: min(100%, 320px); }
          button, input { width: 100%; border: 0; font: inherit; }
          input { padding: 13px 16px; border-radius: 14px; background: var(--surface); color: var(--text); }
        </style>
      </head>
      <body class="notice">${body}</body>
    </html>`
  return new Response(String(text), { headers: { "Content-Type": "text/html; charset=utf-8" } })
}

/** After it, a reload shows the page and pays nothing again. */
export const backTo = (location: string) => new Response(null, { status: 303, headers: { Location: location } })
