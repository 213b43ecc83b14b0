// Quality certificates by the results of their lots: who may get one, and what its paper says.
import type { FinishedLot } from '#records/finished-lots'
import { LATEX_SAMPLES, SAMPLES, TESTS_LATEX } from '#records/laboratory'
import { LAB_SETTINGS } from '#records/laboratory-plan'
import type { LabSample, LatexSample, SvrSample } from '#records/laboratory-samples'
import type { TestSheet } from '#records/laboratory-sheets'
import type { LatexTable, StandardDocument } from '#records/laboratory-standards'
import { gradeKey } from '#records/factories'
import { STORAGE_LOTS, type StorageLot } from '#records/latex-workbook'
import {
  CERTIFICATES_LATEX,
  CERTIFICATES_SVR,
  type LatexCertificate,
  type PrintedCertificate,
  SHIPPING_ORDERS,
  type ShippingOrder,
  type SvrCertificate,
} from '#records/quality-shipping'
import { filedAs, latexLacks, latexLots, latexStatuses, latexVerdict } from '#chatluong/sheets/core/latex'
import {
  certificateRows,
  deliveredLatex,
  deliveredLots,
  LATEX_STANDARD,
  latexRows,
  overColumn,
  printedCertificate,
} from '#chatluong/shipping/core/certificate'
import { isInternalGrade } from '#chatluong/terms/core/constants'
import { LotBook, type LotKey, lotKey, namesOf, numberOf } from '#chatluong/terms/core/lot-identity'
import { type MethodNames, takeMethods } from '#chatluong/terms/core/methods'
import { hasResults, type SvrLot } from '#chatluong/verdicts/core/evaluate'
import { DEFAULT_LATEX_SPECS } from '#chatluong/verdicts/core/standards-rules'
import { heaviestOf, weightOf } from '#chatluong/shipping/core/lot-weight'
import { lotCode, lotDay } from '#sanxuat/lots/core/finished-lots'
import { isNear, isPackedAfter, isSampleOf, lotOfSample, tankOfNumber } from '#sanxuat/lots/core/known-by'
import { hasJoined } from '#sanxuat/lytam/core/lot-tests'
import { firstDayOf, tonLo } from '#sanxuat/lytam/core/stock'
import { tenLoai } from '#sanxuat/lytam/specification'
import { showDay } from '#utils/dates'
import { round, showNumber, sum } from '#utils/numbers'
import { codeKey, isDocumentId, spellings } from '#utils/text'
import type { Ask } from '#backend/rules/index'
import { judgeLots } from './lot-verdicts'
import { once } from '#backend/rules/per-commit'
import type { Reader } from '#backend/rules/reader'
import { lotsNumbered } from './sampled-lots'

type Order = Omit<ShippingOrder, 'id'>

/** Older orders hold bare numbers: the latest lot is meant that there was on the day of the certificate. */
const keysOf = ({ earlier }: Reader, selected: readonly string[], certDate: string) =>
  selected.map((id): LotKey => {
    if (id.includes('/')) return id
    const sample = new LotBook(earlier(SAMPLES, 'batchPKN', '==', id) as unknown as SvrSample[]).latest(id, certDate)
    return sample ? lotKey(sample) : id
  })

