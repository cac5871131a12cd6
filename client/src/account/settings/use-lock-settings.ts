/*
 * Loads the stored lock config, reports each load to onChanged and hands the config out, with
 * NO_LOCK in its place until there is one.
 */
import { useEffect } from "react"
import { useLoad } from "@/core/hooks/use-load.ts"
import { getLockConfig, type LockConfig, NO_LOCK, onLockChange } from "@/core/vault/lock-config.ts"

export interface LockSettings {
  config: LockConfig
  /** Reads what is stored; the lock gate is told too. */
  reloadLock: () => Promise<void>
}

export function useLockSettings(onChanged: (config: LockConfig) => void): LockSettings {
  const {
    data = NO_LOCK,
    reload,
    setData,
  } = useLoad(async () => {
    const config = await getLockConfig()
    onChanged(config)
    return config
  }, [onChanged])
  // Announced changes go straight into the data; the function that onLockChange returns is the
  // effect's cleanup.
  useEffect(() => onLockChange(setData), [setData])
  return { config: data, reloadLock: reload }
}
