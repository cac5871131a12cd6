/*
 * Builds the set of callbacks that message rows call, all bound to the open screen. They lead to
 * the screen's tools, composer and conversation, or to helpers that take the screen as an
 * argument. An action that the chat's flags rule out is undefined instead of a function that
 * refuses.
 */
import { useMemo } from "react"
import { REVIEW_MODE } from "@/core/base/config.ts"
import { raise } from "@/core/base/window-events.ts"
import { pressBotButton } from "../../model/bot-actions.ts"
import { useChat, useChatFlags, useOpenScreen } from "../../model/open-screen.ts"
import { toggleSelected } from "../../model/selection.ts"
import { toggleTranslation } from "../../model/translations.ts"
import type { RowActions } from "../../render/row-props.ts"
import { subscribeHere, unlockPost } from "../paid-posts.ts"

/** What the rows of the open chat offer: the same object until the reader's rights change. */
export function useRowActions(): RowActions {
  const screen = useOpenScreen()
  const { canWrite, isBot, isDirect, blockState } = useChatFlags()
  const canCall = isDirect && !blockState
  const canAnswer = canWrite && !isBot && !blockState
  // Reduced to a boolean, so the memo below depends on whether there are comments and not on the
  // chat record itself.
  const hasComments = useChat(({ type, comments }) => type === "channel" && Boolean(comments) && !REVIEW_MODE)
  // canWrite and blockState count only through canAnswer and canCall, so a change that leaves both
  // as they were keeps the same object. The peer to call is read when the callback runs, so the
  // chat needn't be a dependency.
  return useMemo(() => {
    const { tools, composer, conversation } = screen
    return {
      onLongPress: tools.openMenu,
      onReact: tools.react,
      onDoubleTap: isBot ? undefined : tools.love,
      onSwipeReply: canAnswer ? composer.startReply : undefined,
      onQuoteClick: tools.findMessage,
      onOpenMedia: (viewer) => tools.setState({ viewer }),
      onSelect: (message) => toggleSelected(tools, message),
      onVote: conversation.vote,
      onClosePoll: conversation.closePoll,
      onRetry: tools.retry,
      onRemove: tools.takeBack,
      onHideTranslation: (message) => void toggleTranslation(screen, message),
      onUnlock: (message) => void unlockPost(screen, message),
      onBotButton: (button, message) => pressBotButton(screen, button, message),
      onSubscribe: () => void subscribeHere(screen),
      onCallBack: canCall ? (type) => raise("vm:call-user", { user: screen.chat().peer, type }) : undefined,
      onComments: hasComments ? (post) => tools.setState({ commenting: post }) : undefined,
    }
  }, [screen, canAnswer, canCall, isBot, hasComments])
}
