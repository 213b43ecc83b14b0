/*
 * Runs the carbon API against a test backend and checks both what a call returns and what it
 * leaves in documents and files. Each test calls `start` with a role and its documents; that opens
 * a store, and later calls go through the shared `carbonApi`. Since that object is shared, the
 * store is remembered in `opened` and closed before the next start and after the test. Changes by
 * other people are played by writing to the documents directly, past the API. The steps in a test
 * build on one another, so their order matters.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import type { CarbonLogEntry, InventoryLine } from '#records/carbon'
import { companyDocuments } from '#nortanegreen/company-data'
import { tuyChonEngine } from '#nortanegreen/engine-input'
import type { CarbonRole } from '#nortanegreen/rights'
import { db } from '#utils/db'
import { publish } from '#utils/modules'
import { carbonApi, khoiTaoApiNortaneGreen } from './api'
import { analyse } from './import'

const PERIOD = 'cfpDuAn/2025'
/**
 * Gives an object with the document's path as its key, ready to be spread into a set of documents.
 * The given fields come last and may replace the defaults.
 */
const bieuMau = (id: number, fields: object) => ({
  [`${PERIOD}/bieu_mau/${id}`]: { ma: `BM-${id}`, ten: '', ...fields },
})
/**
 * The first template keeps its classes as JSON text and the second as a list; both forms must be
 * understood. The second names a group that no line has, and its lower `thu_tu` puts it first in
 * the list.
 */
const templates = {
  ...bieuMau(1, { lop: '["NT_VAT_TU"]', nhom: ['Phân bón'], thu_tu: 2 }),
  ...bieuMau(2, { lop: ['NT_VAT_TU'], nhom: ['Không có'], thu_tu: 1 }),
}

/**
 * Starts a backend and a store for one person. 'suite' stands for an administrator of the whole
 * suite without a cached role for this app; any other role is an ordinary user who has it through
 * `appRolesCache`.
 */
async function start(role: CarbonRole | 'suite', documents: object = { ...companyDocuments(), ...templates }) {
  const grant = { roles: [role] }
  const person =
    role === 'suite'
      ? { uid: 'an', role: 'admin' as const }
      : { uid: 'an', role: 'user' as const, appRolesCache: { nortanegreen: grant } }
  const backend = await withBackend(documents as Record<string, object>, { as: person })
  // Some tests start twice, so the earlier store is closed before a new one takes its place.
  opened?.dongKy()
  const store = (opened = khoiTaoApiNortaneGreen({
    firestore: db,
    nguoi: 'an',
    vaiTro: person.role,
    capRieng: grant,
    uid: 'an',
  }))
  // Opens the period if the documents hold one. Calls that name no period, such as
  // `bieuMau.dong(1)`, rely on this; tests that begin without the company's data skip it.
  if (backend.documents.get(PERIOD)) await carbonApi.duAn.lay(2025)
  return { ...backend, documents: backend.documents, files: backend.files, store }
}

let opened: ReturnType<typeof khoiTaoApiNortaneGreen> | undefined
// Runs after a failed test as well, so no spy or open store reaches the next one.
afterEach(() => {
  vi.restoreAllMocks()
  opened?.dongKy()
})

