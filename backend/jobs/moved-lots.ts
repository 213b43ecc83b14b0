// A lot that goes to another team or reception point, or whose code is corrected, takes its year along: its people of now go
// on with the farming tasks and the fertiliser plan. Former years, minutes and weighings stay as they were.
import type { Operation } from '#backend/documents/admin'
import { lotOf } from '#backend/rules/lot-records'
import type { Data } from '#backend/services'
import { FARMING_PLANS } from '#records/farming-calendar'
import { FERTILISER_DIARY, FERTILISER_PLANS } from '#records/fertiliser'
import { COL } from '#records/garden'
import type { Lot } from '#records/lots'
import { _loKeyOf } from '#sanluong/core/lot-key'
import { planId } from '#sanluong/fertiliser/calculations'
import { today } from '#utils/dates'
import { type Written, onWrite } from './index'

const keyOf = (id: string, lot: Lot) => _loKeyOf(lot.idvc_danhmuc_lo || id)

/** Of this year and those to come. */
const isLately = ({ nam }: Data) => Number(nam) >= Number(today().slice(0, 4))
const ofLot = ({ documents }: Written['backend'], name: string, lotKey: string) =>
  documents.list<Data>(name, { where: [['loKey', '==', lotKey]] }).filter(({ data }) => isLately(data))

function moved({ backend, id }: Written, was: Lot, is: Lot) {
  const { idphongban = '', idbophan = '' } = is
  if (!idphongban || (was.idphongban === idphongban && (was.idbophan ?? '') === idbophan)) return
  for (const plan of ofLot(backend, FARMING_PLANS, keyOf(id, is)))
    backend.documents.update(`${FARMING_PLANS}/${plan.id}`, { idphongban, idbophan })
}

function renamed({ backend, id }: Written, lot: Lot) {
  const former = lot.maCu?.at(-1)
  if (!former) return
  const { documents } = backend
  const [old, loKey] = [_loKeyOf(former), keyOf(id, lot)]
  const isTaken = documents.list<Lot>(COL.lo).some((one) => keyOf(one.id, one.data) === old)
  if (isTaken) return
  const named = { loCode: lot.idvc_danhmuc_lo || id, loKey }
  const { idphongban, idbophan = '' } = lot
  const place = idphongban && { idphongban, idbophan }
  const operations: Operation[] = ofLot(backend, FERTILISER_DIARY, old).map((row) => ({
    update: `${FERTILISER_DIARY}/${row.id}`,
    data: named,
  }))
  for (const name of [FARMING_PLANS, FERTILISER_PLANS])
    for (const plan of ofLot(backend, name, old)) {
      const path = `${name}/${planId(Number(plan.data.nam), loKey)}`
      if (documents.get(path)) continue
      const data = { ...plan.data, ...named, ...(name === FARMING_PLANS && place) }
      operations.push({ set: path, data }, { delete: `${name}/${plan.id}` })
    }
  if (operations.length) documents.commit(operations)
}

onWrite(COL.lo, (written) => {
  const [was, is] = [written.before, written.after] as unknown as (Lot | null)[]
  if (was && is) moved(written, was, is)
  else if (is) renamed(written, is)
})

/** A telephone may have kept it since before the correction. */
onWrite(FERTILISER_DIARY, ({ backend: { documents }, path, before, after }) => {
  if (before || !after || !isLately(after)) return
  const lot = lotOf(
    {
      get: (place) => documents.get(place),
      earlier: (name, ...where) =>
        documents.list<Data>(name, { where: [where] }).map(({ id, data }) => ({ ...data, id })),
    },
    after.loCode,
  ) as Lot | null
  const loCode = lot?.idvc_danhmuc_lo
  if (loCode && _loKeyOf(loCode) !== _loKeyOf(after.loCode)) documents.update(path, { loCode, loKey: _loKeyOf(loCode) })
})
