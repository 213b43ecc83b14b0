// Quality certificates by the results of their lots: which lots get one (`FAULTS`), what its paper says, and what the laboratory has
// found since.
import { gradeKey } from '#records/factories'
import { LATEX_SAMPLES, SAMPLES, TESTS_LATEX } from '#records/laboratory'
import { LAB_SETTINGS } from '#records/laboratory-plan'
import type { LabSample, LatexSample, SvrSample } from '#records/laboratory-samples'
import type { TestSheet } from '#records/laboratory-sheets'
import type { LatexTable, StandardDocument } from '#records/laboratory-standards'
import {
  CERTIFICATES_SVR,
  type LatexCertificate,
  type PrintedCertificate,
  SHIPPING_ORDERS,
  type ShippingOrder,
  type SvrCertificate,
} from '#records/quality-shipping'
import { filedAs, latexLacks, latexLots, latexVerdict } from '#chatluong/sheets/core/latex'
import {
  certificateRows,
  deliveredLatex,
  deliveredLots,
  LATEX_STANDARD,
  latexRows,
  overColumn,
  printedCertificate,
} from '#chatluong/shipping/core/certificate'
import { weightOf } from '#chatluong/shipping/core/lot-weight'
import { isInternalGrade } from '#chatluong/terms/core/constants'
import { LotBook, type LotKey, lotKey, lotNumber } from '#chatluong/terms/core/lot-identity'
import { type MethodNames, takeMethods } from '#chatluong/terms/core/methods'
import type { SvrLot } from '#chatluong/verdicts/core/evaluate'
import { DEFAULT_LATEX_SPECS } from '#chatluong/verdicts/core/standards-rules'
import { lotOfSample } from '#sanxuat/lots/core/known-by'
import { tonLo } from '#sanxuat/lytam/core/stock'
import { round, showNumber, sum } from '#utils/numbers'
import { isSlip } from '#sanxuat/core/surplus'
import type { Ask } from '#backend/rules/index'
import type { Reader } from '#backend/rules/reader'
import { judgeLots } from './lot-verdicts'
import { lotsNumbered } from './sampled-lots'
import { tankOf } from './tanks-of-samples'

type Order = Omit<ShippingOrder, 'id'>
/** A line of the books. */
export type Certificate = Omit<SvrCertificate, 'id'> | Omit<LatexCertificate, 'id'>

interface Goods {
  latex: boolean
  names: readonly string[]
  grade: string
  day: string
}
const goodsOf = (row: Certificate, order?: Order): Goods => ({
  latex: 'productType' in row,
  names: row.selectedLots ?? order?.selectedLots ?? [],
  grade: ('productType' in row ? row.productType : row.svrType) || order?.grade || '',
  day: row.certDate,
})

/** A lot as the laboratory knows it now. */
interface Lot {
  name: string
  sample?: LabSample
  /** It has a result by which it is not of this grade. */
  fails: boolean
  /** What is still to be measured. */
  lacks: string
  /** Tonnes; 0 where no book weighs it. */
  weight: number
}
interface Delivery extends Pick<PrintedCertificate, 'standard' | 'columns' | 'rows'> {
  lots: Lot[]
  /** The factory's numbers of latex. */
  made?: string[]
}

/** Older orders hold bare numbers: the latest lot is meant that there was on the day of the certificate. */
function keyOf({ earlier }: Reader, name: string, day: string): LotKey {
  const named = name.includes('/') ? [] : (earlier(SAMPLES, 'batchPKN', '==', name) as unknown as SvrSample[])
  const sample = new LotBook(named).latest(name, day)
  return sample ? lotKey(sample) : (name as LotKey)
}

