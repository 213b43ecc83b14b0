// The real-time tree: small values that change often, such as the guards' positions.
import type { IncomingMessage, ServerResponse } from 'node:http'
import { type WebSocket, WebSocketServer } from 'ws'
import { openDatabase } from '#backend/database'
import { onDisk } from '#backend/disk'
import { readBody, sendJson, senderOf } from '#backend/http'
import { hasTime, spendTime } from '#backend/turns'
import type { Caller } from '#backend/contract'
import type { LiveOptions, LiveValues } from './contract'
import { type Done, LiveSession, mergeOf, type Tree, type Wish } from './session'
import { nodeAt, treeOfLeaves, hashOf, leavesOf, LiveError, MOST_VALUES, withNode, pathParts, toLive } from './tree'

export type * from './contract'

/** Largest message of a page (bytes): the values here are small, and whoever reaches the port may send one. */
const MAX_BYTES = 1 << 18
/** Bytes that may wait for a page. */
const MOST_UNSENT = 10 << 20
const SILENCE_MS = 150_000
/** What one account's windows may take of everybody's time when a value changes: ms. A head of a unit takes one. */
const MOST_TELLING = 100
/** Sockets of one sender before anybody signs in at them, and of one account over all its tabs and devices. */
const MOST_SOCKETS = 100

