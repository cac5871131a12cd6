// Writes the icons of client/src/core/ui/: `npx tsx scripts/icon-paths.ts` after a change here.
import { readFileSync, writeFileSync } from "node:fs"

/**
 * Both paths are relative, so the script has to be started from the root of the repository.
 */
const SET = "node_modules/@tabler/icons/icons/outline"
const UI = "client/src/core/ui"

/** What stands on the screens before the sign-in. All others are loaded with the signed-in client. */
const FIRST =
  "back video chat user code search close check lock download copy qr play eye eyeOff fingerprint delete refresh info " +
  "warn monitor grid pin notes key android windows apple globe megaphone"

/** Our name → its drawings in the set, or a path of our own where the set has none. */
const ICONS: Record<string, string> = {
  back: "chevron-left",
  send: "send-2",
  mic: "microphone",
  attach: "paperclip",
  phone: "phone",
  video: "video",
  camera: "camera",
  chat: "message-circle",
  wallet: "wallet",
  gift: "gift",
  exchange: "repeat",
  user: "user",
  crop: "crop",
  mapPin: "map-pin",
  chevron: "chevron-right",
  volumeOff: "volume-off",
  volume: "volume",
  headphones: "headphones",
  bluetooth: "bluetooth",
  pip: "picture-in-picture",
  chevronUp: "chevron-up",
  poll: "M6 16v-5M12 16v-11M18 16v-8M4 20h16",
  contact: "user-plus",
  circleVideo: "M3 12a9 9 0 1 0 18 0a9 9 0 1 0 -18 0M10 8.5v7l5.5 -3.5z",
  bold: "bold",
  italic: "italic",
  underline: "underline",
  strike: "strikethrough",
  code: "code",
  spoiler: "eye-off",
  cameraFlip: "camera-rotate",
  rotate: "rotate",
  flip: "flip-horizontal",
  brush: "brush",
  type: "letter-t",
  undo: "arrow-back-up",
  at: "at",
  plus: "plus",
  search: "search",
  close: "x",
  check: "check",
  checks: "checks",
  lock: "lock",
  shield: "shield",
  download: "download",
  copy: "copy",
  qr: "qrcode",
  arrowUp: "arrow-up",
  arrowDown: "arrow-down",
  more: "dots",
  play: "player-play",
  pause: "player-pause",
  file: "file",
  eye: "eye",
  eyeOff: "eye-closed",
  micOff: "microphone-off",
  videoOff: "video-off",
  trash: "trash",
  logout: "logout",
  settings: "settings",
  users: "users",
  telegram: "brand-telegram",
  whatsapp: "brand-whatsapp",
  fingerprint: "fingerprint",
  delete: "backspace",
  save: "device-floppy",
  refresh: "refresh",
  info: "info-circle",
  warn: "alert-triangle",
  clock: "clock",
  calendar: "calendar",
  monitor: "device-desktop",
  timer: "stopwatch",
  bot: "robot-face",
  star: "star",
  heart: "heart",
  coin: "M3 12a9 9 0 1 0 18 0a9 9 0 1 0 -18 0M6.5 12a5.5 5.5 0 1 0 11 0a5.5 5.5 0 1 0 -11 0M10.4 10.8l1.6 2.6l1.6 -2.6",
  dice: "dice-5",
  grid: "layout-grid",
  bell: "bell",
  bellOff: "bell-off",
  ban: "ban",
  blur: "M9 10a3 3 0 1 0 6 0a3 3 0 1 0 -6 0M7 20v-1a4 4 0 0 1 4 -4h2a4 4 0 0 1 4 4v1M4 6v.01M4 11v.01M4 16v.01M20 6v.01M20 11v.01M20 16v.01M9 4v.01M15 4v.01",
  hand: "hand-stop",
  smile: "mood-smile",
  pin: "pinned",
  image: "photo",
  mask: "M3 7.5c3 -1 6.3 -.6 9 1c2.7 -1.6 6 -2 9 -1c.2 6 -1.8 9.5 -5 9.5c-2 0 -3 -1.3 -4 -2.8c-1 1.5 -2 2.8 -4 2.8c-3.2 0 -5.2 -3.5 -5 -9.5M7 11.7c.9 -.6 1.9 -.5 2.6 .3M14.4 12c.7 -.8 1.7 -.9 2.6 -.3",
  calc: "calculator",
  notes: "file-text",
  key: "key",
  minimize: "minimize",
  expand: "arrows-diagonal",
  swap: "arrows-sort",
  android: "brand-android",
  windows: "brand-windows",
  apple: "brand-apple",
  globe: "world",
  menu: "menu-2",
  reply: "corner-up-left",
  forward: "corner-up-right",
  edit: "pencil",
  megaphone: "speakerphone",
  chart: "chart-line",
  link: "link",
  share: "share-2",
  pinOff: "pinned-off",
  archive: "archive",
  folder: "folder",
  moon: "moon",
  list: "list",
  translate: "language",
  crown: "crown",
  keyboard: "keyboard",
  keyboardOff: "keyboard-hide",
  live: "access-point",
  home: "home",
  trophy: "trophy",
  flame: "flame",
  rocket: "rocket",
  slots: "cherry",
  cards: "cards",
  sparkles: "sparkles",
  history: "history",
  medal: "medal",
  ticket: "ticket",
  target: "target-arrow",
  diamond: "diamond",
  tag: "tag",
  bolt: "bolt",
}