function rubber(from: Reader, { names, grade, day }: Goods): Delivery {
  const keys = names.map((name) => keyOf(from, name, day))
  const { sampleOf, statusOfLot, lackOf, allResults, judge, specOf, standard } = judgeLots(from, new Set(keys))
  const results = allResults()
  const fails = (lot: SvrLot | undefined) => !!lot && !isInternalGrade(grade) && judge(lot, grade).status === 'RH'
  const weigh = (sample: SvrSample) => {
    const named = from.earlier(SAMPLES, 'batchNM', '==', sample.batchNM ?? '') as unknown as SvrSample[]
    return weightOf(sample, lotOfSample(sample, lotsNumbered(from.earlier, sample.batchNM ?? ''), named))
  }
  const printed = deliveredLots(keys, results, sampleOf, grade)
  return {
    lots: keys.map((key) => {
      const sample = sampleOf(key)
      const { lot, status } = statusOfLot(key)
      return {
        name: lotNumber(key),
        sample: sample?.deletedAt ? undefined : sample,
        // The paper names every result, also those beyond the number that a verdict takes.
        fails: [lot, results.get(key)].some(fails),
        lacks: status === 'pending' ? lackOf(key) || 'kết quả' : '',
        weight: sample ? weigh(sample) : 0,
      }
    }),
    standard,
    columns: printed.map(overColumn),
    rows: certificateRows(printed, specOf(grade)),
  }
}

const latexTable = ({ get }: Reader) =>
  Object.entries(
    (get(`${LAB_SETTINGS}/standardSpecs_latex`) as StandardDocument<LatexTable> | null)?.specs ?? DEFAULT_LATEX_SPECS,
  )
function latex(from: Reader, { names, grade }: Pick<Goods, 'names' | 'grade'>): Delivery {
  const samples = names.map((name) => {
    const named = from.earlier(LATEX_SAMPLES, 'batchPKN', '==', name) as unknown as LatexSample[]
    return named.find(({ deletedAt }) => !deletedAt) ?? named[0]
  })
  const days = new Set(samples.flatMap((sample) => (sample ? filedAs(sample).day : [])))
  const sheets = [...days].flatMap((day) => from.earlier(TESTS_LATEX, 'testDate', '==', day) as unknown as TestSheet[])
  const results = latexLots(sheets.filter(({ deletedAt }) => !deletedAt))
  const specs = latexTable(from).find(([name]) => gradeKey(name) === gradeKey(grade))?.[1] ?? {}
  return {
    lots: names.map((name, at) => {
      const [sample, lot] = [samples[at], results.get(name)]
      const tank = tankOf(from, sample)
      return {
        name,
        sample: sample?.deletedAt ? undefined : sample,
        fails: !!lot && latexVerdict(lot, specs) === 'failed',
        lacks: latexLacks(lot, specs),
        weight: tank?.code ? (tonLo(tank).nhap + tonLo(tank).dieuChinh) / 1000 : 0,
      }
    }),
    standard: LATEX_STANDARD,
    columns: [...names],
    rows: latexRows(deliveredLatex(names, results, grade), specs),
    made: samples.flatMap((sample) => sample?.batchNM || tankOf(from, sample)?.code || []),
  }
}

/** Has this latex a result by which it fails, whatever the sample says that it is? */
export const hasFailedLatex = (from: Reader, { batchPKN = '' }: Partial<LatexSample>) =>
  latexTable(from).some(([grade]) => latex(from, { names: [batchPKN], grade }).lots[0]!.fails)

const deliveryOf = (from: Reader, goods: Goods) => (goods.latex ? latex : rubber)(from, goods)

/** Why a lot gets no certificate of a grade: the first that is so. */
const FAULTS: readonly ((lot: Lot, grade: string) => string | false)[] = [
  ({ sample }) => !sample && 'không có trong sổ mẫu',
  ({ sample }, grade) => gradeKey(sample?.grade) !== gradeKey(grade) && `nay là ${sample?.grade}`,
  ({ fails }, grade) => fails && `không đạt ${grade}`,
  ({ lacks }) => !!lacks && `còn thiếu ${lacks}`,
]

/** Tonnes by which scales and books may differ. */
const WEIGHING_TOLERANCE = 0.05
/** Also sees what else the commit issues. */
type Certified = Reader & Pick<Ask, 'find'>

