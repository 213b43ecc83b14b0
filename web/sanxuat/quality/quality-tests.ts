// The factory's quality tests: read, saved, deleted, written to Excel.
import { showConfirm } from '#components/dialog'
import { redraw } from '#components/screens'
import { showToast, takeBackMessages } from '#components/toast'
import { PRODUCTION_BATCHES, type ProductionBatch } from '#records/production-batches'
import { QUALITY_TESTS, type QualityTest, sampleTypes } from '#records/quality-tests'
import {
  carriesLatex,
  isLatexTest,
  latexReadings,
  type QualityReading,
  svrReadings,
} from '#sanxuat/quality/core/quality-readings'
import { SanxuatFactories } from '#sanxuat/page'
import { newestOf, removeOwn, saveOwn, whenSettled } from '#sanxuat/own-records'
import { SxPerm } from '#sanxuat/perm'
import { batches } from '#sanxuat/processing/processing-state'
import { answered, collection, db, doc, getDocFromServer, getDocs, limit, orderBy, query, where } from '#utils/db'
import { dayOf, instantOf, showDay } from '#utils/dates'
import { type ExportColumn, ExportService } from '#utils/papers/export-service'
import { me } from '#utils/me'
import { changedFields } from '#utils/together/merged-members'
import { modules } from '#utils/modules'
import { reasonOf } from '#utils/reason'
import { refuseUnread } from '#utils/together/unread'

/**
 * The limit of each query, not of the list: loadTests joins two of them.
 */
const MOST_TESTS = 100
const MOST_BATCHES = 50

export type StoredTest = QualityTest & { id: string }
export type TestableBatch = Pick<ProductionBatch, 'id' | 'batchNo' | 'product'>

/** Of the chosen factory, the newest first. */
export const tests: StoredTest[] = []
/** The batches that a test may be of. */
export const offeredBatches: TestableBatch[] = []
/**
 * The two are independent: `done` stays true when a later reading fails, so the rows already read
 * remain on screen.
 */
export const testsReading = { failed: false, done: false }

const factory = () => modules.currentFactory ?? ''

/** The processing tab's list, where it is loaded for this factory. */
async function batchesHere(): Promise<TestableBatch[]> {
  const known = batches.filter((batch) => batch.factory === factory())
  // An empty result may only mean that the processing tab has loaded nothing for this factory, so
  // the database is asked instead.
  if (known.length) return known
  const newest = query(
    collection(db, PRODUCTION_BATCHES),
    where('factory', '==', factory()),
    orderBy('createdAt', 'desc'),
    limit(MOST_BATCHES),
  )
  const { docs } = answered(await getDocs(newest))
  // Deleted batches are taken out after the limit, so fewer than 50 may remain. The document's id
  // is set last and wins over one in the data.
  return docs
    .map((found) => ({ ...(found.data() as ProductionBatch), id: found.id }))
    .filter(({ deletedAt }) => !deletedAt)
}

/**
 * The factory that the lists now belong to.
 */
let listed = ''

const UNREAD = 'Lỗi tải dữ liệu kiểm tra'
export async function loadTests() {
  // Remembered because the user may choose another factory while the queries run.
  const asked = factory()
  // Another factory's rows must not stay on screen, so the lists are emptied at once. A reload for
  // the same factory keeps them until the answer is there.
  if (asked !== listed) {
    tests.length = offeredBatches.length = 0
    testsReading.done = false
    listed = asked
  }
  try {
    // If one of the three fails, none of the lists is touched, since they are filled only
    // afterwards.
    const [found, own, all] = await Promise.all([
      batchesHere(),
      newestOf<StoredTest>(QUALITY_TESTS, MOST_TESTS, asked), // the newest of all may be those of other factories
      newestOf<StoredTest>(QUALITY_TESTS, MOST_TESTS),
    ])
    if (asked !== factory()) return // another one was chosen meanwhile
    // Filled in place, here and for the tests, because other modules hold these very arrays.
    offeredBatches.splice(0, offeredBatches.length, ...found)
    // A test without a factory is shown under each factory; only the query over all factories can
    // be relied on to bring it.
    const here = [...own, ...all].filter((test) => !test.factory || test.factory === asked)
    // A test without a creation time sorts to the top.
    const made = ({ createdAt }: StoredTest) => instantOf(createdAt)?.getTime() ?? Infinity // waits on this device
    // The two queries overlap, so the map keeps one entry per id.
    const each = new Map(here.map((test) => [test.id, test]))
    // Two tests without a time give Infinity - Infinity, which is NaN; `|| 0` makes them equal,
    // and the sort leaves them in their order.
    tests.splice(0, tests.length, ...[...each.values()].sort((one, other) => made(other) - made(one) || 0))
    Object.assign(testsReading, { failed: false, done: true })
    takeBackMessages(UNREAD)
  } catch (error) {
    console.error('[quality]', error)
    testsReading.failed = true
    showToast(UNREAD, 'error')
  }
  redraw()
}
// Before the first reading is done there is no list to bring up to date.
whenSettled(() => testsReading.done && loadTests())

/** A batch that is no longer offered keeps the set of readings that the test has. */
export function takesLatex(batchId: string, test?: Partial<QualityTest>) {
  const batch = offeredBatches.find(({ id }) => id === batchId)
  if (batch) return batch.product === 'LatexHA' || batch.product === 'LatexLA'
  // Holds only while the test's own batch is still chosen; any other unknown batch gets the SVR
  // set.
  return !!test && test.batchId === batchId && carriesLatex(test)
}

