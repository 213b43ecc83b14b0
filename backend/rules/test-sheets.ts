// The laboratory's test sheets. Results are entered by who tests the indicator; a closed sheet is its administrators' alone.
// Everybody who works there keeps the sheets in order: the grades that the sample book gives, rows that nobody needs.
import { isDeepStrictEqual } from 'node:util'
import type { Data } from '#backend/services'
import {
  LAB_ASSIGNMENTS,
  LAB_RIGHTS,
  type LabAssignment,
  type LabRights,
  LATEX_SAMPLES,
  SAMPLES,
  TESTS_LATEX,
  TESTS_SVR,
} from '#records/laboratory'
import { type CellEdit, TEST_CHANGES } from '#records/laboratory-audit'
import type { TestRow } from '#records/laboratory-sheets'
import { TRASH_COLLECTION } from '#records/lab-trash'
import { PUBLISHED_LOTS, type PublishedLots } from '#records/quality-reports'
import { assignmentOn, mayEnter } from '#chatluong/frame/core/assignments'
import { editKey, editsOf } from '#chatluong/sheets/core/edits'
import { followsReadings, rowFaults } from '#chatluong/sheets/core/possible'
import { rowKey } from '#chatluong/sheets/core/sheet-merge'
import { definitionOf, hasValue } from '#chatluong/terms/core/indicators'
import { today } from '#utils/dates'
import { signs } from './authors'
import type { Ask, Rule, Rules } from './index'
import { intoTrash, isInTrash, mayInLaboratory, worksInLab } from './laboratory'
import { changed, isAdmin, staff } from './people'
import { insist, noted } from './refusal'

type Kind = 'svr' | 'latex'

function tests(ask: Ask, kind: Kind) {
  const uid = ask.caller?.uid ?? ''
  const { indicator = '' } = (ask.doc ?? ask.next ?? {}) as { indicator?: string }
  const { knvByIndicator = {} } = ask.get('appConfig/qualityApprovalConfig') ?? {}
  if ((knvByIndicator as Partial<Record<string, string[]>>)[indicator]?.includes(uid)) return true
  const { assignments = [] } = (ask.get(`${LAB_RIGHTS}/${uid}`) ?? {}) as Partial<LabRights>
  const own = assignments.flatMap((id) => (ask.get(`${LAB_ASSIGNMENTS}/${id}`) ?? []) as LabAssignment | [])
  return mayEnter(
    assignmentOn(today(), own, () => true),
    kind,
    indicator,
  )
}

const rowsOf = (sheet: Data | null) => (Array.isArray(sheet?.rows) ? (sheet.rows as TestRow[]) : [])

const kept = new Set(['rows', 'updatedAt', '_syncAt', 'trimReason'])
const lotLists = new Set(['equipAssignments', 'nungSessions'])
const order = new Set(['grade', 'archived', 'archivedAt', 'archivedReason'])
/** What a row says, whatever its order is; `moves`: also whichever number its lot has. */
const readings = (row: TestRow, moves: boolean) =>
  JSON.stringify(
    Object.entries(row)
      .filter(([field]) => !order.has(field) && !(moves && field === 'lot'))
      .sort(([one], [other]) => (one < other ? -1 : 1)),
  )

/** Does the write leave every result as it was? Who may delete takes rows out and gives lots other numbers. */
function keepsResults(ask: Ask) {
  const { doc, next } = ask
  const deletes = mayInLaboratory(ask, 'canDelete')
  if (!doc || !next) return deletes // also brought back from the trash
  if (!changed(ask).every((field) => kept.has(field) || (deletes && lotLists.has(field)))) return false
  const [before, after] = [rowsOf(doc), rowsOf(next)].map((rows) => rows.map((row) => readings(row, deletes)))
  if (!deletes) return before!.length === after!.length && after!.every((row, at) => row === before![at])
  const there = new Set(before)
  return after!.every((row) => there.has(row))
}

/** A sheet lies days from the production of its lots; the same number of another year, many months. */
const NEAR = 60 * 86_400_000

