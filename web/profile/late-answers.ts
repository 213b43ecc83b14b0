// Saves that were reported as failed because no answer came: some were stored all the same. As soon as the server answers,
// also on the next page, the person hears it, and does not enter them a second time. Of a save whose page was left before it
// had an answer the next one says what became of it.
import { auth } from '#utils/server/backend'
import { showDayTime } from '#utils/dates'
import { db } from '#utils/db'
import { networkIsSilent, whenNetworkReturns } from '#utils/network'
import { onChanged } from '#utils/news'
import { notify } from '#utils/notify'
import { settleUnanswered, tellOf } from '#utils/documents/unanswered'

/** A message that comes before the first tab would go with its opening, ms. */
const DELAY_MS = 3000
export async function untilPageStands() {
  do await new Promise((done) => setTimeout(done, DELAY_MS))
  while (!document.querySelector('main:not([hidden]) > *'))
}

async function tellStored() {
  await auth.authStateReady()
  const unheard = networkIsSilent() ? [] : await settleUnanswered(db).catch(() => []) // asked again with the next return of the line
  if (unheard.some(({ told }) => !told)) await untilPageStands()
  for (const one of unheard) {
    if (!tellOf(one)) continue // pressed again meanwhile
    const save = `Lần lưu lúc ${showDayTime(new Date(one.at))}`
    if (one.fate === 'unclear')
      notify(
        `${save} không có trả lời, và nay không rõ đã đến máy chủ chưa. Xem danh sách trước khi nhập lại.`,
        'warning',
      )
    else if (one.fate === 'lost') notify(`${save} không đến được máy chủ vì trang đã đóng. Hãy nhập lại.`, 'error')
    else if (one.left) notify(`${save} đã đến máy chủ. Không cần nhập lại.`, 'success')
    else notify(`${save} chưa có trả lời, nhưng đã đến máy chủ. Xem danh sách trước khi nhập lại.`, 'warning')
  }
}

onChanged('unansweredSave', () => setTimeout(tellStored, 10_000)) // the answer alone may have got lost
whenNetworkReturns(tellStored)
void tellStored()
