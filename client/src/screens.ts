/*
 * Binds screen names to dynamic imports, so that other code can render a screen without a static
 * import of the module behind it. Each export hands `lazyScreen` a function; the module is
 * requested only when that function is called, and the promise resolves to one named export of it.
 * Some entries also pass `overlay: true`, chosen screen by screen. No state is kept here, and the
 * order of the entries has no effect. A static import of one of these modules from code loaded at
 * the start would pull it into that code's chunk and undo the split.
 */
import { lazyScreen } from "./core/ui/lazy-screen.tsx"

// Every screen that is loaded when it is first shown, by name: the way from one area to another's screens. What the start
// itself may lead to stands in `first-screens.ts`.

// The tabs.
export const CallsTab = lazyScreen(() => import("./calls/screen/calls-tab.tsx").then((m) => m.CallsTab))
/**
 * The path is a literal so that the bundler can find the module at build time and give it a chunk;
 * a path put together at run time could not be resolved this way.
 */
export const WalletScreen = lazyScreen(() => import("./wallet/wallet-screen.tsx").then((m) => m.WalletScreen))
/**
 * The arrow function matters: a bare `import(...)` as the argument would start the download as
 * soon as this list is evaluated.
 */
export const ServicesHub = lazyScreen(() => import("./services/hub/services-hub.tsx").then((m) => m.ServicesHub))
/**
 * The module exports its component by name, so `then` takes it out of the module object. Renaming
 * the export there has to be matched here.
 */
export const SettingsScreen = lazyScreen(() =>
  import("./account/settings/settings-screen.tsx").then((m) => m.SettingsScreen),
)

// Always there and unseen until something calls them.
export const DeviceSetupHost = lazyScreen(() =>
  import("./shell/device-setup/device-setup-host.tsx").then((m) => m.DeviceSetupHost),
)
/**
 * Given no `overlay`, like the rest of this group: it is mounted while there is nothing of it to
 * see.
 */
export const PasswordConfirmHost = lazyScreen(() =>
  import("./account/approvals/password-confirm-host.tsx").then((m) => m.PasswordConfirmHost),
)
export const LoginApprovals = lazyScreen(() =>
  import("./account/approvals/login-approvals.tsx").then((m) => m.LoginApprovals),
)
/** Runs the call engines, draws the call screens and keeps the link up to date. */
export const CallHost = lazyScreen(() => import("./calls/screen/call-host.tsx").then((m) => m.CallHost))
/**
 * Grouped by how it is mounted, not by area: the module itself lies in the casino's folder.
 */
export const LegalHost = lazyScreen(() => import("./casino/legal/legal-host.tsx").then((m) => m.LegalHost))
export const PopupAdScheduler = lazyScreen(() =>
  import("./services/ads/popup-ad-scheduler.tsx").then((m) => m.PopupAdScheduler),
)

// The shell.
export const OnboardingTour = lazyScreen(() => import("./shell/onboarding-tour.tsx").then((m) => m.OnboardingTour))
/**
 * The options stand beside the loader, not in the module, so `lazyScreen` has them before the
 * download. An option exported by the module could be read only after it.
 */
export const RulesSheet = lazyScreen(() => import("./shell/rules-sheet.tsx").then((m) => m.RulesSheet), {
  overlay: true,
})

// The account.
export const QrApproveSheet = lazyScreen(
  () => import("./account/qr/qr-approve-sheet.tsx").then((m) => m.QrApproveSheet),
  { overlay: true },
)
/**
 * Its loader is independent of the one for `SettingsScreen`, though both modules lie in the same
 * folder: calling one does not call the other.
 */
export const UsernameSheet = lazyScreen(
  () => import("./account/settings/username-sheet.tsx").then((m) => m.UsernameSheet),
  { overlay: true },
)
/**
 * Not to be confused with `PasswordConfirmHost` above: another module, and this one is marked as
 * an overlay.
 */
