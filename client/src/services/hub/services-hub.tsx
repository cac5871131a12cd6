/*
 * Runs the services tab: loads the catalogue, decides what a press on a product does and keeps a
 * stack of what is open over it. Presses and outside requests both go through press, which deals
 * with locks and then hands over to open; that pushes a view, raises the wallet, opens a chat or
 * shows the bot manager. The top of the stack names either a folder or an entry of VIEWS, which is
 * drawn with the shared Hub object. Questions about age or profile are sheets above all this, and
 * their answers load the catalogue again.
 */
import type { Chat } from "@contract/chat.ts"
import type { ProductRecord } from "@contract/products.ts"
import { Activity, useEffect, useRef, useState } from "react"
import { raise } from "@/core/base/window-events.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { useApp } from "@/core/session/use-app.ts"
import { Screen, Sheet, useToast, Waiting } from "@/core/ui/kit.ts"
import { LEVELS } from "@/core/ui/overlays.ts"
import { useDismiss } from "@/core/ui/use-dismiss.ts"
import { BotManagerSheet } from "@/screens.ts"
import { AdultConfirmSheet } from "@/social/shared/adult-confirm-sheet.tsx"
import { useWallet } from "@/wallet/shared/use-wallet.ts"
import { GeoFields } from "../profile/geo-sheet.tsx"
import { changeProfile, fetchProfileStatus, geoOf } from "../profile/profile-geo-status.tsx"
import { FALLBACK_CATALOG, fetchCatalog, shelvesOf } from "./catalog.ts"
import { CatalogView, FolderView } from "./catalog-view.tsx"
import { type Hub, isBuilt, VIEWS } from "./views.tsx"

interface Props {
  /** A change leads back to the start. */
  resetTick: number
  /**
   * Called after the stack is emptied when the chat is opened from a view or the bot manager.
   */
  onOpenChat: (chat: Chat) => void
  lockEnabled: boolean
  onLock: () => void
  /** `at`: when it was asked for, since the same product can be asked for again. */
  openRequest: { key: string; deal: number | null; at: number } | null
  manageRequest: { at: number; target: string } | null
  onRequestHandled: () => void
  onManageHandled: () => void
}

const FOLDER_PREFIX = "folder:"
/** What is known without the service isn't held back for longer. */
const PATIENCE_MS = 4000

/**
 * A single value, so one question at most is open at a time. The age question remembers the
 * product to open afterwards, the profile question whom to tell when it closes.
 */
type Question = { ask: "age"; wanted: ProductRecord } | { ask: "profile"; onClosed: () => void }

