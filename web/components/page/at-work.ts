// What is said while something is being saved: the sign of work, and after a while why it takes so long.
import { html } from 'lit-html'
import { storesNothing } from '#utils/line'

/** A refusal of our own (a code that is taken, a missing lot) is no fault of the page. */
export const logged = (error: unknown) =>
  (error as Error | undefined)?.constructor === Error ? console.warn((error as Error).message) : console.error(error)

/** Milliseconds after which somebody wonders whether it still works. */
export const LONG = 8000
export const WAITING = 'Mạng yếu hoặc đã mất. Vẫn đang chờ để lưu, đừng đóng trang này.'
export const CLOSED =
  'Máy chủ đang không lưu được dữ liệu, mạng của bạn vẫn tốt. Vẫn đang chờ để lưu, đừng đóng trang này; hãy báo quản trị viên.'
export const whyWaiting = async () => ((await storesNothing()) ? CLOSED : WAITING)

export const atWork = (text = 'Đang lưu…') =>
  html`<span class="spinner-border spinner-border-sm" aria-hidden="true"></span> ${text}`
