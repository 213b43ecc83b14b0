// Every stored package has its entry in the index that all departments see; packages for practice have none.
import { chiMucCuaGoi } from '#hosomuasam/core/package'
import { C_CM, C_GOI, type Goi, type IndexEntry } from '#records/procurement'
import { today } from '#utils/dates'
import { onWrite } from './index'

onWrite(C_GOI, ({ backend: { documents }, id, after }) => {
  const pack = after as Goi | null
  const path = `${C_CM}/${id}`
  if (!pack) return documents.delete(path)
  if (pack.tap) return
  const now = new Date()
  const paid = pack.thanh_toan?.xong && { tra_luc: documents.get<IndexEntry>(path)?.tra_luc ?? now }
  documents.set(path, { ...chiMucCuaGoi(pack, today()), ...paid, sua_luc: now })
})
