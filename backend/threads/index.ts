// Long reading and reckoning goes to a thread beside: this one answers everybody, and must never be busy for more than
// some 50 ms. The thread sees the documents as they stand when the work begins, whatever others write meanwhile.
import { AsyncLocalStorage } from 'node:async_hooks'
import { Worker } from 'node:worker_threads'
import type { Admin } from '#backend/documents/admin'
import type { WantedIndex } from '#backend/documents/contract'

/** Without threads, as in memory, the work is done at once. */
interface Host {
  documents: Admin
  threads: Threads | null
}
export type Reader = Pick<Admin, 'get' | 'find' | 'list' | 'count' | 'store'>

/**
 * `tell` hands over a part of a long result, and resolves when the caller has dealt with it. Where an index was missing
 * the work begins again, and parts are told again.
 */
type Work<Args, Result, Part> = (
  documents: Reader,
  args: Args,
  tell: (part: Part) => Promise<void>,
) => Result | Promise<Result>

export interface Beside<Args, Result, Part> {
  (backend: Host, args: Args, take?: (part: Part) => unknown): Promise<Result>
  work: Work<Args, Result, Part>
}

export interface Task {
  module: string
  name: string
  args: unknown
}
export type Answer = { result: unknown } | { error: unknown } | { part: unknown } | { index: WantedIndex }

/**
 * `export const sums = onThread(import.meta.url, 'sums', (documents, year: number) => …)`, and `await sums(backend, 2026)`.
 * The name is that of the export. What goes in and out is copied: plain values, dates and maps, no classes.
 */
export function onThread<Args, Result, Part = never>(module: string, name: string, work: Work<Args, Result, Part>) {
  const run = async (backend: Host, args: Args, take: (part: Part) => unknown = () => {}) => {
    const { threads, documents } = backend
    if (threads) return (await threads.run({ module, name, args }, take as (part: unknown) => unknown)) as Result
    return work(documents, args, async (part) => {
      await take(part)
    })
  }
  return Object.assign(run, { work }) as Beside<Args, Result, Part>
}

/** A file needed more memory or time than any honest one does. */
export class Overrun extends Error {}

/**
 * For everything that opens or reads through a file, or a long text, that somebody sent: a small one can be made to take
 * all memory, or hours. `export const words = onFileThread(import.meta.url, 'words', (bytes: Uint8Array) => …)`, then
 * `await words(bytes)`. No documents there; fails with `Overrun` where the file asks for too much.
 */
export function onFileThread<Args, Result>(
  module: string,
  name: string,
  work: (args: Args) => Result | Promise<Result>,
) {
  const run = async (args: Args) =>
    files ? ((await files.run({ module, name, args }, () => {})) as Result) : work(args)
  return Object.assign(run, { work })
}

/** One after the other: what is reckoned from older documents is never kept over what was asked for later. */
export function oneByOne<From extends object, Args extends unknown[], Result>(
  work: (backend: From, ...args: Args) => Promise<Result>,
) {
  const last = new WeakMap<From, Promise<unknown>>()
  return (backend: From, ...args: Args) => {
    const run = (last.get(backend) ?? Promise.resolve()).then(() => work(backend, ...args))
    last.set(
      backend,
      run.catch(() => {}),
    )
    return run
  }
}

const asking = new AsyncLocalStorage<string>()
/** Whatever long work this leads to is the account's: where many wait, each person's works take turns with the others'. */
export const askedBy = <Result>(uid: string, work: () => Result): Result => asking.run(uid, work)

/** Two works at a time: a page's question does not wait for the night's tables. */
const most = 2
/** Works that may wait for a sent file, in all and of one person; MB and milliseconds for one. */
const bounds = { waiting: 100, each: 30, memory: 512, time: 30_000 }
/** A thread takes some 50 MB, and a third of a second to begin. */
const idle = 5 * 60_000

/** There while a back end of this process keeps its documents on the disk; elsewhere, as in tests, files open in place. */
let files: Threads | undefined
let stores = 0

export class Threads {
  private readonly free: Worker[] = []
  private readonly running = new Set<Promise<unknown>>()
  /** By account; who was served last stands last. '' is the server itself. */
  private readonly waiting = new Map<string, (() => void)[]>()
  /** How many threads each account has now. */
  private readonly served = new Map<string, number>()
  private busy = 0
  private readonly timer = setInterval(() => void this.free.shift()?.terminate(), idle).unref()

