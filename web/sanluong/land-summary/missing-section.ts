// Lots whose latex cannot be traced to a place, those with the largest yield first: their boundaries are drawn first.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { goLoMap } from '#sanluong/ways'
import { lotYields } from '#sanluong/yield/lot-yield'
import { showNumber } from '#utils/numbers'
import { companyYield, type MissingBoundary, needsBoundary, requirement } from './core/missing-boundaries'
import { missingBoundariesNow, SanluongDashDatDai } from './land-summary'

/** So many rows are shown without being asked for. */
const MAX_UNFOLDED = 8

/**
 * Undefined and an empty list differ: the first means that yields or map are not there yet, so
 * nothing may be claimed; the second is a real result and gets the green message.
 */
export function missingSection() {
  const rows = missingBoundariesNow()
  if (!rows) return nothing
  if (!rows.length)
    return html`<p class="alert alert-success m-0">
      ✅ Mọi lô có sản lượng năm nay đều đã có ranh trên bản đồ — truy xuất EUDR đủ vị trí.
    </p>`
  const company = companyYield(lotYields.table)
  // Without a company yield the share is left blank instead of dividing by zero. With 2,000 kg in
  // all, a lot of 50 kg gives 2.5%.
  const share = (qk: number) => (company ? `${showNumber((qk / company) * 100, 2)}%` : '')
  // Summed from unrounded yields in the same unit as `company`, so `share` takes it like the yield
  // of a single lot.
  const dry = rows.reduce((sum, { qk }) => sum + qk, 0)
  const { asOf } = lotYields
  // Eight lots stand unfolded, nine start folded. lit-html sets `open` again only when the
  // comparison changes, so a list that the reader folded by hand stays so across redraws. The
  // count of lots to draw can be below the number listed: small lots with a point are listed but
  // need no boundary.
  return html`<section class="card border-danger">
    <div class="card-body">
      <div class="k-bar align-items-center">
        <h3 class="h6 m-0 text-danger">
          🚨 ${rows.length} lô CÓ SẢN LƯỢNG mà chưa có ranh — ${showNumber(dry, 0)} kg quy khô không truy xuất EUDR được
        </h3>
        <div class="k-push">
          ${busyButton('⬇ Xuất Excel', () => SanluongDashDatDai.xuatThieuRanh(), {
            look: 'btn btn-outline-secondary btn-sm',
            busy: 'Đang xuất…',
          })}
        </div>
      </div>
      <p class="my-2">
        Lũy kế năm${asOf ? ` đến ${asOf}` : ''}${company ? ` · chiếm ${share(dry)} sản lượng quy khô toàn công ty` : ''}
        · ${rows.filter(needsBoundary).length} lô cần vẽ ranh. Mủ của các lô này vào lô hàng thì DDS báo rủi ro cao và
        không xuất được GeoJSON. Bấm mã lô để mở bản đồ; vẽ ranh / nhập toạ độ ở hồ sơ lô.
      </p>
      <details ?open=${rows.length <= MAX_UNFOLDED}>
        <summary>Xem danh sách lô</summary>
        ${table(rows, share)}
      </details>
    </div>
  </section>`
}

/**
 * `share` is handed in so that each row is measured against the same company yield as the heading.
 * The 4 in `look` repeats `LEAST_HA` of the core, which is not exported: both must change
 * together, or the colour contradicts the text of `requirement`. A small lot without a point stays
 * uncoloured.
 */
const table = (rows: readonly MissingBoundary[], share: (qk: number) => string) =>
  html`<div class="k-scroll mt-2">
    <table class="table table-hover k-table">
      <thead>
        <tr>
          <th class="k-num">STT</th>
          <th>Mã lô</th>
          <th>Lô</th>
          <th>Đội</th>
          <th>Điểm tiếp nhận</th>
          <th class="k-num">Diện tích (ha)</th>
          <th class="k-num">Quy khô (kg)</th>
          <th class="k-num">% cty</th>
          <th>Yêu cầu EUDR</th>
        </tr>
      </thead>
      <tbody>
        ${rows.map((row, at) => {
          const { code, ten, doi, to, dt, qk, coToaDo } = row
          const [what, size] = requirement(row)
          const look = dt >= 4 ? 'fw-bold text-danger' : coToaDo ? 'text-success' : ''
          return html`<tr>
            <td class="k-num">${at + 1}</td>
            <td>
              <button type="button" class="btn btn-link p-0" title="Mở bản đồ" @click=${() => goLoMap(code)}>
                ${code}
              </button>
            </td>
            <td>${ten}</td>
            <td>${doi}</td>
            <td>${to}</td>
            <td class="k-num">${showNumber(dt, 2)}</td>
            <td class="k-num fw-bold">${showNumber(qk, 0)}</td>
            <td class="k-num">${share(qk)}</td>
            <td><span class=${look}>${what}</span>${size}</td>
          </tr>`
        })}
      </tbody>
    </table>
  </div>`
