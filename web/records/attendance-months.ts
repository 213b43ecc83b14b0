// The attendance of tappers by month: `sanluong_chamcong_thang`, a document for each worker and month. The server makes
// it when an administrator asks for it, and anew at night while stations still correct the month.
import type { StoredDate } from './values'

export const ATTENDANCE_MONTHS = 'sanluong_chamcong_thang'

export interface AttendanceMonth {
  /** `YYYY-MM`, and its year as a number. */
  thang: string
  nam: number
  idnhanvien: string
  ten: string
  /** Team and reception point of the month's last day. */
  doiId: string
  toId: string
  /** By day, "1" to "31": weighed, or planned without a weighing. */
  cells: Record<string, 'X' | 'N'>
  /** Days of both kinds, and of the month. */
  cong: number
  nghi: number
  dim: number
  tinhLuc: StoredDate
}
