/*
 * Checks the engine from its small parts up to the whole footprint: flags, factor lookup and
 * scopes first, then allocation, double counting and the full calculation, and last the names of
 * results and products. The tables run one assertion over many rows, so a new case is mostly a new
 * row. The factor library is shared by the lookup and footprint tests, and a change to one of its
 * values shifts the expected numbers in both.
 */
import { describe, expect, it } from 'vitest'
import { BoPhanBo } from './allocation'
import { loaiCFP } from './carbon-origin'
import { danhDauDongDoiChieu } from './double-counting'
import { phamViTuMaEF, ThuVienEF } from './emission-factors'
import { tinhCFP } from './footprint'
import type { EngineInput, LineInput } from './input'
import { chuanHoaTrangThai } from './line-states'
import { ganNhanSanPham } from './product-labels'

const product = (ma: string, san_luong_kg: number, dia_diem_nguon = 'X') => ({
  ma,
  ten: ma,
  san_luong_kg,
  dia_diem_nguon,
})
/**
 * The pairs test the tolerance for repeated codes: EF-TWICE has two values that differ, while the
 * EF-SAME values lie 1e-10 apart, within the relative limit of 1e-6, and their codes and units
 * differ only in case. OUT belongs to a category that emits nothing.
 */
const factors = [
  { ma: 'EF-FUEL-DO', gia_tri: 2, don_vi: 'lít' },
  { ma: 'EF-MAT-A', gia_tri: 3, don_vi: 'kg' },
  { ma: 'EF-MAT-NULL', gia_tri: null, don_vi: 'kg' },
  { ma: 'EF-TWICE', gia_tri: 1, don_vi: 'kg' },
  { ma: 'EF-TWICE', gia_tri: 2, don_vi: 'kg' },
  { ma: 'EF-SAME', gia_tri: 1, don_vi: 'kg' },
  { ma: 'ef-same', gia_tri: 1.0000000001, don_vi: 'Kg' },
  { ma: 'OUT', gia_tri: 1, don_vi: 'tấn', danh_muc: 'Logic' },
]

// An empty flag means OK, but one of blanks has to be checked. The more specific words win over a
// leading PASS or OK, and accents typed in decomposed form are still recognised. The engine's own
// state codes are not accepted as flags.
it.each([
  [null, 'OK'],
  ['', 'OK'],
  ['  ', 'KIEM_TRA'],
  ['ok', 'OK'],
  ['PASS – CẮT BỎ ĐÃ ĐÁNH GIÁ', 'CAT_BO'],
  ['KHÔNG CỘNG – TRÁNH TRÙNG', 'KHONG_CONG'],
  ['ok – không cộng'.normalize('NFD'), 'KHONG_CONG'],
  ['OK – BÁO CÁO RIÊNG', 'BAO_CAO_RIENG'],
  ['N/A', 'CAT_BO'],
  ['ĐẠT', 'KIEM_TRA'],
  ['UPDATE EF 2025', 'CHO_EF'],
  ['AWAITING SDS', 'CHO_EF'],
  ['KHONG_CONG', 'KIEM_TRA'],
  ['CHO_EF', 'KIEM_TRA'],
])('the flag %j means %s', (flag, state) => expect(chuanHoaTrangThai(flag)).toBe(state))

// The first row has en dashes, small letters and a trailing blank, and still finds its factor. OUT
// is kept per tấn but asked for per kg: its category is looked at before its unit, so the reason
// is not a unit mismatch.
it.each([
  ['ef–fuel–do ', 'Lít', 2, null],
  ['EF-FUEL-DO', 'kg', null, 'LECH_DON_VI'],
  ['EF-MAT-NULL', 'kg', null, 'EF_CHUA_CO_GIA_TRI'],
  ['EF-TWICE', 'kg', null, 'TRUNG_MA_EF_DON_VI'],
  ['EF-SAME', 'kg', 1, null],
  ['OUT', 'kg', null, 'DONG_GHI_NHAN'],
  ['EF-NONE', 'kg', null, 'THIEU_EF'],
  [null, 'kg', null, 'THIEU_EF'],
])('the factor of %s per %s', (code, unit, gia_tri, ly_do) =>
  expect(new ThuVienEF(factors).tra(code, unit)).toMatchObject({ gia_tri, ly_do }),
)

it('scopes come from the code', () =>
  expect(['EF-FUEL-1', 'EF-ENE-1', 'EF-BIO-1', 'EF-MAT-1', ''].map(phamViTuMaEF)).toEqual([
    'Scope 1',
    'Scope 2',
    'Scope 1/biogenic',
    'Scope 3',
    'Scope 3',
  ]))

