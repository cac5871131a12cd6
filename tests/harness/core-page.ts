import * as api from "@/core/net/api.ts"
import * as mirrors from "@/core/net/mirrors.ts"
import * as report from "@/core/net/net-report.ts"
import * as effect from "@/core/net/one-effect.ts"
import * as session from "@/core/net/session.ts"
import * as uploads from "@/core/net/uploads.ts"

// What sends requests, without a session that lives by it.

const modules = { api, effect, mirrors, report, session, uploads }

declare global {
  var core: typeof modules
}
globalThis.core = modules
