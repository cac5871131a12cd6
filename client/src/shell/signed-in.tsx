/*
 * Puts the app shell inside a session, which alone receives the logout callback.
 */
import { AppShell, type AppShellProps } from "./app-shell.tsx"
import { Session } from "./shared/session.tsx"

export const SignedIn = ({ onLoggedOut, ...shell }: AppShellProps & { onLoggedOut: (reason?: string) => void }) => (
  <Session onLoggedOut={onLoggedOut}>
    <AppShell {...shell} />
  </Session>
)
