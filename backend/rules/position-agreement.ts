// Nobody's position is recorded without his agreement to the notice that is in force.
import type { Data } from '#backend/services'
import type { PositionNotice, PositionRecord } from '#records/position-commitment'
import type { Ask } from './index'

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

/** Also what was recorded while he agreed, and arrives after he took it back. */
export function agreed({ caller, get, find }: Pick<Ask, 'caller' | 'get' | 'find'>, at?: unknown) {
  const records = find(recordsOf(caller!.uid), 'luc', '>=', '') as unknown as PositionRecord[]
  const last = (until = '\uf8ff') =>
    records.reduce<PositionRecord | undefined>(
      (found, one) => (one.luc <= until && one.luc > (found?.luc ?? '') ? one : found),
      undefined,
    )
  const now = last()
  return (
    (now?.luaChon === 'agree' && now.phienBan === noticeOf(get).phienBan) ||
    (at instanceof Date && last(at.toISOString())?.luaChon === 'agree')
  )
}
