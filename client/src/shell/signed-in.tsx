import { useEffect } from "react"
import { initPush } from "@/core/notifications/push.ts"
import { AppProvider } from "@/core/session/app-provider.tsx"
import { AppShell, type AppShellProps } from "./app-shell.tsx"
import { slots } from "./slots.ts"
import { Unasked } from "./unasked.tsx"

const { DeviceSetupHost, PasswordConfirmHost } = slots

/** Mounted anew by every sign-in: each registers this device for the person's notifications. */
function PushInit() {
  useEffect(() => void initPush(), [])
  return null
}

export function SignedIn({ onLoggedOut, ...shell }: AppShellProps & { onLoggedOut: (reason?: string) => void }) {
  return (
    <AppProvider onLoggedOut={onLoggedOut}>
      <PushInit />
      {DeviceSetupHost && (
        <Unasked>
          <DeviceSetupHost />
        </Unasked>
      )}
      {PasswordConfirmHost && (
        <Unasked>
          <PasswordConfirmHost />
        </Unasked>
      )}
      <AppShell {...shell} />
    </AppProvider>
  )
}