export function openLive({ file, verify, rules, get, find, mayOf }: LiveOptions): LiveValues {
  const db = openDatabase(file, 'create table if not exists live(path text primary key, value text) without rowid')
  let tree = treeOfLeaves(db.prepare('select path, value from live').all() as { path: string; value: string }[])
  const sessions = new Map<LiveSession, WebSocket>()

  const removeBelow = db.prepare('delete from live where path = ? or (path > ? and path < ?)')
  const insert = db.prepare('insert into live values(?, ?)')
  const keep = db.transaction((changes: Done[]) => {
    for (const { parts, value } of changes) {
      if (!parts.length) db.exec('delete from live')
      for (let n = 1; n < parts.length; n++) removeBelow.run(parts.slice(0, n).join('/'), '', '')
      const path = parts.join('/')
      removeBelow.run(path, `${path}/`, `${path}0`) // '0' follows '/'
      for (const [leaf, inner] of leavesOf(value, path)) insert.run(leaf, JSON.stringify(inner))
    }
  })

  /** What the wishes make of the tree, and what they write. */
  function fulfil(wishes: Wish[]) {
    const now = Date.now()
    const room = { values: MOST_VALUES }
    let next = tree
    const changes = wishes.map(({ parts, value }): Done => {
      const clean = toLive(value, nodeAt(next, parts), now, room)
      next = withNode(next, parts, clean)
      return { parts, value: clean }
    })
    return { next, changes }
  }

  const denied = () => new LiveError('permission_denied', 'Permission denied')

  function callerOf(token: string | null) {
    const caller = token ? verify(token) : null
    if (token && !caller) throw new LiveError('expired_token', 'The sign-in is no longer valid.')
    return caller
  }

  /** The entry of the tree that a path belongs to, after its rule said yes; fails if that says no. */
  function check(way: 'read' | 'write', [top = '', ...rest]: string[], caller: Caller | null) {
    const rule = Object.hasOwn(rules, top) ? rules[top]! : null
    const entry = [top, ...rest.slice(0, 1)]
    const ask = { caller, may: mayOf(caller, way === 'read'), rest, doc: nodeAt(tree, entry), get, find }
    if (!rule?.[way](ask)) throw denied()
    return { rule, entry, ask }
  }

  const live: Tree = {
    read: (parts) => nodeAt(tree, parts),
    write(wishes, expected) {
      if (expected !== undefined && expected !== hashOf(nodeAt(tree, wishes[0]!.parts)))
        throw new LiveError('datastale', 'The value has changed.')
      const { next, changes } = fulfil(wishes)
      keep(changes)
      tree = next
      const spent = new Map<string, number>()
      for (const [session, socket] of sessions) {
        const start = performance.now()
        // A hundred windows may follow hundreds of places each: those that are left come back and ask for the present state.
        if ((spent.get(session.uid) ?? 0) > MOST_TELLING) {
          socket.terminate()
          continue
        }
        try {
          session.changed(changes)
        } catch (error) {
          console.error('live', error) // the fault of one page is not that of who wrote
        }
        // Whoever follows so much that it keeps everybody waiting is told no more.
        const { uid } = session
        if (!uid) continue
        const took = performance.now() - start
        spent.set(uid, (spent.get(uid) ?? 0) + took)
        spendTime(uid, took)
        if (!hasTime(uid)) socket.terminate()
      }
    },
    who: (token) => (token ? (verify(token)?.uid ?? null) : null),
    checkRead: (parts, token) => void check('read', parts, callerOf(token)),
    checkWrites(wishes, token) {
      const caller = callerOf(token)
      if (!caller) throw denied()
      const places = wishes.map(({ parts }) => check('write', parts, caller))
      const { next } = fulfil(wishes)
      for (const { rule, entry, ask } of places) if (rule.takes && !rule.takes(ask, nodeAt(next, entry))) throw denied()
    },
  }

  const sockets = new WebSocketServer({ noServer: true, maxPayload: MAX_BYTES, allowSynchronousEvents: false })
  /** By sender, then by account. */
  const open = new Map<string, number>()
  function enter(key: string) {
    const number = open.get(key) ?? 0
    if (number < MOST_SOCKETS) open.set(key, number + 1)
    return number < MOST_SOCKETS
  }
  function leave(key: string) {
    const number = open.get(key)! - 1
    if (number) open.set(key, number)
    else open.delete(key)
  }

  function begin(socket: WebSocket, request: IncomingMessage) {
    const sender = senderOf(request)
    let place = sender
    if (!enter(sender)) return socket.terminate()
    const send = (message: unknown) => {
      // Who does not take in what is sent comes back and asks for the present state.
      if (socket.bufferedAmount > MOST_UNSENT) socket.terminate()
      else socket.send(JSON.stringify(message))
    }
    const session = new LiveSession(live, send, (uid) => {
      const own = `account ${uid}`
      if (place === own) return
      if (!hasTime(uid) || !enter(own)) return socket.terminate()
      leave(place)
      place = own
    })
    sessions.set(session, socket)
    // A telephone that lost its network says no goodbye; pages speak every 45 seconds. Strangers have nothing to say.
    const silence = setTimeout(() => socket.terminate(), SILENCE_MS).unref()
    socket.on('message', (data) => {
      if (place !== sender) silence.refresh()
      try {
        session.receive((data as Buffer).toString())
      } catch {
        socket.terminate() // not the protocol
      }
    })
    socket.on('error', () => socket.terminate())
    socket.on('close', () => {
      clearTimeout(silence)
      leave(place)
      if (sessions.delete(session)) session.end()
    })
    session.greet(request.headers.host ?? '')
  }

  /** `/apk_devices/UID.json`: the same tree without a socket. */
  async function answer(request: IncomingMessage, response: ServerResponse, url: URL) {
    const parts = pathParts(decodeURIComponent(url.pathname.slice(0, -5)))
    const token = url.searchParams.get('auth') ?? request.headers.authorization ?? null
    const { method = 'GET' } = request
    const silent = url.searchParams.get('print') === 'silent'
    let result: unknown
    if (method === 'GET') {
      live.checkRead(parts, token)
      result = live.read(parts)
    } else {
      if (!callerOf(token)) throw denied() // nobody unknown has a body read
      const body = (await readBody(request, MAX_BYTES)).toString()
      const value: unknown = method === 'DELETE' ? null : JSON.parse(body)
      if (method === 'PUT' || method === 'DELETE') {
        live.checkWrites([{ parts, value }], token)
        live.write([{ parts, value }])
        result = live.read(parts)
      } else if (method === 'PATCH' && typeof value === 'object' && value) {
        const wishes = mergeOf(parts, value)
        live.checkWrites(wishes, token)
        live.write(wishes)
        result = value
      } else throw new LiveError('invalid_data', 'Not possible')
    }
    if (method !== 'GET') await onDisk()
    if (silent) response.writeHead(204).end()
    else sendJson(response, 200, result)
  }

  return {
    async handle(request, response, url) {
      const top = /^\/([^/]+)(\/.*)?\.json$/.exec(url.pathname)?.[1]
      if (!top || !(Object.hasOwn(rules, top) || url.searchParams.has('ns'))) return false // the pages have .json files, too
      try {
        await answer(request, response, url)
      } catch (error) {
        const known = error instanceof LiveError
        const refused = known && /^(permission_denied|expired_token)$/.test(error.status)
        const bad = known || error instanceof SyntaxError || error instanceof URIError
        if (!bad) console.error('live', error)
        sendJson(response, refused ? 401 : bad ? 400 : 500, { error: bad ? error.message : 'Internal error' })
      }
      return true
    },
    upgrade(request, socket, head, url) {
      if (url.pathname !== '/.ws') return false
      sockets.handleUpgrade(request, socket, head, begin)
      return true
    },
    get: (path) => live.read(pathParts(path)),
    set: (path, value) => live.write([{ parts: pathParts(path), value }]),
    clear: () => live.write([{ parts: [], value: null }]),
    close() {
      const ending = [...sessions.keys()]
      sessions.clear() // nobody is told any more; the pages come back and ask
      for (const session of ending) session.end()
      for (const socket of sockets.clients) socket.terminate()
      db.close()
    },
  }
}