/**
 * Names in the set are lower case, so a capital M at the start marks a path of our own, which is
 * returned as it is. Any other value is read as a file of the set, and one that doesn't exist
 * stops the script.
 */
function drawing(source: string): string {
  if (source.startsWith("M")) return source
  const svg = readFileSync(`${SET}/${source}.svg`, "utf8")
  // The first path of each file is only its invisible frame.
  return [...svg.matchAll(/ d="([^"]+)"/g)]
    .map((match) => match[1])
    .join("")
    .replace("M0 0h24v24H0z", "")
}

/**
 * Two decimals at most and no zero before the point: 0.5 becomes .5, -0.25 becomes -.25 and 10.456
 * becomes 10.46.
 */
const short = (value: number) => String(Math.round(value * 100) / 100).replace(/^(-?)0\./, "$1.")

/** The same path in fewer characters. */
function compact(path: string): string {
  let out = ""
  // Splits the path into commands with their numbers: M6 16v-5 gives M with 6 and 16, then v with
  // -5.
  for (const [, command = "", rest = ""] of path.matchAll(/([a-z])([^a-z]*)/gi)) {
    let letter = command
    // The flags of an arc have to stand apart, as in 0 1 0, because 010 would be read as the
    // single number 10.
    let numbers = [...rest.matchAll(/-?(?:\d+\.?\d*|\.\d+)/g)].map((match) => Number(match[0]))
    // A relative line along one axis needs one number: l5 0 becomes h5 and l0 -3 becomes v-3. An
    // absolute L and an l with several pairs are left as they are.
    if (letter === "l" && numbers.length === 2) {
      if (numbers[1] === 0) [letter, numbers] = ["h", [numbers[0]!]]
      else if (numbers[0] === 0) [letter, numbers] = ["v", [numbers[1]!]]
    }
    out += letter
    numbers.forEach((number, index) => {
      const text = short(number)
      // A minus sign parts two numbers by itself, so 3 -1 6.3 -.6 shrinks to 3-1 6.3-.6.
      out += index === 0 || text.startsWith("-") ? text : ` ${text}`
    })
  }
  return out
}

const HEAD = "// Made by scripts/icon-paths.ts from the drawings of Tabler Icons (MIT licence, Paweł Kuna).\n"
/**
 * In a list, includes compares whole names. In the string itself "at" would be found inside "chat"
 * and end up among the first icons.
 */
const first = FIRST.split(" ")

function write(file: string, table: string, isMeant: (name: string) => boolean) {
  // The order of ICONS is kept, so a run without changes to the drawings writes the same file.
  const icons = Object.entries(ICONS).filter(([name]) => isMeant(name))
  const entries = icons.map(([name, source]) => `  ${name}: "${compact(drawing(source))}",\n`)
  writeFileSync(`${UI}/${file}`, `${HEAD}export const ${table} = {\n${entries.join("")}} as const\n`)
  console.log(`${file}: ${entries.length} icons`)
}
// The two conditions are opposites, so each icon goes into exactly one of the files. A new one
// lands in the second until its name is added to FIRST.
write("icon-paths.ts", "ICON_PATHS", (name) => first.includes(name))
write("more-icon-paths.ts", "MORE_ICON_PATHS", (name) => !first.includes(name))