function latexResults({ get, earlier }: Reader, { selectedLots, grade }: Pick<Order, 'selectedLots' | 'grade'>) {
  const samples = selectedLots.flatMap(
    (number) => earlier(LATEX_SAMPLES, 'batchPKN', '==', number) as unknown as LatexSample[],
  )
  // Results are filed under the day of their sample.
  const days = [...new Set(samples.map(({ prepDate, sampleDate }) => prepDate || sampleDate || ''))]
  const sheets = days.flatMap((day) => earlier(TESTS_LATEX, 'testDate', '==', day) as unknown as TestSheet[])
  const stored = get(`${LAB_SETTINGS}/standardSpecs_latex`) as StandardDocument<LatexTable> | null
  const table = Object.entries(stored?.specs ?? DEFAULT_LATEX_SPECS)
  const specs = table.find(([name]) => gradeKey(name) === gradeKey(grade))?.[1] ?? {}
  const own = sheets.filter((one) => !one.deletedAt)
  /** Of several results the last counts on the sheets: a further row does not make up for one that failed. */
  const everFailed = (number: string, limits = specs) =>
    own.some(({ indicator, rows = [] }) =>
      rows.some((row) => {
        const lot = String(row.lot) === number && latexLots([{ indicator, rows: [row] }]).get(number)
        return !!lot && latexVerdict(lot, limits) === 'failed'
      }),
    )
  const waits = (sample: LatexSample) =>
    latexStatuses([{ ...sample, status: 'completed' }], (indicator) =>
      own.flatMap((one) => (one.indicator === indicator ? (one.rows ?? []) : [])),
    ).length > 0
  /** Whatever the sample says that it is. */
  const failsAny = (number: string) => table.some(([, limits]) => everFailed(number, limits))
  return { samples, specs, results: latexLots(own), everFailed, failsAny, waits }
}

/** Has this latex a result by which it fails? */
export const hasFailedLatex = (from: Reader, { batchPKN = '', grade = '' }: Partial<LatexSample>) =>
  latexResults(from, { selectedLots: [batchPKN], grade }).failsAny(batchPKN)

/** The factory's lots are written "AD900" by some, and "AD 900" by others. */
function numbered<Row>({ earlier }: Reader, name: string, field: string, number: string) {
  const key = codeKey(number)
  const written = new Set([...spellings(number), key.replace(/^\p{L}+(?=\d)/u, '$& ')])
  return earlier(name, field, 'in', [...written]).filter((one) => codeKey(one[field]) === key) as Row[]
}

/** The tank that a sample came from. Samples that the laboratory wrote itself know the factory's number, as "12.1", alone. */
export function tankOf(from: Reader, sample: LatexSample | undefined): StorageLot | undefined {
  const { lyTamLoId: id = '', batchNM, sampleDate = '' } = sample ?? {}
  if (id) return { ...(isDocumentId(id) && from.get(`${STORAGE_LOTS}/${id}`)), id } as StorageLot
  const ofNumber = batchNM ? numbered<StorageLot>(from, STORAGE_LOTS, 'code', batchNM) : []
  return tankOfNumber(ofNumber, sampleDate, (lot) => ({ year: lot.nam, first: firstDayOf(lot) }))
}

/** What the tank held, in tonnes; undefined for one that is not in the factory's book. */
function tankWeight(tank: StorageLot | undefined) {
  if (!tank?.code) return undefined
  const { nhap, dieuChinh } = tonLo(tank)
  return Math.max(0, nhap + dieuChinh) / 1000
}

/** Latex that came into the tank after its sample was taken: nobody has tested what is there now. */
const isMixed = (sample: LatexSample, tank: StorageLot | undefined) =>
  !!tank?.code && hasJoined(tank, { id: sample.id, ngay: filedAs(sample).day, pkn: sample.batchPKN })

const kinds = ['HA', 'LA'] as const
/** The factory's book knows which of its two kinds of latex is in the tank. */
const isOtherKind = (grade: string, tank: StorageLot | undefined) =>
  !!tank?.loai && kinds.some((kind) => kind !== tank.loai && gradeKey(tenLoai(kind)) === gradeKey(grade))

