// The lots that were found, with the area of the inventory beside that of the map.
import { html, nothing } from 'lit-html'
import { onPaper } from '#components/print/paper'
import { type PlainColumn, table } from '#components/tables/plain-table'
import { unroll } from '#components/tables/unroll'
import type { MergedLot } from '#sanluong/lots/core/merged-lots'
import { SchemaRender } from '#sanluong/lots/lot-schema'
import { readNumber, showNumber } from '#utils/numbers'
import { SanluongTraCuu } from './lot-query'

/**
 * Limits the screen only; on paper every lot gets its row. The footer of the list has 600 written
 * in its text, so the two must change together.
 */
const MAX_SHOWN = 600
export const lotColumns = SchemaRender.cols('lo')
export const fieldValue = (lot: MergedLot, key: string) => (lot as unknown as Record<string, unknown>)[key]

export function lotList(lots: readonly MergedLot[]) {
  // A lot that only the map has carries no `idvc_danhmuc_lo`, and that is what the notice counts.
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
  ${table({
    columns: shown,
    rows: onPaper.matches ? lots : lots.slice(0, MAX_SHOWN),
    more,
    rest: 'lô',
    height: '70vh',
    press: ({ _code }) => SanluongTraCuu.goLo(_code),
  })}
  ${
    lots.length > MAX_SHOWN && !onPaper.matches
      ? html`<p class="card-footer text-secondary m-0">Hiển thị 600/${lots.length} dòng — xuất Excel để xem hết.</p>`
      : nothing
  }`
}

const more = unroll()
/**
 * An empty, unreadable or zero area reads as 0, which below means that there is nothing to show or
 * compare.
 */
const inBook = ({ dienTich }: MergedLot) => readNumber(dienTich) || 0

/**
 * The button has no handler of its own: opening the dossier is left to `press` of the table.
 * Without a text the folder is shown, and `_code` becomes the spoken label.
 */
const nameCell = (text: unknown, { _code }: MergedLot) =>
  html`<button type="button" class="btn btn-link p-0 fw-bold" title="Mở hồ sơ lô" aria-label=${text || _code}>
    ${text || '📂'}
  </button>`

const shown: PlainColumn<MergedLot>[] = [
  ...lotColumns.map((field, at): PlainColumn<MergedLot> => {
    const number = field.t === 'num'
    return {
      label: field.n,
      number,
      show(lot) {
        const text = SchemaRender.fmt(field, fieldValue(lot, field.k))
        // Only the first column, where `at` is 0, gets the button.
        return at ? (number ? showNumber(text) : text) : nameCell(text, lot)
      },
    }
  }),
  { label: 'DT sổ KK', number: true, phone: 'first', show: (lot) => showNumber(inBook(lot) || null, 2) },
  {
    label: 'DT bản đồ',
    number: true,
    show(lot) {
      const { _mapArea: area } = lot
      // Marked when the map is more than 1 % of the inventory's area away from it: for 10 ha the
      // limit is 0.1, so 10.2 is marked and 10.05 is not. With either area missing nothing is
      // compared.
      const differs = inBook(lot) && area && Math.abs(area - inBook(lot)) > inBook(lot) / 100
      return area
        ? html`<span class=${differs ? 'fw-bold text-warning-emphasis' : 'text-secondary'}
            >${showNumber(area, 2)}</span
          >`
        : ''
    },
  },
]
