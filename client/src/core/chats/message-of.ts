import type { Message, MessageReply } from "@contract/message.ts"
import { ApiError, NO_ANSWER } from "../net/transport.ts"

/** Without a message the service hasn't answered: what was sent must not be given up for it. */
export function messageOf({ message }: Partial<MessageReply>): Message {
  if (typeof message?.id !== "number") throw new ApiError(NO_ANSWER)
  return message
}
