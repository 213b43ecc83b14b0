// The tanks that finished lots are made of: read for the rows that are shown, and for a form before it opens.
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import type { TankStatus } from '#records/blending'
import type { FinishedLot } from '#records/finished-lots'
import { areHeld, ensureStatus, ensureTanks } from '#eudr/blending/tank-list'

/** After a failure the next look at the book tries again, at the earliest after this time, ms. */
const PAUSE_MS = 30_000
let reading = false
let failedAt = 0

/** While the tanks of the shown lots are not all there: why. */
export const missingTanks = () =>
  reading
    ? 'Đang tải hồ nguồn của các lô…'
    : failedAt
      ? 'Chưa đọc được hồ nguồn: lô ghi “Cty …” có thể lẫn mủ thu mua.'
      : ''

/** The book shows its lots at once; what their tanks add follows. */
export function askTanks(shown: readonly FinishedLot[]) {
  const refs = shown.flatMap(({ blendingRefs = [] }) => blendingRefs)
  if (reading) return
  if (areHeld(refs)) failedAt = 0
  else if (Date.now() - failedAt > PAUSE_MS) readFor(refs)
}

function readFor(refs: readonly string[]) {
  reading = true
  ensureTanks(refs)
    .then(
      () => (failedAt = 0),
      (error: Error) => {
        failedAt = Date.now()
        console.warn('[EUDR] hồ của lô:', error.message)
      },
    )
    .finally(() => {
      reading = false
      redraw()
    })
}

/**
 * For a form: the tanks that its record was made of, and those that are offered. Without the first a save would lose
 * gardens, so that the form stays closed (false).
 */
export async function readSources(own: readonly string[] = [], ...offered: TankStatus[]): Promise<boolean> {
  const [open, made] = await Promise.allSettled([ensureStatus(...offered), ensureTanks(own, true)])
  const known = made.status === 'fulfilled' || areHeld(own)
  if (!known) showToast('Không tải được hồ nguồn. Kiểm tra mạng rồi thử lại.', 'error')
  else if (open.status === 'rejected') showToast('Không có mạng: danh sách hồ để chọn có thể thiếu.', 'warning')
  return known
}
