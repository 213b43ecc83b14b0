// The status of a tank or compartment, and the steps that people take with it.
import type { MenuItem } from '#components/page/menu'
import type { Tank, TankStatus } from '#records/blending'
import { tankLabel } from '#eudr/blending/core/tanks'
import { notify } from '#utils/notify'
import { may } from './blending-rights'
import { store } from './tank-store'

export const statusLooks: Record<TankStatus, string> = {
  filling: 'k-st info',
  full: 'k-st warn',
  processing: 'k-st',
  done: 'k-st ok',
}

export function statusSteps(tank: Tank): (MenuItem | false)[] {
  const { status = 'filling' } = tank
  const step = (label: string, change: (ids: string[]) => Promise<unknown>) => ({
    label,
    run: async () => {
      if (!may('edit', tank)) return
      await change([tank.id])
      if ((store.getById(tank.id)?.status ?? 'filling') === status)
        notify(`Chưa đổi được tình trạng của ${tankLabel(tank)}. Kiểm tra mạng rồi thử lại.`, 'error')
    },
  })
  return [
    (status === 'filling' || status === 'full') && step('▶ Đưa vào sản xuất', store.markProcessing),
    status !== 'done' && step('✓ Đã dùng hết', store.markDone),
    status === 'done' && step('↩ Mở lại', store.reopenIfDone),
  ]
}
