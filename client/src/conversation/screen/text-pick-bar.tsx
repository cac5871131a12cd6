/** Stands above the composer while words of a message are being selected. */
export function TextPickBar() {
  return null
}
