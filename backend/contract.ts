// What every part of the embedded back end is to the others: who asks, what a document holds, how a service answers.
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Duplex } from 'node:stream'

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
