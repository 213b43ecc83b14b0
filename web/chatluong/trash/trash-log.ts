// The log of changed test values, as the page has read it.
import { showToast } from '#components/toast'
import { redraw } from '#components/screens'
import { readerOf } from '#components/tables/reading'
import { TEST_CHANGES, type TestChange } from '#records/laboratory-audit'
import { dayOfEntry, logCsv, passesLog } from '#chatluong/sheets/core/edits'
import { addDays, followCurrent, today } from '#utils/dates'
import { answered, collection, db, getDocs, limit, orderBy, query } from '#utils/db'
import { publish } from '#utils/modules'
import { saveFile } from '#utils/papers/save-file'

export const MOST_LOGGED = 2000

/**
 * Shared by the tab, which writes the filters, and the reader, which is bound to this very object;
 * change its fields, never replace it. An empty string means no restriction.
 */
export const changeLog = {
  /** Days of the sheets, both included. */
  from: '',
  to: '',
  collection: '',
  indicator: '',
  search: '',
  /** Undefined until the first reading. */
  entries: undefined as TestChange[] | undefined,
  loading: false,
  problem: '',
}

const read = readerOf(changeLog)
/**
 * The limit counts before the days do: the newest 2000 changes by time of writing are fetched,
 * then those whose sheet day lies outside the span are dropped.
 */
export const loadAuditLog = () =>
  read(async () => {
    const newest = query(collection(db, TEST_CHANGES), orderBy('timestamp', 'desc'), limit(MOST_LOGGED))
    const { docs } = answered(await getDocs(newest))
    // Taken after the answer has come, so days changed while the query ran already count. An empty
    // end leaves that side open.
    const { from, to } = changeLog
    const entries = docs
      .map((one) => ({ ...one.data(), id: one.id }) as TestChange)
      .filter((entry) => (!from || dayOfEntry(entry) >= from) && (!to || dayOfEntry(entry) <= to))
    return { entries }
  })

const follow = followCurrent(today)

export async function initAuditLogTab() {
  // Only while no first day is set, so a chosen span outlives leaving the tab. With today
  // 2025-03-31 it runs from 2025-03-01, both included.
  if (!changeLog.from) {
    changeLog.to = today()
    changeLog.from = addDays(changeLog.to, -30)
  }
  // Must come before the reading, which filters by this day.
  changeLog.to = follow(changeLog.to)
  await loadAuditLog()
}

/** What the kind, the indicator and the words leave. */
export const shownChanges = () => (changeLog.entries ?? []).filter((entry) => passesLog(entry, changeLog))

/**
 * Exports what the filters leave, including rows that the table has not unrolled yet.
 */
export function exportAuditLogCSV() {
  const entries = shownChanges()
  if (!entries.length) return showToast('Không có dữ liệu để xuất', 'warning')
  saveFile(`audit_log_${today()}.csv`, logCsv(entries), 'text/csv;charset=utf-8;')
  showToast(`Đã xuất ${entries.length} bản ghi`, 'success')
}

publish({ initAuditLogTab, loadAuditLog, renderAuditLog: redraw, exportAuditLogCSV })
