/*
 * Calls the assistant's exports through the server function against a small made-up garden, then
 * reads back the workbook or page that comes out. `withBackend` has to run before the first call
 * of a test, since `hoi` is handed no backend of its own. Totals, file names and warnings are
 * checked first; further tests cover lots of a past year, the escaping of the printed page, and
 * what a leader of one team is refused. The sources hold different weights for the same team, so a
 * report that read the wrong one would show another total.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { WEIGHINGS } from '#records/weighings'
import type { FileResult, PrintResult } from '#utils/assistant/protocol'
import { readSheets } from '#utils/papers/excel'
import { callFunction } from '#utils/server/functions'

const hoi = <Reply>(data: object) => callFunction<Reply>('hoiAI', data)
/**
 * Three rows stand above the column heads and are cut off, so the first row left is the heads: the
 * lists of names below therefore begin with 'Đội'.
 */
const rowsOf = async ({ base64 }: FileResult) => (await readSheets(Buffer.from(base64, 'base64')))[0]!.rows.slice(3)
/**
 * Gives the part of the error code after the slash. A call that goes through gives 'done', so a
 * refusal that fails to come shows up as a plain wrong word.
 */
const refusal = (call: Promise<unknown>) =>
  call.then(
    () => 'done',
    ({ code }: { code: string }) => code.split('/')[1],
  )

const load = { ngay: '2026-11-03', idphongban: 'V', idbophan: 'V1', vehicleNo: '61C-1', nuoc: 900, nuoc_tsc: 30 }
const worker = { ngay: '2026-11-03', doiId: 'V', toId: 'V1', idnhanvien: 'CN1', qkNuoc: 7, qkChen: 3, qk: 10 }
/**
 * Harvest records 3 and 4 both count for Veloa, though one calls it 'NT Veloa'. The department
 * doi-v bears the same name as team V, which ties the leader below to it. The worker's name is
 * markup on purpose, for the test of the printed page.
 */
const company = {
  'categoryPositions/dt': { name: 'Đội trưởng', level: 3 },
  'cansanluong_doi/V': { idphongban: 'V', ten_doi: 'Đội sản xuất Veloa' },
  'cansanluong_doi/Q': { idphongban: 'Q', ten_doi: 'Đội sản xuất Quenby' },
  'cansanluong_to/V1': { idbophan: 'V1', idphongban: 'V', ten_to: 'Tổ 1' },
  'categoryDepartments/doi-v': { name: 'Đội sản xuất Veloa' },
  'cansanluong_workers/CN1': { idnhanvien: 'CN1', ten_nhanvien: '<img src=x onerror=alert(1)>' },
  'sanluong_lo_yield_meta/current': { asOf: '2026-11-03', wpAsOf: '2026-11-03', computedAt: new Date('2026-11-04') },
  'sanluong_to_daily/1': { ngay: '2026-11-03', doiId: 'V', toId: 'V1', qt_qk: 1100, qt_nuoc: 900, qt_chen: 200 },
  'sanluong_to_daily/2': { ngay: '2026-11-03', doiId: 'V', toId: 'V2', qt_qk: 50, qt_nuoc: 50 },
  'sanluong_wp_daily/1': worker,
  'sanluong_wp_daily/2': { ...worker, ngay: '2026-11-02', phanCaoId: 'b' },
  'sanluong_lo_yield/1': {
    ten_lo: '12',
    idphongban: 'V',
    year: 2026,
    dienTich: 2,
    qk: 50,
    byLoai: { nuoc: 50 },
    nangsuat: 25,
  },
  'cansanluong_deliveries/1': load,
  'cansanluong_deliveries/2': { ...load, version: 2, nuoc: 950 },
  'harvestData/1': { importDate: '2026-11-03', source: 'WEX_PURCHASE', donVi: 'Vườn An', tongQKho: 80 },
  'harvestData/2': { importDate: '2026-11-03', source: 'WEX', donVi: 'Đội', tongQKho: 99 },
  'harvestData/3': { importDate: '2026-11-03', donVi: 'NT Veloa', qkMuNuoc: 1000, qkMuChen: 200, tongQKho: 1200 },
  'harvestData/4': { importDate: '2026-11-02', donVi: 'Đội sản xuất Veloa', qkMuNuoc: 300, tongQKho: 300 },
  'harvestData/5': { importDate: '2026-11-03', donVi: 'Đội sản xuất Quenby', qkMuNuoc: 3400, tongQKho: 3400 },
}
const days = { tu: '2026-11-02', den: '2026-11-03' }
const leader = { uid: 'leader', role: 'user' as const, hoTen: 'Đội trưởng', position: 'dt', department: 'doi-v' }