function isPublished({ get }: Ask, lot: string, testDate: string) {
  const year = Number(testDate.slice(0, 4))
  return [year, year - 1].some((one) => {
    const reports = (get(`${PUBLISHED_LOTS}/${one}`) as PublishedLots | null)?.lots[lot] ?? {}
    return Object.values(reports).some((day) => Math.abs(Date.parse(testDate) - Date.parse(day)) <= NEAR)
  })
}

/** Results that buyers have been told stay as they are, for administrators too: the lot is withdrawn first. */
function keepsPublished(ask: Ask) {
  const { doc, next } = ask
  const byLot = (sheet: Data | null) => {
    const lots = new Map<string, string[]>()
    for (const row of sheet?.deletedAt ? [] : rowsOf(sheet)) {
      if (!hasValue(row.result)) continue
      const { grade: _follows, ...own } = row
      const text = JSON.stringify(Object.entries(own).sort(([one], [other]) => (one < other ? -1 : 1)))
      lots.set(String(row.lot), [...(lots.get(String(row.lot)) ?? []), text].sort())
    }
    return lots
  }
  const [before, after] = [byLot(doc), byLot(next)]
  const touched = [...new Set([...before.keys(), ...after.keys()])].filter(
    (lot) => !isDeepStrictEqual(before.get(lot), after.get(lot)),
  )
  const day = String((doc ?? next)?.testDate ?? '')
  return touched.every((lot) => !isPublished(ask, lot, day))
}

/** Under another day or indicator its results would be nobody's, and open to changes again. */
const keepsPlace = ({ doc, next }: Ask) =>
  !doc || !next || (next.testDate === doc.testDate && next.indicator === doc.indicator)

const nameOf = { svr: TESTS_SVR, latex: TESTS_LATEX } as const
const samplesOf = { svr: SAMPLES, latex: LATEX_SAMPLES } as const
const live = (sheet: Data | null) => (sheet?.deletedAt ? [] : rowsOf(sheet))
const row = (one: unknown): one is TestRow => !!one && typeof one === 'object'

/** What the bin keeps of the sheet: what comes back from it was judged in its time. */
const binned = ({ id, earlier }: Ask, kind: Kind) =>
  earlier(TRASH_COLLECTION, 'originalId', '==', id)
    .filter(({ originalCollection }) => originalCollection === nameOf[kind])
    .flatMap(({ originalData }) => rowsOf(originalData as Data))

/** Administrators bring whole backups back as they were. */
const isBackup = (ask: Ask) =>
  isAdmin(ask) && String(ask.next?.trimReason).startsWith('restore-') && ask.next?.trimReason !== ask.doc?.trimReason

/** Only what somebody changes is judged. Throws what the person reads. */
function isMeasurable(ask: Ask, kind: Kind) {
  const { next, doc } = ask
  const definition = definitionOf(kind === 'svr' ? 'SVR' : 'LATEX', String(next?.indicator))
  if (!next || !definition) return true
  const old = live(doc)
  const same = new Set(old.map((one) => readings(one, true)))
  const there = new Map(old.filter(row).map((one) => [rowKey(one), one]))
  const numbers = definition.columns.flatMap(({ field, type }) => (type === 'number' || type === 'result' ? field : []))
  for (const one of rowsOf(next)) {
    if (!insist(row(one), 'Phiếu có dòng không đọc được.') || one.generated || same.has(readings(one, true))) continue
    const was = there.get(rowKey(one))
    const fields = numbers.filter((field) => !isDeepStrictEqual(was?.[field] ?? null, one[field] ?? null))
    const fault = rowFaults(definition, one, fields).find(({ unlikely }) => !unlikely)
    const why = fault?.text ?? (fields.length && !followsReadings(definition, one) ? 'kết quả không khớp số đọc.' : '')
    const isOld = () => binned(ask, kind).some((kept) => readings(kept, true) === readings(one, true))
    insist(!why || isOld(), `Lô ${String(one.lot)}, mẫu ${String(one.sampleNo)}: ${why}`)
  }
  return true
}

