import { type ReactNode, useEffect } from "react"
import { listen } from "@/core/base/window-events.ts"
import { initPush, retryPush } from "@/core/notifications/push.ts"
import { AppProvider } from "@/core/session/app-provider.tsx"
import { Unasked } from "@/core/ui/unasked.tsx"
import { DeviceSetupHost, PasswordConfirmHost } from "@/screens.ts"

/** Mounted anew by every sign-in: each registers this device for the person's notifications. */
function PushInit() {
  useEffect(() => {
    void initPush()
    return listen("vm:socket-connect", retryPush)
  }, [])
  return null
}

interface Props {
  onLoggedOut: (reason?: string) => void
  children: ReactNode
}

/** What goes with every sign-in, in the messenger and on the casino's site. */
export const Session = ({ onLoggedOut, children }: Props) => (
  <AppProvider onLoggedOut={onLoggedOut}>
    <PushInit />
    <Unasked>
      <DeviceSetupHost />
    </Unasked>
    <Unasked>
      <PasswordConfirmHost />
    </Unasked>
    {children}
  </AppProvider>
)