describe('allocation', () => {
  const products = [product('A', 600), product('B', 400, 'Y'), product('C', 1000)]
  // The line is spread after the default quantity of 8, so a row could set its own.
  const shares = (line: LineInput, of = products) =>
    Object.fromEntries(
      new BoPhanBo(of).chia({ so_luong: 8, ...line }).map((share) => [share.ma_san_pham, share.so_luong]),
    )
  const bySite = { quy_tac_phan_bo: 'KHOI_LUONG_THEO_DIA_DIEM' }

  // The masses are 600, 400 and 1000, so overall A gets 8 * 600 / 2000 = 2.4. At site X only A and
  // C share, and A gets 8 * 600 / 1600 = 3. An empty list of receiving sites means all products,
  // unlike a missing list, which leaves the line's own site in force. A site without products also
  // falls back to all of them.
  it.each<[string, LineInput, Record<string, number>]>([
    ['overall', {}, { A: 2.4, B: 1.6, C: 4 }],
    ['direct', { quy_tac_phan_bo: 'TRUC_TIEP', ma_san_pham: 'B' }, { B: 8 }],
    ['direct without a product', { quy_tac_phan_bo: 'TRUC_TIEP' }, {}],
    ['the own site', { ...bySite, dia_diem: 'X' }, { A: 3, C: 5 }],
    ['receiving sites', { ...bySite, dia_diem: 'X', dia_diem_nhan_phan_bo: ['X', 'Y'] }, { A: 2.4, B: 1.6, C: 4 }],
    ['no receiving site', { ...bySite, dia_diem: 'X', dia_diem_nhan_phan_bo: [] }, { A: 2.4, B: 1.6, C: 4 }],
    ['a site without products', { ...bySite, dia_diem: 'Z' }, { A: 2.4, B: 1.6, C: 4 }],
  ])('by %s', (_name, line, expected) => {
    const got = shares(line)
    // Comparing the keys shows that a product outside the allocation is absent rather than present
    // with 0, and that the order of products is kept.
    expect(Object.keys(got)).toEqual(Object.keys(expected))
    for (const [code, amount] of Object.entries(expected)) expect(got[code]).toBeCloseTo(amount, 12)
  })

  it('without any mass gives zeros', () => {
    // With a total mass of 0, a plain division would give NaN.
    const none = [product('A', 0), product('B', 0)]
    expect(shares({}, none)).toEqual({ A: 0, B: 0 })
    expect(new BoPhanBo(none).kiemTraTongTyLe()).toBe(0)
  })
})

describe('double counting', () => {
  const products = [product('A', 1), product('B', 1, 'Y')]
  // The detail names no site, so its site is that of product A, which is X.
  const detail: LineInput = {
    lop: 'NM_NGUON',
    ef_code: 'EF-1',
    so_luong: 5,
    quy_tac_phan_bo: 'TRUC_TIEP',
    ma_san_pham: 'A',
  }
  // The code in small letters and the other factory layer must still match the detail, since only
  // farm and factory are told apart.
  const total: LineInput = { lop: 'NM_DUNG_CHUNG', ef_code: 'ef-1', so_luong: 9, dia_diem: 'X' }
  // Marking must neither drop nor reorder lines, which is checked on each call. Without warnings
  // the result is an empty string, the one that `/^$/` expects.
  const reasons = (lines: LineInput[], scope?: string) => {
    const { dong_lci, canh_bao } = danhDauDongDoiChieu(lines, products, scope)
    expect(dong_lci.map((line) => line.ef_code)).toEqual(lines.map((line) => line.ef_code))
    return canh_bao.map((warning) => `${warning.ly_do}: ${warning.dien_giai}`).join()
  }

  // Most rows change one thing in the matching pair. In the last one the detail is only for
  // reference, so it no longer takes the total out, and the single warning is about the detail
  // itself.
  it.each<[string, LineInput[], RegExp, string?]>([
    ['a total beside its detail', [total, detail], /^TRUNG_VOI_DONG_CHI_TIET: .* tại X; dòng tổng/],
    ['receiving sites', [{ ...total, dia_diem_nhan_phan_bo: ['X', 'Z'] }, detail], /tại X; dòng tổng/],
    [
      'an orphan total',
      [{ ...total, dia_diem: 'Y' }, detail],
      /^TONG_MO_COI_CHUA_GAN_SAN_PHAM: .* tại X nhưng .* tại Y; cần/,
    ],
    ['an orphan, looked for at its site only', [{ ...total, dia_diem: 'Y' }, detail], /^$/, 'DIA_DIEM'],
    ['farm and factory', [{ ...total, lop: 'NT_VAT_TU' }, detail], /^$/],
    ['a detail without quantity', [total, { ...detail, so_luong: 0 }], /^$/],
    ['a detail that waits', [total, { ...detail, trang_thai: 'CHỜ EF' }], /^$/],
    ['a total that counts by hand', [{ ...total, vai_tro: 'DU_LIEU' }, detail], /^$/],
    [
      'a detail for reference by hand',
      [total, { ...detail, vai_tro: 'DOI_CHIEU' }],
      /^TRUNG_VOI_DONG_CHI_TIET: Đánh dấu đối chiếu thủ công\.$/,
    ],
  ])('%s', (_name, lines, expected, scope) => expect(reasons(lines, scope)).toMatch(expected))
})

