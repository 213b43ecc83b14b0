// Questions by voice: the mic beside the input box, and the wake words "Trợ lý ơi" while the person has them on.
import { html, nothing } from 'lit-html'
import { deviceText, keepOnDevice } from '#utils/device-store'
import { notify } from '#utils/notify'
import { type Recogniser, recogniser } from '#utils/page/speech-recognition'
import { readAloud, dungDoc } from './reading'
import { panel, chat } from './state'

const SILENCE_MS = 1800 // silence that ends a question
const LEAST_LENGTH = 4 // characters behind the wake words that make one
const WAKE = 'hoiai_goi_v1'
const ANSWERS = 'Dạ, anh chị cần hỏi gì ạ?'
const ASK_AGAIN = 'Em chưa nghe rõ, anh chị nói lại giúp em ạ.'

export const hasRecognition = () => !!recogniser()
/** Phones make a sound whenever listening begins again: there only the mic. */
export const canAwaitWakeWords = () => hasRecognition() && matchMedia('(pointer: fine)').matches

const inputBox = () => document.querySelector<HTMLTextAreaElement>('.hoiai-khung .hoiai-o')

function begin(settings: Partial<Recogniser>) {
  const one = new (recogniser()!)()
  return Object.assign(one, { lang: 'vi-VN', interimResults: true, maxAlternatives: 1 }, settings)
}

// The mic

let mic: Recogniser | undefined

const reasons: Record<string, string> = {
  'not-allowed': 'Chưa cho phép dùng micro — bấm biểu tượng ổ khoá trên thanh địa chỉ, cho phép Micro rồi thử lại.',
  'service-not-allowed': 'Trình duyệt chặn nhận dạng giọng nói.',
  'no-speech': 'Không nghe thấy tiếng — bấm mic rồi nói gần máy hơn.',
  'audio-capture': 'Không tìm thấy micro trên máy.',
  network: 'Nhận dạng giọng nói cần mạng — kiểm tra kết nối.',
}

/** A second press ends it. After the wake words it starts with an empty box and tries twice. */
export function batMic(byWake = false, again = false) {
  if (mic) return mic.stop()
  const box = inputBox()
  if (!hasRecognition() || chat.isBusy || !box) return
  dungGoi()
  dungDoc()
  box.blur() // phones hide their keyboard
  if (byWake) box.value = ''
  const typed = box.value.trim()
  let heard = false
  let silence: ReturnType<typeof setTimeout> | undefined
  const mine = begin({ continuous: false })
  mine.onresult = ({ results }) => {
    const said = (final: boolean) =>
      Array.from(results, (result) => (result.isFinal === final ? (result[0]?.transcript ?? '') : ''))
        .join('')
        .trim()
    const words = said(true) || said(false)
    if (!words) return
    heard = true
    box.value = typed ? `${typed} ${words}` : words
    clearTimeout(silence)
    silence = setTimeout(() => mine.stop(), SILENCE_MS)
  }
  mine.onerror = ({ error }) => {
    if (reasons[error]) notify(reasons[error], 'warning')
  }
  mine.onend = () => {
    clearTimeout(silence)
    if (mic !== mine) return
    mic = undefined
    panel.draw()
    const question = box.value.trim()
    if (chat.isBusy) return // what was said stays in the box
    if (!box.isConnected) return henGoi(600)
    if (heard && question) {
      box.value = ''
      void panel.ask(question, true)
    } else if (byWake && !again) void readAloud(ASK_AGAIN, () => setTimeout(() => batMic(true, true), 200))
    else henGoi(600)
  }
  mic = mine
  try {
    mine.start()
  } catch (error) {
    console.warn('[Trợ lý AI] mic:', error)
    mic = undefined
  }
  panel.draw()
}

/** Nobody is listened to behind a closed panel. */
export function stopMic() {
  if (!mic) return
  const open = mic
  mic = undefined
  open.abort()
  henGoi(600)
}

export const micButton = (): unknown =>
  hasRecognition()
    ? html`<button
        type="button"
        class=${mic ? 'btn btn-danger' : 'btn btn-outline-secondary'}
        title=${mic ? 'Đang nghe — bấm để dừng' : 'Hỏi bằng giọng nói'}
        aria-label="Hỏi bằng giọng nói"
        aria-pressed=${!!mic}
        @click=${() => batMic()}
      >
        🎤
      </button>`
    : nothing

// The wake words

const wakeWords = {
  isOn: deviceText(WAKE) === '1',
  /** The pass that listens now. */
  recogniser: undefined as Recogniser | undefined,
  timer: undefined as ReturnType<typeof setTimeout> | undefined,
  /** Errors since the words were last heard. */
  errorsInARow: 0,
}

