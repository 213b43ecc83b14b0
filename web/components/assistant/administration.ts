// For administrators: the log, and which positions may use the assistant.
import { nothing } from 'lit-html'

/** Both load when the panel shows them. */
export async function taiNhatKy() {}
export async function taiQuyen() {}
export const htmlNhatKy = (): unknown => nothing
export const htmlQuyen = (): unknown => nothing
