/*
 * Holds the emoji of the picker by category, split once when the module loads, and the list of
 * recent picks in the device's storage. Noting a pick reads the list, puts the emoji in front and
 * writes it back.
 */
import { readJson, writeKey } from "@/core/base/storage.ts"

/** Into what a person sees as one character each, without blanks. */
export function splitGraphemes(text: string): string[] {
  // Without Intl.Segmenter the text is split by code point. U+FE0F goes first, as it would else
  // become an invisible entry after ❤.
  const parts =
    "Segmenter" in Intl
      ? Array.from(new Intl.Segmenter("ru", { granularity: "grapheme" }).segment(text), ({ segment }) => segment)
      : [...text.replaceAll("\uFE0F", "")]
  return parts.filter((part) => part.trim())
}

const category = (name: string, emoji: string) => ({ name, emoji: splitGraphemes(emoji) })

export const EMOJI_CATEGORIES = [
  category(
    "Смайлы",
    "😀😃😄😁😆😅🤣😂🙂🙃😉😊😇🥰😍🤩😘😗😚😙😋😛😜🤪😝🤑🤗🤭🤫🤔🤐🤨😐😑😶😏😒🙄😬🤥😌😔😪🤤😴😷🤒🤕🤢🤮🥵🥶🥴😵🤯🤠🥳😎🤓🧐😕😟🙁😮😯😲😳🥺😦😧😨😰😥😢😭😱😖😣😞😓😩😫🥱😤😡😠🤬😈👿💀☠️💩🤡👹👺👻👽👾🤖😺😸😹😻😼😽🙀😿😾",
  ),
  category("Жесты", "👋🤚🖐✋🖖👌🤌🤏✌️🤞🤟🤘🤙👈👉👆🖕👇☝️👍👎✊👊🤛🤜👏🙌👐🤲🤝🙏✍️💅🤳💪🦾🦵🦶👂🦻👃🧠👀👁👅👄💋🫶"),
  category("Сердца", "❤️🧡💛💚💙💜🖤🤍🤎💔❣️💕💞💓💗💖💘💝💟♥️🔥✨⭐🌟💫💥💯💢💦💨🕳💬💭💤"),
  category(
    "Животные",
    "🦎🐍🐊🐢🐸🐶🐱🐭🐹🐰🦊🐻🐼🐨🐯🦁🐮🐷🐵🙈🙉🙊🐔🐧🐦🐤🦆🦅🦉🐺🐴🦄🐝🐛🦋🐌🐞🐙🦑🦀🐬🐳🦈🐘🦒🦓🌵🌲🌴🌱🍀🌸🌹🌻🌞🌙⚡❄️🌈☀️",
  ),
  category(
    "Еда",
    "🍏🍎🍐🍊🍋🍌🍉🍇🍓🍒🍑🥭🍍🥥🥝🍅🥑🍆🌶🥕🌽🥔🍞🧀🥚🍳🥓🥩🍗🍔🍟🍕🌭🥪🌮🌯🍝🍜🍣🍤🍩🍪🎂🍰🧁🍫🍬🍭☕🍵🥤🍺🍻🥂🍷🥃🍸🍹🍾",
  ),
  category(
    "Разное",
    "⚽🏀🏈⚾🎾🏐🎱🏓🥊🏆🥇🎮🎲🎯🎳🎸🎤🎧🎬🚗🚕🏎🚓🚑🚀✈️🛸🚁⛵🏠🏢🏝💻📱⌚📷💡💰💵💶💸💳🪙💎🔑🔒🔓🛡⚔️🎁🎉🎊📌📎✂️📝📅📈📉✅❌❓❗⚠️🚫💤🆗🆕🆘🇷🇺🇺🇦🇬🇪🇰🇿🇺🇸",
  ),
]

const RECENT_KEY = "vm_emoji_recent"
const RECENT_MAX = 24

/** Newest first. They belong to the device: whoever signs in next finds them too. */
export function readRecentEmoji(): string[] {
  const kept = readJson<unknown>(RECENT_KEY)
  // Storage may hold anything: what is no list counts as empty, and entries that are no strings
  // are dropped.
  return Array.isArray(kept) ? kept.filter((emoji) => typeof emoji === "string").slice(0, RECENT_MAX) : []
}

export function noteRecentEmoji(emoji: string): void {
  // Taken out before it is put in front, so a repeated pick moves up instead of appearing twice;
  // beyond 24 the oldest falls off.
  const others = readRecentEmoji().filter((other) => other !== emoji)
  writeKey(RECENT_KEY, JSON.stringify([emoji, ...others].slice(0, RECENT_MAX)))
}