/** "Trợ lý", as recognition writes it. "AI" belongs to the name before "ơi" and at the end; elsewhere it asks "who". */
const NAME = /(?:^|[^\p{L}])tr[oơợ]\s*l[yýiíỳ](?:(?:\s*ai)?[\s,]+[oơờ]i|\s*ai(?=[^\p{L}\d]*$))?(?!\p{L})([^]*)$/iu

/** What follows the wake words; undefined without them. */
export function timGoi(said: string): string | undefined {
  const found = NAME.exec(said.normalize('NFC'))
  return found?.[1]!.replace(/^[\s,.!?:…-]+/, '').trim()
}

function indicate(listening: boolean) {
  if (chat.isListening === listening) return
  chat.isListening = listening
  panel.draw()
}

/** Ends listening for the wake words, and what is planned of it. */
export function dungGoi() {
  clearTimeout(wakeWords.timer)
  const open = wakeWords.recogniser
  wakeWords.recogniser = undefined
  open?.abort()
  indicate(false)
}

/** Listens for the wake words, if they are switched on, after so many ms. */
export function henGoi(ms: number) {
  clearTimeout(wakeWords.timer)
  if (canAwaitWakeWords() && wakeWords.isOn) wakeWords.timer = setTimeout(listenOnce, ms)
}

/** One pass. */
function listenOnce() {
  if (
    !canAwaitWakeWords() ||
    !wakeWords.isOn ||
    !chat.access ||
    wakeWords.recogniser ||
    mic ||
    chat.isBusy ||
    document.hidden
  )
    return
  const mine = begin({ continuous: true })
  let wait: ReturnType<typeof setTimeout> | undefined
  let called: string | undefined // what was heard so far behind the words
  const act = (question: string) => {
    clearTimeout(wait)
    called = undefined
    if (wakeWords.recogniser !== mine || chat.isBusy) return
    wakeWords.errorsInARow = 0
    dungGoi()
    panel.open()
    if (question.length >= LEAST_LENGTH) void panel.ask(question, true)
    else void readAloud(ANSWERS, () => batMic(true))
  }
  mine.onresult = ({ resultIndex, results }) => {
    for (let at = resultIndex; at < results.length; at++) {
      const { isFinal, 0: said } = results[at]!
      const question = timGoi(said?.transcript ?? '')
      if (question === undefined) continue
      clearTimeout(wait)
      if (isFinal) return act(question)
      called = question
      // Somebody who only calls waits for an answer; somebody who asks is still speaking.
      wait = setTimeout(() => act(question), question.length >= LEAST_LENGTH ? 1200 : 600)
      return
    }
  }
  mine.onerror = ({ error }) => {
    if (error === 'not-allowed' || error === 'service-not-allowed') {
      keep(false)
      notify(
        'Chưa cho phép micro — đã tắt "Gọi bằng giọng nói". Bấm ổ khoá trên thanh địa chỉ ⇒ cho phép Micro rồi bật lại.',
        'warning',
      )
    } else if (error !== 'no-speech' && error !== 'aborted') wakeWords.errorsInARow++
  }
  mine.onend = () => {
    if (wakeWords.recogniser === mine && called !== undefined) act(called)
    clearTimeout(wait)
    if (wakeWords.recogniser !== mine) return
    wakeWords.recogniser = undefined
    indicate(false)
    henGoi(wakeWords.errorsInARow > 3 ? 8000 : 400)
  }
  wakeWords.recogniser = mine
  try {
    mine.start()
    indicate(true)
  } catch {
    wakeWords.recogniser = undefined
    henGoi(3000)
  }
}

function keep(on: boolean) {
  wakeWords.isOn = on
  keepOnDevice(WAKE, on ? '1' : undefined)
  panel.draw()
}

function switchWakeWords() {
  keep(!wakeWords.isOn)
  if (wakeWords.isOn) henGoi(0)
  else dungGoi()
}

/** The switch on the empty chat. */
export const wakeSwitch = (): unknown =>
  html`<label class="form-check form-switch">
    <input
      type="checkbox"
      class="form-check-input"
      role="switch"
      .checked=${wakeWords.isOn}
      @change=${switchWakeWords}
    />
    <span>Gọi bằng giọng nói: "Trợ lý ơi …"</span>
  </label>`

// Nobody is listened to behind a hidden page.
document.addEventListener('visibilitychange', () => (document.hidden ? dungGoi() : henGoi(600)))
