import * as api from "@/core/api.ts"
import * as mirrors from "@/core/mirrors.ts"
import * as report from "@/core/net-report.ts"
import * as session from "@/core/session.ts"
import * as uploads from "@/core/uploads.ts"

// What sends requests, without a session that lives by it.

const modules = { api, mirrors, report, session, uploads }

declare global {
  var core: typeof modules
}
globalThis.core = modules
