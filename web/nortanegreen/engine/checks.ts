// The checks that close every calculation.
import type { EvidenceFile } from '#records/carbon'
import { showNumber } from '#utils/numbers'
import { CHECKS, type CheckText, GOOD_ENOUGH, WITH_EVIDENCE } from './check-texts'
import { LIMITS, LINE_STATES } from './constants'
import { type CutOff, tyLeCatBo } from './cut-off'
import type { QualityResult } from './data-quality'
import { laNongTruong, DETAILED_ELSEWHERE, LINE_ROLES } from './double-counting'
import { chuanHoaMa, FACTOR_PROBLEMS } from './emission-factors'
import { type FootprintResult, NO_RECEIVING_PRODUCT, lineName, type TrailEntry } from './footprint'
import { hotspotKey, type ReviewResult } from './hotspots'
import type { EngineInput } from './input'
import type { SensitivityResult } from './sensitivity'
import type { UncertaintyResult } from './uncertainty'

/**
 * States are compared by these exact strings, and the first and third also serve as the overall
 * conclusion.
 */
export const PASSED = 'ĐẠT'
export const WARNING = 'CẢNH BÁO'
export const FAILED = 'CHƯA ĐẠT'

type State = typeof PASSED | typeof WARNING | typeof FAILED

export interface Check extends CheckText {
  ma: string
  gia_tri: string
  trang_thai: State
  /** What to do in this period, with the lines at fault. */
  khac_phuc: string
}

/**
 * Each check has exactly one state, so `dat`, `canh_bao` and `khong_dat` add up to `tong_so`.
 */
export interface CheckResult {
  tom_tat: { ket_luan: string; tong_so: number; dat: number; canh_bao: number; khong_dat: number }
  danh_sach: Check[]
}

export interface Analyses {
  bat_dinh: UncertaintyResult
  do_nhay: SensitivityResult
  chat_luong: QualityResult
  ra_soat: ReviewResult
}

interface Findings extends Analyses {
  result: FootprintResult
  input: EngineInput
  cutOff: CutOff
}

/**
 * A measure that passes leaves out the third item, and `chayKiemTra` then fills in that nothing
 * needs doing.
 */
type Measured = [gia_tri: string, trang_thai: State, khac_phuc?: string]

const percent = (share: number, decimals = 2) => `${showNumber(share * 100, decimals)} %`
const lines = (count: number) => `${showNumber(count)} dòng`

/** The first names and how many follow: a period may have hundreds. */
function listed(names: readonly string[]) {
  // Repeats go first, since a line shared among products brings its name once for each. Seven
  // distinct names give five and "và 2 mục khác".
  const distinct = [...new Set(names)]
  const more = distinct.length - 5
  return distinct.slice(0, 5).join(', ') + (more > 0 ? ` và ${more} mục khác` : '')
}

/** One entry for each source line that was excluded for one of these reasons. */
const excludedFor = (result: FootprintResult, ...reasons: (string | null)[]) => [
  ...new Map(
    result.vet_kiem_toan
      .filter((entry) => !entry.duoc_tinh && reasons.includes(entry.ly_do_loai))
      .map((entry) => [entry.id_dong_nguon ?? entry.audit_id, entry]),
  ).values(),
]

/** A check that passes while no source line was excluded for these reasons. */
const noneExcluded =
  (state: State, advice: string, ...reasons: string[]) =>
  ({ result }: Findings): Measured => {
    const found = excludedFor(result, ...reasons)
    // The count is of source lines, while `listed` merges equal names, so it can exceed the number
    // of names shown.
    return found.length
      ? [lines(found.length), state, `${advice}: ${listed(found.map(lineName))}.`]
      : [lines(0), PASSED]
  }

/**
 * Two departments that each enter the same bill: one factor, site and products, and the same emission, in whatever unit.
 * Whoever marks a line as data means it.
 */
