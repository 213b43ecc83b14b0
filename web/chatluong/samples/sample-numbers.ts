// The laboratory's numbers of lots as the server knows them: one number of a production year means one lot.
import { showToast } from '#components/toast'
import { LATEX_SAMPLES, SAMPLES, SYNC_EPOCH } from '#records/laboratory'
import type { LabSample, LatexSample, SvrSample } from '#records/laboratory-samples'
import {
  collection,
  db,
  doc,
  getDocsFromServer,
  increment,
  query,
  type QueryConstraint,
  runTransaction,
  type Transaction,
  where,
} from '#utils/db'
import { type Arriving, documentIdOf } from '#utils/lists/device-list'
import { productionYear } from '#chatluong/terms/core/lot-identity'
import { productionNumber } from '#chatluong/sampling/core/quantity-rules'
import { nextLotNumber } from './core/sample-book'
import type { LabList } from '#chatluong/frame/lists'
import type { SheetKind } from '#chatluong/terms/core/indicators'
import { latexSampleList, sampleList, samples } from './samples'

const VALUES_PER_QUERY = 30 // values of one `in`

/** The samples with one of these values, as the server has them now. */
export async function storedSamplesWith(
  field: 'batchPKN' | 'batchNM',
  values: readonly string[],
  ...more: QueryConstraint[]
) {
  const found: SvrSample[] = []
  for (let at = 0; at < values.length; at += VALUES_PER_QUERY) {
    const some = where(field, 'in', values.slice(at, at + VALUES_PER_QUERY))
    const { docs } = await getDocsFromServer(query(collection(db, SAMPLES), some, ...more))
    found.push(...docs.map((one) => ({ ...one.data(), id: one.id }) as SvrSample))
  }
  return found
}

async function turnOf(transaction: Transaction, year: string) {
  const entry = doc(db, SYNC_EPOCH.split('/')[0]!, `pkn-${year}`)
  await transaction.get(entry)
  return () => void transaction.set(entry, { n: increment(1) }, { merge: true })
}
/** Only one at a time changes which lots and numbers a production year has. */
export const oneAtATime = (year: string, work: (transaction: Transaction) => Promise<void>) =>
  runTransaction(db, async (transaction) => {
    const done = await turnOf(transaction, year)
    await work(transaction)
    done()
  })

/** 0: none of them is of this year. */
export const highestLabNumber = (book: readonly SvrSample[], year: string) =>
  Math.max(0, ...book.filter((one) => productionYear(one) === year).map(({ batchPKN }) => productionNumber(batchPKN)))

const others: string[] = []
let telling: ReturnType<typeof setTimeout> | undefined
/** Stays until it is closed: the labels on the samples are wrong. */
const tellNumbers = () =>
  showToast(
    `Số P.KN đã có người khác dùng lúc mất mạng, nay đổi số ${others.splice(0).join('; ')}. Hãy in lại nhãn.`,
    'error',
  )

/** What follows from other numbers: the book shows them, and readings that wait on this device go along. */
function numbered<Sample extends LabSample & { id: string }>(
  kind: SheetKind,
  list: LabList<Sample>,
  arrived: readonly Sample[],
  said: ReadonlyMap<string, { batchPKN: string }>,
) {
  const changes = arrived.flatMap(({ id, batchNM = '', batchPKN: from = '', prepDate, sampleDate }) => {
    const to = said.get(id)?.batchPKN
    return to ? [{ lot: batchNM, day: prepDate || sampleDate || '', from, to }] : []
  })
  const stored = async () => {
    for (const [id, number] of said) if (list.byId(id)) list.put(id, number)
    ;(await import('#chatluong/sheets/sheet-sending')).followNumbers(kind, changes)
    for (const { lot, from, to } of changes) others.push(`lô NM ${lot}: ${from} → ${to}`)
    clearTimeout(telling)
    telling = setTimeout(tellNumbers, 1500) // waiting lots arrive one by one
  }
  return { said, stored: changes.length ? stored : undefined }
}

/**
 * Lots that were prepared without a network keep their numbers, unless others have got them meanwhile: results are filed by
 * them.
 */
export async function numbersOnArrival(transaction: Transaction, arrived: readonly SvrSample[]): ReturnType<Arriving> {
  const given = new Map<string, { batchPKN: string }>()
  const ends: (() => void)[] = []
  for (const year of new Set(arrived.map(productionYear))) {
    ends.push(await turnOf(transaction, year))
    const own = arrived.filter((one) => productionYear(one) === year)
    const ids = new Set(own.map(({ id }) => documentIdOf(id)))
    const there = await storedSamplesWith('batchPKN', [...new Set(own.map(({ batchPKN }) => batchPKN ?? ''))])
    const taken = new Set(
      there.flatMap((one) => (productionYear(one) === year && !ids.has(one.id) ? [one.batchPKN] : [])),
    )
    const others = own.filter(({ batchPKN }) => taken.has(batchPKN))
    // Before the book has been read, the number of a deleted lot looks free: its results are filed by it.
    if (others.length && !sampleList.fresh) await sampleList.renew()
    let next = nextLotNumber(samples, year)
    for (const { id } of others) {
      while (highestLabNumber(await storedSamplesWith('batchPKN', [String(next)]), year)) next++
      given.set(id, { batchPKN: String(next++) })
    }
  }
  for (const end of ends) end()
  return numbered('SVR', sampleList, arrived, given)
}

/** The same for centrifuged latex, "LTX261224-179": the server refuses a number that another sample has. */
export async function latexNumbersOnArrival(
  _transaction: Transaction,
  arrived: readonly LatexSample[],
): ReturnType<Arriving> {
  const given = new Map<string, { batchPKN: string }>()
  for (const { id, batchPKN = '' } of arrived) {
    const [, day, count = ''] = /^(.*?)(\d+)$/.exec(batchPKN) ?? []
    const isTaken = async (number: string) => {
      const same = query(collection(db, LATEX_SAMPLES), where('batchPKN', '==', number))
      return (await getDocsFromServer(same)).docs.some((one) => one.id !== documentIdOf(id))
    }
    let number = batchPKN
    for (let next = Number(count); count && (await isTaken(number));)
      number = `${day}${String(++next).padStart(count.length, '0')}`
    if (number !== batchPKN) given.set(id, { batchPKN: number })
  }
  return numbered('LATEX', latexSampleList, arrived, given)
}
