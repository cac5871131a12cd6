import { createVoiceMask, type MaskKind, type VoiceMask } from "@/calls/shared/voice-mask.ts"
import { runSerial, withTimeout } from "@/core/base/async.ts"
import { type Recording, recordStream } from "@/core/media/record-stream.ts"

export interface VoiceRecording extends Recording {
  /** Changes the voice from now on. Where it fails, the own voice is recorded. */
  setMask(kind: MaskKind | null): Promise<void>
  /** False when the mask that was asked for could not be put on. */
  isMasked: boolean
}

interface Options {
  mask: MaskKind | null
  /** The mask has stopped working: from now on it is the own voice. */
  onMaskLost: () => void
  /** Asked once the microphone is there: the person may have let go. */
  isWanted: () => boolean
}

/** Records the microphone, or what a mask makes of it. Null when nobody wants it any more. */
export async function recordVoice({ mask, onMaskLost, isWanted }: Options): Promise<VoiceRecording | null> {
  const audio = { echoCancellation: true, noiseSuppression: true }
  const stream = await navigator.mediaDevices.getUserMedia({ audio })
  const mix = isWanted() ? await openRecordingMix(stream, onMaskLost) : null
  const release = () => {
    mix?.close()
    for (const track of stream.getTracks()) track.stop()
  }
  try {
    const isMasked = await (mix?.setMask(mask) ?? Promise.resolve()).then(
      () => mix !== null || mask === null,
      () => false,
    )
    if (isWanted()) {
      const recording = recordStream(mix?.stream ?? stream, "voice", { audioBitsPerSecond: 24_000 })
      void recording.ended.then(release)
      // Taken away, the microphone ends the recording; the mix would go on in silence.
      for (const track of stream.getTracks()) track.onended = recording.drop
      const setMask = async (kind: MaskKind | null) => {
        if (!mix) throw new Error("Маска голоса недоступна на этом устройстве")
        await mix.setMask(kind)
      }
      return Object.assign(recording, { setMask, isMasked })
    }
  } catch (error) {
    release()
    throw error
  }
  release()
  return null
}

/** A stream whose voice can be changed while it is recorded; null where the page can't make a sound now. */
async function openRecordingMix(stream: MediaStream, onMaskLost: () => void) {
  if (typeof AudioContext !== "function") return null
  const context = new AudioContext()
  await withTimeout(context.resume(), 1500).catch(() => {})
  if (context.state !== "running") {
    void context.close()
    return null
  }
  const output = context.createMediaStreamDestination()
  const microphone = context.createMediaStreamSource(stream)
  microphone.connect(output)
  // Two quick changes one after the other: both voices would be heard at once.
  const inTurn = runSerial()
  let mask: VoiceMask | null = null
  let masked: AudioNode | null = null
  let isOpen = true

  const ownVoice = () => {
    masked?.disconnect()
    mask?.close()
    mask = null
    masked = null
    microphone.connect(output)
  }

  return {
    stream: output.stream,
    setMask: (kind: MaskKind | null) =>
      inTurn(async () => {
        if (!isOpen) return
        if (!kind) return ownVoice()
        if (mask) return mask.set(kind)
        // Not a word in the own voice while the mask is being made.
        microphone.disconnect()
        try {
          const made = await createVoiceMask(stream.getAudioTracks()[0], kind, {
            onFail() {
              if (!isOpen || mask !== made) return
              ownVoice()
              onMaskLost()
            },
          })
          if (!isOpen) return made.close()
          mask = made
          masked = context.createMediaStreamSource(new MediaStream([made.track]))
          masked.connect(output)
        } catch (error) {
          if (isOpen) ownVoice()
          throw error
        }
      }),
    close() {
      isOpen = false
      mask?.close()
      void context.close().catch(() => {})
    },
  }
}
