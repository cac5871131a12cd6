/*
 * Changes the pitch of a microphone track, or makes a robot of it, and gives a new track to send
 * instead. The sound runs from the microphone through a high-pass filter, a pitch shifter, for the
 * robot also a ring modulator with an echo, and a compressor. `createVoiceMask` keeps the context,
 * the compressor and the outgoing track for the whole life of a mask; changing the kind rebuilds
 * only the chain between microphone and compressor. Builders add their nodes to a list that the
 * caller passes in, and `release` takes that list apart. The preferred mask is kept in storage,
 * apart from any running one.
 */
import { withTimeout } from "@/core/base/async.ts"
import { readJson, writeKey } from "@/core/base/storage.ts"
import { contextClass } from "@/core/media/tone.ts"

interface MaskShape {
  id: string
  label: string
  /** Of the pitch: below 1 lowers the voice. */
  ratio: number
  /** Of a robot: the frequency that its voice is multiplied by, Hz. */
  ring?: number
  /** Of a robot: the delay of its echo, s. */
  comb?: number
}

/**
 * `as const` keeps the ids literal, and `MaskKind` is made from them. The first entry also stands
 * in for an unknown id.
 */
export const VOICE_MASKS = [
  { id: "low", label: "Низкий", ratio: 0.72 },
  { id: "high", label: "Высокий", ratio: 1.42 },
  { id: "robot", label: "Робот", ratio: 0.86, ring: 52, comb: 0.011 },
] as const satisfies MaskShape[]

export type MaskKind = (typeof VOICE_MASKS)[number]["id"]

/**
 * Ids come from storage too, so one that isn't in the list gives "low" instead of an error.
 */
const shapeOf = (id: string): MaskShape & { id: MaskKind } =>
  VOICE_MASKS.find((mask) => mask.id === id) ?? VOICE_MASKS[0]

export const voiceMaskLabel = (id: string): string => VOICE_MASKS.find((mask) => mask.id === id)?.label ?? ""

const KEY = "vm_voice_mask"

interface MaskPref {
  kind: MaskKind
  /** Put on by itself in every call. */
  always: boolean
}

/**
 * Missing or outdated storage still gives a full preference: no stored kind reads as "low", and no
 * stored `always` as false.
 */
export function getVoiceMaskPref(): MaskPref {
  const stored = readJson<Partial<MaskPref>>(KEY)
  return { kind: shapeOf(stored?.kind ?? "").id, always: Boolean(stored?.always) }
}

/**
 * Merges over what is stored, so saving only `kind` leaves `always` as it was.
 */
export function saveVoiceMaskPref(patch: Partial<MaskPref>): void {
  writeKey(KEY, JSON.stringify({ ...getVoiceMaskPref(), ...patch }))
}

export interface VoiceMask {
  /** To be sent in place of the microphone. */
  track: MediaStreamTrack
  kind: MaskKind
  set(kind: MaskKind): void
  /** The microphone stays on: it is the caller's. */
  close(): void
}

/**
 * Looks at the prototype, so no audio context is opened just to ask.
 */
export const canMaskVoice = (): boolean => typeof contextClass()?.prototype.createMediaStreamDestination === "function"

/** The time in which the delay of a pitch shifter sweeps once, s. */
const GRAIN = 0.1

interface Stage {
  input: AudioNode
  output: AudioNode
}

/**
 * One period of a curve as a looping source. It isn't started here: the caller has to start
 * sources that belong together at the same moment.
 */
function loop(context: BaseAudioContext, valueAt: (i: number) => number, length: number): AudioBufferSourceNode {
  const buffer = context.createBuffer(1, length, context.sampleRate)
  buffer.getChannelData(0).forEach((_, i, data) => {
    data[i] = valueAt(i)
  })
  const source = context.createBufferSource()
  source.buffer = buffer
  source.loop = true
  return source
}

const gainOf = (context: BaseAudioContext, value: number) => {
  const node = context.createGain()
  node.gain.value = value
  return node
}

