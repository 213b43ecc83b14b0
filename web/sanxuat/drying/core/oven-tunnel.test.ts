/*
 * Checks how the times on drying sheets become stays in an oven, and where the trolleys stand at a
 * given minute. Short March 2026 dates go into made-up sheets, ovenRuns turns these into runs, and
 * each stay is written as text, so that the expected values read like a timetable. The tests of
 * places skip the sheets and hand placesAt and middleOfWork a run built directly. Only the counter
 * for record ids changes between tests, so their order doesn't matter.
 */
import { expect, test } from 'vitest'
import type { DryingTrolley, LineRecord } from '#records/line-records'
import { absoluteMinutes, fromAbsoluteMinutes } from '#utils/dates'
import { middleOfWork, type OvenRun, ovenRuns, placesAt, type TunnelTrolley } from './oven-tunnel'

const at = (day: string, time: string) => absoluteMinutes(`2026-03-${day}`, time)!
const shown = (minute: number | null) => {
  if (minute === null) return null
  const { day, time } = fromAbsoluteMinutes(minute)
  return `${day.slice(8)} ${time}`
}
/**
 * With 3 waiting places and an interval of 12 minutes a trolley waits from 36 minutes before its
 * entry, and 24 places take 288 minutes to pass.
 */
const oven = (id: string) => ({ id, name: id, line: '', capacity: 24, waitingSlots: 3 })
const one = { ovens: [oven('LO1')], lines: [{ id: 'MN1', lineGroup: 'muNuoc', ovenId: 'LO1' }] } as const
const two = {
  ovens: [oven('LO1'), oven('LO2')],
  lines: [...one.lines, { id: 'MN2', lineGroup: 'muNuoc', ovenId: 'LO2' }],
} as const

let ids = 0
/**
 * `more` is spread last and replaces whole top-level fields: a `stageData` given there would drop
 * the interval and the trolleys.
 */
const sheet = (taodongDate: string, trolleys: Partial<DryingTrolley>[], more: Partial<LineRecord> = {}) =>
  ({
    id: `r${++ids}`,
    factory: 'A1',
    productionLine: 'MN1',
    taodongDate: `2026-03-${taodongDate}`,
    stageData: { say: { exitInterval: 12, trolleyDrying: trolleys } },
    ...more,
  }) as LineRecord
const trolley = (trolleyNo: number, timeIn: string, timeOut = '', more: Partial<DryingTrolley> = {}) => ({
  trolleyNo,
  timeIn,
  timeOut,
  ...more,
})
const stays = (day: string, records: LineRecord[], here: Parameters<typeof ovenRuns>[2] = one, place = 0) =>
  ovenRuns(`2026-03-${day}`, records, here)[place]!.trolleys.map(
    ({ trolleyNo, entryAbs, exitAbs }) => `#${trolleyNo} ${shown(entryAbs)} → ${shown(exitAbs)}`,
  )

test('a sheet belongs to the oven that it names, else to that of its line, else to the only one', () => {
  const here = [trolley(1, '08:00')]
  const without = { productionLine: undefined }
  expect(stays('10', [sheet('09', here, without)])).toHaveLength(1)
  // With two ovens nothing tells where a sheet without line and oven belongs, so neither takes it.
  expect(stays('10', [sheet('09', here, without)], two)).toHaveLength(0)
  expect(stays('10', [sheet('09', here, { productionLine: 'MN2' })], two, 1)).toHaveLength(1)
  const named = sheet('09', here)
  named.stageData!.say!.ovenId = 'LO2'
  // The line MN1 alone would lead to LO1; the oven named on the sheet wins.
  expect([stays('10', [named], two), stays('10', [named], two, 1)].map(({ length }) => length)).toEqual([0, 1])
})

test('without days a shift goes on over midnight, and what lay in the cold oven comes out on the next day of work', () => {
  const night = [trolley(2, '00:10', '04:46'), trolley(1, '18:30', '22:00'), trolley(3, '00:20')]
  // Sorted by number, trolley 1 comes first, and 18:30 is past noon, so the shift starts on the
  // 9th. 00:10 is earlier than 18:30 and moves on to the 10th. The same sheet given twice adds
  // nothing.
  expect(stays('10', [sheet('09', night), sheet('09', night)])).toEqual([
    '#1 09 18:30 → 09 22:00',
    '#2 10 00:10 → 10 04:46',
    '#3 10 00:20 → null',
  ])
  const before = [trolley(1, '08:00'), trolley(2, '09:00', '07:00'), trolley(3, '10:00', '07:12')]
  // Reckoned from the 9th, the first exit would be 07:00 on the 10th. The whole block moves two
  // days, so that this exit falls on the 12th.
  expect(stays('12', [sheet('08', before), sheet('11', [trolley(1, '06:00')])])).toEqual([
    '#1 11 08:00 → null',
    '#2 11 09:00 → 12 07:00',
    '#3 11 10:00 → 12 07:12',
    '#1 12 06:00 → null',
  ])
})

