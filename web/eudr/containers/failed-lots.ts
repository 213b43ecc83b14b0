// Lots that have failed their grade in the laboratory while their containers are still here: buyers read it as soon as it is
// published, and who ships them should first.
import { html, nothing } from 'lit-html'
import type { Container } from '#records/containers'
import { gradeKey } from '#records/factories'
import type { FinishedLot } from '#records/finished-lots'
import { LATEX_SAMPLES, SAMPLES } from '#records/laboratory'
import type { LatexSample, SvrSample } from '#records/laboratory-samples'
import { STORAGE_LOTS, type StorageLot } from '#records/latex-workbook'
import { LOT_RESULTS, type LotResult } from '#records/quality-reports'
import { SHIPPING_ORDERS, type ShippingOrder } from '#records/quality-shipping'
import { lotKey, lotNumber } from '#chatluong/terms/core/lot-identity'
import { linesOf } from '#eudr/containers/core/shipped'
import { instructionBook } from '#eudr/delivery/instruction-store'
import { lotById, lots } from '#eudr/lots/lot-store'
import { hasLeft } from '#eudr/settled'
import { lotGrade } from '#sanxuat/lots/core/finished-lots'
import { lotOfSample, tankOfNumber } from '#sanxuat/lots/core/known-by'
import { collection, db } from '#utils/db'
import { FirestoreService } from '#utils/documents/firestore-service'
import { modules } from '#utils/modules'
import { codeKey, spellings } from '#utils/text'
import { readMany } from '#utils/lists/whole-collection'
import { containers } from './container-store'
import type { ContainerJob } from './container-write'

const VALUES_PER_QUERY = 30 // values of one `in`
/** The records whose field is one of these values; all have `only`, too. */
export async function findByValues<Row>(
  name: string,
  field: string,
  values: Iterable<string>,
  only: [string, '==', string][] = [],
) {
  const all = [...new Set(values)].filter(Boolean)
  const found: Row[] = []
  for (let at = 0; at < all.length; at += VALUES_PER_QUERY)
    for (const { id, data } of await readMany<Row>(collection(db, name), [
      ...only,
      [field, 'in', all.slice(at, at + VALUES_PER_QUERY)],
    ]))
      found.push({ ...data, id } as Row)
  return found
}

/** The factory's lots behind the laboratory's numbers, with their samples. */
export async function lotsByKeys(keys: ReadonlySet<string>) {
  const numbered = await findByValues<SvrSample>(SAMPLES, 'batchPKN', [...keys].map(lotNumber))
  const meant = numbered.filter((one) => keys.has(lotKey(one)) && !one.deletedAt)
  const beside = await findByValues<SvrSample>(
    SAMPLES,
    'batchNM',
    meant.map(({ batchNM = '' }) => batchNM),
  )
  return meant.map((sample) => ({ sample, lot: lotOfSample(sample, lots, beside) }))
}

/** By lot, the grade for which its rubber is not good enough. */
let failed = new Map<string, string>()

/**
 * By the tests in the factory's book. The server lets a container go that was begun before they failed: nobody knows whether
 * it had left by then.
 */
async function failedLatex(packed: readonly string[]): Promise<FinishedLot[]> {
  const tanks = packed.flatMap((id) => {
    const lot = lotById(id)
    return lot?.lyTamLoId ? [lot] : []
  })
  if (!tanks.length) return []
  const { exportCheck } = await import('#sanxuat/lytam/core/lot-tests')
  const ids = [...new Set(tanks.map(({ lyTamLoId }) => lyTamLoId!))]
  const failing = new Set<string>()
  for (let at = 0; at < ids.length; at += VALUES_PER_QUERY) {
    const where = [['__name__', 'in', ids.slice(at, at + VALUES_PER_QUERY)]] as const
    for (const lot of await FirestoreService.getDocs(STORAGE_LOTS, { where, source: 'server' }))
      if (exportCheck(lot as unknown as StorageLot)?.verdict.dat === false) failing.add(lot.id)
  }
  return tanks.filter(({ lyTamLoId = '' }) => failing.has(lyTamLoId))
}

async function failedIn(some: readonly Omit<Container, 'id'>[]): Promise<Map<string, string>> {
  const packed = some.flatMap((one) => linesOf(one as Container, lotById).map(({ lotId }) => lotId))
  const published = await findByValues<LotResult>(LOT_RESULTS, 'lotId', packed, [['status', '==', 'RH']])
  const found = new Map(published.map(({ lotId = '', grade }) => [lotId, grade]))
  // Of the lots of its deliveries the laboratory knows earlier.
  const numbers = some.flatMap(({ diId }) => spellings(instructionBook.byId(diId)?.diCode ?? ''))
  const deliveries = await findByValues<ShippingOrder>(SHIPPING_ORDERS, 'orderNo', numbers)
  const keys = new Set(deliveries.flatMap(({ failedLots = [] }) => failedLots))
  for (const { sample, lot } of await lotsByKeys(keys)) if (lot) found.set(lot.id, sample.grade ?? '')
  for (const { lyTamLoId, batchNM, sampleDate = '', deletedAt } of await findByValues<LatexSample>(
    LATEX_SAMPLES,
    'batchPKN',
    keys,
  )) {
    const numbered = lots.filter(({ latexStorage, code }) => !!latexStorage && codeKey(code) === codeKey(batchNM))
    const tank = lyTamLoId
      ? lots.find((lot) => lot.lyTamLoId === lyTamLoId)
      : tankOfNumber(numbered, sampleDate, (lot) => ({ year: Number(lot.binYear), first: lot.date ?? '' }))
    if (tank && !deletedAt) found.set(tank.id, lotGrade(tank))
  }
  for (const tank of await failedLatex(packed)) found.set(tank.id, lotGrade(tank))
  return found
}

/** Partners do not read the company's results. */
export async function readFailedLots() {
  if (!modules.eudrIsPartner) failed = await failedIn(containers.filter((one) => !hasLeft(one)))
}

/** Their codes, without those that have their lower grade by now. */
export const failedAmong = (some: readonly (FinishedLot | undefined)[], among = failed) =>
  some.flatMap((lot) =>
    lot && among.has(lot.id) && gradeKey(among.get(lot.id)!) === gradeKey(lotGrade(lot)) ? (lot.code ?? lot.id) : [],
  )

/** What is packed now, and all of a container that leaves: who corrects a seal was asked before. */
export const packedNow = ({ data, before }: ContainerJob) =>
  hasLeft(data) && !(before && hasLeft(before))
    ? (data.lotIds ?? [])
    : (data.lotIds ?? []).filter((id) => !before?.lotIds?.includes(id))

/** Asked anew: the list does not know of lots that were in no container when it was opened. */
export async function failedPacked(jobs: readonly ContainerJob[]): Promise<string[]> {
  if (modules.eudrIsPartner) return []
  const packed = jobs.map((job) => ({ ...job.data, ids: packedNow(job) })).filter(({ ids }) => ids.length)
  const found = await failedIn(packed)
  return packed.flatMap(({ containerCode, ids }) => {
    const codes = failedAmong(ids.map(lotById), found)
    return codes.length ? `${containerCode} chở lô rớt hạng theo kết quả kiểm nghiệm: ${codes.join(', ')}.` : []
  })
}

export function failedMark(some: readonly (FinishedLot | undefined)[]) {
  const codes = failedAmong(some)
  return codes.length
    ? html`<div class="text-danger" title="Theo kết quả kiểm nghiệm">⚠ Rớt hạng: lô ${codes.join(', ')}</div>`
    : nothing
}
