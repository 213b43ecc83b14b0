// What the assistant brings by itself: the news bulletin, the reminder bubbles beside the button, the count of open work.

export async function moBanTin() {}
/** The check for new items: fills `st.tinMoi`, `st.tinChuaXem` and shows a bubble. */
export async function hoiTinMoi() {}
/** The introduction, once. */
export function nhac() {}
/** Takes away the bubble on the screen. */
export function boBong() {}
/** Counts the open work items into `st.viecMo`. */
export async function demViec() {}
/** Opens the dialog of work items or of the dictionary. */
export async function moViec(_view: 'viec' | 'tudien') {}