/** Does the text name tanks as the factory's book does, "12.1", or nearly: "Bồn 12,1", "12-1", "12.1, 13.1"? */
export const namesTanks = (text = '') => /(?<!\d)\d{1,2}[.,]\d|(?<![\p{L}\d])\d{1,2}[^\p{L}\d]\d/u.test(text)
/** Also "AD301" once the book has called a tank so. */
function isTankNumber({ earlier }: Reader, { batchNM = '', sampleDate = '' }: LatexSample) {
  if (namesTanks(batchNM)) return true
  const series = batchNM.toUpperCase().match(/\p{L}+(?=\s*\d)/gu) ?? []
  return series.some((letters) =>
    (earlier(STORAGE_LOTS, 'code', '>=', letters) as unknown as StorageLot[]).some(
      (tank) =>
        tank.code.startsWith(letters) && tank.nam === Number(sampleDate.slice(0, 4)) && firstDayOf(tank) <= sampleDate,
    ),
  )
}
/** A sample that names a tank of the factory which no book has: nobody knows what was in it. */
const isOfNoTank = (from: Reader, sample: LatexSample, tank: StorageLot | undefined) =>
  !tank?.code && (!!sample.lyTamLoId || isTankNumber(from, sample))

/** What a lot weighs by the factory's book, in tonnes; 0 when that does not have it. */
function inBook({ earlier }: Reader, sample: SvrSample) {
  const { batchNM = '' } = sample
  const samples = earlier(SAMPLES, 'batchNM', '==', batchNM) as unknown as SvrSample[]
  return weightOf(sample, lotOfSample(sample, lotsNumbered(earlier, batchNM), samples))
}
/** The lot that the certificate would be taken for: it was packed after the sample that bears its number. */
function laterLot({ earlier }: Reader, sample: SvrSample) {
  const isNamed = (lot: FinishedLot) => !lot.deletedAt && isSampleOf(lot)({ ...sample, prepDate: '' })
  const named = lotsNumbered(earlier, sample.batchNM ?? '').filter(isNamed)
  return named.every((lot) => isPackedAfter(lot, sample.prepDate)) ? named[0] : undefined
}

/** All that the laboratory has taken of the same latex: of its tank, or under the factory's number where no book has one. */
function samplesOf(from: Reader, sample: LatexSample | undefined, tank: StorageLot | undefined): LatexSample[] {
  const number = tank ? tank.code : sample?.batchNM
  const samples = [
    ...(tank ? (from.earlier(LATEX_SAMPLES, 'lyTamLoId', '==', tank.id) as unknown as LatexSample[]) : []),
    ...(number ? numbered<LatexSample>(from, LATEX_SAMPLES, 'batchNM', number) : []),
  ]
  const day = filedAs(sample ?? {}).day
  return samples.filter((one) => tankOf(from, one)?.id === tank?.id && (!!tank || isNear(filedAs(one).day, day)))
}

/** Latex fails by the last of its samples, whichever one the certificate names. Their numbers run on through a day. */
function failedSince(from: Reader, order: Order, sample: LatexSample, tank: StorageLot | undefined) {
  const placeOf = (one: LatexSample) => `${filedAs(one).day} ${one.batchPKN}`
  const later = samplesOf(from, sample, tank).filter((one) => !one.deletedAt && placeOf(one) > placeOf(sample))
  const numbers = [...new Set(later.flatMap(({ batchPKN }) => batchPKN ?? []))]
  if (!numbers.length) return undefined
  const { everFailed } = latexResults(from, { ...order, selectedLots: numbers })
  return numbers.find((one) => everFailed(one))
}

interface Stock {
  id: string
  tonnes: number
  /** Of block rubber: by the factory's book. */
  isWeighed?: boolean
  names: string[]
}
/** What is sold of a lot comes out of one stock: a tank may have been sampled more than once. In tonnes, at most. */
function stockOf(from: Reader, latex: boolean, lot: string): Stock {
  if (!latex) {
    const number = numberOf(lot)
    const sample = new LotBook(once<SvrSample>(from, SAMPLES, 'batchPKN', number)).get(lot)
    const weighed = (sample && inBook(from, sample)) || 0
    return { id: lot, tonnes: weighed || heaviestOf(sample), isWeighed: !!weighed, names: [lot, number] }
  }
  const [sample] = from.earlier(LATEX_SAMPLES, 'batchPKN', '==', lot) as unknown as LatexSample[]
  const tank = tankOf(from, sample)
  const names = [...new Set([lot, ...samplesOf(from, sample, tank).flatMap(({ batchPKN }) => batchPKN ?? [])])].sort()
  return { id: tank?.id ?? names[0]!, tonnes: tankWeight(tank) ?? heaviestOf(), names }
}

