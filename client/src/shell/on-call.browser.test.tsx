import { useEffect, useState } from "react"
import { expect, test } from "vitest"
import { page } from "vitest/browser"
import { render } from "vitest-browser-react"
import { listen, raise } from "@/core/base/window-events.ts"
import { ToastProvider } from "@/core/ui/kit.ts"
import { lazyScreen } from "@/core/ui/lazy-screen.tsx"
import { OnCall } from "./on-call.tsx"

function Papers() {
  const [shown, setShown] = useState("")
  useEffect(() => listen("vm:open-legal", (id) => setShown((before) => `${before} ${id}`)), [])
  return <p>Документы: {shown}</p>
}

test("a host that is called before the start is over comes at once, and hears each call once", async () => {
  const Host = lazyScreen(async () => Papers)
  await render(
    <ToastProvider>
      <OnCall event="vm:open-legal" preload={Host.preload} started={false}>
        <Host />
      </OnCall>
    </ToastProvider>,
  )
  await expect.element(page.getByText("Документы")).not.toBeInTheDocument()
  raise("vm:open-legal", "terms")
  await expect.element(page.getByText("Документы: terms")).toBeVisible()
  raise("vm:open-legal", "privacy")
  await expect.element(page.getByText("Документы: terms privacy")).toBeVisible()
})
