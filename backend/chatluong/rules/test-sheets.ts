// The laboratory's test sheets. Who tests an indicator enters its results, in his own name. A result stands until the log says why it
// went, and goes along when its sample gets another number or day. What was published stays until the lot is withdrawn.
import { LATEX_SAMPLES, SAMPLES, TESTS_LATEX, TESTS_SVR } from '#records/laboratory'
import { type CellEdit, TEST_CHANGES } from '#records/laboratory-audit'
import { TEST_SHEET_FIELDS } from '#records/laboratory-fields'
import { TRASH_COLLECTION, type TrashEntry } from '#records/lab-trash'
import type { LabSample } from '#records/laboratory-samples'
import type { TestRow, TestSheet } from '#records/laboratory-sheets'
import { PUBLISHED_LOTS, type PublishedLots } from '#records/quality-reports'
import { editKey, editsOf } from '#chatluong/sheets/core/edits'
import { rowFaults } from '#chatluong/sheets/core/possible'
import { rowKey } from '#chatluong/sheets/core/sheet-merge'
import { sheetName } from '#chatluong/sheets/core/sheet-name'
import { isMeasured, readingsOf } from '#chatluong/sheets/core/typing'
import {
  computeRow,
  definitionOf,
  formulaResult,
  hasValue,
  type IndicatorDefinition,
} from '#chatluong/terms/core/indicators'
import { LotBook } from '#chatluong/terms/core/lot-identity'
import { instantOf } from '#utils/dates'
import { signs } from '#backend/rules/authors'
import { binnedRecords, comesFromBin } from '#backend/rules/bin'
import type { Ask, Rule, Rules } from '#backend/rules/index'
import { changed, colleagues, isAdmin } from '#backend/rules/people'
import { perCommit } from '#backend/rules/per-commit'
import { holdsAll, insist } from '#backend/rules/refusal'
import { intoTrash, isInTrash, worksInLab } from './laboratory'

const BOOKS = {
  SVR: { sheets: TESTS_SVR, samples: SAMPLES },
  LATEX: { sheets: TESTS_LATEX, samples: LATEX_SAMPLES },
} as const
type Kind = keyof typeof BOOKS

/** What a write does to the results of a sheet. */
interface Change extends Ask<TestSheet> {
  kind: Kind
  definition: IndicatorDefinition | undefined
  /** Results that stood on no sheet of this commit before, and those that stand on none afterwards. */
  came: readonly TestRow[]
  gone: readonly TestRow[]
  /** Those that came, unless out of the bin. */
  typed: readonly TestRow[]
}

const countsIn = (definition: IndicatorDefinition | undefined) => (row: TestRow) =>
  !!definition && !row.archived && (isMeasured(definition, row) || (!row.generated && hasValue(row.result)))
/** What was measured, and by whom. A result that no formula gives was typed, too. */
function signedReadings(definition: IndicatorDefinition, row: TestRow) {
  const readings = readingsOf(definition).map((field) => row[field] ?? null)
  const typed = formulaResult(definition, row) === null && row.result
  return JSON.stringify([readings, typed, Object.keys(row.testers ?? {}).sort()])
}

type Texts = ReadonlySet<string>
const results = perCommit<readonly [before: Texts, after: Texts]>()

function changeOf(ask: Ask<TestSheet>, kind: Kind): Change {
  const { doc: was, next: is, get, stored } = ask
  const { sheets, samples } = BOOKS[kind]
  const { indicator } = (is ?? was)!
  const definition = definitionOf(kind, indicator)
  const resultsOf = (sheet: TestSheet | null) =>
    sheet?.deletedAt ? [] : (sheet?.rows ?? []).filter(countsIn(definition))
  // Samples that get another number or day take their results along in the same commit.
  const isMoving = stored(samples).length > 0
  const textOf = (row: TestRow) =>
    [isMoving || row.lot, row.sampleNo, row.result, signedReadings(definition!, row)].join(' ')
  const textsOf = (all: readonly (TestSheet | null)[]) => new Set(all.flatMap(resultsOf).map(textOf))

  let known = results(ask).get(`${kind} ${indicator}`)
  if (!known) {
    const now = stored(sheets).filter((one) => one.indicator === indicator) as unknown as TestSheet[]
    known = [textsOf(now.map(({ id }) => get(`${sheets}/${id}`) as TestSheet | null)), textsOf(now)]
    results(ask).set(`${kind} ${indicator}`, known)
  }
  const [before, after] = known
  const came = resultsOf(is).filter((row) => !before.has(textOf(row)))
  const gone = resultsOf(was).filter((row) => !after.has(textOf(row)))
  return { ...ask, kind, definition, came, gone, typed: comesFromBin(ask, sheets) ? [] : came }
}

