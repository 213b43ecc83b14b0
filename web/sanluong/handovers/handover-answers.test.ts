/*
 * Runs the code, the rows and the answers of hand-overs on plain objects, without a backend.
 * Hand-overs, harvest and confirmations go through `handoverRows`, which drops replaced documents
 * and joins the rest with the factory and the driver. The wording is tested apart, on rows that
 * hold nothing but an answer, since the functions for it read nothing else.
 */
import { expect, test } from 'vitest'
import type { DriverConfirmation, Handover } from '#records/handovers'
import { answerCells, answerCounts, shownAnswer } from './handover-answers'
import { handoverCode } from '#sanluong/handovers/core/handover-code'
import { handoverRows, type HandoverRow } from '#sanluong/handovers/core/handover-day'

const ngay = '2026-11-23'

// A `deliveryCode` wins over all other fields. A team's own vehicle takes the capitals of the team
// and the trip; '12' has no capitals and stays whole, so trip 1 gives '121'. Trucks name the trip
// from 2 on, and the grade is 1 when missing.
test.each<[string, Partial<Handover>]>([
  ['GX-7', { deliveryCode: 'GX-7', vehicleCategory: 'self', idphongban: 'VA' }],
  ['VA2-261123', { vehicleCategory: 'self', idphongban: 'VA', tripNo: '2' }],
  ['121-261123', { vehicleCategory: 'self', idphongban: '12' }],
  ['1-61C-123.45-2-100P-261123', { vehicleNo: '61C-123.45', tripNo: 2, certified: true }],
  ['3-25A-261123', { vehicleNo: '25A', rubberGrade: 3, tripNo: 1 }],
])('the code %s', (code, handover) => expect(handoverCode({ ngay, ...handover })).toBe(code))

test('corrections count once, latex of an outside garden apart; the factory’s trucks and the drivers’ answers are found', () => {
  const one = (id: string, more: Partial<Handover>) => ({ id, ngay, vehicleNo: '25A', idbophan: 'P1', ...more })
  // 'a' and 'a2' share a key although the plate is written differently, so version 2 stands.
  // 'garden' has the same plate and point but another `ma_vuon`, hence a key of its own. 'gone2'
  // is the newest of P2 and deleted, which removes 'gone' as well.
  const rows = handoverRows({
    handovers: [
      one('a', { nuoc: 100, version: 1 }),
      one('a2', { nuoc: '120,5', vehicleNo: '25 a', version: 2, pefc: { nuoc: 100 }, cs: { nuoc: 20.5 } }),
      one('garden', { nuoc: 7, ma_vuon: 'TLL', version: 1, certified: true }),
      one('trip', { tripNo: 2, vehicleNo: 'N0012' }),
      one('gone', { idbophan: 'P2', version: 1 }),
      one('gone2', { idbophan: 'P2', version: 2, deleted: true }),
    ],
    harvest: [
      { importDate: ngay, month: '2026-11', source: 'WEX', soXe: '1-25A-100P' },
      { importDate: ngay, month: '2026-11', source: 'WEX_PURCHASE', soXe: 'N0012' },
    ],
    confirmations: [{ id: 'a2', ngay, kyLuc: '', ketQua: 'nhan' }],
  })
  // 'trip' stays unmatched because its plate occurs only in a WEX_PURCHASE record, which does not
  // count as accepted. 'garden' has no PEFC kilograms and gets its mix from `certified`.
  expect(rows.map(({ id, kg, matched, mix, older, answer }) => [id, kg.nuoc, matched, mix, older, !!answer])).toEqual([
    ['a2', 120.5, true, 'PEFC+CS', 1, true],
    ['garden', 7, true, 'PEFC', 0, false],
    ['trip', 0, false, 'CS', 0, false],
  ])
})

test('latex whose truck was corrected at the station is on the right one only', () => {
  const one = (id: string, more: Partial<Handover>) =>
    ({ id, ngay, idphongban: 'VA', idbophan: 'P1', nuoc: 2520.3, chen: 258.5, version: 1, ...more }) as const
  // 'wrong' and 'right' hand over 2520.3 and 258.5 from P1, so the higher version wins across the
  // two plates. 'point' differs in `idbophan`. The scrap pair has a single kind above zero, which
  // gives no load key, and both stay.
  const handovers = [
    one('wrong', { vehicleNo: '10A' }),
    one('right', { vehicleNo: '11A', version: 2 }),
    one('point', { vehicleNo: '10A', idbophan: 'P2' }),
    one('scrap', { vehicleNo: '10A', tripNo: 2, nuoc: 0, chen: 20 }),
    one('scrap2', { vehicleNo: '11A', tripNo: 2, nuoc: 0, chen: 20, version: 2 }),
  ]
  const rows = handoverRows({ handovers, harvest: [], confirmations: [] })
  expect(rows.map(({ id, older }) => [id, older])).toEqual([
    ['right', 1],
    ['point', 0],
    ['scrap', 0],
    ['scrap2', 0],
  ])
})

test('what the driver answered, on the screen and in the file', () => {
  // The signature at 05:07 UTC is expected as 12:07, seven hours ahead.
  const row = (answer?: Partial<DriverConfirmation>) =>
    ({
      answer: answer && { ngay, kyLuc: '2026-11-23T05:07:00Z', ketQua: 'nhan', driverEmail: 'x@y', ...answer },
    }) as HandoverRow
  const rows = [
    row(),
    row({ hieuLuc: false, kyMuon: true }),
    row({ ketQua: 'lech', thucNhan: { nuoc: 812.5, day: 0 }, lyDo: 'Mủ trào', kySo: { url: '/a.pdf', maPhieu: 'P9' } }),
    row({ kyMuon: true, driverName: 'Vũ Văn Lái' }),
  ]
  expect(rows.map((one) => shownAnswer(one, false).text)).toEqual(['chờ', '✎ ký lại', '⚠ lệch', '✓ 12:07'])
  // An answer that must be given again counts in neither number, just like a missing one.
  expect(answerCounts(rows)).toEqual({ received: 1, different: 1 })
  // `day: 0` is a stated amount and is written out; kinds the driver left unnamed are skipped. The
  // late note is dropped while a new signature is awaited, though `kyMuon` is set there too.
  expect(rows.map((one) => answerCells(one, false))).toEqual([
    ['Chờ', '', '', ''],
    ['Điểm tiếp nhận sửa sau khi ký — chờ ký lại · ký PIN', 'x@y', '23/11/2026 12:07', ''],
    ['Báo lệch · ký số DORVAN P9', 'x@y', '23/11/2026 12:07', 'nước 812,5, dây 0 — Mủ trào'],
    ['Đã nhận (ký muộn — sau khi nhà máy cân) · ký PIN', 'Vũ Văn Lái', '23/11/2026 12:07', ''],
  ])
  // Unread answers come first, even over an answer that the row holds.
  expect(answerCells(rows[3]!, true)).toEqual(['Chưa tra được', '', '', ''])
})
