import { lazyScreen } from "./core/ui/lazy-screen.tsx"

// Every screen that is loaded when it is first shown, by name: the way from one room to another's screens. A line each:
// export const X = lazyScreen(() => import("./room/x.tsx").then((m) => m.X))

/** Not lazy: the lock has to open without a connection. */
export { LockScreen } from "./account/shared/pin/lock-screen.tsx"

export const WelcomeScreen = lazyScreen(() => import("./account/welcome-screen.tsx").then((m) => m.WelcomeScreen))
export const AuthScreen = lazyScreen(() => import("./account/auth-screen.tsx").then((m) => m.AuthScreen))
export const ChatsTab = lazyScreen(() => import("./social/chats-tab.tsx").then((m) => m.ChatsTab))
export const ChatActionsSheet = lazyScreen(
  () => import("./social/chat-actions-sheet.tsx").then((m) => m.ChatActionsSheet),
  { overlay: true },
)
export const ContactsList = lazyScreen(() => import("./social/contacts-list.tsx").then((m) => m.ContactsList))
export const MyContactSheet = lazyScreen(() => import("./social/my-contact-sheet.tsx").then((m) => m.MyContactSheet), {
  overlay: true,
})
export const PeoplePicker = lazyScreen(() => import("./social/people-picker.tsx").then((m) => m.PeoplePicker), {
  overlay: true,
})
export const ConversationScreen = lazyScreen(() =>
  import("./conversation/screen/conversation-screen.tsx").then((m) => m.ConversationScreen),
)
export const SettingsScreen = lazyScreen(() =>
  import("./account/settings/settings-screen.tsx").then((m) => m.SettingsScreen),
)
export const LoginApprovals = lazyScreen(() =>
  import("./account/approvals/login-approvals.tsx").then((m) => m.LoginApprovals),
)
export const PasswordConfirmHost = lazyScreen(() =>
  import("./account/approvals/password-confirm-host.tsx").then((m) => m.PasswordConfirmHost),
)
