/** Calls a test route of a service that was started with them. */
export async function callTestRoute(origin: string, route: string, body: object): Promise<void> {
  const request = { method: "POST", headers: { "Content-Type": "application/json" }, body: JSON.stringify(body) }
  const response = await fetch(`${origin}/test/${route}`, request)
  if (!response.ok) throw new Error(`/test/${route} answered ${response.status}`)
}
