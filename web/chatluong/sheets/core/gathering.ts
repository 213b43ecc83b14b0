// The test sheets of a day as one sheet for each indicator, whichever documents they lie in.
import type { LabSample } from '#records/laboratory-samples'
import type { EquipmentRun, TestRow, TestSheet } from '#records/laboratory-sheets'
import { hasValue, indicatorsOf, type SheetKind } from '#chatluong/terms/core/indicators'
import { LotBook } from '#chatluong/terms/core/lot-identity'
import { rowKey } from './sheet-merge'

/** An indicator's sheet on the page. */
export interface SheetState {
  rows: TestRow[]
  /** The stored sheet of the day; null while there is none, and when the days of several are gathered. */
  docId: string | null
  equipAssignments?: EquipmentRun[]
  tester?: string
  testMethod?: string
  submittedBy?: string | null
  submittedByName?: string | null
  submittedAt?: string | null
  testDate?: string
  /** Every sheet that was read, by its day: that is where a row of that day is saved. */
  docIds?: Record<string, string>
  /** The days of the sheets that hold a row, by `rowKey`: older ones lie under the production day. */
  daysOf?: Record<string, string[]>
  /** The runs as they are stored, before older forms were turned into them. */
  storedRuns?: EquipmentRun[]
}
export type Gathering = Record<string, SheetState>

export type DateKind = 'prepDate' | 'sampleDate'
type Sample = LabSample

const dayOf = (kind: SheetKind, sample: Sample, date: DateKind) =>
  // Latex is prepared on the day it is taken.
  sample[date] || (kind === 'LATEX' && date === 'prepDate' ? sample.sampleDate : '') || ''

export const emptyGathering = (kind: SheetKind): Gathering =>
  Object.fromEntries(indicatorsOf(kind).map((key) => [key, { rows: [], docId: null, equipAssignments: [] }]))

export const samplesOf = <One extends Sample>(kind: SheetKind, samples: readonly One[], by: DateKind, day: string) =>
  samples.filter((sample) => !sample.deletedAt && dayOf(kind, sample, by) === day)

/** The days whose sheets may hold rows of these samples, the day itself first; none without samples. */
export function daysToRead(kind: SheetKind, samples: readonly Sample[], by: DateKind, day: string): string[] {
  const chosen = samplesOf(kind, samples, by, day)
  const other = by === 'prepDate' ? 'sampleDate' : 'prepDate'
  return chosen.length ? [...new Set([day, ...chosen.map((sample) => dayOf(kind, sample, other)).filter(Boolean)])] : []
}

/** `sheets`: those of `daysToRead`, in the order of the days. */
export function gatherSheets(
  kind: SheetKind,
  sheets: readonly TestSheet[],
  samples: readonly Sample[],
  by: DateKind,
  day: string,
): Gathering {
  const gathering = emptyGathering(kind)
  const chosen = new Set(samplesOf(kind, samples, by, day).map(({ batchPKN }) => String(batchPKN)))
  // Of ten years of samples those with the day's numbers.
  const book = new LotBook(chosen.size ? samples.filter(({ batchPKN }) => chosen.has(String(batchPKN))) : [])
  const isOfDay = (testDate: string, lot: string) => {
    const sample = book.ofRow(testDate, lot)
    return !!sample && dayOf(kind, sample, by) === day
  }
  /** A sheet of another day has the runs of its own lots, too. */
  const isOwn = ({ lots }: EquipmentRun) => !lots?.length || lots.some((lot) => chosen.has(String(lot)))
  const found = new Map<string, number>()
  for (const sheet of sheets) {
    const state = Object.hasOwn(gathering, sheet.indicator) ? gathering[sheet.indicator]! : undefined
    if (!state || (kind === 'SVR' && sheet.deletedAt)) continue
    let holdsOwn = false
    for (const row of sheet.rows ?? []) {
      if ((kind === 'SVR' && row.archived) || !chosen.has(String(row.lot)) || !isOfDay(sheet.testDate, row.lot))
        continue
      holdsOwn = true
      const key = `${sheet.indicator}|${rowKey(row)}`
      state.daysOf ??= {}
      ;(state.daysOf[rowKey(row)] ??= []).push(sheet.testDate)
      const at = found.get(key)
      if (at === undefined) found.set(key, state.rows.push({ ...row }) - 1)
      else if (hasValue(row.result) && !hasValue(state.rows[at]!.result)) state.rows[at] = { ...row }
    }
    ;(state.storedRuns ??= []).push(...(sheet.equipAssignments ?? []).filter(isOwn))
    state.equipAssignments!.push(...(runsOf(sheet) ?? []).filter(isOwn))
    if (sheet.tester && holdsOwn) state.tester = sheet.tester
    if (sheet.testMethod && holdsOwn) state.testMethod = sheet.testMethod
    state.docIds ??= {}
    state.docIds[sheet.testDate] ??= sheet.id
    if (by === 'prepDate' && sheet.testDate === day && !state.docId) {
      state.docId = sheet.id
      state.testDate = sheet.testDate
      if (kind === 'SVR') {
        const { submittedBy, submittedByName, submittedAt } = sheet
        Object.assign(state, { submittedBy, submittedByName, submittedAt })
      }
    }
  }
  return gathering
}

