import { createHash } from "node:crypto"
import {
  closeSync,
  existsSync,
  fsyncSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  writeSync,
} from "node:fs"
import { connect, createServer, type Server } from "node:net"
import { tmpdir } from "node:os"
import { join, resolve } from "node:path"

type Id = number | string
type Change = [table: string, id: Id, row: unknown]

export interface Table<Row extends { id: Id }> {
  get(id: Id): Row | undefined
  /** Adds a row or keeps a changed one. Rows are plain objects: change them, then `put` them. */
  put(row: Row): Row
  remove(id: Id): void
  values(): IterableIterator<Row>
  find(test: (row: Row) => boolean): Row | undefined
  filter(test: (row: Row) => boolean): Row[]
  /** Returns the rows by a key of theirs, oldest first, without going through all of them. */
  index<Key>(keyOf: (row: Row) => Key): (key: Key) => Row[]
  readonly size: number
}

export interface State {
  /** The same name gives the same table. */
  table<Row extends { id: Id }>(name: string): Table<Row>
  /** Rising numbers that are never given twice. */
  nextId(series: string): number
  /** A key or the like that is made once and stays the same for ever. */
  secret(name: string, make: () => string): string
  /** Folder of the uploaded files. */
  readonly files: string
  /** Writes what was put since the last time. Rows put without an await between them are kept together or not at all. */
  flush(): void
  /** Runs the job, which must not fail, once what was put so far and in this turn is kept. */
  whenKept(job: () => void): void
  close(): void
}

function createIndex<Row extends { id: Id }, Key>(keyOf: (row: Row) => Key) {
  const groups = new Map<Key, Map<Id, Row>>()
  const places = new Map<Id, Map<Id, Row>>()
  return {
    update(id: Id, row: Row | null) {
      const place = row ? (groups.get(keyOf(row)) ?? new Map<Id, Row>()) : null
      if (place !== places.get(id)) places.get(id)?.delete(id)
      if (!row || !place) return void places.delete(id)
      groups.set(keyOf(row), place.set(id, row))
      places.set(id, place)
    },
    rowsOf: (key: Key): Row[] => [...(groups.get(key)?.values() ?? [])],
  }
}

function createTable<Row extends { id: Id }>(
  rows: Map<Id, Row>,
  changed: (id: Id, row: Row | null) => void,
): Table<Row> {
  const watchers: ((id: Id, row: Row | null) => void)[] = []
  const tell = (id: Id, row: Row | null) => {
    for (const watch of watchers) watch(id, row)
    changed(id, row)
  }
  return {
    get: (id) => rows.get(id),
    put(row) {
      rows.set(row.id, row)
      tell(row.id, row)
      return row
    },
    remove(id) {
      if (rows.delete(id)) tell(id, null)
    },
    values: () => rows.values(),
    find(test) {
      for (const row of rows.values()) if (test(row)) return row
      return undefined
    },
    filter: (test) => [...rows.values()].filter(test),
    index(keyOf) {
      const { update, rowsOf } = createIndex(keyOf)
      for (const row of rows.values()) update(row.id, row)
      watchers.push(update)
      return rowsOf
    },
    get size() {
      return rows.size
    },
  }
}

/** Two runs on one folder would each overwrite what the other keeps. */
async function lockFolder(dir: string): Promise<Server> {
  const name = `vm-data-${createHash("sha256").update(resolve(dir)).digest("hex").slice(0, 16)}`
  const path = process.platform === "win32" ? `\\\\.\\pipe\\${name}` : join(tmpdir(), `${name}.sock`)
  const listen = () =>
    new Promise<Server>((done, fail) => {
      const server = createServer((socket) => socket.destroy())
      server.once("error", fail)
      server.listen(path, () => done(server))
    })
  try {
    return await listen()
  } catch {
    const taken = await new Promise<boolean>((done) => {
      const probe = connect(path)
      probe.once("connect", () => {
        probe.destroy()
        done(true)
      })
      probe.once("error", () => done(false))
    })
    if (taken) throw new Error(`The data folder ${dir} is in use by another run of the service.`)
    rmSync(path, { force: true })
    return listen()
  }
}

