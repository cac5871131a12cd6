import { useEffect, useRef } from "react"

/** Tells after an await whether the component is still on the screen. */
export function useMounted(): () => boolean {
  const mounted = useRef(false)
  const isMounted = useRef(() => mounted.current).current
  useEffect(() => {
    mounted.current = true
    return () => {
      mounted.current = false
    }
  }, [])
  return isMounted
}
