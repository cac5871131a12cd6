import type { FormEvent } from "react"

/** The `onSubmit` of a form that the page deals with itself: by itself the browser would load another page. */
export const inPage = (submit: () => unknown) => (event: FormEvent) => {
  event.preventDefault()
  submit()
}