test('who may only look computes and saves nothing; the open period is not opened again', async () => {
  const { store, documents } = await start('XEM')
  // The spy is set after `start` has opened the period, so it sees only what the second `lay`
  // does.
  const open = vi.spyOn(store, 'moKy')
  expect(await carbonApi.duAn.lay(2025)).toMatchObject({ id: 2025 })
  expect(open).not.toHaveBeenCalled()
  // Without the second argument the computation is not saved, which is why a viewer may run it.
  // The same call with `true` is among the refused writes below.
  expect((await carbonApi.tinh.chay(2025)).vet_kiem_toan).toHaveLength(1292)
  const refused = 'Tài khoản chỉ có quyền xem'
  // The writes are wrapped in functions so that each starts only when its turn comes, and its
  // rejection is awaited at once.
  for (const write of [
    () => carbonApi.tinh.chay(2025, true),
    () => carbonApi.ghi.them('dong_lci', {}, { du_an_id: 2025 }),
    () => carbonApi.bieuMau.ghi(1, []),
    () => carbonApi.duAn.nhanBan(2025, { ma: 'a', ten: 'b' }, { giu_so_luong: true }),
  ])
    await expect(write()).rejects.toThrow(refused)
  await expect(carbonApi.nguoiDung.danhSach()).rejects.toThrow('quản trị')
  // The refused writes and the unsaved computation have left no entry in the log.
  expect(documents.count(`${PERIOD}/nhat_ky`)).toBe(0)
  // A threshold of 0 is a value and must stay 0, while the missing uncertainty gets its default of
  // 20. A default that replaced anything falsy would fail here.
  expect(tuyChonEngine({ id: 1, ma: '', ten: '', nguong_bat_dinh: 0 }).bat_dinh).toMatchObject({
    nguong: 0,
    mac_dinh_pct: 20,
  })
})

test('a template is written whole or not at all, and only where a value is new', async () => {
  const { documents } = await start('NHAP_LIEU')
  const [empty, fertiliser] = await carbonApi.bieuMau.danhSach(2025)
  // A template without lines counts as complete, with a rate of 1, instead of dividing zero by
  // zero.
  expect([empty?.so_dong, empty?.ty_le_hoan_thanh, fertiliser?.so_dong]).toEqual([0, 1, 36])
  const lines = await carbonApi.bieuMau.dong(1)
  const [first, second] = lines as [(typeof lines)[0], (typeof lines)[0]]
  const count = () => documents.count(`${PERIOD}/nhat_ky`)
  // The first value is good and the second is not. The whole call must fail, and the empty log
  // further down shows that the good one was not written either.
  await expect(
    carbonApi.bieuMau.ghi(1, [
      { id: first.id, so_luong: 1 },
      { id: second.id, so_luong: 'ba' },
    ]),
  ).rejects.toThrow(`Giá trị không phải số ở dòng "${second.ten_vat_tu}"`)
  await expect(carbonApi.bieuMau.ghi(1, [{ id: 371, so_luong: 1 }])).rejects.toThrow(
    'Dòng 371 không thuộc phạm vi biểu mẫu BM-1',
  )
  // The same amount sent as text is no change: it is counted as passed over and not logged.
  expect(await carbonApi.bieuMau.ghi(1, [{ id: first.id, so_luong: String(first.so_luong) }])).toMatchObject({
    da_ghi: 0,
    bo_qua: 1,
  })
  expect(count()).toBe(0)
  // An empty text clears the amount to null, while 7 is stored as a number. Both lines get their
  // own log entry, whose note joins the template's code and the given remark.
  expect(
    await carbonApi.bieuMau.ghi(
      1,
      [
        { id: first.id, so_luong: '' },
        { id: second.id, so_luong: 7 },
      ],
      'quý 1',
    ),
  ).toMatchObject({
    da_ghi: 2,
    chi_tiet: [{ cu: first.so_luong, moi: null }, { moi: 7 }],
  })
  const notes = documents.list<CarbonLogEntry>(`${PERIOD}/nhat_ky`).map(({ data }) => data.ghi_chu)
  expect(notes).toEqual(['Nhập theo biểu mẫu BM-1 – quý 1', 'Nhập theo biểu mẫu BM-1 – quý 1'])
  // Somebody else wrote after this person had looked.
  documents.update(`${PERIOD}/dong_lci/${second.id}`, { so_luong: 8 })
  // `cu` is the amount that the person saw. Null still fits the first line, which is written; 7 no
  // longer fits the second, which now holds 8 and is reported as a conflict. Unlike a bad value, a
  // conflict does not stop the other lines.
  expect(
    await carbonApi.bieuMau.ghi(1, [
      { id: first.id, so_luong: 5, cu: null },
      { id: second.id, so_luong: 9, cu: 7 },
    ]),
  ).toMatchObject({ da_ghi: 1, xung_dot: [second.id] })
  expect((await carbonApi.bieuMau.dong(1)).find(({ id }) => id === first.id)).toMatchObject({ so_luong: 5 })
  expect(documents.get(`${PERIOD}/dong_lci/${second.id}`)).toMatchObject({ so_luong: 8 })
  documents.update(`${PERIOD}/dong_lci/${second.id}`, { don_vi: 'tấn' })
  // The old amount fits this time, but the unit does not: the person typed 9 as kilograms and the
  // line is now in tonnes. The amount must not be stored under the other unit.
  expect(await carbonApi.bieuMau.ghi(1, [{ id: second.id, so_luong: 9, cu: 8, don_vi: 'kg' }])).toMatchObject({
    da_ghi: 0,
  })
  // Loading the standard templates twice adds them once.
  expect(await carbonApi.bieuMau.napChuan(2025)).toEqual({ da_them: 10 })
  expect(await carbonApi.bieuMau.napChuan(2025)).toEqual({ da_them: 0 })
  const covered = (await carbonApi.bieuMau.danhSach(2025)).filter(({ ma }) => ma.startsWith('BM-CFP'))
  // Together the standard templates count 371 lines, as many as the period holds, so a class or
  // group left out would change the sum.
  expect(covered.reduce((sum, { so_dong }) => sum + so_dong, 0)).toBe(371)
})

