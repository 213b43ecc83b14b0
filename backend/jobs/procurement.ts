// Every stored package has its entry in the index that all departments see; packages for practice have none.
import { chiMucCuaGoi } from '#hosomuasam/core/package'
import { C_CM, C_GOI, type Goi } from '#records/procurement'
import { today } from '#utils/dates'
import { onWrite } from './index'

onWrite(C_GOI, ({ backend: { documents }, id, after }) => {
  const goi = after as Goi | null
  if (!goi) documents.delete(`${C_CM}/${id}`)
  else if (!goi.tap) documents.set(`${C_CM}/${id}`, { ...chiMucCuaGoi(goi, today()), sua_luc: new Date() })
})
