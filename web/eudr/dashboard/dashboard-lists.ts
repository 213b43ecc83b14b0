// The lists behind the figures of the overview, each row with the way to its record.
import { html, nothing } from 'lit-html'
import { type Container, containerStatus } from '#records/containers'
import type { FinishedLot } from '#records/finished-lots'
import { _lyDoLo, groupsOfLots, replacing, type StatementRow } from '#eudr/dashboard/core/pipeline'
import { linesOf } from '#eudr/containers/core/shipped'
import { lotCompliance } from '#eudr/containers/container-compliance'
import { lotById } from '#eudr/lots/lot-store'
import { book as instructionBook } from '#eudr/delivery/instruction-store'
import { showDay, type StoredDate } from '#utils/dates'
import { showNumber } from '#utils/numbers'

const MOST = 400

export const statementStatus: Record<string, string> = {
  draft: 'Nháp',
  submitted: 'Đã nộp',
  approved: 'Đã duyệt',
  rejected: 'Từ chối',
}
const statusOf = (status = '') => statementStatus[status || 'draft'] ?? status

type Go = (tab: number, module: 'EudrLots' | 'EudrContainers' | 'EudrDDS', id: string) => unknown

const table = (heads: readonly string[], rows: unknown) =>
  html`<div class="k-scroll" style="max-height:58vh">
    <table class="table k-table mb-0">
      <thead class="sticky-top">
        <tr>
          ${[...heads, ''].map((head) => html`<th>${head}</th>`)}
        </tr>
      </thead>
      <tbody>
        ${rows}
      </tbody>
    </table>
  </div>`

const openButton = (run: () => unknown) =>
  html`<td><button type="button" class="btn btn-link" @click=${run}>Mở ›</button></td>`

const reason = (lot: FinishedLot) => {
  const why = _lyDoLo(lotCompliance(lot))
  return why ? html`<span class=${why.red ? 'text-danger' : 'text-warning-emphasis'}>${why.text}</span>` : nothing
}

export function _bangLo(lots: readonly FinishedLot[], holding: ReadonlyMap<string, Container>, go: Go) {
  if (!lots.length) return html`<p>Không có lô nào.</p>`
  const newest = [...lots].sort((one, other) => ((one.productionDate ?? '') < (other.productionDate ?? '') ? 1 : -1))
  return html`<div class="d-flex flex-wrap gap-1 mb-2">
      ${groupsOfLots(lots).map(
        ({ factory, month, product, count }) =>
          html`<span class="badge text-bg-light border"
            >NM ${factory} · ${product} · T${month === '?' ? '?' : `${month.slice(5)}/${month.slice(0, 4)}`}:
            ${count}</span
          >`,
      )}
    </div>
    ${table(
      ['Số lô', 'NM', 'Sản phẩm', 'Ngày SX', 'Lý do', 'Container'],
      newest.slice(0, MOST).map(
        (lot) =>
          html`<tr>
            <td><b>${lot.code || lot.lotCode || lot.id}</b></td>
            <td>${lot.factory}</td>
            <td>${lot.product}</td>
            <td>${showDay(lot.productionDate)}</td>
            <td class="k-wrap">${reason(lot)}</td>
            <td>${holding.get(lot.id)?.containerCode}</td>
            ${openButton(() => go(5, 'EudrLots', lot.id))}
          </tr>`,
      ),
    )}
    ${
      lots.length > MOST
        ? html`<p class="text-secondary mb-0">
            Hiện ${MOST}/${showNumber(lots.length)} lô mới nhất — xem đủ ở tab Lô thành phẩm.
          </p>`
        : nothing
    }`
}

export const _bangCont = (containers: readonly Container[], go: Go) =>
  containers.length
    ? table(
        ['Container', 'Ngày', 'Chỉ thị / Hợp đồng', 'Trạng thái', 'Số lô', 'Lô chưa đủ ĐK'],
        containers.map((one) => {
          const instruction = instructionBook.byId(one.diId)
          const order = one.orderCode || instruction?.orderCode
          const lots = linesOf(one, lotById).flatMap(({ lotId }) => lotById(lotId) ?? [])
          const bad = lots.filter((lot) => !lotCompliance(lot).ok)
          return html`<tr>
            <td><b>${one.containerCode || one.id}</b></td>
            <td>${showDay(one.date)}</td>
            <td>
              ${
                instruction
                  ? `CT ${instruction.diCode}${order ? ` · ${order}` : ''}`
                  : order || html`<span class="text-danger">chưa gắn chỉ thị/hợp đồng</span>`
              }
            </td>
            <td>${containerStatus[one.status ?? 'packing'] ?? one.status}</td>
            <td>${linesOf(one, lotById).length}</td>
            <td class="k-wrap">
              ${
                bad.length
                  ? bad.map(
                      (lot) => html`<div><b>${lot.code}</b> (${lot.factory} ${lot.product}) — ${reason(lot)}</div>`,
                    )
                  : html`<span class="text-success">✓</span>`
              }
            </td>
            ${openButton(() => go(6, 'EudrContainers', one.id))}
          </tr>`
        }),
      )
    : html`<p>Không có container nào.</p>`

export const _bangDDS = (rows: readonly StatementRow[], all: readonly StatementRow[], go: Go) =>
  rows.length
    ? table(
        ['Mã DDS', 'Hợp đồng', 'Chỉ thị', 'Trạng thái', 'Mã tham chiếu EU', 'Ngày lập', 'Ghi chú'],
        rows.map((one) => {
          const newer = replacing(one, all)
          return html`<tr>
            <td><b>${one.code || one.ddsCode}</b></td>
            <td>${one.orderCode}</td>
            <td>${one.diCode || html`<span class="text-secondary">cả hợp đồng</span>`}</td>
            <td>${statusOf(one.status)}</td>
            <td>${one.euReferenceNumber || html`<span class="text-danger">chưa có</span>`}</td>
            <td>${showDay(one.createdAt as StoredDate)}</td>
            <td class="k-wrap text-info-emphasis">
              ${
                newer.length
                  ? `Đã có bản mới: ${newer
                      .map(
                        ({ code, ddsCode, diCode, status }) => `${code || ddsCode} (CT ${diCode}, ${statusOf(status)})`,
                      )
                      .join(', ')}`
                  : ''
              }
            </td>
            ${openButton(() => go(8, 'EudrDDS', one.id))}
          </tr>`
        }),
      )
    : html`<p>Không có tờ khai nào.</p>`
