// Everything in a package that would make its printed documents contradict each other or the rules.
import { SIGNING_DEPARTMENTS, CONTRACTOR_LABELS, DATED_DOCUMENTS } from '#hosomuasam/constants'
import type { Finding, ProcurementPackage, IndexEntry } from '#records/procurement'
import { sum } from '#utils/numbers'
import { currentQuotation, firmOfPrices, otherNameInQuotation } from './contractors'
import { dayFirst, ngayCanDoi } from './dates'
import { boVanBan, dateCodes, countInstalments, totalPercent, vanBanCuaGoi } from './document-sets'
import { buocCuaLoi } from './findings'
import { kiemBaoGiaDocLap, kiemChiaNho, checkInvoices } from './independence'
import { gonDaySo } from './names'
import { dinhDangSo, lamTron, asNumber } from './numbers'
import { hasContractPrices, giaTrungBinh, tinhDuToan, tinhHopDong } from './prices'
import { packageDay } from './package'
import { checkGoodsLine, lyDoPhatSinh, planYear, quyTrinhGoi } from './procedure'
import { contractDeadline } from './progress'
import { kiemYcKyThuat } from './requirement-wording'
import { approvedEstimate } from './signed-status'
import { choKy, docCho } from './signers'
import { buocHienTai, cacBuoc } from './steps'

/** A finding with its step; `isLater`: the package has not come so far yet. */
export interface StepFinding extends Finding {
  /**
   * Never above the number of steps the package has, because kiemTra caps it there.
   */
  step: number
  isLater: boolean
}
/**
 * The checks report through this callback, which kiemTra binds to its one list: `muc` is how
 * serious the finding is, `nhom` its heading, `noi` the text shown.
 */
type Add = (muc: Finding['muc'], nhom: string, noi: string) => void

const trimmed = (text: string | undefined) => (text ?? '').trim()
/**
 * A code that the table does not hold is shown as it is, so a message never lacks its subject.
 */
const nameOf = (code: string) => DATED_DOCUMENTS.find(([one]) => one === code)?.[1] ?? code

/** A price without the file that proves it. */
export function kiemDinhKem({
  items,
  bao_gia,
  tep_bg = [],
}: Pick<ProcurementPackage, 'items' | 'bao_gia' | 'tep_bg'>): Finding[] {
  // `column` counts from 0, as in `g`, `bao_gia` and `cot`; only the text shown counts from 1.
  return [0, 1, 2].flatMap((column): Finding[] => {
    // One positive price in one goods line is enough to ask for the file of that column.
    const priced = (items ?? []).some(({ g }) => asNumber(g?.[column]) > 0)
    // `cot` can name several columns, so one file may cover more than one quotation.
    if (!priced || tep_bg.some(({ cot }) => cot.includes(String(column)))) return []
    const [j, name] = [column + 1, trimmed(bao_gia?.[column]?.ten)]
    const noi =
      `Báo giá ${j}${name && ` (${name})`} đã có giá nhưng chưa đính kèm file báo giá — ` +
      `bấm 📎 ở cột báo giá ${j} (thẻ “Hàng hoá & báo giá”).`
    return [{ muc: 'luuy', nhom: 'Chứng cứ', noi }]
  })
}

/**
 * Needs only the department and the signers, so it can be asked without a whole package. The texts
 * are gathered first and all become errors at the end.
 */
export function kiemNguoiKyHdkt(g: Pick<ProcurementPackage, 'pb' | 'nguoi_ky'>): Finding[] {
  // Starts in lower case because it mostly follows a dash; the first message, where it opens a
  // sentence, capitalises it.
  const where = 'chọn ở thẻ Thông tin chung, khối Thành phần thực hiện & ký.'
  const missing: string[] = []
  if (!trimmed(docCho(g, 'tgd').ten))
    missing.push(
      'Chưa chọn lãnh đạo phê duyệt — các quyết định, tờ trình, hợp đồng sẽ trống tên người ký. ' +
        where.replace('chọn', 'Chọn'),
    )
  const main = docCho(g, 'pb')
  if (!trimmed(main.ten)) missing.push(`Phòng thực hiện chính (${main.ma}) chưa có người ký — ${where}`)
  for (const [at, { k }] of SIGNING_DEPARTMENTS.entries()) {
    const { ten, ma } = choKy(g, k)
    if (!ten) missing.push(`Phòng tham gia ký ${at + 1} (${ma}) chưa có người ký — ${where}`)
  }
  return missing.map((noi) => ({ muc: 'loi', nhom: 'Người ký', noi }))
}

