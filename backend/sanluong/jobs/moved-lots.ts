// A lot that goes to another team or reception point takes its farming tasks and open alerts along: its people of now go on with
// them. Who had it is noted: their telephones may hold work of before. So is what a lot was that leaves the catalog.
import { setImmediate as breathe } from 'node:timers/promises'
import type { Backend } from '#backend/services'
import { ALERTS, OPEN_STATUSES } from '#records/alerts'
import { FARMING_PLANS } from '#records/farming-calendar'
import { COL } from '#records/garden'
import { FORMER_PLACES, type FormerPlaces, type Lot } from '#records/lots'
import type { Unit } from '#records/units'
import { lotKeyOf, lotId, lotsByKey } from '#sanluong/core/lot-key'
import { today } from '#utils/dates'
import { correct } from '#backend/jobs/correct'
import { lotCatalog, keyOfLot, yearsOf } from './lot-years'
import { daily, gathered, onWrite } from '#backend/jobs/index'

function takeTasks({ documents }: Backend, id: string, lot: Lot) {
  const { idphongban, idbophan = '' } = lot
  if (!idphongban) return
  for (const { path, data } of yearsOf(documents, FARMING_PLANS, keyOfLot(id, lot)))
    if (data.idphongban !== idphongban || (data.idbophan ?? '') !== idbophan)
      documents.update(path, { idphongban, idbophan })
}

/** Who has the lot in charge deals with what is wrong there, and judges what was done. */
const takeAlerts = gathered((backend) => {
  const { documents } = backend
  const lots = lotsByKey(lotCatalog(backend))
  correct(documents, ALERTS, ['status', 'in', [...OPEN_STATUSES]], ({ lotId, ...alert }) => {
    const { idphongban: doiId, idbophan: toId = '' } = lots.get(lotKeyOf(lotId)) ?? {}
    if (!doiId || (alert.doiId === doiId && (alert.toId ?? '') === toId)) return undefined
    const { ten_doi: team = doiId } = documents.get<Unit>(`${COL.doi}/${doiId}`) ?? {}
    return { team, doiId, toId }
  })
})

function noteFormer({ documents }: Backend, id: string, was: Lot, isGone: boolean) {
  const { idphongban = '', idbophan = '' } = was
  const idvc_danhmuc_lo = was.idvc_danhmuc_lo || id
  const path = `${FORMER_PLACES}/${lotId(idvc_danhmuc_lo)}`
  const noi = documents.get<FormerPlaces>(path)?.noi ?? []
  const den = today()
  // Where it is moved on the same day again, the first place had it until then.
  const places = noi.at(-1)?.den === den ? noi : [...noi.slice(-9), { idphongban, idbophan, den }]
  const lo = isGone && { lo: { ...was, idvc_danhmuc_lo } }
  if (lo || places !== noi) documents.set(path, { noi: places, ...lo })
  // What it was under its former codes is the same lot.
  for (const code of (lo && was.maCu) || []) {
    const before = `${FORMER_PLACES}/${lotId(code)}`
    const known = documents.get<FormerPlaces>(before)
    if (known?.lo) documents.set(before, { noi: known.noi })
  }
}

onWrite(COL.lo, ({ backend, id, before, after }) => {
  if (!before) return undefined
  const isMoved = before.idphongban !== after?.idphongban || (before.idbophan ?? '') !== (after?.idbophan ?? '')
  if (isMoved) noteFormer(backend, id, before, !after) // with another code it is another document, too
  if (!after || !isMoved) return undefined
  takeTasks(backend, id, after)
  return takeAlerts(backend, [id])
})

/** Lots that went to another team before their tasks followed; a telephone without a network reports for the team that it knows. */
daily('tasks of moved lots', '00:40', async (backend) => {
  await backend.documents.ready(FARMING_PLANS, { where: [['loKey', '==', '']] })
  for (const [at, lot] of lotCatalog(backend).entries()) {
    takeTasks(backend, lot.id, lot)
    if (at % 10 === 9) await breathe()
  }
  await takeAlerts(backend, [])
})
