// Above a day's summary: which sheets have readings that are not saved. The summary counts them, and nobody else has them.
import { html, nothing } from 'lit-html'
import type { SheetDay } from './sheet-day'

export function unsavedNote(day: SheetDay) {
  const sheets = day.unsavedSheets()
  return sheets.length
    ? html`<p class="alert alert-warning">
        Phiếu ${sheets.join(', ')} còn số liệu chưa lưu. Kết quả dưới đây tính cả các số đó.
      </p>`
    : nothing
}
