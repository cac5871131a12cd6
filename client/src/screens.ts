// Every screen that is loaded when it is first shown, by name: the way from one room to another's screens. A line each:
// export const X = lazyScreen(() => import("./room/x.tsx").then((m) => m.X))

/** Not lazy: the lock has to open without a connection. */
export { LockScreen } from "./account/pin/lock-screen.tsx"
