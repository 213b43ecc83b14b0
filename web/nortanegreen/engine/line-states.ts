// The state of an inventory line, read from the free wording of the source workbooks. Only `OK` enters the footprint.
import type { LineState } from './constants'

export const LINE_STATE_LABELS: Record<string, string> = {
  OK: 'Được tính vào CFP',
  KHONG_CONG: 'Không cộng – tránh trùng',
  CAT_BO: 'Cắt bỏ – đã đánh giá không trọng yếu',
  CHO_EF: 'Chờ hệ số phát thải/SDS',
  KIEM_TRA: 'Cần kiểm tra đơn vị/phân bổ',
  BAO_CAO_RIENG: 'Báo cáo riêng, ngoài CFP',
} satisfies Record<LineState, string>

/** The first that matches decides. Words come before beginnings: "PASS – CẮT BỎ …" has been cut off. */
const TESTS: [LineState, RegExp][] = [
  ['KHONG_CONG', /KHÔNG CỘNG|KHONG CONG/],
  ['BAO_CAO_RIENG', /BÁO CÁO RIÊNG|BAO CAO RIENG/],
  ['CAT_BO', /CẮT BỎ|CAT BO/],
  ['CHO_EF', /CHỜ|CHO EF|^UPDATE EF|WAIT/],
  ['KIEM_TRA', /^CHECK|KIỂM TRA|KIEM TRA/],
  ['CAT_BO', /^N\/A/],
  ['OK', /^(OK|PASS)/],
]

export function chuanHoaTrangThai(flag: unknown): LineState {
  if (flag === null || flag === undefined || flag === '') return 'OK'
  // Some spreadsheets write each accent as a sign of its own.
  const text = String(flag).normalize('NFC').trim().toUpperCase()
  return TESTS.find(([, test]) => test.test(text))?.[0] ?? 'KIEM_TRA'
}

export const duocTinh = (state: string) => state === 'OK'