/**
 * Reads what comes in at another speed: a delay sweeps through each grain. Of two voices, half a grain apart, one always
 * sounds while the other jumps back.
 */
function createPitchShifter(context: BaseAudioContext, ratio: number, nodes: AudioNode[]): Stage {
  const grain = Math.round(GRAIN * context.sampleRate)
  const half = Math.round((GRAIN / 2) * context.sampleRate)
  // A growing delay lowers the pitch and a shrinking one raises it, so the ramp runs up for ratios
  // below 1 and down for the others.
  const ramp = (i: number) => (ratio < 1 ? i / grain : (grain - i) / grain)
  // Zero at both ends of the grain, where the delay jumps, and 1 in the middle. The square root
  // keeps the power of the two voices together constant: a quarter into the grain both stand at
  // √0.5 ≈ 0.71, and the squares add up to 1.
  const fade = (i: number) => Math.sqrt(i < half ? i / half : Math.max(0, 1 - (i - half) / (grain - half)))
  const [input, output] = [gainOf(context, 1), gainOf(context, 1)]
  // Slightly ahead, so that every loop starts at its exact time and not whenever the audio thread
  // gets to it. A sweep and its window must stay in step, or the jump is heard.
  const start = context.currentTime + 0.03
  for (const offset of [0, GRAIN / 2]) {
    const sweep = loop(context, ramp, grain)
    // How far the delay moves within a grain. For 0.72 that is 0.28 × 0.1 = 0.028 s: the delay
    // grows by 0.28 s per second, so the sound is read at 0.72 of its speed.
    const depth = gainOf(context, Math.abs(1 - ratio) * GRAIN)
    const delay = context.createDelay(1)
    const window = loop(context, fade, grain)
    // The base must be 0, since the window is added to it.
    const voice = gainOf(context, 0)
    sweep.connect(depth).connect(delay.delayTime)
    window.connect(voice.gain)
    input.connect(delay).connect(voice).connect(output)
    sweep.start(start + offset)
    window.start(start + offset)
    nodes.push(sweep, depth, delay, window, voice)
  }
  nodes.push(input, output)
  return { input, output }
}

function createRobotStage(
  context: BaseAudioContext,
  { ring = 0, comb = 0 }: Pick<MaskShape, "ring" | "comb">,
  nodes: AudioNode[],
): Stage {
  // The sine drives this gain around 0, which multiplies the voice by it: the metallic sound of
  // ring modulation.
  const input = gainOf(context, 0)
  const sine = context.createOscillator()
  sine.frequency.value = ring
  sine.connect(input.gain)
  sine.start()
  const output = gainOf(context, 1.35)
  const delay = context.createDelay(0.05)
  delay.delayTime.value = comb
  const feedback = gainOf(context, 0.38)
  // The echo feeds itself, each round at 0.38 of the one before, so it dies away. Web Audio allows
  // such a cycle only with a delay node in it.
  delay.connect(feedback).connect(delay)
  input.connect(output)
  input.connect(delay).connect(output)
  nodes.push(input, sine, output, delay, feedback)
  return { input, output }
}

/** From the high-pass filter to the end of the effects. */
export function createMaskChain(context: BaseAudioContext, kind: string, nodes: AudioNode[]): Stage {
  const shape = shapeOf(kind)
  const filter = context.createBiquadFilter()
  filter.type = "highpass"
  // Takes out rumble below the voice before it is shifted.
  filter.frequency.value = 90
  nodes.push(filter)
  const shifter = createPitchShifter(context, shape.ratio, nodes)
  filter.connect(shifter.input)
  // Only the robot has a `ring`; the other masks end with the shifter.
  if (!shape.ring) return { input: filter, output: shifter.output }
  const robot = createRobotStage(context, shape, nodes)
  shifter.output.connect(robot.input)
  return { input: filter, output: robot.output }
}

/**
 * Sources are stopped as well as disconnected, otherwise the loops would go on running. `stop`
 * throws on a source that was never started, so builders list theirs only after starting them.
 */