test('each report counts what it names', async () => {
  await withBackend(company)
  // The last row is the total. Its blank cells, such as those of columns that are not added up,
  // are dropped, so the sums follow 'Cộng' directly.
  const lastRow = async (mau: string, more = {}) =>
    (await rowsOf(await hoi<FileResult>({ xuatBaoCao: { mau, ...days, ...more } })))
      .at(-1)!
      .filter((cell) => cell !== '')
  const team = { doi: 'Veloa' }
  // 1000 + 300 of Veloa and 3400 of Quenby make 4700; with the 200 of the second kind the total is
  // 4900. The 80 that were bought and the 99 of source 'WEX' are in neither.
  expect(await lastRow('sl_doi')).toEqual(['Cộng', 4700, 200, 0, 0, 4900])
  expect(await lastRow('slcn_ngay', team)).toEqual(['Cộng', 1300, 200, 0, 0, 1500])
  // Naming a point changes the source to the daily figures by point: 900 and 200 of V1, without
  // the 50 of V2. The point is asked for by its shown label, not by the stored 'Tổ 1'.
  expect(await lastRow('slcn_ngay', { ...team, to: 'Điểm tiếp nhận 1' })).toEqual(['Cộng', 900, 200, 0, 0, 1100])
  // The worker has two days of 7 and 3, which add up to 14, 6 and 20.
  expect(await lastRow('pl3_doi', team)).toEqual(['Cộng', 14, 6, 0, 0, 20])
  expect((await lastRow('sl_lo', team)).slice(0, 3)).toEqual(['Cộng', 2, 50])
  expect((await lastRow('pl2_giaonop', team)).slice(0, 2)).toEqual(['Cộng', 950]) // the correction, once
  expect(await lastRow('thu_mua')).toEqual(['Cộng', 0, 0, 0, 0, 80])
  // The figures are closed up to 3 November and the period runs to the 9th, so the file comes with
  // a warning.
  const { tenTep, canhBao } = await hoi<FileResult>({
    xuatBaoCao: { mau: 'sl_doi', tu: '2026-11-03', den: '2026-11-09' },
  })
  expect([tenTep, canhBao]).toEqual(['San-luong-cac-doi-03-11-2026-09-11-2026.xlsx', 'Số liệu mới chốt đến 03/11/2026'])
  // A list taken over from an answer ends with its last team; no total row is added.
  const list = await hoi<FileResult>({
    xuatDanhSach: { ten: 'Đội', congCu: 'san_luong', thamSo: { tu: '2026-11-03' }, bang: '' },
  })
  expect((await rowsOf(list)).map(([first]) => first)).toEqual(['Đội', 'Quenby', 'Veloa'])
})

