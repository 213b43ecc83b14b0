/*
 * Checks the rules by which certificates that were read become rows, and rows become records and a
 * plan. Most cases build rows with `rowsOf` from small certificates and one scale, change them as
 * a person or the register would, and look at what is ready, recorded or due. The rows are changed
 * in place, so within a test the order of the steps matters.
 */
import { expect, test } from 'vitest'
import type { LabDevice } from '#records/laboratory-devices'
import { codeForm } from '#chatluong/equipment/core/scanned-certificates'
import { isOpen, isReady, markRecorded, planAfter, certificateRecord, rowsOf } from './certificate-rows'

/**
 * Its cycle of 12 months gives a certificate of 2026-03-01 without a due day the due day
 * 2027-03-01, and its unit mg differs on purpose from the g of some certificates below.
 */
const scale: LabDevice = { id: 's', code: 'CB-01', plan: { hieuchuan: { chuKy: 12, moc: '2025-03-01' } }, unit: 'mg' }
const cert = (certNo: string, page: number, more = {}) => ({
  certNo,
  idCode: 'CB-01',
  calibratedAt: '2026-03-01',
  pageStart: page,
  pageEnd: page,
  ...more,
})

test('a batch that is read later brings its certificates, and leaves what was done to the others', () => {
  const first = rowsOf([cert('A', 1), cert('B', 6, { idCode: '' }), cert('C', 13)], [scale])
  // B has no code on it, so no device is found for it.
  expect(first.map(({ equipId }) => equipId)).toEqual(['s', '', 's'])
  Object.assign(first[0]!, { chosen: false })
  Object.assign(first[1]!, { equipId: 'x', how: 'chọn tay', applied: true, recorded: { id: 'r' }, chosen: false })

  // The second batch had the other half of B.
  const rows = rowsOf([cert('A', 1), cert('B', 6, { pageEnd: 7 }), cert('N', 8), cert('C', 13)], [scale], first)
  // C has moved from the third place to the fourth and still keeps its state, so rows are not
  // matched by their place.
  expect([rows[0], rows[3]]).toEqual([first[0], first[2]])
  // B now ends on page 7 instead of 6: the device chosen by hand and the record stay, but it is
  // ticked again to be stored anew.
  expect(rows[1]).toMatchObject({ equipId: 'x', how: 'chọn tay', recorded: { id: 'r' }, chosen: true })
  expect(isReady(rows[1]!)).toBe(true) // its record lacks a page
  expect(rows[2]).toMatchObject({ cert: { certNo: 'N' }, equipId: 's', chosen: true })
})

test('days that were misread can be corrected, and then the certificate is applied', () => {
  const [row, good] = rowsOf([cert('A', 1, { calibratedAt: '2062-03-01' }), cert('B', 2)], [scale])
  // The year 2062 keeps A from being ready and opens its day; the good row stays closed.
  expect([isReady(row!), isOpen(row!, 'calibratedAt'), isOpen(good!, 'calibratedAt')]).toEqual([false, true, false])
  row!.cert.calibratedAt = '2026-03-01'
  expect([isReady(row!), isOpen(row!, 'calibratedAt')]).toEqual([true, true])
})

test('no certificate is stored twice', () => {
  const rows = rowsOf([cert('A', 1), cert('DLMD 26101', 2), cert('A', 9), cert('', 10)], [scale])
  expect(rows.map(isReady)).toEqual([true, true, false, false]) // scanned once more; without a number
  // Two records share the number; the one with the same day and device as the row is taken, though
  // it comes second.
  const known = new Map([
    [
      codeForm('ĐLMĐ-26101'),
      [
        { id: 'other', ngay: '2020-01-01', equipId: 'x' },
        { id: 'own', ngay: '2026-03-01', equipId: 's' },
      ],
    ],
  ])
  const mark = () => markRecorded(rows, known, [scale, { ...scale, id: 't' }])
  // The second call finds nothing new, so marking may be repeated.
  expect([mark(), mark()]).toEqual([1, 0])
  expect(rows[1]).toMatchObject({ chosen: false, recorded: { id: 'own' } })
  // The paper names CB-01, but somebody has put it into the dossier of another device since.
  known.set(codeForm('A'), [{ id: 'moved', ngay: '2026-03-01', equipId: 't' }])
  mark()
  expect(rows[0]).toMatchObject({ chosen: false, equipId: 't' })
})

test('a record has what the certificate says; over an older one goes nothing that it does not say', () => {
  const [row] = rowsOf(
    [cert('A', 1, { uncertainty: '0,3 mg (k = 2)', unit: 'g', calibResult: 'khongketluan' })],
    [scale],
  )
  // The decimal comma is read, the unit comes from the device, and a verdict without a conclusion
  // is stored as empty.
  expect(certificateRecord(row!, scale)).toMatchObject({
    loai: 'hieuchuan',
    hanKeTiep: '2027-03-01',
    uValue: 0.3,
    unit: 'mg',
    ketQua: '',
  })
  const [bare] = rowsOf([cert('A', 1, { unit: 'g', calibDueAt: '2027-02-28' })], [scale])
  const recorded = { id: 'r', ngay: '', equipId: 's' }
  // `toEqual` fails on further keys that have a value, so a unit or verdict that crept in would
  // show.
  expect(certificateRecord({ ...bare!, recorded }, scale)).toEqual({
    equipId: 's',
    ngay: '2026-03-01',
    soGiay: 'A',
    hanKeTiep: '2027-02-28',
  })
})

test('the plan that people are told is the one that comes', () => {
  const old = cert('O', 3, { calibratedAt: '2021-03-01', calibDueAt: '2022-03-01' })
  const rows = rowsOf([cert('A', 1), cert('B', 2, { calibDueAt: '2026-09-01' }), old], [scale])
  // The old certificate is due first, in 2022, yet does not count; B sets the due day.
  expect(planAfter(rows, scale)).toEqual({ from: '2026-03-01', due: '2026-09-01' })
  // A start in the register later than those of the certificates stays, along with its due day.
  const plan = { hieuchuan: { chuKy: 12, moc: '2026-05-01' } }
  expect(planAfter(rows, { ...scale, plan, nextCalibDate: '2027-05-01' })).toEqual({
    from: '2026-05-01',
    due: '2027-05-01',
  })
})