type Sold = Pick<Order, 'productType' | 'quantity' | 'lotTons'> & { certDate: string; orderNo?: string }

/** Nobody signs a paper of which a lot has failed since: the next certificate of the same delivery takes its place. */
function makesWay({ get }: Reader, { shippingOrderId: id }: SvrCertificate, { orderNo }: Pick<Sold, 'orderNo'>) {
  const { status, failedLots, orderNo: number } = (get(`${SHIPPING_ORDERS}/${id}`) ?? {}) as Partial<ShippingOrder>
  return !!orderNo && status === 'certified' && !!failedLots?.length && codeKey(number) === codeKey(orderNo)
}

const soldAlready = (lots: readonly string[], orders: readonly string[], left: number) =>
  `lô ${namesOf(lots).join(', ')} đã có chứng chỉ theo CTGH ${orders.join(', ')}, chỉ còn ${showNumber(left)} tấn`

const orderOf = (from: Reader, { shippingOrderId: id }: SvrCertificate) =>
  String(from.get(`${SHIPPING_ORDERS}/${id}`)?.orderNo ?? id)

/** Each lot of block rubber by itself: what is left of another one does not make up for it. */
function rubberSoldTwice(
  from: Certified,
  order: Omit<Sold, 'productType' | 'certDate'>,
  lots: readonly string[],
): string {
  const stocks = new Map<string, Stock>()
  function stock(lot: string): Stock {
    const found = stocks.get(lot) ?? stockOf(from, false, lot)
    stocks.set(lot, found)
    return found
  }
  /** Older orders do not say how much they take of each lot: all of those that are weighed, and the rest of the others. */
  const takes = ({ lotTons, quantity }: Pick<Sold, 'lotTons' | 'quantity'>, of: readonly string[], at: number) => {
    if (lotTons?.length) return lotTons[at]!
    const all = of.map(stock)
    const { tonnes, isWeighed } = stock(of[at]!)
    const tonnesOf = (weighed: boolean) => sum(all.map((one) => (one.isWeighed === weighed ? one.tonnes : 0)))
    const share = isWeighed ? quantity : quantity - tonnesOf(true)
    const alike = tonnesOf(!!isWeighed)
    return (tonnes * Math.max(0, Math.min(share, alike))) / alike
  }
  const holding = new Map<string, SvrCertificate>()
  const short = lots.flatMap((lot, at) => {
    const { tonnes, names } = stock(lot)
    const rows = names.flatMap((name) => from.find(CERTIFICATES_SVR, 'selectedLots', 'array-contains', name) as never[])
    const taken = (rows as SvrCertificate[]).flatMap((row) => {
      const theirs = keysOf(from, row.selectedLots ?? [], row.certDate)
      const place = theirs.indexOf(lot as LotKey)
      return place < 0 || makesWay(from, row, order) ? [] : [{ row, tonnes: takes(row, theirs, place) }]
    })
    // Below nothing, too: who may be off by 10 kg may be so once.
    const left = round(tonnes - sum(taken.map((one) => one.tonnes)), 2)
    if (!taken.length || takes(order, lots, at) <= left + 0.01 + 1e-9) return []
    for (const { row } of taken) holding.set(row.id, row)
    return [{ lot, left }]
  })
  if (!short.length) return ''
  const orders = [...holding.values()].map((row) => orderOf(from, row))
  return soldAlready(
    short.map(({ lot }) => lot),
    orders,
    round(sum(short.map(({ left }) => Math.max(0, left))), 2),
  )
}

/**
 * Several deliveries may get their parts of a lot, each with its certificate, but all together no more than there is: says
 * what is left where it is not enough.
 */
