/*
 * Runs the plans through saving and reading against a test backend: rows are read as the panel
 * reads them, edited, saved, and compared with the stored documents or with a second reading. The
 * cases are neighbouring days that share a document, two people on one day, a changed shift code,
 * a change of factory during a save, and night shifts of a production day. Each test chooses its
 * factory before it reads, since the ids of the documents are made from it.
 */
import { afterEach, expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import type { ShiftEntry } from '#records/shift-schedules'
import { publish } from '#utils/modules'
import '#sanxuat/page'
import { byCoagulation, byProduction, type PlanKind, planRows, retimed, shiftsOfProductionDay } from './core/shift-plan'
import { planPair, saveShiftPlan, shiftDefinitions } from './shift-plans'

/**
 * Neighbours across the end of a month, so the other day cannot be found by counting up the day
 * number.
 */
const day = '2026-02-28'
const next = '2026-03-01'

afterEach(() => publish({ currentFactory: undefined }))

/**
 * Needs the factory and the backend to be set up. Each call makes the rows anew from the plans as
 * read.
 */
const rowsOf = async (kind: PlanKind, of: string, group: string) =>
  planRows(kind, of, group, await shiftDefinitions(), await planPair(kind, of))
/**
 * Code, day served and offset, such as "SX-1 2026-02-28 1"; an entry that names no day shows '?'.
 */
const brief = (entries: readonly ShiftEntry[] = []) =>
  entries.map(({ code, coagDate, prodDate, dayOffset }) => `${code} ${coagDate ?? prodDate ?? '?'} ${dayOffset ?? ''}`)

test('neighbouring batches that are planned at the same moment keep their shifts in the shared document', async () => {
  publish({ currentFactory: 'A3' })
  // Has neither a day that it serves nor an offset, and stands in `shifts` instead of under a line
  // group.
  const old: ShiftEntry = { code: 'SX-1', name: 'Ca 1', startTime: '05:00', endTime: '13:00' }
  const { documents } = await withBackend({
    [`shiftSchedules/A3_${day}`]: { factory: 'A3', date: day, shifts: [old], banhChot: { muNuoc: {} } },
  })
  const first = await rowsOf(byCoagulation, day, 'muNuoc')
  expect(first.map(({ active, dayOffset }) => [active, dayOffset])).toEqual([
    [true, 1],
    [true, 1],
    [true, 1],
  ])
  first[1]!.active = false
  Object.assign(first[2]!, { openEnded: true, crew: 'Kíp A' })
  const second = await rowsOf(byCoagulation, next, 'muNuoc')
  // This SX-1 now starts on 1 March itself, in the document that also takes the shifts of the
  // batch of 28 February.
  second[0]!.dayOffset = 0
  // Both saves write the document of 1 March. If one of them wrote from an outdated reading, the
  // other's shifts would be lost.
  await Promise.all([saveShiftPlan(byCoagulation, day, first), saveShiftPlan(byCoagulation, next, second)])

  const stored = (date: string) => documents.get<any>(`shiftSchedules/A3_${date}`)
  expect(stored(day)).toMatchObject({ shifts: [old], banhChot: { muNuoc: {} }, lineSchedules: { muNuoc: [old] } })
  // The batch of 28 February gives SX-1 and SX-3 with offset 1, its SX-2 being switched off. The
  // batch of 1 March adds only SX-1 with offset 0; its other shifts start a day later.
  expect(brief(stored(next).lineSchedules.muNuoc).sort()).toEqual([
    'SX-1 2026-02-28 1',
    'SX-1 2026-03-01 0',
    'SX-3 2026-02-28 1',
  ])
  const night = stored(next).lineSchedules.muNuoc.find(({ code }: ShiftEntry) => code === 'SX-3')
  expect(night).toMatchObject({ openEnded: true, crew: 'Kíp A' })
  expect(night).not.toHaveProperty('endTime')
  // What was left out stays out.
  expect((await rowsOf(byCoagulation, day, 'muNuoc')).map(({ active }) => active)).toEqual([true, false, true])
})

test('a shift that has another code by now stays in the plans of before, by the code of their sheets', async () => {
  publish({ currentFactory: 'A3' })
  await withBackend()
  const planned = '2026-05-04'
  await saveShiftPlan(byCoagulation, planned, await rowsOf(byCoagulation, planned, 'muNuoc'))
  const plans = await planPair(byCoagulation, planned)
  // Only the definitions change; the stored plan still says SX-1.
  const recoded = (await shiftDefinitions()).map((one) => (one.code === 'SX-1' ? { ...one, code: 'CA1' } : one))
  const rows = (of: string, pair: typeof plans) =>
    planRows(byCoagulation, of, 'muNuoc', recoded, pair).map(({ code, active }) => `${code} ${active}`)
  expect(rows(planned, plans)).toEqual(['SX-1 true', 'SX-2 true', 'SX-3 true'])
  // With no plan stored, the rows take their codes from the definitions.
  expect(rows('2026-04-01', { own: null, other: null })).toEqual(['CA1 true', 'SX-2 true', 'SX-3 true'])
})

test('two people plan one day: each keeps what the other one changed', async () => {
  publish({ currentFactory: 'A3' })
  await withBackend()
  const opened = await rowsOf(byCoagulation, day, 'muNuoc')
  // Separate copies, so that the edits of one person touch neither the other's rows nor `opened`.
  const [first, second] = [opened, opened].map((rows) => rows.map((row) => ({ ...row })))
  Object.assign(first![0]!, { crew: 'Kíp A' })
  first![2]!.active = false
  Object.assign(second![0]!, { startTime: '05:30' })
  Object.assign(second![1]!, { crew: 'Kíp B' })
  // The second save does not know of the first. Only the comparison with `opened` shows that its
  // crew in the first row is merely old and not a choice.
  for (const rows of [first!, second!]) await saveShiftPlan(byCoagulation, day, rows, opened)
  expect(
    (await rowsOf(byCoagulation, day, 'muNuoc')).map(({ active, startTime, crew }) => [active, startTime, crew]),
  ).toEqual([
    [true, '05:30', 'Kíp A'],
    [true, '14:00', 'Kíp B'],
    [false, '22:00', ''],
  ])
})

test('a plan is stored for its factory, also when another one is chosen at once', async () => {
  publish({ currentFactory: 'A3' })
  const { documents } = await withBackend()
  // Not awaited yet: the factory has to be taken before the first waiting inside the save, or the
  // next line would send the plan to A1.
  const saved = saveShiftPlan(byCoagulation, day, await rowsOf(byCoagulation, day, 'muNuoc'))
  publish({ currentFactory: 'A1' })
  await saved
  expect(documents.list('shiftSchedules').map(({ id }) => id)).toEqual([`A3_${day}`, `A3_${next}`])
})

test('a production day of the coagulum factory begins in the evening before', async () => {
  publish({ currentFactory: 'A4' })
  const old: ShiftEntry = { code: 'SX-1', name: 'Ca 1', startTime: '05:00', endTime: '13:00' }
  await withBackend({ [`shiftSchedules/A4_${next}`]: { lineSchedules: { muTap: [old] } } })
  // The stored plan names only SX-1, so the other two shifts come back switched off.
  const rows = await rowsOf(byProduction, next, 'muTap')
  expect(rows.map(({ active, startTime }) => [active, startTime])).toEqual([
    [true, '05:00'],
    [false, '14:00'],
    [false, '22:00'],
  ])
  // On the day itself it would still work on the next one, and count as ended before it began.
  const typed = retimed(byProduction, { ...rows[2]!, endTime: '', dayOffset: 0 }, { endTime: '06:00' })
  // `typed` comes last, so that its start day wins over the offset 0 before it.
  Object.assign(rows[2]!, { active: true, dayOffset: 0 }, typed)
  await saveShiftPlan(byProduction, next, rows)
  const shifts = async (of: string) => brief(shiftsOfProductionDay('muTap', of, await planPair(byProduction, of)))
  // SX-3 starts on 28 February at 22:00 and ends on 1 March at 06:00, hence the offset -1.
  expect(await shifts(next)).toEqual(['SX-1 2026-03-01 0', 'SX-3 2026-03-01 -1'])
  // The document of 28 February now holds SX-3, but that shift counts for 1 March.
  expect(await shifts(day)).toEqual([])
})
