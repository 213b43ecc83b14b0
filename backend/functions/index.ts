// Server functions over HTTP: /PROJECT/REGION/NAME, for the web SDK's callables and for plain requests alike.
import type { IncomingMessage, ServerResponse } from 'node:http'
import { callOnce } from '#backend/calls'
import { briefly, changesSoFar, isDiskFault, onDisk } from '#backend/disk'
import { StoreError } from '#backend/documents/contract'
import { loadAll } from '#backend/fields'
import { originOf, readBody, readJson, sendJson, TooLarge } from '#backend/http'
import { IdentityError } from '#backend/identity/contract'
import type { Backend, Data, Service } from '#backend/services'
import { askedBy, Overrun } from '#backend/threads/index'
import { atPace, myTurn } from '#backend/turns'
import {
  anyAccount,
  type Call,
  type RegisteredFunction,
  everybody,
  FunctionError,
  registeredFunctions,
} from './registry'

/** Bytes of a request, and of one to a function that strangers, or accounts that anybody can make, may call. */
const MAX_BYTES = 25 << 20
const LARGEST_UNKNOWN = 1 << 16
const open: RegisteredFunction['owner'][] = [everybody, anyAccount]
const address = /^(\/[\w-]+\/([a-z]+-[a-z]+\d))\/([\w-]+)$/

function parse(entry: RegisteredFunction, request: IncomingMessage, body: Buffer): Data {
  const type = request.headers['content-type'] ?? ''
  if (!body.length || (entry.kind === 'plain' && !/json|text\/plain|^$/.test(type))) return {}
  let sent: unknown
  try {
    sent = readJson(body.toString())
  } catch (error) {
    if (error instanceof TooLarge) throw error
    throw new FunctionError('INVALID_ARGUMENT', 'The body is not JSON')
  }
  if (entry.kind === 'callable') sent = (sent as { data?: unknown } | null)?.data
  if (sent !== null && sent !== undefined && (typeof sent !== 'object' || Array.isArray(sent)))
    throw new FunctionError('INVALID_ARGUMENT', 'An object is expected')
  return (sent ?? {}) as Data
}

function refuse(response: ServerResponse, name: string, kind: RegisteredFunction['kind'] | undefined, thrown: unknown) {
  let error = thrown
  if (error instanceof TooLarge)
    error = new FunctionError('INVALID_ARGUMENT', 'Dữ liệu gửi lên quá lớn (tối đa 25 MB).')
  if (error instanceof IdentityError && error.code === 'TOO_MANY_ATTEMPTS_TRY_LATER')
    error = new FunctionError('RESOURCE_EXHAUSTED', 'Máy chủ đang bận, vui lòng thử lại sau ít phút.')
  if (error instanceof Overrun) {
    console.warn(`[functions] ${name}: ${error.message}`)
    error = new FunctionError('INVALID_ARGUMENT', 'Tệp này quá lớn hoặc quá phức tạp, máy chủ không đọc được.')
  }
  if (error instanceof IdentityError && error.code === 'WEAK_PASSWORD')
    error = new FunctionError('INVALID_ARGUMENT', 'Mật khẩu này quá dễ đoán. Hãy chọn mật khẩu khác.')
  if (error instanceof IdentityError && error.code === 'PASSWORD_DOES_NOT_MEET_REQUIREMENTS')
    error = new FunctionError('INVALID_ARGUMENT', 'Mật khẩu này đã dùng rồi. Hãy chọn mật khẩu khác.')
  if (error instanceof StoreError && error.status === 'INVALID_ARGUMENT') {
    console.warn(`[functions] ${name}: ${error.message.slice(0, 200)}`)
    error = new FunctionError('INVALID_ARGUMENT', 'Dữ liệu gửi lên không hợp lệ.') // no path or value of a document
  }
  if (!(error instanceof FunctionError)) {
    console.error(`[functions] ${name}:`, briefly(error))
    const why = isDiskFault(error)
      ? 'Máy chủ đang không lưu được dữ liệu. Hãy báo quản trị viên, rồi thử lại sau.'
      : 'Máy chủ gặp lỗi, vui lòng thử lại sau.'
    error = new FunctionError('INTERNAL', why)
  }
  if (response.headersSent) return void response.destroy() // the page must not take half an answer for a whole one
  const { status, message, details, http } = error as FunctionError
  if (kind === 'callable') sendJson(response, http, { error: { status, message, details } })
  else sendJson(response, http, { ok: false, success: false, error: message, code: status, details })
}

export async function openFunctions(backend: Backend): Promise<Service> {
  await loadAll('functions')

  return {
    async handle(request, response, url) {
      const [, path, region, name = ''] = address.exec(url.pathname) ?? []
      if (!path) return false
      const entry = registeredFunctions.get(name)
      try {
        if (!entry) throw new FunctionError('NOT_FOUND', `No function ${name} in ${region}`)
        const caller = backend.identity.verify(request.headers.authorization)
        // Before the body: nobody unknown fills the memory.
        if (typeof entry.owner === 'object') entry.owner.check({ backend, url })
        else if (entry.owner !== everybody) {
          if (!caller) throw new FunctionError('UNAUTHENTICATED', 'Phiên đăng nhập hết hạn — đăng nhập lại.')
          entry.owner({ caller, backend, url })
        }
        const gone = new AbortController()
        response.once('close', () => gone.abort())
        const body = await readBody(request, open.includes(entry.owner) ? LARGEST_UNKNOWN : MAX_BYTES)
        const tooMuch = () => new FunctionError('RESOURCE_EXHAUSTED', 'Máy chủ đang bận, vui lòng thử lại sau ít phút.')
        const read = () => parse(entry, request, body)
        const call = {
          data: caller ? atPace(caller.uid, read, tooMuch) : read(),
          caller,
          backend,
          url,
          base: originOf(request) + path,
          request,
          response,
          body,
          signal: gone.signal,
        } as Call
        const id = entry.kind === 'callable' && caller && url.searchParams.get('call')?.slice(0, 40)
        if (open.includes(entry.owner)) await myTurn()
        const run = async () => {
          const before = changesSoFar()
          const answer = await (caller
            ? atPace(caller.uid, () => askedBy(caller.uid, () => entry.handler(call)), tooMuch)
            : entry.handler(call))
          if (changesSoFar() !== before) await onDisk()
          return answer
        }
        const answer = await (id ? callOnce(`${caller.uid} ${name} ${id}`, run) : run())
        if (response.headersSent) response.end() // a stream of the function's own
        else sendJson(response, 200, entry.kind === 'callable' ? { result: answer ?? null } : (answer ?? {}))
      } catch (error) {
        refuse(response, name, entry?.kind, error)
      }
      return true
    },
  }
}
