// What keeps a read letter from being accepted, and what the clerk should know about it.
import type { SupplySession } from '#records/supplies'
import { addDays, dayOf } from '#utils/dates'
import type { Comparison, LetterLine } from './matching'
import { docNgayVN, type Reading } from './reading'

export interface Check {
  /** "blocks" blocks the acceptance, "informs" only informs. */
  kind: 'blocks' | 'informs'
  text: string
}

/**
 * For the three order fields an empty string means that nothing was found; any other text blocks
 * and is quoted in the message.
 */
export interface CheckedLetter {
  reading: Reading
  /** The matched department's name. */
  department: string
  /**
   * Dropped lines stay in this list with their flag set, because the checks count them as well as
   * the kept ones.
   */
  lines: readonly (LetterLine & { isDropped: boolean })[]
  /** Code of the order that already holds this file, or "trong lô này". */
  orderOfFile: string
  /** The same for the letter's number. */
  orderOfNumber: string
  /** Code of the order on whose registration code another letter was accepted. */
  orderOfCode: string
  /**
   * Null gives no message about differences, just as a comparison without any does.
   */
  comparison: Comparison | null
  /** Typed by the clerk. */
  isTyped?: boolean
}

/**
 * Both limits are inclusive. For a session from 1 to 28 February 2026, letters dated 1 January to
 * 31 May 2026 pass without a remark.
 */
const DAYS_BEFORE = 31
const DAYS_AFTER = 92

/**
 * Results keep the order of the calls below, blocking ones first, and the tests rely on that
 * order. Nothing passed in is changed.
 */
export function canhBaoVanBan(letter: CheckedLetter, session?: Pick<SupplySession, 'name' | 'startDate' | 'endDate'>) {
  const { reading, department, lines, orderOfFile, orderOfNumber, orderOfCode, comparison } = letter
  const checks: Check[] = []
  // Any truthy value counts, so callers pass codes and counts directly: '' and 0 add nothing.
  const block = (when: unknown, text: string) => when && checks.push({ kind: 'blocks', text })
  const tell = (when: unknown, text: string) => when && checks.push({ kind: 'informs', text })
  const kept = lines.filter(({ isDropped }) => !isDropped)
  const dropped = lines.length - kept.length
  const unknown = kept.filter(({ productId }) => !productId).length
  // A fraction such as 1.5 is refused, and so is 0, which is also what the reader makes of an
  // unclear quantity like "5 ram".
  const uncounted = kept.filter(({ sl }) => !Number.isInteger(sl) || sl < 1).length

  block(orderOfFile, `Tệp này đã được nhận trước đó (đơn ${orderOfFile})`)
  block(orderOfNumber, `Số văn bản "${reading.so_van_ban}" đã nhận ở đơn ${orderOfNumber}`)
  block(orderOfCode, `Đơn ${orderOfCode} đã nhận văn bản ký trước đó — không nhận lần thứ hai`)
  block(!reading.co_duyet_lanh_dao, 'Chưa thấy chữ ký duyệt của Tổng Giám đốc / Phó TGĐ')
  block(
    !reading.mat_hang.length,
    letter.isTyped ? 'Chưa có dòng hàng — chọn đơn đăng ký, hoặc thêm dòng' : 'AI không đọc được dòng hàng nào',
  )
  block(!department, `Chưa xác định đơn vị (văn bản ghi "${reading.don_vi || '?'}") — chọn đơn vị`)
  // The test on lines.length keeps this message away from a letter that never had lines.
  block(
    lines.length && !kept.length,
    'Đã bỏ hết các dòng hàng — không còn gì để nhận (bấm "Bỏ tệp này" nếu văn bản không phải VPP)',
  )
  block(
    unknown,
    `${unknown} dòng hàng chưa khớp danh mục — chọn sản phẩm, "Ngoài danh mục", hoặc "Bỏ dòng" nếu không phải VPP`,
  )
  block(uncounted, `${uncounted} dòng hàng chưa có số lượng nguyên — sửa số lượng theo văn bản`)
  tell(dropped, `Văn thư đã bỏ ${dropped} dòng không phải VPP — các dòng này không đưa vào đơn`)
  tell(reading.loai_de_nghi === 'photo_in_an', 'Đề nghị photo / in ấn — không phải mua VPP')
  tell(!reading.so_van_ban && !reading.ma_dk, 'Văn bản không có số và không có mã đăng ký của app')
  // The date remark needs the letter's day and both ends of the session; if one of them is missing
  // it is left out.
  const day = docNgayVN(reading.ngay_van_ban)
  const [start, end] = [dayOf(session?.startDate), dayOf(session?.endDate)]
  tell(
    day && start && end && (day < addDays(start, -DAYS_BEFORE) || day > addDays(end, DAYS_AFTER)),
    `Ngày văn bản ${reading.ngay_van_ban} nằm xa thời gian đợt "${session?.name}"`,
  )
  const { changed = [], added = [], missing = [] } = comparison ?? {}
  // One entry per product, changed ones first, for example "Bút đỏ 1 → 4". Unchanged products are
  // not listed.
  const differing = [
    ...changed.map(({ ten, ordered, signed }) => `${ten} ${ordered} → ${signed}`),
    ...added.map(({ ten, sl }) => `thêm ${ten} ${sl}`),
    ...missing.map(({ ten, sl }) => `không có ${ten} ${sl}`),
  ]
  tell(
    differing.length,
    `Văn bản ký khác đơn đã đăng ký ${differing.length} dòng — app lấy theo VĂN BẢN ĐÃ KÝ (${differing.join('; ')})`,
  )
  return checks
}
