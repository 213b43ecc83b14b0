// The last sentences that were heard, and what became of them: so people see why a search went wrong.
import { html } from 'lit-html'
import { openDialog } from '#components/dialog'
import { empty } from '#components/screens'
import { formatTimeAgo } from '#danduong/search/words'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { rightNow } from '#utils/server/server-clock'

const KEY = 'ddNhatKyGiongNoi'
const MAX_HEARD = 50
/**
 * One sentence as kept on the device. A change of these fields meets entries that were stored in
 * the old shape.
 */
interface Heard {
  at: number
  text: string
  /** What was searched for, and found. */
  query: string
  /**
   * The label of a lot, the name of the command carried out, or why nothing was opened.
   */
  result: string
}
/**
 * Anything kept that is not a list counts as an empty log.
 */
const heard = () => {
  const kept = deviceValue<Heard[]>(KEY)
  return Array.isArray(kept) ? kept : []
}
/**
 * The newest goes first, so the cut drops the oldest: with 50 kept, a new sentence pushes out the
 * last one.
 */
export const noteHeard = (text: string, query: string, result: string) =>
  keepOnDevice(KEY, [{ at: rightNow(), text, query, result }, ...heard()].slice(0, MAX_HEARD))

export const openVoiceLog = () =>
  openDialog({
    title: '📝 Nhật ký giọng nói',
    leaveOutside: true,
    guard: false,
    // Reads the log when the body is drawn. An empty `query`, as commands leave it, hides the
    // 'tìm:' part.
    body: () => {
      const rows = heard()
      return rows.length
        ? html`<ul class="list-group">
            ${rows.map(
              ({ at, text, query, result }) =>
                html`<li class="list-group-item">
                  <b>“${text}”</b>
                  <div>${query ? `tìm: ${query} → ` : ''}${result}</div>
                  <small class="text-secondary">${formatTimeAgo(at)}</small>
                </li>`,
            )}
          </ul>`
        : empty('Chưa nghe câu nào.', 'Bấm 🎤 cạnh ô tìm kiếm rồi nói tên lô.', '🎤')
    },
  })