// ---- the sheets of one day, one for each indicator

const naming = new Set(['lot', 'sampleNo', 'grade'])
const isFilled = (row: TestRow) =>
  Object.entries(row).some(([field, value]) => !naming.has(field) && hasValue(value) && String(value).trim() !== '')
const seconds = (time: unknown) => (time as { seconds?: number } | null)?.seconds ?? 0

/** The old ash sheets kept the times of the furnace beside the runs. */
function runsOf({ indicator, equipAssignments, nungSessions }: TestSheet): EquipmentRun[] | undefined {
  if (indicator !== 'TRO') return equipAssignments
  const slot = ({ startTime = '', endTime = '' }: { startTime?: string; endTime?: string }) => ({
    nung: { start: startTime, end: endTime },
  })
  if (!equipAssignments?.length)
    return nungSessions?.map((session) => ({ equipNames: [''], lots: session.lots ?? [], times: slot(session) }))
  return equipAssignments.map((run) => {
    const session = nungSessions?.find(({ lots }) => lots?.some((lot) => run.lots?.includes(lot)))
    const { startTime, endTime, ...rest } = run
    if (run.times) return run
    if (session) return { ...rest, times: slot(session) }
    return startTime || endTime ? { ...rest, times: slot(run) } : run
  })
}

/** Of several sheets of one indicator and day the fullest counts, then the longest, then the newest. */
export function parseSheets(kind: SheetKind, sheets: readonly TestSheet[], day: string): Gathering {
  const gathering: Gathering = Object.fromEntries(indicatorsOf(kind).map((key) => [key, { rows: [], docId: null }]))
  for (const indicator of Object.keys(gathering)) {
    const filled = (sheet: TestSheet) => (sheet.rows ?? []).filter(isFilled).length
    const all = sheets.filter((sheet) => sheet.indicator === indicator && !(kind === 'SVR' && sheet.deletedAt))
    if (kind === 'SVR')
      all.sort(
        (a, b) =>
          filled(b) - filled(a) ||
          (b.rows?.length ?? 0) - (a.rows?.length ?? 0) ||
          seconds(b.createdAt) - seconds(a.createdAt),
      )
    const sheet = kind === 'SVR' ? all[0] : all.at(-1)
    if (!sheet) continue
    if (all.length > 1) console.warn(`[phiếu] ${indicator} ${day}: dùng ${sheet.id} trong ${all.length} phiếu trùng`)
    const runs = runsOf(sheet)
    gathering[indicator] = {
      rows: sheet.rows ?? [],
      docId: sheet.id,
      tester: sheet.tester ?? '',
      ...(kind === 'SVR' && {
        submittedBy: sheet.submittedBy ?? null,
        submittedByName: sheet.submittedByName ?? null,
        submittedAt: sheet.submittedAt ?? null,
        testDate: sheet.testDate || day,
      }),
      ...(runs?.length && { equipAssignments: runs }),
    }
  }
  return gathering
}
