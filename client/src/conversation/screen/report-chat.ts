import { reportTargetForChat } from "@/social/shared/report-target.ts"
import type { OpenScreen } from "../model/open-screen.ts"

/** Opens the complaint about the whole chat, with what was said last. */
export function reportChat({ app, chat, conversation, tools }: OpenScreen): void {
  const { messages } = conversation.getState()
  tools.setState({ reporting: reportTargetForChat(chat(), messages, app.getState().user.id) })
}
