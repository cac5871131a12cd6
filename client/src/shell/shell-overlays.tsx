import { type ReactNode, useRef } from "react"
import { useStore } from "zustand"
import { REVIEW_MODE } from "@/core/base/config.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useApp } from "@/core/session/use-app.ts"
import { LazyFrame } from "@/core/ui/lazy-screen.tsx"
import { ErrorBoundary } from "./error-boundary.tsx"
import type { Place } from "./navigation.ts"
import { NewSessionSheet } from "./new-session-sheet.tsx"
import type { ShellParts } from "./shell-parts.ts"
import { slots } from "./slots.ts"
import { UNSEEN, Unasked } from "./unasked.tsx"

const {
  CallHost,
  DealCreateSheet,
  JoinByLinkSheet,
  LegalHost,
  ListingSheet,
  LoginApprovals,
  NeedFundsHost,
  OnboardingTour,
  P2PCaseScreen,
  PasswordChangeSheet,
  PopupAdScheduler,
  QrApproveSheet,
  RulesSheet,
  SellerSheet,
  StickerPacksHost,
} = slots

/** What floats above the tabs: some always there and unseen, most of it opened by a request. */
export function ShellOverlays({ parts, resting }: { parts: ShellParts; resting: boolean }) {
  const { app, place, calls } = parts
  const { rules, join, qr, deal, shop, listing, caseId, newSession, passwordChange } = useStore(place)
  const { user, tourDue, finishTour } = useApp(({ user, tourDue, finishTour }) => ({ user, tourDue, finishTour }))
  const calling = useStore(calls, (state) => state.busy)
  const clear = (request: Partial<Place>) => () => place.setState(request)
  // Nobody is shown an advertisement right after the tour.
  const toured = useRef(false)
  toured.current ||= tourDue
  const [askSupport] = useAction(async () => {
    const chat = await app.getState().openServiceChat("support")
    place.openChat(chat.id)
  })

  return (
    <>
      {CallHost && (
        <Unasked>
          <CallHost link={calls} me={user} />
        </Unasked>
      )}
      {OnboardingTour && tourDue && (
        <Unasked>
          <OnboardingTour onDone={finishTour} />
        </Unasked>
      )}
      {RulesSheet && rules && (
        <Asked name="правила" onClose={clear({ rules: null })}>
          {(onClose) => <RulesSheet open section={rules.section} onClose={onClose} />}
        </Asked>
      )}
      {LegalHost && (
        <Unasked>
          <LegalHost onSupport={() => void askSupport()} />
        </Unasked>
      )}
      {PopupAdScheduler && (
        <Unasked>
          <PopupAdScheduler review={REVIEW_MODE} blocked={toured.current || calling} resting={resting} />
        </Unasked>
      )}
      {JoinByLinkSheet && join && (
        <Asked name="приглашение" onClose={clear({ join: null })}>
          {(onClose) => (
            <JoinByLinkSheet
              query={join}
              onClose={onClose}
              onJoined={(chat) => {
                onClose()
                place.openChat(chat.id)
              }}
            />
          )}
        </Asked>
      )}
      {QrApproveSheet && qr && (
        <Asked name="вход по QR" onClose={clear({ qr: null })}>
          {(onClose) => <QrApproveSheet initial={qr} onClose={onClose} />}
        </Asked>
      )}
      {DealCreateSheet && deal && (
        <Asked name="сделка" onClose={clear({ deal: null })}>
          {(onClose) => <DealCreateSheet open prefill={deal} onClose={onClose} />}
        </Asked>
      )}
      {SellerSheet && shop && (
        <Asked name="магазин" onClose={clear({ shop: null })}>
          {(onClose) => (
            <SellerSheet
              open
              username={shop}
              onClose={onClose}
              onOpenListing={(one) => place.setState({ listing: one.id })}
              onOpenChat={(chat) => {
                onClose()
                place.openChat(chat.id)
              }}
            />
          )}
        </Asked>
      )}
      {ListingSheet && listing !== null && (
        <Asked name="объявление" onClose={clear({ listing: null })}>
          {(onClose) => <ListingSheet open id={listing} onClose={onClose} />}
        </Asked>
      )}
      {NeedFundsHost && (
        <Unasked>
          <NeedFundsHost />
        </Unasked>
      )}
      {P2PCaseScreen && caseId !== null && (
        <Asked name="спор" onClose={clear({ caseId: null })}>
          {(onClose) => <P2PCaseScreen key={caseId} asScreen id={caseId} onBack={onClose} />}
        </Asked>
      )}
      {StickerPacksHost && (
        <Unasked>
          <StickerPacksHost />
        </Unasked>
      )}
      {PasswordChangeSheet && passwordChange && (
        <Asked name="пароль" onClose={clear({ passwordChange: false })}>
          {(onClose) => <PasswordChangeSheet onClose={onClose} />}
        </Asked>
      )}
      {LoginApprovals && (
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

function Asked({
  name,
  onClose,
  children,
}: {
  name: string
  onClose: () => void
  children: (onClose: () => void) => ReactNode
}) {
  return (
    <ErrorBoundary name={name} onClose={onClose}>
      <LazyFrame value={UNSEEN}>{children(onClose)}</LazyFrame>
    </ErrorBoundary>
  )
}
