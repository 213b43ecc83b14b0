/*
 * Checks the reckoning behind the laboratory books and the deployment sheet with plain objects,
 * without a page or a backend. For the laboratory it follows a run from its readings to a result,
 * to the refusal of impossible results, and on to the average that goes into the day's book. For
 * the sheet it covers filling up damaged data, reading typed cells and suggesting the content of
 * the day.
 */
import { expect, test } from 'vitest'
import type { LabRun, StorageLot, WorkbookDay } from '#records/latex-workbook'
import { wholeSheet, suggestedContent, withTyped } from './deployment'
import { samplesOfDay, sampleAverages, dayFields, problemOf, tinhPTN } from './lab-tests'

// KOH: 561 × 0.1 × 2.5 / (60 × 10) = 0.23. A KOH number typed with a comma is taken as it is,
// without a strength in the settings. TSC is (21.23 − 20) / 2 = 61.5%, DRC 6.03 / 10 = 60.3%. A
// missing pH or a divisor of 0 gives null, not NaN or Infinity.
test.each([
  ['koh', { tlLatex: 10, tsc: 60, vKOH: 2.5 }, { cKOH: 0.1 }, { koh: 0.23 }],
  ['koh', { tlLatex: 10, tsc: 60, vKOH: 2.5, koh: '0,55' }, {}, { koh: 0.55 }],
  ['nh3ph', { tlLatex: 5, vHCl: 21.5 }, {}, { nh3: 0.731, ph: null }],
  ['tscdrc', { tlDia: 20, tlLatex: 2, tlSau: 21.23, tlLatexD: 10, tlKhoD: 6.03 }, {}, { tsc: 61.5, drc: 60.3 }],
  ['drcxe', { tlNuoc: 0, tlKho: 3 }, {}, { drc: null }],
])('%s: %o gives the result', (key, run, settings, results) => expect(tinhPTN(key, run, settings)).toEqual(results))

test('impossible results are refused before they reach a book', () => {
  expect(problemOf({ drc: null })).toContain('Chưa đủ số đo')
  // Zero is a result, unlike null, and gets a message of its own; 0 and 100 are both already
  // outside what is accepted.
  expect(problemOf({ drc: 0 })).toBe('DRC tính ra 0,00% — kiểm lại khối lượng')
  expect(problemOf({ tsc: 100, drc: 60 })).toContain('TSC tính ra 100,00%')
  expect(problemOf({ tsc: 61, drc: 60 })).toBe('')
})

test('a sample has the average of all its runs, whatever the test, and only where it is still used', () => {
  const run = (loai: string, mau: string, kq: LabRun['kq'], tenMau = ''): LabRun => ({ loai, mau, kq, tenMau })
  const runs = [run('tscdrc', 'xe:a', { drc: 30.1 }), run('tscdrc', 'xe:a', { drc: 30.2 })]
  expect(sampleAverages(runs)['xe:a']).toEqual({ drc: 30.15 })
  const day: WorkbookDay = {
    xe: { a: {} },
    ptn: Object.fromEntries(
      [...runs, run('drcxe', 'xe:a', { drc: 31, nhot: 80 }), run('drcxe', 'xe:gone', { drc: 29 })].entries(),
    ),
  }
  // All three runs count alike, though one is of another test: (30.1 + 30.2 + 31) / 3 = 30.43. The
  // viscosity has no cell in a truck's row, and the truck 'gone' is no longer in the day, so
  // neither gives a field.
  expect(dayFields(day, ['xe:a', 'xe:gone'])).toEqual([[['xe', 'a', 'drc'], 30.43]])
  // The third argument is the run that was removed. Its value is cleared only where the cell still
  // holds exactly that value, 13.1; the 31 below differs and stays.
  const only = run('drcxe', 'xe:a', { drc: 13.1 }) // deleted: nothing else says so any more
  expect(dayFields({ xe: { a: { drc: 13.1 } } }, ['xe:a'], only)).toEqual([[['xe', 'a', 'drc'], null]])
  expect(dayFields({ xe: { a: { drc: 31 } } }, ['xe:a'], only)).toEqual([]) // somebody typed it
  // Both have the same sample key, so the name is what keeps them from being averaged to 50.
  const others = [run('mg', 'khac:', { mg: 10 }, 'Nước giếng'), run('mg', 'khac:', { mg: 90 }, 'Mủ đáy')]
  expect(sampleAverages(others)).toEqual({ 'khac:Nước giếng': { mg: 10 }, 'khac:Mủ đáy': { mg: 90 } })
})

