import { useEffect } from "react"
import { initPush } from "@/core/notifications/push.ts"
import { AppProvider } from "@/core/session/app-provider.tsx"
import { Unasked } from "@/core/ui/unasked.tsx"
import { DeviceSetupHost, PasswordConfirmHost } from "@/screens.ts"
import { AppShell, type AppShellProps } from "./app-shell.tsx"

/** Mounted anew by every sign-in: each registers this device for the person's notifications. */
function PushInit() {
  useEffect(() => void initPush(), [])
  return null
}

export function SignedIn({ onLoggedOut, ...shell }: AppShellProps & { onLoggedOut: (reason?: string) => void }) {
  return (
    <AppProvider onLoggedOut={onLoggedOut}>
      <PushInit />
      <Unasked>
        <DeviceSetupHost />
      </Unasked>
      <Unasked>
        <PasswordConfirmHost />
      </Unasked>
      <AppShell {...shell} />
    </AppProvider>
  )
}
