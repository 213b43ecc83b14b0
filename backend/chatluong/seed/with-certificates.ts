// What left, or is about to leave, with a quality certificate: the laboratory's delivery instructions of the last weeks and
// its two books of certificates. Only lots that have passed are in them. The factories' containers come before.
import { judgeLots } from '#backend/chatluong/rules/lot-verdicts'
import { readerFor } from '#backend/rules/reader'
import type { Backend } from '#backend/services'
import { type Container, CONTAINERS } from '#records/containers'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { LATEX_SAMPLES, SAMPLES, TESTS_LATEX } from '#records/laboratory'
import type { LatexSample, SvrSample } from '#records/laboratory-samples'
import type { TestSheet } from '#records/laboratory-sheets'
import { type Instruction, INSTRUCTIONS } from '#records/orders'
import { SHIPPING_ORDERS, type ShippingOrder, type ShippingStatus } from '#records/quality-shipping'
import { bookLine } from '#chatluong/shipping/core/certificate-book'
import { gradeOfProduct } from '#chatluong/terms/core/constants'
import { latexLots, latexVerdict } from '#chatluong/sheets/core/latex'
import { lotKey, lotNumber } from '#chatluong/terms/core/lot-identity'
import { DEFAULT_LATEX_SPECS } from '#chatluong/verdicts/core/standards-rules'
import { addDays, today } from '#utils/dates'
import { round, sum } from '#utils/numbers'
import type { SampleRecords } from '#backend/seed/index'

/** Results are there so many days after a lot was made. */
const TESTING_DAYS = 4
/** Tonnes of centrifuged latex in a lot. */
const LATEX_LOT = 18

/**
 * A delivery in days relative to today, so the sample always looks recent. What it leaves open is
 * filled from the instruction, if it names one.
 */
interface Delivery {
  /** Days since the instruction, and since its certificate. */
  ago: number
  /**
   * Missing as long as no certificate is issued; the order then has no certificate number and no
   * line in a book.
   */
  certified?: number
  status: ShippingStatus
  shippingType?: ShippingOrder['shippingType']
  /** The factories' instruction behind it; others were sold from stock. */
  instruction?: string
  /**
   * Restricts the choice to the lots packed in this container.
   */
  container?: string
  factory?: string
  grade?: string
  customer?: string
  /**
   * The most lots to take. For rubber, leaving it out means all that fit.
   */
  lots?: number
  recipient?: string
}

/**
 * The position gives the order's id and certificate number: the first is ctgh-svr-1 with 021.
 * Inserting a row renumbers those after it.
 */
const rubber: readonly Delivery[] = [
  {
    ago: 64,
    certified: 61,
    status: 'delivered',
    instruction: 'chi-thi-4',
    container: 'cont-1',
    recipient: 'Đỗ Thị Văn',
  },
  {
    ago: 16,
    certified: 12,
    status: 'signed',
    factory: 'A3',
    grade: 'SVR 3L',
    customer: 'Công ty Lốp xe Bình Tân',
    lots: 5,
    recipient: 'Trịnh Văn Hòa',
  },
  { ago: 9, certified: 3, status: 'certified', instruction: 'chi-thi-2', lots: 8, recipient: 'Đỗ Thị Văn' },
  { ago: 4, status: 'pending', instruction: 'chi-thi-3', lots: 4 },
  {
    ago: 2,
    status: 'pending',
    shippingType: 'noCert',
    factory: 'A3',
    grade: 'SVR CV50',
    customer: 'Xưởng Đế giày An Thịnh',
    lots: 1,
  },
]

/**
 * Oldest delivery first, as `latexOrders` lets each one take its lots before the next may choose.
 */
const latex: readonly Delivery[] = [
  { ago: 75, certified: 73, status: 'delivered', grade: 'Zudor AD', lots: 2, recipient: 'Lâm Thị Thu' },
  { ago: 40, certified: 38, status: 'delivered', grade: 'Zudor AD', lots: 1, recipient: 'Lâm Thị Thu' },
  { ago: 18, certified: 17, status: 'delivered', grade: 'Latex LA', lots: 1, recipient: 'Lâm Thị Thu' },
  { ago: 5, certified: 2, status: 'certified', grade: 'Zudor AD', lots: 2, recipient: 'Lâm Thị Thu' },
]

