// Older records of the gardens' catalogs are known by their ids alone. Their code comes into the field in which rules and
// queries look for it; pages read them so already.
import type { Operation } from '#backend/documents/admin'
import { COL } from '#records/garden'
import { daily, onWrite } from './index'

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

daily('codes of the gardens', '00:12', async ({ documents }) => {
  for (const [collection, field] of Object.entries(codes)) {
    const open = documents.list(collection).filter(({ data }) => !data[field])
    await documents.commitLarge(open.map(({ path, id }): Operation => ({ update: path, data: { [field]: id } })))
  }
})
