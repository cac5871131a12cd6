import { type RefObject, useEffect, useState } from "react"

type Tell = (isNear: boolean) => void

interface Watch {
  observer: IntersectionObserver
  elements: Map<Element, Tell>
}

/** One observer for all elements of a list: thousands of them would take their time at every scroll. */
const watches = new Map<Element | null, Map<number, Watch>>()

function watchFor(box: Element | null, margin: number): Watch {
  const ofBox = watches.get(box) ?? new Map<number, Watch>()
  watches.set(box, ofBox)
  let watch = ofBox.get(margin)
  if (!watch) {
    const elements = new Map<Element, Tell>()
    const look: IntersectionObserverCallback = (entries) => {
      for (const { target, isIntersecting } of entries) elements.get(target)?.(isIntersecting)
    }
    watch = { elements, observer: new IntersectionObserver(look, { root: box, rootMargin: `${margin}px` }) }
    ofBox.set(margin, watch)
  }
  return watch
}

/** Tells whenever the element comes within the margin (px) of what is seen of the box, or leaves it. */
export function watchNear(element: Element, box: Element | null, margin: number, tell: Tell): () => void {
  if (typeof IntersectionObserver === "undefined") {
    tell(true)
    return () => {}
  }
  const watch = watchFor(box, margin)
  watch.elements.set(element, tell)
  watch.observer.observe(element)
  return () => {
    watch.elements.delete(element)
    watch.observer.unobserve(element)
    if (watch.elements.size > 0) return
    watch.observer.disconnect()
    watches.get(box)?.delete(margin)
    if (watches.get(box)?.size === 0) watches.delete(box)
  }
}

/** Whether the element is within the margin (px) of what is seen of the list around it. `box`: the selector of that list. */
export function useNearby(ref: RefObject<Element | null>, margin: number, box: string): boolean {
  const [near, setNear] = useState(false)
  useEffect(() => {
    const element = ref.current
    return element ? watchNear(element, element.closest(box), margin, setNear) : undefined
  }, [ref, margin, box])
  return near
}
