/*
 * Runs the whole calculation on small made-up periods and compares checks, cut-off share,
 * uncertainty, data quality and hotspots with figures that can be worked out by hand. The builders
 * `line` and `period` give a period that passes all checks, and a case overrides only what it is
 * about, so a changed outcome comes from that override. `A`, `B` and `factor` are shared by all
 * tests and must be spread, not changed in place.
 */
import { describe, expect, it } from 'vitest'
import { tyLeCatBo } from './cut-off'
import { tinhCFP } from './footprint'
import { phanTichRaSoat, xepMuc } from './hotspots'
import type { EngineInput, LineInput, ProductInput } from './input'
import { chayToanBo } from './run'

// The limits are inclusive: a share of 0.2 at 1.2 times is already red, and so is 5 times at a
// share of 0.04. A share of 0.25 at the usual intensity stays orange, because share alone never
// makes red. Only below 0.8 does a material count as weaker, so 0.8 itself gives the neutral text.
it.each<[number, number | null, string, string]>([
  [0.25, 1, 'CAM', 'đóng góp 25.0% CFP sản phẩm'],
  [0.25, 1.3, 'DO', 'đóng góp 25.0% CFP sản phẩm; đậm hơn mặt bằng nội bộ 1.30 lần'],
  [0.25, null, 'CAM', 'đóng góp 25.0% CFP sản phẩm'],
  [0.2, 1.2, 'DO', 'đóng góp 20.0% CFP sản phẩm; đậm hơn mặt bằng nội bộ 1.20 lần'],
  [0.1, 1, 'CAM', 'đóng góp 10.0% CFP sản phẩm'],
  [0.04, 6, 'DO', 'đậm hơn mặt bằng nội bộ 6.00 lần'],
  [0.04, 5, 'DO', 'đậm hơn mặt bằng nội bộ 5.00 lần'],
  [0.05, 2.5, 'CAM', 'đậm hơn mặt bằng nội bộ 2.50 lần'],
  [0.05, 0.5, 'VANG', 'nhạt hơn mặt bằng nội bộ 0.50 lần'],
  [0.05, 0.8, 'VANG', 'trong mặt bằng, theo dõi định kỳ'],
  [0.05, null, 'VANG', 'trong mặt bằng, theo dõi định kỳ'],
])('a share of %d with %d times the usual intensity', (share, ratio, muc, ly_do_muc) =>
  expect(xepMuc(share, ratio)).toEqual({ muc, ly_do_muc }),
)

/**
 * 600 and 400 kg make 1000 kg, so a line shared by mass splits into 0.6 and 0.4.
 */
const A = { ma: 'A', ten: 'A', san_luong_kg: 600, dia_diem_nguon: 'X' }
const B = { ma: 'B', ten: 'B', san_luong_kg: 400, dia_diem_nguon: 'Y' }
const direct = { quy_tac_phan_bo: 'TRUC_TIEP', ma_san_pham: 'A' }
/**
 * The id is joined from the overrides, so lines with different overrides get different ids; an
 * `id` among them wins, as `more` is spread last.
 */
const line = (more: LineInput = {}): LineInput => ({
  id: `${Object.values(more).join()}`,
  lop: 'NM_NGUON',
  dia_diem: 'X',
  nhom: 'Hóa chất',
  ten_vat_tu: 'Axit',
  don_vi: 'kg',
  so_luong: 1000,
  ef_code: 'EF-1',
  evidence_id: 'BC-1',
  ...more,
})
/**
 * With 2 kgCO2e per kg, the standard line of 1000 kg emits 2000.
 */
const factor = { ma: 'EF-1', gia_tri: 2, don_vi: 'kg', bat_dinh_pct: 1, cap_dqi: 'A1 – cơ quan có thẩm quyền' }

/** A period in which nothing is wrong. */
const period = (more: Partial<EngineInput> = {}): EngineInput => ({
  du_an: { ranh_gioi: 'cradle-to-gate', dluc_da_danh_gia: true, dluc_kgco2e: 0 },
  san_pham: [A, B],
  he_so: [factor, { ...factor, ma: 'EF-2' }, { ...factor, ma: 'EF-NULL', gia_tri: null }],
  bang_chung: [{ id: 1, ma: 'BC-1', chung_tu: 'Sổ vật tư' }],
  dong_lci: [line()],
  ...more,
})
const withLine = (...more: LineInput[]) => period({ dong_lci: [line(), ...more.map(line)] })
const products = (...san_pham: ProductInput[]) => period({ san_pham })

