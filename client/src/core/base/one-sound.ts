// One thing is heard at a time, whatever plays it. Calls are streams, and silent previews disturb nobody.

const isHeard = (media: HTMLMediaElement) => !media.paused && !media.muted && !media.srcObject

/** Pauses all that is heard, but for the one that has just begun. */
export function silence(started?: HTMLMediaElement, root: ParentNode = document): void {
  for (const media of root.querySelectorAll<HTMLMediaElement>("audio, video")) {
    if (media !== started && isHeard(media)) media.pause()
  }
}

function onStart({ target }: Event): void {
  const started = target as HTMLMediaElement
  if (!isHeard(started)) return
  silence(started)
  // Behind the app lock nothing speaks, the next voice message neither.
  if (document.body.classList.contains("vm-locked")) started.pause()
}

/** For what is not in the page, and yet plays. */
export function hearIn(root: EventTarget): void {
  // These events don't bubble, but they can be caught on their way down.
  root.addEventListener("play", onStart, true)
  root.addEventListener("volumechange", onStart, true)
}
if (typeof document !== "undefined") hearIn(document)
