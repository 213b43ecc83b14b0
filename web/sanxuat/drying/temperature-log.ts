// The log of the burners' temperatures in the drying section.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { repeat } from 'lit-html/directives/repeat.js'
import { sheetKeys } from '#components/forms/entry-sheet'
import { later, publish } from '#utils/modules'
import { readNumber } from '#utils/numbers'
import { changingForm, textCell, timeCell } from './drying-inputs'
import { ovenLog, type LogRow } from './drying-sheet'
import { addTempRow, checkTempRange, generateTempTimeSlots, wrongTemperatureRows } from './oven-times'

/**
 * The import sits inside a function, so loading this log does not load the charts with it. The
 * name given here must match the export of that module, since the button below calls it through
 * charts.
 */
const charts = later(() => import('./trolley-charts'), 'openOvenTempChart')
publish(charts)

/**
 * The log is checked once for each drawing, and the result serves both the red cells and the alert
 * under the table.
 */
export function temperatureLog() {
  const { message, rows: wrong } = wrongTemperatureRows()
  const line = (row: LogRow, at: number) => {
    // Names the row for screen readers. One without a start time goes by its position counted from
    // 1, so index 0 becomes "dòng 1".
    const name = row.from || `dòng ${at + 1}`
    // The set holds positions in ovenLog.rows, not keys. It fits only because repeat walks the
    // same array in the same order.
    const look = wrong.has(at) ? 'is-invalid' : ''
    // On leaving the cell its text is rewritten from the number that was read: 850.5 is put back
    // as 850,5, and text that is no number becomes empty. The field stays text, and checkTempRange
    // reads it again at the next drawing.
    const burner = (field_: 'burner1' | 'burner2', label: string) =>
      html`<td>
        ${textCell(row, field_, {
          label: `${label}, ${name}`,
          look: checkTempRange(row[field_]),
          left: () => (row[field_] = String(readNumber(row[field_]) ?? '').replace('.', ',')),
        })}
      </td>`
    // The button at the end removes the row by identity, not by its times, so another row with the
    // same half hour stays.
    return html`<tr>
      <td>${timeCell(row, 'from', { label: `Từ giờ, dòng ${at + 1}`, look })}</td>
      <td>${timeCell(row, 'to', { label: `Đến giờ, dòng ${at + 1}`, look })}</td>
      ${burner('burner1', 'Đầu đốt 1')} ${burner('burner2', 'Đầu đốt 2')}
      <td>
        <button
          type="button"
          data-write
          class="btn btn-sm btn-link"
          title="Bỏ dòng này"
          aria-label="Bỏ dòng nhiệt độ ${name}"
          @click=${changingForm(() => (ovenLog.rows = ovenLog.rows.filter((one) => one !== row)))}
        >
          ×
        </button>
      </td>
    </tr>`
  }
  // Lines are keyed so that removing one in the middle leaves the inputs of the others with their
  // own rows. A new row starts where the last one ends: after a row up to 07:30 it begins at
  // 07:30. With an empty log there is no last row, and addTempRow falls back to an empty start.
  return html`<section class="d-grid gap-2">
    <h3 class="h6 m-0">Nhiệt độ lò</h3>
    ${
      ovenLog.rows.length
        ? html`<div class="k-scroll">
            <table class="table table-sm k-table k-edit m-0 w-auto" id="tempLogTable" @keydown=${sheetKeys}>
              <thead>
                <tr>
                  <th style="width:5.5rem">Từ giờ</th>
                  <th style="width:5.5rem">Đến giờ</th>
                  <th style="width:7rem">Đầu đốt 1 (°C)</th>
                  <th style="width:7rem">Đầu đốt 2 (°C)</th>
                  <th></th>
                </tr>
              </thead>
              <tbody>
                ${repeat(ovenLog.rows, ({ key }) => key, line)}
              </tbody>
            </table>
          </div>`
        : nothing
    }
    ${message ? html`<div class="alert alert-warning py-2 m-0" role="status">⚠ ${message}</div>` : nothing}
    <div class="k-bar">
      ${button('Tạo khung 30 phút', changingForm(generateTempTimeSlots), { id: 'btnTempSlots', writes: true })}
      ${button(
        '+ Khung nhiệt',
        changingForm(() => addTempRow(ovenLog.rows.at(-1)?.to)),
        { id: 'btnAddTemp', writes: true },
      )}
      ${button('🌡 Biểu đồ nhiệt', () => charts.openOvenTempChart(), { id: 'btnOvenChart' })}
    </div>
  </section>`
}
