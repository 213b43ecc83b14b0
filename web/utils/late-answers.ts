// Saves that were reported as failed because no answer came: some were stored all the same. As soon as the server answers,
// also on the next page, the person hears it, and does not enter them a second time.
import { SAVED_MARKS } from '#records/saved-marks'
import { auth } from './backend'
import { showDayTime } from './dates'
import { db, doc, getDocFromServer, secondPress, unknown } from './db'
import { deviceValue, keepOnDevice } from './device-store'
import { whenLineReturns } from './line'
import { onChanged } from './news'
import { notify } from './notify'

const KEY = 'unansweredSaves'
interface Unanswered {
  mark: string
  by: string
  at: number
}
const kept = () => deviceValue<Unanswered[]>(KEY) ?? []
const keep = (all: Unanswered[]) => keepOnDevice(KEY, all.length ? all : undefined)
const forget = (mark: string) => keep(kept().filter((one) => one.mark !== mark))

/** A message that comes before the first tab would go with its opening, ms. */
const SOON = 3000
export async function standing() {
  do await new Promise((done) => setTimeout(done, SOON))
  while (!document.querySelector('main:not([hidden]) > *'))
}

/** What was under way when the line died may arrive long after the line is back, ms. */
const ON_ITS_WAY = 3_600_000
/** Who has heard of it may press again all the same; later it is a second one that says the same. ms */
const PRESSES_AGAIN = 600_000
async function tellStored() {
  await auth.authStateReady()
  const by = auth.currentUser?.uid
  for (const { mark, at } of kept().filter((one) => one.by === by)) {
    const found = await getDocFromServer(doc(db, SAVED_MARKS, mark)).catch(() => undefined)
    if (!found) return // asked again with the next return of the line
    if (!kept().some((one) => one.mark === mark)) continue // pressed again meanwhile
    if (found.exists() || Date.now() - at > ON_ITS_WAY) forget(mark)
    if (!found.exists()) continue
    for (const [said, sent] of unknown)
      if (sent.mark.id === mark) {
        delete sent.made
        setTimeout(() => unknown.delete(said), PRESSES_AGAIN)
      }
    const text = `Lần lưu lúc ${showDayTime(new Date(at))} chưa có trả lời, nhưng đã đến máy chủ. Xem danh sách trước khi nhập lại.`
    void standing().then(() => notify(text, 'warning'))
  }
}

/** The next running number, or a corrected figure. */
const withoutNumbers = (said: string) => said.replace(/[A-Z]*\d[A-Z\d]*/g, '')
/** Numbered anew or corrected, the same record would stand there twice: the person looks first. */
Object.assign(secondPress, {
  words: 'Lần lưu trước chưa có trả lời, nhưng đã đến máy chủ. Xem danh sách; nếu vẫn cần thêm, hãy lưu lần nữa.',
  like: (said: string, made: string[]) =>
    [...unknown].flatMap(([other, left]) =>
      left.made?.every((id) => !made.includes(id)) && withoutNumbers(other) === withoutNumbers(said) ? other : [],
    ),
  met: (read: ReadonlySet<string>) =>
    [...unknown.values()].filter(({ made, wrote }) => made && wrote?.some((path) => read.has(path))),
})

onChanged('unansweredSave', ({ mark, settled }) => {
  forget(mark)
  if (settled) return
  keep([...kept(), { mark, by: auth.currentUser?.uid ?? '', at: Date.now() }])
  setTimeout(tellStored, 10_000) // the answer alone may have got lost
})
whenLineReturns(tellStored)
void tellStored()
