// What the laboratory's books and its sampling plan may hold.
import type { Declaration } from './declaration'
import { LATEX_RECEIVE_LOG, LATEX_SAMPLES, RECEIVE_LOG, SAMPLES } from './laboratory'
import { QTY_RULES, type QtyRule, SAMPLING_SEASONS, type SamplingSeason } from './laboratory-plan'
import type { LatexReceipt, LatexSample, SampleDelivery, SvrSample } from './laboratory-samples'

/**
 * Same floor as in laboratory-fields.ts, but a separate constant: changing one leaves the other as
 * it was.
 */
const from = '2000-01-01'
/**
 * Without a second argument the latest day is today; `ahead` adds days to that.
 */
const day = (label: string, ahead = 0) => ({ is: 'day', label, from, ahead }) as const
/**
 * Carries no `usual` range, unlike its namesake in laboratory-fields.ts, so a count of 45 is
 * simply within 0 to 200.
 */
const quantity = { is: 'number', label: 'Số mẫu', min: 0, max: 200, whole: true } as const

/**
 * Names the same collection as `LAB_SAMPLE_FIELDS` but holds just two days, their order and the
 * seven counts.
 */
export const SAMPLE_HELD: Declaration<SvrSample> = {
  name: SAMPLES,
  holds: {
    sampleDate: day('Ngày sản xuất'),
    prepDate: day('Ngày soạn mẫu', 7),
    qtyCB: quantity,
    qtyTRO: quantity,
    qtyBH: quantity,
    qtyNITO: quantity,
    qtyPRI: quantity,
    qtyMAU: quantity,
    qtyML: quantity,
  },
  rising: [['sampleDate', 'prepDate']],
}
export const RECEIPT_OF_DAY_HELD: Declaration<SampleDelivery> = {
  name: RECEIVE_LOG,
  holds: { receiveDate: day('Ngày nhận') },
}
export const LATEX_SAMPLE_HELD: Declaration<LatexSample> = {
  name: LATEX_SAMPLES,
  holds: { sampleDate: day('Ngày soạn') },
}
/**
 * The volume keeps its usual range here, while the day of receipt has its limits alone.
 */
export const LATEX_RECEIPT_HELD: Declaration<LatexReceipt> = {
  name: LATEX_RECEIVE_LOG,
  holds: {
    receiveDate: day('Ngày nhận'),
    volume: { is: 'number', label: 'Thể tích lô', unit: 'lít', min: 0, max: 2_000_000, usual: [100, 200_000] },
  },
}
/**
 * `quantity` has no usual range in this module, so the rule adds 0 to 30 itself.
 */
export const QTY_RULE_HELD: Declaration<QtyRule> = {
  name: QTY_RULES,
  holds: {
    qty: { ...quantity, usual: [0, 30] },
    fromDate: { ...day('Áp dụng từ ngày', 366), usual: 62 },
  },
}
export const SEASON_HELD: Declaration<SamplingSeason> = {
  name: SAMPLING_SEASONS,
  holds: { startDate: { ...day('Ngày bắt đầu', 366), usual: 92 } },
}