/** A quotation that counts its goods otherwise than the package gives an estimate that nobody has offered. */
function kiemTongBaoGia({ items, bao_gia }: ProcurementPackage, add: Add) {
  for (const [j, head] of (bao_gia ?? []).entries()) {
    const { ten, tong = 0 } = currentQuotation(head)
    // Each line is rounded before it is added, so the sum is made of whole amounts.
    const own = sum(items.map(({ g, sl }) => lamTron(asNumber(g?.[j]) * asNumber(sl))))
    // The allowed gap grows with the quantities: a unit price rounded to a whole dong is off by up
    // to 0.5 for each unit, and 1 more is allowed for each line. Quantities of 10 and 4 allow (1 +
    // 5) + (1 + 2) = 9 dong.
    const rounded = sum(items.map(({ sl }) => 1 + asNumber(sl) / 2)) // a price has no parts of a dong
    // Without a stated total, or without prices in this column, there is nothing to compare.
    if (!tong || !own || Math.abs(own - tong) <= rounded) continue
    // Against a stated 100, a sum of 160 is an error because it exceeds 1.5 × 100, while 140 is
    // only a warning.
    const isFar = Math.max(own, tong) > 1.5 * Math.min(own, tong)
    add(
      isFar ? 'loi' : 'luuy',
      'Báo giá',
      `Báo giá ${j + 1} (${trimmed(ten)}): cộng theo dòng hàng của gói là ${dinhDangSo(own)} đ, báo giá ghi ${dinhDangSo(tong)} đ (chưa VAT) — xem lại ĐVT, số lượng, đơn giá từng dòng; gói đã đổi hàng thì đọc lại báo giá.`,
    )
  }
}

function kiemHangHoa(pack: ProcurementPackage, findings: Finding[], add: Add) {
  if (!pack.items.length) add('loi', 'Hàng hoá', 'Chưa có mặt hàng nào — thêm dòng, dán từ Excel hoặc đọc báo giá.')
  const withoutVat: number[] = []
  // The loop has to end before `withoutVat` is read: checkGoodsLine gets that list for each line,
  // and the lines in it then share one finding instead of one each.
  for (const [at, line] of pack.items.entries()) checkGoodsLine(line, at, pack, findings, withoutVat)
  if (withoutVat.length)
    add(
      'luuy',
      'Hàng hoá',
      `Mục ${gonDaySo(withoutVat)}: chưa ghi thuế suất VAT — đang tính theo mức chung của gói (${dinhDangSo(pack.vat_pct)}%).`,
    )
}

function kiemHinhThuc(pack: ProcurementPackage, add: Add) {
  const { level, name, problem } = quyTrinhGoi(pack)
  if (level === 'loi' || level === 'luuy') add(level, 'Hình thức', `${name}: ${problem}.`)
  // What follows concerns the annual plan and is asked of `chi_dinh` packages only.
  if (pack.hinh_thuc !== 'chi_dinh') return
  // A package outside the plan owes a reason, any other the number of the plan's decision. The
  // year is compared only once that number is there.
  if (pack.kh_loai === 'phat_sinh') {
    if (!lyDoPhatSinh(pack))
      add('loi', 'Hình thức', 'Gói phát sinh ngoài kế hoạch chưa có lý do — tờ trình phải nêu sự cần thiết.')
  } else if (!trimmed(pack.kh_ms?.so))
    add('loi', 'Hình thức', 'Chưa ghi số Quyết định duyệt kế hoạch mua sắm năm — tờ trình và quyết định dẫn số này.')
  else {
    // The settings hold last year's decision until somebody enters the new one.
    const [plan, own] = [planYear(pack), packageDay(pack, '').slice(0, 4)]
    // Only an earlier plan year is reported: 2024 for a package of 2025, but not 2025 or 2026. If
    // either year is empty, the condition is false and nothing is said.
    if (plan && plan < own)
      add(
        'luuy',
        'Hình thức',
        `Gói của năm ${own} mà dẫn Quyết định duyệt kế hoạch mua sắm năm ${plan} — đã có Quyết định của năm ${own} thì ghi lại số, ngày, năm; ghi cả ở ⚙ Cấu hình để gói mới tự lấy.`,
      )
  }
}

