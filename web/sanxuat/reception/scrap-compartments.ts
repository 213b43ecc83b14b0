// The storage compartments for scrap latex: how full each is, and the entries of a day.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { repeat } from 'lit-html/directives/repeat.js'
import { dateField } from '#components/fields/date-field'
import { type PlainColumn, table } from '#components/tables/plain-table'
import { failure, redraw, skeleton } from '#components/screens'
import { unroll } from '#components/tables/unroll'
import type { ScrapCompartment } from '#records/scrap-storage'
import { SxPerm } from '#sanxuat/perm'
import { showDay } from '#utils/dates'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { compareText } from '#utils/text'
import { scrapCompartments } from './constants'
import { followDay } from './reception-day'
import { scrapKindOf, targetLabel } from './core/scrap-storage'
import { mayReceive, percentText } from './scrap-cells'
import { showCompartmentDetail } from './scrap-detail'
import { openMiscStorageModal } from './scrap-entry-form'
import {
  clearCompartment,
  type StoredCompartment,
  deleteMiscLog,
  type StoredScrapEntry,
  loadMiscStorage,
  markCompartmentFull,
  miscCompartmentStatus,
  miscStorageLogs,
  partnersRubber,
  reopenCompartment,
  stateWords,
  scrapStorage,
} from './scrap-storage'

/**
 * Whole kilograms for the cards and the partners' line; the table of entries shows one decimal.
 */
const kg = (value: number) => showNumber(value, 0)

// ---- cards

const looks: Record<ScrapCompartment['status'], string> = {
  filling: 'k-st info',
  full: 'k-st ok',
  processing: 'k-st warn',
}

/**
 * The DRC comes from the totals, not from an average of the entries: 4800 kg dry in 12000 kg is
 * 40%. A weight of 0 skips the division and shows a dash. A filling compartment can be marked
 * full, any other reopened, both only with the right to edit; clearing depends on the right to
 * delete.
 */
function card({ id, status, startDate, fullDate, totalWeight, totalDry }: StoredCompartment) {
  // An unknown status borrows the colour and words of `filling`, so both lookups find an entry.
  // The buttons go by `status` itself.
  const state = status in looks ? status : 'filling'
  return html`<div class="k-kpi" data-compartment=${id}>
    <div class="d-flex flex-wrap justify-content-between gap-1">
      <strong class="text-nowrap">Ngăn ${id}</strong
      ><span class="${looks[state]} text-nowrap">${stateWords[state]}</span>
    </div>
    <b>${kg(totalWeight)}<small> kg</small></b>
    Khô ${kg(totalDry)} kg · DRC ${percentText(totalWeight > 0 ? (totalDry / totalWeight) * 100 : 0)}
    <div>${showDay(startDate)}${fullDate ? ` → ${showDay(fullDate)}` : nothing}</div>
    <div class="d-flex flex-wrap gap-1 mt-2">
      ${button('Xem', () => showCompartmentDetail(id), { look: 'btn btn-sm btn-outline-secondary' })}
      ${
        mayReceive('edit')
          ? status === 'filling'
            ? button('Đánh dấu đầy', () => markCompartmentFull(id), {
                look: 'btn btn-sm btn-outline-secondary',
                writes: true,
              })
            : button('Mở lại', () => reopenCompartment(id), { look: 'btn btn-sm btn-outline-secondary', writes: true })
          : nothing
      }
      ${
        SxPerm.offersDeletion('tiepnhan')
          ? button('Xóa ngăn', () => clearCompartment(id), {
              look: 'btn btn-sm btn-link text-danger',
              title: `Xóa toàn bộ dữ liệu ngăn ${id}`,
              writes: true,
            })
          : nothing
      }
    </div>
  </div>`
}

function cards() {
  // `Object.values` makes a new array, so sorting it leaves the store as it is.
  const all = Object.values(miscCompartmentStatus).sort((a, b) => compareText(a.id, b.id))
  // Free means listed for this factory, without a status and without partners' rubber. A factory
  // that has no list gets no line of free compartments.
  const free = (scrapCompartments[scrapStorage.factory] ?? []).filter(
    (name) => !miscCompartmentStatus[name] && !partnersRubber.has(name),
  )
  // Partners' rubber is recorded elsewhere, so it is named in a line of its own and not added to
  // the weight on the cards.
  const partners = [...partnersRubber].map(([name, weight]) => `ngăn ${name} (${kg(weight)} kg)`)
  return html`${
    all.length
      ? html`<section class="k-kpis" id="compartmentCards" aria-label="Ngăn lưu trữ">
          ${repeat(all, ({ id }) => id, card)}
        </section>`
      : nothing
  }
  ${partners.length ? html`<p class="m-0">🤝 Mủ gia công của đối tác, ghi ở Truy xuất: ${partners.join(', ')}</p>` : nothing}
  ${free.length ? html`<p class="text-secondary m-0">Ngăn trống: ${free.join(', ')}</p>` : nothing}`
}

