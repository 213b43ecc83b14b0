// What is said while something is being saved: the sign of work, and after a while why it takes so long.
import { html } from 'lit-html'
import { serverStoresNothing } from '#utils/network'

/** A refusal of our own (a code that is taken, a missing lot) is no fault of the page. */
export const logError = (error: unknown) =>
  (error as Error | undefined)?.constructor === Error ? console.warn((error as Error).message) : console.error(error)

/** Milliseconds after which somebody wonders whether it still works. */
export const LONG_WAIT = 8000
export const NETWORK_WEAK = 'Mạng yếu hoặc đã mất. Vẫn đang chờ để lưu, đừng đóng trang này.'
export const NOTHING_STORED =
  'Máy chủ đang không lưu được dữ liệu, mạng của bạn vẫn tốt. Vẫn đang chờ để lưu, đừng đóng trang này; hãy báo quản trị viên.'
export const whyWaiting = async () => ((await serverStoresNothing()) ? NOTHING_STORED : NETWORK_WEAK)

export const workingLabel = (text = 'Đang lưu…') =>
  html`<span class="spinner-border spinner-border-sm" aria-hidden="true"></span> ${text}`
