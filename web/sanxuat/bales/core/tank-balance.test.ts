/*
 * Checks how the counts, trolleys and dry rubber of a tank are assigned to production days and
 * shifts. The groups are written by hand here instead of being built from trolleys, and the later
 * tests combine them with exit times and counts to see what belongs to the day in view.
 */
import { expect, test } from 'vitest'
import { baleCells, dryShare, hasLeft, type ShiftGroup, shiftsEndingOn, troughRows, weighedOn } from './tank-balance'
import type { ProductionBatch } from '#records/production-batches'
import type { TankTrolley } from './tank-trolleys'

const group = (day: string, code: string): ShiftGroup => ({
  key: `${day}|${code}`,
  day,
  code,
  line: 'MN1',
  crew: '',
  trolleys: [],
})

test('a count is shown once: with its shift, and older ones without a day where only one shift can be meant', () => {
  const groups = [group('2026-03-03', '2'), group('2026-03-04', '3'), group('2026-03-05', '1')]
  const shown = (counts: Record<string, number>, viewed = '2026-03-04') =>
    baleCells(counts, groups, viewed).map(({ key, bales }) => [key, bales])
  // The count under 2 goes to the only group with that code. Shift 3 has a count with its day, so
  // the older 9 stays a cell of its own. The group of 5 March and the count of 6 March lie after
  // the day in view.
  expect(shown({ '2026-03-04|3': 0, 3: 9, 2: 7, '2026-03-02|1': 5, '2026-03-06|1': 4 })).toEqual([
    ['2026-03-03|2', 7],
    ['2026-03-04|3', 0],
    ['3', 9],
    ['2026-03-02|1', 5],
  ])
  // Two groups have the code 2 now, so the 7 is given to neither and comes last without a group.
  const twice = baleCells({ 2: 7 }, [...groups, group('2026-03-04', '2')], '2026-03-04')
  expect(twice.map(({ bales }) => bales)).toEqual([undefined, undefined, undefined, 7])
})

test('exits that were entered ahead of time are not out yet', () => {
  // The exit is stored as Vietnam wall-clock time read as if it were UTC, so 02:00Z means two in
  // the morning there. hasLeft adds seven hours to the current moment to match.
  const trolley = { raLo: true, dateOut: '2026-03-04', raLoAbs: Date.parse('2026-03-04T02:00Z') / 1000 } as TankTrolley
  const now = new Date('2026-03-04T01:30+07:00')
  expect(hasLeft(trolley, '2026-03-04', now)).toBe(false)
  expect(hasLeft(trolley, '2026-03-04', new Date('2026-03-04T02:00+07:00'))).toBe(true)
  // For a day that is past only the exit date is compared, and this one is a day too late.
  expect(hasLeft(trolley, '2026-03-03', new Date('2026-03-09T02:00+07:00'))).toBe(false)
})

test('the dry rubber of some troughs is their share of the blending tank', () => {
  const channels = [1, 2, 3, 4].map((muong) => ({ muong, klTuoi: 100, klKho: 50 }))
  const batch = { techParams: { channels } }
  // Two of four troughs hold 200 of 400 fresh, so they get half of 180. The troughs add up to 200
  // dry, about 11% above the tank and over the limit of 5%.
  expect(dryShare(batch, { 1: true, 2: true }, 180)).toMatchObject({ A: 90, based: 'ho', missing: [3, 4], warn: true })
  // Without a tank weight the trough's own 50 is used, and there is no deviation to warn of.
  expect(dryShare(batch, { 1: true }, 0)).toMatchObject({ A: 50, based: 'muong', warn: false })
  // Crumbing counted two trolleys for trough 2 and none is in the oven, so both are waiting.
  const rows = troughRows(batch, { thungs: {}, muongThung: { 2: 2 } }, () => true)
  expect(rows.map(({ crumbed, waiting }) => [crumbed, waiting])).toEqual([
    [false, 0],
    [true, 2],
    [false, 0],
    [false, 0],
  ])
})

test('a night shift counts for the day on which it ends', () => {
  const shift = (code: string, startTime: string, endTime: string, openEnded = false) => ({
    code,
    name: code,
    startTime,
    endTime,
    openEnded,
  })
  const plan = [shift('1', '06:00', '14:00'), shift('2', '14:00', '', true), shift('3', '22:00', '06:00')]
  // The plan serves as that of the day before and of the day itself. Shift 3 is taken from the
  // first and left out of the second, which puts it in front.
  expect(shiftsEndingOn(plan, plan).map(({ code }) => code)).toEqual(['3', '1', '2'])
})

test('what leaves in the night is weighed on the next day, like its bales', () => {
  const trolley = (trough: number, timeOut: string) =>
    ({ trolleyNo: trough, muongs: [trough], raLo: true, dateOut: '2026-03-04', timeOut }) as TankTrolley
  const [noon, night] = [trolley(1, '11:00'), trolley(2, '23:30')]
  // The groups must hold the very same trolley objects as the tank, since weighedOn looks them up
  // by identity.
  const groups = [
    { ...group('2026-03-04', '1'), trolleys: [noon] },
    { ...group('2026-03-05', '3'), trolleys: [night] },
  ]
  const batch = { id: 'h', soBanhByCa: { '2026-03-04|1': 30, '2026-03-05|3': 20 } } as unknown as ProductionBatch
  const on = (day: string) => weighedOn(day, batch, { thungs: { noon, night }, muongThung: {} }, groups)
  // The night trolley has the exit date of 4 March, too; only its group of the next day keeps
  // trough 2 out.
  expect(on('2026-03-04').troughs).toEqual([1])
  expect(on('2026-03-04').batch.soBanhByCa).toEqual({ '2026-03-04|1': 30 })
  // The next day includes everything up to it, so both troughs stand against both counts.
  expect(on('2026-03-05')).toMatchObject({ troughs: [1, 2], batch: { soBanhByCa: batch.soBanhByCa } })
})
