// Lots that may be delivered: those that have passed, with what they weigh.
import { factoriesOf } from '#records/factories'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import type { ShippingOrder } from '#records/quality-shipping'
import { gradeOfProduct } from '#src/chatluong/core/constants'
import { latexLots, latexVerdict } from '#src/chatluong/core/latex'
import { lotKey, numberOf } from '#src/chatluong/core/lot-identity'
import { reportLots } from '#src/chatluong/reports/lots'
import { latexSampleList, latexSamples, sampleList, samples } from '#src/chatluong/samples'
import { sheetLists, testsLatex } from '#src/chatluong/sheets'
import { getLatexSpecs } from '#src/chatluong/standards'
import { _getLotStatus } from '#src/chatluong/verdict'
import { collection, db, getDocs, query, where } from '#utils/db'
import { addMonths, today } from '#utils/dates'
import { round } from '#utils/numbers'

export interface ShippableLot {
  id: string
  name: string
  nm: string
  day: string
  /** Tonnes; 0 when the factory's lot is not found. */
  weight: number
}

/** A lot waits this long at most. */
const MONTHS = 12

/** Tonnes by factory, grade, day and number of the factory's lots. */
async function weights(factory: string, from: string) {
  const codes = factoriesOf(factory)
  const wanted = [where('productionDate', '>=', from)]
  const { docs } = await getDocs(query(collection(db, FINISHED_LOTS), ...wanted))
  const found = new Map<string, number>()
  for (const one of docs) {
    const lot = one.data() as FinishedLot
    if (lot.deletedAt || (codes.length && !codes.includes(lot.factory as never))) continue
    const kg = lot.totalWeight ?? lot.weightKg ?? 0
    found.set(`${gradeOfProduct(lot.product)}|${lot.productionDate}|${lot.batchNM}`, round(Number(kg) / 1000, 3))
  }
  return found
}

export async function shippableLots({
  productType,
  grade,
  factory,
}: Pick<ShippingOrder, 'productType' | 'grade' | 'factory'>) {
  const latex = productType === 'Latex'
  const needed = latex ? [latexSampleList, sheetLists.LATEX] : [sampleList, sheetLists.SVR]
  const read = await Promise.all(needed.map(async (list) => list.fresh || list.load()))
  if (read.includes(false)) throw new Error('Chưa đọc được kết quả kiểm nghiệm. Kiểm tra mạng rồi thử lại.')
  const from = addMonths(today(), -MONTHS)
  const recent = (day = '') => day >= from
  if (latex) {
    const results = latexLots(testsLatex)
    return latexSamples
      .filter((one) => !one.deletedAt && one.grade === grade && recent(one.sampleDate || one.prepDate))
      .flatMap((one): ShippableLot[] => {
        const id = String(one.batchPKN ?? '')
        const lot = results.get(id)
        if (!lot || latexVerdict(lot, getLatexSpecs(grade)) !== 'passed') return []
        return [{ id, name: id, nm: String(one.batchNM ?? ''), day: one.sampleDate || one.prepDate || '', weight: 0 }]
      })
  }
  const wanted = samples.filter(
    (one) => !one.deletedAt && one.grade === grade && (!factory || one.factory === factory) && recent(one.sampleDate),
  )
  const passed = new Set(
    reportLots(wanted)
      .filter((lot) => _getLotStatus(lot) === 'A')
      .map(({ key }) => key),
  )
  const tonnes = await weights(factory, from)
  return wanted
    .filter((one) => passed.has(lotKey(one)))
    .map((one): ShippableLot => {
      const key = lotKey(one)
      const weight = tonnes.get(`${grade}|${one.sampleDate}|${one.batchNM}`) ?? 0
      const nm = `${one.batchNM ?? ''}${one.materialSuffix ?? ''}`
      return { id: key, name: numberOf(key), nm, day: one.sampleDate ?? '', weight }
    })
    .sort((a, b) => (a.day < b.day ? 1 : a.day > b.day ? -1 : a.name.localeCompare(b.name, 'vi', { numeric: true })))
}
