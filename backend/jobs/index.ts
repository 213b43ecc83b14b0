// What the back end does by itself: after a write, and at its times. Files in the `jobs` of each field of work say so when
// they are loaded:
//   onWrite('cansanluong_lo', ({ backend, id, before, after }) => …)
//   daily('yield', '02:30', (backend) => …)
import { isDeepStrictEqual } from 'node:util'
import { briefly, isClosed, isDiskFault } from '#backend/disk'
import type { Change } from '#backend/documents/contract'
import { loadAll } from '#backend/fields'
import { typedData } from '#backend/rules/kinds'
import { NotConnected } from '#backend/outside/stand-ins'
import type { Backend, Data } from '#backend/services'
import type { Collections } from '#records/collections'
import { isDocumentId } from '#utils/text'

/** The record by its collection's name. Its id stands beside it alone, and older ones lack newer members all the same. */
export type Row<Name extends string> = Name extends keyof Collections ? Collections[Name] : Data

export interface Written<Name extends string = string> {
  backend: Backend
  path: string
  id: string
  /** Ids of the documents above, by their names: `garden_alerts/{alert}/comments` gives `alert`. */
  above: Record<string, string>
  /** Null: the document is new. What it holds is read once for all handlers: nobody changes it. */
  before: Row<Name> | null
  /** Null: it was deleted. */
  after: Row<Name> | null
  /** Somebody wrote it, and not the back end itself. */
  judged: boolean
  /** His account; unknown where the server was switched off in between. */
  by?: string
  /** Of the commit: the version of all documents that it left. */
  time?: number
}

type Run = (backend: Backend) => unknown
type Handler<Name extends string = string> = (written: Written<Name>) => unknown

interface Job {
  run: Run
  /** The last moment up to now at which it was due, in milliseconds. */
  due: (now: number) => number
}

const triggers = new Map<string, { names: string[]; handler: Handler }[]>()
const jobs = new Map<string, Job>()
/** Jobs that run also while the clock is in doubt: they end and clear away nothing by its date. */
export const byAnyClock = new Set<string>()

const day = 86_400_000
const vietnam = 7 * 3_600_000

const pattern = (collection: string) => collection.replace(/(\/)[^/]+(?=\/)/g, '$1*')

/**
 * Runs after each write in the collection, before the page hears that it is stored. Was the machine switched off in between,
 * it runs at the next start, for all changes of the document since then together: `after` is the document as it stands.
 */
export function onWrite<Name extends string>(collection: Name, handler: Handler<Name>) {
  const names = [...collection.matchAll(/\{(\w+)\}/g)].map(([, name]) => name!)
  const key = pattern(collection)
  triggers.set(key, [...(triggers.get(key) ?? []), { names, handler: handler as Handler }])
}

type Changed<Name extends string> = Written<Name> & { before: Row<Name>; after: Row<Name> }

/** Runs when a record that was there before says something else in one of these fields, or by this function. */
export function onChange<Name extends keyof Collections>(
  collection: Name,
  fields: readonly (keyof Collections[Name])[] | ((record: Collections[Name]) => unknown),
  handler: (changed: Changed<Name>) => unknown,
) {
  const told = typeof fields === 'function' ? fields : (record: Collections[Name]) => fields.map((one) => record[one])
  onWrite(collection, (written) => {
    const [was, is] = [written.before, written.after] as (Collections[Name] | null)[]
    return was && is && !isDeepStrictEqual(told(was), told(is)) ? handler(written as Changed<Name>) : undefined
  })
}

/**
 * For a handler whose records rest on many documents of one commit: `work` gets the ids of all, or whatever tells of them,
 * once the commit has been looked through, instead of reading the same for each. The handler returns what this answers.
 */
export function gathered<Item = string>(work: (backend: Backend, items: readonly Item[]) => void | Promise<void>) {
  let waiting: Set<Item> | undefined
  let run: Promise<void> | undefined
  return (backend: Backend, items: Iterable<Item | null | undefined>): Promise<void> => {
    const isFirst = !waiting
    const all = (waiting ??= new Set())
    for (const one of items) if (one && (typeof one !== 'string' || isDocumentId(one))) all.add(one)
    // No document of the commit counts as followed before all is done; one of them tells of a failure. All are followed
    // again once the disk has room.
    if (!isFirst)
      return run!.catch((error) => {
        if (isDiskFault(error)) throw error
      })
    return (run = Promise.resolve().then(() => {
      waiting = undefined
      return work(backend, [...all])
    }))
  }
}

