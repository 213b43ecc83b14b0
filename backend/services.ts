// What the parts of the embedded back end know of each other.
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Duplex } from 'node:stream'
import type { Admin } from './documents/admin'
import type { Store } from './documents/contract'
import type { Files } from './files/contract'
import type { Identity } from './identity/contract'
import type { LiveValues } from './live/contract'

/** Who asks, as read from the bearer token. */
export interface Caller {
  uid: string
  email?: string
  /** Custom claims, with `role` and the like. */
  claims: Record<string, unknown>
}

/** One store (documents, identity, files, live values) or the functions, behind the common HTTP port. */
export interface Service {
  /** Answers the request and returns true, or returns false to leave it to the next service. */
  handle?: (request: IncomingMessage, response: ServerResponse, url: URL) => boolean | Promise<boolean>
  /** The same for a web socket. */
  upgrade?: (request: IncomingMessage, socket: Duplex, head: Buffer, url: URL) => boolean
  close?: () => void | Promise<void>
}

/** A document's data as the server's own code sees it: plain values, `Date` for times. */
export type Data = Record<string, unknown>

/** What functions, jobs and the sample company see. */
export interface Backend {
  /** Documents in plain values, without access rules. */
  documents: Admin
  store: Store
  identity: Identity
  files: Files
  live: LiveValues
  port: number
  /** `http://127.0.0.1:8080` */
  url: string
  /** Where the data lie; null in memory. */
  dataDir: string | null
  /** Runs a timed job now. */
  runJob: (name: string) => Promise<unknown>
  /** Waits for everything that writes have started. */
  settled: () => Promise<void>
  /** Empties everything; open pages follow. For tests. */
  clear: () => Promise<void>
  close: () => Promise<void>
}