function kiemTien(pack: ProcurementPackage, add: Add) {
  const { items, vat_pct, ncc, ncc_can_kiem = [] } = pack
  // As long as no line has a contractor price the whole check is silent. From the first price on,
  // each line still without one is an error.
  if (!items.some(({ dg }) => asNumber(dg) > 0)) return
  // Beside a name that was typed over another one the tax code is still the former firm's.
  const mst = ncc_can_kiem.includes('mst') ? '' : ncc.mst
  // Without a contractor name there is nobody to compare the prices with, so `quoting` stays
  // empty.
  const quoting = trimmed(ncc.ten) && firmOfPrices(pack, { ten: ncc.ten, mst })
  if (quoting)
    add('luuy', 'Tiền', `Đơn giá nhà thầu đang là giá của ${quoting}, không phải của ${ncc.ten_thuong || ncc.ten}.`)
  for (const [at, { ten, dg, g }] of items.entries()) {
    const label = `Mục ${at + 1} (${trimmed(ten) || '…'})`
    // The line's estimate comes from its quotation prices; if it is zero, the contractor's price
    // is not compared.
    const estimate = giaTrungBinh(g)
    if (!(asNumber(dg) > 0)) add('loi', 'Tiền', `${label}: chưa có đơn giá nhà thầu.`)
    else if (estimate && asNumber(dg) > estimate)
      add(
        'luuy',
        'Tiền',
        `${label}: đơn giá nhà thầu ${dinhDangSo(dg)} cao hơn đơn giá dự toán ${dinhDangSo(estimate)}.`,
      )
  }
  // Both totals use the package's general VAT rate and the same lines, so they can be compared
  // with each other.
  const [estimate, contract] = [tinhDuToan(items, vat_pct).tc, tinhHopDong(items, vat_pct).gia]
  // A quotation that is lowered after the approval lowers the estimate here, not what was approved.
  const approved = approvedEstimate(pack)
  // The limit is the higher of today's estimate and the approved one. With 100 approved and an
  // estimate since lowered to 90, a contract of 95 passes and one of 105 is an error that names
  // 100.
  if (hasContractPrices({ items }) && estimate && contract > Math.max(estimate, approved))
    add(
      'loi',
      'Tiền',
      `Giá hợp đồng ${dinhDangSo(contract)} đ vượt giá dự toán được duyệt ${dinhDangSo(approved || estimate)} đ — thương thảo lại hoặc trình điều chỉnh dự toán.`,
    )
}

function kiemThanhToan({ hd }: ProcurementPackage, add: Add) {
  const total = totalPercent(hd.dot)
  // The sum must be exactly 100: instalments of 30 and 60 are reported as 90%.
  if (total !== 100)
    add(
      'loi',
      'Thanh toán',
      `Các đợt thanh toán cộng lại ${dinhDangSo(total)}%, không phải 100% — sửa ở điều khoản hợp đồng.`,
    )
  // A single instalment may leave its condition blank. With several, one blank is enough, and
  // however many there are they give one finding.
  if (countInstalments(hd) > 1 && hd.dot.some(({ dk }) => !trimmed(dk)))
    add('loi', 'Thanh toán', 'Có đợt thanh toán chưa ghi khi nào trả — hợp đồng sẽ trống điều kiện.')
  if (!hd.xac_nhan)
    add(
      'luuy',
      'Thanh toán',
      'Chưa chốt thời gian & cách thanh toán — đang dùng mức mặc định, bấm chọn nhanh ở thẻ Nhà thầu & hợp đồng.',
    )
}