test('a form that shows an old record overwrites nothing of others; one score for each data set', async () => {
  const { documents } = await start('NHAP_LIEU')
  // What the form showed when it was opened. The steps below keep sending it, although the stored
  // record has moved on.
  const goc = { ten: 'SVR 3L', san_luong: 3200, mo_ta: null }
  documents.update(`${PERIOD}/san_pham/1`, { san_luong: 9 })
  // Only the name differs from what the form showed, so only the name is written. The output of
  // 3200 is merely carried along and must not replace the 9 stored meanwhile.
  await carbonApi.ghi.sua('san_pham', 1, { ...goc, ten: 'Mới' }, { du_an_id: 2025, goc })
  expect(documents.get(`${PERIOD}/san_pham/1`)).toMatchObject({ ten: 'Mới', san_luong: 9 })
  const told = vi.fn()
  // Takes the place of the toast, so that the notice about a replaced value can be read.
  publish({ showToast: told }, 'instead')
  // Now the output itself was changed, from 3200 to 7, so it wins over the stored 9 and the person
  // is told what was replaced. The old name in the form is unchanged and does not undo the new
  // one.
  await carbonApi.ghi.sua('san_pham', 1, { ...goc, san_luong: 7 }, { du_an_id: 2025, goc })
  expect(documents.get(`${PERIOD}/san_pham/1`)).toMatchObject({ ten: 'Mới', san_luong: 7 })
  await vi.waitFor(() => expect(told.mock.lastCall?.[0]).toContain('9 (bạn nhập 7)'))
  // An amount stands with the unit in which it was typed.
  const inKilos = { ...goc, san_luong: 7, don_vi_san_luong: 'kg' }
  documents.update(`${PERIOD}/san_pham/1`, { don_vi_san_luong: 'tấn' })
  // The form changed only the amount, from 7 to 8, but the unit is written with it: 8 was typed as
  // kilograms and would mean something else under the tonnes stored meanwhile.
  await carbonApi.ghi.sua('san_pham', 1, { ...inKilos, san_luong: 8 }, { du_an_id: 2025, goc: inKilos })
  expect(documents.get(`${PERIOD}/san_pham/1`)).toMatchObject({ san_luong: 8, don_vi_san_luong: 'kg' })
  await vi.waitFor(() => expect(told.mock.lastCall?.[0]).toContain(': “tấn” (bạn nhập “kg”).'))
  await expect(carbonApi.ghi.sua('san_pham', 1, {}, { du_an_id: 2024 })).rejects.toThrow('không còn mở')
  // A list that the desktop edition stored as text is still the one that the form showed.
  const shown = (await carbonApi.bieuMau.danhSach(2025)).find(({ id }) => id === 1)!
  await carbonApi.bieuMau.sua(1, { lop: ['NM_NGUON'] }, { du_an_id: 2025, goc: shown })
  expect(documents.get(`${PERIOD}/bieu_mau/1`)).toMatchObject({ lop: ['NM_NGUON'] })
  await carbonApi.ghi.chamChatLuong(2025, { bo_du_lieu: 'Phân bón', tin_cay: 2 })
  // A second score for the same data set replaces the first instead of standing beside it.
  await carbonApi.ghi.chamChatLuong(2025, { bo_du_lieu: 'Phân bón', tin_cay: 4 })
  expect(await carbonApi.danhMuc.chamChatLuong(2025)).toMatchObject([{ bo_du_lieu: 'Phân bón', tin_cay: 4 }])
  const mine = { bo_du_lieu: 'Phân bón', tin_cay: 5 }
  // The form had shown 2 while 4 was stored. The person's own change to 5 still wins.
  await carbonApi.ghi.chamChatLuong(2025, mine, { ...mine, tin_cay: 2 })
  expect(await carbonApi.danhMuc.chamChatLuong(2025)).toMatchObject([{ tin_cay: 5 }])
})

