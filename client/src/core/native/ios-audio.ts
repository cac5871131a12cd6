/*
 * Gives calls on an iPhone their audio route, vibration and proximity switch through one plugin;
 * on other platforms the route is null and the rest does nothing.
 */
import { ask, hear, plugin, tell } from "./plugin.ts"

interface IosAudioRoute {
  receiver: boolean
  wired: boolean
  bluetooth: boolean
  outputs: { type: string; name: string }[]
}

interface IosCallAudioPlugin {
  getRoute(): Promise<IosAudioRoute>
  vibrate(): Promise<void>
  setProximity(state: { on: boolean }): Promise<void>
}

const audio = () => plugin<IosCallAudioPlugin>("IosCallAudio", "ios")

export const hasIosCallAudio = (): boolean => audio() !== null
/**
 * Null also stands for a failed call, so use `hasIosCallAudio` to learn whether the plugin exists.
 */
export const getIosAudioRoute = (): Promise<IosAudioRoute | null> => ask(() => audio()?.getRoute(), null)
export const iosVibrate = (): Promise<void> => tell(() => audio()?.vibrate())
export const setIosProximity = (on: boolean): Promise<void> => tell(() => audio()?.setProximity({ on }))
export const onIosAudioRoute = (handler: (route: IosAudioRoute) => void): (() => void) =>
  hear(audio(), "route", handler)
