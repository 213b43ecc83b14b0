/*
 * Runs the inventory's real forms and screens in a document against fake API calls, and checks
 * what they ask, refuse and write. A test opens a form, waits for it to appear, changes fields
 * through the page, clicks, and then looks at the recorded calls. The spies and the document are
 * shared by the whole file, so tests clear ghi.sua around their work and close forms they leave
 * unsaved. Conversions, merging and the mean of components are also called directly.
 */
import { expect, test, vi } from 'vitest'
import { drawNow, show } from '#components/screens'
import { carbonApi } from '#nortanegreen/api/api'
import { tinhEFDanXuat } from '#nortanegreen/engine/component-mean'
import type { ScreenContext } from '#nortanegreen/ui/screen'
import { componentProblem, moFormDanXuat } from './derived-factors'
import { heSo, moFormEF } from './factors-screen'
import { lineFromForm, moFormLCI } from './line-form'
import { moFormSanPham, xoaSanPham } from './products-screen'
import { merge } from '#utils/together/merge'

/**
 * Both lines name product 7, but only the first goes to it by a direct rule. The second has no
 * quantity and keeps its sites in dia_diem_phan_bo, which the copy test relies on.
 */
const lines = [
  { id: 1, lop: 'NM_NGUON', ten_vat_tu: 'Axit', so_luong: 1234.5, san_pham_id: 7, quy_tac_phan_bo: 'TRUC_TIEP' },
  { id: 2, ten_vat_tu: 'Vôi', san_pham_id: 7, dia_diem_phan_bo: ['A', 'B'], quy_tac_phan_bo: 'KHOI_LUONG' },
]
const ghi = { them: vi.fn(async () => 9), sua: vi.fn(async () => ({ da_doi: 1 })), xoa: vi.fn(async () => 1) }
/**
 * The fake heSoDanXuat reads this variable at each call, so a test can reassign it and have the
 * next request return something else.
 */
let derived: object[] = []
Object.assign(carbonApi, {
  ghi,
  danhMuc: {
    // Returns both lines while ctx.lciDS below holds one, which lets a test tell a fresh count
    // from one taken from ctx.
    lci: async () => lines,
    heSo: async () => [],
    bangChung: async () => [],
    heSoDanXuat: async () => derived,
  },
})
const ctx = {
  duAnId: 2025,
  lciDS: [lines[0]],
  products: [{ id: 7, ma: 'SVR3L', ten: '' }],
  sites: [],
  tinhLai: vi.fn(async () => {}),
  veLai: vi.fn(async () => {}),
  // Runs the work at once and hands back its result, without any busy state.
  whileBusy: (work: () => unknown) => work(),
} as unknown as ScreenContext
/**
 * Gives undefined when nothing matches, which tests use to assert that no problem is shown.
 * Whitespace is collapsed because templates break their text over lines.
 */
const text = (selector: string) => document.querySelector(selector)?.textContent.replace(/\s+/g, ' ').trim()
const click = (selector: string) => document.querySelector<HTMLElement>(selector)!.click()
/** Of a question above the form. */
const YES = '[role=alertdialog] .btn-primary'

test('a line belongs to a product only by a direct rule; no site is null; a state is stored in words', () => {
  const form = { san_pham_id: '7', dia_diem_id: null, trang_thai: 'KHONG_CONG', ngay_cap_nhat: '31/12/2025' }
  const stored = { dia_diem_id: null, trang_thai: 'Không cộng – tránh trùng', ngay_cap_nhat: '2025-12-31' }
  expect(lineFromForm({ ...form, quy_tac_phan_bo: 'KHOI_LUONG' })).toMatchObject({ ...stored, san_pham_id: null })
  expect(lineFromForm({ ...form, quy_tac_phan_bo: 'TRUC_TIEP' })).toMatchObject({ ...stored, san_pham_id: 7 })
  // Text that is not a date is kept as typed rather than lost.
  expect(lineFromForm({ ngay_cap_nhat: 'quý 4' })).toMatchObject({ ngay_cap_nhat: 'quý 4' })
})

test('a copied line equals its source but for the name', async () => {
  void moFormLCI({ ...ctx, lciDS: lines } as unknown as ScreenContext, 2, true)
  // The form opens after its requests return. Until then click fails on the missing button, and
  // waitFor keeps trying.
  await vi.waitFor(() => click('#bm-luu'))
  await vi.waitFor(() => expect(ghi.them).toHaveBeenCalled())
  // The product is null although the source says 7, because its rule is by mass, and the sites
  // move to dia_diem_nhan_phan_bo.
  expect(ghi.them.mock.calls[0]).toMatchObject([
    'dong_lci',
    { ten_vat_tu: 'Vôi (bản sao)', so_luong: null, san_pham_id: null, dia_diem_nhan_phan_bo: ['A', 'B'] },
    { du_an_id: 2025 },
  ])
})