export function soldTwice(from: Certified, order: Sold, lots: readonly string[]): string {
  if (order.productType !== 'Latex') return rubberSoldTwice(from, order, keysOf(from, lots, order.certDate))
  const others = new Map<string, SvrCertificate>()
  const own = lots.map((lot) => ({ ...stockOf(from, true, lot), lot }))
  const shared = own.filter(({ names }) => {
    const found = names.flatMap((name) => from.find(CERTIFICATES_LATEX, 'selectedLots', 'array-contains', name))
    const rows = (found as unknown as SvrCertificate[]).filter((row) => !makesWay(from, row, order))
    for (const row of rows) others.set(row.id, row)
    return rows.length > 0
  })
  if (!shared.length) return ''
  const theirs = [...others.values()].flatMap(({ selectedLots = [] }) => selectedLots)
  const stocks = new Map([...own, ...theirs.map((lot) => stockOf(from, true, lot))].map((one) => [one.id, one.tonnes]))
  const left = round(sum([...stocks.values()]) - sum([...others.values()].map((row) => row.quantity)), 2)
  if (order.quantity <= left + 0.01 + 1e-9) return ''
  const orders = [...others.values()].map((row) => orderOf(from, row))
  return soldAlready(
    shared.map(({ lot }) => lot),
    orders,
    Math.max(0, left),
  )
}

const failsGrade = (judge: ReturnType<typeof judgeLots>['judge'], lot: SvrLot | undefined, grade: string) =>
  !!lot && !isInternalGrade(grade) && judge(lot, grade).status === 'RH'

/** Also sees what else the commit issues. */
type Certified = Reader & Pick<Ask, 'find'>

