// The service worker's side of the web, as far as these scripts need it: TypeScript's own description of it can't stand
// beside the one of pages.

interface ExtendableEvent extends Event {
  /**
   * Keeps the worker alive until the promise settles; work that isn't passed here may be cut off.
   */
  waitUntil(work: Promise<unknown>): void
}

interface FetchEvent extends ExtendableEvent {
  readonly request: Request
  respondWith(answer: Promise<Response>): void
}

interface InstallEvent extends ExtendableEvent {
  /**
   * Optional, so that the compiler makes a caller test for it first.
   */
  addRoutes?(routes: { condition: { urlPattern: { pathname: string } }; source: "network" }[]): Promise<void>
}

interface PushEvent extends ExtendableEvent {
  /**
   * null when the push was sent without a payload.
   */
  readonly data: { json(): unknown; text(): string } | null
}

interface NotificationEvent extends ExtendableEvent {
  readonly notification: Notification
}

interface WindowClient {
  readonly url: string
  readonly frameType: "auxiliary" | "top-level" | "nested" | "none"
  readonly visibilityState: DocumentVisibilityState
  focus(): Promise<WindowClient>
  postMessage(message: unknown): void
}

interface WindowClients {
  /**
   * Unless includeUncontrolled is set, windows that this worker doesn't control yet are left out.
   */
  matchAll(options: { type: "window"; includeUncontrolled?: boolean }): Promise<readonly WindowClient[]>
  openWindow(url: string): Promise<WindowClient | null>
}

/**
 * Ties each event's name to its type: addEventListener below takes the listener's argument from
 * here, so another event needs an entry before it can be heard.
 */
interface WorkerEvents {
  fetch: FetchEvent
  install: InstallEvent
  message: ExtendableEvent & MessageEvent
  notificationclick: NotificationEvent
  push: PushEvent
}

interface ServiceWorkerScope {
  readonly clients: WindowClients
  readonly location: Location
  readonly registration: ServiceWorkerRegistration
  addEventListener<Name extends keyof WorkerEvents>(name: Name, listener: (event: WorkerEvents[Name]) => void): void
  skipWaiting(): Promise<void>
}
