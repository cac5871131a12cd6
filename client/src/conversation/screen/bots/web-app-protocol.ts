export const WEBAPP_THEME = {
  bg_color: "#0d130f",
  secondary_bg_color: "#131c16",
  section_bg_color: "#131c16",
  header_bg_color: "#0d130f",
  bottom_bar_bg_color: "#0d130f",
  text_color: "#e8efe9",
  hint_color: "#93a497",
  subtitle_text_color: "#93a497",
  section_header_text_color: "#93a497",
  section_separator_color: "#1f2c24",
  link_color: "#4ea1ff",
  button_color: "#2fb457",
  button_text_color: "#04160a",
  accent_text_color: "#2fb457",
  destructive_text_color: "#e5484d",
}

const VERSION = "7.10"
const PLATFORM = "weba"

/** A message in either direction. */
export interface WebAppEvent {
  eventType: string
  eventData: Record<string, unknown>
}

export interface MainButton {
  text: string
  color?: string
  text_color?: string
  is_active?: boolean
  is_progress_visible?: boolean
}

export interface Popup {
  title: string
  message: string
  buttons: { id: string; type: string; text: string }[]
}

const wordsOf = (value: unknown) => (typeof value === "string" ? value : "")

/** A page may send anything, and what is no text can't be drawn. */
export const mainButtonOf = (data: Record<string, unknown>): MainButton => ({ ...data, text: wordsOf(data.text) })

export function popupOf({ title, message, buttons }: Record<string, unknown>): Popup {
  const given: Partial<Popup["buttons"][number]>[] = Array.isArray(buttons) ? buttons.filter(Boolean) : []
  return {
    title: wordsOf(title),
    message: wordsOf(message),
    buttons: given.map(({ id, type, text }) => ({
      id: wordsOf(id),
      type: wordsOf(type) || "default",
      text: wordsOf(text),
    })),
  }
}

/** The page finds who opened it behind the "#", which its server never sees. */
export function frameAddress(url: string, initData: string, startParam?: string): string {
  const address = new URL(url)
  address.hash = new URLSearchParams({
    tgWebAppData: initData,
    tgWebAppVersion: VERSION,
    tgWebAppPlatform: PLATFORM,
    tgWebAppThemeParams: JSON.stringify(WEBAPP_THEME),
    ...(startParam && { tgWebAppStartParam: startParam }),
  }).toString()
  return address.href
}

export function readEvent(message: unknown): WebAppEvent | null {
  let event = message
  if (typeof message === "string") {
    try {
      event = JSON.parse(message)
    } catch {
      return null
    }
  }
  const { eventType, eventData } = (event ?? {}) as Partial<WebAppEvent>
  if (typeof eventType !== "string") return null
  return { eventType, eventData: typeof eventData === "object" && eventData !== null ? eventData : {} }
}

type ThemeColor = keyof typeof WEBAPP_THEME

/** Any other way to write a colour would leave `inkOn` in the dark, and the page could hide whose it is. */
export function colorOf({ color, color_key }: Record<string, unknown>, otherwise: ThemeColor): string {
  if (typeof color === "string" && /^#[\da-f]{6}$/i.test(color)) return color
  return Object.hasOwn(WEBAPP_THEME, String(color_key))
    ? WEBAPP_THEME[color_key as ThemeColor]
    : WEBAPP_THEME[otherwise]
}

/** What can be read on a colour that a page has chosen, "#rrggbb". */
export function inkOn(color: string): string {
  const [red = 0, green = 0, blue = 0] = (color.match(/[\da-f]{2}/gi) ?? []).map((part) => Number.parseInt(part, 16))
  const isLight = red * 0.3 + green * 0.59 + blue * 0.11 > 140
  return isLight ? WEBAPP_THEME.button_text_color : WEBAPP_THEME.text_color
}

export const publicLink = (path: string) => `https://t.me${path.startsWith("/") ? "" : "/"}${path}`

const NO_INSETS = { top: 0, bottom: 0, left: 0, right: 0 }

/** What is always answered the same, most of it with a no. */
export function plainAnswer(
  eventType: string,
  { req_id, slug }: Record<string, unknown>,
): [event: string, data?: unknown] | undefined {
  switch (eventType) {
    case "iframe_ready":
      return ["set_custom_style"]
    case "web_app_request_theme":
      return ["theme_changed", { theme_params: WEBAPP_THEME }]
    case "web_app_request_safe_area":
      return ["safe_area_changed", NO_INSETS]
    case "web_app_request_content_safe_area":
      return ["content_safe_area_changed", NO_INSETS]
    case "web_app_request_write_access":
      return ["write_access_requested", { status: "allowed" }]
    case "web_app_request_phone":
      return ["phone_requested", { status: "cancelled" }]
    case "web_app_read_text_from_clipboard":
      return ["clipboard_text_received", { req_id, data: null }]
    case "web_app_invoke_custom_method":
      return ["custom_method_invoked", { req_id, error: "UNSUPPORTED" }]
    case "web_app_open_invoice":
      return ["invoice_closed", { slug, status: "cancelled" }]
    case "web_app_open_scan_qr_popup":
      return ["scan_qr_popup_closed"]
    case "web_app_biometry_get_info":
      return ["biometry_info_received", { available: false }]
    case "web_app_check_location":
      return ["location_checked", { available: false }]
    case "web_app_check_home_screen":
      return ["home_screen_checked", { status: "unsupported" }]
    case "web_app_request_fullscreen":
      return ["fullscreen_failed", { error: "UNSUPPORTED" }]
  }
}