export const PasswordChangeSheet = lazyScreen(
  () => import("./account/settings/password-change-sheet.tsx").then((m) => m.PasswordChangeSheet),
  { overlay: true },
)
export const MediaStorageSheet = lazyScreen(
  () => import("./account/settings/media-storage-sheet.tsx").then((m) => m.MediaStorageSheet),
  { overlay: true },
)
/**
 * Shares its module with `NoiseSuppressionRow`. Whichever is shown first loads it for both, since
 * a second `import()` of the same module gets the one already loaded.
 */
export const CallKitRow = lazyScreen(() => import("./calls/screen/settings-rows.tsx").then((m) => m.CallKitRow))
/**
 * The same path as above with another export picked. Should the row move to a file of its own,
 * only the path here changes; users keep the exported name.
 */
export const NoiseSuppressionRow = lazyScreen(() =>
  import("./calls/screen/settings-rows.tsx").then((m) => m.NoiseSuppressionRow),
)

// Chats.
export const ConversationScreen = lazyScreen(() =>
  import("./conversation/screen/conversation-screen.tsx").then((m) => m.ConversationScreen),
)
/** How messages look with the settings of the moment. */
export const ChatPreview = lazyScreen(() => import("./conversation/render/chat-preview.tsx").then((m) => m.ChatPreview))
/** Gives back a changed copy of one picture. */
export const PhotoEditor = lazyScreen(
  () => import("./conversation/editor/photo-editor.tsx").then((m) => m.PhotoEditor),
  { overlay: true },
)
/**
 * The file's name is shorter than the component's. What has to match the module is the name after
 * `m.`, not the path.
 */
export const MyStickerPacksSheet = lazyScreen(
  () => import("./conversation/stickers/packs/my-packs-sheet.tsx").then((m) => m.MyStickerPacksSheet),
  { overlay: true },
)
export const StickerPackSheet = lazyScreen(
  () => import("./conversation/stickers/packs/pack-sheet.tsx").then((m) => m.StickerPackSheet),
  { overlay: true },
)
export const AutoDeleteSheet = lazyScreen(
  () => import("./conversation/screen/auto-delete-sheet.tsx").then((m) => m.AutoDeleteSheet),
  { overlay: true },
)

// People and groups.
export const ChatActionsSheet = lazyScreen(
  () => import("./social/list/chat-actions-sheet.tsx").then((m) => m.ChatActionsSheet),
  { overlay: true },
)
/**
 * No `overlay` here, while `PeoplePicker` from the same folder has it: the option belongs to the
 * screen and can't be told from the path.
 */
export const ContactsList = lazyScreen(() => import("./social/people/contacts-list.tsx").then((m) => m.ContactsList))
export const MyContactSheet = lazyScreen(
  () => import("./social/people/my-contact-sheet.tsx").then((m) => m.MyContactSheet),
  {
    overlay: true,
  },
)
export const PeoplePicker = lazyScreen(() => import("./social/people/people-picker.tsx").then((m) => m.PeoplePicker), {
  overlay: true,
})
export const ChatInfoSheet = lazyScreen(
  () => import("./social/info/chat-info-sheet.tsx").then((m) => m.ChatInfoSheet),
  { overlay: true },
)
export const JoinRequestsSheet = lazyScreen(
  () => import("./social/info/join-requests-sheet.tsx").then((m) => m.JoinRequestsSheet),
  { overlay: true },
)
export const JoinByLinkSheet = lazyScreen(
  () => import("./social/join-by-link-sheet.tsx").then((m) => m.JoinByLinkSheet),
  { overlay: true },
)
export const ShareSheet = lazyScreen(() => import("./social/share-sheet.tsx").then((m) => m.ShareSheet), {
  overlay: true,
})
export const ReportSheet = lazyScreen(() => import("./social/reports/report-sheet.tsx").then((m) => m.ReportSheet), {
  overlay: true,
})
export const ListWindows = lazyScreen(() => import("./social/list-windows.tsx").then((m) => m.ListWindows), {
  overlay: true,
})
/**
 * The manager, the editor and the picker of folders have a module each, so rendering the picker
 * alone does not call the loaders of the other two.
 */
