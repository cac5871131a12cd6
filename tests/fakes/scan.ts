/** A white sheet of 42 by 60 dots with a black bar near its top, as scanners pack them (JPEG 2000). */
const SHEET =
  "AAAADGpQICANCocKAAAAFGZ0eXBqcDIgAAAAAGpwMiAAAABDanAyaAAAABZpaGRyAAAAPAAAACoAAgcHAAAAAAAPY29scgEAAAAAABEAAAAWY2RlZgACAAAAAAABAAEAAQAAAAAA+WpwMmP/T/9RACwAAAAAACoAAAA8AAAAAAAAAAAAAAAqAAAAPAAAAAAAAAAAAAIHAQEHAQH/UgAMAAAAAQAFBAQAAf9cABNAQEhIUEhIUEhIUEhIUEhIUP9kACUAAUNyZWF0ZWQgYnkgT3BlbkpQRUcgdmVyc2lvbiAyLjUuMP+QAAoAAAAAAHUAAf+Tz4wgAiE+jM+kGAHKv8fYBz5QkfeBgAb+Dw5Mb2QHvb2Az4RZ8AscGBvRr2MZFuYqxpgcskWAxJPgKA5CLl8c/tLuEv3VF/K2gM6NOHAZ4+YfSv0g3ebbF1K0gKcSLkMn8T2JlsTGgP/Z"

export const pdfStream = (entries: string, content: string) =>
  `<< ${entries} /Length ${content.length} >>\nstream\n${content}\nendstream`

/** Every page draws `content`. `resources`: what that names; `more`: the objects from number 5 on that these lead to. */
export function makePdf(content: string, resources: string, more: string[], pages = 1): Uint8Array<ArrayBuffer> {
  const first = more.length + 5
  const kids = Array.from({ length: pages }, (_, index) => `${index + first} 0 R`)
  const objects = [
    "<< /Type /Catalog /Pages 2 0 R >>",
    `<< /Type /Pages /Count ${pages} /Kids [${kids.join(" ")}] /MediaBox [0 0 595 842] /Resources 3 0 R >>`,
    `<< ${resources} >>`,
    pdfStream("", content),
    ...more,
    ...kids.map(() => "<< /Type /Page /Parent 2 0 R /Contents 4 0 R >>"),
  ]
  let file = "%PDF-1.7\n"
  const places = objects.map((object, index) => {
    const at = file.length
    file += `${index + 1} 0 obj\n${object}\nendobj\n`
    return `${String(at).padStart(10, "0")} 00000 n \n`
  })
  const end = `<< /Size ${places.length + 1} /Root 1 0 R >>\nstartxref\n${file.length}\n%%EOF`
  file += `xref\n0 ${places.length + 1}\n0000000000 65535 f \n${places.join("")}trailer\n${end}`
  return Uint8Array.from(file, (letter) => letter.charCodeAt(0))
}

/** A scanned document: every page shows the same sheet. */
export function scannedPdf(pages: number): Uint8Array<ArrayBuffer> {
  const image =
    "/Type /XObject /Subtype /Image /Width 42 /Height 60 /ColorSpace /DeviceGray /BitsPerComponent 8 /Filter /JPXDecode"
  return makePdf("q 595 0 0 842 0 0 cm /S Do Q", "/XObject << /S 5 0 R >>", [pdfStream(image, atob(SHEET))], pages)
}
