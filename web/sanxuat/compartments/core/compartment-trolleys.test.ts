/*
 * Checks on which production day an exit from the oven counts, how trolleys of several campaigns
 * are ordered and matched to lots, and where shifts fall around midnight. Bare campaigns of one
 * compartment go in, and short strings drawn from the rows are compared.
 */
import { expect, test } from 'vitest'
import type { DryingTrolley, LineRecord } from '#records/line-records'
import { countedShifts } from '#sanxuat/campaigns/core/campaign-clock'
import { compartmentTrolleys } from './compartment-trolleys'

const campaign = (id: string, trolleyDrying: Partial<DryingTrolley>[], ovenStartTime = '', more?: object) =>
  ({
    id,
    date: '2026-02-14',
    storageCompartment: 'n1',
    storageInfo: { drc: 50 },
    stageData: { say: { ovenStartTime, trolleyDrying }, taohat: { params: { paramKLHoc: 10 } } },
    ...more,
  }) as unknown as LineRecord

const days = (record: LineRecord) =>
  compartmentTrolleys([record], new Map()).map(({ trolleyNo, dateOut }) => `${trolleyNo}: ${dateOut.slice(8)}`)

test('bales count for the day on which the shift of the exit ends, also where only clock times are stored', () => {
  const lit = [
    { trolleyNo: 1, timeOut: '23:00' },
    { trolleyNo: 2, timeOut: '05:00' }, // earlier than the lighting: the next morning
    { trolleyNo: 3, date: '2026-02-15', timeOut: '19:00' },
    { trolleyNo: 4, timeIn: '09:00' }, // still inside
  ]
  // Lighting at 18:30 is past noon and so becomes the boundary: 23:00 on the 14th counts for the
  // 15th, 19:00 on the 15th for the 16th.
  expect(days(campaign('a', lit, '18:30'))).toEqual(['1: 15', '2: 15', '3: 16'])
  const entered = [
    { trolleyNo: 1, timeIn: '08:00', timeOut: '20:00' },
    { trolleyNo: 2, timeIn: '20:15', timeOut: '21:00' },
  ]
  // Lighting at 06:00 sets no boundary, but entries both before noon and after 18:00 show night
  // work, so the first evening entry, 20:15, does.
  expect(days(campaign('a', entered, '06:00'))).toEqual(['1: 14', '2: 15'])
  // The stored day wins once the shift is named, though 19:00 lies past the boundary.
  const stamped = { trolleyNo: 1, timeOut: '19:00', ngaySanXuat: '2026-02-14', raLoCa: 'SX-2' }
  expect(days(campaign('a', [stamped], '18:30'))).toEqual(['1: 14'])
})

test('one order over all campaigns; a lot without days holds the trolley, too', () => {
  const at = (trolleyNo: number, timeOut: string) => ({ trolleyNo, timeOut })
  const campaigns = [
    campaign('b', [at(10, '10:00'), at(9, '10:00'), at(1, '08:00')]),
    campaign('a', [at(12, '10:00')], '', { storageInfo: {} }),
  ]
  // The second key has no day, so trolley 12 is found only by the fallback to campaign and number.
  const packed = new Map([
    ['b|2026-02-14|1', '7T'],
    ['a|12', '8T'],
  ])
  const shown = compartmentTrolleys(campaigns, packed).map(({ stt, recId, trolleyNo, dry, thieu, lot }) =>
    [stt, recId, trolleyNo, thieu ? '?' : dry, lot].join(' ').trim(),
  )
  // Three exits at 10:00 tie: the campaign id decides first, then the number compared as a number,
  // 9 before 10.
  expect(shown).toEqual(['1 b 1 110 7T', '2 a 12 ? 8T', '3 b 9 110', '4 b 10 110'])
})

test('a shift of a production day ends on it', () => {
  const shift = (code: string, startTime: string, endTime?: string) => ({ code, name: '', startTime, endTime })
  const shifts = [shift('SX-1', '06:00', '14:00'), shift('SX-3', '18:00', '02:00'), shift('SX-4', '14:00')]
  const hour = (second: number) => (second - Date.parse('2026-02-15') / 1000) / 3600
  // SX-3 starts the evening before, hence -6; SX-4 has no end and is left out.
  expect(countedShifts('2026-02-15', shifts).map(({ code, a, b }) => [code, hour(a), hour(b)])).toEqual([
    ['SX-3', -6, 2],
    ['SX-1', 6, 14],
  ])
})
