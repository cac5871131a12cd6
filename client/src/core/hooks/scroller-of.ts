/** What scrolls the element; null: the page itself. */
export function scrollerOf(element: Element | null): Element | null {
  if (!element || element === document.body) return null
  return /auto|scroll/.test(getComputedStyle(element).overflow) ? element : scrollerOf(element.parentElement)
}
