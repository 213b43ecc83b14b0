// Reception points that were deleted: slips, hand-overs and pay of their time go on naming them by their code.
import type { Admin } from '#backend/documents/admin'
import { COL } from '#records/garden'
import { FORMER_POINTS, type FormerPoints, type ReceptionPoint } from '#records/units'
import { thisMoment } from '#utils/dates'
import { onWrite } from '#backend/jobs/index'

const PATH = `${COL.config}/${FORMER_POINTS}`

onWrite(COL.to, ({ backend, id, before, after }) => {
  if (!before || after) return
  const { idbophan, idphongban = '', ten_to = '' } = before as Partial<ReceptionPoint>
  const map = { [idbophan || id]: { idphongban, ten_to, deletedAt: thisMoment().toISOString() } }
  backend.documents.set(PATH, { map }, { merge: true })
})

/** The stored names of all points by code, also of deleted ones; '' of those that have none. */
export function pointNames(documents: Pick<Admin, 'get' | 'list'>) {
  const { map = {} } = documents.get<FormerPoints>(PATH) ?? {}
  const names = new Map(Object.entries(map).map(([code, { ten_to = '' }]) => [code, ten_to]))
  for (const { id, data } of documents.list(COL.to)) names.set(data.idbophan || id, data.ten_to ?? '')
  return names
}