describe('footprint', () => {
  const line = (more: LineInput): LineInput => ({
    lop: 'NM_NGUON',
    ef_code: 'EF-MAT-A',
    don_vi: 'kg',
    so_luong: 10,
    ...more,
  })
  const run = (dong_lci: LineInput[], more: Partial<EngineInput> = {}) =>
    tinhCFP({ san_pham: [product('B', 400), product('A', 600)], he_so: factors, dong_lci, ...more })

  it('adds up by product, scope, layer and group', () => {
    const input = [
      line({ nhom: 'Dầu', ef_code: 'EF-FUEL-DO', don_vi: 'lít' }),
      line({ scope: 'Scope 2', quy_tac_phan_bo: 'TRUC_TIEP', ma_san_pham: 'A' }),
    ]
    // B comes first in the input, but `thu_tu` puts A ahead. The oil emits 10 * 2 = 20, split 12
    // to 8 by mass, and the direct line adds 10 * 3 = 30 to A: 42 / 600 = 0.07. The 100 for land
    // use change is split by mass too, 40 of it to B, yet stays outside the total of 50.
    const { san_pham, tong_hop, diem_nong, vet_kiem_toan } = run(input, {
      san_pham: [
        { ...product('B', 400), thu_tu: 2 },
        { ...product('A', 600), thu_tu: 1 },
      ],
      du_an: { dluc_da_danh_gia: true, dluc_kgco2e: 100, ranh_gioi: 'Cradle‑to‑gate' },
    })
    expect(san_pham).toMatchObject([
      { ma: 'A', tong_phat_thai: 42, cfp: 0.07, scope1: 12, scope2: 30, theo_nhom: { Dầu: 12, Khác: 30 } },
      { ma: 'B', tong_phat_thai: 8, cfp: 0.02, theo_lop: { 'Nhà máy': 8 }, theo_nguon: { bien_doi_dat: 40 } },
    ])
    expect(tong_hop).toMatchObject({ tong_phat_thai: 50, cfp_binh_quan: 0.05, theo_nguon: { bien_doi_dat: 100 } })
    expect(diem_nong.theo_nhom).toEqual([
      { ten: 'Khác', phat_thai: 30 },
      { ten: 'Dầu', phat_thai: 20 },
    ])
    // Two lines make three entries, because the shared one has an entry for each product.
    expect(vet_kiem_toan.map((entry) => entry.audit_id)).toEqual(['AUD-00001', 'AUD-00002', 'AUD-00003'])
  })

  // A line that waits reports its state even though its code is unknown as well. A missing
  // quantity is no reason for exclusion: the line counts, with an emission of 0.
  it.each<[string, LineInput, string | null]>([
    ['a reference line', { loai_dong: 'THAM_CHIEU' }, 'DONG_THAM_CHIEU'],
    ['the state before the factor', { trang_thai: 'CHỜ EF', ef_code: 'EF-NONE' }, 'CHO_EF'],
    ['a factor without value', { ef_code: 'EF-MAT-NULL' }, 'EF_CHUA_CO_GIA_TRI'],
    ['no product', { quy_tac_phan_bo: 'TRUC_TIEP' }, 'KHONG_CO_SAN_PHAM_NHAN_PHAN_BO'],
    ['no quantity yet', { so_luong: null }, null],
  ])('%s', (_name, more, reason) => {
    const { vet_kiem_toan, tong_hop, dong_bi_loai } = run([line(more)])
    expect(vet_kiem_toan[0]).toMatchObject({ duoc_tinh: !reason, ly_do_loai: reason, phat_thai: 0 })
    expect(tong_hop.tong_phat_thai).toBe(0)
    expect(Object.keys(dong_bi_loai)).toEqual(reason ? [reason] : [])
  })

  it('a product that nobody knows counts in the trail, but in no total', () => {
    // Every plain object inherits a member called `constructor`, so a careless lookup by code
    // would seem to find this product.
    const result = run([line({ quy_tac_phan_bo: 'TRUC_TIEP', ma_san_pham: 'constructor' })])
    expect(result.diem_nong.theo_ef).toEqual([{ ten: 'EF-MAT-A', phat_thai: 30 }])
    expect(result.tong_hop.tong_phat_thai).toBe(0)
  })
})

// The boundary may be written in Vietnamese, and a missing one gives the name of a partial
// footprint.
it.each([
  ['Từ vườn cây đến cổng nhà máy', /cradle-to-gate/],
  ['gate-to-gate', /gate-to-gate/],
  ['Cradle-to-grave', /^CFP của sản phẩm/],
  [null, /^CFP từng phần$/],
])('a result within %j has its name', (boundary, name) => expect(loaiCFP(boundary)).toMatch(name))

// A product without a name is labelled by its bare code, with no brackets.
it('products that share a name show their code', () =>
  expect(
    ganNhanSanPham([
      { ma: 'A', ten: 'SVR 10' },
      { ma: 'B', ten: 'SVR 10' },
      { ma: 'C', ten: '' },
    ]).map((labelled) => labelled.nhan),
  ).toEqual(['SVR 10 (A)', 'SVR 10 (B)', 'C']))