function enteredTwice({ vet_kiem_toan }: FootprintResult, { dong_lci }: EngineInput) {
  const meant = new Set(dong_lci.filter(({ vai_tro }) => vai_tro === LINE_ROLES.DU_LIEU).map(({ id }) => id))
  // The trail holds one entry for each product's share, so the shares are first added up again
  // into one record per source line. Comparing single shares would report the same pair once for
  // every product.
  const sources = new Map<unknown, { entry: TrailEntry; products: unknown[]; emission: number }>()
  for (const entry of vet_kiem_toan) {
    // Lines without emission are left out, or all empty lines of one site and factor would look
    // like copies of each other.
    if (!(entry.phat_thai > 0) || meant.has(entry.id_dong_nguon)) continue
    const key = entry.id_dong_nguon ?? entry.audit_id
    const source = sources.get(key) ?? { entry, products: [], emission: 0 }
    source.products.push(entry.ma_san_pham)
    source.emission += entry.phat_thai
    sources.set(key, source)
  }
  const seen = new Set<string>()
  return [...sources.values()].flatMap(({ entry, products, emission }) => {
    const { lop, dia_diem, ef_code } = entry
    // Six significant digits absorb rounding from different units: 1234.5671 and 1234.5674 both
    // become 1234.57. The products are compared in trail order, and quantity and unit stay out of
    // the key.
    const key = [laNongTruong(lop), dia_diem, chuanHoaMa(ef_code), ...products, emission.toPrecision(6)].join('|')
    // The first of a group is kept and only its followers are reported, so three equal lines give
    // two findings.
    if (seen.has(key)) return entry
    seen.add(key)
    return []
  })
}