/** What a contract prints; the short path only pays. */
function kiemNhaThau({ ncc, ncc_can_kiem = [], hinh_thuc, bao_gia }: ProcurementPackage, add: Add) {
  // Without a name the check ends here, so an empty contractor gives one finding and not one for
  // each missing detail.
  if (!trimmed(ncc.ten)) return add('loi', 'Nhà thầu', 'Chưa có tên nhà thầu — chọn từ báo giá hoặc danh bạ.')
  // The tax code is what ties the contractor to a quotation, so names are not compared while that
  // code itself waits to be confirmed.
  const quoted = !ncc_can_kiem.includes('mst') && otherNameInQuotation({ ncc, bao_gia })
  if (quoted)
    add(
      'luuy',
      'Nhà thầu',
      `Báo giá cùng mã số thuế ghi tên là “${quoted}”, không phải “${ncc.ten_thuong || ncc.ten}” — xem con dấu rồi ghi tên nhà thầu đang dùng.`,
    )
  // The short path needs only the account and the bank; the other procedures also need address,
  // tax code and representative.
  const needed = hinh_thuc === 'duoi_50' ? (['tk', 'nh'] as const) : (['dc', 'mst', 'dd', 'tk', 'nh'] as const)
  for (const key of needed)
    if (!trimmed(ncc[key]))
      add(
        'loi',
        'Nhà thầu',
        `Nhà thầu chưa có ${CONTRACTOR_LABELS[key].toLocaleLowerCase('vi')} — văn bản in ra sẽ trống.`,
      )
  // Spaces are dropped first. Ten digits, ten and three with or without a hyphen, and twelve
  // digits pass; eleven do not. An empty code is left to the loop above, which asks for it only
  // where it is needed.
  if (trimmed(ncc.mst) && !/^\d{10}(?:-?\d{3})?$|^\d{12}$/.test(ncc.mst.replace(/\s/g, '')))
    add('luuy', 'Nhà thầu', `Mã số thuế “${ncc.mst}” không đủ 10 hoặc 13 chữ số — xem lại.`)
  // Quotations don't say how a representative is addressed.
  if (hinh_thuc !== 'duoi_50' && ncc.dd_xh !== 'Bà' && /\sthị\s/iu.test((ncc.dd ?? '').normalize('NFC')))
    add('luuy', 'Nhà thầu', `Hợp đồng sẽ ghi người đại diện là “Ông ${trimmed(ncc.dd)}” — xem lại ô Ông / Bà.`)
  // The account has a finding of its own, and the next check leaves it out so that it is not
  // reported twice. An unconfirmed bank alone raises neither.
  if (ncc_can_kiem.includes('tk'))
    add('luuy', 'Nhà thầu', 'Số tài khoản nhà thầu chưa được đối chiếu — so với báo giá có dấu rồi xác nhận.')
  if (ncc_can_kiem.some((key) => key !== 'tk' && key !== 'nh'))
    add('luuy', 'Nhà thầu', 'Thông tin nhà thầu lấy từ báo giá chưa được đối chiếu — so với con dấu rồi xác nhận.')
}

function kiemSo(pack: ProcurementPackage, add: Add) {
  // Maps number, suffix and year to the name of the first document that used them.
  const seen = new Map<string, string>()
  for (const { dayCode, numberCode: code, suffix = '' } of vanBanCuaGoi(pack)) {
    // A document without a date is passed over, even if it already has a number.
    if (!dayCode || !code || !pack.ngay[dayCode]) continue
    const number = trimmed(pack.so[code])
    if (!number) {
      add('luuy', 'Số văn bản', `${nameOf(dayCode)}: đã có ngày nhưng chưa ghi số.`)
      continue
    }
    // The kind is the suffix up to its first hyphen: "/TTr-KHVT" would give "/TTr". A number typed
    // as "31/TTr" then splits to "31", which differs from what was typed and is reported.
    const [kind = ''] = suffix.split('-')
    // Splitting by an empty kind would cut the number into single characters, so without a suffix
    // the number is taken whole.
    const [own = ''] = kind ? number.split(kind) : [number]
    if (own !== number)
      add('loi', 'Số văn bản', `${nameOf(dayCode)}: phần “${kind}…” được in sẵn sau số — chỉ ghi “${own}”.`)
    // Each series counts by the year.
    const key = `${number}|${suffix}|${pack.ngay[dayCode].slice(0, 4)}`
    // The first holder stays in the map, so a third document with the same number is reported
    // against the first one too.
    const other = seen.get(key)
    if (other) add('loi', 'Số văn bản', `${nameOf(dayCode)} trùng số ${number} với ${other}.`)
    else seen.set(key, nameOf(dayCode))
  }
}

