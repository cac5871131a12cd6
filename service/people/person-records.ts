import type { CityPrivacy, ProfileGeo } from "../../contract/profile.ts"
import { type Service, shared } from "../base/service.ts"

// What a person has set about others.

interface ContactRecord {
  /** "<whose contact>:<the person>" */
  id: string
  owner_id: number
  user_id: number
  /** The owner's own name for the person. */
  alias: string | null
}

export const contactsTable = ({ state }: Pick<Service, "state">) => state.table<ContactRecord>("contacts")

export const contactsOf = shared((app) => contactsTable(app).index((contact) => contact.owner_id))

export const CALLERS = ["all", "contacts", "nobody"] as const
type Callers = (typeof CALLERS)[number]

export interface PrivacyRecord {
  /** The user's id. */
  id: number
  last_seen: "all" | "nobody"
  calls_audio: Callers
  calls_video: Callers
  notify_text: "show" | "hide"
  quiet_from: string | null
  quiet_to: string | null
  /** Minutes east of UTC. */
  tz_min: number
  /** People who may always or never call, the newest first. */
  always: number[]
  never: number[]
}

const DEFAULTS: Omit<PrivacyRecord, "id"> = {
  last_seen: "all",
  calls_audio: "all",
  calls_video: "all",
  notify_text: "show",
  quiet_from: null,
  quiet_to: null,
  tz_min: 0,
  always: [],
  never: [],
}

export const privacyTable = ({ state }: Pick<Service, "state">) => state.table<PrivacyRecord>("privacy")

export const privacyOf = (app: Pick<Service, "state">, userId: number): PrivacyRecord =>
  privacyTable(app).get(userId) ?? { ...DEFAULTS, id: userId }

/** Where somebody lives, and where they are for some time. */
export interface PlaceRecord extends ProfileGeo {
  /** The user's id. */
  id: number
  current_city: string
  current_city_until: string | null
  city_privacy: CityPrivacy
}

export const placesTable = ({ state }: Pick<Service, "state">) => state.table<PlaceRecord>("places")

const NOWHERE: Omit<PlaceRecord, "id"> = {
  country: "",
  city: "",
  gender: null,
  current_city: "",
  current_city_until: null,
  city_privacy: "all",
}

export const placeOf = (app: Pick<Service, "state">, userId: number): PlaceRecord =>
  placesTable(app).get(userId) ?? { ...NOWHERE, id: userId }
