// Server functions name themselves here, in the `functions` of their field of work, whose files are loaded at the start.
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Backend, Caller, Data } from '#backend/services'
import { rightsHeldBy } from '#backend/rules/kept-rights'
import { colleagues, isAdmin, mayWrite, staff } from '#backend/rules/people'
import { answerOfRule } from '#backend/rules/refusal'
import { hasRight, type Right } from '#utils/account/rights'

/** One call, as its function sees it. */
export interface Call {
  /** What the page sent: the `data` of a callable function, the JSON body of a plain one. Nobody has checked it. */
  data: Data
  caller: Caller
  backend: Backend
  /** With the query of a plain function. */
  url: URL
  /** The address of all functions of this region, as the caller reaches them. */
  base: string
  request: IncomingMessage
  /** Plain functions may answer here themselves: a picture, a stream. Then they return nothing. */
  response: ServerResponse
  /** The body as it came. */
  body: Buffer
  /** Ends work for a page that has gone. */
  signal: AbortSignal
}
/** A call of a function that needs no sign-in. */
export type OpenCall = Omit<Call, 'caller'> & { caller: Caller | null }

/** Who may call a function: refuses everybody else with a `FunctionError`, before what was sent is read. */
export type Owner = (call: Pick<OpenCall, 'caller' | 'backend' | 'url'>) => void
/** Also callers who are not signed in. */
export const everybody = 'everybody'
/** Whoever was given an address that holds: `check` refuses all others, before what they send is read. */
export interface ByAddress {
  check: (call: Pick<OpenCall, 'backend' | 'url'>) => void
}

export interface RegisteredFunction {
  kind: 'callable' | 'plain'
  owner: Owner | ByAddress | typeof everybody
  handler: (call: Call) => unknown
}

export const registeredFunctions = new Map<string, RegisteredFunction>()

const named =
  (kind: RegisteredFunction['kind']): Register =>
  (name: string, owner: RegisteredFunction['owner'], handler: (call: never) => unknown) => {
    registeredFunctions.set(name, { kind, owner, handler: handler as RegisteredFunction['handler'] })
  }

interface Register {
  (name: string, owner: Owner, handler: (call: Call) => unknown): void
  (name: string, owner: typeof everybody | ByAddress, handler: (call: OpenCall) => unknown): void
}

/** For `callFunction`: what the handler returns is the result, a `FunctionError` reaches the page with its code. */
export const callable = named('callable')
/** For `postFunction` and plain requests: what the handler returns is the JSON answer. */
export const plainRequest = named('plain')

const statuses = {
  INVALID_ARGUMENT: 400,
  FAILED_PRECONDITION: 400,
  UNAUTHENTICATED: 401,
  PERMISSION_DENIED: 403,
  NOT_FOUND: 404,
  ALREADY_EXISTS: 409,
  ABORTED: 409,
  RESOURCE_EXHAUSTED: 429,
  INTERNAL: 500,
  UNIMPLEMENTED: 501,
  UNAVAILABLE: 503,
  DEADLINE_EXCEEDED: 504,
}

/** A refusal with words for the person in front of the page. */
export class FunctionError extends Error {
  constructor(
    readonly status: keyof typeof statuses,
    message: string,
    readonly details?: unknown,
  ) {
    super(message)
  }
  get http() {
    return statuses[this.status]
  }
}

/** For the rules of `backend/rules`. */
export const askerOf = ({ caller, backend }: Pick<OpenCall, 'caller' | 'backend'>) => ({
  caller,
  get: (path: string) => backend.documents.get(path),
  may: (right: Right) => hasRight(rightsHeldBy(backend.store, caller), right),
  /** Also auditors, who change nothing. */
  sees: (right: Right) => hasRight(rightsHeldBy(backend.store, caller), right, true),
})

/** An owner made of a rule, with the words for those whom it refuses without its own. Who does not work here is asked for in `outsiders`. */
export const only =
  (may: Rule, refusal: string, { outsiders }: { outsiders?: Rule } = {}): Owner =>
  (call) => {
    const ask = askerOf(call)
    const answer = answerOfRule(() => (!!staff(ask) || !!outsiders?.(ask)) && may(ask))
    if (answer !== true) throw new FunctionError('PERMISSION_DENIED', answer || refusal)
  }
type Rule = (ask: ReturnType<typeof askerOf>) => boolean

/** Whoever has an account, partners too. Anybody can make one: such a function tells each caller only his own. */
export const anyAccount: Owner = () => {}
export const staffOnly = only(colleagues, 'Tài khoản của bạn chưa được cấp quyền.')
export const adminsOnly = only(isAdmin, 'Chỉ quản trị viên được làm việc này.')
/** For functions that change records: people who work here, but no auditors. */
export const writersOnly = only(mayWrite, 'Bạn không có quyền thay đổi dữ liệu.')

/** A text that a page sent, without blanks around it; '' for anything else. */
export const sentText = (value: unknown, longest = 10_000) =>
  typeof value === 'string' ? value.trim().slice(0, longest) : ''

/** Answers with server-sent events: each call sends one record. */
export function sendEvents({ response }: OpenCall) {
  response.writeHead(200, {
    'content-type': 'text/event-stream; charset=utf-8',
    'cache-control': 'no-store',
    'x-accel-buffering': 'no',
  })
  response.flushHeaders()
  return (record: unknown) => void response.write(`data: ${JSON.stringify(record)}\n\n`)
}
