// Every stored package has its entry in the index that all departments see; packages for practice have none.
import { chiMucCuaGoi } from '#hosomuasam/core/package'
import { C_CM, C_GOI, type Goi } from '#records/procurement'
import { today } from '#utils/dates'
import { onWrite } from './index'

onWrite(C_GOI, ({ backend: { documents }, id, after }) => {
  const pack = after as Goi | null
  if (!pack) documents.delete(`${C_CM}/${id}`)
  else if (!pack.tap) documents.set(`${C_CM}/${id}`, { ...chiMucCuaGoi(pack, today()), sua_luc: new Date() })
})
