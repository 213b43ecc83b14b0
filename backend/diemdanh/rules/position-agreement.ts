// Nobody's position is recorded without his agreement to the notice that is in force.
import type { Data } from '#backend/services'
import type { PositionNotice, PositionRecord } from '#records/position-commitment'
import { instantOf } from '#utils/dates'
import type { Ask } from '#backend/rules/index'

/** The company may put another notice, with a version of its own, into `appConfig/thongBaoDinhVi`. */
const firstNotice: PositionNotice = {
  phienBan: '2026-10-28',
  tieuDe: 'Thông báo về việc ghi vị trí trong thời gian làm việc',
  vanBan: `Công ty ghi vị trí điện thoại của người trực ca bảo vệ và người lái xe của Công ty, chỉ trong thời gian làm việc: từ lúc bắt đầu ca đến lúc kết thúc ca. Ngoài ca, ứng dụng không ghi vị trí.

Mục đích: bảo đảm an toàn cho người làm việc một mình, điều hành ca trực và xe, xác nhận việc tuần tra. Vị trí không dùng vào việc khác.

Dữ liệu gồm vị trí, thời điểm, độ chính xác và mức pin của điện thoại. Người phụ trách ca, điều hành xe và quản trị hệ thống được xem; Công ty không chuyển dữ liệu này cho bên ngoài, trừ khi pháp luật yêu cầu.

Anh/chị có quyền đồng ý hoặc không đồng ý, xem lại các bản ghi xác nhận của mình, và đổi lựa chọn hoặc rút lại sự đồng ý bất cứ lúc nào. Người không đồng ý không bị ghi vị trí và được bố trí công việc khác phù hợp.`,
}

export const noticeOf = (get: (path: string) => Data | null) =>
  (get('appConfig/thongBaoDinhVi') as unknown as PositionNotice | null) ?? firstNotice

/** The person's choices; nobody changes them. */
export const recordsOf = (uid: string) => `positionCommitments/${uid}/records`

/** A telephone's clock may be some minutes wrong. */
export const CLOCK_SKEW = 5 * 60_000

/**
 * Had the person agreed when it was recorded? What he walked before he took it back may arrive later; what was recorded
 * against his will never does, also when he agrees again. Without a time it is about now.
 */
export function hasAgreed({ caller, get, find }: Pick<Ask, 'caller' | 'get' | 'find'>, at?: unknown) {
  const records = find(recordsOf(caller!.uid), 'luc', '>=', '') as unknown as PositionRecord[]
  const { phienBan } = noticeOf(get)
  const agreedAt = (time: number) => {
    const until = new Date(time).toISOString()
    const last = records.reduce<PositionRecord | undefined>(
      (found, one) => (one.luc <= until && one.luc > (found?.luc ?? '') ? one : found),
      undefined,
    )
    // A new notice asks anew; its version is its day.
    return last?.luaChon === 'agree' && (last.phienBan === phienBan || time < Number(instantOf(phienBan)))
  }
  const time = at instanceof Date ? +at : Date.now()
  return agreedAt(time) || agreedAt(time + CLOCK_SKEW)
}
