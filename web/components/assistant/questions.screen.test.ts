/*
 * Checks what surrounds a question before it is sent: attached and pasted files, the described
 * position, the text read aloud and speech input. The functions run for real, while browser
 * services such as geolocation and speech recognition are replaced by small fakes that answer at
 * once. The tests share the chat, panel and modules objects, so each one puts back what it
 * replaces there, and the hooks empty the pending files and undo stubbed globals.
 */
import { render } from 'lit-html'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Plot } from '#records/plots'
import { modules } from '#utils/modules'
import type { Recogniser } from '#utils/page/speech-recognition'
import { shrunkSize } from '#utils/offline/evidence'
import { takePasted, themTep } from './attachments'
import { describePlace, viTriLo } from './lot-location'
import { chuDeDoc, tachDoc } from './reading'
import { panel, chat } from './state'
import { batMic, stopMic, timGoi, wakeSwitch } from './voice'

beforeEach(() => void (chat.pendingFiles = []))
afterEach(() => void vi.unstubAllGlobals())

test('files that wait for the question: kinds, number and size', async () => {
  const said: string[] = []
  const { showToast } = modules
  modules.showToast = (message) => void said.push(String(message))
  const file = (name: string, size = 10) => new File([new Uint8Array(size)], name)
  // 9 << 20 is 9 MB, above the limit of 8. The refused files do not stop d.docx after them, and
  // the capital letters of c.CSV do not matter.
  await themTep([file('a.pdf'), file('b.zip'), file('big.xlsx', 9 << 20), file('c.CSV'), file('d.docx')])
  expect(chat.pendingFiles.map(({ ten }) => ten)).toEqual(['a.pdf', 'c.CSV', 'd.docx'])
  expect(said).toEqual([
    'Chưa đọc được "b.zip". Trợ lý nhận ảnh, PDF, Word (.docx), Excel (.xlsx), CSV, TXT.',
    'Tổng dung lượng tệp vượt 8 MB. "big.xlsx" chưa được chèn.',
  ])
  // Three files are pending and two overlapping calls bring three more. Ending at five shows that
  // the calls count each other's files.
  await Promise.all([themTep([file('e.txt')]), themTep([file('f.txt'), file('g.txt')])])
  expect([chat.pendingFiles.length, said.at(-1)]).toEqual([5, 'Mỗi câu hỏi chèn tối đa 5 tệp.'])
  modules.showToast = showToast
  // The longer side shrinks to 1568, a factor of 0.392, and 3000 × 0.392 = 1176.
  expect(shrunkSize(4000, 3000, 1568)).toEqual({ width: 1568, height: 1176 })
})

// Typed and pasted text count together: 1000 still fits, while 1001, or 800 + 300, becomes a file.
test.each([
  [0, 1000, false],
  [0, 1001, true],
  [800, 300, true],
])('into a box with %i characters %i more are pasted as a file: %s', async (typed, more, asFile) => {
  const box = document.createElement('textarea')
  box.value = 'x'.repeat(typed)
  const preventDefault = vi.fn()
  const clipboardData = { getData: () => 'y'.repeat(more), files: [] }
  takePasted({ clipboardData, currentTarget: box, preventDefault } as unknown as ClipboardEvent)
  // takePasted is not awaited; awaiting an empty themTep lets the pasted file arrive before the
  // check.
  await themTep([])
  expect([preventDefault.mock.calls.length, chat.pendingFiles.map(({ ten }) => ten)]).toEqual(
    asFile ? [1, ['du-lieu-dan.txt']] : [0, []],
  )
})

// Lots of about 1.1 km in a row to the east
const lot = (at: number, more: Partial<Plot> = {}) => {
  // Each lot is 0.01 degrees wide with a gap of 0.001, so lot 1 starts at 106.711. From 106.705
  // that is 0.006 degrees, about 654 m.
  const [west, east] = [106.7 + at * 0.011, 106.71 + at * 0.011]
  const ring = [
    [west, 11.2],
    [east, 11.2],
    [east, 11.21],
    [west, 11.21],
    [west, 11.2],
  ]
  return { name: `${at}`, team: 'Veloa', to: '', geometry: { type: 'Polygon', coordinates: [ring] }, ...more } as Plot
}

test.each([
  [
    106.705,
    65,
    'đang ở TRONG lô 0 (Veloa); lô lân cận: lô 1 (Veloa) cách ~654 m; lô 2 (Veloa) cách ~1,9 km; lô 3 (Veloa) cách ~3,1 km; sai số GPS ±65 m (lớn — kết quả có thể lệch sang lô bên cạnh)',
  ],
  [
    106.6587,
    10,
    'ngoài ranh giới lô; gần nhất: lô 0 (Veloa) cách ~4,5 km; lô 1 (Veloa) cách ~5,7 km; lô 2 (Veloa) cách ~6,9 km — có thể không ở trong vườn cây công ty; sai số GPS ±10 m',
  ],
])('at %f degrees east', (lng, accuracy, words) => {
  // Unsorted, with lot 1 twice, one far away and one without geometry: the words must name the
  // nearest lots in order, each once.
  const plots = [lot(3), lot(1), lot(0), lot(2), lot(1), lot(40), lot(5, { geometry: undefined })]
  expect(describePlace(plots, { lat: 11.205, lng }, accuracy)).toBe(words)
})

