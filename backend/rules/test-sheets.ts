// The laboratory's test sheets. Results are entered by who tests the indicator; a closed sheet is its administrators' alone.
// Everybody who works there keeps the sheets in order: the grades that the sample book gives, rows that nobody needs.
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
import { assignmentOn, mayEnter } from '#src/chatluong/core/assignments'
import { today } from '#utils/dates'
import type { Ask, Rule, Rules } from './index'
import { mayInLaboratory, worksInLab } from './laboratory'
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
    if (isAdmin(ask)) return true
    if (doc?.submittedBy) return false
    if (next?.submittedBy && next.submittedBy !== ask.caller?.uid) return false
    return tests(ask, kind) || keepsResults(ask)
  },
})

export const rules: Rules = { [TESTS_SVR]: sheets('svr'), [TESTS_LATEX]: sheets('latex') }
