// Answers read aloud: by the browser's Vietnamese female voice, else by the server's.
import { button } from '#components/button'
import { blocksOf, SPOKEN_AT_ONCE } from '#utils/assistant/protocol'
import { notify } from '#utils/notify'
import { tachGoiY } from './answers'
import { callFn } from './calls'

const MAX_LENGTH = 180 // characters that browsers speak without a break
const SUMMARY_LENGTH = 600
const OPENING_LENGTH = 400

/** The text in pieces that are spoken one after another. */
export function tachDoc(text: string): string[] {
  const pieces: string[] = []
  for (const sentence of text.replace(/([.!?])\s+/g, '$1\n').split(/[\r\n]+/)) {
    let rest = sentence.trim()
    while (rest.length > MAX_LENGTH) {
      const [comma, blank] = [',', ' '].map((sign) => rest.lastIndexOf(sign, MAX_LENGTH))
      const at = comma! >= 60 ? comma! + 1 : blank! >= 60 ? blank! : MAX_LENGTH
      pieces.push(rest.slice(0, at).trim())
      rest = rest.slice(at).trim()
    }
    if (rest) pieces.push(rest)
  }
  return pieces
}

/** What is read of an answer: its summary, else its first two sentences. */
export function chuDeDoc(answer: string): string {
  const { text, spoken: summary } = tachGoiY(answer)
  if (summary)
    return summary
      .replace(/[*_`#>|]/g, '')
      .replace(/\s+/g, ' ')
      .trim()
      .slice(0, SUMMARY_LENGTH)
  const plain = text
    .replace(blocksOf('chart'), '')
    .replace(/^\s*\|.*$/gm, '')
    .replace(/\[([^\]]+)\]\([^)]*\)/g, '$1')
    .replace(/^\s*[-•*]\s+/gm, '')
    .replace(/[*_`#>]/g, '')
    .replace(/\s*[↔→↗]\s*/g, ', ')
    .replace(/[ \t]+/g, ' ')
  return tachDoc(plain).slice(0, 2).join(' ').slice(0, OPENING_LENGTH)
}

/** The browsers' own natural voice, however they write its name. */
const PREFERRED = /ho[aà]i\s*my/i

// Browsers load their list at the first question for it, and give none that time.
if ('speechSynthesis' in globalThis) speechSynthesis.getVoices()

/** Only a female voice is used; without one the server speaks. */
function vietnameseVoice(): SpeechSynthesisVoice | undefined {
  if (!('speechSynthesis' in globalThis)) return undefined
  const voices = speechSynthesis.getVoices().filter(({ lang }) => /^vi([-_]|$)/i.test(lang))
  const preferred = voices.filter(({ name }) => PREFERRED.test(name.normalize('NFC')))
  return (
    preferred.find(({ name }) => /natural|online/i.test(name)) ??
    preferred[0] ??
    voices.find(({ name }) => {
      const words = name
        .normalize('NFC')
        .toLowerCase()
        .split(/[^\p{L}]+/u)
      const isMan = words.some((word) => ['an', 'nam', 'male', 'namminh'].includes(word))
      return !isMan && (/google|female/i.test(name) || words.includes('nữ'))
    })
  )
}

/** Every reading, and every stop, begins a turn; what belongs to an older one falls silent. */
let turnNow = 0
let playing: HTMLAudioElement | undefined

/** Ends what is being read. */
export function dungDoc() {
  turnNow++
  globalThis.speechSynthesis?.cancel()
  playing?.pause()
  playing = undefined
}

/** Reads a text; `end` runs unless something else is read meanwhile. */
export async function readAloud(text: string, end: () => void = () => {}) {
  dungDoc()
  const turn = turnNow
  const isOver = () => turn !== turnNow
  const pieces = tachDoc(text)
  const voice = vietnameseVoice()
  if (voice)
    for (const piece of pieces) {
      await speak(piece, voice)
      if (isOver()) return
    }
  else await readByServer(pieces, isOver)
  if (!isOver()) end()
}

const speak = (piece: string, voice: SpeechSynthesisVoice) =>
  new Promise<void>((done) => {
    const words = new SpeechSynthesisUtterance(piece)
    Object.assign(words, { lang: 'vi-VN', voice, rate: 1.05, pitch: 1.1 })
    words.addEventListener('end', () => done())
    words.addEventListener('error', () => done())
    setTimeout(done, 2500 + 110 * piece.length) // some browsers never say that they are through
    speechSynthesis.speak(words)
  })

const play = (mp3: string) =>
  new Promise<void>((done) => {
    playing = new Audio(`data:audio/mpeg;base64,${mp3}`)
    for (const end of ['ended', 'error']) playing.addEventListener(end, () => done())
    playing.play().catch(() => done())
  })

/** One part plays while the next one is fetched. */
async function readByServer(pieces: string[], isOver: () => boolean) {
  const parts: string[] = []
  for (const piece of pieces) {
    const joined = parts.length ? `${parts.at(-1)} ${piece}` : ''
    if (joined && joined.length <= SPOKEN_AT_ONCE) parts[parts.length - 1] = joined
    else parts.push(piece)
  }
  const fetched = (at: number) => {
    const sound = parts[at] === undefined ? undefined : callFn<{ mp3: string }>('hoiAIDoc', { text: parts[at] })
    sound?.catch(() => {}) // heard where it is waited for
    return sound
  }
  try {
    let next = fetched(0)
    for (let at = 0; next; at++) {
      const { mp3 } = await next
      if (isOver() || !mp3) return
      next = fetched(at + 1)
      await play(mp3)
      if (isOver()) return
    }
  } catch {
    if (!isOver()) notify('Chưa đọc to được câu trả lời — thử lại sau.', 'warning')
  }
}

/** The button under an answer. */
export const readButton = (answer: string): unknown =>
  button('🔊 Đọc tóm tắt', () => readAloud(chuDeDoc(answer)), {
    look: 'btn btn-sm btn-outline-secondary',
    title: 'Đọc tóm tắt bằng giọng nữ',
  })