test('only a question about the place asks for the position; a refusal is told to the server', async () => {
  // Code 1 is the Geolocation API's "permission denied".
  const getCurrentPosition = vi.fn((_: unknown, fail: (error: { code: number }) => void) => fail({ code: 1 }))
  vi.stubGlobal('navigator', { geolocation: { getCurrentPosition } })
  const { EudrPlots } = modules
  modules.EudrPlots = { ensureLoaded: () => Promise.resolve([lot(0)]) } as unknown as typeof modules.EudrPlots
  expect(await viTriLo('Sản lượng đội Veloa hôm qua?', () => {})).toBeUndefined()
  expect(getCurrentPosition).not.toHaveBeenCalled()
  expect((await viTriLo('Tôi đang đứng ở lô nào?', () => {}))?.moTa).toContain('ĐÃ TỪ CHỐI')
  modules.EudrPlots = EudrPlots
})

test('what is read aloud, and in which pieces', () => {
  // Marks, the link target and the table row go, the arrow becomes a comma, and the third
  // sentence, "Bốn.", is cut.
  expect(chuDeDoc('**Một** [lô](app-a).\n| a | b |\n- Hai → ba! Bốn.')).toBe('Một lô. Hai, ba!')
  // A summary block wins over the text before it.
  expect(chuDeDoc('Một.\n```doc\n| **Tóm** tắt\n```')).toBe('Tóm tắt')
  const long = tachDoc(`${'chữ '.repeat(100)}, hết`)
  // A cut keeps its comma, which may sit at index 180, hence 181 characters. The next check shows
  // that no letter is lost between pieces.
  expect(Math.max(...long.map(({ length }) => length))).toBeLessThanOrEqual(181)
  expect(long.join(' ').replace(/\s+/g, '')).toBe(`${'chữ'.repeat(100)},hết`)
  // The point in 1.200 has no blank behind it, so it ends no sentence.
  expect(tachDoc('Đạt 1.200 kg. Xong!')).toEqual(['Đạt 1.200 kg.', 'Xong!'])
})

/** Recognisers as a browser makes them; what they hear is said by the test. */
const made: Fake[] = []
class Fake {
  declare onresult: Recogniser['onresult']
  declare onerror: Recogniser['onerror']
  declare onend: Recogniser['onend']
  continuous = false
  start = () => void made.push(this)
  /**
   * Ends synchronously, so the test can check right after stopping.
   */
  stop = () => this.onend()
  abort = () => this.onend()
  hear = (transcript: string, isFinal = false) =>
    this.onresult({ resultIndex: 0, results: [Object.assign([{ transcript }], { isFinal })] })
}

test('the wake words open the panel and ask; the mic adds to what is typed', async () => {
  vi.stubGlobal('SpeechRecognition', Fake)
  vi.stubGlobal('matchMedia', () => ({ matches: true }))
  const asked = vi.fn(() => Promise.resolve())
  const { ask } = panel
  panel.ask = asked
  chat.access = {} as typeof chat.access
  // The result is what follows the wake words: '' when nothing does, undefined when they are
  // missing.
  expect(['Trợ lý ơi, sản lượng?', 'này trợ lí', 'trở lại', 'Tro ly oi abc'].map(timGoi)).toEqual([
    'sản lượng?',
    '',
    undefined,
    'abc',
  ])
  // "ai" belongs to the wake words only before "ơi"; otherwise it is the first word of the
  // question.
  expect(['Trợ lý AI ơi', 'trợ lý ai ơi còn bao nhiêu', 'trợ lý ai nghỉ hôm nay'].map(timGoi)).toEqual([
    '',
    'còn bao nhiêu',
    'ai nghỉ hôm nay',
  ])
  document.body.innerHTML = '<div class="hoiai-khung"><textarea class="hoiai-o">Đội Veloa</textarea></div><p></p>'
  render(wakeSwitch(), document.querySelector('p')!)
  const turn = () => document.querySelector('p input')!.dispatchEvent(new Event('change'))

  turn()
  // The recogniser is not there right after the switch is turned, so the test waits for it.
  await vi.waitFor(() => expect(made).toHaveLength(1))
  made[0]!.hear('trợ lý ơi sản lượng')
  made[0]!.hear('trợ lý ơi sản lượng hôm qua', true)
  made[0]!.hear('trợ lý ơi sản lượng hôm qua', true)
  // The interim result asks nothing, and the repeated final one does not ask twice.
  expect(asked.mock.calls).toEqual([['sản lượng hôm qua', true]])

  batMic()
  made[1]!.hear('hôm qua')
  expect(document.querySelector('textarea')!.value).toBe('Đội Veloa hôm qua')
  batMic() // the second press ends it
  expect(asked.mock.calls.at(-1)).toEqual(['Đội Veloa hôm qua', true])
  batMic()
  made.at(-1)!.hear('giá mủ')
  stopMic() // the panel was closed
  // Still two calls: "giá mủ" was heard but is not sent.
  expect(asked).toHaveBeenCalledTimes(2)
  // Turns the wake switch off again before the shared objects are restored.
  turn()
  panel.ask = ask
  chat.access = undefined
  document.body.innerHTML = ''
})
