// Buttons that print test sheets. What they do is loaded with the first print.
import { html } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { type DateKind, samplesOf } from '#chatluong/sheets/core/gathering'
import type { SheetKind } from '#chatluong/terms/core/indicators'
import { samplesFor } from './sheets'
import { showDay } from '#utils/dates'
import { later, publish } from '#utils/modules'

const load = () => import('./sheet-print')
const look = { look: 'btn btn-outline-secondary', busy: 'Đang tạo…' }

/** Phones need the place for the sheet. */
export const printSheetButton = (kind: SheetKind) =>
  busyButton('🖨️ In phiếu', async () => (await load()).exportIndicatorSheetPDF(kind), {
    ...look,
    look: 'btn btn-outline-secondary d-none d-md-inline-block',
  })

/** Beside the summary: its table, and all sheets of each day on which the lots in sight were produced. */
export function printDayButtons(kind: SheetKind, { by, date }: { by: DateKind; date: string }) {
  const samples = samplesOf(kind, samplesFor(kind), by, date)
  const days = [...new Set(samples.flatMap(({ sampleDate }) => sampleDate || []))].sort()
  return html`<span class="k-push d-flex gap-2 flex-wrap justify-content-end">
    ${days.map((day) =>
      busyButton(
        `🖨️ In bộ phiếu NSX ${showDay(day)}`,
        async () => (await load()).exportAllIndicatorSheetsPDF(kind, day),
        look,
      ),
    )}
    ${busyButton('📄 Xuất PDF tổng hợp', async () => (await load()).exportSummaryPDF(kind), look)}
  </span>`
}

publish(later(load, 'exportIndicatorSheetPDF', 'exportSummaryPDF', 'exportAllIndicatorSheetsPDF'))