export function every(name: string, minutes: number, run: Run) {
  jobs.set(name, { run, due: (now) => now - (now % (minutes * 60_000)) })
}

/** At each full hour from the first to the last, by Vietnam's clock: `hourly('fuelStation', 5, 22, …)`. */
export function hourly(name: string, first: number, last: number, run: Run) {
  const hour = 3_600_000
  const due = (now: number) => {
    const hours = Math.floor((now + vietnam) / hour)
    const clock = hours % 24
    const closed = clock < first ? clock + 24 - last : Math.max(0, clock - last)
    return (hours - closed) * hour - vietnam
  }
  jobs.set(name, { run, due })
}

/**
 * Once a day at this time in Vietnam. A day on which the machine was off is caught up at the next start, where a company that
 * is at work also runs what an update has brought.
 */
export function daily(name: string, time: string, run: Run) {
  const [hours = 0, minutes = 0] = time.split(':').map(Number)
  const offset = hours * 3_600_000 + minutes * 60_000 - vietnam
  jobs.set(name, { run, due: (now) => now - ((((now - offset) % day) + day) % day) })
}

/** When each job last ran, and how it ended. Pages cannot read this collection. */
export const RUNS = 'backendJobs'
export interface JobRun {
  startedAt: Date
  endedAt?: Date
  error?: string | null
}
/** A start so far ahead was noted by a clock that was wrong, ms. */
const WRONG_CLOCK_MS = 60_000

/**
 * A clock that has leapt ahead would at once clear away a year of photos, and end roles and contracts. Where nothing was stored
 * for so long, timed work waits until somebody can have looked at the clock. ms
 */
const LEAP_MS = 31 * day
const LOOKED_AT = 2 * day
const CLOCK = `${RUNS}/clock`
export interface ClockInDoubt {
  /** The last moment of which the data know, and the one that the clock showed then. */
  before: Date
  since: Date
  /** Timed work goes on. */
  until: Date
}
export const clockInDoubt = ({ documents }: Pick<Backend, 'documents'>) => documents.get<ClockInDoubt>(CLOCK)

export interface Jobs {
  /** Runs a job now, whatever its time is. Fails if the job fails. */
  runJob: (name: string) => Promise<unknown>
  names: () => string[]
  /** Waits for everything that writes have started. */
  settled: () => Promise<void>
  /** Begins the timed work. */
  begin: () => void
  /** Ends the timed work. What pages still write is followed until the store is closed. */
  close: () => Promise<void>
}

let loaded: Promise<unknown> | undefined