export interface TestValues {
  testNo: string
  /** `YYYY-MM-DD` */
  date: string
  batchId: string
  sampleType: string
  passed: boolean
  notes: string
  /** By the keys of both sets. */
  readings: Record<string, number | null>
}

/** `stored`: the test as its form first showed it; two people may fill in one. Rejects when the back end refuses. */
export async function saveTest({ readings, date, batchId, ...values }: TestValues, stored?: StoredTest) {
  const latex = takesLatex(batchId, stored)
  const batch = offeredBatches.find(({ id }) => id === batchId)
  // An offered batch gives its number, an unchanged one that is no longer offered keeps the number
  // stored with the test, and anything else gets ''.
  const batchNo = batch?.batchNo ?? (stored?.batchId === batchId ? stored.batchNo : '')
  // Each key of the chosen set is present and those of the other set are dropped. `??` keeps a 0:
  // { dirt: 0 } for an SVR batch gives dirt 0 and null for the rest.
  const testResults = Object.fromEntries(
    (latex ? latexReadings : svrReadings).map(({ key }) => [key, readings[key] ?? null]),
  )
  const record = { ...values, batchId, batchNo }
  // Written at every save, so the tester is whoever saved last.
  const now = { testedBy: me.name, factory: factory() }
  // Single readings may be written only where the stored ones are of the same set; otherwise keys
  // of the old set would remain beside the new.
  const sameSet = !!stored?.testResults && carriesLatex(stored) === latex
  // An edit sends only what differs from the copy the form showed, so a colleague's change to
  // another field survives. A dotted key such as `testResults.ash` changes that one reading. Dates
  // are compared by day, as the form knows no time.
  const written = {
    ...(stored ? changedFields(record, stored) : record),
    ...(dayOf(stored?.date) !== date && { date: new Date(date) }),
    ...(sameSet
      ? Object.fromEntries(
          Object.entries(changedFields(testResults, stored.testResults)).map(([key, value]) => [
            `testResults.${key}`,
            value,
          ]),
        )
      : { testResults }),
    ...now,
  }
  await saveOwn(QUALITY_TESTS, written, stored?.id, 'Lưu kết quả thành công!', stored)
  // Not awaited: the save is finished without it, and loadTests catches its own errors.
  void loadTests()
}

export async function deleteTest(id: string) {
  if (!SxPerm.guard('kcs', 'delete')) return
  if (!(await showConfirm('Bạn có chắc muốn xóa kết quả kiểm tra này?'))) return
  try {
    // Where softDelete is available the test can be restored, so the comparison with the server's
    // copy is made only in the other branch.
    if (modules.softDelete) {
      await modules.softDelete(QUALITY_TESTS, id)
      showToast('Đã xóa! Có thể khôi phục trong Thùng rác.', 'info')
    } else {
      const shown = tests.find((test) => test.id === id)
      // Nothing brings it back: a colleague may have corrected it since the list was read.
      const stored = (await getDocFromServer(doc(db, QUALITY_TESTS, id))).data()
      if (shown && stored) refuseUnread(shown, stored, { passed: 'kết luận “Đạt”', testResults: 'số đo' })
      await removeOwn(QUALITY_TESTS, id)
    }
  } catch (error) {
    console.error('[quality]', error)
    showToast(`Lỗi xóa dữ liệu: ${reasonOf(error)}`, 'error')
  }
  // Runs after a failure too, so the list shows what is really stored.
  await loadTests()
}

// ---- Excel

const verdict = (passed: unknown) => (passed === true ? 'Đạt' : 'Không đạt')
const head: ExportColumn[] = [
  { key: 'testNo', header: 'Số Phiếu', width: 15 },
  { key: 'date', header: 'Ngày', width: 12, format: (date) => showDay(dayOf(date as QualityTest['date'])) },
  { key: 'batchNo', header: 'Số Lô', width: 15 },
  { key: 'sampleType', header: 'Loại Mẫu', width: 14, format: (type) => sampleTypes[String(type)] ?? type },
]
const foot: ExportColumn[] = [
  { key: 'passed', header: 'Kết Quả', width: 12, format: verdict },
  { key: 'testedBy', header: 'Người Kiểm', width: 15 },
]
/**
 * The number of widths sets the number of columns, so there must not be more widths than readings.
 * The dotted key points into the nested readings.
 */
const columnsOf = (readings: readonly QualityReading[], widths: readonly number[]) =>
  widths.map((width, at) => ({ key: `testResults.${readings[at]!.key}`, header: readings[at]!.label, width }))

/**
 * The two sets have different columns, so each gets its own sheet and an empty one is dropped.
 * With one group left a plain workbook is written, and without any tests one with no rows or
 * columns.
 */
export async function exportTests() {
  const groups = [
    {
      sheetName: 'SVR-RSS',
      data: tests.filter((test) => !isLatexTest(test)),
      columns: [
        ...head,
        ...columnsOf(svrReadings, [10, 10, 12, 13, 12, 12]),
        ...foot,
        { key: 'notes', header: 'Ghi Chú', width: 20 },
      ],
    },
    {
      sheetName: 'Latex',
      data: tests.filter(isLatexTest),
      columns: [...head, ...columnsOf(latexReadings, [10, 10, 10, 10, 10, 10]), ...foot],
    },
  ].filter(({ data }) => data.length)
  const fileName = `KetQuaKCS_${SanxuatFactories.getShortName(factory())}`
  if (groups.length > 1) return ExportService.toExcelMultiSheet({ sheets: groups, fileName })
  await ExportService.toExcel({ ...(groups[0] ?? { data: [], columns: [] }), fileName })
}
