// Readings that did not get into their sheet: above the sheets with what is stored there, until the tester has settled them.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { busyButton } from '#components/busy-button'
import { ask } from '#components/dialog'
import { reasonsForChanges, takeReasons } from '#chatluong/trash/trash-reasons'
import { fieldLabel, valueText } from '#chatluong/sheets/core/edits'
import { definitionOf, hasValue, type SheetKind } from '#chatluong/terms/core/indicators'
import { mergeRows, replacingStored, type RowChange } from '#chatluong/sheets/core/sheet-merge'
import { dropRefused, refusedChanges, sendRefused, type Waiting } from './sheet-sending'
import { sheetLists } from './sheets'
import { showDay } from '#utils/dates'

/**
 * Lists the cells of a row that differ from the stored ones as people read them. With 10 typed and
 * 9.9 stored, both are named; two values that are written alike are left out, and so is the grade.
 */
function rowText({ kind, indicator }: Waiting, { lot, sampleNo, cells }: RowChange) {
  const columns = definitionOf(kind, indicator)?.columns ?? []
  const values = columns.flatMap(({ field }) => {
    // A column that was not typed has no cell, so both values are undefined, read the same and
    // drop out below.
    const { now, stored } = cells[field] ?? {}
    if (field === 'grade' || valueText(now) === valueText(stored)) return []
    const label = fieldLabel(indicator, field)
    return hasValue(stored)
      ? html`<li>${label}: bạn nhập <b>${valueText(now)}</b>, phiếu đang có <b>${valueText(stored)}</b></li>`
      : html`<li>${label}: bạn nhập <b>${valueText(now)}</b></li>`
  })
  if (!values.length) return nothing // a row begun for the sample, and empty
  return html`<li>
    Lô ${lot}${sampleNo ? `, mẫu ${sampleNo}` : ''}
    <ul>
      ${values}
    </ul>
  </li>`
}

/** The own readings in the place of the stored ones; who changes those says why. */
async function send(change: Waiting) {
  const { kind, id, indicator, testDate } = change
  const rows = replacingStored(change.rows)
  // Shows what the sheet would hold with these readings merged in, so that the reasons can be
  // asked for before anything is sent. If none are given, send ends there and the change stays in
  // the notice.
  const next = (old: Parameters<typeof mergeRows>[1]) => mergeRows(definitionOf(kind, indicator)!, old, rows).rows
  if (!(await reasonsForChanges(sheetLists[kind].name, id, indicator, testDate, next))) return
  await sendRefused(change, takeReasons(id))
}

/**
 * Asks first, because nothing else holds these readings. Keeping the stored values after a clash
 * goes straight to dropRefused and does not ask.
 */
async function forget(change: Waiting) {
  const text = 'Số liệu này chỉ còn trên máy của bạn. Bỏ rồi thì không lấy lại được.'
  if (await ask({ title: 'Bỏ số liệu chưa vào phiếu?', text, yes: 'Bỏ số liệu', danger: true })) dropRefused(change)
}

/**
 * A clash is a choice between two values, so its buttons keep one or the other. Any other refusal
 * has no rival value to choose, so the readings are sent again or given up.
 */
const one = (change: Waiting) =>
  html`<li class="k-bar align-items-start">
    <div class="flex-fill" style="flex-basis:16rem">
      <strong>${definitionOf(change.kind, change.indicator)?.label}, ngày ${showDay(change.testDate)}</strong>
      <div>${change.refused}</div>
      <ul class="mb-0">
        ${change.rows.map((row) => rowText(change, row))}
        ${change.runs ? html`<li>Thiết bị đã chọn cho phiếu</li>` : nothing}
      </ul>
    </div>
    ${
      change.clash
        ? html`${button('Giữ số trong phiếu', () => dropRefused(change), { look: 'btn btn-primary' })}
          ${busyButton('Thay bằng số của tôi', () => send(change), { look: 'btn btn-outline-secondary' })}`
        : html`${busyButton('↻ Gửi lại', () => send(change))}
          ${button('Bỏ số liệu', () => void forget(change), { look: 'btn btn-outline-danger' })}`
    }
  </li>`

/**
 * Reads the list on the device at each drawing. Dropping or sending a change ends with a redraw,
 * and that is how a settled entry leaves the notice.
 */
export function refusedNotice(kind: SheetKind) {
  const changes = refusedChanges(kind)
  if (!changes.length) return nothing
  return html`<div class="alert alert-danger m-0" role="alert" id="refusedReadings">
    <strong>✕ Có số liệu bạn nhập chưa vào phiếu.</strong> Phiếu bên dưới hiện số đã lưu; số của bạn còn trên máy này.
    <ul class="list-unstyled d-flex flex-column gap-2 mt-2 mb-0" style="max-height:60vh;overflow:auto">
      ${changes.map(one)}
    </ul>
  </div>`
}
