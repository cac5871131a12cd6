/** An SVG is drawn by what it tells: one of 1 kB can keep the page busy for good. Under another type it isn't drawn. */
export const withoutSvg = (file: Blob): Blob =>
  /svg/i.test(file.type) ? file.slice(0, file.size, "application/octet-stream") : file

/** The address under which the page shows a file that somebody else may have made. */
export const objectUrl = (file: Blob): string => URL.createObjectURL(withoutSvg(file))
