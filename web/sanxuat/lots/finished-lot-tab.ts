// The finished-lot book: what the factory's store holds, what of it has left, and the bin.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { type Choice, choices } from '#components/choices'
import { openMenu } from '#components/menu'
import { failure, redraw, skeleton, typed } from '#components/screens'
import { filterSearch } from '#components/search-field'
import { filterSelect } from '#components/select-field'
import type { FinishedLot } from '#records/finished-lots'
import {
  bookOrder,
  type Fill,
  gradeKey,
  lotBales,
  lotCode,
  lotDay,
  lotGrade,
  lotWeight,
} from '#sanxuat/lots/core/finished-lots'
import { bookRead } from './lot-book'
import { SxPerm } from '#sanxuat/perm'
import {
  book,
  deletedLots,
  fillState,
  getLots,
  hasShipped,
  productLabel,
  shippedBales,
  sourceName,
} from './factory-lots'
import { TabFinishedLots } from './lot-book-module'
import { showDay } from '#utils/dates'
import { modules } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { matches } from '#utils/text'

/** So many of the newest lots are drawn, older ones on request. */
const ROWS = 100
let rows = ROWS
const chosen = { grade: '', source: '', fill: '' }

const fills: Record<Fill, readonly [label: string, look: string]> = {
  shipped: ['Đã xuất', 'k-st'],
  full: ['Đủ bành', 'k-st ok'],
  incomplete: ['Chưa đủ', 'k-st warn'],
  unknown: ['Không rõ', 'k-st'],
}

const may = (action: string) => SxPerm.can('donggoi', action) && !modules.__RO_ACTIVE__

// ---- filters

/** One grade may be written with and without a blank. */
function gradeChoices(lots: readonly FinishedLot[]): Choice[] {
  const written = new Map<string, string>()
  for (const lot of lots) {
    const [grade, key] = [lotGrade(lot), gradeKey(lotGrade(lot))]
    if (key && (!written.has(key) || (!written.get(key)!.includes(' ') && grade.includes(' ')))) written.set(key, grade)
  }
  return [...written.keys()]
    .sort()
    .map((key) => ({ value: key, label: TabFinishedLots.getProductLabels()[key] ?? written.get(key)! }))
}
const sourceChoices = (lots: readonly FinishedLot[]): Choice[] =>
  [...new Set(lots.flatMap(({ materialSource }) => materialSource || []))]
    .sort()
    .map((value) => ({ value, label: sourceName(value) }))

const filter = (id: string, key: keyof typeof chosen, label: string, list: readonly Choice[], any: string) => {
  if (!list.some(({ value }) => value === chosen[key])) chosen[key] = ''
  return filterSelect(id, label, choices(list, chosen[key], any), (value) => {
    chosen[key] = value
    rows = ROWS
  })
}

const found = (lots: readonly FinishedLot[]) =>
  lots.filter(
    (lot) =>
      (!chosen.grade || gradeKey(lotGrade(lot)) === chosen.grade) &&
      (!chosen.source || lot.materialSource === chosen.source) &&
      (!chosen.fill || fillState(lot) === chosen.fill) &&
      matches(typed('flSearch'), lotCode(lot), lot.viTriKho, lot.notes, showDay(lotDay(lot))),
  )

// ---- rows

const dash = (value: unknown) => (value === undefined || value === null || value === '' ? '-' : value)
const amount = (value: unknown) => dash(showNumber(value))

/** What live lots and those in the bin have in common. */
const cells = (lot: FinishedLot) =>
  html`<td>${showDay(lotDay(lot))}</td>
    <td>${dash(productLabel(lot.product))}</td>
    <td>${dash(productLabel(lot.grade))}</td>
    <td class="k-num">${amount(lotBales(lot))}</td>
    <td class="k-num">${amount(lot.totalWeight ?? lot.weightKg)}</td>
    <td class="k-wrap" style="min-width:8rem">${dash(lot.viTriKho)}</td>
    <td>${dash(sourceName(lot.materialSource))}</td>`

const actions = (lot: FinishedLot) => (event: Event) =>
  openMenu(event, [
    { label: '🔍 Truy xuất sản xuất', run: () => TabFinishedLots.traceLotProduction(lot.id) },
    { label: '🧮 Tính lô chọn xuất', run: () => TabFinishedLots.openShipModal(lot.id) },
    hasShipped(lot) && may('edit') && { label: '🚚 Hoàn tác xuất', run: () => TabFinishedLots.unshipLot(lot.id) },
    !!lot.topUps?.length &&
      may('edit') && { label: '↩ Hoàn tác lấp gần nhất', run: () => TabFinishedLots.undoLastTopUp(lot.id) },
    may('delete') && {
      label: '🗑️ Xóa lô',
      danger: true,
      apart: true,
      run: () => TabFinishedLots.deleteLot(lot.id),
    },
  ])

function liveRow(lot: FinishedLot) {
  const [label, look] = fills[fillState(lot)]
  return html`<tr>
    <td class="k-name"><strong>${lotCode(lot)}</strong></td>
    ${cells(lot)}
    <td class="k-num">${showNumber(shippedBales(lot) || null)}</td>
    <td><span class=${look}>${label}</span></td>
    <td class="text-end text-nowrap">
      <button
        type="button"
        class="btn btn-link"
        data-write
        ?hidden=${!may('edit')}
        @click=${() => TabFinishedLots.openLotModal(lot.id)}
      >
        ✏️ Sửa
      </button>
      <button type="button" class="btn btn-link" @click=${() => TabFinishedLots.printKienForLot(lot.id)}>
        🏷️ Tem kiện
      </button>
      <button type="button" class="btn btn-link" aria-label="Việc khác với lô ${lotCode(lot)}" @click=${actions(lot)}>
        ⋯
      </button>
    </td>
  </tr>`
}

