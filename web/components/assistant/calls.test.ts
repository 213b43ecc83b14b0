import { expect, test, vi } from 'vitest'
import type { Answer, StreamRecord } from '#utils/assistant/protocol'
import { withBackend } from '#backend/testing'
import { changed } from '#utils/news'
import { callFn, hoiLuong } from './calls'

const kq: Answer = { traLoi: 'Sản lượng: 12 kg', id: '1', lk: [], conLai: 49 }
const event = (record: object) => `data: ${JSON.stringify(record)}\n\n`
const done = event({ loai: 'xong', kq })
const BROKEN = 'Mất kết nối giữa chừng — anh/chị hỏi lại giúp.'

/** A body that arrives in pieces of so many bytes, and may break off. */
function arriving(text: string, size: number, breaks = false) {
  // Cut after encoding, so that with size 1 the two bytes of "Đ" arrive in separate pieces.
  const bytes = new TextEncoder().encode(text)
  let at = 0
  return new ReadableStream<Uint8Array>({
    pull(control) {
      // The first `at` is read before the second adds to it: with size 9 the slices are 0 to 9,
      // then 9 to 18. The last may be shorter.
      if (at < bytes.length) control.enqueue(bytes.slice(at, (at += size)))
      else if (breaks) control.error(new TypeError('network error'))
      else control.close()
    },
  })
}

/** After these words nothing comes any more, and the page hears that the server is away. */
const silent = (text: string) =>
  new ReadableStream<Uint8Array>({
    start(control) {
      control.enqueue(new TextEncoder().encode(text))
      // The stream stays open, so only this news can end the reading; 50 ms is well before the
      // reader's own 8 seconds of silence.
      setTimeout(() => changed('network', { there: false }), 50)
    },
  })

/** Answers the stream's address like this, and the plain one with the answer. */
function server(stream: () => Response | Promise<Response>) {
  const asked: string[] = []
  // Taken before the stub is set, so that calls to anything but the assistant still get through.
  const real = fetch
  vi.stubGlobal('fetch', (address: string | URL | Request, init?: RequestInit) => {
    const name = typeof address === 'string' ? address.split('/').pop()! : ''
    if (!name.startsWith('hoiAI')) return real(address, init)
    asked.push(name)
    // The plain answer lies in `result`, where `callFn` looks for it.
    return Promise.resolve(name === 'hoiAILuong' ? stream() : Response.json({ result: { ...kq, id: 'whole' } }))
  })
  return asked
}

async function ask() {
  const heard: StreamRecord[] = []
  // A failure becomes its message, so that the table can hold answers and failures alike as text.
  const answer = await hoiLuong({ cauHoi: 'x', app: 'y' }, new AbortController().signal, (one) =>
    heard.push(one),
  ).catch((error: Error) => error.message)
  return { answer, text: heard.map((one) => (one.loai === 'chu' ? one.chu : `[${one.loai}]`)).join('') }
}

test('a stream is read however it is cut, and asked again only if it never opened', async () => {
  await withBackend()
  const words = event({ loai: 'buoc', chu: 'Đang tìm' }) + event({ loai: 'chu', chu: 'Đội Quenby ỹ' })
  // Each case: its name, the stream's response, the id or message expected, the text heard, and
  // the number of requests. That is 2 only where the stream never opened and the plain call
  // followed.
  const cases: [what: string, () => Response | Promise<Response>, string, string, asked: number][] = [
    ['bytes of a letter apart', () => new Response(arriving(words + done, 1)), '1', '[buoc]Đội Quenby ỹ', 1],
    ['no blank line at the end', () => new Response(arriving(words + done.trimEnd(), 7)), '1', '[buoc]Đội Quenby ỹ', 1],
    ['lines that are no records', () => new Response(arriving(`: hi\ndata: {oh\n\n${done}`, 9)), '1', '', 1],
    ['ends without an answer', () => new Response(arriving(words, 9)), BROKEN, '[buoc]Đội Quenby ỹ', 1],
    ['falls silent', () => new Response(silent(words)), BROKEN, '[buoc]Đội Quenby ỹ', 1],
    ['breaks off', () => new Response(arriving(words, 9, true)), BROKEN, '[buoc]Đội Quenby ỹ', 1],
    [
      'a failure, whatever follows',
      () => new Response(arriving(event({ loai: 'loi', thongBao: 'Hết lượt' }) + done, 9)),
      'Hết lượt',
      '',
      1,
    ],
    ['refused before it opened', () => new Response('no', { status: 503 }), 'whole', '', 2],
    ['no network at first', () => Promise.reject(new TypeError('Failed to fetch')), 'whole', '', 2],
  ]
  for (const [what, stream, expected, text, times] of cases) {
    const asked = server(stream)
    const { answer, text: heard } = await ask()
    // The name stands on both sides so that a mismatch shows which case it was.
    expect([what, typeof answer === 'string' ? answer : answer.id, heard, asked.length]).toEqual([
      what,
      expected,
      text,
      times,
    ])
    // Otherwise the next `server` would take this stub for the real `fetch`.
    vi.unstubAllGlobals()
  }
})

test('what fails says why in words for the person', async () => {
  await withBackend()
  await expect(callFn('hoiAI', { viec: { lenh: 'xong', id: 'x' } })).rejects.toMatchObject({
    code: 'NOT_FOUND',
    message: 'Việc này không còn trong danh sách.',
  })
  // Only the stream's name gets this rejection; a call to 'hoiAI' would be answered by the stub.
  server(() => Promise.reject(new TypeError('Failed to fetch')))
  await expect(callFn('hoiAILuong')).rejects.toThrow('Lỗi kết nối — kiểm tra mạng rồi thử lại.')
  vi.unstubAllGlobals()
  // With nobody signed in, the call fails before any request is made.
  await withBackend({}, { as: null })
  await expect(callFn('hoiAI')).rejects.toThrow('Chưa đăng nhập.')
})
