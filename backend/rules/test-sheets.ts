// The laboratory's test sheets. Results are entered by who tests the indicator; a closed sheet is its administrators' alone.
// Everybody who works there keeps the sheets in order: the grades that the sample book gives, rows that nobody needs.
import { isDeepStrictEqual } from 'node:util'
import type { Data } from '#backend/services'
import {
  LAB_ASSIGNMENTS,
  LAB_RIGHTS,
  type LabAssignment,
  type LabRights,
  TESTS_LATEX,
  TESTS_SVR,
} from '#records/laboratory'
import type { TestRow } from '#records/laboratory-sheets'
import { PUBLISHED_LOTS, type PublishedLots } from '#records/quality-reports'
import { assignmentOn, mayEnter } from '#src/chatluong/frame/core/assignments'
import { hasValue } from '#src/chatluong/terms/core/indicators'
import { today } from '#utils/dates'
import type { Ask, Rule, Rules } from './index'
import { intoTrash, mayInLaboratory, worksInLab } from './laboratory'
import { changed, isAdmin, staff } from './people'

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

const sheets = (kind: Kind): Rule => ({
  read: (ask) => !!staff(ask),
  write(ask) {
    const { doc, next } = ask
    if (!worksInLab(ask)) return false
    // Readings do not get lost by an old copy of a sheet: who takes rows out says why, each time anew.
    const isShorter = !!next && rowsOf(next).length < rowsOf(doc).length
    if (isShorter && (!next.trimReason || next.trimReason === doc?.trimReason)) return false
    // Nobody closes a sheet on readings that were made up for practice.
    const closes = !!next?.submittedBy && next.submittedBy !== doc?.submittedBy
    if (closes && rowsOf(next).some(({ generated }) => generated)) return false
    if (kind === 'svr' && !keepsPublished(ask)) return false
    if (isAdmin(ask)) return true
    if (doc?.submittedBy) return false
    if (next?.submittedBy && next.submittedBy !== ask.caller?.uid) return false
    return tests(ask, kind) || keepsResults(ask)
  },
})

export const rules: Rules = {
  [TESTS_SVR]: intoTrash(TESTS_SVR, sheets('svr')),
  [TESTS_LATEX]: intoTrash(TESTS_LATEX, sheets('latex')),
}
