// Older records of the gardens' catalogs are known by their ids alone. Their code comes into the field in which rules and
// queries look for it; pages read them so already.
import { COL } from '#records/garden'
import { daily, onWrite } from '#backend/jobs/index'
import { without } from '#backend/jobs/night-searches'

const codes = {
  [COL.doi]: 'idphongban',
  [COL.to]: 'idbophan',
  [COL.workers]: 'idnhanvien',
  [COL.phiencao]: 'idphiencao',
  [COL.lo]: 'idvc_danhmuc_lo',
  [COL.phancao]: 'idvc_phancao',
}

for (const [collection, field] of Object.entries(codes))
  onWrite(collection, ({ backend: { documents }, path, id, after }) => {
    if (after && !after[field]) documents.update(path, { [field]: id })
  })

daily('codes of the gardens', '00:12', async (backend) => {
  const { documents } = backend
  const open = (await without(backend, codes)).filter(({ path }) => documents.get(path)) // somebody may have deleted one
  await documents.commitLarge(open.map(({ path, id, field }) => ({ update: path, data: { [field]: id } })))
})