/**
 * What a lot of block rubber is certified for already, where too little is left of it for this certificate. Latex leaves a tank by
 * the factory's slips, which know what is in it. A certificate that nobody may sign any more takes nothing.
 */
function certifiedTwice({ get, find }: Certified, row: Certificate, { weight }: Lot, at: number): string {
  const lot = row.selectedLots![at]!
  const tonnesOf = ({ selectedLots, lotTons }: Certificate) => lotTons?.[selectedLots!.indexOf(lot)] ?? weight
  const others = (find(CERTIFICATES_SVR, 'selectedLots', 'array-contains', lot) as unknown as SvrCertificate[]).flatMap(
    (one) => {
      const order = get(`${SHIPPING_ORDERS}/${one.shippingOrderId}`) as unknown as ShippingOrder | null
      return order?.status === 'certified' && order.failedLots?.length ? [] : { ...one, orderNo: order?.orderNo }
    },
  )
  const left = round(Math.max(0, weight - sum(others.map(tonnesOf))), 2)
  if (!others.length || (weight && tonnesOf(row) <= left + WEIGHING_TOLERANCE)) return ''
  return `đã có chứng chỉ theo CTGH ${others.map(({ orderNo }) => orderNo).join(', ')}, chỉ còn ${showNumber(left)} tấn`
}

/** Why this certificate is not issued, behind "Lỗi cấp chứng chỉ: "; '' if it may. */
export function issueFault(from: Certified, row: Certificate): string {
  const goods = goodsOf(row)
  const { names, grade } = goods
  const missing = Object.entries({ lô: names.length, hạng: grade, 'số lượng': row.quantity }).filter(
    ([, said]) => !said,
  )
  if (missing.length) return `chỉ thị chưa ghi ${missing.map(([what]) => what).join(', ')}: sửa chỉ thị rồi cấp lại.`
  const { lots } = deliveryOf(from, goods)
  const faults = lots.flatMap((lot, at) => {
    const [fault] = FAULTS.flatMap((found) => found(lot, grade) || [])
    const twice = !fault && !goods.latex && certifiedTwice(from, row, lot, at)
    return fault || twice ? `${lot.name} ${fault || twice}` : []
  })
  if (faults.length) return `lô ${faults.join(', ')}. Sửa chỉ thị để bỏ lô này.`
  const weights = lots.map(({ weight }) => weight)
  return isSlip(row.quantity, weights)
    ? `chỉ thị ghi ${showNumber(row.quantity)} tấn, các lô chỉ có ${showNumber(sum(weights))} tấn: thừa một chữ số?`
    : ''
}

/** What the paper of a line of the books says, by the results as they stand now. */
export function paperOf(from: Reader, row: Certificate, stored: Order): PrintedCertificate {
  takeMethods((from.get(`${LAB_SETTINGS}/testMethods`)?.names ?? {}) as MethodNames)
  const { lots: _lots, made, ...results } = deliveryOf(from, goodsOf(row, stored))
  return printedCertificate(row, { ...stored, selectedLots: row.selectedLots ?? stored.selectedLots }, results, made)
}

/** Which lots of a delivery have other results than its certificate says, and which fail by now; without one every result counts. */
export function foundSince(
  from: Reader,
  order: Order,
  row?: Certificate,
): Required<Pick<ShippingOrder, 'correctedLots' | 'failedLots'>> {
  const { productType, selectedLots, grade, orderDate: day } = order
  const goods = row ? goodsOf(row, order) : { latex: productType === 'Latex', names: selectedLots, grade, day }
  const { lots, rows } = deliveryOf(from, goods)
  // What the paper says was good enough by the limits of its day.
  const isOther = (at: number) => !!row?.printed?.rows.some(({ values }, nth) => values[at] !== rows[nth]?.values[at])
  return {
    correctedLots: goods.names.filter((_, at) => isOther(at)),
    failedLots: goods.names.filter((_, at) => (!row || isOther(at)) && lots[at]!.fails),
  }
}
