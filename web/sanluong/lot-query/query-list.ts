// The lots that were found, with the area of the inventory beside that of the map.
import { html, nothing } from 'lit-html'
import type { MergedLot } from '#sanluong/lots/core/merged-lots'
import { SchemaRender } from '#sanluong/lots/lot-schema'
import { readNumber, showNumber } from '#utils/numbers'
import { SanluongTraCuu } from './lot-query'

const MOST = 600
export const columns = SchemaRender.cols('lo')
export const fieldValue = (lot: MergedLot, key: string) => (lot as unknown as Record<string, unknown>)[key]

export function lotList(lots: readonly MergedLot[]) {
  const withoutCode = lots.filter(({ idvc_danhmuc_lo }) => !idvc_danhmuc_lo).length
  return html`${
      withoutCode
        ? html`<p class="alert alert-warning m-3">
            ${withoutCode} lô mới chỉ có trên bản đồ, chưa vào danh mục lô nên chưa được cấp mã — cột Mã lô bỏ trống là
            đúng thực tế, không phải lỗi hiển thị. Chọn tiêu chí <b>Mã lô → bỏ trống</b> để lọc riêng, rồi dùng
            <b>⬇ Đồng bộ từ bản đồ</b> ở tab Danh mục lô để tạo.
          </p>`
        : nothing
    }
    <div class="k-scroll" style="max-height:70vh">
      <table class="table table-hover k-table">
        <thead>
          <tr>
            ${columns.map(({ n, t }) => html`<th class=${t === 'num' ? 'k-num' : ''}>${n}</th>`)}
            <th class="k-num">DT sổ KK</th>
            <th class="k-num">DT bản đồ</th>
          </tr>
        </thead>
        <tbody>
          ${lots.slice(0, MOST).map(row)}
        </tbody>
      </table>
    </div>
    ${
      lots.length > MOST
        ? html`<p class="card-footer text-secondary m-0">Hiển thị 600/${lots.length} dòng — xuất Excel để xem hết.</p>`
        : nothing
    }`
}

function row(lot: MergedLot) {
  const { _code, _mapArea } = lot
  const inBook = readNumber(lot.dienTich) || 0
  const differs = inBook && _mapArea && Math.abs(_mapArea - inBook) > inBook / 100
  return html`<tr role="button" @click=${() => SanluongTraCuu.goLo(_code)}>
    ${columns.map((field, at) => {
      const text = SchemaRender.fmt(field, fieldValue(lot, field.k))
      if (at)
        return html`<td class=${field.t === 'num' ? 'k-num' : ''}>${field.t === 'num' ? showNumber(text) : text}</td>`
      return html`<td>
        <button type="button" class="btn btn-link p-0 fw-bold" title="Mở hồ sơ lô" aria-label=${text || _code}>
          ${text || '📂'}
        </button>
      </td>`
    })}
    <td class="k-num">${showNumber(inBook || null, 2)}</td>
    <td class=${differs ? 'k-num fw-bold text-warning-emphasis' : 'k-num text-secondary'}>
      ${showNumber(_mapArea || null, 2)}
    </td>
  </tr>`
}