/** Its instruction and, once issued, its certificate. */
function recordsOf(
  id: string,
  { ago, certified, status, shippingType = 'withCert', recipient = '' }: Delivery,
  certNo: string,
  lotNM: string,
  goods: Omit<
    ShippingOrder,
    'id' | 'orderDate' | 'status' | 'shippingType' | 'lotNamePallet' | 'lotNameLoose' | 'note'
  >,
): SampleRecords {
  const orderDate = addDays(today(), -ago)
  const certDate = certified === undefined ? '' : addDays(today(), -certified)
  const at = (day: string) => new Date(`${day}T03:00:00Z`)
  // An empty `certDate` also blanks the number and the recipient, so an order without a
  // certificate cannot show half of one. The last update is the day of the certificate, or else of
  // the order.
  const order: Omit<ShippingOrder, 'id'> = {
    ...goods,
    orderDate,
    shippingType,
    lotNamePallet: goods.selectedLots.map((lot) => `Lô ${lotNumber(lot)}`).join(', '),
    lotNameLoose: '',
    note: '',
    status,
    certNo: certDate && certNo,
    certDate,
    certRecipient: certDate && recipient,
    createdAt: at(orderDate),
    updatedAt: at(certDate || orderDate),
  }
  const records: SampleRecords = { [`${SHIPPING_ORDERS}/${id}`]: order }
  // The line in the book is written under the order's own id, and `bookLine` names the book it
  // goes into.
  if (certDate) {
    const typed = { certNo, certDate, certRecipient: recipient, contractRef: goods.contract, lotNM }
    const [book, line] = bookLine(order, id, typed)
    records[`${book}/${id}`] = { ...line, createdAt: at(certDate) }
  }
  return records
}

function rubberOrders({ documents }: Backend): SampleRecords {
  const samples = new Map(
    documents.list<Omit<SvrSample, 'id'>>(SAMPLES).map(({ id, data }) => [lotKey(data), { ...data, id }]),
  )
  // Judges only lots that have a sample, by the same keys that `selectedLots` later stores.
  const { statusOfLot } = judgeLots(readerFor(documents), new Set(samples.keys()))
  // Finds the finished lot behind a sample. Deleted lots are left out, so their samples cannot be
  // shipped; the weight is divided by 1000 to give tonnes.
  const made = new Map(
    documents
      .list<FinishedLot>(FINISHED_LOTS)
      .filter(({ data }) => !data.deletedAt)
      .map(({ id, data }) => {
        const { factory, product, productionDate, batchNM, totalWeight } = data
        // Must list the same four parts in the same order as `finished` below. Joining turns the
        // batch number into text, so 12 here matches '12' on a sample.
        return [
          [factory, gradeOfProduct(product), productionDate, batchNM].join(),
          { id, tons: (totalWeight ?? 0) / 1000 },
        ]
      }),
  )
  const finished = ({ factory, grade, sampleDate, batchNM }: SvrSample) =>
    made.get([factory, grade, sampleDate, batchNM].join())
  /** As the list of lots has them: the newest first. */
  const all = [...samples].sort(
    ([one, first], [other, second]) =>
      (second.sampleDate ?? '').localeCompare(first.sampleDate ?? '') ||
      Number(lotNumber(one)) - Number(lotNumber(other)),
  )
  // `Infinity` makes the slice below take every lot that fits.
  const records = rubber.map((delivery, at) => {
    const { ago, instruction, container, lots = Infinity } = delivery
    const behind = instruction ? documents.get<Instruction>(`${INSTRUCTIONS}/${instruction}`) : undefined
    const packed = container ? documents.get<Container>(`${CONTAINERS}/${container}`)?.lotIds : undefined
    // The delivery's own factory and grade win over the instruction's, whereas for the customer it
    // is the other way round.
    const factory = delivery.factory ?? behind?.factory ?? ''
    const grade = delivery.grade ?? gradeOfProduct(behind?.product)
    // An order can hold only lots that had results by its date: 16 days ago means lots made at
    // least 20 days ago.
    const tested = addDays(today(), -ago - TESTING_DAYS)
    // The cheap checks come first, and a verdict is asked only for lots that pass them. The list
    // runs newest first, so the slice takes the newest lots that were ready.
    const chosen = all
      .filter(([, sample]) => {
        const lot = finished(sample)
        if (!lot || sample.factory !== factory || sample.grade !== grade || sample.sampleDate! > tested) return false
        return !packed || packed.includes(lot.id)
      })
      .filter(([key]) => statusOfLot(key).status === 'A')
      .slice(0, lots)
    // A container with a lot that fell short left without a certificate.
    if (!chosen.length || (packed && chosen.length < packed.length)) return {}
    const year = addDays(today(), -ago).slice(0, 4)
    // The year in the number is that of the order, not of the certificate. Without an instruction
    // the order number is made from its month, such as CTN2503-MAU4. Each lot's weight is rounded
    // to three decimals before adding, and the sum to two.
    return recordsOf(`ctgh-svr-${at + 1}`, delivery, `${String(21 + at).padStart(3, '0')}/SVR-${year}`, '', {
      orderNo: behind?.diCode ?? `CTN${addDays(today(), -ago).slice(2, 7).replace('-', '')}-MAU${at + 1}`,
      customer: behind?.buyerName ?? delivery.customer ?? '',
      contract: behind?.orderCode ?? '',
      productType: 'SVR',
      grade,
      factory,
      quantity: round(sum(chosen.map(([, sample]) => round(finished(sample)!.tons, 3))), 2),
      selectedLots: chosen.map(([key]) => key),
    })
  })
  // A delivery skipped above adds nothing, and the others keep their numbers, since these come
  // from the position in the list.
  return Object.assign({}, ...records) as SampleRecords
}

