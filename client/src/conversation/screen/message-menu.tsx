/** The menu of the pressed message with the sheets that it opens; mounted once in the screen. */
export function MessageMenu() {
  return null
}
