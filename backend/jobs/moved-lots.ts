// A lot that goes to another team or reception point, or whose code is corrected, takes its year along: its people of now go
// on with the farming tasks and the fertiliser plan. Former years, minutes and weighings stay as they were.
import { setImmediate as breathe } from 'node:timers/promises'
import type { Operation } from '#backend/documents/admin'
import type { Backend, Data } from '#backend/services'
import { FARMING_PLANS } from '#records/farming-calendar'
import { FERTILISER_DIARY, FERTILISER_PLANS } from '#records/fertiliser'
import { COL } from '#records/garden'
import type { Lot } from '#records/lots'
import { _loKeyOf, lotId, lotsByKey } from '#sanluong/core/lot-key'
import { planId } from '#sanluong/fertiliser/calculations'
import { today } from '#utils/dates'
import { daily, gathered, onWrite } from './index'

const keyOf = (id: string, lot: Lot) => _loKeyOf(lot.idvc_danhmuc_lo || id)

/** Of this year and those to come. */
const isLately = ({ nam }: Data) => Number(nam) >= Number(today().slice(0, 4))
const ofLot = (documents: Backend['documents'], name: string, lotKey: string) =>
  documents.list<Data>(name, { where: [['loKey', '==', lotKey]] }).filter(({ data }) => isLately(data))

/** Its people of now have them. */
function takeTasks({ documents }: Backend, id: string, lot: Lot) {
  const { idphongban, idbophan = '' } = lot
  if (!idphongban) return
  for (const { path, data } of ofLot(documents, FARMING_PLANS, keyOf(id, lot)))
    if (data.idphongban !== idphongban || (data.idbophan ?? '') !== idbophan)
      documents.update(path, { idphongban, idbophan })
}

function renamed({ documents }: Backend, id: string, lot: Lot, old: string) {
  const loKey = keyOf(id, lot)
  const named = { loCode: lot.idvc_danhmuc_lo || id, loKey }
  const { idphongban, idbophan = '' } = lot
  const place = idphongban && { idphongban, idbophan }
  const operations: Operation[] = ofLot(documents, FERTILISER_DIARY, old).map((row) => ({
    update: `${FERTILISER_DIARY}/${row.id}`,
    data: named,
  }))
  for (const name of [FARMING_PLANS, FERTILISER_PLANS])
    for (const plan of ofLot(documents, name, old)) {
      const path = `${name}/${planId(Number(plan.data.nam), loKey)}`
      if (documents.get(path)) continue
      const data = { ...plan.data, ...named, ...(name === FARMING_PLANS && place) }
      operations.push({ set: path, data }, { delete: `${name}/${plan.id}` })
    }
  if (operations.length) documents.commit(operations)
}

const catalog = ({ documents }: Backend) => documents.list<Lot>(COL.lo).map(({ id, data }) => ({ ...data, id }))

/** The map gives a thousand lots their codes at once. */
const takeYears = gathered(async (backend, ids) => {
  const lots = lotsByKey(catalog(backend))
  const now = new Map([...lots.values()].map((lot) => [lot.id, lot]))
  for (const [at, id] of ids.entries()) {
    const lot = now.get(id)
    // All of them: the server may have been off between two corrections. Another lot may bear one since.
    const former = new Set(lot?.maCu?.map(_loKeyOf).filter((old) => lots.get(old) === lot && old !== keyOf(id, lot!)))
    for (const old of former) renamed(backend, id, lot!, old)
    if (at % 10 === 9) await breathe()
  }
})

onWrite(COL.lo, ({ backend, id, before, after }) => {
  const [was, is] = [before, after] as unknown as (Lot | null)[]
  const isMoved = was?.idphongban !== is?.idphongban || (was?.idbophan ?? '') !== (is?.idbophan ?? '')
  if (was && is) return isMoved ? takeTasks(backend, id, is) : undefined
  return is?.maCu?.length ? takeYears(backend, [id]) : undefined
})

/** Lots that went to another team before their tasks followed. */
daily('tasks of moved lots', '00:40', async (backend) => {
  await backend.documents.ready(FARMING_PLANS, { where: [['loKey', '==', '']] })
  for (const [at, lot] of catalog(backend).entries()) {
    takeTasks(backend, lot.id, lot)
    if (at % 10 === 9) await breathe()
  }
})

/** A telephone may have kept them since before the correction. */
const nameLots = gathered((backend, ids) => {
  const { documents } = backend
  const lots = lotsByKey(catalog(backend))
  for (const id of ids) {
    const path = `${FERTILISER_DIARY}/${id}`
    const row = documents.get(path)
    const loCode = lots.get(_loKeyOf(row?.loCode))?.idvc_danhmuc_lo
    if (loCode && _loKeyOf(loCode) !== _loKeyOf(row!.loCode))
      documents.update(path, { loCode, loKey: _loKeyOf(loCode) })
  }
})
onWrite(FERTILISER_DIARY, ({ backend, id, before, after }) => {
  const isNew = !before && !!after && isLately(after)
  return isNew && !backend.documents.get(`${COL.lo}/${lotId(after.loCode)}`) ? nameLots(backend, [id]) : undefined
})
