// What the back end does by itself: after a write, and at its times. Each field of work has a file in this folder that
// says so when it is loaded:
//   onWrite('cansanluong_lo', ({ backend, id, before, after }) => …)
//   daily('yield', '02:30', (backend) => …)
import type { Change } from '#backend/documents/contract'
import { fromFields } from '#backend/documents/plain'
import { loadFolder } from '#backend/rules/index'
import type { Backend, Data } from '#backend/services'

export interface Written {
  backend: Backend
  path: string
  id: string
  /** Ids of the documents above, by their names: `garden_alerts/{alert}/comments` gives `alert`. */
  above: Record<string, string>
  /** Null: the document is new. */
  before: Data | null
  /** Null: it was deleted. */
  after: Data | null
}

type Run = (backend: Backend) => unknown
type Handler = (written: Written) => unknown

interface Job {
  run: Run
  /** The last moment up to now at which it was due, in milliseconds. */
  due: (now: number) => number
}

const triggers = new Map<string, { names: string[]; handler: Handler }[]>()
const jobs = new Map<string, Job>()

const day = 86_400_000
const vietnam = 7 * 3_600_000

const pattern = (collection: string) => collection.replace(/(\/)[^/]+(?=\/)/g, '$1*')

/** Runs after each write in the collection, before the page hears that it is stored. */
export function onWrite(collection: string, handler: Handler) {
  const names = [...collection.matchAll(/\{(\w+)\}/g)].map(([, name]) => name!)
  const key = pattern(collection)
  triggers.set(key, [...(triggers.get(key) ?? []), { names, handler }])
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

/** Once a day at this time in Vietnam. A day on which the machine was off is caught up at the next start. */
export function daily(name: string, time: string, run: Run) {
  const [hours = 0, minutes = 0] = time.split(':').map(Number)
  const offset = hours * 3_600_000 + minutes * 60_000 - vietnam
  jobs.set(name, { run, due: (now) => now - ((((now - offset) % day) + day) % day) })
}

/** When each job last ran, and how it ended. Pages cannot read this collection. */
const RUNS = 'backendJobs'

export interface Jobs {
  /** Runs a job now, whatever its time is. Fails if the job fails. */
  runJob: (name: string) => Promise<unknown>
  names: () => string[]
  /** Waits for everything that writes have started. */
  settled: () => Promise<void>
  /** Ends the timed work. What pages still write is followed until the store is closed. */
  close: () => Promise<void>
}

let loaded: Promise<unknown> | undefined

export async function startJobs(backend: Backend, timers: boolean): Promise<Jobs> {
  await (loaded ??= loadFolder(import.meta.dirname))
  const running = new Set<Promise<unknown>>()
  const busy = new Set<string>()

  function follow(work: Promise<unknown>, what: string) {
    const watched = work
      .catch((error) => console.error(`${what} failed:`, error))
      .finally(() => running.delete(watched))
    running.add(watched)
  }

  backend.store.onCommit(({ changes }) => {
    for (const change of changes) tell(change)
  })
  function tell({ path, before, after }: Change) {
    const parts = path.split('/')
    const id = parts.pop()!
    const found = triggers.get(pattern(parts.join('/')))
    if (!found) return
    for (const { names, handler } of found) {
      const above = Object.fromEntries(names.map((name, i) => [name, parts[i * 2 + 1]!]))
      const what = `What follows a write of ${path}`
      try {
        const written = { path, id, above, before: before && fromFields(before.fields) }
        const result = handler({ ...written, backend, after: after && fromFields(after.fields) })
        if (result instanceof Promise) follow(result, what)
      } catch (error) {
        console.error(`${what} failed:`, error)
      }
    }
  }

  async function runJob(name: string) {
    const job = jobs.get(name)
    if (!job) throw new Error(`There is no job "${name}"`)
    if (busy.has(name)) throw new Error(`"${name}" is running already`)
    busy.add(name)
    const note = (data: object) => backend.documents.set(`${RUNS}/${name}`, data, { merge: true })
    const startedAt = new Date()
    try {
      const result = await job.run(backend)
      note({ startedAt, endedAt: new Date(), error: null })
      return result
    } catch (error) {
      note({ startedAt, endedAt: new Date(), error: String(error) })
      throw error
    } finally {
      busy.delete(name)
    }
  }

  function look() {
    for (const [name, { due }] of jobs) {
      const last = backend.documents.get<{ startedAt?: Date }>(`${RUNS}/${name}`)?.startedAt
      if (!last) backend.documents.set(`${RUNS}/${name}`, { startedAt: new Date() }) // counts from the first start
      else if (last.getTime() < due(Date.now()) && !busy.has(name)) follow(runJob(name), `The job "${name}"`)
    }
  }
  const timer = timers ? setInterval(look, 30_000) : undefined
  if (timers) look()

  const settled = async () => {
    while (running.size) await Promise.all(running)
  }
  return {
    runJob,
    settled,
    names: () => [...jobs.keys()],
    async close() {
      clearInterval(timer)
      await settled()
    },
  }
}