describe('the checks', () => {
  const states = (input: EngineInput) =>
    Object.fromEntries(chayToanBo(input).qa.danh_sach.map((check) => [check.ma, check.trang_thai]))

  it('pass where nothing is wrong', () => {
    const { tom_tat } = chayToanBo(period()).qa
    expect(tom_tat).toEqual({ ket_luan: 'ĐẠT', tong_so: 20, dat: 20, canh_bao: 0, khong_dat: 0 })
  })

  // Each row looks at its own check only, since one defect may upset others too, and accepts a
  // warning as well as a failure. In the last row, 1 tấn at 2000 and 1000 kg at 2 are the same
  // 2000 kgCO2e.
  it.each<[string, string, EngineInput]>([
    ['QA-01', 'a product without output', products(A, { ...B, san_luong_kg: 0 })],
    ['QA-02', 'two products with one code', products(A, { ...B, ma: 'A' })],
    [
      'QA-03',
      'a site whose products have no output',
      period({
        san_pham: [A, { ...B, san_luong_kg: 0 }],
        dong_lci: [line({ quy_tac_phan_bo: 'KHOI_LUONG_THEO_DIA_DIEM', dia_diem: 'Y' })],
      }),
    ],
    ['QA-04', 'a product that is no longer there', withLine({ ...direct, ma_san_pham: 'C', ef_code: 'EF-2' })],
    ['QA-05', 'a code that nobody knows', withLine({ ef_code: 'EF-9' })],
    ['QA-05', 'a factor without a value', withLine({ ef_code: 'EF-NULL' })],
    ['QA-06', 'another unit', withLine({ don_vi: 'tấn' })],
    ['QA-07', 'a line that waits', withLine({ trang_thai: 'CHỜ EF' })],
    ['QA-08', 'a direct line without product', withLine({ ...direct, ma_san_pham: null })],
    ['QA-09', 'an orphan total', withLine({ ...direct, ef_code: 'EF-2' }, { dia_diem: 'Y', ef_code: 'EF-2' })],
    ['QA-10', 'an empty quantity', withLine({ so_luong: null })],
    ['QA-11', 'much that is cut off', withLine({ so_luong: 60, trang_thai: 'CẮT BỎ' })],
    ['QA-12', 'a line to be reviewed', withLine({ so_luong: 1, trang_thai: 'CHECK' })],
    ['QA-13', 'uncertain factors', period({ he_so: [{ ...factor, bat_dinh_pct: 6 }] })],
    ['QA-14', 'weak sources', period({ he_so: [{ ...factor, cap_dqi: 'C' }] })],
    ['QA-15', 'weak sources that matter', period({ he_so: [{ ...factor, cap_dqi: null }] })],
    [
      'QA-16',
      'a red hotspot that nobody judged',
      withLine({ ...direct, ten_vat_tu: 'axit ', don_vi: 'Kg', ef_code: 'EF-2' }),
    ],
    ['QA-17', 'no evidence', withLine({ evidence_id: 'BC-9' })],
    ['QA-18', 'no boundary', period({ du_an: { dluc_da_danh_gia: true, dluc_kgco2e: 0 } })],
    ['QA-19', 'land that nobody looked at', period({ du_an: { ranh_gioi: 'cradle-to-gate' } })],
    [
      'QA-20',
      'what two departments have entered, each in its own unit',
      {
        ...withLine({ ten_vat_tu: 'Axit (kế toán)', ef_code: 'ef-1', don_vi: 'tấn', so_luong: 1 }),
        he_so: [factor, { ...factor, don_vi: 'tấn', gia_tri: 2000 }],
      },
    ],
  ])('%s finds %s', (code, _what, input) => expect(states(input)[code]).toMatch(/CẢNH BÁO|CHƯA ĐẠT/))

  it('take two equal lines that somebody has marked as data', () =>
    expect(states(withLine({ ten_vat_tu: 'Axit tháng 2', vai_tro: 'DU_LIEU' }))['QA-20']).toBe('ĐẠT'))

  it('take a judgement of the review register', () => {
    // A takes 1200 of the shared line and all 2000 of the direct one: 3200 / 600 kg = 5.33. Over
    // both products it is 4000 / 1000 = 4, so A is at 1.33 times with its whole emission, which is
    // red.
    const input = withLine({ ...direct, ef_code: 'EF-2' })
    const [hotspot] = chayToanBo(input).phan_tich_ra_soat.hotspot
    expect(hotspot).toMatchObject({ ma_san_pham: 'A', muc: 'DO', so_dong: 2, phat_thai: 3200 })
    // Capitals and the leading blank must not matter when a record is matched to its hotspot.
    const ra_soat = [{ ma_san_pham: 'A', tieu_de: ` ${hotspot!.tieu_de.toUpperCase()}` }]
    expect(states({ ...input, ra_soat })['QA-16']).toBe('ĐẠT')
  })
})

it('the share of what is cut off rests on counted lines of its group and unit', () => {
  const cut = { trang_thai: 'CẮT BỎ', so_luong: 100 }
  const estimate = (...more: LineInput[]) => tyLeCatBo(tinhCFP(withLine(...more)))
  expect(estimate(cut).cat_bo).toBeCloseTo(0.1, 12)
  // None of the three counts as cut off: the first group has no counted line, 'Kg' is not taken
  // for 'kg' here, and a reference line is excluded for being one.
  expect(estimate({ ...cut, nhom: 'Khác' }, { ...cut, don_vi: 'Kg' }, { ...cut, loai_dong: 'THAM_CHIEU' }).cat_bo).toBe(
    0,
  )
  expect(estimate({ so_luong: 100, trang_thai: 'CHECK' })).toMatchObject({
    cat_bo: 0,
    top_can_ra_soat: [{ ten: 'Axit (kg)', phat_thai_uoc_tinh: 200 }],
  })
})

