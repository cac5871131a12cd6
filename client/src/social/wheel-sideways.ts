/** For the `ref` of a row that scrolls to the side: an ordinary mouse wheel knows up and down only. */
export function wheelSideways(row: HTMLElement | null) {
  const onWheel = (event: WheelEvent) => {
    if (!row || event.deltaX !== 0 || event.ctrlKey) return
    const before = row.scrollLeft
    row.scrollLeft += event.deltaY
    // At its end the page around it goes on.
    if (row.scrollLeft !== before) event.preventDefault()
  }
  row?.addEventListener("wheel", onWheel, { passive: false })
  return () => row?.removeEventListener("wheel", onWheel)
}
