// One thing is heard at a time, whatever plays it. Calls and broadcasts are streams, and silent previews disturb nobody.

const isHeard = (media: HTMLMediaElement) => !media.paused && !media.muted && !media.srcObject

/** Pauses all that is heard, but for the one that has just begun. */
export function silence(started?: HTMLMediaElement): void {
  for (const media of document.querySelectorAll<HTMLMediaElement>("audio, video")) {
    if (media !== started && isHeard(media)) media.pause()
  }
}

function onStart({ target }: Event): void {
  const started = target as HTMLMediaElement
  // Behind the app lock nothing speaks, the next voice message neither.
  if (isHeard(started)) silence(document.body.classList.contains("vm-locked") ? undefined : started)
}

// These events don't bubble, but they can be caught on their way down.
document.addEventListener("play", onStart, true)
document.addEventListener("volumechange", onStart, true)
