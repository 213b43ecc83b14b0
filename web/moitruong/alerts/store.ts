// The alerts that the server raised, and their acknowledgement.
import { askReason } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { page } from '#moitruong/page'
import { ENV_ALERTS, type EnvAlert } from '#records/environment'
import { thisMoment } from '#utils/dates'
import {
  collection,
  db,
  doc,
  getDocsFromServer,
  limit,
  orderBy,
  query,
  type QueryConstraint,
  runTransaction,
  serverTimestamp,
  where,
} from '#utils/db'

const MAX_READ = 300
/** What nobody has dealt with stays on the list, however many have come since. */
const MOST_OPEN = 1000
let run = 0

/** Set by the summary, which follows fresh alerts. */
export const afterAlerts = { load: () => {} }

/** Reads the newest alerts, and all that are open. When that fails, list and counts stay as they were, and the page says so. */
export async function loadAlerts() {
  const mine = ++run
  try {
    const newest = (most: number, ...only: QueryConstraint[]) =>
      getDocsFromServer(query(collection(db, ENV_ALERTS), ...only, orderBy('createdAtMs', 'desc'), limit(most)))
    const found = await Promise.all([newest(MOST_OPEN, where('status', '==', 'open')), newest(MAX_READ)])
    if (mine !== run) return
    const alerts = found.flatMap(({ docs }) => docs.map((one) => ({ ...(one.data() as EnvAlert), id: one.id })))
    page.alertsCache = [...new Map(alerts.map((one) => [one.id, one])).values()]
    page.alertsLoaded = true
    page.alertsFailed = false
  } catch (error) {
    console.error('[alerts]', error)
    if (mine === run) page.alertsFailed = true
  }
  redraw()
  afterAlerts.load()
}

export async function ackAlert(id: string) {
  const note = await askReason('Đã xử lý cảnh báo', {
    label: 'Ghi hành động/biện pháp đã thực hiện (lưu vào hồ sơ):',
    yes: '✓ Đã xử lý',
    optional: true,
  })
  if (note === null) return
  const handled = { status: 'resolved', resolvedBy: me.name, resolvedNote: note.trim() } as const
  try {
    await runTransaction(db, async (transaction) => {
      const place = doc(db, ENV_ALERTS, id)
      const now = (await transaction.get(place)).data() as EnvAlert | undefined
      if (now?.status !== 'open') throw new Error(`${now?.resolvedBy || 'Người khác'} đã ghi nhận xử lý cảnh báo này.`)
      transaction.update(place, { ...handled, resolvedAt: serverTimestamp() })
    })
  } catch (error) {
    void loadAlerts()
    const typed = note.trim() && ` Ghi chú của bạn chưa lưu: “${note.trim()}”`
    return showToast(`Lỗi: ${reasonOf(error)}${typed}`, 'error')
  }
  const alert = page.alertsCache.find((one) => one.id === id)
  if (alert) Object.assign(alert, handled, { resolvedAt: thisMoment() })
  void loadAlerts()
  showToast('Đã ghi nhận xử lý', 'success')
}
