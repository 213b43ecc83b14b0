// Saves that were reported as failed because no answer came: some were stored all the same. As soon as the server answers,
// also on the next page, the person hears it, and does not enter them a second time.
import { SAVED_MARKS } from '#records/saved-marks'
import { auth } from './backend'
import { showDayTime } from './dates'
import { db, doc, getDocFromServer } from './db'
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

async function tellStored() {
  await auth.authStateReady()
  const by = auth.currentUser?.uid
  for (const { mark, at } of kept().filter((one) => one.by === by)) {
    const found = await getDocFromServer(doc(db, SAVED_MARKS, mark)).catch(() => undefined)
    if (!found) return // asked again with the next return of the line
    if (!kept().some((one) => one.mark === mark)) continue // pressed again meanwhile
    forget(mark)
    if (!found.exists()) continue
    const text = `Lần lưu lúc ${showDayTime(new Date(at))} chưa có trả lời, nhưng đã đến máy chủ. Xem danh sách trước khi nhập lại.`
    void standing().then(() => notify(text, 'warning'))
  }
}

onChanged('unansweredSave', ({ mark, settled }) => {
  forget(mark)
  if (!settled) keep([...kept(), { mark, by: auth.currentUser?.uid ?? '', at: Date.now() }])
})
whenLineReturns(tellStored)
void tellStored()