const MEASURES: Record<keyof typeof CHECKS, (findings: Findings) => Measured> = {
  'QA-01'({ input: { san_pham } }) {
    const codes = san_pham.map(({ ma }) => ma)
    // `indexOf` finds the first holder of a code, so with A, B, A only the last is wrong. The
    // negated comparison also catches an output that is missing or not a number.
    const wrong = san_pham.filter(({ ma, san_luong_kg }, at) => codes.indexOf(ma) !== at || !((san_luong_kg ?? 0) > 0))
    // This has to come before the next test, because an empty list contains nothing wrong and
    // would pass.
    if (!san_pham.length) return ['0 sản phẩm', FAILED, 'Thêm sản phẩm và sản lượng của kỳ.']
    if (!wrong.length) return [`${san_pham.length} sản phẩm`, PASSED]
    return [`${wrong.length} sản phẩm sai`, FAILED, `Sửa sản lượng hoặc mã của: ${listed(wrong.map(({ ma }) => ma))}.`]
  },

  'QA-02'({ result: { phan_bo } }) {
    // Ratios are binary fractions whose sum may miss 1 by a hair, hence a tolerance instead of
    // equality.
    const right = Math.abs(phan_bo.tong_ty_le - 1) <= LIMITS.SAI_LECH_TUYET_DOI
    const value = percent(phan_bo.tong_ty_le)
    return right ? [value, PASSED] : [value, FAILED, 'Kiểm tra sản lượng và mã sản phẩm.']
  },

  'QA-03'({ result }) {
    // Adds the shares of each counted line together again, to be held against the quantity it
    // started from.
    const shares = new Map<unknown, { entry: TrailEntry; quantity: number }>()
    for (const entry of result.vet_kiem_toan) {
      if (!entry.duoc_tinh) continue
      const key = entry.id_dong_nguon ?? entry.audit_id
      const sum = shares.get(key) ?? { entry, quantity: 0 }
      sum.quantity += entry.so_luong_phan_bo
      shares.set(key, sum)
    }
    const lost = [...shares.values()].filter(({ entry, quantity }) => {
      // An empty quantity counts as 0, just as `chia` treats it, so it isn't reported as lost
      // here; QA-10 reports it.
      const source = Number.isFinite(entry.so_luong_nguon) ? entry.so_luong_nguon! : 0
      // The tolerance grows with the line. For a source of 0 it is 0, and any allocated quantity
      // is then a deviation.
      return Math.abs(quantity - source) > Math.abs(source) * LIMITS.SAI_LECH_TUONG_DOI
    })
    if (!lost.length) return [lines(0), PASSED]
    return [lines(lost.length), FAILED, `Phân bổ lại: ${listed(lost.map(({ entry }) => lineName(entry)))}.`]
  },

  'QA-04'({ result }) {
    const known = new Set<string | null>(result.san_pham.map(({ ma }) => ma))
    const outside = result.vet_kiem_toan.filter((entry) => entry.duoc_tinh && !known.has(entry.ma_san_pham))
    // Absolute values keep a negative emission from cancelling a positive one and hiding both.
    const emission = outside.reduce((sum, entry) => sum + Math.abs(entry.phat_thai), 0)
    const value = `${showNumber(emission, 2)} kgCO₂e`
    if (emission <= LIMITS.SAI_LECH_TUYET_DOI) return [value, PASSED]
    return [value, FAILED, `Gắn lại sản phẩm cho: ${listed(outside.map(lineName))}.`]
  },

  'QA-05': noneExcluded(FAILED, 'Bổ sung hệ số cho', FACTOR_PROBLEMS.THIEU_EF, FACTOR_PROBLEMS.EF_CHUA_CO_GIA_TRI),

  'QA-06': noneExcluded(
    FAILED,
    'Sửa đơn vị hoặc mã EF của',
    FACTOR_PROBLEMS.LECH_DON_VI,
    FACTOR_PROBLEMS.TRUNG_MA_EF_DON_VI,
  ),

  'QA-07': noneExcluded(WARNING, 'Thu thập hệ số cho', LINE_STATES.CHO_EF),

  'QA-08': noneExcluded(FAILED, 'Chọn sản phẩm cho', NO_RECEIVING_PRODUCT),

  'QA-09'({ result }) {
    const orphans = result.chong_trung.filter((warning) => warning.ly_do === DETAILED_ELSEWHERE)
    if (!orphans.length) return [lines(0), PASSED]
    return [lines(orphans.length), WARNING, `Gắn sản phẩm cho: ${listed(orphans.map(lineName))}.`]
  },

  'QA-10'({ result }) {
    // An entered 0 is finite and passes; only a quantity that is absent or not a number is found.
    const empty = result.vet_kiem_toan.filter((entry) => entry.duoc_tinh && !Number.isFinite(entry.so_luong_nguon))
    const count = new Set(empty.map((entry) => entry.id_dong_nguon ?? entry.audit_id)).size
    return count ? [lines(count), WARNING, `Nhập số lượng cho: ${listed(empty.map(lineName))}.`] : [lines(0), PASSED]
  },

  'QA-11': ({ cutOff }) =>
    cutOff.cat_bo <= LIMITS.LOAI_TRU_TOI_DA
      ? [percent(cutOff.cat_bo), PASSED]
      : [percent(cutOff.cat_bo), FAILED, 'Đưa các dòng cắt bỏ lớn nhất trở lại CFP.'],

  'QA-12'({ cutOff: { can_ra_soat, top_can_ra_soat } }) {
    if (!(can_ra_soat > 0)) return [percent(0), PASSED]
    const largest = top_can_ra_soat.map(({ ten, ty_le }) => `${ten} ${percent(ty_le)}`).join(', ')
    // Any share above 0 warns, and beyond the limit that QA-11 uses for cut-offs it fails.
    const state = can_ra_soat > LIMITS.LOAI_TRU_TOI_DA ? FAILED : WARNING
    return [percent(can_ra_soat), state, `Rà soát trước: ${largest}.`]
  },

  'QA-13'({ bat_dinh }) {
    const value = `${percent(bat_dinh.bat_dinh_doc_lap)} / ${percent(bat_dinh.nguong)}`
    if (bat_dinh.dat) return [value, PASSED]
    // Sorted on a copy, because `sort` works in place and would reorder the groups inside the
    // uncertainty result.
    const [largest] = [...bat_dinh.nhom].sort((one, other) => other.sai_so - one.sai_so)
    return [value, FAILED, `Giảm độ không đảm bảo, trước hết của ${largest?.khoa ?? 'các hệ số lớn'}.`]
  },

  'QA-14'({ chat_luong }) {
    const value = `${showNumber(chat_luong.diem_trung_binh, 2)}/5`
    if (chat_luong.diem_trung_binh >= GOOD_ENOUGH) return [value, PASSED]
    const weak = chat_luong.bo_du_lieu.filter((set) => set.diem_trung_binh < GOOD_ENOUGH)
    const advice = weak.length ? `Cải thiện: ${listed(weak.map((set) => set.bo_du_lieu))}.` : 'Chưa có dữ liệu để chấm.'
    return [value, WARNING, advice]
  },

  'QA-15'({ do_nhay, chat_luong }) {
    const weak = new Set(
      chat_luong.bo_du_lieu.filter((set) => set.diem_trung_binh < GOOD_ENOUGH).map((set) => set.bo_du_lieu),
    )
    const found = [...new Set(do_nhay.kich_ban.filter(({ nhan }) => nhan === 'CAO').map(({ tac_nhan }) => tac_nhan))]
    // The two analyses meet by name alone: a sensitive group counts only if a weak data set bears
    // exactly the same name.
    const names = found.filter((name) => weak.has(name))
    return names.length
      ? [`${names.length} nhóm`, WARNING, `Nâng chất lượng dữ liệu của: ${listed(names)}.`]
      : ['0 nhóm', PASSED]
  },

  'QA-16'({ ra_soat, input }) {
    // Any record for the same product and title settles a hotspot, whatever it concludes.
    // `hotspotKey` must build both sides, or they wouldn't match.
    const judged = new Set((input.ra_soat ?? []).map((record) => hotspotKey(record.ma_san_pham, record.tieu_de)))
    const open = ra_soat.hotspot.filter(
      ({ muc, ma_san_pham, tieu_de }) => muc === 'DO' && !judged.has(hotspotKey(ma_san_pham, tieu_de)),
    )
    if (!open.length) return [lines(0), PASSED]
    const names = open.map(({ ma_san_pham, tieu_de }) => `${ma_san_pham}: ${tieu_de}`)
    return [lines(open.length), WARNING, `Xác minh: ${listed(names)}.`]
  },

  'QA-17'({ result, input }) {
    const files = new Set((input.tep_dinh_kem as Partial<EvidenceFile>[] | undefined)?.map((one) => one.bang_chung_id))
    // Evidence counts once it has a document reference that isn't blank or at least one attached
    // file; a bare entry proves nothing.
    const proven = (input.bang_chung ?? []).filter(({ id, chung_tu }) => chung_tu?.trim() || files.has(id))
    const known = new Set<string | null>(proven.map(({ ma }) => ma))
    const counted = result.vet_kiem_toan.filter((entry) => entry.phat_thai > 0)
    const emission = (of: TrailEntry[]) => of.reduce((sum, entry) => sum + entry.phat_thai, 0)
    // Largest emission first, since `listed` names only the first five.
    const bare = counted
      .filter((entry) => !known.has(entry.evidence_id))
      .sort((one, other) => other.phat_thai - one.phat_thai)
    // With 80 of 1000 kg bare the share is 0.92 and warns; with 40 it is 0.96 and passes. Without
    // emission there is nothing to prove, and the division by zero is avoided.
    const share = counted.length ? 1 - emission(bare) / emission(counted) : 1
    if (share >= WITH_EVIDENCE) return [percent(share), PASSED]
    return [percent(share), WARNING, `Bổ sung bằng chứng cho: ${listed(bare.map(lineName))}.`]
  },

  'QA-18'({ input }) {
    const unexplained = (input.mo_dun_ranh_gioi ?? []).filter(({ bao_gom, mo_ta }) => bao_gom === 0 && !mo_ta?.trim())
    // A missing boundary is reported first, so modules without a reason show up only after it has
    // been written.
    if (!input.du_an?.ranh_gioi?.trim()) return ['Chưa khai báo', WARNING, 'Ghi ranh giới hệ thống của kỳ báo cáo.']
    if (!unexplained.length) return ['Đã khai báo', PASSED]
    return [`${unexplained.length} mô-đun`, WARNING, `Ghi lý do loại trừ: ${listed(unexplained.map(({ ma }) => ma))}.`]
  },

  'QA-19'({ result }) {
    const { dluc_da_danh_gia, bien_doi_dat } = result.tong_hop.theo_nguon
    if (!dluc_da_danh_gia) return ['Chưa đánh giá', WARNING, 'Đánh giá thay đổi sử dụng đất của các vườn trong kỳ.']
    // Null means that no amount was given, whereas 0 is a valid finding and passes. A test for
    // falsy values would confuse the two.
    if (bien_doi_dat === null) return ['Thiếu số liệu', WARNING, 'Ghi lượng phát thải, hoặc 0 khi không phát sinh.']
    return [`${showNumber(bien_doi_dat, 0)} kgCO₂e`, PASSED]
  },

  'QA-20'({ result, input }) {
    const twice = enteredTwice(result, input)
    return twice.length
      ? [lines(twice.length), WARNING, `Đối chiếu chứng từ, bỏ bản thừa của: ${listed(twice.map(lineName))}.`]
      : [lines(0), PASSED]
  },
}

export function chayKiemTra(result: FootprintResult, data: EngineInput, analyses: Analyses): CheckResult {
  // The cut-off shares are worked out once here, for QA-11 and QA-12 together.
  const findings: Findings = { ...analyses, result, input: data, cutOff: tyLeCatBo(result) }
  const danh_sach = (Object.keys(CHECKS) as (keyof typeof CHECKS)[]).map((code): Check => {
    const [gia_tri, trang_thai, khac_phuc = 'Không cần xử lý.'] = MEASURES[code](findings)
    return { ma: code, ...CHECKS[code], gia_tri, trang_thai, khac_phuc }
  })
  const count = (state: State) => danh_sach.filter((check) => check.trang_thai === state).length
  const canh_bao = count(WARNING)
  const khong_dat = count(FAILED)
  // One failure outweighs any number of warnings: 17 passed, 2 warnings and 1 failure conclude as
  // failed, and 18 passed with 2 warnings as passed with warnings.
  const ket_luan = khong_dat ? FAILED : canh_bao ? 'ĐẠT CÓ CẢNH BÁO' : PASSED
  return { tom_tat: { ket_luan, tong_so: danh_sach.length, dat: count(PASSED), canh_bao, khong_dat }, danh_sach }
}
