// One thing is heard at a time, whatever plays it. Calls and broadcasts are streams, and silent previews disturb nobody.

const isHeard = (media: HTMLMediaElement) => !media.paused && !media.muted && !media.srcObject

function pauseOthers({ target }: Event): void {
  const started = target as HTMLMediaElement
  if (!isHeard(started)) return
  for (const other of document.querySelectorAll<HTMLMediaElement>("audio, video")) {
    if (other !== started && isHeard(other)) other.pause()
  }
}

// These events don't bubble, but they can be caught on their way down.
document.addEventListener("play", pauseOthers, true)
document.addEventListener("volumechange", pauseOthers, true)

export {}
