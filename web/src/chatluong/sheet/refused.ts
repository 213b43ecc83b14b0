// Readings typed without a network that the server did not take later: above the sheets, until a person has settled them.
import { html, nothing } from 'lit-html'
import { ask, busyButton } from '#components/dialog'
import { showDay } from '#utils/dates'
import { definitionOf, type SheetKind } from '#src/chatluong/core/indicators'
import type { RowChange } from '#src/chatluong/core/sheet-merge'
import { refusedChanges, settleRefused, type Waiting } from '#src/chatluong/sheet-changes'

function rowText({ kind, indicator }: Waiting, { lot, sampleNo, cells }: RowChange) {
  const columns = definitionOf(kind, indicator)?.columns ?? []
  const values = columns.flatMap(({ field, label }) => {
    const now = cells[field]?.now
    return now === undefined || now === null || now === '' ? [] : [`${label} ${String(now).replace('.', ',')}`]
  })
  return `Lô ${lot}${sampleNo ? `, mẫu ${sampleNo}` : ''}: ${values.join(' · ') || 'xóa số liệu'}`
}

async function forget(change: Waiting) {
  const text = 'Số liệu này chỉ còn trên máy của bạn. Bỏ rồi thì không lấy lại được.'
  if (await ask({ title: 'Bỏ số liệu chưa gửi được?', text, yes: 'Bỏ số liệu', danger: true }))
    await settleRefused(change, false)
}

const one = (change: Waiting) =>
  html`<li class="k-bar align-items-start">
    <div class="flex-fill" style="flex-basis:16rem">
      <strong>${definitionOf(change.kind, change.indicator)?.label}, ngày ${showDay(change.testDate)}</strong>
      <div>${change.refused}</div>
      <ul class="mb-0">
        ${change.rows.map((row) => html`<li>${rowText(change, row)}</li>`)}
        ${change.runs ? html`<li>Thiết bị đã chọn cho phiếu</li>` : nothing}
      </ul>
    </div>
    ${busyButton('↻ Gửi lại', () => settleRefused(change, true))}
    <button type="button" class="btn btn-outline-danger" @click=${() => void forget(change)}>Bỏ số liệu</button>
  </li>`

export function refusedNotice(kind: SheetKind) {
  const changes = refusedChanges(kind)
  if (!changes.length) return nothing
  return html`<div class="alert alert-danger m-0" role="alert" id="refusedReadings">
    <strong>✕ Máy chủ không nhận số liệu đã nhập lúc mất mạng.</strong> Số liệu còn trên máy này, chưa có trong phiếu.
    <ul class="list-unstyled d-flex flex-column gap-2 mt-2 mb-0">
      ${changes.map(one)}
    </ul>
  </div>`
}
