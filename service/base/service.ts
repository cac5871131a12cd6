import { type Accounts, createAccounts } from "./accounts.ts"
import { type Clock, createClock } from "./clock.ts"
import { createHttp, type Http } from "./http.ts"
import { createProofs } from "./proofs.ts"
import { createSockets, type Sockets } from "./sockets.ts"
import { openState, type State } from "./state.ts"

export interface ServiceOptions {
  /** Each port is a mirror; all of them share one state. */
  ports: number[]
  /** Keeps the state between runs. */
  dataDir?: string
  /** The built client. */
  siteDir?: string
  /** The public address; without one, this machine's. */
  site?: string
  /** Opens the test routes. */
  test?: boolean
  maxFileMb?: number
  host?: string
}

/** What every family of routes and socket events is given. */
export interface Service {
  options: ServiceOptions
  clock: Clock
  state: State
  accounts: Accounts
  http: Http
  sockets: Sockets
  proofs: ReturnType<typeof createProofs>
}

/** Where links lead that go to others than who has asked: a request can name any host. */
export const siteOf = ({ options }: Service): string => options.site ?? `http://localhost:${options.ports[0]}`

/** One idea of the API with its routes, socket events and what it does at its times. */
export type Family = (app: Service) => void

/**
 * What several families share of one running service: a table with its indexes, or a list in memory. Made at its first
 * use, then the same for everybody.
 */
export function shared<T>(make: (app: Service) => T): (app: Service) => T {
  const made = new WeakMap<Service, { value: T }>()
  return (app) => {
    const known = made.get(app) ?? { value: make(app) }
    made.set(app, known)
    return known.value
  }
}

export async function createService(options: ServiceOptions): Promise<Service> {
  const clock = createClock()
  const state = await openState(options.dataDir)
  const accounts = createAccounts(state, clock)
  const http = createHttp(state, accounts, clock)
  const sockets = createSockets(state, accounts)
  return { options, clock, state, accounts, http, sockets, proofs: createProofs(clock) }
}