test('where the sheet names the days, they count: what left yesterday is gone, all of last night is there', () => {
  const dated = (trolleyNo: number, [dateIn, timeIn]: [string, string], [dateOut, timeOut]: [string, string]) =>
    trolley(trolleyNo, timeIn, timeOut, { dateIn: `2026-03-${dateIn}`, dateOut: `2026-03-${dateOut}` })
  const early = sheet('09', [dated(1, ['10', '06:45'], ['10', '10:15'])])
  const late = sheet('09', [
    ...Array.from({ length: 30 }, (_, no) => dated(no + 2, ['11', '01:00'], ['11', '05:00'])),
    dated(40, ['10', '22:45'], ['11', '02:15']),
  ])
  // Trolley 1 of the 10th left before midnight and drops out. The other 31 stay although the oven
  // holds 24, because the capacity doesn't limit dated trolleys that have an exit.
  const found = stays('11', [early, late, sheet('10', [dated(1, ['11', '06:45'], ['11', '10:15'])])])
  expect([found.length, found[0], found.at(-2), found.at(-1)]).toEqual([
    32,
    '#2 11 01:00 → 11 05:00',
    '#40 10 22:45 → 11 02:15',
    '#1 11 06:45 → 11 10:15',
  ])
  // The night's work counts for the 11th and begins on the evening before.
  const night = [sheet('10', [dated(1, ['10', '22:30'], ['11', '02:00']), dated(2, ['11', '00:10'], ['11', '03:40'])])]
  const [run] = ovenRuns('2026-03-10', [...night, early], one)
  // 80 minutes after the entry are six whole intervals of 12, hence slot 6.
  expect(placesAt(run!, at('10', '23:50')).slots[6]?.trolley.entryAbs).toBe(at('10', '22:30'))
  // Trolley 2 enters at 00:10 and waits from 23:34. Trolleys taken from the next day's work don't
  // count for the newest latex.
  expect([placesAt(run!, at('10', '23:50')).waiting.length, run!.newestLatex]).toEqual([1, '2026-03-09'])
})

test('a campaign keeps trolleys of many days under the same numbers', () => {
  const coagulum = { ovens: one.ovens, lines: [{ id: 'MT1', lineGroup: 'muTap', ovenId: 'LO1' }] } as const
  const day = (no: string) => ({ date: `2026-03-${no}` })
  const trolleys = [
    trolley(1, '08:00', '12:00', day('11')),
    trolley(1, '22:00', '02:00', { ...day('10'), entryAbs: at('10', '22:00'), exitAbs: at('11', '02:00') }),
    trolley(2, '08:00', '12:00', day('10')),
    trolley(3, '08:00'),
  ]
  const campaign = sheet('08', trolleys, { productionLine: 'MT1' })
  // Trolley 2 left on the 10th and trolley 3 has no date, so both are missing; the rest is sorted
  // by entry, not by number.
  expect(stays('11', [campaign], coagulum)).toEqual(['#1 10 22:00 → 11 02:00', '#1 11 08:00 → 11 12:00'])
})

test('places: from the entry while trolleys come in, towards the exit when they stop', () => {
  // The highest number is the newest; each one before it entered 12 minutes earlier.
  const entries = (count: number, newest: string): TunnelTrolley[] =>
    Array.from({ length: count }, (_, place) => ({
      trolleyNo: count - place,
      recordId: 'r',
      muongNos: [],
      taodongDate: '',
      entryAbs: at('10', newest) - place * 12,
      exitAbs: null,
      xhAbs: null,
    }))
  const run = (trolleys: TunnelTrolley[]): OvenRun => ({
    oven: oven('LO1'),
    capacity: 24,
    waiting: 3,
    exitInterval: 12,
    trolleys,
    newestLatex: '',
  })
  const cells = (trolleys: TunnelTrolley[], time: string) =>
    placesAt(run(trolleys), at('10', time)).slots.flatMap((placed, cell) =>
      placed ? `${cell}:${placed.trolley.trolleyNo}${placed.overdue ? '!' : ''}` : [],
    )
  expect(cells(entries(3, '06:24'), '06:30')).toEqual(['0:3', '1:2', '2:1'])
  const name = cells(entries(10, '08:00'), '09:00')
  // An hour without entries moves the newest five places on, and the nine before it stand directly
  // ahead.
  expect([name[0], name.at(-1)]).toEqual(['5:10', '14:1'])
  // After exactly 288 minutes it would have moved 24 places, but stops at the last slot and counts
  // as overdue.
  expect(cells(entries(1, '06:00'), '10:48')).toEqual(['23:1!'])
  const full = cells(entries(26, '12:00'), '12:00')
  expect([full.length, full.at(-1)]).toEqual([24, '23:3'])

  const [next] = entries(1, '12:00')
  const waits = (time: string, filled?: string) =>
    placesAt(run([{ ...next!, xhAbs: filled ? at('10', filled) : null }]), at('10', time)).waiting.length
  // A filling time counts up to 108 minutes before the entry, three times the usual wait: 10:12
  // still does, 10:11 falls back to 11:24.
  expect([waits('11:23'), waits('11:24'), waits('10:15', '10:12'), waits('10:15', '10:11')]).toEqual([0, 1, 1, 0])
  // Without an exit the stay is taken as 288 minutes and cut at midnight: the middle of 1320 and
  // 1440 is 1380.
  expect([middleOfWork([run([])], '2026-03-10'), middleOfWork([run(entries(1, '22:00'))], '2026-03-10')]).toEqual([
    null,
    1380,
  ])
})
