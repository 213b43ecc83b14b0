// The finished-lot book: what the factory's store holds, what of it has left, and the bin.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { drawLater } from '#components/tables/behind'
import { type Choice, choices } from '#components/choices'
import { openMenu } from '#components/page/menu'
import { onPaper } from '#components/print/paper'
import { table, type PlainColumn } from '#components/tables/plain-table'
import { unroll } from '#components/tables/unroll'
import { unsearched } from '#components/page/drawing'
import { failure, redraw, skeleton, typed } from '#components/screens'
import { filterSearch } from '#components/fields/search-field'
import { filterSelect } from '#components/fields/select-field'
import { gradeKey } from '#records/factories'
import type { FinishedLot } from '#records/finished-lots'
import {
  bookOrder,
  type FillState,
  lotBales,
  lotCode,
  lotDay,
  lotGrade,
  lotWeight,
  regradedTo,
} from '#sanxuat/lots/core/finished-lots'
import { bookRead, catalogs } from './lot-book'
import { SxPerm } from '#sanxuat/perm'
import {
  lotBookState,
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
import { showNumber } from '#utils/numbers'
import { whenIdle } from '#utils/page/idle'
import { mapInSlices } from '#utils/page/slices'
import { unaccented, matchesQuery } from '#utils/text'

/** So many of the newest lots are drawn, older ones on request. */
const FIRST_ROWS = 100
let rows = FIRST_ROWS
const more = unroll()
const chosen = { grade: '', source: '', fill: '' }

const fills: Record<FillState, readonly [label: string, look: string]> = {
  shipped: ['Đã xuất', 'k-st'],
  full: ['Đủ bành', 'k-st ok'],
  incomplete: ['Chưa đủ', 'k-st warn'],
  unknown: ['Không rõ', 'k-st'],
}

const may = (action: string) => SxPerm.can('donggoi', action)

// ---- filters

/** One grade may be written with and without a blank. */
function gradeChoices(lots: readonly FinishedLot[]): Choice[] {
  const written = new Map<string, string>()
  for (const grade of new Set(lots.map(lotGrade))) {
    const key = gradeKey(grade)
    if (key && (!written.has(key) || (!written.get(key)!.includes(' ') && grade.includes(' ')))) written.set(key, grade)
  }
  return [...written.keys()]
    .sort()
    .map((key) => ({ value: key, label: TabFinishedLots.getProductLabels()[key] ?? written.get(key)! }))
}
const sourceChoices = (lots: readonly FinishedLot[]): Choice[] =>
  [...new Set(lots.map(({ materialSource }) => materialSource ?? ''))]
    .filter(Boolean)
    .sort()
    .map((value) => ({ value, label: sourceName(value) }))

const filter = (id: string, key: keyof typeof chosen, label: string, list: readonly Choice[], any: string) => {
  if (!list.some(({ value }) => value === chosen[key])) chosen[key] = ''
  return filterSelect(id, label, choices(list, chosen[key], any), (value) => {
    chosen[key] = value
    rows = FIRST_ROWS
  })
}

const texts = new WeakMap<FinishedLot, string>()
/** Thousands of lots: their texts are made once, where somebody looks for one. */
function textOf(lot: FinishedLot) {
  let text = texts.get(lot)
  if (text === undefined) texts.set(lot, (text = [lotCode(lot), lot.viTriKho, lot.notes].join(' ')))
  return text
}

/** Days are sought by "17/12": else lots 20, 26 and 27 would be all lots of their year. */
export const isSought = (lot: FinishedLot, text: string) =>
  text.includes('/') ? matchesQuery(text, textOf(lot), showDay(lotDay(lot))) : matchesQuery(text, textOf(lot))

let isReady = false
/** The first letter of a search does not wait for them. */
function readySearch(lots: readonly FinishedLot[]) {
  if (isReady || !bookRead) return
  isReady = true
  void whenIdle(1000).then(() => mapInSlices(lots, (lot) => unaccented(textOf(lot))))
}

function found(lots: readonly FinishedLot[]) {
  const text = typed('flSearch')
  return lots.filter(
    (lot) =>
      (!chosen.grade || gradeKey(lotGrade(lot)) === chosen.grade) &&
      (!chosen.source || lot.materialSource === chosen.source) &&
      (!chosen.fill || fillState(lot) === chosen.fill) &&
      (!text || isSought(lot, text)),
  )
}

// ---- rows

const actions = (lot: FinishedLot) => (event: Event) =>
  openMenu(event, [
    { label: '🔍 Truy xuất sản xuất', run: () => TabFinishedLots.traceLotProduction(lot.id) },
    { label: '🧮 Tính lô chọn xuất', run: () => TabFinishedLots.openShipModal(lot.id) },
    hasShipped(lot) && may('edit') && { label: '🚚 Hoàn tác xuất', run: () => TabFinishedLots.unshipLot(lot.id) },
    !!lot.topUps?.length &&
      may('edit') && { label: '↩ Hoàn tác lấp gần nhất', run: () => TabFinishedLots.undoLastTopUp(lot.id) },
    SxPerm.offersDeletion('donggoi') && {
      label: '🗑️ Xóa lô',
      danger: true,
      apart: true,
      run: () => TabFinishedLots.deleteLot(lot.id),
    },
  ])

const state = (lot: FinishedLot) => {
  const fill = fillState(lot)
  if (fill === 'unknown' && !catalogs.baleTypes.length) return nothing // how much a lot holds is still being read
  const [label, look] = fills[fill]
  return html`<span class=${look}>${label}</span>`
}

const grade = (lot: FinishedLot) => {
  const inLab = regradedTo(lot)
  const hint = 'Phòng QLCL đã đổi hạng lô này. Bấm Sửa để đổi theo.'
  return html`${productLabel(lot.grade)}
  ${inLab ? html`<span class="k-st warn" title=${hint}>QLCL: ${productLabel(inLab)}</span>` : nothing}`
}

const liveButtons = (lot: FinishedLot) =>
  html`<button
      type="button"
      class="btn btn-link"
      data-write
      ?hidden=${!may('edit')}
      @click=${() => TabFinishedLots.openLotModal(lot.id)}
    >
      ✏️ Sửa
    </button>
    ${button('🏷️ Tem kiện', () => TabFinishedLots.printKienForLot(lot.id), { look: 'btn btn-link' })}
    <button type="button" class="btn btn-link" aria-label="Việc khác với lô ${lotCode(lot)}" @click=${actions(lot)}>
      ⋯
    </button>`

const restoring = (lot: FinishedLot) =>
  html`<button
    type="button"
    class="btn btn-link"
    title="Khôi phục"
    data-write
    ?hidden=${!may('delete')}
    @click=${() => TabFinishedLots.restoreLot(lot.id)}
  >
    ♻️ Khôi phục
  </button>`

const columns = (trash: boolean): (PlainColumn<FinishedLot> | false)[] => [
  {
    label: 'Mã lô',
    // Filled up in January, it still has a number of the old year.
    show: (lot) =>
      html`<strong class=${trash ? 'text-danger' : ''}>${lotCode(lot)}</strong>${
          lot.year && lotDay(lot) && !lotDay(lot).startsWith(String(lot.year)) ? html` <small>/${lot.year}</small>` : ''
        }`,
  },
  { label: 'Ngày SX', show: (lot) => showDay(lotDay(lot)), phone: 'bare' },
  { label: 'Sản phẩm', show: ({ product }) => productLabel(product), phone: 'none' },
  { label: 'Cấp hạng', show: grade, phone: 'bare' },
  { label: 'Số bành', number: true, show: (lot) => showNumber(lotBales(lot)), sum: lotBales },
  {
    label: 'KL (kg)',
    number: true,
    show: (lot) => showNumber(lotWeight(lot) || undefined),
    sum: lotWeight,
    phone: 'first',
  },
  { label: 'Vị trí kho', breaks: true, show: ({ viTriKho }) => viTriKho },
  { label: 'Nguồn NL', show: ({ materialSource }) => sourceName(materialSource), phone: 'bare' },
  !trash && { label: 'Đã xuất', number: true, show: (lot) => showNumber(shippedBales(lot) || null) },
  !trash && { label: 'Tình trạng', show: state, phone: 'bare' },
  { label: '', end: true, show: trash ? restoring : liveButtons },
]

function list(all: readonly FinishedLot[]) {
  if (!bookRead && !lotBookState.kept && !all.length)
    return lotBookState.failed ? nothing : html`<div class="card">${skeleton('Đang đọc sổ lô…')}</div>`
  readySearch(all)
  const lots = lotBookState.trash ? all : found(all)
  const none = lotBookState.trash
    ? 'Thùng rác trống — không có lô nào đã xóa'
    : all.length
      ? 'Không có lô nào theo bộ lọc này'
      : 'Chưa có lô trong kho — tạo lô ở khâu Ép Bành & Bao Gói (tab Chế Biến)'
  const shown = (onPaper.matches ? [...lots] : lots.slice(0, rows)).sort(bookOrder)
  if (lotBookState.made) more.reach(shown.findIndex(({ id }) => id === lotBookState.made))
  return html`<div class="card">
    ${
      lots.length > rows && !onPaper.matches
        ? html`<button
            type="button"
            class="btn btn-link"
            @click=${() => {
              rows += 5 * FIRST_ROWS
              redraw()
            }}
          >
            ↑ Hiện lô cũ hơn (còn ${showNumber(lots.length - rows)} lô)
          </button>`
        : nothing
    }
    ${table({
      columns: columns(lotBookState.trash),
      rows: shown,
      more,
      all: lots,
      count: 'lô',
      none,
      rowClass: ({ id }) => (lotBookState.trash ? 'table-danger' : id === lotBookState.made ? 'table-active' : nothing),
      bodyId: 'finishedLotsBody',
    })}
  </div>`
}

function bar(all: readonly FinishedLot[]) {
  const bin = deletedLots().length
  if (lotBookState.trash)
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
          ? html`${button('📥 Nhập lô ngoài', () => TabFinishedLots.openExtLotModal(), { writes: true })}
            ${button('+ Tạo lô', () => TabFinishedLots.openLotModal(), {
              look: 'btn btn-primary order-first order-md-last',
              writes: true,
            })}`
          : nothing
      }
    </span>
  </div>`
}

export function view() {
  const all = getLots()
  return html`${unsearched(() => bar(all))}
  ${
    lotBookState.failed
      ? failure(
          'Không tải được sổ lô thành phẩm.',
          all.length ? 'Đang hiện bản đọc lần trước.' : 'Kiểm tra mạng rồi thử lại.',
          () => void TabFinishedLots.loadFinishedLots(),
        )
      : nothing
  }
  ${drawLater(() => list(lotBookState.trash ? deletedLots() : all))}`
}

export const open = () => TabFinishedLots.loadFinishedLots({ tuDem: true })
