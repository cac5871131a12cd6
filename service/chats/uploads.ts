import { randomBytes } from "node:crypto"
import { closeSync, openSync, rmSync, writeSync } from "node:fs"
import type { ConfigReply } from "../../contract/auth.ts"
import type { UploadReply, UploadStateReply } from "../../contract/message.ts"
import type { UserRecord } from "../base/accounts.ts"
import { DAY } from "../base/clock.ts"
import { badInput, Failure, notFound } from "../base/failure.ts"
import { adoptFile, filePath, fileResponse } from "../base/files.ts"
import type { Service } from "../base/service.ts"

interface UploadRecord {
  id: string
  user_id: number
  size: number
  received: number
  /** Milliseconds; the last slice, or the use. */
  touched_at: number
  used?: boolean
}

const MB = 1024 * 1024
/** What sealing and a form add to the bytes of the plain file. */
const ENVELOPE = 64 * 1024
const MAX_SLICE = 8 * MB
const KEEP = 7 * DAY
// The answer to the message can be lost: its repeat still asks for the upload first.
const KEEP_USED = DAY

function fileLimits({ options }: Service) {
  const mb = options.maxFileMb ?? 25
  return { max_file_mb: mb, max_file_mb_premium: Math.max(mb, 500) }
}

/** Largest body with a file that anybody may send. */
export const largestForm = (app: Service) => fileLimits(app).max_file_mb_premium * MB + ENVELOPE

export function checkSize(app: Service, user: UserRecord, bytes: number) {
  const limits = fileLimits(app)
  const mb = app.accounts.isPremium(user) ? limits.max_file_mb_premium : limits.max_file_mb
  if (bytes > mb * MB + ENVELOPE) throw new Failure(413, `Файл слишком большой — можно до ${mb} МБ`, "FILE_TOO_BIG")
}

const uploadsOf = ({ state }: Service) => state.table<UploadRecord>("uploads")
const partPath = (app: Service, id: string) => filePath(app.state, `part-${id}`)

const ownUpload = (app: Service, userId: number, id: string) => {
  const upload = uploadsOf(app).get(id)
  if (upload?.user_id !== userId) throw notFound("Загрузка не найдена — начните заново")
  return upload
}

/** A finished upload that no message has taken yet. */
export function finishedUpload(app: Service, userId: number, id: string): { size: number; take(): string } {
  const upload = ownUpload(app, userId, id)
  if (upload.used) throw new Failure(409, "Эта загрузка уже отправлена", "UPLOAD_USED")
  if (upload.received < upload.size) throw new Failure(409, "Файл загружен не полностью", "UPLOAD_UNFINISHED")
  return {
    size: upload.size,
    take() {
      const name = adoptFile(app.state, partPath(app, id))
      uploadsOf(app).put({ ...upload, used: true, touched_at: app.clock.now() })
      return name
    },
  }
}

export function uploads(app: Service) {
  const { http, clock, state } = app
  const rows = uploadsOf(app)

  http.open.get("/api/config", (): ConfigReply => ({ limits: fileLimits(app) }))
  http.open.get("/uploads/:name", ({ params, header }) => fileResponse(state, params.name!, header("range")))

  http.post("/api/uploads", ({ user, body }): UploadReply => {
    const size = Number(body.size)
    if (!Number.isSafeInteger(size) || size <= 0) throw badInput("Пустой файл")
    checkSize(app, user, size)
    const id = randomBytes(16).toString("hex")
    closeSync(openSync(partPath(app, id), "w"))
    rows.put({ id, user_id: user.id, size, received: 0, touched_at: clock.now() })
    return { id }
  })

  http.get(
    "/api/uploads/:id",
    ({ user, params }): UploadStateReply => ({
      received: ownUpload(app, user.id, params.id!).received,
    }),
  )

  http.put(
    "/api/uploads/:id",
    ({ user, params, query, bytes }): UploadStateReply => {
      const upload = ownUpload(app, user.id, params.id!)
      if (!bytes || Number(query.offset) !== upload.received) {
        throw new Failure(409, "Загрузка продолжается с другого места", "UPLOAD_OFFSET")
      }
      if (upload.received + bytes.length > upload.size) throw badInput("Файл больше объявленного")
      const file = openSync(partPath(app, upload.id), "r+")
      try {
        for (let at = 0; at < bytes.length; ) {
          at += writeSync(file, bytes, at, bytes.length - at, upload.received + at)
        }
      } finally {
        closeSync(file)
      }
      const received = upload.received + bytes.length
      rows.put({ ...upload, received, touched_at: clock.now() })
      return { received }
    },
    { limit: MAX_SLICE },
  )

  clock.everySecond(() => {
    for (const { id, used, touched_at } of rows.values()) {
      if (clock.now() - touched_at < (used ? KEEP_USED : KEEP)) continue
      rows.remove(id)
      rmSync(partPath(app, id), { force: true })
    }
  })
}
