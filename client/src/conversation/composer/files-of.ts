/** The files of a paste or a drop. */
export function filesOf({ items }: DataTransfer): File[] {
  // A folder comes as a file that can't be read.
  const isFile = (item: DataTransferItem) => item.kind === "file" && !item.webkitGetAsEntry?.()?.isDirectory
  return [...items]
    .filter(isFile)
    .map((item) => item.getAsFile())
    .filter((file) => file !== null)
}
