// A worker's file lies where the worker does: who may see it depends on the unit.
import { COL } from '#records/garden'
import { COL_HR, type PersonnelFile } from '#records/personnel-files'
import type { Worker } from '#records/workers'
import { fileId } from '#sanluong/workforce/core/worker-codes'
import { onWrite } from './index'

onWrite(COL.workers, ({ backend: { documents }, id, before, after }) => {
  const worker = after as Worker | null
  if (!worker || (before?.idphongban === worker.idphongban && before?.idbophan === worker.idbophan)) return
  const code = worker.idnhanvien || id
  // Older catalogs name some codes twice: then the file stays where it is.
  const others = documents.list(COL.workers, { where: [['idnhanvien', '==', code]], limit: 2 })
  if (others.some((one) => one.id !== id)) return
  const place = { idphongban: worker.idphongban ?? '', idbophan: worker.idbophan ?? '' }
  const path = `${COL_HR.nhansu}/${fileId(code)}`
  const file = documents.get<PersonnelFile>(path)
  if (file && (file.idphongban !== place.idphongban || file.idbophan !== place.idbophan)) documents.update(path, place)
})