/** Why an order gets no certificate of this day, behind "Lỗi cấp chứng chỉ: "; '' if it may. */
export function issueFault(from: Certified, order: Order, certDate: string): string {
  const { selectedLots, lotTons, grade, productType, quantity } = order
  if (!selectedLots?.length) return 'chỉ thị chưa chọn lô nào.'
  if (lotTons?.length && lotTons.length !== selectedLots.length) return 'chỉ thị chưa ghi đủ số tấn của từng lô.'
  // The paper would name the kind of rubber in its place, and no limit that a lot could fail.
  if (!grade) return 'chỉ thị chưa chọn hạng.'
  // It would use nothing of its lots, and the next one could sell them again.
  if (!(quantity > 0)) return 'chỉ thị chưa ghi số lượng.'
  const named = productType === 'Latex' ? selectedLots : keysOf(from, selectedLots, certDate)
  const twice = named.find((lot, at) => named.indexOf(lot) !== at)
  if (twice) return `lô ${numberOf(twice)} có hai lần trong chỉ thị.`
  const failed: string[] = []
  /** Tonnes, at most; `isKnown`: no less, either. */
  const weights: number[] = []
  let isKnown = true
  const weigh = (tonnes: number | undefined, sample?: Partial<SvrSample>) => {
    weights.push(tonnes ?? heaviestOf(sample))
    isKnown &&= tonnes !== undefined
  }
  let [made, prepared] = ['', '']
  const know = ({ sampleDate = '', prepDate = '' }: LabSample) => {
    if (sampleDate > made) made = sampleDate
    if (prepDate > prepared) prepared = prepDate
  }
  if (productType === 'Latex') {
    const { samples, specs, results, everFailed, waits } = latexResults(from, order)
    samples.forEach(know)
    const stocks = new Set<string>()
    for (const number of selectedLots) {
      const sample = samples.find(({ batchPKN, deletedAt }) => batchPKN === number && !deletedAt)
      const tank = tankOf(from, sample)
      // Two samples of one tank are the same latex.
      const { id, tonnes } = stockOf(from, true, number)
      if (!stocks.has(id)) weigh(tonnes)
      stocks.add(id)
      const lot = results.get(number)
      if (!sample) failed.push(`${number} không có trong sổ mẫu`)
      else if (gradeKey(sample.grade) !== gradeKey(grade)) failed.push(`${number} nay là ${sample.grade}`)
      // Its results would do for any latex that the certificate names.
      else if (!sample.batchNM && !tank) failed.push(`${number} chưa ghi số lô NM`)
      else if (isOfNoTank(from, sample, tank))
        failed.push(`${number} ghi bồn ${sample.batchNM || sample.lyTamLoId} không có trong sổ nhà máy`)
      else if (isMixed(sample, tank)) failed.push(`${number}: bồn ${tank!.code} nhận thêm mủ sau khi lấy mẫu này`)
      else if (isOtherKind(grade, tank)) failed.push(`${number}: bồn ${tank!.code} chứa ${tenLoai(tank!.loai)}`)
      else if (!Object.keys(specs).length) failed.push(`${number} có hạng chưa có giới hạn (${grade})`)
      else {
        const verdict = lot ? latexVerdict(lot, specs) : 'pending'
        const since = failedSince(from, order, sample, tank)
        if (since)
          failed.push(
            `${number}: mẫu sau ${since} của ${tank ? `bồn ${tank.code}` : `lô ${sample.batchNM}`} không đạt ${grade}`,
          )
        else if (verdict === 'failed') failed.push(`${number} không đạt ${grade}`)
        else if (everFailed(number)) failed.push(`${number} còn dòng kết quả không đạt trên phiếu`)
        else if (verdict === 'pending') failed.push(`${number} còn thiếu ${latexLacks(lot, specs)}`)
        else if (waits(sample)) failed.push(`${number} còn chờ kết quả`)
      }
    }
  } else {
    const keys = named
    const { sampleOf, statusOfLot, judge, lackOf, allResults } = judgeLots(from, new Set(keys))
    const every = allResults()
    const fails = (lot: SvrLot | undefined) => failsGrade(judge, lot, grade)
    for (const [at, key] of keys.entries()) {
      const sample = sampleOf(key)
      if (!sample || sample.deletedAt) {
        failed.push(`${numberOf(key)} không có trong sổ mẫu`)
        continue
      }
      know(sample)
      const [tonnes, part] = [inBook(from, sample) || undefined, lotTons?.[at]]
      if (part === undefined) weigh(tonnes, sample)
      else if (part > 0 && part <= (tonnes ?? heaviestOf(sample)) + 0.01 + 1e-9) weigh(part)
      else failed.push(`${numberOf(key)} không có ${showNumber(part)} tấn`)
      const { lot, status } = statusOfLot(key)
      const later = laterLot(from, sample)
      if (later)
        failed.push(
          `${numberOf(key)}: lô NM ${lotCode(later)} đóng gói ngày ${showDay(lotDay(later))}, sau ngày soạn mẫu này, xem lại ngày của lô hoặc số lô của mẫu`,
        )
      else if (gradeKey(sample.grade) !== gradeKey(grade)) failed.push(`${numberOf(key)} nay là ${sample.grade}`)
      else if (!lot || !hasResults(lot)) failed.push(`${numberOf(key)} không còn kết quả`)
      else if (fails(lot)) failed.push(`${numberOf(key)} rớt hạng ${grade}`)
      // The paper names every result, also those beyond the number that a verdict takes.
      else if (fails(every.get(key))) failed.push(`${numberOf(key)} có kết quả không đạt ngoài số mẫu được tính`)
      // The results that are still to come may fail it.
      else if (status === 'pending') failed.push(`${numberOf(key)} còn thiếu ${lackOf(key)}`)
    }
  }
  if (failed.length) return `lô ${failed.join(', ')}. Sửa chỉ thị để bỏ lô này.`
  const most = round(sum(weights), 2)
  const isPart = !isKnown || productType === 'Latex' // a tank is delivered in parts
  const [off, words] = isPart ? [quantity - most, 'không quá'] : [Math.abs(most - quantity), 'nặng']
  if (off > 0.01 + 1e-9) return `chỉ thị ghi ${showNumber(quantity)} tấn, các lô ${words} ${showNumber(most)} tấn.`
  const twiceSold = soldTwice(from, { ...order, certDate }, named)
  if (twiceSold) return `${twiceSold} cho chỉ thị này.`
  if (certDate < made) return `Ngày cấp ${showDay(certDate)} trước ngày sản xuất của lô (${showDay(made)}).`
  return certDate < prepared ? `Ngày cấp ${showDay(certDate)} trước ngày soạn mẫu của lô (${showDay(prepared)}).` : ''
}

