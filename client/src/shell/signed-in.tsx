import { AppProvider } from "@/core/session/app-provider.tsx"
import { Unasked } from "@/core/ui/unasked.tsx"
import { DeviceSetupHost, PasswordConfirmHost } from "@/screens.ts"
import { AppShell, type AppShellProps } from "./app-shell.tsx"
import { PushInit } from "./shared/push-init.tsx"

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
