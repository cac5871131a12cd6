/** A file to be fetched. */
interface Turn {
  /** Where it will be shown, when that is near the window. */
  near?: Element
  isVideo: boolean
  signal: AbortSignal
  begin: () => void
}

/** More of them would share a slow line, and all come late. */
const AT_ONCE = 2
/** The other place stays free for pictures that come into sight. */
const AT_ONCE_UNSEEN = 1
/** All seem far away until the browser has told what is near. */
const FAR_PAUSE_MS = 300

let running = 0
let near: Turn[] = []
/** What is drawn but far away. The newest stand at the end, and go first. */
const far = { pictures: [] as Turn[], videos: [] as Turn[] }

const isWanted = ({ signal }: Turn) => !signal.aborted

function fromMiddle({ near }: Turn): number {
  const { top, bottom } = near!.getBoundingClientRect()
  return Math.abs(top + bottom - innerHeight)
}

function nextNear(): Turn | undefined {
  near = near.filter(isWanted)
  const pictures = near.filter(({ isVideo }) => !isVideo)
  const candidates = pictures.length ? pictures : running < AT_ONCE_UNSEEN ? near : []
  if (candidates.length < 2) return candidates[0]
  const ways = candidates.map(fromMiddle)
  return candidates[ways.indexOf(Math.min(...ways))]
}

function nextFar(): Turn | undefined {
  if (running >= AT_ONCE_UNSEEN) return undefined
  for (const line of [far.pictures, far.videos]) {
    while (line.length) {
      const turn = line.pop()!
      if (isWanted(turn)) return turn
    }
  }
  return undefined
}

function beginNext(): void {
  while (running < AT_ONCE) {
    const turn = nextNear() ?? nextFar()
    if (!turn) return
    near = near.filter((other) => other !== turn)
    running++
    turn.begin()
  }
}

/** Runs a job that fetches a file: a few at a time, what is seen first, pictures before videos. */
export async function takeTurn<T>(turn: Omit<Turn, "begin">, job: () => Promise<T>): Promise<T> {
  await new Promise<void>((begin, giveUp) => {
    const line = turn.near ? near : turn.isVideo ? far.videos : far.pictures
    line.push({ ...turn, begin })
    turn.signal.addEventListener("abort", () => giveUp(turn.signal.reason), { once: true })
    // Of many that are drawn together all are in line before the first one begins.
    if (turn.near) queueMicrotask(beginNext)
    else setTimeout(beginNext, FAR_PAUSE_MS)
  })
  try {
    return await job()
  } finally {
    running--
    beginNext()
  }
}
