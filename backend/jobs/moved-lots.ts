// A lot that goes to another team or reception point takes the rest of its farming year along: its new people see the tasks
// and report them.
import { FARMING_PLANS, type FarmingPlan } from '#records/farming-calendar'
import { COL } from '#records/garden'
import type { Lot } from '#records/lots'
import { _loKeyOf } from '#sanluong/core/lot-key'
import { today } from '#utils/dates'
import { onWrite } from './index'

const placeOf = ({ idphongban = '', idbophan = '' }: Lot) => ({ idphongban, idbophan })

onWrite(COL.lo, ({ backend: { documents }, id, before, after }) => {
  if (!before || !after) return
  const [was, is] = [placeOf(before as unknown as Lot), placeOf(after as unknown as Lot)]
  if (!is.idphongban || (was.idphongban === is.idphongban && was.idbophan === is.idbophan)) return
  const lotKey = _loKeyOf((after as unknown as Lot).idvc_danhmuc_lo || id)
  for (const plan of documents.list<FarmingPlan>(FARMING_PLANS, { where: [['loKey', '==', lotKey]] }))
    if (plan.data.nam >= Number(today().slice(0, 4))) documents.update(`${FARMING_PLANS}/${plan.id}`, is)
})
