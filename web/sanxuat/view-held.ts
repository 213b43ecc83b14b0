// Entry tables are stored from what is on the screen, once more after the server has told what others entered; so are lots
// packed. Until then the page keeps its day and its factory: another one has rows and lots of its own.
import { notify } from '#utils/notify'

let held: Promise<unknown> | undefined
/** Until then nobody wonders why the day that he has chosen does not come, ms. */
const TIMEOUT_MS = 1000

/** Runs what stores the table or packs the lots in view. */
export function holdView<Result>(save: () => Promise<Result>): Promise<Result> {
  const mine = save()
  const end: Promise<unknown> = Promise.allSettled([held, mine]).then(() => {
    if (held === end) held = undefined
  })
  held = end
  return mine
}

/** Set while something is being stored: then `whenStored` comes before another day or factory. */
export const viewHeld = () => held

export async function whenStored() {
  const say = () => notify('Đang lưu bảng này. Ngày hoặc nhà máy vừa chọn sẽ hiện ngay khi lưu xong.', 'info')
  const late = setTimeout(say, TIMEOUT_MS)
  await held
  clearTimeout(late)
}
