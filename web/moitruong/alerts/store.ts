// The alerts that the server raised, and their acknowledgement.
import { askReason } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { page, toast } from '#moitruong/page'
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
  runTransaction,
  serverTimestamp,
} from '#utils/db'

const MOST = 300
let run = 0

/** Set by the summary, which follows fresh alerts. */
export const after = { load: () => {} }

/** Reads the newest alerts. When that fails, list and counts stay as they were, and the page says so. */
export async function loadAlerts() {
  const mine = ++run
  try {
    const { docs } = await getDocsFromServer(
      query(collection(db, ENV_ALERTS), orderBy('createdAtMs', 'desc'), limit(MOST)),
    )
    if (mine !== run) return
    page.alertsCache = docs.map((one) => ({ ...(one.data() as EnvAlert), id: one.id }))
    page.alertsLoaded = true
    page.alertsFailed = false
  } catch (error) {
    console.error('[alerts]', error)
    if (mine === run) page.alertsFailed = true
  }
  redraw()
  after.load()
}

export async function ackAlert(id: string) {
  const note = await askReason('Đã xử lý cảnh báo', {
    label: 'Ghi hành động/biện pháp đã thực hiện (lưu vào hồ sơ):',
    yes: '✓ Đã xử lý',
    optional: true,
  })
  if (note === null) return
  const handled = { status: 'resolved', resolvedBy: page.currentUser?.name ?? '', resolvedNote: note.trim() } as const
  try {
    await runTransaction(db, async (transaction) => {
      const place = doc(db, ENV_ALERTS, id)
      const now = (await transaction.get(place)).data() as EnvAlert | undefined
      if (now?.status !== 'open') throw new Error(`${now?.resolvedBy || 'Người khác'} đã ghi nhận xử lý cảnh báo này.`)
      transaction.update(place, { ...handled, resolvedAt: serverTimestamp() })
    })
  } catch (error) {
    void loadAlerts()
    return toast(`Lỗi: ${reasonOf(error)}`, 'error')
  }
  const alert = page.alertsCache.find((one) => one.id === id)
  if (alert) Object.assign(alert, handled, { resolvedAt: thisMoment() })
  void loadAlerts()
  toast('Đã ghi nhận xử lý', 'success')
}
