// One page at the real-time tree: what it listens to and what shall happen when it goes.
import { briefly, onDisk } from '#backend/disk'
import type { Live } from './contract'
import { LiveError, type LiveQuery, selectNodes, pathParts } from './tree'

/** One place of the tree and what a page or the server wants there. */
export interface Wish {
  parts: string[]
  value: unknown
}
export interface Done {
  parts: string[]
  value: Live | null
}

export interface Tree {
  read: (parts: string[]) => Live | null
  /** All or nothing. */
  write: (wishes: Wish[], expected?: string) => void
  /** Whom a token stands for; null if it is no longer valid. */
  who: (token: string | null) => string | null
  /** Throws at whoever may not. */
  checkRead: (parts: string[], token: string | null) => void
  checkWrites: (wishes: Wish[], token: string | null) => void
}

interface Listener {
  parts: string[]
  /** A query has a tag, which every message about it carries. */
  query?: LiveQuery
  tag?: number
  /** What the page was last told of the query. */
  last?: string
}

interface Body {
  p?: string
  d?: unknown
  q?: LiveQuery
  t?: number
  h?: string
  cred?: string
}

/** Places that one page may follow: the heads of a unit follow each of their guards. */
const MAX_LISTENERS = 300
/** Places that one write may change, and wishes for the end of a page. */
const MOST_PLACES = 100
/** Signs of one message in pieces. */
const MAX_LENGTH = 1 << 18

/** Several places below one, each by its path. */
export function mergeOf(parts: string[], value: unknown): Wish[] {
  const entries = Object.entries(value ?? {})
  if (entries.length > MOST_PLACES) throw new LiveError('invalid_data', 'Too much at once')
  return entries.map(([key, inner]) => ({ parts: [...parts, ...pathParts(key)], value: inner as unknown }))
}

const covers = (upper: string[], lower: string[]) =>
  upper.length <= lower.length && upper.every((part, n) => part === lower[n])

/** One person at this page; his token is renewed every hour. */
interface SignIn {
  uid?: string | null
  token: string | null
}

export class LiveSession {
  private listeners: Listener[] = []
  private farewell: (Wish & { by: SignIn })[] = []
  private signIn: SignIn = { token: null }
  private frames: string[] = []
  private awaited = 0
  private gathered = 0

  constructor(
    private readonly tree: Tree,
    private readonly send: (message: unknown) => void,
    private readonly onSignIn: (uid: string) => void = () => {},
  ) {}

  get uid() {
    return this.signIn.uid ?? ''
  }

  private get token() {
    return this.signIn.token
  }

  greet(host: string) {
    const session = Math.random().toString(36).slice(2)
    this.send({ t: 'c', d: { t: 'h', d: { ts: Date.now(), v: '5', h: host, s: session } } })
  }

  /** A long message comes in pieces, after their number; a lone "0" only says that the page is there. */
  receive(text: string) {
    if (!this.awaited && /^\d{1,6}$/.test(text)) {
      this.awaited = Number(text)
      return
    }
    this.frames.push(text)
    this.gathered += text.length
    if (this.gathered > MAX_LENGTH) throw new LiveError('invalid_data', 'Too long')
    if (this.frames.length < this.awaited) return
    this.gathered = 0
    const whole = this.frames.join('')
    this.frames = []
    this.awaited = 0
    const message = JSON.parse(whole) as { t: string; d: { t?: string; r: number; a: string; b: Body } }
    if (message.t === 'c') {
      if (message.d.t === 'p') this.send({ t: 'c', d: { t: 'o', d: null } })
      return
    }
    const { r, a, b } = message.d
    let answer: unknown
    try {
      answer = { s: 'ok', d: this.perform(a, b) ?? {} }
    } catch (error) {
      if (!(error instanceof LiveError)) console.error('live', briefly(error))
      // Without an answer the page keeps what it wanted and asks again with its new token.
      else if (error.status === 'expired_token') return this.expire()
      answer = error instanceof LiveError ? { s: error.status, d: error.message } : { s: 'internal_error', d: '' }
    }
    const tell = () => this.send({ t: 'd', d: { r, b: answer } })
    if (a !== 'p' && a !== 'm') return tell()
    // Without an answer the page keeps what it wrote, and sends it again when it comes back.
    onDisk().then(tell, (error: unknown) => console.error('live', error))
  }

