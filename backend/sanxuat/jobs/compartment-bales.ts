// The bales of a storage compartment stand on one of its campaigns, and stay when that one is deleted.
import { deleteField } from '#backend/documents/plain'
import { LINE_RECORDS } from '#records/line-records'
import { compartmentBales } from '#sanxuat/bales/core/bales'
import { mainCampaign } from '#sanxuat/lines/core/line-days'
import { onWrite } from '#backend/jobs/index'

onWrite(LINE_RECORDS, ({ backend: { documents }, id, path, before, after }) => {
  if (!before?.storageCompartment || before.deletedAt || (after && !after.deletedAt)) return
  if (!before.soBanhByCa && !before.banhExtra) return
  const others = documents
    .list(LINE_RECORDS, { where: [['storageCompartment', '==', before.storageCompartment]] })
    .map((one) => ({ ...one.data, id: one.id }))
    .filter((one) => one.id !== id && !one.deletedAt)
  const heir = mainCampaign(others)
  if (!heir) return
  const { ca: soBanhByCa, ghi: soBanhByCaGhi, extra: banhExtra, bt } = compartmentBales([heir, { ...before, id }])
  const bales = { soBanhByCa, soBanhByCaGhi, banhExtra, ...(bt && { baleTypeId: bt }) }
  documents.update(`${LINE_RECORDS}/${heir.id}`, bales)
  // Back from the bin it would bring them a second time.
  if (after)
    documents.update(
      path,
      Object.fromEntries(['soBanhByCa', 'soBanhByCaGhi', 'banhExtra'].map((name) => [name, deleteField()])),
    )
})