function latexOrders({ documents }: Backend): SampleRecords {
  // Gathers the rows of all sheets by laboratory number; a lot without any cannot pass below.
  const results = latexLots(documents.list<TestSheet>(TESTS_LATEX).map(({ data }) => data))
  const samples = documents
    .list<LatexSample>(LATEX_SAMPLES)
    .map(({ data }) => data)
    .sort((one, other) => (one.sampleDate! < other.sampleDate! ? 1 : -1))
  // Shared by all deliveries, so no lot is sold twice. This works only because they are handled
  // one after the other.
  const sold = new Set<string>()
  const records = latex.map((delivery, at) => {
    const { ago, grade = '', lots } = delivery
    const day = addDays(today(), -ago)
    // Takes the newest lots of the grade that passed, were sampled before the day of the order and
    // are still unsold.
    const chosen = samples
      .filter(({ batchPKN = '', sampleDate = '', ...sample }) => {
        const lot = results.get(batchPKN)
        const passed = lot && latexVerdict(lot, DEFAULT_LATEX_SPECS[grade]!) === 'passed'
        return passed && sample.grade === grade && sampleDate <= addDays(day, -1) && !sold.has(batchPKN)
      })
      .slice(0, lots)
    const selectedLots = chosen.map(({ batchPKN }) => batchPKN!)
    // Marked before the next delivery chooses.
    for (const lot of selectedLots) sold.add(lot)
    const [month, nth] = [day.slice(2, 7).replace('-', ''), at + 1]
    const lotNM = chosen.map(({ batchNM }) => batchNM).join(', ')
    // Every lot counts as 18 tonnes, so two lots make 36. The month in the order and contract
    // numbers is written as 2503 for March 2025.
    return recordsOf(
      `ctgh-latex-${nth}`,
      delivery,
      `${String(8 + at).padStart(3, '0')}/LTX-${day.slice(0, 4)}`,
      lotNM,
      {
        orderNo: `CTL${month}-MAU${nth}`,
        customer: 'Công ty Găng tay Lộc Thành',
        contract: `HĐ-LTX-${month}`,
        productType: 'Latex',
        grade,
        factory: 'A2',
        quantity: chosen.length * LATEX_LOT,
        selectedLots,
      },
    )
  })
  return Object.assign({}, ...records) as SampleRecords
}

/**
 * The ids start with ctgh-svr or ctgh-latex, so neither half overwrites the other.
 */
export const sample = (backend: Backend): SampleRecords => ({ ...rubberOrders(backend), ...latexOrders(backend) })
