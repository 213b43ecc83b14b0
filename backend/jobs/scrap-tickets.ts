// A weigh ticket that was issued again under another number is the same one for the scrap that lies in storage.
import { areaConflict, areaOf as areaAt } from '#eudr/blending/core/tanks'
import { HARVEST } from '#records/harvest'
import { SCRAP_ENTRIES } from '#records/scrap-storage'
import { onChange } from './index'
import { areaOf } from './replaced-harvest'

/** Scrap compartments know their trucks by ticket: under a new number its rubber would be free once more. */
onChange(HARVEST, ['soCt'], ({ backend: { documents }, id, before, after }) => {
  const [was, is] = [String(before.soCt || id), String(after.soCt || id)]
  const stored = documents.list(SCRAP_ENTRIES, { where: [['sourceReceipts', 'array-contains', was]] })
  const area = areaOf(after)
  for (const { path, data } of stored) {
    if (areaConflict(area, areaAt('', data.factory))) continue
    const sourceReceipts = data.sourceReceipts!.map((ticket) => (ticket === was ? is : ticket))
    documents.update(path, { sourceReceipts, sourceReceipt: sourceReceipts.join(', ') })
  }
})
