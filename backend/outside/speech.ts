// Texts read aloud for devices without a Vietnamese female voice. `SPEECH_ADDRESS` names the service: it takes
// `{ text, lang }` and gives an MP3. Without one the program `espeak-ng` reads, where this machine has it.
import { spawn } from 'node:child_process'
import { buffer } from 'node:stream/consumers'
import { Mp3Encoder } from '@breezystack/lamejs'
import { FunctionError } from '#backend/functions/registry'

const refused = () => new FunctionError('UNAVAILABLE', 'Chưa đọc to được câu trả lời — thử lại sau.')

/** The MP3 in base64. */
export async function speechOf(text: string, signal?: AbortSignal): Promise<string> {
  const address = process.env.SPEECH_ADDRESS
  if (!address) return readHere(text, signal)
  const response = await fetch(address, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ text, lang: 'vi-VN' }),
    signal,
  }).catch(() => undefined)
  if (!response?.ok) throw refused()
  return Buffer.from(await response.arrayBuffer()).toString('base64')
}

/** The program's sound: 16 bits, one channel, so many samples a second, behind a head of 44 bytes. */
const SAMPLE_RATE = 22_050
const HEAD_BYTES = 44

async function readHere(text: string, signal?: AbortSignal) {
  const voice = spawn('espeak-ng', ['-v', 'vi+f2', '-s', '160', '--stdin', '--stdout'], { signal })
  const failed = new Promise<never>((_, fail) => voice.on('error', () => fail(refused())))
  voice.stdin.on('error', () => {}) // it is told above
  voice.stdin.end(text)
  const sound = (await Promise.race([buffer(voice.stdout), failed])).subarray(HEAD_BYTES)
  if (!sound.length) throw refused()
  const samples = new Int16Array(sound.length >> 1)
  for (let i = 0; i < samples.length; i++) samples[i] = sound.readInt16LE(i * 2)
  const encoder = new Mp3Encoder(1, SAMPLE_RATE, 32)
  return Buffer.concat([encoder.encodeBuffer(samples), encoder.flush()].map((part) => Buffer.from(part))).toString(
    'base64',
  )
}