test('an import replaces what the same source brought before; sites are made, unknown products named', async () => {
  // The sheet mixes good rows with an amount in words, a blank row, a total and a negative amount.
  // Of the six rows under the heading two are accepted and three are errors; one counts as
  // neither.
  const rows = [
    ['Bảng kê'],
    ['Vật tư', 'SL', 'Nơi', 'SP', 'Ngày'],
    ['Axit', '1.234,5', 'Nhà máy mới', 'svr-3l', '31/12/2025'],
    ['Muối', 'nhiều', '', ''],
    ['Vôi', 2, '', 'X9', 2025],
    ['', '', '', ''],
    ['Tổng cộng', 99, '', ''],
    ['Nước', -5, '', ''],
  ]
  // Columns count from 0, but the heading row counts from 1, as do the rows in the messages: the
  // bad amount in `rows[3]` is reported as row 4.
  const anh_xa = { ten_vat_tu: 0, so_luong: 1, dia_diem: 2, ma_san_pham: 3, ngay_cap_nhat: 4 }
  const request = { sheet: 'A', dong_tieu_de: 2, anh_xa, lop: 'NM_NGUON', quy_tac_phan_bo: 'TRUC_TIEP' }
  // Small differences in writing must not matter: the default site differs from the one in the
  // sheet by capitals and a trailing blank, and 'svr-3l' has to find the product SVR3L.
  const found = analyse(rows, { ...request, dia_diem_mac_dinh: 'nhà máy mới ', ma_san_pham: ['SVR3L'] })
  expect(found.tom_tat).toMatchObject({ so_dong_hop_le: 2, so_dong_loi: 3, thieu_ef: 2 })
  // '1.234,5' is read with a point for thousands and a decimal comma, which gives 1234.5.
  expect(found.dong[0]).toMatchObject({ so_luong: 1234.5, ma_san_pham: 'SVR3L' })
  // A full date is turned into year, month and day; a bare year stays a year and gets no invented
  // day.
  expect(found.dong.map(({ khac }) => khac?.ngay_cap_nhat)).toEqual(['2025-12-31', '2025'])
  expect(found.loi[0]).toMatchObject({ dong: 4, thong_bao: 'Số lượng "nhiều" không phải số' })
  const he_so = [{ id: 1, ma: 'EF-ENE', don_vi: 'kWh', gia_tri: 0.6 }]
  // Without a heading row the first row is data. The unit differs from the factor's, and the
  // site's name differs from a known one by two swapped letters. Neither is put right silently:
  // the line is accepted with warnings.
  const power = analyse([['Điện', 5, 'MWh', 'EF-ENE']], {
    ...request,
    dong_tieu_de: null,
    dia_diem_mac_dinh: 'Nhà máy Veola',
    dia_diem: ['Nhà máy Veloa'],
    ma_san_pham: [],
    he_so,
    anh_xa: { ten_vat_tu: 0, so_luong: 1, don_vi: 2, ef_code: 3 },
  })
  expect(power.dong[0]!.canh_bao).toEqual([
    expect.stringContaining('EF tính theo kWh'),
    'Địa điểm Nhà máy Veola chưa có, sẽ được tạo mới',
    'Chưa có mã sản phẩm',
  ])

  const { documents } = await start('NHAP_LIEU')
  const write = () => carbonApi.nhap.ghi(2025, found.dong, { nguon_import: 'a.xlsx', thay_the: true })
  // The unknown site is created, but the unknown product is only named and its line stored without
  // one. The second run finds the site there already.
  expect(await write()).toMatchObject({ da_them: 2, dia_diem_moi: ['Nhà máy mới'], san_pham_thieu: ['X9'] })
  expect(await write()).toMatchObject({ da_them: 2, dia_diem_moi: [] })
  const where: [string, '==', string][] = [['nguon_import', '==', 'a.xlsx']]
  const stored = documents.list<InventoryLine>(`${PERIOD}/dong_lci`, { where }).map(({ data }) => data)
  expect(stored).toMatchObject([{ san_pham_id: 1, so_luong: 1234.5 }, { san_pham_id: null }])
  // The period's 371 lines and the two imported ones make 373. If the second run had added instead
  // of replaced, there would be 375.
  expect(documents.count(`${PERIOD}/dong_lci`)).toBe(373)
})

