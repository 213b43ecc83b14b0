/*
 * Tries the services behind the map's layers on a small sample company: routes of vehicles, the
 * daily satellite job and the drawn tiles. The first test fills the backend, asks for routes, runs
 * the job on the same records and then starts an empty backend as an ordinary user to see the
 * refusals. The second needs no records, because tiles are drawn from the address alone.
 */
import { expect, test } from 'vitest'
import { gardenRecords, smallCompany } from '#backend/sanluong/seed/garden'
import { sample } from '#backend/sanluong/seed/places'
import { withBackend } from '#backend/testing'
import type { LotCanopy } from '#records/satellite'
import type { VehicleRoute } from '#records/vehicle-routes'
import { addDays, today } from '#utils/dates'
import { db, doc, setDoc } from '#utils/db'
import { callFunction, fetchFunction } from '#utils/server/functions'

test('routes of a day, for those who may see them', async () => {
  const garden = gardenRecords({ ...smallCompany, days: 1 })
  const routes = (ngay: unknown) => callFunction<{ taixe: VehicleRoute[] }>('dieuXeLoTrinh', { ngay })
  const backend = await withBackend(garden)
  // The sample is made from the running backend, so it can be committed only after the garden is
  // in place.
  backend.documents.commit(Object.entries(await sample(backend)).map(([set, data]) => ({ set, data })))
  const { taixe } = await routes(addDays(today(), -1))
  expect(taixe.length).toBeGreaterThan(1)
  for (const { diem, soDiem, dau, cuoi } of taixe) {
    const times = diem.map(({ t }) => t!)
    // The summary of a route has to agree with its points: their number, the earliest time and the
    // latest.
    expect([soDiem, dau, cuoi]).toEqual([diem.length, Math.min(...times), Math.max(...times)])
  }
  // A valid day without routes is an empty list, while a text that is no day is an error.
  expect((await routes(addDays(today(), 2))).taixe).toEqual([])
  await expect(routes('hôm qua')).rejects.toThrow('Ngày không hợp lệ')

  // The satellite's daily job: one record for each lot, and what somebody found there stays.
  const lots = backend.documents.list<LotCanopy>('vetinh_lo')
  expect(lots).toHaveLength(24)
  const { id } = lots[0]!
  // Merged, so that the lot keeps its other fields; the job below must in turn leave this finding
  // alone.
  backend.documents.set(`vetinh_lo/${id}`, { xacMinh: { ketQua: 'còn cây' } }, { merge: true })
  // Sets the stored day thirty days back before the job runs.
  backend.documents.set('vetinh_meta/trangthai', { denNgay: addDays(today(), -30) })
  await backend.runJob('veTinhHangNgay')
  const after = backend.documents.get<LotCanopy>(`vetinh_lo/${id}`)!
  expect(after.xacMinh).toEqual({ ketQua: 'còn cây' })
  const days = after.obs!.map(({ d }) => d)
  // The set drops repeated days and the sort orders them, so the comparison fails if the job notes
  // a day twice or out of order.
  expect(days).toEqual([...new Set(days)].sort())

  // From here on the calls are made by somebody without rights to routes, cameras or receiving
  // points.
  await withBackend({}, { as: { uid: 'lan', role: 'user' } })
  await expect(routes(today())).rejects.toThrow('Bạn chưa được cấp quyền xem lộ trình xe.')
  await expect(setDoc(doc(db, 'sanluong_cameras', 'x'), { ten: 'x' })).rejects.toThrow()
  await expect(setDoc(doc(db, 'sanluong_diemtiepnhan', 'x'), { ten: 'x' })).rejects.toThrow()
})

test('a picture of the land is drawn for a real day only', async () => {
  await withBackend()
  const tile = (item: string, z = '13') => fetchFunction(`veTinhManh?item=${item}&z=${z}&x=6525&y=3838`)
  const drawn = await tile('MAU_2026-03-01')
  expect(drawn.headers.get('content-type')).toContain('svg')
  expect(await drawn.text()).toContain('ẢNH MẪU 01/03/2026')
  expect((await tile('MAU_<script>')).status).toBe(404)
  // Number would read 1e3 as 1000, but the tile takes digits only.
  expect((await tile('MAU_2026-03-01', '1e3')).status).toBe(400)
})