/** Without a folder everything is forgotten when the service ends. */
export async function openState(dataDir?: string): Promise<State> {
  const dir = dataDir ?? mkdtempSync(join(tmpdir(), "vm-service-"))
  const files = join(dir, "files")
  mkdirSync(files, { recursive: true })
  const lock = dataDir ? await lockFolder(dir) : null
  lock?.unref()

  const data = new Map<string, Map<Id, { id: Id }>>()
  const tables = new Map<string, Table<{ id: Id }>>()
  const rowsOf = (name: string) => {
    const rows = data.get(name) ?? new Map<Id, { id: Id }>()
    data.set(name, rows)
    return rows
  }

  let waiting: Change[] = []
  let jobs: (() => void)[] = []
  let journal: number | null = null
  let planned = false

  // The leading line break parts the changes from a line that a full disk cut short.
  const write = (fd: number, changes: Change[]) => {
    const bytes = Buffer.from(`\n${JSON.stringify(changes)}\n`)
    for (let at = 0; at < bytes.length; ) at += writeSync(fd, bytes, at)
  }
  const keep = () => {
    if (waiting.length === 0) return
    const changes = waiting
    waiting = []
    if (journal === null) return
    try {
      write(journal, changes)
    } catch (error) {
      waiting = [...changes, ...waiting]
      throw error
    }
  }
  const flush = () => {
    keep()
    const due = jobs
    jobs = []
    for (const job of due) job()
  }
  const planFlush = () => {
    if (planned) return
    planned = true
    setImmediate(() => {
      planned = false
      try {
        flush()
      } catch (error) {
        console.error("[state]", error)
      }
    })
  }

  if (dataDir) {
    const path = join(dir, "state.jsonl")
    const kept = existsSync(path) ? readFileSync(path) : Buffer.alloc(0)
    for (let start = 0, end = 0; start < kept.length; start = end + 1) {
      end = kept.indexOf("\n", start)
      if (end < 0) end = kept.length
      if (end === start) continue
      let changes: Change[]
      try {
        changes = JSON.parse(kept.toString("utf8", start, end))
      } catch {
        // Cut short by a kill in the middle of a write: nobody was told that it is kept.
        continue
      }
      for (const [name, id, row] of changes) {
        if (row === null) rowsOf(name).delete(id)
        else rowsOf(name).set(id, row as { id: Id })
      }
    }
    // The new file takes the old one's place only when it is complete.
    const fresh = openSync(`${path}.new`, "w")
    for (const [name, rows] of data) for (const row of rows.values()) write(fresh, [[name, row.id, row]])
    fsyncSync(fresh)
    renameSync(`${path}.new`, path)
    journal = fresh
  }

  const table = <Row extends { id: Id }>(name: string): Table<Row> => {
    const known = tables.get(name)
    if (known) return known as unknown as Table<Row>
    const made = createTable(rowsOf(name), (id, row) => {
      if (journal === null) return
      waiting.push([name, id, row])
      planFlush()
    })
    tables.set(name, made)
    return made as unknown as Table<Row>
  }
  const series = table<{ id: string; last: number }>("series")
  const secrets = table<{ id: string; value: string }>("secrets")

  return {
    table,
    nextId(name) {
      const last = (series.get(name)?.last ?? 0) + 1
      series.put({ id: name, last })
      return last
    },
    secret: (name, make) => (secrets.get(name) ?? secrets.put({ id: name, value: make() })).value,
    files,
    flush,
    whenKept(job) {
      if (journal === null) return job()
      jobs.push(job)
      planFlush()
    },
    close() {
      flush()
      if (journal !== null) closeSync(journal)
      journal = null
      lock?.close()
      if (!dataDir) rmSync(dir, { recursive: true, force: true })
    },
  }
}
