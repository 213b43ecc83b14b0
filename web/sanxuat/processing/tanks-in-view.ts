// Tanks and compartments of the processing date, and the batch that was made from each.
import { redraw } from '#components/screens'
import { BatchProcessor } from '#sanxuat/batches/batch-processor'
import { BLENDING } from '#records/blending'
import { collection, db, onSnapshot, query, where } from '#utils/db'
import { modules } from '#utils/modules'
import { changed, onChanged } from '#utils/news'
import { batches, processing, mesTankData, workspace } from './processing-state'
import { createBatchFromTank, editBatch } from './forms'

let tankReads = 0

const followed = { day: '', stop: () => {} }
/** Others fill and finish tanks while this day is in view. */
function follow(day: string) {
  if (day === followed.day) return
  followed.stop()
  let isOpening = true
  const stop = onSnapshot(
    query(collection(db, BLENDING), where('date', '==', day)),
    { includeMetadataChanges: true }, // else the first change would pass for the server's first answer
    (found) => {
      if (!isOpening && found.docChanges().length) changed('tanks')
      isOpening &&= found.metadata.fromCache
    },
    (error) => {
      console.warn('[tanks]', error)
      followed.day = ''
    },
  )
  Object.assign(followed, { day, stop })
}

export async function loadTanksInView(day: string) {
  const mine = ++tankReads
  let tanks: typeof mesTankData = []
  processing.tanksUnread = false
  if (day && (workspace()?.showTanks ?? true))
    try {
      follow(day)
      tanks = await BatchProcessor.loadBlendingTanks(day, modules.currentFactory ?? '')
      processing.tanksUnread = BatchProcessor.tanksUnread
    } catch (error) {
      console.error('[tanks]', error)
      processing.tanksUnread = true
    }
  // Another day was chosen, or a tank was changed meanwhile.
  if ((day !== processing.date && processing.date) || mine !== tankReads) return
  mesTankData.splice(0, mesTankData.length, ...tanks)
  redraw()
}

export function selectTank(tankNo: number) {
  processing.tankNo = processing.tankNo === tankNo ? undefined : tankNo
  processing.tankId = ''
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
  processing.tankNo = tankNo
  processing.tankId = tankId
  const batch = batchOfTank(tankId)
  redraw()
  return batch ? editBatch(batch.id) : createBatchFromTank(tankId)
}

/** Somebody saved a tank. */
export const tanksChanged = () => void (document.getElementById('mesTankGrid') && loadTanksInView(processing.date))
onChanged('tanks', tanksChanged)
