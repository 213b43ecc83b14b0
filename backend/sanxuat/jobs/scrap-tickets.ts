// A weigh ticket that was issued again under another number is the same one for the scrap that lies in storage.
import { areaConflict, areaOf as areaAt } from '#eudr/blending/core/tanks'
import { HARVEST } from '#records/harvest'
import { SCRAP_ENTRIES } from '#records/scrap-storage'
import { correct } from '#backend/jobs/correct'
import { onChange } from '#backend/jobs/index'
import { areaOf } from '#backend/sanluong/jobs/replaced-harvest'

/** Scrap compartments know their trucks by ticket: under a new number its rubber would be free once more. */
onChange(HARVEST, ['soCt'], ({ backend: { documents }, id, before, after }) => {
  const [was, is] = [String(before.soCt || id), String(after.soCt || id)]
  correct(documents, SCRAP_ENTRIES, ['sourceReceipts', 'array-contains', was], (entry) => {
    if (areaConflict(areaOf(after), areaAt('', entry.factory))) return undefined
    const sourceReceipts = entry.sourceReceipts!.map((ticket) => (ticket === was ? is : ticket))
    return { sourceReceipts, sourceReceipt: sourceReceipts.join(', ') }
  })
})
