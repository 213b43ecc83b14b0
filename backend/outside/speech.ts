// Texts read aloud for devices without a Vietnamese female voice. `SPEECH_ADDRESS` names the service: it takes
// `{ text, lang }` and gives an MP3. Without one nobody reads, and the page says so.
import { FunctionError } from '#backend/functions/registry'

const refused = () => new FunctionError('UNAVAILABLE', 'Chưa đọc to được câu trả lời — thử lại sau.')

/** The MP3 in base64. */
export async function speechOf(text: string, signal?: AbortSignal): Promise<string> {
  const address = process.env.SPEECH_ADDRESS
  if (!address) throw refused()
  const response = await fetch(address, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ text, lang: 'vi-VN' }),
    signal,
  }).catch(() => undefined)
  if (!response?.ok) throw refused()
  return Buffer.from(await response.arrayBuffer()).toString('base64')
}
