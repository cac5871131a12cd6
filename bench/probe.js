// Runs in every page before its own scripts.
{
  /** Looks in every frame before it is painted; returns the time at which the first one that fits was painted. */
  const painted = (fits) =>
    new Promise((done) => {
      const { port1, port2 } = new MessageChannel()
      port1.onmessage = () => done(performance.now())
      const look = () => (fits() ? port2.postMessage(0) : requestAnimationFrame(look))
      requestAnimationFrame(look)
    })
  const next = (event) => new Promise((done) => addEventListener(event, done, { capture: true, once: true }))
  const isSeen = (selector) => document.querySelector(selector)?.checkVisibility() === true

  const tasks = []
  const watcher = new PerformanceObserver((list) => tasks.push(...list.getEntries()))
  watcher.observe({ type: "longtask", buffered: true })

  const keys = []
  const probe = {
    /** When each of them was first seen: milliseconds since the navigation. */
    seen: {},
    watchFor(...selectors) {
      for (const selector of selectors) probe.seen[selector] = painted(() => isSeen(selector))
    },

    /** The longest task that began since then; those under 50 ms count as none. */
    longestTask(since = 0) {
      tasks.push(...watcher.takeRecords())
      return Math.max(0, ...tasks.filter(({ startTime }) => startTime >= since).map(({ duration }) => duration))
    },

    /** Frames from the next click to the one that shows it. */
    async framesAfterClick(selector) {
      await next("click")
      let frames = 0
      await painted(() => {
        frames++
        return isSeen(selector)
      })
      return frames
    },

    /** The next click, and a text at the end of the page's messages: milliseconds since 1970. */
    clicked: async () => performance.timeOrigin + (await next("click")).timeStamp,
    told: async (text) => {
      const last = () => [...document.querySelectorAll("[id^=msg-]")].at(-1)
      return performance.timeOrigin + (await painted(() => last()?.textContent.includes(text)))
    },

    /** From each key press to the frame that shows it. */
    keys,
    watchKeys() {
      const watch = async ({ timeStamp }) => keys.push((await painted(() => true)) - timeStamp)
      addEventListener("keydown", watch, true)
    },

    /** The length of each frame while a list is scrolled upwards, by a part of its height in each of them. */
    scrollFrames: (selector, part = 1, most = Infinity) =>
      new Promise((done) => {
        const box = document.querySelector(selector)
        const frames = []
        let last
        const move = (now) => {
          if (last !== undefined) frames.push(now - last)
          last = now
          const before = box.scrollTop
          box.scrollTop = before - part * box.clientHeight
          if (box.scrollTop === before || frames.length >= most) done(frames)
          else requestAnimationFrame(move)
        }
        requestAnimationFrame(move)
      }),
  }
  window.probe = probe
}
