// What complaints and nonconforming work need before they can be closed, and who may look into them.
import type { Complaint, Decision, NonconformingWork } from '#records/laboratory-registers'
import type { SharedFields, SharedStatus } from '#records/shared-register'
import { lacking } from '#chatluong/frame/core/lacking'

export const KN_TT = [
  ['moi', 'Mới ghi nhận', 'info'],
  ['dieutra', 'Đang điều tra', 'warn'],
  ['dathongbao', 'Đã thông báo kết quả', 'warn'],
  ['dong', 'Đã đóng', 'ok'],
] as const
export const KP_TT = [
  ['moi', 'Mới ghi nhận', 'info'],
  ['xuly', 'Đang xử lý', 'warn'],
  ['dong', 'Đã đóng', 'ok'],
] as const
export const KENH = [
  ['tructiep', 'Trực tiếp'],
  ['dienthoai', 'Điện thoại'],
  ['email', 'Email'],
  ['congvan', 'Công văn'],
  ['khac', 'Khác'],
] as const
export const KP_CONGDOAN = [
  ['nhanmau', 'Nhận mẫu, soạn mẫu'],
  ['thunghiem', 'Thử nghiệm'],
  ['thietbi', 'Thiết bị'],
  ['moitruong', 'Điều kiện môi trường'],
  ['baocao', 'Tính toán, báo cáo kết quả'],
  ['khac', 'Khác'],
] as const

/** "KHN-2026-008/PTN": the eighth of "KHN-2026-". */
export function placeOfNumber({ so = '' }: { so?: string }): [series: string, number: number] | undefined {
  const [, series, number] = /^(K(?:HN|PH)-\d{4}-)(\d+)/.exec(so) ?? []
  return series ? [series, Number(number)] : undefined
}

/** "KHN-2026-008": the highest number of the year, and one. A suffix is not part of the number. */
export function nextRecordNumber(
  prefix: 'KHN' | 'KPH',
  records: readonly { so?: string }[],
  year: number,
  suffix = '',
) {
  const start = `${prefix}-${year}-`
  const numbers = records
    .map((one) => placeOfNumber(one) ?? [])
    .map(([series, number = 0]) => (series === start ? number : 0))
  return `${start}${String(Math.max(0, ...numbers) + 1).padStart(3, '0')}${suffix}`
}

const plain = (name = '') => name.trim().toLowerCase()

/** Whoever looks into a complaint, and approves what came of it, has no part in the work. '' when that holds. */
export function notIndependent({ nguoiDieuTra, nguoiThucHien, nguoiPheDuyet }: Complaint) {
  const investigator = plain(nguoiDieuTra)
  if (!investigator) return ''
  if (investigator === plain(nguoiThucHien)) return 'Người điều tra trùng với người đã thực hiện công việc bị khiếu nại'
  if (investigator === plain(nguoiPheDuyet))
    return 'Người điều tra cũng là người phê duyệt kết quả — cần một người khác xem xét'
  return ''
}

export function complaintLacks(one: Complaint): string[] {
  const { ngayNhan, noiDung, thuocTrachNhiem, trangThai } = one
  const missing = lacking([
    [ngayNhan, 'ngày tiếp nhận'],
    [noiDung, 'nội dung khiếu nại'],
  ])
  if (thuocTrachNhiem === false) return missing
  if (thuocTrachNhiem !== true) return [...missing, 'kết luận có thuộc trách nhiệm của phòng hay không']
  const told = trangThai === 'dathongbao' || trangThai === 'dong'
  return [
    ...missing,
    ...lacking([
      [one.nguoiDieuTra, 'người điều tra'],
      [!told || one.ketQuaDieuTra, 'kết quả điều tra'],
      [!told || one.ngayThongBao, 'ngày thông báo cho người khiếu nại'],
      [!told || one.nguoiPheDuyet, 'người phê duyệt kết quả'],
    ]),
  ]
}

const isDecided = (value: unknown) => value === true || value === false

export function workLacks(one: NonconformingWork): string[] {
  const closed = one.trangThai === 'dong'
  return lacking([
    [one.ngayPhatHien, 'ngày phát hiện'],
    [one.moTa, 'mô tả công việc không phù hợp'],
    [one.danhGiaMucDo, 'đánh giá mức độ nghiêm trọng (§7.10.1a)'],
    [one.daPhatHanh !== true || isDecided(one.thuHoi), 'quyết định thu hồi báo cáo (§7.10.1e)'],
    [isDecided(one.daPhatHanh), 'đã phát hành kết quả cho khách hàng hay chưa'],
    [!closed || one.hanhDongTucThoi, 'hành động tức thời'],
    [!closed || one.nguoiChoPhep, 'người cho phép tiếp tục công việc (§7.10.1f)'],
    [!closed || isDecided(one.canHDKP), 'kết luận có cần mở HĐKP hay không (§7.10.2)'],
  ])
}

export const decisionText = (value: Decision, yes = 'Có', no = 'Không') =>
  value === true ? yes : value === false ? no : 'chưa kết luận'

/**
 * What papers say of nonconforming work. A decision that was corrected leaves others behind which the form no longer shows:
 * the recall of a report that nobody has got, the action that is not needed after all.
 */
export const decisionsOf = ({ daPhatHanh, thuHoi, thongBaoKhachHang, canHDKP, maHDKP }: NonconformingWork) => ({
  recall: daPhatHanh === false ? '—' : decisionText(thuHoi),
  notice: daPhatHanh === false && thongBaoKhachHang !== true ? '—' : decisionText(thongBaoKhachHang),
  action: (canHDKP !== false && maHDKP) || decisionText(canHDKP, 'Cần', 'Không cần'),
})

const KP_TT_ISO: Record<string, SharedStatus> = { moi: 'open', xuly: 'corrective_action', dong: 'closed' }

/** What the management system reads of nonconforming work. */
export const sharedWork = (one: NonconformingWork): Omit<SharedFields, 'domain' | 'labKind' | 'standard'> => ({
  clause: one.clause || '7.10',
  ncrCode: one.so || '',
  description: one.moTa || '',
  immediateAction: one.hanhDongTucThoi || '',
  status: KP_TT_ISO[one.trangThai] ?? 'open',
  severity: one.mucDo === 'nang' ? 'major' : one.mucDo === 'nhe' ? 'minor' : (one.severity ?? 'minor'),
})
