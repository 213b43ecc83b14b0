// The list of due-diligence statements, of the company and of its partners together.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { repeat } from 'lit-html/directives/repeat.js'
import { busyButton } from '#components/busy-button'
import { empty, failure, redraw, skeleton } from '#components/screens'
import { type Statement, statementStatus } from '#records/statements'
import { originBadge } from '#eudr/orders/contract-table'
import { EudrToll } from '#eudr/toll/toll'
import { EudrAccess } from '#eudr/access'
import { containerBook } from '#eudr/containers/container-store'
import { instructionBook } from '#eudr/delivery/instruction-store'
import { lotBook } from '#eudr/lots/lot-store'
import { orderBook } from '#eudr/orders/contract-store'
import { isFiled } from '#eudr/settled'
import { showDay } from '#utils/dates'
import { FirestoreService } from '#utils/documents/firestore-service'
import { safeUrl } from '#utils/html'
import { me } from '#utils/me'
import { modules } from '#utils/modules'
import { statementBook, riskBadge, statusOf } from './statement-store'
import { EudrDDS } from './dds'

export async function initStatements() {
  const before = [instructionBook, orderBook, containerBook, lotBook]
  await Promise.all([
    statementBook.latest(),
    EudrToll.ensureLoaded().catch(console.warn),
    ...before.map((one) => one.ensureLoaded().catch(console.warn)),
  ])
  redraw()
}

const may = (action: string) => me.writes && EudrAccess.canAt(`dds:${action}`)

/** What was filed is withdrawn by who made it, until it is signed, or by who may sign: the server asks the same. */
const mayRemove = (statement: Statement) =>
  !isFiled(statement) ||
  EudrAccess.isGiven('dds:approve') ||
  (statement.status !== 'approved' && statement.createdBy === FirestoreService.getCurrentUserEmail())

function row(statement: Statement) {
  const { id, code = '', diId, diCode, deliveryDate, containerCount, riskLevel, euReferenceNumber } = statement
  const status = statusOf(statement)
  const { label, look } = statementStatus[status] ?? { label: status, look: 'k-st' }
  const action = (icon: string, title: string, run: () => unknown) =>
    html`<span title=${title}
      >${busyButton(html`${icon}<span class="visually-hidden">${title} ${code}</span>`, run, { look: 'btn btn-link px-3 px-md-2', busy: '' })}</span
    >`
  return html`<tr>
    <td class="k-wrap">
      ${button(code || id, () => EudrDDS.openModal(id), { look: 'btn btn-link p-0 fw-bold' })} ${originBadge(statement)}
      ${euReferenceNumber ? html`<div class="text-secondary">Ref: ${euReferenceNumber}</div>` : nothing}
    </td>
    <td data-label="Hợp đồng">${statement.orderCode || orderBook.byId(statement.orderId)?.orderCode}</td>
    <td data-label="Chỉ thị">
      ${
        diId
          ? html`<strong>${diCode}</strong>
              <div class="text-secondary">
                ${[deliveryDate && `giao ${showDay(deliveryDate)}`, containerCount && `${containerCount} cont`]
                  .filter(Boolean)
                  .join(' · ')}
              </div>`
          : html`<span
              class="text-secondary"
              title="DDS lập theo hợp đồng trước khi chuyển sang lập theo chỉ thị giao hàng"
              >cả hợp đồng</span
            >`
      }
    </td>
    <td class="k-num" data-label="Lô nguồn">${statement.plotCodes?.length ?? 0}</td>
    <td data-label="Rủi ro">${riskBadge(riskLevel)}</td>
    <td data-label="Trạng thái"><span class=${look}>${label}</span></td>
    <td data-label="Ngày lập">${typeof statement.createdAt === 'object' ? showDay(statement.createdAt) : ''}</td>
    <td>
      ${action('📄', 'Xuất PDF', () => EudrDDS.exportPDF(id))}
      ${action('🗺️', 'Xuất GeoJSON', () => EudrDDS.exportGeoJSON(id))}
      ${status === 'draft' && may('create') ? action('📤', 'Nộp', () => EudrDDS.setStatus(id, 'submitted')) : nothing}
      ${
        // The signing service is open to the company's people alone. A signed file that was not kept is signed again.
        (status !== 'approved' || statement.signedPdfTam) &&
        may('approve') &&
        EudrAccess.isGiven('dds:approve') &&
        !modules.eudrIsPartner
          ? action('✍️', 'Ký số', () => EudrDDS.signDDS(id))
          : nothing
      }
      ${
        statement.signedPdfUrl
          ? html`<a
              class="btn btn-link"
              title="PDF đã ký"
              aria-label="PDF đã ký ${code}"
              href=${safeUrl(statement.signedPdfUrl)}
              target="_blank"
              rel="noopener noreferrer"
              >🔏</a
            >`
          : nothing
      }
      ${may('approve') && mayRemove(statement) ? action('🗑️', 'Xóa', () => EudrDDS.remove(id)) : nothing}
    </td>
  </tr>`
}

const heads = ['Mã DDS', 'Hợp đồng', 'Chỉ thị', 'Lô nguồn', 'Rủi ro', 'Trạng thái', 'Ngày lập', 'Thao tác']

function table() {
  if (statementBook.problem && !statementBook.rows.length)
    return failure('Không tải được DDS.', 'Kiểm tra mạng rồi thử lại.', () => void initStatements())
  if (!statementBook.loadedAt()) return html`<div class="card">${skeleton()}</div>`
  if (!statementBook.rows.length) return html`<div class="card">${empty('Chưa có DDS. Bấm "+ Lập DDS".')}</div>`
  return html`<div class="card k-scroll">
    <table class="table table-hover k-table k-stack">
      <thead>
        <tr>
          ${heads.map((head) => html`<th class=${head === 'Lô nguồn' ? 'k-num' : ''}>${head}</th>`)}
        </tr>
      </thead>
      <tbody id="ddsBody">
        ${repeat(statementBook.rows, ({ id }) => id, row)}
      </tbody>
    </table>
  </div>`
}

export const statementsView = () =>
  html`<div class="k-bar align-items-center mb-2">
      <span class="text-secondary">Tờ khai thẩm định (DDS) cho từng chỉ thị giao hàng của kênh EUDR</span>
      <span class="k-push">
        ${may('create') ? button('+ Lập DDS', () => EudrDDS.openModal(), { look: 'btn btn-primary' }) : nothing}
      </span>
    </div>
    ${table()}`