test('a corrected workbook brings the amounts that it corrects; what people changed of its lines stays, however often it comes', async () => {
  const { documents } = await start('NHAP_LIEU')
  // `write` and `stored` read both variables when they are called, so a new value here steers the
  // later imports to another period or product code.
  let period = 2025
  let ma_san_pham = 'SVR3L'
  // Imports the rows as one workbook that replaces its earlier lines, and returns `giu_sua_tay`,
  // the number of lines on which changes made by people were kept. Row numbers start at 2, as
  // under a heading.
  const write = async (...rows: [name: string, so_luong: number, ef_code?: string][]) => {
    const shared = { lop: 'NM_NGUON', quy_tac_phan_bo: 'TRUC_TIEP', dia_diem: null, nhom: null, ma_san_pham }
    const lines = rows.map(([ten_vat_tu, so_luong, ef_code = null], at) => {
      return { ...shared, dong_nguon: at + 2, ten_vat_tu, so_luong, don_vi: 'kg', ef_code, canh_bao: [], khac: {} }
    })
    return (await carbonApi.nhap.ghi(period, lines, { nguon_import: 'b.xlsx', thay_the: true })).giu_sua_tay
  }
  const stored = () =>
    documents
      .list<InventoryLine>(`cfpDuAn/${period}/dong_lci`, { where: [['nguon_import', '==', 'b.xlsx']] })
      .map(({ id, data }) => ({ ...data, id: Number(id) }))
  // Two lines share a name on purpose, so the name alone cannot tell which of them a later change
  // belongs to.
  await write(['Màng PE', 10], ['Màng PE', 20], ['Keo', 5, 'EF-OLD'])
  const [first, , glue] = stored()
  // By hand the first line gets a factor, a role and an amount of 11 in place of 10, and the glue
  // gets another factor.
  await carbonApi.ghi.sua('dong_lci', first!.id, { ef_code: 'EF-FILM', vai_tro: 'DU_LIEU', so_luong: 11 })
  await carbonApi.ghi.sua('dong_lci', glue!.id, { ef_code: 'EF-GLUE' })
  // The rows have changed places, yet the change follows the row with 10 and its amount stays 11,
  // since the workbook still says 10. The glue's factor was corrected in the workbook itself, from
  // EF-OLD to EF-NEW, so that wins and only one line counts as kept.
  expect(await write(['Màng PE', 30], ['Màng PE', 10], ['Keo', 6, 'EF-NEW'])).toBe(1)
  expect(stored()).toMatchObject([{ so_luong: 30 }, { so_luong: 11 }, { so_luong: 6 }])
  // Now the workbook corrects 10 to 12, so its amount replaces the 11 typed by hand. The factor
  // and the role, about which it says nothing, stay.
  expect(await write(['Màng PE', 30], ['Màng PE', 12], ['Keo', 6, 'EF-NEW'])).toBe(1)
  expect(stored()).toMatchObject([
    { so_luong: 30, ef_code: null },
    { so_luong: 12, ef_code: 'EF-FILM', vai_tro: 'DU_LIEU' },
    { so_luong: 6, ef_code: 'EF-NEW' },
  ])

  // It names a product by its former code, and then by its new one.
  ma_san_pham = 'SVR-3L-CU'
  // The changed line must be recognised under another product code as well. The glue is missing
  // from this import and comes back in the next one.
  expect(await write(['Màng PE', 30], ['Màng PE', 12])).toBe(1)
  ma_san_pham = 'SVR3L'
  expect(await write(['Màng PE', 30], ['Màng PE', 12], ['Keo', 6, 'EF-NEW'])).toBe(1)

  // The next year's workbook bears the same name.
  const next = { ma: 'K26', ten: 'Mới', ky_du_lieu: '2026' }
  // The copy carries the lines over without their amounts, so what was corrected last year can
  // serve the new year's import.
  period = (await carbonApi.duAn.nhanBan(2025, next, { giu_so_luong: false })).du_an_id
  await carbonApi.duAn.lay(period)
  // Two lines are kept this time: the film with its factor set by hand, and the glue, whose EF-NEW
  // comes from the copied line because this workbook names no factor.
  expect(await write(['Màng PE', 31], ['Màng PE', 13], ['Keo', 7])).toBe(2)
  expect(stored()).toMatchObject([{ ef_code: null }, { so_luong: 13, ef_code: 'EF-FILM' }, { ef_code: 'EF-NEW' }])
})

