// What keeps a read letter from being accepted, and what the clerk should know about it.
import type { SupplySession } from '#records/supplies'
import { addDays, dayOf } from '#utils/dates'
import type { Comparison, LetterLine } from './matching'
import { docNgayVN, type Reading } from './reading'

export interface Check {
  /** "chan" blocks the acceptance, "luu-y" only informs. */
  muc: 'chan' | 'luu-y'
  text: string
}

export interface CheckedLetter {
  kq: Reading
  /** The matched department's name. */
  donVi: string
  dong: readonly (LetterLine & { bo: boolean })[]
  /** Code of the order that already holds this file, or "trong lô này". */
  trungTep: string
  /** The same for the letter's number. */
  trungSo: string
  /** Code of the order on whose registration code another letter was accepted. */
  trungMa: string
  soSanh: Comparison | null
  /** Typed by the clerk. */
  tay?: boolean
}

const DAYS_BEFORE = 31
const DAYS_AFTER = 92

export function canhBaoVanBan(letter: CheckedLetter, session?: Pick<SupplySession, 'name' | 'startDate' | 'endDate'>) {
  const { kq, donVi, dong, trungTep, trungSo, trungMa, soSanh } = letter
  const checks: Check[] = []
  const block = (when: unknown, text: string) => when && checks.push({ muc: 'chan', text })
  const tell = (when: unknown, text: string) => when && checks.push({ muc: 'luu-y', text })
  const kept = dong.filter(({ bo }) => !bo)
  const dropped = dong.length - kept.length
  const unknown = kept.filter(({ productId }) => !productId).length
  const uncounted = kept.filter(({ sl }) => !Number.isInteger(sl) || sl < 1).length

  block(trungTep, `Tệp này đã được nhận trước đó (đơn ${trungTep})`)
  block(trungSo, `Số văn bản "${kq.so_van_ban}" đã nhận ở đơn ${trungSo}`)
  block(trungMa, `Đơn ${trungMa} đã nhận văn bản ký trước đó — không nhận lần thứ hai`)
  block(!kq.co_duyet_lanh_dao, 'Chưa thấy chữ ký duyệt của Tổng Giám đốc / Phó TGĐ')
  block(
    !kq.mat_hang.length,
    letter.tay ? 'Chưa có dòng hàng — chọn đơn đăng ký, hoặc thêm dòng' : 'AI không đọc được dòng hàng nào',
  )
  block(!donVi, `Chưa xác định đơn vị (văn bản ghi "${kq.don_vi || '?'}") — chọn đơn vị`)
  block(
    dong.length && !kept.length,
    'Đã bỏ hết các dòng hàng — không còn gì để nhận (bấm "Bỏ tệp này" nếu văn bản không phải VPP)',
  )
  block(
    unknown,
    `${unknown} dòng hàng chưa khớp danh mục — chọn sản phẩm, "Ngoài danh mục", hoặc "Bỏ dòng" nếu không phải VPP`,
  )
  block(uncounted, `${uncounted} dòng hàng chưa có số lượng nguyên — sửa số lượng theo văn bản`)
  tell(dropped, `Văn thư đã bỏ ${dropped} dòng không phải VPP — các dòng này không đưa vào đơn`)
  tell(kq.loai_de_nghi === 'photo_in_an', 'Đề nghị photo / in ấn — không phải mua VPP')
  tell(!kq.so_van_ban && !kq.ma_dk, 'Văn bản không có số và không có mã đăng ký của app')
  const day = docNgayVN(kq.ngay_van_ban)
  const [start, end] = [dayOf(session?.startDate), dayOf(session?.endDate)]
  tell(
    day && start && end && (day < addDays(start, -DAYS_BEFORE) || day > addDays(end, DAYS_AFTER)),
    `Ngày văn bản ${kq.ngay_van_ban} nằm xa thời gian đợt "${session?.name}"`,
  )
  const { khac = [], them = [], thieu = [] } = soSanh ?? {}
  const differing = [
    ...khac.map(({ ten, slDon, slVB }) => `${ten} ${slDon} → ${slVB}`),
    ...them.map(({ ten, sl }) => `thêm ${ten} ${sl}`),
    ...thieu.map(({ ten, sl }) => `không có ${ten} ${sl}`),
  ]
  tell(
    differing.length,
    `Văn bản ký khác đơn đã đăng ký ${differing.length} dòng — app lấy theo VĂN BẢN ĐÃ KÝ (${differing.join('; ')})`,
  )
  return checks
}