function release(nodes: AudioNode[]) {
  for (const node of nodes) {
    if (node instanceof AudioScheduledSourceNode) node.stop()
    node.disconnect()
  }
}

const RESUME_MS = 1500
const WATCH_MS = 1500
/**
 * Three checks in a row without progress, about 4.5 s, count as a failure.
 */
const MOST_STALLS = 3

/** `onFail`: the sound stands still, and nobody hears the person any more. */
export async function createVoiceMask(
  micTrack: MediaStreamTrack | undefined,
  kind: MaskKind,
  { onFail }: { onFail?: () => void } = {},
): Promise<VoiceMask> {
  const Context = contextClass()
  if (!Context || !canMaskVoice() || micTrack?.readyState !== "live") {
    throw new Error("Маска голоса недоступна на этом устройстве")
  }
  const context = new Context({ latencyHint: "interactive" })
  // Without a press of the user `resume` may stay pending for good, hence the time limit. The
  // outcome is read from the state below, not from the promise.
  await withTimeout(context.resume(), RESUME_MS).catch(() => {})
  if (context.state !== "running") {
    context.close().catch(() => {})
    throw new Error("Не удалось включить маску голоса — нажмите ещё раз")
  }

  const source = context.createMediaStreamSource(new MediaStream([micTrack]))
  const destination = context.createMediaStreamDestination()
  destination.channelCount = 1
  const compressor = context.createDynamicsCompressor()
  const shape = { threshold: -14, knee: 10, ratio: 4, attack: 0.004, release: 0.2 }
  for (const [name, value] of Object.entries(shape)) compressor[name as keyof typeof shape].value = value
  compressor.connect(destination)

  let nodes: AudioNode[] = []
  let input: AudioNode | undefined
  // `nodes` is replaced before the chain is built, so the builders fill the new list and the old
  // one can be released afterwards. If building throws, `close` finds the half-built chain in
  // `nodes`.
  const build = (next: MaskKind) => {
    const oldNodes = nodes
    const oldInput = input
    nodes = []
    const chain = createMaskChain(context, next, nodes)
    chain.output.connect(compressor)
    source.connect(chain.input)
    input = chain.input
    // The new voice sounds before the old one is cut.
    if (oldInput) source.disconnect(oldInput)
    release(oldNodes)
    mask.kind = shapeOf(next).id
  }

  let isOpen = true
  const resume = () => void (isOpen && context.state !== "closed" && context.resume().catch(() => {}))
  context.onstatechange = () => context.state !== "running" && resume()
  let lastTime = context.currentTime
  let stalls = 0
  const watch = setInterval(() => {
    if (context.state !== "running") resume()
    // The state can say "running" while the clock stands still, so the clock is compared too. Any
    // progress resets the count.
    stalls = context.currentTime === lastTime ? stalls + 1 : 0
    lastTime = context.currentTime
    if (stalls < MOST_STALLS) return
    // Stops the watch first, so `onFail` is called once at most. The mask stays open: closing it
    // is left to the caller.
    clearInterval(watch)
    onFail?.()
  }, WATCH_MS)

  const mask: VoiceMask = {
    track: destination.stream.getAudioTracks()[0]!,
    kind,
    set(next) {
      // Choosing the current kind again, or any kind after `close`, does nothing. The outgoing
      // track stays the same through a change, so it needn't be replaced in the call.
      if (isOpen && next !== mask.kind) build(next)
    },
    close() {
      if (!isOpen) return
      // Set before the rest, so that the state change caused by closing doesn't resume the
      // context. A second call returns above.
      isOpen = false
      clearInterval(watch)
      release([source, ...nodes, compressor])
      mask.track.stop()
      context.close().catch(() => {})
    },
  }
  try {
    // Must come after `mask` is made, since `build` writes the kind into it.
    build(kind)
  } catch (cause) {
    mask.close()
    throw new Error("Маска голоса недоступна на этом устройстве", { cause })
  }
  return mask
}
