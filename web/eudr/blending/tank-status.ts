// The status of a tank or compartment, and the steps that people take with it.
import type { MenuItem } from '#components/page/menu'
import type { Tank, TankStatus } from '#records/blending'
import { tankLabel } from '#eudr/blending/core/tanks'
import { notify } from '#utils/notify'
import { mayOnTank } from './blending-rights'
import { tankStore } from './tank-store'

export const statusLooks: Record<TankStatus, string> = {
  filling: 'k-st info',
  full: 'k-st warn',
  processing: 'k-st',
  done: 'k-st ok',
}

/**
 * What is offered follows the status: 'full' gives processing and used up, 'processing' only used
 * up, 'done' only reopening, which leads to 'full'. Steps that do not apply stay in the list as
 * false.
 */
export function statusSteps(tank: Tank): (MenuItem | false)[] {
  const { status = 'filling' } = tank
  const step = (label: string, change: (ids: string[]) => Promise<unknown>) => ({
    label,
    run: async () => {
      if (!mayOnTank('edit', tank)) return
      await change([tank.id])
      // The store logs a failed write and skips a refused one without throwing, so an unchanged
      // status is the only sign of failure here.
      if ((tankStore.getById(tank.id)?.status ?? 'filling') === status)
        notify(`Chưa đổi được tình trạng của ${tankLabel(tank)}. Kiểm tra mạng rồi thử lại.`, 'error')
    },
  })
  return [
    (status === 'filling' || status === 'full') && step('▶ Đưa vào sản xuất', tankStore.markProcessing),
    status !== 'done' && step('✓ Đã dùng hết', tankStore.markDone),
    status === 'done' && step('↩ Mở lại', tankStore.reopenIfDone),
  ]
}