test('a period is copied with its structure, and deleted with everything in it', async () => {
  const { documents } = await start('QUAN_TRI')
  const { du_an_id } = await carbonApi.duAn.nhanBan(
    2025,
    { ma: 'K26', ten: 'Mới', ky_du_lieu: '2026' },
    { giu_so_luong: false },
  )
  expect((await carbonApi.duAn.danhSach()).map(({ ma }) => ma)).toEqual(['K26', 'CFP-2025'])
  const [lines, old] = [await carbonApi.danhMuc.lci(du_an_id), await carbonApi.danhMuc.lci(2025)]
  // Copies need not share ids with their originals, so the lines are compared by the names of
  // site, product and material, sorted to make the order irrelevant.
  const named = (all: typeof lines) =>
    all.map((line) => [line.dia_diem_ten, line.san_pham_ma, line.ten_vat_tu].join()).sort()
  expect(named(lines)).toEqual(named(old))
  // With `giu_so_luong` false, neither amounts nor references to evidence pass into the new year.
  expect(lines.filter((line) => line.so_luong !== null)).toEqual([])
  expect((await carbonApi.danhMuc.bangChung(du_an_id)).filter(({ chung_tu }) => chung_tu)).toEqual([])
  await carbonApi.ghi.sua('du_an', 2025, { trang_thai: 'KHOA' })
  // A locked period refuses to be deleted, even by an administrator.
  await expect(carbonApi.ghi.xoa('du_an', 2025)).rejects.toThrow('đang khóa')
  await carbonApi.ghi.xoa('du_an', du_an_id)
  // The query spans the lines of all periods. 371 are those of 2025, so the deleted copy has left
  // none behind.
  expect(documents.list('dong_lci', { group: true })).toHaveLength(371)
  const entries = documents.list<CarbonLogEntry>(`${PERIOD}/nhat_ky`).map(({ data }) => [data.bang, data.hanh_dong])
  // The deletion is found in the log of the period that remains, where it can still be read
  // afterwards.
  expect(entries).toContainEqual(['du_an', 'XOA'])
})