const nameOf = ({ lot, sampleNo }: TestRow) => `Lô ${lot}, mẫu ${String(sampleNo)}`

function isPublished({ get, earlier }: Ask, { testDate }: TestSheet, lot: string) {
  const book = new LotBook(earlier(SAMPLES, 'batchPKN', '==', lot) as unknown as LabSample[])
  const [year] = book.keyOfRow(testDate, lot).split('/')
  const published = get(`${PUBLISHED_LOTS}/${year}`) as PublishedLots | null
  return Object.keys(published?.lots[lot] ?? {}).length > 0
}

/** What cannot have been measured of the figures that a row has now and had not. */
function faultIn({ definition, doc: was }: Change, row: TestRow) {
  const before = was?.rows?.find((one) => rowKey(one) === rowKey(row))
  const fields = Object.keys(row).filter((field) => row[field] !== before?.[field])
  return rowFaults(definition!, row, fields).find(({ unlikely }) => !unlikely)?.text
}

/** The result is what the readings give; a row that only gets another number keeps that of its day. */
function isReckoned({ definition, gone }: Change, row: TestRow) {
  const textOf = (one: TestRow) => signedReadings(definition!, one) + String(one.result)
  if (formulaResult(definition!, row) === null || gone.some((one) => textOf(one) === textOf(row))) return true
  const reckoned = { ...row }
  computeRow(definition!, reckoned)
  const results = definition!.columns.filter(({ field, type }) => type === 'result' && hasValue(row[field]))
  return results.every(({ field }) => row[field] === reckoned[field])
}

/** His own name stands beside what somebody typed; colleagues stay beside their readings, also where these get another number. */
function isSigned(change: Change, row: TestRow) {
  const { caller, definition, doc: was, gone } = change
  const { testers = {} } = row
  const known = (was?.rows ?? []).flatMap((one) => (one.lot === row.lot ? Object.keys(one.testers ?? {}) : []))
  const isOwn = caller!.uid in testers
  return (
    gone.some((one) => signedReadings(definition!, one) === signedReadings(definition!, row)) ||
    (isOwn && Object.entries(testers).every(([uid, name]) => known.includes(uid) || signs(change, uid, name)))
  )
}

/** Numbers are given again once samples are deleted: a sheet from the bin may hold the results of the lot that had one then. */
function formerLot({ id, next: is, find, earlier, kind }: Change, lot: string) {
  const { samples } = BOOKS[kind]
  const now = new LotBook(find(samples, 'batchPKN', '==', lot) as unknown as LabSample[]).ofRow(is!.testDate, lot)
  const begun = instantOf(now?.createdAt)
  const sheets = earlier(TRASH_COLLECTION, 'originalId', '==', id) as unknown as TrashEntry[]
  if (!begun || !sheets.some(({ deletedAt }) => (instantOf(deletedAt) ?? begun) < begun)) return undefined
  const binned = earlier(TRASH_COLLECTION, 'originalData.batchPKN', '==', lot) as unknown as TrashEntry[]
  const then = binned
    .filter((one) => one.originalCollection === samples)
    .map(({ originalData }) => String(originalData.batchNM))
  return then.includes(String(now!.batchNM)) ? undefined : then[0]
}

/** Beside the results everybody in the laboratory keeps the lots of a sheet in order, as the sample book has them. */
const LOTS = ['rows', 'equipAssignments', 'nungSessions', 'trimReason', 'updatedAt', '_syncAt']
const told = (edit: CellEdit) => [editKey(edit), edit.oldValue, edit.newValue ?? null].join('|')

/** An old copy of a sheet takes no rows out. */
function keepsRows({ doc: was, next: is }: Change) {
  const isShorter = (is?.rows ?? was?.rows ?? []).length < (was?.rows ?? []).length
  const isTrimmed = !!is?.trimReason && is.trimReason !== was?.trimReason
  return insist(!isShorter || isTrimmed, 'Phiếu ít dòng hơn phiếu đã lưu: tải lại trang rồi làm lại.')
}

function keepsPublished(change: Change) {
  const { kind, doc: was, next: is, came, gone } = change
  const lots = kind === 'SVR' ? [...new Set([...came, ...gone].map(({ lot }) => String(lot)))] : []
  const out = lots.filter((lot) => isPublished(change, (is ?? was)!, lot)).join(', ')
  return insist(!out, `Lô ${out} đã công bố: nhờ người phê duyệt rút lô khỏi phiếu công bố rồi sửa.`)
}

const isOpen = ({ doc: was }: Change) =>
  insist(!was?.submittedBy, `Phiếu đã được ${was?.submittedByName ?? 'KNV'} hoàn tất: nhờ quản trị viên mở khóa.`)

