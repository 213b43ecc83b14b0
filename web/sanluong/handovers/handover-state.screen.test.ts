/*
 * Loads days of hand-overs from a test backend and looks at what `loadDay` leaves in the shared
 * `handoverTab` and what `shownRows` makes of it. It covers failing reads, a correction that only
 * the weighings reveal, and a truck accepted on the following day. Person, rights and tab state
 * are shared by all tests here and put back at the end.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { addHook } from '#utils/db'
import { modules, publish } from '#utils/modules'
import { Permissions } from '#utils/account/permissions'
import { loadDay, shownRows, handoverTab } from './handover-state'

const { currentUser, CAN_EDIT } = modules
// Without `CAN_EDIT` the person sees team J alone, which is why hand-over 'b' of team K is missing
// from the rows below.
beforeAll(() =>
  publish({ currentUser: { id: 'x', appRolesCache: { sanluong: { scopes: { teams: ['J'] } } } }, CAN_EDIT: false }),
)
afterAll(() => {
  publish({ currentUser, CAN_EDIT })
  Object.assign(handoverTab, { day: '', rows: undefined, problem: '' })
})

test('answers that cannot be read leave the rows; hand-overs that cannot be read are no empty day', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const ngay = '2026-10-01'
  const one = { ngay, idbophan: 'P', vehicleNo: '9A', nuoc: 5 }
  await withBackend({
    'cansanluong_deliveries/a': { ...one, idphongban: 'J' },
    'cansanluong_deliveries/b': { ...one, idphongban: 'K', idbophan: 'Q' },
    'cansanluong_kynhan/a': { ngay, kyLuc: ngay, ketQua: 'nhan' },
  })
  Permissions.take([])
  // The hook reads this variable at each call, so a new value moves the failure to another
  // collection.
  let broken = 'cansanluong_kynhan'
  const undo = addHook({
    around: (call, next) =>
      JSON.stringify((call.target as unknown as { _query?: unknown })?._query ?? '').includes(broken)
        ? Promise.reject(new Error('mất mạng'))
        : next(),
  })
  await loadDay(ngay)
  // A failed read of answers only sets `unanswered`; the rows stay and no problem is reported.
  expect([shownRows().map(({ id }) => id), handoverTab.unanswered, handoverTab.problem]).toEqual([['a'], true, ''])
  broken = 'cansanluong_deliveries'
  // Without an argument the same day is read again, and its rows outlast the failure. For another
  // day the rows become undefined, so that neither old rows nor an empty day are shown.
  await loadDay()
  expect([shownRows().length, handoverTab.problem]).toEqual([1, 'Không tải được phiếu giao xe: mất mạng'])
  await loadDay('2026-10-02')
  expect([handoverTab.rows, handoverTab.problem]).toEqual([undefined, 'Không tải được phiếu giao xe: mất mạng'])
  // Once the hook is gone, a good read clears both marks and brings the answer.
  undo()
  await loadDay(ngay)
  expect([handoverTab.unanswered, handoverTab.problem, !!handoverTab.rows![0]!.answer]).toEqual([false, '', true])
})

test('a hand-over that was corrected in its truck and its kilograms stands once', async () => {
  const ngay = '2026-10-03'
  const one = { ngay, idphongban: 'J', idbophan: 'P', vehicleNo: '9A', nuoc: 100, version: 1 }
  // Neither key can link these two: the plates differ, and one kind gives no load key. The point
  // weighed 150 but gave 100 + 150 = 250; without the older one it is 150, within the 3 %
  // tolerated, so that one is dropped.
  await withBackend({
    'cansanluong_deliveries/left': one,
    'cansanluong_deliveries/corrected': { ...one, vehicleNo: '8A', nuoc: 150, version: 2 },
    'cansanluong_weighings/w': { ngay, idphongban: 'J', idbophan: 'P', nuoc: 150 },
  })
  Permissions.take([])
  await loadDay(ngay)
  expect(shownRows().map(({ id }) => id)).toEqual(['corrected'])
})

test('a truck that the factory accepted after midnight has arrived', async () => {
  vi.setSystemTime('2026-12-12T02:00:00Z')
  const [day, next] = ['2026-12-10', '2026-12-11']
  const one = { ngay: day, idphongban: 'J', idbophan: 'P', vehicleNo: '9A', nuoc: 100 }
  // The harvest record is dated one day after the hand-over, and its '1-9A' has to match plate 9A.
  // No record names 8A, so 'lost' stays unmatched.
  await withBackend({
    'cansanluong_deliveries/night': one,
    'cansanluong_deliveries/lost': { ...one, vehicleNo: '8A' },
    'harvestData/night': { importDate: next, source: 'WEX', soCt: '261211001', soXe: '1-9A', muNuoc: 100 },
  })
  Permissions.take([])
  await loadDay(day)
  expect(shownRows().map(({ id, matched }) => [id, matched])).toEqual([
    ['lost', false],
    ['night', true],
  ])
})
