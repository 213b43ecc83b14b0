/*
 * Checks how typed rolling times change stored sheets. Entries and stored sheets come from small
 * builders, and the plan helper passes both through planRolling and flattens its three results
 * into short strings to compare. No shift windows are supplied, so the order across midnight rests
 * on how far apart the times on a sheet lie.
 */
import { expect, test } from 'vitest'
import type { LineRecord } from '#records/line-records'
import { planRolling, type TypedRolling } from './rolling-plan'

const coagulated = '2026-03-08'
const day = '2026-03-09'
const typed = (muong: number, time: string, shift = 'SX-1', more: Partial<TypedRolling> = {}): TypedRolling => ({
  line: 'MN1',
  coagulated,
  muong,
  time,
  day,
  shift,
  ...more,
})
/**
 * An empty time puts the trough in muongNumbers but not among the rolled ones, so it waits. A
 * crumbed trough gets containers under taohat, which is what holds it on this sheet.
 */
const sheet = (shift: string, times: Record<number, string>, crumbed: number[] = [], line = 'MN1'): LineRecord => ({
  id: `${line}-${shift}`,
  factory: 'A1',
  productionLine: line,
  taodongDate: coagulated,
  shift,
  muongNumbers: Object.keys(times).map(Number),
  stageData: {
    canmu: {
      params: {
        canmuChannels: Object.entries(times).flatMap(([trough, tgBatDau]) =>
          tgBatDau ? [{ muong: Number(trough), tgBatDau, canDate: day }] : [],
        ),
      },
    },
    taohat: { params: { muongThung: crumbed.map((muong) => ({ muong, soThung: 2 })) } },
  },
})
/**
 * Stored sheets appear under their id, new ones under line, day and shift. A sheet that no entry
 * changed is missing from the result.
 */
const plan = (entries: TypedRolling[], ...sheets: LineRecord[]) => {
  const { sheets: changed, refused, kept } = planRolling(entries, sheets, () => undefined)
  return {
    sheets: Object.fromEntries(
      changed.map(({ record, line, day: on, shift, rolled, muongNumbers }) => [
        record?.id ?? `new ${line} ${on} ${shift}`,
        [rolled.map(({ muong, tgBatDau }) => `${muong} ${tgBatDau}`).join(', '), muongNumbers.join(' ')],
      ]),
    ),
    refused: refused.map(({ typed: { muong }, step }) => `${muong} ${step}`),
    kept: kept.map(({ typed: { muong }, record }) => `${muong} ${record.id}`),
  }
}

test('one sheet for each day of rolling and shift; troughs that nobody typed stay where they are', () => {
  const entries = [typed(2, '06:40'), typed(1, '06:05'), typed(7, '22:10', 'SX-3'), typed(8, '01:30', 'SX-3')]
  // Trough 3 was not typed and still takes its place by time. On SX-3 the times lie 1240 minutes
  // apart, more than half a day, so 01:30 counts as 1530 and follows 22:10 at 1330.
  expect(plan([...entries, typed(9, '06:00', 'SX-1', { day: '2026-03-10' })], sheet('SX-1', { 3: '07:10' }))).toEqual({
    sheets: {
      'MN1-SX-1': ['1 06:05, 2 06:40, 3 07:10', '1 2 3'],
      'new MN1 2026-03-09 SX-3': ['7 22:10, 8 01:30', '7 8'],
      'new MN1 2026-03-10 SX-1': ['9 06:00', '9'],
    },
    refused: [],
    kept: [],
  })
})

test('a sheet made for trolleys that stayed in the oven over night takes no troughs', () => {
  // The new stageData replaces the built one whole. With overnightFrom set, the sheet is passed
  // over as a target although line, batch day and shift fit, unless it already lists the trough.
  const carried = { ...sheet('SX-1', {}), stageData: { say: { overnightFrom: { recordId: 'before' } } } }
  expect(plan([typed(1, '06:05')], carried).sheets).toEqual({
    'new MN1 2026-03-09 SX-1': ['1 06:05', '1'],
  })
})

test('a trough is on one sheet: it moves with its time, or leaves when that is taken back', () => {
  const early = sheet('SX-1', { 1: '06:05', 2: '06:40' })
  const late = sheet('SX-2', { 3: '14:05', 4: '' }) // 4 was chosen in the form and waits
  // The empty time goes first and releases 1. Then 2 leaves the early sheet for the late one, and
  // 4 goes the other way.
  expect(plan([typed(2, '14:40', 'SX-2'), typed(4, '13:00'), typed(1, '')], early, late).sheets).toEqual({
    'MN1-SX-1': ['4 13:00', '4'],
    'MN1-SX-2': ['3 14:05, 2 14:40', '2 3'],
  })
  // From one line to the other in one press.
  expect(plan([typed(1, '06:05', 'SX-1', { line: 'MN2' }), typed(1, '')], early).sheets).toEqual({
    'MN1-SX-1': ['2 06:40', '2'],
    'new MN2 2026-03-09 SX-1': ['1 06:05', '1'],
  })
})

test('a trough that trolleys were filled from keeps its sheet and its rolling', () => {
  const stored = sheet('SX-1', { 1: '06:05', 2: '06:40' }, [2])
  expect(plan([typed(2, '')], stored)).toEqual({ sheets: {}, refused: ['2 Băm tinh'], kept: [] })
  // The new time is written on the old sheet, since a held trough cannot follow its shift to SX-2;
  // `kept` reports that.
  expect(plan([typed(2, '14:10', 'SX-2')], stored)).toEqual({
    sheets: { 'MN1-SX-1': ['1 06:05, 2 14:10', '1 2'] },
    refused: [],
    kept: ['2 MN1-SX-1'],
  })
  // A held trough can neither be taken back nor change its line, so both entries are refused.
  expect(plan([typed(2, ''), typed(2, '06:40', 'SX-1', { line: 'MN2' })], stored)).toMatchObject({
    sheets: {},
    refused: ['2 Băm tinh', '2 Băm tinh'],
  })
})
