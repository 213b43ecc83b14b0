// Long reading and reckoning goes to a thread beside: this one answers everybody, and must never be busy for more than
// some 50 ms. The thread sees the documents as they stand when the work begins, whatever others write meanwhile.
import { Worker } from 'node:worker_threads'
import type { Admin } from '#backend/documents/admin'
import type { WantedIndex } from '#backend/documents/contract'

/** Without threads, as in memory, the work is done at once. */
interface Host {
  documents: Admin
  threads: Threads | null
}
export type Reader = Pick<Admin, 'get' | 'find' | 'list' | 'count'>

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
 * `export const sums = beside(import.meta.url, 'sums', (documents, year: number) => …)`, and `await sums(backend, 2026)`.
 * The name is that of the export. What goes in and out is copied: plain values, dates and maps, no classes.
 */
export function beside<Args, Result, Part = never>(module: string, name: string, work: Work<Args, Result, Part>) {
  const run = async (backend: Host, args: Args, take: (part: Part) => unknown = () => {}) => {
    const { threads, documents } = backend
    if (threads) return (await threads.run({ module, name, args }, take as (part: unknown) => unknown)) as Result
    return work(documents, args, async (part) => {
      await take(part)
    })
  }
  return Object.assign(run, { work }) as Beside<Args, Result, Part>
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

/** Two works at a time: a page's question does not wait for the night's tables. */
const most = 2
/** A thread takes some 50 MB, and a third of a second to begin. */
const idle = 5 * 60_000

export class Threads {
  private readonly free: Worker[] = []
  private readonly running = new Set<Promise<unknown>>()
  private readonly waiting: (() => void)[] = []
  private busy = 0
  private readonly timer = setInterval(() => void this.free.shift()?.terminate(), idle).unref()

  constructor(
    private readonly file: string,
    private readonly makeIndex: (wanted: WantedIndex) => void,
  ) {}

  async run(task: Task, take: (part: unknown) => unknown): Promise<unknown> {
    if (this.busy >= most) await new Promise<void>((next) => this.waiting.push(next))
    else this.busy++
    const run = this.work(task, take)
    const done = run.catch(() => {}).finally(() => this.running.delete(done))
    this.running.add(done)
    try {
      return await run
    } finally {
      const next = this.waiting.shift()
      if (next) next()
      else this.busy--
    }
  }

  private work(task: Task, take: (part: unknown) => unknown) {
    const worker = this.free.pop() ?? this.start()
    worker.ref()
    return new Promise((resolve, reject) => {
      const end = () => {
        worker.off('message', hear).off('error', fail).off('exit', fail)
        worker.unref()
      }
      /** What kills the thread, as too little memory, kills this work only. */
      const fail = (cause: unknown) => {
        end()
        reject(cause instanceof Error ? cause : new Error(`The thread ended: ${String(cause)}`))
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
          if ('index' in answer) this.makeIndex(answer.index)
          else await take(answer.part)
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
    const worker = new Worker(`${import.meta.dirname}/start.js`, { workerData: this.file, execArgv: [] })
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
  }
}
