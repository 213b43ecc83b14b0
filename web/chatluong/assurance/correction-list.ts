// The two books of corrective actions: requests, and repairs.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { redraw, show } from '#components/screens'
import { filterSelect } from '#components/fields/select-field'
import type { CorrectionKind, CorrectiveAction } from '#records/corrective-actions'
import { auditTitle } from '#chatluong/assurance/core/audits-rules'
import {
  correctionKind,
  CAR_LOAI,
  CAR_NGUON,
  isSigned,
  isPending,
  correctionYear,
} from '#chatluong/assurance/core/corrections-rules'
import { dueDay, type ListOwner, registerList } from '#chatluong/register-frame/register-list'
import { showDay } from '#utils/dates'
import { mayKeep } from './audits'
import { audits, corrections } from './assurance-books'
import { printSoCar } from './correction-print'
import { correctionState } from './corrections'
import { offerAssurance, QlclAssurance } from './assurance-module'

/**
 * Module state that the view reads at each redraw, next to list.filter: the chosen book decides
 * rows, columns, texts and print form together, and an empty year stands for all years.
 */
let book: CorrectionKind = 'yhk'
let year = ''

const list: ListOwner & { filter: string } = {
  filter: '',
  options: { book: corrections },
  may: mayKeep,
  // The two kinds have forms of their own, so the book on show decides which one opens a row. This
  // works because the view puts only sheets of that book in the list.
  mo: (id) => (book === 'yhk' ? QlclAssurance.openCAR(id) : QlclAssurance.openFix(id)),
  // The view reads the filter back from this object, so it has to be stored before the redraw.
  loc(filter) {
    list.filter = filter
    redraw()
  },
}

const books = [
  ['yhk', '🚨 Yêu cầu hành động khắc phục'],
  ['suachua', '🔧 Sửa chữa, cải tiến'],
] as const

/**
 * The audit round comes first, then the label of the source key, then the bare key when no label
 * is known. A sheet without a source counts as 'other'.
 */
function source({ auditRoundId, findingCode, source: key = 'other' }: CorrectiveAction) {
  const round = audits.byId(auditRoundId)
  return html`${round ? auditTitle(round) : (CAR_NGUON[key] ?? key)}
  ${findingCode ? html`<small class="d-block">${findingCode}</small>` : nothing}`
}

function view() {
  // All sheets of the book before any filter. The years and the text for an empty list depend on
  // this full set, not on the filtered rows.
  const own = corrections.rows.filter((one) => correctionKind(one) === book)
  // Taken from the unfiltered sheets, so choosing one year leaves the others on offer. Sheets
  // without a year add no choice, and the latest year stands first.
  const years = [...new Set(own.map(correctionYear).filter(Boolean))].sort().reverse()
  // An empty year or filter lets everything through. Otherwise 'mo' asks for isPending to be true
  // and 'dong' for false: a closed sheet under 'dong' gives false === false and stays.
  const rows = own.filter(
    (one) => (!year || correctionYear(one) === year) && (!list.filter || isPending(one) === (list.filter === 'mo')),
  )
  return html`<div class="d-flex flex-wrap gap-2 mb-3">
      ${books.map(
        ([key, label]) =>
          html`<button
            type="button"
            class=${key === book ? 'btn btn-primary' : 'btn btn-outline-secondary'}
            aria-pressed=${key === book}
            @click=${() => showBook(key)}
          >
            ${label}
          </button>`,
      )}
    </div>
    ${registerList<CorrectiveAction>(list, {
      title: CAR_LOAI[book].book,
      notice:
        book === 'yhk'
          ? 'ISO/IEC 17025 §8.7 — mỗi sự không phù hợp: nguyên nhân, biện pháp, người làm, hạn và bằng chứng hoàn thành.'
          : 'ISO/IEC 17025 §8.6 — các điểm lưu ý, khuyến nghị của đợt đánh giá và kết quả sửa chữa.',
      form: book === 'yhk' ? 'QA-SOYHK' : 'QA-SOSUACHUA',
      kinds: [
        ['mo', 'Đang mở'],
        ['dong', 'Đã đóng'],
      ],
      rows,
      add: CAR_LOAI[book].short,
      empty: own.length ? 'Không có phiếu nào như đã lọc' : 'Chưa có phiếu nào',
      tools: html`${filterSelect(
          '',
          'Năm',
          choices(
            years.map((value) => ({ value, label: `Năm ${value}` })),
            year,
            'Mọi năm',
          ),
          (value) => (year = value),
        )} <button type="button" class="btn btn-outline-secondary" @click=${() => printSoCar(book)}>🖨 In sổ</button>`,
      columns: [
        {
          label: 'Số phiếu',
          show: (one) => html`<b class="text-nowrap">${one.carCode}</b>${isSigned(one) ? ' 🔏' : nothing}`,
        },
        { label: 'Ngày lập', show: ({ createdDate }) => showDay(createdDate) },
        { label: 'Nguồn', show: source, wrap: true },
        { label: 'Vấn đề', show: ({ issueDescription }) => issueDescription, wrap: true },
        { label: 'Người thực hiện', show: ({ nguoiThucHien }) => nguoiThucHien, wrap: true },
        book === 'yhk'
          ? {
              label: 'Hạn hoàn thành',
              show: (one) =>
                isPending(one) ? dueDay(one.thoiGianHoanThanh, { soon: 7 }) : showDay(one.thoiGianHoanThanh),
            }
          : { label: 'Kết quả', show: ({ ketQuaThucHien }) => ketQuaThucHien, wrap: true },
        { label: 'Tình trạng', show: correctionState },
      ],
    })}`
}

export const renderCARTab = () => show('carPane', view)

/** The book that is shown. */
function showBook(kind: CorrectionKind) {
  book = kind
  // The other book may have no sheet of the chosen year, and its choices would then lack the
  // selected value, so the year starts again at all. The filter for open and closed sheets is
  // kept.
  year = ''
  redraw()
}

const operations = { renderCARTab, _setCarSo: showBook, printSoCar }
offerAssurance(operations)
type Operations = typeof operations
/**
 * Adds the operations to the Assurance interface by declaration merging. The types follow the
 * object above, so a new entry there needs no second declaration here.
 */
declare module './assurance-module' {
  interface Assurance extends Operations {}
}