  private perform(action: string, body: Body): unknown {
    const parts = pathParts(body.p ?? '')
    const { tree } = this
    switch (action) {
      case 'auth':
      case 'gauth': {
        const token = body.cred ?? null
        const uid = tree.who(token)
        if (uid && uid === this.signIn.uid) this.signIn.token = token
        else this.signIn = { uid, token }
        if (uid) this.onSignIn(uid)
        return
      }
      case 'unauth':
        this.signIn = { token: null } // what he left for the end stays his
        return
      case 'q': {
        tree.checkRead(parts, this.token)
        this.forget(parts, body.t)
        const listener: Listener = { parts, ...(body.q && { query: body.q, tag: body.t }) }
        if (this.listeners.length >= MAX_LISTENERS) throw new LiveError('unavailable', 'Too many places at once')
        this.tell(listener) // first: a query that cannot be answered stays nowhere
        this.listeners.push(listener)
        return
      }
      case 'n':
        this.forget(parts, body.t)
        return
      case 'g': {
        tree.checkRead(parts, this.token)
        const value = tree.read(parts)
        return body.q ? selectNodes(value, body.q) : value
      }
      case 'p':
      case 'm': {
        const wishes = this.wishes(action === 'm', parts, body.d)
        tree.write(wishes, body.h)
        return
      }
      case 'o':
      case 'om':
        if (this.farewell.length >= MOST_PLACES) throw new LiveError('unavailable', 'Too many wishes')
        this.farewell.push(...this.wishes(action === 'om', parts, body.d).map((one) => ({ ...one, by: this.signIn })))
        return
      case 'oc':
        this.farewell = this.farewell.filter((wish) => !covers(parts, wish.parts))
        return
      default: // statistics and the like
    }
  }

  private wishes(merge: boolean, parts: string[], value: unknown): Wish[] {
    const wishes = merge ? mergeOf(parts, value) : [{ parts, value }]
    this.tree.checkWrites(wishes, this.token)
    return wishes
  }

  private forget(parts: string[], tag?: number) {
    const path = parts.join('/')
    this.listeners = this.listeners.filter((each) => each.tag !== tag || each.parts.join('/') !== path)
  }

  private push(action: 'd' | 'm', { tag }: Listener, parts: string[], data: unknown) {
    this.send({ t: 'd', d: { a: action, b: { p: parts.join('/'), d: data, ...(tag !== undefined && { t: tag }) } } })
  }

  private tell(listener: Listener) {
    let value = this.tree.read(listener.parts)
    if (listener.query) {
      value = selectNodes(value, listener.query)
      const text = JSON.stringify(value)
      if (text === listener.last) return
      listener.last = text
    }
    this.push('d', listener, listener.parts, value)
  }

  changed(changes: Done[]) {
    for (const listener of this.listeners) {
      const { parts, query } = listener
      const related = changes.filter((change) => covers(change.parts, parts) || covers(parts, change.parts))
      if (!related.length) continue
      try {
        this.tree.checkRead(parts, this.token) // rights may have ended since
      } catch (error) {
        if (!(error instanceof LiveError)) throw error
        if (error.status === 'expired_token') return this.expire()
        this.forget(parts, listener.tag)
        this.send({ t: 'd', d: { a: 'c', b: { p: parts.join('/'), ...(query && { q: [query] }) } } })
        continue
      }
      const inside = related.filter((change) => change.parts.length > parts.length)
      if (query || inside.length < related.length) this.tell(listener)
      else if (inside.length === 1) this.push('d', listener, inside[0]!.parts, inside[0]!.value)
      else {
        const below = inside.map((change) => [change.parts.slice(parts.length).join('/'), change.value])
        this.push('m', listener, parts, Object.fromEntries(below))
      }
    }
  }

  /** The page fetches a new token, comes back and listens again. */
  private expire() {
    this.listeners = []
    this.send({ t: 'd', d: { a: 'ac', b: { s: 'expired_token', d: 'The sign-in is no longer valid.' } } })
  }

  end() {
    this.listeners = []
    for (const by of new Set(this.farewell.map((wish) => wish.by)))
      try {
        const wishes = this.farewell.filter((wish) => wish.by === by)
        this.tree.checkWrites(wishes, by.token) // rights may have ended since
        this.tree.write(wishes)
      } catch (error) {
        if (!(error instanceof LiveError)) console.error('live', briefly(error))
      }
  }
}
