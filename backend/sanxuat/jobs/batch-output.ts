// A production batch is finished when its tank is closed and all of its bales are in lots; its output is what they weigh,
// and its input what the blending tank weighs.
import { joinPath } from '#backend/documents/values'
import { readerFor } from '#backend/rules/reader'
import type { Backend } from '#backend/services'
import { BLENDING, type BlendingTank } from '#records/blending'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { LINE_RECORDS, type LineRecord } from '#records/line-records'
import { PRODUCTION_BATCHES, type ProductionBatch } from '#records/production-batches'
import { type Personnel, PERSONNEL, nameOfPerson } from '#records/personnel'
import type { TimelineEntry } from '#records/production-stages'
import { QUALITY_TESTS } from '#records/quality-tests'
import { wholeNumber } from '#sanxuat/bales/core/bales'
import { baleLines, heldOf, lotsOfTanks } from '#sanxuat/bales/core/tank-lots'
import { batchCode, runOfTankCode } from '#sanxuat/batches/core/batch-tanks'
import { afterTreatment } from '#sanxuat/batches/core/shared-latex'
import { baleWeightOfLot, lotBales } from '#sanxuat/lots/core/finished-lots'
import { batchSpans } from '#sanxuat/material-balance/core/tank-balance'
import { batchDay, batchesBeside, troughsInUse, troughsOf } from '#sanxuat/rolling/core/troughs'
import { isDay } from '#utils/dates'
import { showNumber, sum } from '#utils/numbers'
import { correct } from '#backend/jobs/correct'
import { onChange, onWrite } from '#backend/jobs/index'

type Held = Record<string, number | string>

function settle({ documents }: Backend, id: string) {
  const path = `${PRODUCTION_BATCHES}/${id}`
  const batch = documents.get<ProductionBatch>(path)
  if (!batch || batch.deletedAt) return
  const lots = documents.list(FINISHED_LOTS, { where: [[joinPath(['hoBanh', id]), '>', 0]] })
  const held = lotsOfTanks(lots.map((lot) => ({ ...lot.data, id: lot.id }))).get(id) ?? []
  const outputWeight = Math.round(sum(heldOf(batch, held).map(({ lot, bales }) => bales * baleWeightOfLot(lot))))
  const packed = !!held.length && baleLines(batch, held).every(({ remain }) => remain <= 0)
  const finished = !!batch.hoChot && packed
  const status = finished ? 'completed' : batch.status === 'completed' ? 'taodong_done' : batch.status
  if (status !== batch.status || outputWeight !== (batch.outputWeight ?? 0))
    documents.update(path, { status, outputWeight })
}

onWrite(FINISHED_LOTS, ({ backend, before, after }) => {
  const shares = (lot: object | null) =>
    (lot && !('deletedAt' in lot && lot.deletedAt) ? ((lot as FinishedLot).hoBanh ?? {}) : {}) as Held
  const size = (lot: object | null) => (lot ? `${baleWeightOfLot(lot as FinishedLot)} ${lotBales(lot)}` : '')
  const [was, now] = [shares(before), shares(after)]
  for (const id of new Set([...Object.keys(was), ...Object.keys(now)]))
    if (wholeNumber(was[id]) !== wholeNumber(now[id]) || (now[id] && size(before) !== size(after))) settle(backend, id)
})

/** What says how many bales there are, and whether the tank is closed. */
const counted = ['hoChot', 'soBanhByCa', 'soBanhThucTe', 'hoBanhExtra'] as const
onChange(PRODUCTION_BATCHES, counted, ({ backend, id }) => settle(backend, id))

onChange(PRODUCTION_BATCHES, ['stageData'], ({ backend, path, before, after }) => {
  const coagulation = afterTreatment(before, after)
  if (coagulation) backend.documents.update(path, { 'stageData.taodong': coagulation })
})

/** What names the batch beside its id says the new number. */
onChange(PRODUCTION_BATCHES, ['batchNo'], ({ backend: { documents }, id, before, after }) => {
  const { batchNo } = after
  correct(documents, QUALITY_TESTS, { batchId: id, batchNo: before.batchNo }, { batchNo })
  correct(documents, LINE_RECORDS, { taodongDate: batchDay(after) }, ({ linkedBatches: links }) => ({
    ...(links && { linkedBatches: links.map((link) => (link.batchId === id ? { ...link, batchNo } : link)) }),
  }))
})