const deletedRow = (lot: FinishedLot) =>
  html`<tr class="table-danger">
    <td class="k-name"><strong class="text-danger">${lotCode(lot)}</strong></td>
    ${cells(lot)}
    <td class="text-end">
      <button
        type="button"
        class="btn btn-link"
        title="Khôi phục"
        data-write
        ?hidden=${!may('delete')}
        @click=${() => TabFinishedLots.restoreLot(lot.id)}
      >
        ♻️ Khôi phục
      </button>
    </td>
  </tr>`

const common = ['Mã lô', 'Ngày SX', 'Sản phẩm', 'Cấp hạng', 'Số bành', 'KL (kg)', 'Vị trí kho', 'Nguồn NL']
const numeric = ['Số bành', 'KL (kg)', 'Đã xuất']

function table(all: readonly FinishedLot[]) {
  if (!bookRead && !book.kept && !all.length)
    return book.failed ? nothing : html`<div class="card">${skeleton('Đang đọc sổ lô…')}</div>`
  const list = book.trash ? all : found(all)
  const heads = [...common, ...(book.trash ? [] : ['Đã xuất', 'Tình trạng']), '']
  const none = book.trash
    ? 'Thùng rác trống — không có lô nào đã xóa'
    : all.length
      ? 'Không có lô nào theo bộ lọc này'
      : 'Chưa có lô trong kho — tạo lô ở khâu Ép Bành & Bao Gói (tab Chế Biến)'
  const sum = (of: (lot: FinishedLot) => number | undefined) =>
    showNumber(list.reduce((total, lot) => total + (Number(of(lot)) || 0), 0))
  return html`<div class="card">
    ${
      list.length > rows
        ? html`<button
            type="button"
            class="btn btn-link"
            @click=${() => {
              rows += 5 * ROWS
              redraw()
            }}
          >
            ↑ Hiện lô cũ hơn (còn ${showNumber(list.length - rows)} lô)
          </button>`
        : nothing
    }
    <div class="k-scroll">
      <table class="table table-hover k-table">
        <thead>
          <tr>
            ${heads.map((head, at) => html`<th class=${at ? (numeric.includes(head) ? 'k-num' : '') : 'k-name'}>${head}</th>`)}
          </tr>
        </thead>
        <tbody id="finishedLotsBody">
          ${
            list.length
              ? repeat(list.slice(0, rows).sort(bookOrder), ({ id }) => id, book.trash ? deletedRow : liveRow)
              : html`<tr>
                  <td colspan=${heads.length} class="text-center text-secondary">${none}</td>
                </tr>`
          }
        </tbody>
        ${
          list.length
            ? html`<tfoot>
                <tr>
                  <th colspan="4">${showNumber(list.length)} lô</th>
                  <th class="k-num">${sum(lotBales)}</th>
                  <th class="k-num">${sum(lotWeight)}</th>
                  <th colspan=${heads.length - 6}></th>
                </tr>
              </tfoot>`
            : nothing
        }
      </table>
    </div>
  </div>`
}

const button = (label: unknown, run: () => unknown) =>
  html`<button type="button" class="btn btn-outline-secondary" @click=${run}>${label}</button>`

function bar(all: readonly FinishedLot[]) {
  const bin = deletedLots().length
  if (book.trash)
    return html`<div class="k-bar align-items-center">
      <strong>🗑️ Thùng rác</strong>
      <span class="k-push">${button('← Sổ lô thành phẩm', TabFinishedLots.renderLots)}</span>
    </div>`
  // On phones each group is one row that slides: the lots begin on the first screen.
  return html`<div class="k-bar">
    <div class="d-flex gap-2 overflow-x-auto" style="min-width:min(100%,24rem)">
      ${filter('flFilterGrade', 'grade', 'Cấp hạng', gradeChoices(all), 'Tất cả cấp hạng')}
      ${filter('flFilterSource', 'source', 'Nguồn nguyên liệu', sourceChoices(all), 'Tất cả nguồn NL')}
      ${filter(
        'flFilterFill',
        'fill',
        'Tình trạng',
        Object.entries(fills).map(([value, [label]]) => ({ value, label })),
        'Mọi tình trạng',
      )}
    </div>
    ${filterSearch('flSearch', 'Tìm mã lô, vị trí', 'Tìm mã lô, vị trí…')}
    <span class="k-push d-flex gap-2 overflow-x-auto text-nowrap mw-100">
      ${button(`🗑️ Thùng rác${bin ? ` (${bin})` : ''}`, TabFinishedLots.renderTrash)}
      ${button('🧩 Lô dở', TabFinishedLots.openIncompleteLotsModal)}
      ${
        may('create')
          ? html`<button
                type="button"
                class="btn btn-outline-secondary"
                data-write
                @click=${() => TabFinishedLots.openExtLotModal()}
              >
                📥 Nhập lô ngoài
              </button>
              <button
                type="button"
                class="btn btn-primary order-first order-md-last"
                data-write
                @click=${() => TabFinishedLots.openLotModal()}
              >
                + Tạo lô
              </button>`
          : nothing
      }
    </span>
  </div>`
}

export function view() {
  const all = getLots()
  return html`${bar(all)}
  ${
    book.failed
      ? failure(
          'Không tải được sổ lô thành phẩm.',
          all.length ? 'Đang hiện bản đọc lần trước.' : 'Kiểm tra mạng rồi thử lại.',
          () => void TabFinishedLots.loadFinishedLots(),
        )
      : nothing
  }
  ${table(book.trash ? deletedLots() : all)}`
}

export const open = () => TabFinishedLots.loadFinishedLots({ tuDem: true })