test('a line that goes to one product says to which: without it the line would count for nothing', async () => {
  ghi.sua.mockClear()
  void moFormLCI({ ...ctx, lciDS: lines } as unknown as ScreenContext, 2)
  const chosen = (name: string) => document.querySelector<HTMLSelectElement>(`#f-${name}`)!
  // The stored rule was KHOI_LUONG, so this is a change and the check applies; a line already
  // stored as direct without a product would pass.
  await vi.waitFor(() => (chosen('quy_tac_phan_bo').value = 'TRUC_TIEP'))
  chosen('san_pham_id').value = ''
  click('#bm-luu')
  await vi.waitFor(() => expect(text('.k-problem')).toContain('hãy chọn sản phẩm'))
  expect(ghi.sua).not.toHaveBeenCalled()
  // The refused form is still open and would otherwise be found by the selectors of the next test.
  click('#bm-huy')
})

test('a unit that is changed alone is asked about: tonnes would count as kilograms', async () => {
  ghi.sua.mockClear()
  const line = { ...lines[0]!, id: 5, so_luong: 3.25, don_vi: 'tấn' }
  const saved = moFormLCI({ ...ctx, lciDS: [line] } as unknown as ScreenContext, 5)
  await vi.waitFor(() => (document.querySelector<HTMLInputElement>('#f-don_vi')!.value = 'kg'))
  click('#bm-luu')
  // The quantity stays 3.25 while its unit shrinks a thousandfold, so the question names both
  // units and the number.
  await vi.waitFor(() => expect(text('#dialogs')).toContain('Đơn vị từ tấn thành kg, số lượng vẫn là 3,25'))
  expect(ghi.sua).not.toHaveBeenCalled()
  click(YES)
  await saved
  expect(ghi.sua).toHaveBeenCalled()
  ghi.sua.mockClear()
})

test('a quantity far from what stood there is asked about before it counts', async () => {
  const saved = moFormLCI({ ...ctx, lciDS: lines } as unknown as ScreenContext, 1)
  // The point is a thousands separator here, so this is 123450, about a hundred times the stored
  // 1234.5.
  await vi.waitFor(() => (document.querySelector<HTMLInputElement>('#f-so_luong')!.value = '123.450'))
  click('#bm-luu')
  await vi.waitFor(() => expect(text('#dialogs')).toContain('Số lượng từ 1.234,5 thành 123.450'))
  expect(ghi.sua).not.toHaveBeenCalled()
  click(YES)
  await saved
  expect(ghi.sua).toHaveBeenCalledWith('dong_lci', 1, expect.objectContaining({ so_luong: 123_450 }), expect.anything())
  ghi.sua.mockClear()
})

test('what is doubtful in an older record does not keep the rest of it from being corrected', async () => {
  const product = { id: 7, ma: 'SVR3L', ten: 'A', san_luong: 5, don_vi_san_luong: 'tấn', he_so_quy_doi_kg: 1 }
  const factor = { id: 7, ma: 'EF-X', nguon_phat_thai: 'A', don_vi: 'kg', gia_tri: 1 }
  // One doubt per record: a date with month 31, two products with the same code, and two factors
  // for one code and unit with values 1 and 2.
  const older = {
    ...ctx,
    lciDS: [{ ...lines[0], ngay_cap_nhat: '12/31/2025' }],
    products: [product, { ...product, id: 8 }],
    factors: [factor, { ...factor, id: 8, gia_tri: 2 }],
  } as unknown as ScreenContext
  const forms = [
    [moFormLCI, 1, 'ghi_chu'],
    [moFormSanPham, 7, 'ghi_chu'],
    [moFormEF, 7, 'ghi_chu_ap_dung'],
  ] as const
  for (const [open, id, field] of forms) {
    ghi.sua.mockClear()
    const saved = open(older, id)
    await vi.waitFor(() => (document.querySelector<HTMLInputElement>(`#f-${field}`)!.value = 'mới'))
    click('#bm-luu')
    // Waits for both facts together: no problem on the page and exactly one write.
    await vi.waitFor(() => expect([text('.k-problem'), ghi.sua.mock.calls.length]).toEqual([undefined, 1]))
    await saved
  }
  ghi.sua.mockClear()
})

test('a factor that changes its unit says how many lines it would leave without one', async () => {
  ghi.sua.mockClear()
  const factor = { id: 5, ma: 'EF-ENE', don_vi: 'kWh', gia_tri: 0.6, nguon_phat_thai: 'Điện' }
  const used = vi
    .spyOn(carbonApi.danhMuc, 'lci')
    .mockResolvedValue([{ id: 1, ef_code: 'EF-ENE', don_vi: 'kwh' }] as never)
  void moFormEF({ ...ctx, factors: [factor] } as unknown as ScreenContext, 5)
  await vi.waitFor(() => (document.querySelector<HTMLInputElement>('#f-don_vi')!.value = 'MWh'))
  click('#bm-luu')
  await vi.waitFor(() => expect(text('#dialogs')).toContain('1 dòng LCI trong kỳ này dùng EF-ENE theo kWh'))
  expect(ghi.sua).not.toHaveBeenCalled()
  // Declining the question makes the save fail but leaves the form open, so it has to be cancelled
  // separately.
  click('[role=alertdialog] .btn-outline-secondary')
  click('#bm-huy')
  used.mockRestore()
})

