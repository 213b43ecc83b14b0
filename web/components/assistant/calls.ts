// The assistant's way to the server: one call, and one whose answer comes as a stream.
import type { Answer, Question, StreamRecord } from '#utils/assistant/protocol'
import { auth } from '#utils/server/backend'
import { fetchFunction } from '#utils/server/functions'
import { doubtNetwork } from '#utils/network'
import { onChanged } from '#utils/news'
import { settings } from '#utils/settings'

const SILENT = 'Trợ lý AI tạm thời không trả lời được — thử lại sau.'
/** Of a question whose answer did not come whole. */
export const BROKEN_ANSWER = 'Mất kết nối giữa chừng — anh/chị hỏi lại giúp.'

/** A refusal of the server; its words are fit for the person. */
export class CallError extends Error {
  constructor(
    message: string,
    readonly code = '',
  ) {
    super(message)
  }
}
const isAbort = (error: unknown) => (error as Error | undefined)?.name === 'AbortError'
/** Failures with a code have words of their own; a lost network speaks English there. */
function hasWords(error: unknown) {
  const { code } = error as { code?: unknown }
  return !!code && code !== 'auth/network-request-failed'
}

async function post(name: string, data: unknown, signal?: AbortSignal, headers = {}) {
  if (!auth.currentUser) throw new CallError('Chưa đăng nhập.', 'UNAUTHENTICATED')
  const body = JSON.stringify({ data: data ?? {} })
  return fetchFunction(name, { method: 'POST', headers, body, signal }, settings.callableRegion)
}

/** Calls one of the assistant's functions. What fails has words for the person. */
export async function callFn<Result>(name: string, data?: unknown, signal?: AbortSignal): Promise<Result> {
  let response: Response
  try {
    response = await post(name, data, signal)
  } catch (error) {
    if (isAbort(error) || hasWords(error)) throw error
    throw new CallError('Lỗi kết nối — kiểm tra mạng rồi thử lại.')
  }
  const reply = (await response.json().catch((error: unknown) => {
    if (isAbort(error)) throw error
    return {}
  })) as { result?: Result; error?: { message?: string; status?: string } } | null
  if (reply?.error) throw new CallError(reply.error.message || 'Lỗi máy chủ', reply.error.status)
  if (!response.ok) throw new CallError(SILENT)
  return reply?.result as Result
}

const SILENCE_MS = 8000 // ms without a word

/** On a dead network the browser waits for minutes: a long silence asks whether the server is still there. */
function whileThere<Result>(waiting: Promise<Result>): Promise<Result> {
  return new Promise((done, fail) => {
    const unheard = onChanged('network', ({ there }) => there || fail(new Error(BROKEN_ANSWER)))
    const timer = setTimeout(() => void doubtNetwork(), SILENCE_MS)
    const end = () => {
      unheard()
      clearTimeout(timer)
    }
    waiting.then(done, fail).finally(end)
  })
}

/** Gives each record of a stream of server-sent events, however the network has cut it. */
async function readEvents(body: ReadableStream<Uint8Array>, take: (record: StreamRecord) => void) {
  const reader = body.getReader()
  const decoder = new TextDecoder()
  let waiting = ''
  const event = (text: string) => {
    for (const line of text.split('\n')) {
      if (!line.startsWith('data: ')) continue
      let record: StreamRecord | null
      try {
        record = JSON.parse(line.slice(6)) as StreamRecord | null
      } catch {
        continue
      }
      if (record) take(record)
    }
  }
  try {
    for (;;) {
      const { done, value } = await whileThere(reader.read())
      waiting += done ? decoder.decode() : decoder.decode(value, { stream: true })
      const events = waiting.split('\n\n')
      waiting = events.pop()!
      events.forEach(event)
      if (done) return event(waiting)
    }
  } finally {
    reader.cancel().catch(() => {}) // of a dead network
  }
}

/** Asks a question; `progress` hears what comes meanwhile. A question that the server has taken is never sent again. */
export async function hoiLuong(
  question: Question,
  signal: AbortSignal,
  progress: (record: StreamRecord) => void,
): Promise<Answer> {
  if (!auth.currentUser) throw new CallError('Chưa đăng nhập.', 'UNAUTHENTICATED')
  const whole = () => callFn<Answer>('hoiAI', question, signal)
  if (typeof ReadableStream === 'undefined' || typeof TextDecoder === 'undefined') return whole()
  let body: ReadableStream<Uint8Array> | null = null
  try {
    const opened = post('hoiAILuong', question, signal, { Accept: 'text/event-stream' })
    // Files fill a slow network: nothing else gets through meanwhile.
    const response = await (question.tep ? opened : whileThere(opened))
    if (response.ok) body = response.body
  } catch (error) {
    if (isAbort(error)) throw error
  }
  if (!body) return whole()
  let answer: Answer | undefined
  let failure: CallError | undefined
  try {
    await readEvents(body, (record) => {
      if (record.loai === 'xong') answer = record.kq
      else if (record.loai === 'loi') failure = new CallError(record.thongBao || SILENT, record.ma)
      else progress(record)
    })
  } catch (error) {
    if (isAbort(error) || hasWords(error)) throw error
    const { message } = error as Error
    throw new CallError(!message || /network|fetch|mạng/i.test(message) ? BROKEN_ANSWER : message)
  }
  if (failure) throw failure
  if (!answer) throw new CallError(BROKEN_ANSWER)
  return answer
}