test('an empty database gets its first enterprise and period', async () => {
  const { store } = await start('QUAN_TRI', {})
  // With the store's period closed, adding an enterprise and a period has to work without an open
  // one.
  store.dongKy()
  const doanh_nghiep_id = await carbonApi.ghi.them('doanh_nghiep', { ma: 'A', ten: 'A' })
  const id = await carbonApi.ghi.them('du_an', { ma: 'K1', ten: 'K1' }, { doanh_nghiep_id })
  expect(await carbonApi.duAn.danhSach()).toMatchObject([{ id, doanh_nghiep_id, trang_thai: 'DANG_LAM' }])
  expect(await carbonApi.doanhNghiep.danhSach()).toMatchObject([{ ma: 'A', so_du_an: 1 }])

  // The sample fills what is missing; a factor that people corrected outlived its periods.
  const { documents } = await start('QUAN_TRI', { 'cfpHeSo/1': { ma: 'EF-FERT-UREA', gia_tri: 7 } })
  await carbonApi.seed.dorvan()
  // The factor that was there keeps its 7, and the total is 89 with it, so the sample did not add
  // a second copy.
  expect([documents.get('cfpHeSo/1'), documents.count('cfpHeSo')]).toMatchObject([{ gia_tri: 7 }, 89])
})

test('evidence files keep their digest, are shared by content, and go with their last record', async () => {
  const { files, settled } = await start('NHAP_LIEU')
  // Makes a new file with the same content at each call. Its text has seven characters but ten
  // bytes in UTF-8, which is the size expected below.
  const file = () => new File(['hóa đơn'], 'hd.txt', { type: 'text/plain' })
  const [one] = await carbonApi.dinhKem.them(2025, 1, [file()])
  const [other] = await carbonApi.dinhKem.them(2025, 2, [file()])
  expect(await carbonApi.dinhKem.dem(2025)).toEqual({
    1: { so_tep: 1, tong_kich_thuoc: 10 },
    2: { so_tep: 1, tong_kich_thuoc: 10 },
  })
  expect(await carbonApi.dinhKem.xemTruoc(one!.id)).toMatchObject({
    xem_duoc: true,
    noi_dung: 'hóa đơn',
    nguyen_ven: true,
  })
  // Changes the stored content behind the API's back. Both records point to the same file, so both
  // are reported with a wrong digest, while no file is missing.
  await files.put(one!.duong_dan, 'khác', 'text/plain')
  expect(await carbonApi.dinhKem.kiemTra(2025)).toMatchObject({
    tong: 2,
    mat_tep: [],
    sai_bam: [{ id: one!.id }, { id: other!.id }],
  })
  expect(await carbonApi.dinhKem.xemTruoc(one!.id)).toMatchObject({ nguyen_ven: false })
  // The same content would be shared with the stored file, which no longer matches its digest, so
  // the upload is refused instead of tying a new record to altered content.
  await expect(carbonApi.dinhKem.them(2025, 3, [file()])).rejects.toThrow('đã bị thay đổi')
  await carbonApi.dinhKem.go(one!.id)
  // Waits for work that goes on after the call. Checked earlier, the file might be there only
  // because its removal had not run yet.
  await settled()
  expect(files.find(one!.duong_dan)).not.toBeNull()
  await carbonApi.dinhKem.go(other!.id)
  await settled()
  expect(files.find(one!.duong_dan)).toBeNull()
})

