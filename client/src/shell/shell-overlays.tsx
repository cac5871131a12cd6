/*
 * Draws what lies over the tabs: sheets, hosts that wait for events, the tour and pop-ups. A
 * request is a field of the `place` store; while it is set its sheet is mounted, and closing
 * writes the empty value back, which unmounts the sheet. Sheets the person opened go through
 * Asked, which shows a failure with a way to retry, while several parts that appear by themselves
 * sit in Unasked. The call host, the advertisement and the login approvals also wait for a short
 * timer, so they don't compete with the first screen.
 */
import { type ReactNode, useEffect, useRef, useState } from "react"
import { useStore } from "zustand"
import { REVIEW_MODE } from "@/core/base/config.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useApp } from "@/core/session/use-app.ts"
import { ErrorBoundary, ErrorCard } from "@/core/ui/error-boundary.tsx"
import { Sheet } from "@/core/ui/kit.ts"
import { LazyFrame, preload } from "@/core/ui/lazy-screen.tsx"
import { UNSEEN, Unasked } from "@/core/ui/unasked.tsx"
import {
  CallHost,
  DealCreateSheet,
  JoinByLinkSheet,
  LegalHost,
  ListingSheet,
  ListWindows,
  LoginApprovals,
  NeedFundsHost,
  OnboardingTour,
  P2PCaseScreen,
  PasswordChangeSheet,
  PopupAdScheduler,
  QrApproveSheet,
  RulesSheet,
  SellerSheet,
  StaffKycReview,
} from "@/screens.ts"
import { closeWindows, listWindows } from "@/social/shared/list-windows.ts"
import type { Place } from "./navigation.ts"
import { NewSessionSheet } from "./new-session-sheet.tsx"
import { OnCall } from "./on-call.tsx"
import type { ShellParts } from "./shell-parts.ts"
import { StickerPacksHost } from "./sticker-packs-host.tsx"

/** The chats come first: what nobody has called waits so long. */
const STARTED_MS = 1500

