import { runSerial } from "@/core/base/async.ts"
import { listen } from "@/core/base/window-events.ts"
import {
  createVoiceMask,
  getVoiceMaskPref,
  type MaskKind,
  saveVoiceMaskPref,
  type VoiceMask,
} from "../shared/voice-mask.ts"
import { blurCameraTrack, isBlurred } from "./blur.ts"
import { facingOf, flipCamera, getCallMedia, mediaErrorText, openCamera } from "./call-media.ts"

/** Of one's own media, as the call screens show it. */
export interface CaptureState {
  muted: boolean
  camOff: boolean
  screen?: boolean
  voiceMask?: MaskKind | null
  /** Why the mask was dropped. */
  maskError?: string | null
}

export interface CaptureHost {
  /** Sends the track in the place of what went out of that kind; null: nothing. */
  send(kind: "audio" | "video", track: MediaStreamTrack | null): Promise<void>
  /** Where the screen goes beside the camera, not in its place. */
  sendScreen?(track: MediaStreamTrack | null): Promise<void> | undefined
  show(patch: Partial<CaptureState>): void
  /** The stream's tracks have changed; null: it is over. */
  publish(stream: MediaStream | null): void
  log?(step: string): void
}

const stopAll = (tracks: (MediaStreamTrack | null | undefined)[]) => {
  for (const track of tracks) track?.stop()
}

export const canShareScreen = () => typeof navigator.mediaDevices?.getDisplayMedia === "function"

/**
 * One's own microphone, camera and screen in a call, and everything that changes them. What was opened for a call that
 * ended meanwhile is closed again.
 */