it('errors of one line or factor add up, others partly cancel each other', () => {
  // Each line emits 2000. The errors are 600, 600 and, by the default of 40%, 800. Taken as
  // independent they give about 0.194; with the two lines of EF-1 erring together, 1200 and 800
  // give about 0.240.
  const { bat_dinh } = chayToanBo(
    period({
      he_so: [
        { ...factor, bat_dinh_pct: 30 },
        { ...factor, ma: 'EF-2', bat_dinh_pct: null },
      ],
      dong_lci: [line({ id: 1 }), line({ id: 2 }), line({ id: 3, ef_code: 'EF-2' })],
    }),
    { bat_dinh: { nguong: 0, mac_dinh_pct: 40 } },
  )
  expect(bat_dinh.bat_dinh_doc_lap).toBeCloseTo(Math.hypot(600, 600, 800) / 6000, 12)
  expect(bat_dinh.bat_dinh_tuong_quan).toBeCloseTo(Math.hypot(1200, 800) / 6000, 12)
  // A limit of 0 must be kept and not replaced by the default of 0.05.
  expect(bat_dinh).toMatchObject({
    nguong: 0,
    dat: false,
    nhom: [{ khoa: 'EF-1', bat_dinh_pct: 30 }, { bat_dinh_pct: 40 }],
  })
})

it('the lowest source speaks for a data set, until a person has scored it', () => {
  const he_so = [factor, { ...factor, ma: 'EF-2', cap_dqi: 'B – cơ sở dữ liệu thương mại' }]
  // Both data sets emit 4000, so their scores of 3 and 5 meet at 4.
  const dong_lci = [line(), line({ ef_code: 'EF-2' }), line({ nhom: 'Nước', so_luong: 2000 })]
  const scores = { thoi_gian: 1, dia_ly: 1, cong_nghe: 1, day_du: 1, tin_cay: 1 }
  expect(chayToanBo(period({ he_so, dong_lci })).chat_luong).toMatchObject({
    diem_trung_binh: 4,
    bo_du_lieu: [
      { bo_du_lieu: 'Hóa chất', so_dong: 2, tin_cay: 3, nguon_cham: 'Suy từ DQI' },
      { bo_du_lieu: 'Nước', tin_cay: 5 },
    ],
  })
  // A score stored as text has to count as a number: (1 + 5) / 2 = 3.
  const fromText = { tin_cay: '1' as unknown as number } // of another edition
  const cham_chat_luong = [{ bo_du_lieu: 'Hóa chất', ...scores, ...fromText }]
  expect(chayToanBo(period({ he_so, dong_lci, cham_chat_luong })).chat_luong).toMatchObject({
    diem_trung_binh: 3,
    bo_du_lieu: [{ nguon_cham: 'Thủ công' }, {}],
  })
})

it('each product keeps its eight most striking hotspots', () => {
  // Quantities of 100 to 111 give shares of about 0.079 to 0.088: all twelve pass the lower limit
  // of 0.03, none reaches orange. The largest share therefore leads, and the limit of eight
  // applies to each product.
  const dong_lci = Array.from({ length: 12 }, (_, at) =>
    line({ id: at, ten_vat_tu: `Vật tư ${at}`, so_luong: 100 + at }),
  )
  const { hotspot, chi_so_cuong_do } = phanTichRaSoat(tinhCFP(period({ dong_lci })))
  expect(hotspot.map((spot) => spot.ma_san_pham).join('')).toBe('AAAAAAAABBBBBBBB')
  expect(hotspot[0]).toMatchObject({ ten_vat_tu: 'Vật tư 11', muc: 'VANG' })
  expect(chi_so_cuong_do).toHaveLength(12)
})

it('an empty period gives a whole result', () => {
  const result = chayToanBo({ san_pham: [], dong_lci: [] })
  expect(result).toMatchObject({
    vet_kiem_toan: [],
    tong_hop: { tong_phat_thai: 0, cfp_binh_quan: 0 },
    bat_dinh: { bat_dinh_doc_lap: 0, nguong: 0.05, mac_dinh_pct: 20 },
    do_nhay: { bien_dong: 0.1, kich_ban: [] },
    chat_luong: { diem_trung_binh: 0, bo_du_lieu: [] },
    phan_tich_ra_soat: { hotspot: [] },
  })
  // JSON writes a NaN number as null, so the pattern looks for NaN inside texts and for
  // neighbouring nulls in lists.
  expect(JSON.stringify(result)).not.toMatch(/NaN|null,null/)
})