/** The "Продукты" tab: all that the service offers beside the chats, each opened on top of the catalogue. */
export function ServicesHub(props: Props) {
  const { resetTick, onOpenChat, lockEnabled, onLock, openRequest, manageRequest } = props
  const toast = useToast()
  const { botChat, openServiceChat } = useApp(({ botChat, openServiceChat }) => ({ botChat, openServiceChat }))
  // A missing flag counts as not being staff.
  const staff = useApp(({ user }) => user.staff === true)
  const { wallet, reload: reloadWallet, err } = useWallet()
  // biome-ignore lint/correctness/useExhaustiveDependencies: anew when the tab is pressed again
  const { data, error, setData } = useLoad(fetchCatalog, [resetTick])
  /** What is open, the topmost last. */
  const [stack, setStack] = useState<string[]>([])
  // Kept apart from the stack, because the manager is a sheet and leaves the view beneath it in
  // place.
  const [isManaging, setManaging] = useState(false)
  const [question, setQuestion] = useState<Question | null>(null)
  // The time goes along with the id because the escrow view uses it as its key: asking for the
  // same deal again mounts that view afresh.
  const [deal, setDeal] = useState<Hub["deal"]>({ id: null, at: 0 })

  const [isLate, setLate] = useState(false)
  // Counts from the mount and isn't started again by resetTick. The third argument of setTimeout
  // is handed to setLate as its value.
  useEffect(() => {
    const timer = setTimeout(setLate, PATIENCE_MS, true)
    return () => clearTimeout(timer)
  }, [])
  // A real answer wins even when it comes after the fallback was shown. Undefined means still
  // waiting: no error yet and less than 4000 ms gone.
  const catalog = data ?? (error || isLate ? FALLBACK_CATALOG : undefined)
  // Hidden products and those without a screen are dropped before the shelves are made, so a
  // section left with none of its products disappears too.
  const products = catalog?.products.filter((product) => !product.hidden && isBuilt(product)) ?? []
  const shelves = catalog ? shelvesOf({ ...catalog, products }) : []
  const top = stack.at(-1)

  // With ["folder:pc"] open, pushing "assistant" gives ["folder:pc", "assistant"]; pushing it
  // again returns the same array. Entries must stay unique, since they serve as React keys below.
  const push = (view: string) => setStack((old) => (old.includes(view) ? old : [...old, view]))
  const pop = () => setStack((old) => old.slice(0, -1))
  const openChat = (chat: Chat) => {
    // Emptied first, so that the person who comes back to the tab finds the catalogue and not the
    // view they left for the chat.
    setStack([])
    onOpenChat(chat)
  }
  // The service is asked for the chat only when the session doesn't hold it yet.
  const [openExchangeBot] = useAction(async () => onOpenChat(botChat ?? (await openServiceChat("exchange"))))

  // Goes by view, not by key: the fallback's "exchange" product has the view "exchange-bot" and
  // therefore opens a chat. These branches must cover each name in OUTSIDE of views.tsx, since a
  // name without a branch would be pushed and find no entry in VIEWS.
  const open = ({ view }: ProductRecord) => {
    if (view === "bots" || view === "business") setManaging(true)
    else if (view === "p2p") raise("vm:open-wallet", { p2p: "buy" })
    else if (view === "exchange-bot") void openExchangeBot()
    else push(view)
  }
  // The lock is looked at before the stage, so a locked product that is also "soon" tells of its
  // lock.
  const press = (product: ProductRecord) => {
    const { locked, stage, title } = product
    if (locked?.code === "ADULT_CONFIRM" || locked?.code === "PROFILE_INCOMPLETE") {
      setQuestion({ ask: "age", wanted: product })
    } else if (locked) toast(locked.text, "error")
    else if (stage === "soon") toast(`«${title}» скоро откроется`)
    else open(product)
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: the tab was pressed again
  useEffect(() => {
    // Stands before the effect for openRequest, and effects run in order: when a new tick and a
    // request come in the same render, the stack is cleared first and the requested view stays.
    setStack([])
    setManaging(false)
  }, [resetTick])

  // A ref, because remembering the request must not cause a render.
  const takenAt = useRef(0)
  const isLoaded = catalog !== undefined
  // biome-ignore lint/correctness/useExhaustiveDependencies: each request once, as soon as the catalogue is there
  useEffect(() => {
    // A request that comes early waits here until the catalogue or its fallback is there. The time
    // tells requests apart, so the same one isn't taken twice, while the same product asked for
    // later is.
    if (!openRequest || !isLoaded || takenAt.current === openRequest.at) return
    takenAt.current = openRequest.at
    props.onRequestHandled()
    // Set before the product opens, so the view is drawn with this deal from the start.
    setDeal({ id: openRequest.deal, at: openRequest.at })
    // Searched among the filtered products: a hidden one is reported as unavailable.
    const product = products.find(({ key }) => key === openRequest.key)
    if (!product) return toast("Этот раздел сейчас недоступен")
    // The requested product replaces what was open. Press pushes through an updater, which runs
    // after this clearing.
    setStack([])
    press(product)
  }, [openRequest, isLoaded])

  // No product of the hub has anything to manage: the request is only taken off.
  const { onManageHandled } = props
  useEffect(() => {
    if (manageRequest) onManageHandled()
  }, [manageRequest, onManageHandled])

  /** What the answer has unlocked opens at once. */
  const answered = async (wanted?: ProductRecord) => {
    setQuestion(null)
    // Locks are decided by the service, so the catalogue is fetched again. If that fails, the old
    // one stays and nothing opens.
    const next = await fetchCatalog().catch(() => null)
    if (!next) return
    setData(next)
    const product = wanted && next.products.find(({ key }) => key === wanted.key)
    // Checked on the fresh record, since the answer may have left another lock in place.
    if (product && !product.locked && product.stage !== "soon") open(product)
  }

  // The stack entry "folder:pc" matches the section with the key "pc". For such an entry VIEWS has
  // nothing, so folder and view aren't both set.
  const folder = shelves.find(({ section }) => top === FOLDER_PREFIX + section.key)
  const view = top === undefined ? undefined : VIEWS[top]
  const hub: Hub = {
    wallet,
    reloadWallet,
    deal,
    openChat,
    editProfile: (onClosed) => setQuestion({ ask: "profile", onClosed }),
    assistant: products.find(({ key }) => key === "assistant"),
    staff,
  }

  return (
    <>
      {/* Kept: coming back, the person finds the place they left. */}
      <Activity mode={top === undefined ? "visible" : "hidden"}>
        <CatalogView
          shelves={shelves}
          isLoaded={isLoaded}
          premium={wallet?.premium === true}
          onOpen={press}
          onOpenFolder={(key) => push(FOLDER_PREFIX + key)}
          onLock={lockEnabled ? onLock : undefined}
        />
      </Activity>
      {stack.map((view) => (
        <WayBack key={view} onBack={pop} />
      ))}
      {top !== undefined && (
        <Screen
          key={top}
          title={folder?.section.title ?? view?.title ?? ""}
          onBack={pop}
          bodyClass={view?.whole ? "col" : "pad"}
        >
          {folder && <FolderView shelf={folder} onOpen={press} />}
          {view && (view.paying && !wallet ? <Waiting error={err} onRetry={reloadWallet} /> : view.draw(hub))}
        </Screen>
      )}
      {isManaging && <BotManagerSheet onClose={() => setManaging(false)} onOpenChat={openChat} />}
      {question?.ask === "age" && (
        <AdultConfirmSheet
          title="Разделы 18+"
          text="Этот раздел только для совершеннолетних."
          refuse="Отмена"
          onClose={() => setQuestion(null)}
          onDone={() => void answered(question.wanted)}
        />
      )}
      {question?.ask === "profile" && (
        <ProfileSheet
          onClose={() => {
            setQuestion(null)
            // Still the question of this render: clearing the state doesn't change the value held
            // here.
            question.onClosed()
          }}
          onSaved={() => {
            // The view that asked is told first; answered then closes the sheet and, without a
            // wanted product, just refreshes the catalogue.
            question.onClosed()
            void answered()
          }}
        />
      )}
    </>
  )
}

/** The topmost of them is what "back" closes. */
function WayBack({ onBack }: { onBack: () => void }) {
  // Draws nothing and is mounted once for each stack entry, so two open views take two steps back.
  useDismiss(LEVELS.screen, onBack)
  return null
}

/** Asks the service first: the profile may have been changed elsewhere since the catalogue came. */
function ProfileSheet({ onClose, onSaved }: { onClose: () => void; onSaved: () => void }) {
  const toast = useToast()
  const { data, error, reload } = useLoad(fetchProfileStatus, [])
  return (
    <Sheet open tall title="Пол и город" onClose={onClose}>
      {data ? (
        <GeoFields
          start={geoOf(data)}
          onSave={async (geo) => {
            // If this fails, the lines after it are skipped: no success is told and the sheet
            // stays open with what was typed.
            await changeProfile(geo)
            toast("Сохранено", "success")
            onSaved()
          }}
        />
      ) : (
        <Waiting error={error} onRetry={reload} />
      )}
    </Sheet>
  )
}