test('accounts: the first administrator is named by the suite’s, and one always stays', async () => {
  const binh = { username: 'binh', hoTen: 'Bình', role: 'user', status: 'active' }
  const people = { 'categoryPersonnel/binh': binh }
  await start('QUAN_TRI', people) // by a copied record, without a grant
  // No account exists yet, but holding the app's administrator role is not enough to name the
  // first one; that takes an administrator of the suite.
  expect(await carbonApi.phien.trangThai()).toMatchObject({ co_tai_khoan: false, duoc_tao_quan_tri: false })
  await expect(carbonApi.nguoiDung.them({ ten_dang_nhap: 'binh', vai_tro: 'QUAN_TRI' })).rejects.toThrow('đầu tiên')

  const { documents } = await start('suite', people)
  expect(await carbonApi.phien.trangThai()).toMatchObject({ co_tai_khoan: false, duoc_tao_quan_tri: true })
  // An account can only be given to somebody in the personnel records, and this name is not among
  // them.
  await expect(carbonApi.nguoiDung.them({ ten_dang_nhap: 'ai', vai_tro: 'QUAN_TRI' })).rejects.toThrow('Nhân sự')
  // The capital in the login name does not matter: the account is kept under the lower-case id of
  // the personnel record.
  await carbonApi.nguoiDung.them({ ten_dang_nhap: 'Binh', vai_tro: 'QUAN_TRI' })
  expect(await carbonApi.phien.trangThai()).toMatchObject({
    co_tai_khoan: true,
    nguoi_dung: { id: 'an', vai_tro: 'QUAN_TRI' },
  })
  documents.update('categoryPersonnel/binh', { status: 'resigned' })
  expect(await carbonApi.phien.trangThai()).toMatchObject({ co_tai_khoan: true }) // nobody else is locked out
  documents.update('categoryPersonnel/binh', { status: 'active' })
  // Disabling, giving a lower role and deleting would each leave the app without an administrator,
  // so the three are refused alike.
  for (const work of [
    () => carbonApi.nguoiDung.sua('binh', { kich_hoat: false }),
    () => carbonApi.nguoiDung.sua('binh', { vai_tro: 'XEM' }),
    () => carbonApi.nguoiDung.xoa('binh'),
  ])
    await expect(work()).rejects.toThrow('ít nhất một tài khoản quản trị')
  // With a second administrator in place the first may be disabled and deleted, but nobody can
  // delete the account in use.
  await carbonApi.nguoiDung.them({ ten_dang_nhap: 'an', vai_tro: 'QUAN_TRI' })
  await expect(carbonApi.nguoiDung.xoa('an')).rejects.toThrow('đang dùng')
  await carbonApi.nguoiDung.sua('binh', { kich_hoat: false })
  expect(await carbonApi.nguoiDung.danhSach()).toMatchObject([
    { id: 'an' },
    { id: 'binh', vai_tro: 'QUAN_TRI', kich_hoat: false },
  ])
  await carbonApi.nguoiDung.xoa('binh')
  expect(await carbonApi.nguoiDung.danhSach()).toHaveLength(1)
  expect(documents.count('permissionAuditLogs')).toBe(3)
})

test('the footprint of a closed year stays when the library of factors goes on', async () => {
  const { documents } = await start('QUAN_TRI')
  const footprint = async () => (await carbonApi.tinh.chay(2025)).tong_hop.cfp_binh_quan
  const before = await footprint()
  // Locking the period must hold on to the factors with which it was computed, so that the next
  // step cannot reach them.
  await carbonApi.ghi.sua('du_an', 2025, { trang_thai: 'KHOA' })
  await vi.waitFor(async () => expect(await carbonApi.danhMuc.heSo(2025)).toHaveLength(89))
  documents.update('cfpHeSo/1', { gia_tri: 50 })
  // Waits until the store has seen the new value. Otherwise the unchanged footprint below would
  // prove nothing.
  await vi.waitFor(() => expect(opened!.lay('he_so_phat_thai', 1)).toMatchObject({ gia_tri: 50 }))
  expect(await footprint()).toBe(before)
  // The closed period still reports what has moved on in the library: 1.9 when it was closed, 50
  // now.
  expect(await carbonApi.danhMuc.heSoDaDoi(2025)).toMatchObject([{ cu: 1.9, moi: 50 }]) // told before it is opened again
  await carbonApi.ghi.sua('du_an', 2025, { trang_thai: 'DANG_LAM' })
  // Once reopened, the period follows the library again and the higher factor raises the
  // footprint. The check is repeated because the switch need not be complete when the write
  // returns.
  await vi.waitFor(async () => expect(await footprint()).toBeGreaterThan(before))
})
