interface PickOptions {
  multiple?: boolean
  /** A phone opens its camera in place of the gallery. */
  capture?: "environment"
}

/** Asks the system for files; none when the person thinks better of it. */
export function pickFiles(accept: string, { multiple = true, capture }: PickOptions = {}): Promise<File[]> {
  const input = document.createElement("input")
  input.type = "file"
  input.accept = accept
  input.multiple = multiple
  if (capture) input.setAttribute("capture", capture)
  input.hidden = true
  // Some phones tell nothing of an input outside the page.
  document.body.append(input)
  return new Promise((resolve) => {
    const finish = () => {
      input.remove()
      resolve([...(input.files ?? [])])
    }
    input.addEventListener("change", finish)
    input.addEventListener("cancel", finish)
    input.click()
  })
}
