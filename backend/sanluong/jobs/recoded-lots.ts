// A lot whose code is corrected takes its year along: farming tasks, fertiliser plan and diary go on under the new one, and it
// stays in its outside garden. Former years, minutes and weighings stay as they were.
import { setImmediate as breathe } from 'node:timers/promises'
import type { Operation } from '#backend/documents/admin'
import type { Backend } from '#backend/services'
import { FARMING_PLANS } from '#records/farming-calendar'
import { FERTILISER_DIARY, FERTILISER_PLANS } from '#records/fertiliser'
import { COL } from '#records/garden'
import { FORMER_PLACES, type FormerPlaces, LATE_DAYS, type Lot } from '#records/lots'
import { OUTSIDE_GARDENS } from '#records/outside-gardens'
import { lotKeyOf, lotId, lotsByKey } from '#sanluong/core/lot-key'
import { fertiliserPlanId } from '#sanluong/fertiliser/calculations'
import { addDays, today } from '#utils/dates'
import { lotCatalog, isLately, keyOfLot, yearsOf } from './lot-years'
import { gathered, onWrite } from '#backend/jobs/index'

/** A wrong code of December that is taken back in January gives back the year that it has taken. */
function sinceOf(documents: Backend['documents'], code: string) {
  const { den = '' } = documents.get<FormerPlaces>(`${FORMER_PLACES}/${lotId(code)}`)?.noi?.at(-1) ?? {}
  return Number((den >= addDays(today(), -LATE_DAYS) ? den : today()).slice(0, 4))
}

function renamed({ documents }: Backend, id: string, lot: Lot, old: string) {
  const loKey = keyOfLot(id, lot)
  const named = { loCode: lot.idvc_danhmuc_lo || id, loKey }
  const { idphongban, idbophan = '' } = lot
  const place = idphongban && { idphongban, idbophan }
  const since = sinceOf(documents, named.loCode)
  const operations: Operation[] = yearsOf(documents, FERTILISER_DIARY, old, since).map((row) => ({
    update: `${FERTILISER_DIARY}/${row.id}`,
    data: named,
  }))
  for (const name of [FARMING_PLANS, FERTILISER_PLANS])
    for (const plan of yearsOf(documents, name, old, since)) {
      const path = `${name}/${fertiliserPlanId(Number(plan.data.nam), loKey)}`
      if (documents.get(path)) continue
      const data = { ...plan.data, ...named, ...(name === FARMING_PLANS && place) }
      operations.push({ set: path, data }, { delete: `${name}/${plan.id}` })
    }
  // Its trucks are shared out among these lots, and the page keeps only those that the catalog has.
  const nameNow = (code: string) => (lotKeyOf(code) === old ? named.loCode : code)
  for (const { path, data } of documents.list(OUTSIDE_GARDENS))
    if (data.lo?.some((code) => nameNow(code) !== code))
      operations.push({ update: path, data: { lo: [...new Set(data.lo.map(nameNow))] } })
  if (operations.length) documents.commit(operations)
}

/** The map gives a thousand lots their codes at once. */
const takeYears = gathered(async (backend, ids) => {
  const lots = lotsByKey(lotCatalog(backend))
  const now = new Map([...lots.values()].map((lot) => [lot.id, lot]))
  for (const [at, id] of ids.entries()) {
    const lot = now.get(id)
    // All of them: the server may have been off between two corrections. Another lot may bear one since.
    const former = new Set(
      lot?.maCu?.map(lotKeyOf).filter((old) => lots.get(old) === lot && old !== keyOfLot(id, lot!)),
    )
    for (const old of former) renamed(backend, id, lot!, old)
    if (at % 10 === 9) await breathe()
  }
})

onWrite(COL.lo, ({ backend, id, before, after }) => {
  const isNew = !before && after?.maCu?.length
  return isNew ? takeYears(backend, [id]) : undefined
})

/** A telephone may have kept them since before the correction. */
const nameLots = gathered((backend, ids) => {
  const { documents } = backend
  const lots = lotsByKey(lotCatalog(backend))
  for (const id of ids) {
    const path = `${FERTILISER_DIARY}/${id}`
    const row = documents.get(path)
    const loCode = lots.get(lotKeyOf(row?.loCode))?.idvc_danhmuc_lo
    if (loCode && lotKeyOf(loCode) !== lotKeyOf(row!.loCode))
      documents.update(path, { loCode, loKey: lotKeyOf(loCode) })
  }
})
onWrite(FERTILISER_DIARY, ({ backend, id, before, after }) => {
  const isNew = !before && !!after && isLately(after)
  return isNew && !backend.documents.get(`${COL.lo}/${lotId(after.loCode)}`) ? nameLots(backend, [id]) : undefined
})
