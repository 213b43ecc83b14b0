// What the parts of the embedded back end know of each other.
import type { Admin } from './documents/admin'
import type { Store } from './documents/contract'
import type { Files } from './files/contract'
import type { Identity } from './identity/contract'
import type { LiveValues } from './live/contract'
import type { Threads } from './threads/index'

export type { Caller, Data, Service } from './contract'

/** What functions, jobs and the sample company see. */
export interface Backend {
  /** Documents in plain values, without access rules. */
  documents: Admin
  store: Store
  /** For `beside`: null in memory. */
  threads: Threads | null
  identity: Identity
  files: Files
  live: LiveValues
  port: number
  /** `http://127.0.0.1:8080` */
  url: string
  /** Where the data lie; null in memory. */
  dataDir: string | null
  /** Nothing can be stored: the folder that is read, the data's own or a copy. */
  reading: string | null
  /** Runs a timed job now. */
  runJob: (name: string) => Promise<unknown>
  /** Waits for everything that writes have started. */
  settled: () => Promise<void>
  /** Empties everything; open pages follow. For tests. */
  clear: () => Promise<void>
  close: () => Promise<void>
}
