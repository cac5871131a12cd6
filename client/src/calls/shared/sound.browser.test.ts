/*
 * Checks the voice masks and the noise suppressor with real Web Audio in a browser. The mask test
 * renders a tone offline and finds the strongest frequency in the result. The suppressor test
 * builds a microphone out of oscillators and noise, makes the download fail, then stall, then
 * arrive, and compares the loudness of the raw and the denoised track. Its steps depend on their
 * order, since the suppressor's loading state lives on between the calls.
 */
import { expect, test, vi } from "vitest"
import { userEvent } from "vitest/browser"
import { applyNoiseSuppression } from "./noise-suppression.ts"
import { createMaskChain } from "./voice-mask.ts"

const RATE = 48_000

// The expected pitch is the tone times the ratio of the mask: 150 × 0.72 = 108 and 150 × 1.42 =
// 213.
test.each([
  { kind: "low", pitch: 108 },
  { kind: "high", pitch: 213 },
])("the mask $kind moves the voice", async ({ kind, pitch }) => {
  const context = new OfflineAudioContext(1, 2 * RATE, RATE)
  const tone = new OscillatorNode(context, { frequency: 150 })
  const { input, output } = createMaskChain(context, kind, [])
  tone.connect(input)
  output.connect(context.destination)
  tone.start()
  // Drops the first second, in which the shifter's loops start and the filter settles. One second
  // is left, 48,000 samples.
  const samples = (await context.startRendering()).getChannelData(0).slice(RATE)
  // The strength of one frequency: a single term of a Fourier transform. Taking cosine and sine
  // together makes the phase of the tone irrelevant.
  const levelOf = (frequency: number) => {
    let [re, im] = [0, 0]
    samples.forEach((sample, i) => {
      const angle = (2 * Math.PI * frequency * i) / RATE
      re += sample * Math.cos(angle)
      im += sample * Math.sin(angle)
    })
    return Math.hypot(re, im)
  }
  const levels = Array.from({ length: 250 }, (_, i) => levelOf(i))
  // The index is the frequency in Hz. The shifter repeats every 0.1 s, so its output falls on
  // steps of 10 Hz from 150: the nearest are 110 and 210, not 108 and 213, hence the tolerance.
  expect(Math.abs(levels.indexOf(Math.max(...levels)) - pitch)).toBeLessThan(6)
})

/** Somebody beside a fan. */
function openMicrophone(context: AudioContext) {
  const noise = context.createBuffer(1, 4 * RATE, RATE)
  noise.getChannelData(0).forEach((_, i, data) => {
    data[i] = Math.random() - 0.5
  })
  const fan = new AudioBufferSourceNode(context, { buffer: noise, loop: true })
  const throat = new OscillatorNode(context, { type: "sawtooth", frequency: 130 })
  const syllables = new OscillatorNode(context, { frequency: 4 })
  // The 4 Hz sine is added to this gain, so the base of 0 lets the voice swell and fade like
  // syllables.
  const mouth = new GainNode(context, { gain: 0 })
  // Silent until the test raises the gain, which it gets back as `speech`.
  const speech = new GainNode(context, { gain: 0 })
  const microphone = context.createMediaStreamDestination()
  fan
    .connect(new BiquadFilterNode(context, { frequency: 800 }))
    .connect(new GainNode(context, { gain: 0.5 }))
    .connect(microphone)
  // Three resonances cut out of the sawtooth's overtones make it resemble a vowel.
  for (const frequency of [600, 1100, 2500]) {
    throat.connect(new BiquadFilterNode(context, { type: "bandpass", frequency, Q: 6 })).connect(mouth)
  }
  syllables.connect(mouth.gain)
  mouth.connect(speech).connect(microphone)
  for (const source of [fan, throat, syllables]) source.start()
  return { stream: microphone.stream, speech: speech.gain }
}

/**
 * Gives a function that reads the root mean square of the latest 32,768 samples, about 0.68 s.
 * That spans more than two syllables, so the pauses between them hardly move the result.
 */
function meter(context: AudioContext, track: MediaStreamTrack) {
  const node = new AnalyserNode(context, { fftSize: 32_768 })
  context.createMediaStreamSource(new MediaStream([track])).connect(node)
  const samples = new Float32Array(node.fftSize)
  return () => {
    node.getFloatTimeDomainData(samples)
    return Math.sqrt(samples.reduce((sum, sample) => sum + sample ** 2, 0) / samples.length)
  }
}

test("a fan isn't heard, whoever speaks is; without the suppressor the call has its microphone", async () => {
  // Browsers let a page make a sound only after a press.
  await userEvent.click(document.documentElement)
  const context = new AudioContext({ sampleRate: RATE })
  const { stream, speech } = openMicrophone(context)
  const raw = stream.getAudioTracks()[0]!
  // Taken before the spy is set, so that the real download can still be made later.
  const load = window.fetch.bind(window)
  const fetched = vi.spyOn(window, "fetch")
  vi.spyOn(console, "warn").mockImplementation(() => {})

  // A page with status 200 passes for a download, but doesn't compile as WebAssembly; the stream
  // must keep its raw track.
  fetched.mockImplementation(async () => new Response("<!doctype html>"))
  await applyNoiseSuppression(stream)
  expect(stream.getAudioTracks()).toEqual([raw])

  let arrive = () => {}
  const arrived = new Promise<void>((resolve) => {
    arrive = resolve
  })
  // The files are held back until `arrive` is called, so this attempt runs out of patience. The
  // loading itself goes on and serves a later attempt.
  fetched.mockImplementation((...request) => arrived.then(() => load(...request)))
  await applyNoiseSuppression(stream)
  expect(stream.getAudioTracks()).toEqual([raw])

  arrive()
  await vi.waitFor(async () => expect((await applyNoiseSuppression(stream)).getAudioTracks()).not.toEqual([raw]))
  const clean = stream.getAudioTracks()[0]!
  const [before, after] = [raw, clean].map((track) => meter(context, track)) as [() => number, () => number]
  speech.value = 1.5
  // Polled, because the meters still hold sound from before the change of gain.
  await expect.poll(() => after() / before()).toBeGreaterThan(0.7)
  speech.value = 0
  await expect.poll(() => after() / before()).toBeLessThan(0.1)

  // The denoised track owns the microphone, so stopping it must end the raw one too.
  clean.stop()
  expect(raw.readyState).toBe("ended")
  await context.close()
})