  /** Without documents for what people sent. */
  constructor(
    private readonly file: string | null,
    private readonly makeIndex: (wanted: WantedIndex) => unknown = () => {},
  ) {
    if (file && !stores++) files = new Threads(null)
  }

  async run(task: Task, take: (part: unknown) => unknown): Promise<unknown> {
    const uid = asking.getStore() ?? ''
    if (this.mayBegin(uid)) this.serve(uid, 1)
    else await this.turn(uid)
    const run = this.work(task, take)
    const done = run.catch(() => {}).finally(() => this.running.delete(done))
    this.running.add(done)
    try {
      return await run
    } finally {
      this.serve(uid, -1)
      this.callNext()
    }
  }

  /** Whoever has ten years reckoned, twice, leaves one further thread beside the documents to everybody else. */
  private mayBegin(uid: string) {
    return this.busy < most || (!!this.file && this.busy === most && !this.served.has(uid))
  }

  private serve(uid: string, more: 1 | -1) {
    this.busy += more
    const now = (this.served.get(uid) ?? 0) + more
    if (now) this.served.set(uid, now)
    else this.served.delete(uid)
  }

  private turn(uid: string) {
    const mine = this.waiting.get(uid) ?? []
    const all = [...this.waiting.values()].reduce((sum, one) => sum + one.length, 0)
    if (!this.file && (all >= bounds.waiting || (uid && mine.length >= bounds.each)))
      throw new Overrun('Too many files at once')
    this.waiting.set(uid, mine)
    return new Promise<void>((next) => mine.push(next))
  }

  private callNext() {
    const first = [...this.waiting].find(([uid]) => this.mayBegin(uid))
    if (!first) return
    const [uid, works] = first
    const next = works.shift()!
    this.waiting.delete(uid)
    if (works.length) this.waiting.set(uid, works)
    this.serve(uid, 1)
    next()
  }

  private work(task: Task, take: (part: unknown) => unknown) {
    const worker = this.free.pop() ?? this.start()
    worker.ref()
    return new Promise((resolve, reject) => {
      const late =
        this.file === null &&
        setTimeout(() => {
          end()
          void worker.terminate()
          reject(new Overrun(`${task.name}: more than ${bounds.time} ms`))
        }, bounds.time)
      const end = () => {
        if (late) clearTimeout(late)
        worker.off('message', hear).off('error', fail).off('exit', fail)
        worker.unref()
      }
      /** What kills the thread, as too little memory, kills this work only. */
      const fail = (cause: unknown) => {
        end()
        const { code, message } = cause as NodeJS.ErrnoException
        if (code === 'ERR_WORKER_OUT_OF_MEMORY') reject(new Overrun(`${task.name}: ${message}`))
        else reject(cause instanceof Error ? cause : new Error(`The thread ended: ${String(cause)}`))
      }
      const hear = async (answer: Answer) => {
        if ('result' in answer || 'error' in answer) {
          end()
          this.free.push(worker)
          if ('result' in answer) resolve(answer.result)
          else reject(answer.error)
          return
        }
        try {
          if ('index' in answer) await this.makeIndex(answer.index)
          else await asking.run('', () => take(answer.part)) // what this leads to does not wait for the thread that waits for it
          worker.postMessage(null)
        } catch (error) {
          end()
          void worker.terminate() // nobody wants the rest
          reject(error)
        }
      }
      worker.on('message', hear).on('error', fail).on('exit', fail)
      worker.postMessage(task)
    })
  }

  private start() {
    const resourceLimits = this.file === null ? { maxOldGenerationSizeMb: bounds.memory } : undefined
    const options = { workerData: this.file, execArgv: [], resourceLimits }
    const worker = new Worker(`${import.meta.dirname}/start.js`, options)
    worker.on('error', () => {}) // whose work it was has heard of it
    worker.once('exit', () => {
      const at = this.free.indexOf(worker)
      if (at >= 0) this.free.splice(at, 1)
    })
    return worker
  }

  /** Before the documents are closed: no thread may look at them any more. */
  async close() {
    clearInterval(this.timer)
    while (this.busy) await Promise.all(this.running)
    await Promise.all(this.free.splice(0).map((worker) => worker.terminate()))
    if (!this.file || --stores) return
    const last = files
    files = undefined
    await last?.close()
  }
}
