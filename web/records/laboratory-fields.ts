// What the laboratory's books and its sampling plan may hold.
import type { Declaration } from './declaration'
import { LATEX_RECEIVE_LOG, LATEX_SAMPLES, RECEIVE_LOG, SAMPLES, SAMPLING_TRACKING, TESTS_SVR } from './laboratory'
import { QTY_RULES, type QtyRule, SAMPLING_SEASONS, type SamplingSeason, type Tracking } from './laboratory-plan'
import type { LatexReceipt, LatexSample, SampleDelivery, SvrSample } from './laboratory-samples'
import type { TestSheet } from './laboratory-sheets'
import { BALE_KG } from './rubber'

/**
 * Earliest day for everything built with `day`. The constant is private to this module, and
 * laboratory-held.ts keeps its own.
 */
const from = '2000-01-01'
/**
 * `ahead` counts days and defaults to 0, so a day declared without it may not lie in the future.
 * `as const` keeps `is` as the literal 'day', where a plain string would not fit `Declaration`.
 */
const day = (label: string, ahead = 0) => ({ is: 'day', label, from, ahead }) as const
/**
 * Shared by the sample counts and the quantity rules: 45 is within the limit of 200, yet outside
 * the usual 0 to 30.
 */
const quantity = { is: 'number', label: 'Số mẫu', min: 0, max: 200, usual: [0, 30], whole: true } as const

/**
 * Each `rising` pair starts from the production day, and none ties preparation to disposal:
 * produced 10 January, disposed of 10 February and prepared 1 March satisfies all three.
 */
export const LAB_SAMPLE_FIELDS: Declaration<SvrSample> = {
  name: SAMPLES,
  orderedBy: 'createdAt',
  holds: {
    batchPKN: { is: 'code', label: 'Số P.KN', written: 'number' },
    batchNM: { is: 'code', label: 'Số lô NM', written: 'number' },
    lotWeightTon: { is: 'number', label: 'Khối lượng lô', unit: 'tấn', min: 0, max: 1000 },
    baleWeight: BALE_KG,
    balesPerPackage: { is: 'number', label: 'Số bành một kiện', min: 0, max: 1000 },
    packagesPerLot: { is: 'number', label: 'Số kiện một lô', min: 0, max: 1000 },
    sampleDate: day('Ngày sản xuất'),
    prepDate: day('Ngày soạn mẫu', 7),
    liquidDate6: { ...day('Thanh lý mẫu SVR', 3660), usual: 400 },
    liquidDate9: { ...day('Thanh lý mẫu CV', 3660), usual: 400 },
    qtyCB: quantity,
    qtyTRO: quantity,
    qtyBH: quantity,
    qtyNITO: quantity,
    qtyPRI: quantity,
    qtyMAU: quantity,
    qtyML: quantity,
  },
  // Kept samples are counted from the production: of a lot that lay in store for long they may be over before its test.
  rising: [
    ['sampleDate', 'prepDate'],
    ['sampleDate', 'liquidDate6'],
    ['sampleDate', 'liquidDate9'],
  ],
  tables: ['qtyAdjustLog'],
  lists: ['testedAs'],
  others: 'text',
}
/**
 * The spread adds `usualPast` to the shared limits: a receipt 90 days old is unusual, but still
 * after `from`.
 */
export const RECEIPT_OF_DAY_FIELDS: Declaration<SampleDelivery> = {
  name: RECEIVE_LOG,
  holds: { receiveDate: { ...day('Ngày nhận'), usualPast: 60 } },
  others: 'text',
}
/**
 * `batchPKN` is written 'joined' here, but 'number' for SVR samples. `sampleDate` has no days
 * ahead, unlike the SVR `prepDate` with its 7.
 */
export const LATEX_SAMPLE_FIELDS: Declaration<LatexSample> = {
  name: LATEX_SAMPLES,
  orderedBy: 'createdAt',
  holds: {
    batchPKN: { is: 'code', label: 'Số P.KN', written: 'joined' },
    batchNM: { is: 'code', label: 'Số lô NM' }, // by it certificates find the tank
    sampleDate: { ...day('Ngày soạn'), usualPast: 60 },
  },
  others: 'text',
}
/**
 * Ordered by the day of receipt, not by `createdAt` as the samples are. A volume of 300,000 litres
 * is unusual but within the limit.
 */
export const LATEX_RECEIPT_FIELDS: Declaration<LatexReceipt> = {
  name: LATEX_RECEIVE_LOG,
  orderedBy: 'receiveDate',
  holds: {
    receiveDate: { ...day('Ngày nhận'), usualPast: 60 },
    volume: { is: 'number', label: 'Thể tích lô', unit: 'lít', min: 0, max: 2_000_000, usual: [100, 200_000] },
  },
  others: 'text',
}
/**
 * `fromBatchNM` must accept 0, which marks a rule that applies by date. `fromDate` may lie up to
 * 366 days ahead, so a rule can be entered before it takes effect.
 */
export const QTY_RULE_FIELDS: Declaration<QtyRule> = {
  name: QTY_RULES,
  holds: {
    fromBatchNM: { is: 'number', label: 'Từ lô', min: 0 },
    qty: { ...quantity, usual: [0, 30] },
    fromDate: { ...day('Áp dụng từ ngày', 366), usual: 62 },
  },
  others: 'text',
}
/**
 * `phase` is held to the whole numbers 1 and 2, the two values that `Tracking` allows.
 */
export const TRACKING_FIELDS: Declaration<Tracking> = {
  name: SAMPLING_TRACKING,
  orderedBy: 'date',
  holds: {
    phase: { is: 'number', label: 'Giai đoạn', min: 1, max: 2, whole: true },
    date: day('Ngày', 7),
    sampleDate: day('Ngày sản xuất'),
  },
  others: 'text',
}
/** Rows are judged by what their indicator can measure. */
export const TEST_SHEET_FIELDS: Declaration<TestSheet> = {
  name: TESTS_SVR,
  orderedBy: 'createdAt',
  holds: { testDate: day('Ngày soạn mẫu', 7) },
  tables: ['rows', 'equipAssignments', 'nungSessions'],
  others: 'text',
}
/**
 * A season may be entered up to 366 days before it starts; beyond 92 days is unusual.
 */
export const SEASON_FIELDS: Declaration<SamplingSeason> = {
  name: SAMPLING_SEASONS,
  orderedBy: 'startDate',
  holds: { startDate: { ...day('Ngày bắt đầu', 366), usual: 92 } },
  others: 'text',
}