test('a truck that comes twice is two samples that one can tell apart', () => {
  const truck = (stt: number) => ({ stt, xe: '51C-123.45', doi: 'VA' })
  // The order follows stt and not the order in the book, so the second visit is the one that is
  // marked.
  expect(samplesOfDay('drcxe', { xe: { b: truck(2), a: truck(1) } }, [])).toEqual([
    ['xe:a', 'Xe 51C-123.45 (VA)'],
    ['xe:b', 'Xe 51C-123.45 (VA) · lần 2'],
  ])
})

test('the deployment sheet has all its rows, also where the stored one is damaged', () => {
  const sheet = wholeSheet({ chiThi: '12', to: 'x' as never, ca: [{ bd: '06:00' }] }, '2026-03-02')
  // A list that is too short, or no list at all, is filled up to a fixed number of rows, so code
  // may index any row of the sheet.
  expect(sheet.to.map(({ pc }) => pc.length)).toEqual([24, 12, 12])
  expect(sheet.pcCa.map(({ pc }) => pc.length)).toEqual([16, 16, 16])
  const typed: [string, string][] = [
    ['ca1|bd', '630'],
    ['ca0|bd', '25:00'],
    ['to0|5|ng', ' Lan '],
    ['ca2|caTruong', 'Hùng'],
    ['ca2|15|xl', 'A'],
  ]
  // '630' is read as 06:30, while the impossible 25:00 empties the cell that held 06:00. Spaces
  // around a name go. A key 'ca2|…' reaches either the shift's times or its assignments, depending
  // on the field; row 15 is the last of 16.
  const saved = withTyped(sheet, typed)
  expect(saved).toMatchObject({ chiThi: '12', ngayCa: '2026-03-02', ca: [{ bd: null }, { bd: '06:30' }, { bd: null }] })
  expect([saved.to[0]!.pc[5], saved.pcCa[2]!.caTruong, saved.pcCa[2]!.pc[15]]).toMatchObject([
    { ng: 'Lan' },
    'Hùng',
    { xl: 'A' },
  ])
})

test('the suggested content names what goes through the centrifuges today', () => {
  const before = { ho: { a: { hoSo: '3', ngayLT: '2026-03-02', kgMu: 5048 } } }
  const today: WorkbookDay = {
    ho: { b: { hoSo: '4', ngayLT: '2026-03-03' } },
    may: { 10: { cyc: [{}] }, 2: { cyc: [{}] } },
  }
  const lots = [{ bon: 7, code: '7.1', loai: 'LA', status: 'nap' }] as StorageLot[]
  const lines = suggestedContent('2026-03-02', { before, today, lots }).split('\n')
  // Tank 3 is in yesterday's book but is centrifuged today; tank 4, in today's book, waits until
  // tomorrow and is not named.
  expect(lines[0]).toBe('Ly tâm hồ nạp liệu: hồ 3 (Zudor AD, 5.048 kg).')
  expect(lines[1]).toBe('Bơm lên bồn tồn trữ đang nạp: bồn 7 – lô 7.1 (LA).')
  expect(lines[2]).toContain('HA đủ 0,70%, LA 0,25 – 0,29%.')
  // Machines are in order of number; as text M10 would come before M2.
  expect(lines[3]).toBe('Máy đã ghi chu kỳ hôm nay: M2, M10.')
  expect(suggestedContent('2026-03-02', { before: null, today: {}, lots: [] }).split('\n')).toHaveLength(1)
})
