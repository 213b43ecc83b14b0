// A lot says that the laboratory has sampled it: packing fills it up no longer once it is tested.
import { setImmediate as breathe } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import { lotsIn } from '#backend/chatluong/rules/lot-verdicts'
import { type Reader, readerFor } from '#backend/rules/reader'
import { lotsNumbered, sampledOf } from '#backend/chatluong/rules/sampled-lots'
import type { Backend } from '#backend/services'
import { Turn } from '#backend/turns'
import { sameFactory } from '#records/factories'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { SAMPLES, TESTS_SVR } from '#records/laboratory'
import type { SvrSample } from '#records/laboratory-samples'
import type { TestSheet } from '#records/laboratory-sheets'
import { LotBook } from '#chatluong/terms/core/lot-identity'
import { lotYear } from '#sanxuat/lots/core/finished-lots'
import { daily, gathered, onWrite } from '#backend/jobs/index'
import { lotsWithRoom } from '#backend/jobs/night-searches'

function tell({ documents }: Backend, from: Reader, id: string) {
  const path = `${FINISHED_LOTS}/${id}`
  const lot = documents.get<FinishedLot>(path)
  if (lot?.deletedAt && !lot.sampled) return // its number is that of another lot by now
  const sampled = lot && sampledOf({ ...from, id }, lot)
  if (lot && !isDeepStrictEqual(lot.sampled ?? null, sampled)) documents.update(path, { sampled })
}
/** Lots that these can be the samples of. */
const lotsOf = ({ earlier }: Reader, { batchNM, factory = '', sampleDate = '' }: SvrSample) =>
  (batchNM ? lotsNumbered(earlier, batchNM) : []).flatMap((lot) =>
    sameFactory(lot.factory, factory) && sampleDate.startsWith(String(lotYear(lot) ?? '')) ? lot.id : [],
  )

/** Days of test sheets, by the lots that came or went there: a day's sheets have the same ones. */
const tested = new Map<string, Set<string>>()
/** Of hundreds of samples at once most lots hear of it after the page. */
const tellLotsOf = gathered<SvrSample>(async (backend, changed) => {
  const samples = [...changed]
  const sheets = [...tested]
  tested.clear()
  let from = readerFor(backend.documents)
  const turn = new Turn()
  const letOthers = async () => {
    await turn.next()
    from = readerFor(backend.documents)
  }
  for (const [number, days] of sheets) {
    if (turn.isOver) await letOthers()
    const book = new LotBook(from.earlier(SAMPLES, 'batchPKN', '==', number) as unknown as SvrSample[])
    samples.push(...new Set([...days].flatMap((day) => book.ofRow(day, number) ?? [])))
  }
  const lots = new Set<string>()
  for (const sample of samples) {
    if (turn.isOver) await letOthers()
    for (const id of lotsOf(from, sample)) lots.add(id)
  }
  for (const id of lots) {
    if (turn.isOver) await letOthers()
    tell(backend, from, id)
  }
})

const names = ['batchNM', 'factory', 'grade', 'materialSource', 'sampleDate', 'prepDate', 'deletedAt'] as const
onWrite(SAMPLES, ({ backend, before, after }) => {
  const isOther = names.some((name) => !isDeepStrictEqual(before?.[name], after?.[name]))
  return isOther ? tellLotsOf(backend, [before, after]) : undefined
})

onWrite(TESTS_SVR, ({ backend, before, after }) => {
  const [was, is] = [before, after].map((sheet) =>
    sheet && !sheet.deletedAt ? lotsIn(sheet as unknown as TestSheet) : new Set<string>(),
  ) as [ReadonlySet<string>, ReadonlySet<string>]
  const { testDate } = (after ?? before) as unknown as TestSheet
  for (const number of [...was, ...is])
    if (was.has(number) !== is.has(number)) tested.set(number, (tested.get(number) ?? new Set()).add(testDate))
  return tellLotsOf(backend, [])
})

/** Also those that were sampled before lots said so: packing fills them up no longer. */
daily('sampled lots', '00:20', async (backend) => {
  for (const id of await lotsWithRoom(backend, undefined)) {
    tell(backend, readerFor(backend.documents), id)
    await breathe()
  }
})
