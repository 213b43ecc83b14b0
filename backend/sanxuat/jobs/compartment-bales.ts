// The bales of a storage compartment stand on one of its campaigns, and stay when that one is deleted.
import { deleteField } from '#backend/documents/plain'
import { LINE_RECORDS } from '#records/line-records'
import { compartmentBales } from '#sanxuat/bales/core/bales'
import { mainCampaign } from '#sanxuat/lines/core/line-days'
import { onWrite } from '#backend/jobs/index'

onWrite(LINE_RECORDS, ({ backend: { documents }, id, path, before: was, after: is }) => {
  if (!was?.storageCompartment || was.deletedAt || (is && !is.deletedAt)) return
  if (!was.soBanhByCa && !was.banhExtra) return
  const others = documents
    .list(LINE_RECORDS, { where: [['storageCompartment', '==', was.storageCompartment]] })
    .map((one) => ({ ...one.data, id: one.id }))
    .filter((one) => one.id !== id && !one.deletedAt)
  const heir = mainCampaign(others)
  if (!heir) return
  const { ca: soBanhByCa, ghi: soBanhByCaGhi, extra: banhExtra, bt } = compartmentBales([heir, { ...was, id }])
  const bales = { soBanhByCa, soBanhByCaGhi, banhExtra, ...(bt && { baleTypeId: bt }) }
  documents.update(`${LINE_RECORDS}/${heir.id}`, bales)
  // Back from the bin it would bring them a second time.
  if (is)
    documents.update(
      path,
      Object.fromEntries(['soBanhByCa', 'soBanhByCaGhi', 'banhExtra'].map((name) => [name, deleteField()])),
    )
})