export const FolderManager = lazyScreen(
  () => import("./social/folders/folder-manager.tsx").then((m) => m.FolderManager),
  { overlay: true },
)
export const FolderEditor = lazyScreen(() => import("./social/folders/folder-editor.tsx").then((m) => m.FolderEditor), {
  overlay: true,
})
export const FolderPicker = lazyScreen(() => import("./social/folders/folder-picker.tsx").then((m) => m.FolderPicker), {
  overlay: true,
})
/**
 * The one entry for stories without `overlay`; the viewer, the composer and the sheet of hidden
 * stories have it.
 */
export const StoriesBar = lazyScreen(() => import("./social/stories/stories-bar.tsx").then((m) => m.StoriesBar))
export const StoryViewer = lazyScreen(() => import("./social/stories/story-viewer.tsx").then((m) => m.StoryViewer), {
  overlay: true,
})
export const StoryComposer = lazyScreen(
  () => import("./social/stories/story-composer.tsx").then((m) => m.StoryComposer),
  { overlay: true },
)
export const HiddenStoriesSheet = lazyScreen(
  () => import("./social/stories/hidden-stories-sheet.tsx").then((m) => m.HiddenStoriesSheet),
  { overlay: true },
)

// Channels and broadcasts.
export const ChannelInfoSheet = lazyScreen(
  () => import("./social/channels/channel-info-sheet.tsx").then((m) => m.ChannelInfoSheet),
  { overlay: true },
)
export const ChannelDiscover = lazyScreen(() =>
  import("./social/channels/channel-discover.tsx").then((m) => m.ChannelDiscover),
)
/**
 * Like `ChannelDiscover` it goes without `overlay`, unlike `ChannelInfoSheet` from the same
 * folder.
 */
export const ChannelCreateForm = lazyScreen(() =>
  import("./social/channels/channel-create-form.tsx").then((m) => m.ChannelCreateForm),
)
export const Comments = lazyScreen(() => import("./social/comments/comments.tsx").then((m) => m.Comments), {
  overlay: true,
})
export const LiveHostScreen = lazyScreen(
  () => import("./social/live/live-host-screen.tsx").then((m) => m.LiveHostScreen),
  {
    overlay: true,
  },
)
/**
 * Apart from `LiveHostScreen`, so that someone who only watches does not request the host's module
 * through this entry.
 */
export const LiveViewerScreen = lazyScreen(
  () => import("./social/live/live-viewer-screen.tsx").then((m) => m.LiveViewerScreen),
  { overlay: true },
)
/**
 * Listed here although its module lies in the conversation's folder. Unlike the hosts near the top
 * it is an overlay.
 */
export const WebAppHost = lazyScreen(
  () => import("./conversation/screen/bots/web-app-host.tsx").then((m) => m.WebAppHost),
  { overlay: true },
)
export const AdultCamCheck = lazyScreen(
  () => import("./social/live/adult-cam-check.tsx").then((m) => m.AdultCamCheck),
  {
    overlay: true,
  },
)
/**
 * With a loader of its own, it is not requested through this list by clients that never render it.
 */
export const StaffKycReview = lazyScreen(() =>
  import("./social/live/staff-kyc-review.tsx").then((m) => m.StaffKycReview),
)
/** Below the posts of a channel. */
export const SponsoredPost = lazyScreen(() => import("./services/ads/sponsored-post.tsx").then((m) => m.SponsoredPost))

// Calls.
export const CallLinksSheet = lazyScreen(
  () => import("./calls/screen/call-links-sheet.tsx").then((m) => m.CallLinksSheet),
  { overlay: true },
)

// Money.
export const DepositPanel = lazyScreen(() => import("./wallet/deposit/deposit-panel.tsx").then((m) => m.DepositPanel))
/**
 * The counterpart of `DepositPanel`, in a module of its own: the panel has no `overlay`, the sheet
 * does. Choose by where it is to be drawn.
 */
