// How the entry tables show the batch behind a trough.
import { html } from 'lit-html'
import { showShortDay } from '#utils/dates'

/** The chip with the day of an older batch. */
export const OLDER_BATCH_CHIP = 'badge bg-warning-subtle text-warning-emphasis'
export const olderBatch = (coagulated: string) =>
  html`<span class=${OLDER_BATCH_CHIP} title="Mương của mẻ cũ, tạo đông ngày ${showShortDay(coagulated)}"
    >⚠ ${showShortDay(coagulated)}</span
  >`

/** The number of a batch without its day: "H01/01". */
export const tankName = (batchNo: string) => batchNo.replace(/[_\s-]+\d{1,2}\/\d{1,2}\/\d{2,4}.*$/, '')