/** Who typed readings stands beside them, and nobody names another. Samples that move take their rows along as they are. */
function isSigned(ask: Ask, kind: Kind) {
  const { doc, next, stored, earlier } = ask
  const testersIn = (rows: readonly unknown[]) =>
    new Map(rows.filter(row).flatMap(({ testers }) => Object.entries(testers ?? {}).map((one) => [String(one), one])))
  const known = testersIn(live(doc))
  const others = [...testersIn(rowsOf(next))].filter(([key, [uid, name]]) => !known.has(key) && !signs(ask, uid, name))
  if (!others.length) return true
  const moves = stored(samplesOf[kind]).length > 0
  const older = moves ? earlier(nameOf[kind], 'indicator', '==', next?.indicator).flatMap(rowsOf) : []
  const there = testersIn([...binned(ask, kind), ...older])
  return others.every(([key]) => there.has(key))
}

/** A stored value changes, or goes, only with its entry in the log: who, why, and what stood there. */
function isExplained(ask: Ask, kind: Kind) {
  const { id, doc, next, stored } = ask
  const old = live(doc)
  const now = live(next)
  const indicator = String(doc?.indicator)
  // Samples that get another number or day take their results along, also to another sheet.
  const moves = mayInLaboratory(ask, 'canDelete') || stored(samplesOf[kind]).length > 0
  const there = new Set(moves ? [...now, ...stored(nameOf[kind]).flatMap(live)].map((one) => readings(one, true)) : [])
  const left = old.filter((one) => !there.has(readings(one, true)))
  // Who may delete clears the lots of a day; the bin keeps their sheets as they were.
  const isKept = mayInLaboratory(ask, 'canDelete') && isInTrash(nameOf[kind], ask)
  if (isKept && now.every((one) => there.has(readings(one, true)) && old.some((was) => same(was, one)))) return true
  const said = new Set(
    stored(TEST_CHANGES).flatMap((entry) =>
      entry.docId === id && String(entry.reason ?? '').trim()
        ? `${editKey(entry as unknown as CellEdit)}|${String(entry.oldValue)}`
        : [],
    ),
  )
  return editsOf(left, now, indicator).every((edit) => said.has(`${editKey(edit)}|${String(edit.oldValue)}`))
}
const same = (one: TestRow, other: TestRow) => readings(one, true) === readings(other, true)

const sheets = (kind: Kind): Rule => ({
  read: (ask) => !!staff(ask),
  write(ask) {
    const { doc, next } = ask
    if (!worksInLab(ask) || !noted(keepsPlace(ask), 'a sheet of another day or indicator')) return false
    // Readings do not get lost by an old copy of a sheet: who takes rows out says why, each time anew.
    const isShorter = !!next && rowsOf(next).length < rowsOf(doc).length
    if (isShorter && (!next.trimReason || next.trimReason === doc?.trimReason)) return false
    // Nobody closes a sheet on readings that were made up for practice.
    const closes = !!next?.submittedBy && next.submittedBy !== doc?.submittedBy
    if (closes && rowsOf(next).some(({ generated }) => generated)) return false
    if (kind === 'svr' && !keepsPublished(ask)) return false
    if (isBackup(ask)) return true
    if (!isMeasurable(ask, kind) || !noted(isSigned(ask, kind), 'readings in another name')) return false
    if (isAdmin(ask)) return true
    if (doc?.submittedBy) return false
    if (next?.submittedBy && next.submittedBy !== ask.caller?.uid) return false
    if (!tests(ask, kind) && !keepsResults(ask)) return false
    return insist(isExplained(ask, kind), 'Số liệu đã lưu chỉ đổi hoặc xóa được khi có lý do.')
  },
})

export const rules: Rules = {
  [TESTS_SVR]: intoTrash(TESTS_SVR, sheets('svr')),
  [TESTS_LATEX]: intoTrash(TESTS_LATEX, sheets('latex')),
}