export function createCapture(stream: MediaStream, host: CaptureHost, first: Partial<CaptureState> = {}) {
  const onMedia = runSerial()
  const onMask = runSerial()
  let [muted, camOff] = [first.muted === true, first.camOff === true]
  let mask: VoiceMask | null = null
  let screen: MediaStreamTrack | null = null
  let isFlipping = false
  let isPaused = false
  let isOver = false

  const microphone = () => stream.getAudioTracks()[0]
  const camera = () => stream.getVideoTracks()[0]
  const liveCamera = () => stream.getVideoTracks().find(({ readyState }) => readyState === "live") ?? null
  const publish = () => host.publish(new MediaStream(stream.getTracks()))
  const log = (step: string) => host.log?.(step)

  const sendCamera = async (track: MediaStreamTrack | null) => {
    if (screen && !host.sendScreen) return
    // The sender may be gone: the next connection gets the tracks of then.
    await host.send("video", track).catch((error) => console.warn("[call] video", error))
  }
  const sendVoice = (track: MediaStreamTrack | undefined) => host.send("audio", track ?? null).catch(() => {})

  /** Puts a newly opened camera in; false when the call is over. */
  async function takeCamera(track: MediaStreamTrack): Promise<boolean> {
    if (isOver) {
      track.stop()
      return false
    }
    // As it is now: it may have been switched off while this one opened, or the app left.
    track.enabled = !camOff
    if (isPaused) track.stop()
    for (const old of stream.getVideoTracks()) stream.removeTrack(old)
    stream.addTrack(track)
    publish()
    await sendCamera(isPaused ? null : track)
    return true
  }

  function setMuted(on: boolean) {
    muted = on
    const track = microphone()
    if (track) track.enabled = !on
  }

  /** The device is gone, as when a headset is unplugged: the next one takes over. */
  async function replaceMicrophone() {
    const old = microphone()
    if (isOver || !old || old.readyState === "live") return
    try {
      const next = (await getCallMedia(false)).getAudioTracks()[0]!
      if (isOver) return next.stop()
      stream.removeTrack(old)
      stream.addTrack(next)
      next.enabled = !muted
      watchMicrophone()
      publish()
      await onMask(async () => {
        const kind = mask?.kind
        dropMask()
        // Without it nobody hears the voice.
        if (kind) await putMaskOn(kind)
        else await sendVoice(next)
      })
      log("microphone:next")
    } catch {
      if (isOver) return
      setMuted(true)
      dropMask()
      void sendVoice(microphone())
      host.show({ voiceMask: null, muted, maskError: "Микрофон отключился" })
    }
  }
  const watchMicrophone = () => microphone()?.addEventListener("ended", () => void onMedia(replaceMicrophone))

  function dropMask() {
    mask?.close()
    mask = null
  }

  async function putMaskOn(kind: MaskKind) {
    const made = await createVoiceMask(microphone(), kind, {
      onFail() {
        if (isOver || mask !== made) return
        setMuted(true)
        void sendVoice(microphone())
        dropMask()
        log("mask-failed")
        const maskError = "Маска голоса перестала работать — микрофон выключен"
        host.show({ voiceMask: null, muted: true, maskError })
      },
    })
    if (isOver) return made.close()
    mask = made
    await sendVoice(made.track)
    log(`mask:${kind}`)
    host.show({ voiceMask: kind, maskError: null })
  }

  async function startScreen() {
    if (!canShareScreen()) throw new Error("Показ экрана работает в приложении для компьютера и в браузере")
    let track: MediaStreamTrack | undefined
    try {
      const video = { frameRate: { ideal: 15, max: 30 } }
      track = (await navigator.mediaDevices.getDisplayMedia({ video, audio: false })).getVideoTracks()[0]
    } catch (error) {
      if (["NotAllowedError", "AbortError"].includes((error as Error).name)) return
      throw new Error("Не удалось показать экран")
    }
    if (!track) return
    if (isOver) return track.stop()
    track.contentHint = "detail"
    try {
      await (host.sendScreen ?? ((next) => host.send("video", next)))(track)
    } catch {
      track.stop()
      throw new Error("Не удалось показать экран")
    }
    if (isOver) return track.stop()
    screen = track
    track.onended = () => void onMedia(stopScreen)
    host.show({ screen: true })
    log("screen:on")
  }

  async function stopScreen() {
    const track = screen
    if (!track) return
    screen = null
    track.onended = null
    track.stop()
    host.show({ screen: false })
    log("screen:off")
    await (host.sendScreen ? host.sendScreen(null) : sendCamera(isPaused ? null : liveCamera()))
  }

  const pause = () => {
    if (isPaused || camOff || !camera()) return
    isPaused = true
    liveCamera()?.stop()
    // Otherwise the others would go on seeing its last picture.
    void sendCamera(null)
  }
  /** Nobody would notice that with another camera their room shows. */
  const blurAsBefore = async (track: MediaStreamTrack) => {
    if (!isBlurred(camera())) return track
    return blurCameraTrack(track).catch((error) => {
      track.stop()
      throw error
    })
  }
  /** The camera was stopped, by the way to another app or by a failure. */
  const reopen = () =>
    onMedia(async () => {
      if (!isOver && !isPaused && !camOff && camera() && !liveCamera())
        await takeCamera(await blurAsBefore(await openCamera()))
    }).catch(() => {
      camOff = true
      host.show({ camOff })
    })
  const resume = () => {
    if (!isPaused) return
    isPaused = false
    void reopen()
  }
  async function setBlur(on: boolean) {
    const before = camera()
    if (!before || isBlurred(before) === on) return
    // What it needs may take long to load: the camera's other switches must not wait for it.
    const blurred = on ? await blurCameraTrack(before) : null
    await onMedia(async () => {
      const track = camera()
      if (isOver || track !== before) return void blurred?.__release()
      if (await takeCamera(blurred ?? (isBlurred(track) ? track.__release() : track))) log(on ? "blur:on" : "blur:off")
    })
  }
  const onVisibility = () => (document.hidden ? pause() : resume())
  document.addEventListener("visibilitychange", onVisibility)
  const stopListening = listen("app:state", ({ isActive }) => (isActive ? resume() : pause()))

  watchMicrophone()
  if (muted) setMuted(true)
  for (const track of stream.getVideoTracks()) track.enabled = !camOff
  publish()

  return {
    stream,
    camera,
    /** What goes out now, for a new connection. */
    tracks: (): MediaStreamTrack[] => {
      const video = host.sendScreen ? liveCamera() : (screen ?? liveCamera())
      return [mask?.track ?? microphone(), video].filter((track) => track !== undefined && track !== null)
    },
    screen: () => screen,
    /** Nothing of that kind is to be heard or seen now. */
    isOff: (kind: "audio" | "video") => (kind === "audio" ? muted : camOff || !liveCamera()),

    toggleMute() {
      if (!microphone()) return
      setMuted(!muted)
      host.show({ muted, maskError: null })
      if (!muted) void onMedia(replaceMicrophone)
    },
    mute() {
      setMuted(true)
      host.show({ muted })
    },
    toggleCam() {
      camOff = !camOff
      const track = camera()
      if (track) track.enabled = !camOff
      host.show({ camOff })
      void sendCamera(liveCamera())
      void reopen()
    },

    /** Adds a camera where there was none. */
    addCamera: () =>
      onMedia(async () => {
        if (isOver || liveCamera()) return
        let track: MediaStreamTrack
        try {
          track = await openCamera()
        } catch (error) {
          throw new Error(mediaErrorText(error, "Не удалось включить камеру"))
        }
        camOff = false
        if (await takeCamera(track)) host.show({ camOff })
      }),
    dropCamera: () =>
      onMedia(async () => {
        await sendCamera(null)
        for (const track of stream.getVideoTracks()) {
          track.stop()
          stream.removeTrack(track)
        }
        isPaused = false
        if (isOver) return
        publish()
        camOff = true
        host.show({ camOff })
      }),

    async switchCamera() {
      const track = camera()
      if (!track || isFlipping) return
      isFlipping = true
      try {
        await onMedia(async () => {
          const next = await blurAsBefore(await flipCamera(track))
          if (await takeCamera(next)) log(`camera:${facingOf(next)}`)
        })
      } catch (error) {
        void reopen()
        throw new Error(mediaErrorText(error, "Не удалось переключить камеру"))
      } finally {
        isFlipping = false
      }
    },

    setBlur,
    /** For a call that goes on as another one: nobody sees the room, if need be no picture at all. */
    keepBlur: () =>
      setBlur(true).catch(() => {
        camOff = true
        const track = camera()
        if (track) track.enabled = false
        host.show({ camOff })
      }),

    shareScreen: (on: boolean) =>
      onMedia(() => (isOver || on === (screen !== null) ? undefined : on ? startScreen() : stopScreen())),

    setVoiceMask(kind: MaskKind | null) {
      if (kind) saveVoiceMaskPref({ kind })
      return onMask(async () => {
        if (isOver) return
        if (kind && !mask) return putMaskOn(kind)
        if (kind) mask?.set(kind)
        else if (mask) {
          await sendVoice(microphone())
          dropMask()
          log("mask:off")
        }
        host.show({ voiceMask: kind, maskError: null })
      })
    },
    /** The mask of every call, or the one chosen before the microphone was there. Without it nobody hears the voice. */
    applySavedVoiceMask: (chosen?: MaskKind | null) =>
      onMask(async () => {
        const { kind, always } = getVoiceMaskPref()
        const wanted = chosen === undefined ? (always ? kind : null) : chosen
        if (!wanted || isOver || mask || !microphone()) return
        try {
          await putMaskOn(wanted)
        } catch (error) {
          setMuted(true)
          host.show({ voiceMask: null, muted: true, maskError: `${(error as Error).message}. Микрофон выключен` })
        }
      }),

    close() {
      if (isOver) return
      isOver = true
      document.removeEventListener("visibilitychange", onVisibility)
      stopListening()
      dropMask()
      if (screen) screen.onended = null
      stopAll([screen, ...stream.getTracks()])
      host.publish(null)
    },
  }
}

export type Capture = ReturnType<typeof createCapture>

/** Chosen before there is a microphone, the mask goes on with it. */
export async function chooseVoiceMask(
  talk: { capture: Capture | null; mask?: MaskKind | null } | null,
  kind: MaskKind | null,
  show: CaptureHost["show"],
): Promise<void> {
  if (talk?.capture) return talk.capture.setVoiceMask(kind)
  if (!talk) return
  if (kind) saveVoiceMaskPref({ kind })
  talk.mask = kind
  show({ voiceMask: kind, maskError: null })
}