function isOfTester(change: Change) {
  const { doc: was, next: is, typed, gone, may } = change
  const { indicator } = (is ?? was)!
  const isOrder = !was || !is || changed(change).every((name) => LOTS.includes(name))
  const isResult = typed.length > 0 || (gone.length > 0 && !may('laboratory.canDelete'))
  const isHis = may(`laboratory.enters:${indicator}`) || (isOrder && !isResult)
  return insist(isHis, `Chỉ tiêu ${indicator} do người khác phụ trách: nhờ người được phân công nhập.`)
}

const isPossible = (change: Change) =>
  change.typed.every((row) => {
    const fault = faultIn(change, row) ?? (!isReckoned(change, row) && 'kết quả không theo các số đo, tải lại trang.')
    return insist(!fault, `${nameOf(row)}: ${fault}`)
  })

/** Measured again, a sample gets another value in its own row, with a reason. */
function hasOneOfEach({ next: is, came, definition }: Change) {
  const all = (is?.rows ?? []).filter(countsIn(definition)).map(rowKey)
  return came.every((row) => {
    const isTwice = all.indexOf(rowKey(row)) !== all.lastIndexOf(rowKey(row))
    return insist(!isTwice, `${nameOf(row)} có hai dòng kết quả trên phiếu: giữ một dòng.`)
  })
}

/** By its name results are found; older ones come back from the bin as they were. */
function isOfItsDay(change: Change) {
  const { id, doc: was, next: is, kind } = change
  const isSame = !is || (is.indicator === was?.indicator && is.testDate === was.testDate)
  const isNamed =
    isSame || id === sheetName(kind, is.indicator, is.testDate) || binnedRecords(change, BOOKS[kind].sheets).length > 0
  return insist(isNamed, 'Phiếu này là của ngày hoặc chỉ tiêu khác: tải lại trang rồi nhập lại.')
}

function isInOwnName(change: Change) {
  const { next: is, kind, typed } = change
  const isSigner =
    !is?.submittedBy ||
    signs(change, is.submittedBy, is.submittedByName) ||
    binnedRecords(change, BOOKS[kind].sheets).length
  const other = typed.find((row) => !isSigned(change, row))
  return (
    insist(isSigner, 'Người hoàn tất phiếu phải là bạn: tải lại trang rồi hoàn tất lại.') &&
    insist(!other, `${other && nameOf(other)}: người nhập phải là bạn. Tải lại trang rồi nhập lại.`)
  )
}

/** Who may delete clears the lots of a day: the bin keeps their sheets as they were. */
function hasReasons(change: Change) {
  const { id, doc: was, next: is, kind, came, gone, may, stored } = change
  if (!came.length && may('laboratory.canDelete') && isInTrash(BOOKS[kind].sheets, change)) return true
  const reasons = stored(TEST_CHANGES).filter((one) => one.docId === id && String(one.reason ?? '').trim())
  const known = new Set(reasons.map((one) => told(one as unknown as CellEdit)))
  const edits = editsOf([...gone], [...came], (is ?? was)!.indicator)
  const isTold = edits.every((edit) => known.has(told(edit)))
  return insist(isTold, 'Số liệu đã lưu chỉ đổi hoặc xóa được khi có lý do.')
}

function findsItsLots(change: Change) {
  const { typed, came } = change
  const lots = typed.length ? [] : [...new Set(came.map(({ lot }) => lot))]
  return lots.every((lot) => {
    const former = formerLot(change, lot)
    const words = `Phiếu này ghi kết quả của lô NM ${former}, mà số P.KN ${lot} nay là của lô khác: đổi số của mẫu mới trước.`
    return insist(!former, words)
  })
}

/** Why a sheet is refused, to administrators as well … */
const keepsSheet = holdsAll<Change>({
  'rows are taken out on purpose': keepsRows,
  'buyers read the results of published lots': keepsPublished,
})
/** … and to everybody else. */
const keepsResults = holdsAll<Change>({
  'its tester has not closed it': isOpen,
  'who tests the indicator enters its results; who may delete takes them out, too': isOfTester,
  'its figures can be measured': isPossible,
  'a sample has one result': hasOneOfEach,
  'an indicator has one sheet a day': isOfItsDay,
  'everybody enters and completes in his own name': isInOwnName,
  'stored results change with a reason in the log': hasReasons,
  'what comes back from the bin finds its lots': findsItsLots,
})

const sheets = (kind: Kind): Rule => ({
  holds: TEST_SHEET_FIELDS,
  read: colleagues,
  write(ask: Ask<TestSheet>) {
    if (!worksInLab(ask)) return false
    const change = changeOf(ask, kind)
    return keepsSheet(change) && (isAdmin(ask) || keepsResults(change))
  },
})

export const rules: Rules = {
  [TESTS_SVR]: intoTrash(TESTS_SVR, sheets('SVR')),
  [TESTS_LATEX]: intoTrash(TESTS_LATEX, sheets('LATEX')),
}
