// "Nhật ký bón": every application that was recorded, with its evidence.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { type PlainColumn, table } from '#components/tables/plain-table'
import { empty, redraw } from '#components/screens'
import { filterSelect } from '#components/fields/select-field'
import { unroll } from '#components/tables/unroll'
import type { DiaryRow } from '#records/fertiliser'
import { amountsByKind, applicationNumber } from '#sanluong/fertiliser/calculations'
import { APPLICATIONS, FERTILISER_LETTERS } from '#sanluong/fertiliser/constants'
import { moNK } from '#sanluong/fertiliser/diary'
import { evidenceLabel, filteredDiary, diaryFilter, mayEditRow } from '#sanluong/fertiliser/diary-rows'
import { mayWriteSomeLot } from '#sanluong/fertiliser/programme'
import { showHectares } from '#sanluong/fertiliser/texts'
import { showDay } from '#utils/dates'
import { showNumber } from '#utils/numbers'

/**
 * The chosen day is written into `diaryFilter`, which outlives a single draw, and the redraw then
 * builds the screen from it. `key` says which end of the period the field sets.
 */
const dayFilter = (label: string, key: 'from' | 'to') =>
  html`<label class="d-flex align-items-center gap-2"
    >${label}
    ${dateField({
      value: diaryFilter[key],
      change: (day: string) => {
        diaryFilter[key] = day
        redraw()
      },
    })}
  </label>`

/**
 * The select hands back plain text, hence the cast to the type of `lan`; the current value is
 * passed to `choices` so that it stays selected after a redraw.
 */
export const filters = () =>
  html`${dayFilter('Từ ngày', 'from')} ${dayFilter('Đến ngày', 'to')}
  ${filterSelect(
    '',
    'Lần bón',
    choices(APPLICATIONS, diaryFilter.lan, 'Cả hai lần'),
    (value) => (diaryFilter.lan = value as typeof diaryFilter.lan),
  )}`

/**
 * One column per letter in FERTILISER_LETTERS stands between the fixed ones, and its index is the
 * kind under which `amountsByKind` is read. These amounts are in bags, while the receipts and
 * plans show kilos.
 */
const columns: PlainColumn<DiaryRow>[] = [
  { label: 'Ngày', phone: 'bare', show: ({ ngay }) => showDay(ngay) },
  { label: 'Lô', phone: 'name', show: ({ loCode }) => html`<b>${loCode}</b>` },
  { label: 'Lần', phone: 'bare', show: ({ lan }) => `Lần ${applicationNumber(lan)}` },
  ...FERTILISER_LETTERS.map((name, kind): PlainColumn<DiaryRow> => ({
    label: `${name} (bao)`,
    number: true,
    // A kind that was not applied is handed on as null and not as 0, so that it is not treated as
    // a measured amount.
    show: ({ bao }) => showNumber(amountsByKind(bao)[kind] || null),
  })),
  { label: 'DT (ha)', number: true, phone: 'first', show: ({ dtBon }) => showHectares(dtBon) },
  { label: 'PP bón', phone: 'bare', show: ({ pp }) => pp },
  { label: 'Bằng chứng', phone: 'bare', show: evidenceLabel },
  { label: 'Người ghi', phone: 'none', show: ({ createdByName }) => createdByName },
  { label: 'Ghi chú', long: true, phone: 'bare', show: ({ ghiChu }) => ghiChu },
  {
    label: '',
    end: true,
    // Each row can be opened; `mayEditRow` only decides whether the button shows a pencil or an
    // eye.
    show: (row) =>
      html`<button
        type="button"
        class="btn btn-link"
        aria-label="Mở dòng nhật ký ${row.loCode}"
        @click=${() => moNK(row.id)}
      >
        ${mayEditRow(row) ? '✎' : '👁'}
      </button>`,
  },
]
/**
 * Made once, not inside `view`, which would make a new one at each draw.
 */
const more = unroll()

/**
 * The button for a new entry calls `moNK` without an id, whereas the rows pass theirs. It does so
 * through an arrow function, so that nothing from the click can be taken for an id.
 */
export function view() {
  const rows = filteredDiary()
  // Each application counts with its full area: a lot of 5 ha fertilised twice adds 10 ha, which
  // is why the heading speaks of "ha lượt bón". An area that is missing or not a number counts as
  // 0 and does not turn the whole sum into NaN.
  const total = rows.reduce((sum, { dtBon }) => sum + (Number(dtBon) || 0), 0)
  return html`<div class="k-bar align-items-center">
      <b>${showNumber(rows.length)} dòng · ${showHectares(total)} ha lượt bón</b>
      ${mayWriteSomeLot() ? button('📝 Ghi nhật ký', () => moNK(), { look: 'btn btn-primary k-push' }) : nothing}
    </div>
    ${
      rows.length
        ? html`<div class="card">${table({ columns, rows, more })}</div>`
        : empty('Chưa có lần bón nào được ghi')
    }`
}