/** What floats above the tabs: some always there and unseen, most of it opened by a request. */
export function ShellOverlays({ parts, resting }: { parts: ShellParts; resting: boolean }) {
  const { app, place, calls } = parts
  // The selector yields a boolean, so opening a second window doesn't render all the overlays
  // again; only the change between none and some does.
  const hasWindows = useStore(listWindows, ({ open }) => open.length > 0)
  const { tab, chatId, chatsOpened, ...asked } = useStore(place)
  // `listing` and `caseId` are compared with null below, so an id of 0 would still open its sheet.
  // The other requests are tested for truthiness, and an empty value of theirs counts as no
  // request.
  const { rules, join, qr, deal, shop, listing, needFunds, caseId, newSession, passwordChange, identityCheck } = asked
  const { user, tourDue, finishTour } = useApp(({ user, tourDue, finishTour }) => ({ user, tourDue, finishTour }))
  const calling = useStore(calls, (state) => state.busy)
  // A call wanted before the timer fires mounts CallHost at once, because either flag is enough.
  const callsWanted = useStore(calls, (state) => state.wanted)
  const [started, setStarted] = useState(false)
  // Runs once for each mount, and `started` never goes back to false. The cleanup keeps the timer
  // from firing after the overlays are gone.
  useEffect(() => {
    const timer = setTimeout(() => setStarted(true), STARTED_MS)
    return () => clearTimeout(timer)
  }, [])
  // It follows the tour at once, before anything else finds the screen free.
  useEffect(() => {
    // The sheet stays hidden while the tour is due, so its code can be fetched meanwhile and the
    // invitation opens without a wait.
    if (join) preload(JoinByLinkSheet)
  }, [join])
  // Returns a handler and does nothing until that is called. The store merges the partial state,
  // so closing one sheet leaves the other requests open. The new-session sheet has its own
  // handler: it clears the field only if the store still holds the session being closed, so a
  // newer one isn't lost.
  const clear = (request: Partial<Place>) => () => place.setState(request)
  // Nobody is shown an advertisement right after the tour.
  const toured = useRef(false)
  // Set during render and never reset, so the very render in which `tourDue` turns false still
  // blocks the advertisement. The block lasts until the overlays unmount.
  toured.current ||= tourDue
  const [askSupport] = useAction(async () => {
    const chat = await app.getState().openServiceChat("support")
    place.openChat(chat.id)
  })

  return (
    <>
      {(started || callsWanted) && (
        <Unasked>
          <CallHost handle={calls} me={user} />
        </Unasked>
      )}
      {hasWindows && (
        <ListWindows
          away={tab !== "chats"}
          chatId={chatId}
          chatsOpened={chatsOpened}
          onOpen={(chat) => place.openChat(chat.id)}
          onClose={closeWindows}
        />
      )}
      {tourDue && (
        <Unasked>
          <OnboardingTour onDone={finishTour} />
        </Unasked>
      )}
      {rules && (
        <Asked name="правила" onClose={clear({ rules: null })}>
          <RulesSheet open section={rules.section} onClose={clear({ rules: null })} />
        </Asked>
      )}
      <OnCall event="vm:open-legal" preload={LegalHost.preload} started={started}>
        <LegalHost onSupport={() => void askSupport()} />
      </OnCall>
      {started && (
        <Unasked>
          <PopupAdScheduler review={REVIEW_MODE} blocked={toured.current || calling} resting={resting} />
        </Unasked>
      )}
      {/* Who came here by an invitation first sees where they are. */}
      {join && !tourDue && (
        <Asked name="приглашение" onClose={clear({ join: null })}>
          <JoinByLinkSheet query={join} onClose={clear({ join: null })} onJoined={(chat) => place.openChat(chat.id)} />
        </Asked>
      )}
      {qr && (
        <Asked name="вход по QR" onClose={clear({ qr: null })}>
          <QrApproveSheet key={qr.code} initial={qr} onClose={clear({ qr: null })} />
        </Asked>
      )}
      {deal && (
        <Asked name="сделка" onClose={clear({ deal: null })}>
          <DealCreateSheet open prefill={deal} onClose={clear({ deal: null })} />
        </Asked>
      )}
      {shop && (
        <Asked name="магазин" onClose={clear({ shop: null })}>
          <SellerSheet
            open
            username={shop}
            onClose={clear({ shop: null })}
            onOpenListing={({ id }) => place.setState({ listing: id })}
            onOpenChat={(chat) => {
              // The extra call runs the handler that `clear` returns. The shop has to close, or it
              // would stay over the chat. Opening a listing leaves `shop` set instead, so closing
              // the listing leads back to the shop.
              clear({ shop: null })()
              place.openChat(chat.id)
            }}
          />
        </Asked>
      )}
      {listing !== null && (
        <Asked name="объявление" onClose={clear({ listing: null })}>
          <ListingSheet open id={listing} onClose={clear({ listing: null })} />
        </Asked>
      )}
      {identityCheck && (
        <Unasked>
          <StaffKycReview asked={identityCheck} />
        </Unasked>
      )}
      {needFunds && (
        <Asked name="пополнение" onClose={clear({ needFunds: null })}>
          <NeedFundsHost request={needFunds} onClose={clear({ needFunds: null })} />
        </Asked>
      )}
      {caseId !== null && (
        <Asked name="спор" onClose={clear({ caseId: null })}>
          <P2PCaseScreen key={caseId} asScreen id={caseId} onBack={clear({ caseId: null })} />
        </Asked>
      )}
      <StickerPacksHost />
      {passwordChange && (
        <Asked name="пароль" onClose={clear({ passwordChange: false })}>
          <PasswordChangeSheet onClose={clear({ passwordChange: false })} />
        </Asked>
      )}
      {started && (
        <Unasked>
          <LoginApprovals />
        </Unasked>
      )}
      <NewSessionSheet
        session={newSession}
        onClose={(session) => place.getState().newSession === session && place.setState({ newSession: null })}
        onEnded={() => place.setState({ passwordChange: true })}
      />
    </>
  )
}

interface AskedProps {
  name: string
  /**
   * Used by the failure sheet alone. The child gets its own close handler, and both must clear the
   * same field, or a failed sheet could not be dismissed.
   */
  onClose: () => void
  children: ReactNode
}

function Asked({ name, onClose, children }: AskedProps) {
  // The boundary is outside the frame, so an error from the child's rendering ends in this sheet
  // and the rest of the overlays stay up.
  return (
    <ErrorBoundary
      failure={(retry, error) => (
        <Sheet open onClose={onClose}>
          <ErrorCard name={name} error={error} onRetry={retry} />
        </Sheet>
      )}
    >
      <LazyFrame value={UNSEEN}>{children}</LazyFrame>
    </ErrorBoundary>
  )
}