/** The sheet of its troughs shows the limits of what it makes, if that is one thing. */
onChange(PRODUCTION_BATCHES, ['product'], ({ backend: { documents }, id, before, after }) => {
  const isOnly = ({ linkedBatches: links = [] }: LineRecord) =>
    links.length > 0 && links.every(({ batchId }) => batchId === id)
  const sheets = { taodongDate: batchDay(after), product: before.product }
  correct(documents, LINE_RECORDS, sheets, (sheet) => (isOnly(sheet) ? { product: after.product } : undefined))
})

// What went into a batch is what its tank holds; what people measured and typed for it stays as it is.
onChange(BLENDING, ['totalWeight'], ({ backend: { documents }, id, before, after, by = null }) => {
  const [old, inputWeight] = [before.totalWeight, after.totalWeight]
  if (!old || !inputWeight) return
  const [fromStatus, toStatus] = [old, inputWeight].map((kg) => `${showNumber(kg)} kg`)
  const entry: TimelineEntry = {
    action: 'tank_corrected',
    userId: by,
    userName: nameOfPerson(by ? documents.get<Personnel>(`${PERSONNEL}/${by}`) : null),
    timestamp: new Date().toISOString(),
    details: { fromStatus, toStatus },
  }
  correct(documents, PRODUCTION_BATCHES, { sourceTankId: id }, ({ inputWeight: had = 0, timeline = [] }) =>
    Math.abs(had - old) < 0.01 ? { inputWeight, timeline: [...timeline, entry] } : undefined,
  )
})

/** Rolled or packed latex is known by the day on which it coagulated, and a trough of one day holds one batch. */
function staysOnItsDay({ documents }: Backend, batch: ProductionBatch, day: string) {
  const { id } = batch
  const { earlier } = readerFor(documents)
  const sheets = ['taodongDate', 'date'].flatMap((name) => earlier(LINE_RECORDS, name, '==', batchDay(batch)))
  const isRolled = ({ deletedAt, linkedBatches }: Partial<LineRecord>) =>
    !deletedAt && linkedBatches?.some(({ batchId }) => batchId === id)
  if ((sheets as Partial<LineRecord>[]).some(isRolled)) return true
  if (earlier(FINISHED_LOTS, joinPath(['hoBanh', id]), '>', 0).some(({ deletedAt }) => !deletedAt)) return true
  const near = batchSpans(day, day).flatMap(([from, to]) =>
    documents.list(PRODUCTION_BATCHES, {
      where: [
        ['date', '>=', from],
        ['date', '<=', to],
      ],
    }),
  )
  const there = near.map(({ data }) => data).filter((one) => one.factory === batch.factory)
  const beside = troughsInUse(batchesBeside(there, id, day))
  return troughsOf(batch).some(({ muong }) => beside.has(Number(muong)))
}

/** The tank's number and day stand in those of its batch, unless somebody gave it others. */
function renamed(backend: Backend, batch: ProductionBatch, was: BlendingTank, is: BlendingTank) {
  const stood = batchDay(batch)
  const moves = was.date !== is.date && isDay(is.date) && stood === was.date
  const day = moves && !staysOnItsDay(backend, batch, is.date) ? is.date : stood
  const isCoded = !!is.code && was.code !== is.code
  const numberOf = ({ tankNo, code }: BlendingTank, on: string) =>
    batchCode(on, Number(tankNo) || 0, runOfTankCode(code) ?? undefined)
  return {
    // As the forms store it; older batches have a text.
    ...(day !== stood && { date: typeof batch.date === 'string' ? day : new Date(day) }),
    ...(isCoded &&
      batch.sourceTankCode === was.code && { sourceTankCode: is.code, sourceTankNo: Number(is.tankNo) || null }),
    ...(isCoded && batch.batchNo === numberOf(was, stood) && { batchNo: numberOf(is, day) }),
  }
}

// By its number and day a batch is told from others, by its source and grade it is packed and tested: when those of its tank
// are corrected, the batch follows, unless somebody chose others for it.
onChange(BLENDING, ['code', 'date'], ({ backend, id: tank, before, after }) =>
  correct(backend.documents, PRODUCTION_BATCHES, { sourceTankId: tank }, (batch) =>
    renamed(backend, batch, before, after),
  ),
)
onChange(BLENDING, ['sourceType', 'grade'], ({ backend: { documents }, id, before, after }) => {
  const change = (old: Partial<ProductionBatch>, now: Partial<ProductionBatch>) =>
    correct(documents, PRODUCTION_BATCHES, { sourceTankId: id, ...old }, now)
  if (before.sourceType && after.sourceType)
    change({ materialSource: before.sourceType }, { materialSource: after.sourceType })
  if (before.grade && after.grade) change({ product: before.grade }, { product: after.grade })
})
