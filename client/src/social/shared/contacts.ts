/*
 * Fetches the person's contacts, unwrapped from the reply; `signal` can cancel the request.
 */
import type { ContactsReply, User } from "@contract/user.ts"
import { api } from "@/core/net/api.ts"

export const loadContacts = async (signal: AbortSignal): Promise<User[]> =>
  (await api<ContactsReply>("/api/contacts", { signal })).contacts
