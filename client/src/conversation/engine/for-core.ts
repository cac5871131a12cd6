// What core and the shell need of the conversation before any chat is open.
export { mapMessage } from "../shared/decode.ts"
export { addToDraft, forgetEdit } from "../shared/drafts.ts"
export { setPendingJump } from "../shared/pending-jump.ts"
export { previewText } from "../shared/preview-text.ts"
export { sendLateMoney } from "./late-money.ts"
export { flushOutbox } from "./outbox.ts"
export { hasUnsent } from "./outbox-store.ts"
export { forgetSends } from "./sealed-send.ts"
