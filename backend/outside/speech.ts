// Texts read aloud for devices without a Vietnamese female voice. `SPEECH_ADDRESS` names the service: it takes
// `{ text, lang }` and gives an MP3. Without one a small voice on this machine reads.
import { Worker } from 'node:worker_threads'
import { FunctionError } from '#backend/functions/registry'

const refused = () => new FunctionError('UNAVAILABLE', 'Chưa đọc to được câu trả lời — thử lại sau.')

/** The MP3 in base64. */
export async function speechOf(text: string, signal?: AbortSignal): Promise<string> {
  const address = process.env.SPEECH_ADDRESS
  if (!address) return readHere(text)
  const response = await fetch(address, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ text, lang: 'vi-VN' }),
    signal,
  }).catch(() => undefined)
  if (!response?.ok) throw refused()
  return Buffer.from(await response.arrayBuffer()).toString('base64')
}

/** The voice takes some 60 MB: it goes after so many ms without a word. */
const REST = 5 * 60_000
let speaker: Worker | undefined
let leaving: ReturnType<typeof setTimeout> | undefined
let count = 0
const waiting = new Map<number, { done: (mp3: string) => void; fail: (error: Error) => void }>()

function startVoice() {
  const worker = new Worker(new URL('./speaker.js', import.meta.url), { execArgv: [] })
  worker.unref() // nobody waits for it at the end
  const gone = (error?: unknown) => {
    if (error instanceof Error) console.error('[speech]', error)
    if (speaker !== worker) return
    speaker = undefined
    for (const { fail } of waiting.values()) fail(refused())
    waiting.clear()
  }
  worker.on('message', ({ id, mp3 }: { id: number; mp3: string }) => {
    waiting.get(id)?.done(mp3)
    waiting.delete(id)
    if (!waiting.size) leaving = setTimeout(() => void worker.terminate(), REST).unref()
  })
  worker.on('error', gone)
  worker.on('exit', () => gone())
  return worker
}

function readHere(text: string) {
  clearTimeout(leaving)
  speaker ??= startVoice()
  const id = ++count
  const said = new Promise<string>((done, fail) => waiting.set(id, { done, fail }))
  speaker.postMessage({ id, text })
  return said
}