test('lots of December, and over New Year, are asked for in January: their table holds one year', async () => {
  const lot = { idvc_danhmuc_lo: 'VA1.12012', ten_lo: '1.1', idphongban: 'V', dienTich: 2 }
  const place = { idphongban: 'V', idbophan: 'V1', idnhanvien: 'CN1' }
  // The stored yield record now belongs to 2027, so November's lots can't come from it. They have
  // to be reckoned from the panel, the lot and the weighing.
  await withBackend({
    ...company,
    'sanluong_lo_yield_meta/current': { asOf: '2027-01-04', computedAt: new Date('2027-01-05') },
    'sanluong_lo_yield/1': { ...company['sanluong_lo_yield/1'], year: 2027 },
    'cansanluong_lo/1': lot,
    'cansanluong_phancao/a': { ...place, idvc_phancao: 'VA1.12012_A1', idvc_danhmuc_lo: lot.idvc_danhmuc_lo },
    [`${WEIGHINGS}/1`]: { ...place, ngay: '2026-11-03', idvc_phancao: 'VA1.12012_A1', nuoc: 900, nuoc_tsc: 30 },
  })
  const lots = async (period: object) =>
    (await rowsOf(await hoi<FileResult>({ xuatBaoCao: { mau: 'sl_lo', ...period, doi: 'Veloa' } }))).map(
      ([name, , area]) => [name, area],
    )
  expect(await lots(days)).toContainEqual(['1.1', 2])
  // This period touches two years and is reckoned over its own days.
  expect(await lots({ tu: '2026-11-01', den: '2027-01-02' })).toContainEqual(['1.1', 2])
  const { tenTep } = await hoi<FileResult>({ xuatBaoCao: { mau: 'sl_lo', ...days } })
  expect(tenTep).toBe('San-luong-luy-ke-theo-lo-01-01-2026-31-12-2026.xlsx') // all that it adds up
})

test('while the days of a team’s workers get their index, others go on with their work', async () => {
  const { documents } = await withBackend(company)
  // The spy only watches: the real `ready` still runs, so the report is made as usual.
  const inSteps = vi.spyOn(documents, 'ready')
  await hoi<FileResult>({ xuatBaoCao: { mau: 'pl3_doi', ...days, doi: 'Veloa' } })
  expect(inSteps.mock.calls.map(([collection]) => collection)).toContain('sanluong_wp_daily')
  inSteps.mockRestore()
})

test('the printed page holds texts, never markup of theirs', async () => {
  await withBackend(company)
  const { html } = await hoi<PrintResult>({ xuatBaoCao: { mau: 'pl3_doi', ...days, doi: 'Veloa', dang: 'html' } })
  expect(html).toContain('&lt;img src=x onerror=alert(1)&gt;')
  // The escaped name still contains the words 'img' and 'onerror', so the check looks for an
  // opening tag, not for the words.
  expect(html).not.toMatch(/<img|<script/)
  expect(html).toContain("default-src 'none'")
})

test('a report shows the teams of whoever asks', async () => {
  await withBackend(company, { as: leader })
  const file = await hoi<FileResult>({ xuatBaoCao: { mau: 'sl_doi', ...days } })
  expect((await rowsOf(file)).map(([first]) => first)).toEqual(['Đội', 'Veloa', 'Cộng'])
  const ask = (report: object) => refusal(hoi({ xuatBaoCao: { ...days, ...report } }))
  expect(await ask({ mau: 'pl3_doi', doi: 'Quenby' })).toBe('permission-denied')
  expect(await ask({ mau: 'thu_mua' })).toBe('permission-denied')
  // 1 January to 3 November is far beyond the 31 days that a report by worker may span.
  expect(await ask({ mau: 'pl3_doi', tu: '2026-01-01' })).toBe('invalid-argument')
  // 'constructor' is inherited by every plain object, so this passes only while report names are
  // looked up among own keys.
  expect(await ask({ mau: 'constructor' })).toBe('not-found')

  const renamed = {
    'categoryDepartments/doi-v': { name: 'Đội Một' },
    'cansanluong_doi/V': { ...company['cansanluong_doi/V'], tenPhong: ['Đội Một'] },
  }
  // `ask` now reaches this second backend, where the leader's department no longer matches the
  // team's own name but is listed in its `tenPhong`.
  const { documents } = await withBackend({ ...company, ...renamed }, { as: leader })
  expect(await ask({ mau: 'pl3_doi', doi: 'Quenby' }), 'the department has a new name').toBe('permission-denied')
  // With the team's record gone, its name is left only in the map of deleted teams. The leader
  // must not gain sight of Quenby by that.
  documents.delete('cansanluong_doi/V')
  documents.set('cansanluong_config/doi_da_xoa', { map: { V: { ten_doi: 'Đội Một' } } })
  expect(await ask({ mau: 'pl3_doi', doi: 'Quenby' }), 'the team was closed').toBe('permission-denied')
})