export const DepositSheet = lazyScreen(() => import("./wallet/deposit/deposit-sheet.tsx").then((m) => m.DepositSheet), {
  overlay: true,
})
export const NeedFundsHost = lazyScreen(
  () => import("./wallet/deposit/need-funds-host.tsx").then((m) => m.NeedFundsHost),
  { overlay: true },
)
export const HistoryPanel = lazyScreen(() => import("./wallet/history-panel.tsx").then((m) => m.HistoryPanel))
export const PremiumPanel = lazyScreen(() => import("./wallet/premium-panel.tsx").then((m) => m.PremiumPanel))
export const WithdrawForm = lazyScreen(() => import("./wallet/withdraw-form.tsx").then((m) => m.WithdrawForm))
export const SendSheet = lazyScreen(() => import("./wallet/send-sheet.tsx").then((m) => m.SendSheet), {
  overlay: true,
})
export const GiftPicker = lazyScreen(() => import("./wallet/gift-picker.tsx").then((m) => m.GiftPicker), {
  overlay: true,
})
export const GiveawaySheet = lazyScreen(() => import("./wallet/giveaway-sheet.tsx").then((m) => m.GiveawaySheet), {
  overlay: true,
})
export const P2PDesk = lazyScreen(() => import("./exchange/p2p-desk.tsx").then((m) => m.P2PDesk))
export const P2PInbox = lazyScreen(() => import("./exchange/p2p-inbox.tsx").then((m) => m.P2PInbox))
/**
 * The only one of the three entries from the exchange's folder that is an overlay; the desk and
 * the inbox are not.
 */
export const P2PCaseScreen = lazyScreen(() => import("./exchange/case-screen.tsx").then((m) => m.P2PCaseScreen), {
  overlay: true,
})

// Services. What the hub shows of them it knows already (services/hub/views.tsx).
export const EscrowSection = lazyScreen(() =>
  import("./services/deals/escrow-section.tsx").then((m) => m.EscrowSection),
)
/** A deal's card in a chat. */
export const EscrowMsgCard = lazyScreen(() =>
  import("./services/deals/escrow-msg-card.tsx").then((m) => m.EscrowMsgCard),
)
/**
 * The cabinet imports its campaign wizard statically, so this one request brings both.
 */
export const AdsCabinet = lazyScreen(() => import("./services/ads/ads-cabinet.tsx").then((m) => m.AdsCabinet))
export const GiftsSection = lazyScreen(() => import("./services/gifts/gifts-section.tsx").then((m) => m.GiftsSection))
export const BoardRoot = lazyScreen(() => import("./services/board/board-root.tsx").then((m) => m.BoardRoot))
export const DatingRoot = lazyScreen(() => import("./services/dating/dating-root.tsx").then((m) => m.DatingRoot))
export const BotManagerSheet = lazyScreen(
  () => import("./services/bots/bot-manager-sheet.tsx").then((m) => m.BotManagerSheet),
  { overlay: true },
)
export const AssistantPage = lazyScreen(() => import("./services/assistant-page.tsx").then((m) => m.AssistantPage))
export const DealCreateSheet = lazyScreen(
  () => import("./services/deals/deal-create-sheet.tsx").then((m) => m.DealCreateSheet),
  { overlay: true },
)
export const SellerSheet = lazyScreen(() => import("./services/board/seller-sheet.tsx").then((m) => m.SellerSheet), {
  overlay: true,
})
/**
 * Separate from `BoardRoot`, so a listing can be opened from elsewhere without calling the board's
 * loader first.
 */
export const ListingSheet = lazyScreen(() => import("./services/board/listing-sheet.tsx").then((m) => m.ListingSheet), {
  overlay: true,
})

// The casino.
export const CasinoPanelRoot = lazyScreen(() => import("./casino/panel-root.tsx").then((m) => m.CasinoPanelRoot))
/**
 * Has its own entry beside `CasinoPanelRoot`, so a screen can show the toggle without calling the
 * panel's loader.
 */
export const DepositBonusToggle = lazyScreen(() =>
  import("./casino/bonus/deposit-bonus-toggle.tsx").then((m) => m.DepositBonusToggle),
)