export async function startJobs(backend: Backend): Promise<Jobs> {
  await (loaded ??= loadAll('jobs'))
  const { store } = backend
  const running = new Set<Promise<unknown>>()
  const busy = new Set<string>()
  const started = new Map<string, number>()

  function follow(work: Promise<unknown>, what: string) {
    const watched = work
      .catch((error) => console.error(`${what} failed:`, briefly(error)))
      .finally(() => running.delete(watched))
    running.add(watched)
  }

  // ---- what follows a write

  const followers = (path: string) => triggers.get(pattern(path.slice(0, path.lastIndexOf('/'))))
  /** How many changes of a document are being followed. */
  const open = new Map<string, number>()
  /** To be followed again: there was no room on the disk. */
  const late = new Map<string, Change>()
  let done: string[] = []

  function strike() {
    const paths = done.filter((path) => !open.has(path) && !late.has(path))
    done = []
    if (!paths.length) return
    try {
      store.followed(paths)
    } catch (error) {
      console.warn('Jobs:', String(error)) // followed once more at the next start
    }
  }

  function tell(change: Change, judged = true, by?: string, time = change.after?.updated) {
    const { path } = change
    const found = followers(path)
    if (!found) return
    const [id = '', ...parts] = path.split('/').reverse()
    parts.reverse()
    const works: Promise<unknown>[] = []
    let full = false
    const fail = (error: unknown) => {
      full ||= isDiskFault(error)
      console.error(`What follows a write of ${path} failed:`, briefly(error))
    }
    const end = () => {
      const others = open.get(path)! - 1
      if (others) open.set(path, others)
      else open.delete(path)
      if (full && !late.has(path)) late.set(path, change)
      if (!backend.dataDir) return
      if (!done.length) setImmediate(strike)
      done.push(path)
    }
    open.set(path, (open.get(path) ?? 0) + 1)
    const [before, after] = [change.before, change.after].map((one) => one && typedData(one))
    for (const { names, handler } of found) {
      const above = Object.fromEntries(names.map((name, i) => [name, parts[i * 2 + 1]!]))
      try {
        const result = handler({ backend, path, id, above, before: before!, after: after!, judged, by, time })
        if (result instanceof Promise) works.push(result.catch(fail))
      } catch (error) {
        fail(error)
      }
    }
    if (works.length) follow(Promise.all(works).then(end), path)
    else end()
  }
  const again = (changes: Iterable<Change>) => {
    for (const change of changes) tell({ ...change, after: store.read(change.path) })
  }

  store.onCommit(({ changes, judged, by, time }) => {
    for (const change of changes) tell(change, judged, by, time)
  })
  if (backend.dataDir) again(store.follow((path) => !!followers(path)))

  // ---- timed work

  function note(name: string, run: JobRun) {
    started.set(name, run.startedAt.getTime())
    try {
      backend.documents.set(`${RUNS}/${name}`, run, { merge: true })
    } catch (error) {
      console.warn(`The job "${name}":`, String(error)) // a full disk: it is not begun anew for that
    }
  }

  async function runJob(name: string) {
    const job = jobs.get(name)
    if (!job) throw new Error(`There is no job "${name}"`)
    if (busy.has(name)) throw new Error(`"${name}" is running already`)
    busy.add(name)
    const startedAt = new Date()
    try {
      const result = await job.run(backend)
      note(name, { startedAt, endedAt: new Date(), error: null })
      return result
    } catch (error) {
      if (error instanceof NotConnected) return note(name, { startedAt, endedAt: new Date(), error: null })
      note(name, { startedAt, endedAt: new Date(), error: String(error) })
      throw error
    } finally {
      busy.delete(name)
    }
  }

  const noted = (name: string) => backend.documents.get<Partial<JobRun>>(`${RUNS}/${name}`)?.startedAt?.getTime()
  let isNew = false
  let seen = store.left / 1000
  /** Is the time what it seems to be? */
  function isSure(now: number) {
    const { documents } = backend
    const before = seen
    seen = Math.max(now, before) // one that fell behind leaps when it is put right
    try {
      if (before && now - before > LEAP_MS) {
        const until = new Date(now + LOOKED_AT)
        documents.set(CLOCK, { before: new Date(before), since: new Date(now), until } satisfies ClockInDoubt)
      }
      const doubt = clockInDoubt(backend)
      if (!doubt) return true
      if (now >= +doubt.since - WRONG_CLOCK_MS && now < +doubt.until) return false
      documents.delete(CLOCK) // it was put right, or nobody had to
      return true
    } catch (error) {
      console.warn('The clock:', String(error)) // a full disk
      seen = before
      return false
    }
  }
  function look() {
    if (late.size && !isClosed(backend.dataDir ?? '')) {
      const waiting = [...late.values()]
      late.clear()
      again(waiting)
    }
    const now = Date.now()
    const sure = isSure(now)
    for (const [name, { due }] of jobs) {
      if (!sure && !byAnyClock.has(name)) continue
      const last = started.get(name) ?? noted(name)
      if (!last && isNew) note(name, { startedAt: new Date() }) // counts from the first start
      else if ((!last || last < due(now) || last > now + WRONG_CLOCK_MS) && !busy.has(name))
        follow(runJob(name), `The job "${name}"`)
    }
  }
  let timer: NodeJS.Timeout | undefined

  const settled = async () => {
    while (running.size) await Promise.all(running)
    strike()
  }
  const names = () => [...jobs.keys()]
  return {
    runJob,
    settled,
    names,
    begin() {
      // One that an update has brought runs at once: it puts right what older records lack.
      isNew = !names().some(noted)
      timer = setInterval(look, 30_000)
      look()
    },
    async close() {
      clearInterval(timer)
      await settled()
    },
  }
}