test('deleting a product counts the lines that stand there now; a refusal computes nothing', async () => {
  vi.mocked(ctx.tinhLai).mockClear()
  // Fails the next deletion only; later calls resolve again.
  ghi.xoa.mockRejectedValueOnce(new Error('khóa'))
  const done = xoaSanPham(ctx, 7)
  await vi.waitFor(() => expect(text('#lop-phu')).toContain(' 2 dòng LCI đang gắn trực tiếp'))
  click('#xn-ok')
  await done
  expect(ctx.tinhLai).not.toHaveBeenCalled()
})

test('a factor of 0 is a value; without a result none is used', () => {
  document.body.innerHTML = '<main id="noi-dung"></main>'
  const factors = [
    { id: 1, ma: 'EF-0', gia_tri: 0 },
    { id: 2, ma: 'EF-1', gia_tri: null },
  ]
  show('noi-dung', () => heSo.ve({ ...ctx, factors } as unknown as ScreenContext))
  expect(text('#bang-ef')).toContain('0,000000')
  const tick = (id: string) => {
    click(id)
    // Draws immediately, so the text read on the next line already reflects the click. Ticks add
    // up: the second call runs with the first box still on.
    drawNow()
    return [text('#dem-ef'), text('#bang-ef tbody')?.slice(0, 4)]
  }
  expect(tick('#chi-thieu-gia-tri')).toEqual(['1/2 hệ số', 'EF-1'])
  expect(tick('#chi-dang-dung')[0]).toBe('0/2 hệ số')
})

test('components of a derived factor: what counts, and what blocks saving', () => {
  const one = { ten: 'A', gia_tri: '3', trong_so: '' }
  // A blank weight counts as 1: (3×1 + 6×2) / 3 = 5. A row with neither name nor code is ignored,
  // leaving 3. A row with a code but a blank value counts as 0: (3 + 0) / 2 = 1.5. A value that
  // cannot be read gives NaN and blocks saving.
  const cases = [
    [[one, { ten: 'B', gia_tri: 6, trong_so: 2 }], 5, undefined],
    [[one, { ten: ' ', gia_tri: '99' }], 3, undefined],
    [[one, { ef_code: 'EF-X', gia_tri: '' }], 1.5, undefined],
    [[one, { ef_code: 'EF-X', gia_tri: '1,5' }], NaN, 'Giá trị EF của "EF-X" không phải số'],
    [[], null, 'Phải khai ít nhất một EF thành phần'],
  ] as const
  for (const [rows, value, problem] of cases)
    expect([tinhEFDanXuat(rows), componentProblem(rows)]).toEqual([value, problem])
  // The plain mean leaves the weights out: (3 + 6) / 2 = 4.5.
  expect(tinhEFDanXuat(cases[0][0], 'TRUNG_BINH')).toBe(4.5)
})

test('two people in one list of components: both changes stand', async () => {
  // Mine turned b into B and c into d, while someone else added e; the result keeps all three
  // changes.
  expect(merge({ shown: ['a', 'b', 'c'], mine: ['a', 'B', 'd'], stored: ['a', 'b', 'c', 'e'] })).toEqual([
    'a',
    'e',
    'B',
    'd',
  ])
  // Repeats are counted one by one: removing one of two equal entries leaves the other.
  expect(merge({ shown: ['a', 'a'], mine: ['a'], stored: ['a', 'a', 'x'] })).toEqual(['a', 'x'])
  const part = (ten: string) => ({ ten, ef_code: '', gia_tri: 1, trong_so: 1, nam: '', nguon: '' })
  const record = { id: 3, ef_code: 'E', ten: 'T', thanh_phan: [part('A')], quy_doi: [] }
  // The stored record has gained a part since the form's copy was loaded. Saving without touching
  // anything must still write two parts.
  derived = [{ ...record, thanh_phan: [part('A'), part('của người khác')] }]
  void moFormDanXuat({ ...ctx, derivedFactors: [record] } as unknown as ScreenContext, 3)
  click('#bm-luu')
  await vi.waitFor(() => expect(ghi.sua).toHaveBeenCalled())
  const [, , fields] = ghi.sua.mock.calls[0] as unknown as [string, number, { thanh_phan_json: string }]
  expect(JSON.parse(fields.thanh_phan_json)).toHaveLength(2)
})
