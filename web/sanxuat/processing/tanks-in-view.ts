// Tanks and compartments of the processing date, and the batch that was made from each.
import { redraw } from '#components/screens'
import { BatchProcessor } from '#sanxuat/batches/batch-processor'
import { modules } from '#utils/modules'
import { onChanged } from '#utils/news'
import { batches, mes, mesTankData, workspace } from './processing-state'
import { createBatchFromTank, editBatch } from './forms'

let tankReads = 0

export async function loadTanks(day: string) {
  const mine = ++tankReads
  let tanks: typeof mesTankData = []
  mes.tanksUnread = false
  if (day && (workspace()?.showTanks ?? true))
    try {
      tanks = await BatchProcessor.loadBlendingTanks(day, modules.currentFactory ?? '')
      mes.tanksUnread = BatchProcessor.tanksUnread
    } catch (error) {
      console.error('[tanks]', error)
      mes.tanksUnread = true
    }
  // Another day was chosen, or a tank was changed meanwhile.
  if ((day !== mes.date && mes.date) || mine !== tankReads) return
  mesTankData.splice(0, mesTankData.length, ...tanks)
  redraw()
}

export function selectTank(tankNo: number) {
  mes.tankNo = mes.tankNo === tankNo ? undefined : tankNo
  mes.tankId = ''
  redraw()
}

/** The batch that was made from the tank; older batches know only its code. */
export const batchOfTank = (id: string) => {
  const code = mesTankData.find((tank) => tank.id === id)?.batchCode
  return batches.find((batch) =>
    batch.sourceTankId ? batch.sourceTankId === id : !!code && batch.sourceTankCode === code,
  )
}

export function openHoBatch(tankId: string, tankNo?: number) {
  mes.tankNo = tankNo
  mes.tankId = tankId
  const batch = batchOfTank(tankId)
  redraw()
  return batch ? editBatch(batch.id) : createBatchFromTank(tankId)
}

/** Somebody saved a tank on this page. */
export const tanksChanged = () => void (document.getElementById('mesTankGrid') && loadTanks(mes.date))
onChanged('tanks', tanksChanged)