// ---- entries of the day

const columns: PlainColumn<StoredScrapEntry>[] = [
  { label: 'Ngăn', show: ({ compartment }) => html`<strong>${compartment}</strong>` },
  { label: 'Ngày', phone: 'bare', show: ({ date }) => showDay(date) },
  { label: 'Xe', long: true, phone: 'bare', show: ({ vehicleNo, sourceReceipt }) => vehicleNo || sourceReceipt },
  { label: 'Loại mủ', phone: 'bare', show: ({ miscType }) => scrapKindOf(miscType).label },
  { label: 'Tươi (kg)', number: true, show: ({ weight }) => showNumber(weight, 1), sum: ({ weight }) => weight },
  { label: 'DRC', number: true, show: ({ drcPercent }) => (drcPercent ? percentText(drcPercent) : '') },
  {
    label: 'Khô (kg)',
    number: true,
    phone: 'first',
    show: ({ dryWeight }) => html`<strong>${showNumber(dryWeight, 1)}</strong>`,
    // The total is fed the number itself, not the rounded text of the cell: two rows of 10.04 show
    // 10.0 each but add up to 20.08.
    sum: ({ dryWeight }) => dryWeight,
  },
  {
    label: 'Sản phẩm',
    phone: 'bare',
    // An entry without a product stays blank and is not passed to `targetLabel`.
    show: ({ targetProduct }) => (targetProduct ? targetLabel(targetProduct) : ''),
  },
  {
    label: '',
    end: true,
    show: ({ id }) =>
      SxPerm.offersDeletion('tiepnhan')
        ? button('🗑️ Xóa', () => deleteMiscLog(id), { look: 'btn btn-link text-danger', title: 'Xóa', writes: true })
        : nothing,
  },
]
/**
 * Kept outside the drawing functions, so the same object serves every redraw; one made per draw
 * would forget how far the list was unrolled.
 */
const more = unroll()

function entriesOfDay() {
  const { day } = scrapStorage
  // Without a chosen day all entries are listed, and the text for an empty table then leaves out
  // "ngày này". The cards above do not depend on the day.
  const rows = miscStorageLogs.filter(({ date }) => !day || date === day)
  const none = `Chưa có dữ liệu${day ? ' ngày này' : ''}`
  return html`<div class="card">
    ${table({ columns, rows, more, rest: 'lần nhập', count: 'lần nhập', none, bodyId: 'miscStorageBody' })}
  </div>`
}

/**
 * Loading shows a skeleton only while nothing is known. After a failure, what is known stays below
 * the message; with nothing known, the message stands alone, so nobody takes it for empty
 * compartments. In the date field, `followDay` runs before the chosen day is stored: it notes
 * today in `since`, so a choice of today moves on overnight and any other day stays.
 */
export function scrapPanel() {
  // Entries or compartments are enough to count as known; partners' rubber alone is not.
  const known = miscStorageLogs.length || Object.keys(miscCompartmentStatus).length
  return html`<div class="k-bar">
      ${dateField({
        id: 'miscStorageDate',
        label: 'Ngày nhập',
        value: scrapStorage.day,
        change(day) {
          followDay(scrapStorage)
          scrapStorage.day = day
          redraw()
        },
      })}
      ${
        mayReceive('create')
          ? button('+ Nhập mủ vào ngăn', openMiscStorageModal, { look: 'btn btn-primary k-push', writes: true })
          : nothing
      }
    </div>
    <p class="text-secondary m-0">
      Sổ này chỉ ghi mủ nằm ở ngăn nào khi tiếp nhận. Để cân đối và đóng gói, nhập mủ vào cả ngăn ở Chế biến → Ngăn lưu
      trữ.
    </p>
    ${
      scrapStorage.state === 'failed'
        ? failure('Không tải được các ngăn lưu trữ.', 'Kiểm tra mạng rồi thử lại.', loadMiscStorage)
        : nothing
    }
    ${scrapStorage.state !== 'quiet' && !known ? (scrapStorage.state === 'loading' ? skeleton() : nothing) : [cards(), entriesOfDay()]}`
}

// Both names lead to the same redraw of the screen, as table and cards have no drawing of their
// own to trigger.
publish({ renderMiscStorageTable: redraw, renderCompartmentCards: redraw })