function kiemNgay(pack: ProcurementPackage, add: Add) {
  const { ngay, tm, yc_han } = pack
  for (const { name, from, to } of ngayCanDoi(pack, undefined, dateCodes(pack)))
    add('loi', 'Ngày', `${name} ghi ngày ${dayFirst(from)} — sớm nhất phải là ${dayFirst(to)} theo văn bản đứng trước.`)
  // Days are compared as text, which works because they begin with the year. A deadline on the day
  // of the invitation itself passes.
  if (ngay.tm && pack.hinh_thuc !== 'duoi_50') {
    if (!tm.han) add('loi', 'Ngày', 'Chưa ghi Hạn nhận báo giá — thư mời sẽ trống hạn chót.')
    else if (tm.han < ngay.tm)
      add('loi', 'Ngày', `Hạn nhận báo giá ${dayFirst(tm.han)} trước ngày thư mời ${dayFirst(ngay.tm)}.`)
  }
  // A day left over in `ngay.yc` does not count when the package's set has no such document.
  if (ngay.yc && boVanBan(pack).some((paper) => paper.dayCode === 'yc')) {
    if (!yc_han) add('loi', 'Ngày', 'Chưa ghi Hạn phản hồi của nhà thầu — bản yêu cầu sẽ trống hạn.')
    else if (yc_han < ngay.yc)
      add('loi', 'Ngày', `Hạn phản hồi ${dayFirst(yc_han)} trước ngày gửi yêu cầu ${dayFirst(ngay.yc)}.`)
  }
  const due = dateCodes(pack).includes('nt') && contractDeadline(pack) // the short path has no contract
  // Acceptance on the last day is still in time; only a later day is reported.
  if (due && ngay.nt && ngay.nt > due.day)
    add(
      'luuy',
      'Ngày',
      `${nameOf('nt')} ngày ${dayFirst(ngay.nt)} sau hạn thực hiện ${dayFirst(due.day)} — cần phụ lục gia hạn hoặc giải trình chậm.`,
    )
}

export interface CheckContext {
  /**
   * Handed, together with the index, to the checks that look at other packages.
   */
  id: string
  /** What is known of the other packages. */
  packageIndex: IndexEntry[]
  /**
   * Passed in and not read from a clock here, so the caller decides which moment the package is
   * judged at.
   */
  now: string
  /** Findings of other subjects. */
  furtherFindings?: Finding[]
}

/**
 * Runs the checks in a fixed order, which is also the order of the result, and only then gives
 * each finding its step. Nothing is sorted or merged afterwards.
 */
export function kiemTra(
  pack: ProcurementPackage,
  { id, packageIndex, now, furtherFindings = [] }: CheckContext,
): StepFinding[] {
  // Filled in two ways: through `add`, and by helpers whose returned findings are pushed.
  // kiemHangHoa also hands the list itself on to checkGoodsLine.
  const findings: Finding[] = []
  const add: Add = (muc, nhom, noi) => findings.push({ muc, nhom, noi })
  const isShort = pack.hinh_thuc === 'duoi_50'
  if (!trimmed(pack.ten_goi)) add('loi', 'Văn bản', 'Chưa có tên gói thầu — mọi văn bản sẽ trống tên gói.')
  kiemHangHoa(pack, findings, add)
  kiemTongBaoGia(pack, add)
  findings.push(...kiemYcKyThuat(pack))
  kiemHinhThuc(pack, add)
  // `tap` switches off both comparisons with the package index.
  if (!pack.tap) findings.push(...kiemChiaNho(pack, id, packageIndex, now), ...checkInvoices(pack, id, packageIndex))
  findings.push(...kiemBaoGiaDocLap(pack), ...kiemDinhKem(pack))
  // The short path skips contract prices and instalments. The checks after this block run for both
  // paths and make their own exceptions.
  if (!isShort) {
    kiemTien(pack, add)
    kiemThanhToan(pack, add)
  }
  kiemNhaThau(pack, add)
  kiemSo(pack, add)
  kiemNgay(pack, add)
  findings.push(...kiemNguoiKyHdkt(pack), ...furtherFindings)

  const steps = cacBuoc(pack)
  // Whoever dates the contract has come to it, though a quotation's file is still missing; so has who takes prices in.
  const dated = steps.filter(({ documents }) => documents.some(({ dayCode }) => dayCode && trimmed(pack.ngay[dayCode])))
  const isQuoted = pack.items.some(({ g }) => (g ?? []).some((price) => asNumber(price) > 0))
  // The furthest sign of progress wins. With the current step at 1, prices entered and a dated
  // document in step 4, `reached` is 4: a finding of step 4 is due now, one of step 5 is later.
  const reached = Math.max(buocHienTai(steps), isQuoted ? 2 : 1, ...dated.map(({ number }) => number))
  // Copies each finding, so those passed in as `furtherFindings` are not changed.
  return findings.map((finding) => {
    const step = Math.min(buocCuaLoi(finding), steps.length) // the short path has only three
    return { ...finding, step, isLater: step > reached }
  })
}