/** What the paper of a line of the books says, by the results as they stand now. */
export function paperOf(
  from: Reader,
  row: Omit<SvrCertificate, 'id'> | Omit<LatexCertificate, 'id'>,
  stored: Order,
): PrintedCertificate {
  takeMethods((from.get(`${LAB_SETTINGS}/testMethods`)?.names ?? {}) as MethodNames)
  const order = { ...stored, selectedLots: row.selectedLots ?? stored.selectedLots }
  if ('productType' in row) {
    const { samples, specs, results } = latexResults(from, order)
    const own = deliveredLatex(order.selectedLots, results, order.grade)
    const table = { columns: own.map(({ lot }) => lot), rows: latexRows(own, specs) }
    const made = samples.flatMap((sample) =>
      sample.deletedAt ? [] : sample.batchNM || tankOf(from, sample)?.code || [],
    )
    return printedCertificate(row, order, { standard: LATEX_STANDARD, ...table }, made)
  }
  const keys = keysOf(from, order.selectedLots, row.certDate)
  const { allResults, sampleOf, specOf, standard } = judgeLots(from, new Set(keys))
  const own = deliveredLots(keys, allResults(), sampleOf, order.grade)
  const rows = certificateRows(own, specOf(row.svrType || order.grade))
  return printedCertificate(row, order, { standard, columns: own.map(overColumn), rows })
}

/** All samples of the latex that this one was taken from: what is found in it holds for their certificates, too. */
export const sameLatex = (from: Reader, number: string) => stockOf(from, true, number).names

/**
 * Which lots of a delivery fail by now. `row`: its certificate, and which of its lots have other results than that says; without
 * one every result counts.
 */
export function foundSince(
  from: Reader,
  stored: Order,
  row?: Omit<SvrCertificate, 'id'> | Omit<LatexCertificate, 'id'>,
): Required<Pick<ShippingOrder, 'correctedLots' | 'failedLots'>> {
  const { selectedLots = stored.selectedLots, printed, certDate = stored.orderDate } = row ?? {}
  const now = row && paperOf(from, row, stored)
  // What the paper says was good enough by the limits of its day.
  const isOther = (at: number) => !!printed?.rows.some(({ values }, nth) => values[at] !== now!.rows[nth]?.values[at])
  const counts = (at: number) => !row || isOther(at)
  const grade = (row && ('productType' in row ? row.productType : row.svrType)) || stored.grade
  const order = { ...stored, selectedLots, grade }
  let fails: (lot: string, at: number) => boolean
  if (row ? 'productType' in row : stored.productType === 'Latex') {
    const { samples, everFailed } = latexResults(from, order)
    fails = (number, at) => {
      const sample = samples.find(({ batchPKN }) => batchPKN === number)
      return (
        (counts(at) && everFailed(number)) || (!!sample && !!failedSince(from, order, sample, tankOf(from, sample)))
      )
    }
  } else {
    const keys = keysOf(from, selectedLots, certDate)
    const { judge, allResults } = judgeLots(from, new Set(keys))
    const every = allResults()
    fails = (_lot, at) => counts(at) && failsGrade(judge, every.get(keys[at]!), grade)
  }
  return { correctedLots: selectedLots.filter((_, at) => isOther(at)), failedLots: selectedLots.filter(fails) }
}
