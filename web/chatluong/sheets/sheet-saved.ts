// What became of a sheet that somebody saved.
import { showToast } from '#components/toast'
import { showDay } from '#utils/dates'

export interface SavedDay {
  /** Nothing was typed. */
  idle?: boolean
  /** The person gave no reasons for changed results: nothing was saved, all stays typed. */
  abandoned?: boolean
  offline?: boolean
  /** Cells where another tester's value stands; the own one waits for another save. */
  disputed: number
  /** These values, in words: a finger has no way to the hint of a cell. */
  theirs?: string[]
  /** Lots that the sample book does not have on this day: their rows are not saved. */
  unknown: string[]
  /** Rows that were saved to another day, and left this one. */
  moved: { lot: string; day: string }[]
}

const MAX_LINES = 4
const shortened = (texts: string[]) =>
  [...texts.slice(0, MAX_LINES), ...(texts.length > MAX_LINES ? ['…'] : [])].join(' · ')

/** Says what became of it; fails with words for people when it was refused. */
export function tellSaved(
  { idle, abandoned, offline, disputed, theirs = [], unknown, moved }: SavedDay,
  label: string,
) {
  if (abandoned) return
  if (unknown.length)
    showToast(`Chưa lưu các dòng của lô ${unknown.join(', ')}: sổ soạn mẫu ngày này không có lô đó.`, 'warning')
  else if (disputed)
    showToast(
      `${disputed} ô vừa có người khác nhập số khác (${shortened(theirs)}). Xem các ô màu vàng, lưu lần nữa để thay số của họ.`,
      'warning',
    )
  else if (offline) showToast('Đã lưu offline!', 'warning')
  else if (idle) showToast('Chưa có số liệu mới để lưu.', 'info')
  else showToast(`Đã lưu phiếu ${label}!`, 'success')
  for (const { lot, day } of moved)
    showToast(`Lô ${lot} là mẫu ngày ${showDay(day)}: số liệu đã lưu vào phiếu ngày đó.`, 'info')
}
