// Customer groups and their cards: who took how much in the period.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { empty, skeleton, typed } from '#components/screens'
import { filterSearch } from '#components/fields/search-field'
import { filterSelect } from '#components/fields/select-field'
import { unroll } from '#components/tables/unroll'
import { type PlainColumn, table } from '#components/tables/plain-table'
import { NO_CARD } from '#records/fuel'
import { me } from '#utils/me'
import { showNumber, sum } from '#utils/numbers'
import { unaccented } from '#utils/text'
import {
  type CardRow,
  groupByCustomer,
  gomTheoThe,
  type GroupRow,
  WITHOUT_CARD,
  type TeamSum,
  orderCards,
} from '#nhienlieu/core/fills'
import { catalogueTrouble } from '#nhienlieu/catalogue/load'
import { dsTheDayDu } from '#nhienlieu/catalogue/cards'
import { page } from '#nhienlieu/page'
import { detail } from '#nhienlieu/station/load'

/**
 * The group last picked, or an empty string for all. It may name a group that the current period
 * does not offer; `veBangThe` deals with that.
 */
let nhom = ''
const more = unroll()

/**
 * Zero becomes a dash, which keeps the columns of idle rows easy to skim.
 */
const figure = (value: number, decimals = 0) => (value ? showNumber(value, decimals) : '–')
/**
 * The width is relative to the largest row and not to the total: 30 litres where the largest row
 * has 120 give 25%. The lower bound of 1 guards the division.
 */
const bar = (lit: number, most: number) =>
  lit > 0
    ? html`<div class="progress mt-1" style="height:4px" aria-hidden="true">
        <div class="progress-bar" style="width:${(lit / Math.max(most, 1)) * 100}%"></div>
      </div>`
    : nothing
const litresOf = (rows: readonly { lit: number }[]) => sum(rows.map(({ lit }) => lit))
/**
 * The extra 1 also covers an empty list, for which `Math.max` would give -Infinity.
 */
const mostOf = (rows: readonly { lit: number }[]) => Math.max(...rows.map(({ lit }) => lit), 1)

/**
 * Explains a group without cards. The row for fills without a card needs no reason, and a group
 * put off for later says so before the missing cards are mentioned.
 */
function underName({ soThe, id, lamSau, coCauHinh }: GroupRow) {
  if (soThe || id === WITHOUT_CARD.nhomId) return nothing
  if (lamSau) return html`<small class="d-block">Làm sau — chờ KHVT, TCKT thống nhất</small>`
  return coCauHinh
    ? html`<small class="d-block" style="color:var(--k-warn)">Chưa có thẻ trên trạm bơm</small>`
    : nothing
}

/**
 * Greys a row with neither cards nor litres. A row that has no `soThe` counts as 0 there, so its
 * litres alone decide.
 */
const quiet = ({ lit, soThe = 0 }: { lit: number; soThe?: number }) => (soThe || lit ? '' : 'text-secondary')

/**
 * Needs both figures: `total` is the base of the share, `most` the full length of the bar.
 */
const groupColumns = (total: number, most: number): PlainColumn<GroupRow>[] => [
  {
    label: 'Nhóm khách hàng',
    breaks: true,
    show: (group) => html`<b>${group.ten}</b>${underName(group)}${bar(group.lit, most)}`,
  },
  { label: 'Kiểu thẻ', phone: 'bare', show: ({ kieuThe }) => kieuThe || '—' },
  { label: 'Số thẻ', number: true, show: ({ id, soThe }) => (id === WITHOUT_CARD.nhomId ? '—' : soThe) },
  { label: 'Số lít', number: true, phone: 'first', show: ({ lit }) => (lit ? `${figure(lit, 1)} L` : '–') },
  {
    label: 'Tỷ trọng',
    number: true,
    // 30 of 120 litres give 25%. Without a total there is a dash instead of a division by zero.
    show: ({ lit }) => (total && lit ? `${showNumber((lit / total) * 100, 1)}%` : '–'),
  },
  { label: 'Giá trị (đ)', number: true, show: ({ tien }) => figure(tien) },
  { label: 'Lượt', number: true, show: ({ luot }) => figure(luot) },
]

/**
 * Total and largest value are taken over all groups, so the shares do not depend on the filter of
 * the card table below.
 */
function veNhomKH(groups: readonly GroupRow[]) {
  const total = litresOf(groups)
  const most = mostOf(groups)
  return html`<section class="card">
    <div class="card-header k-bar align-items-center">
      <h2 class="h6 m-0">Nhóm khách hàng</h2>
      <span class="text-secondary" id="tagNhom">${total ? `${showNumber(total, 0)} L trong kỳ` : nothing}</span>
      ${
        me.may('fuel')
          ? busyButton('✎ Sửa danh mục', async () => (await import('#nhienlieu/catalogue/editor')).moSuaDanhMuc(), {
              id: 'btSuaDM',
              look: 'btn btn-outline-secondary k-push',
              busy: 'Đang mở…',
            })
          : nothing
      }
    </div>
    <div id="bangNhom">${table({ columns: groupColumns(total, most), rows: groups, rowClass: quiet })}</div>
    <p class="card-body text-secondary m-0">
      ${total ? nothing : 'Chưa có lượt cấp trong kỳ — bảng vẫn liệt kê đủ nhóm và số thẻ đã cấp. '}Thẻ &amp; tài xế lấy
      từ danh mục khách hàng trên trạm bơm; nhóm theo chốt KHVT/TCKT.
    </p>
  </section>`
}

/**
 * Tells the two kinds of row apart by `rfid`, which a team sum must therefore never carry.
 */
const isCard = (row: CardRow | TeamSum): row is CardRow => 'rfid' in row

/** The sum of a team stands behind its cards. */
const cardColumns = (most: number): PlainColumn<CardRow | TeamSum>[] => [
  {
    label: 'Biển số',
    // A team sum uses this cell for its caption and leaves the descriptive columns blank; litres,
    // value and fills are read alike from both kinds of row.
    show: (row) =>
      isCard(row) ? html`<b>${row.bienSo || '—'}</b>${bar(row.lit, most)}` : `Cộng tổ ${row.to} · ${row.xe} xe`,
  },
  { label: 'Số NB', show: (row) => (isCard(row) ? row.soNB : '') },
  {
    label: 'Tài xế',
    phone: 'bare',
    show: (row) =>
      isCard(row) && row.taiXe
        ? html`${row.taiXe}${row.ghiChu ? html`<small class="d-block text-secondary">${row.ghiChu}</small>` : nothing}`
        : '',
  },
  { label: 'Tổ / số chỗ', show: (row) => (isCard(row) ? row.to || row.soCho : '') },
  { label: 'Nhóm', phone: 'bare', show: (row) => (isCard(row) ? row.nhomTen : '') },
  { label: 'Số lít', number: true, phone: 'first', show: ({ lit }) => (lit ? `${figure(lit, 1)} L` : '–') },
  { label: 'Giá trị (đ)', number: true, show: ({ tien }) => figure(tien) },
  { label: 'Lượt', number: true, show: ({ luot }) => figure(luot) },
]

/**
 * An empty catalogue is told apart from a filter that matches nothing, as the first is cured by
 * the next sync and the second by the user.
 */
function cardTable(all: readonly CardRow[], group: string) {
  if (!all.length)
    return empty(
      'Chưa đọc được danh mục thẻ từ trạm bơm.',
      'Danh mục tự cập nhật ở lần đồng bộ kế tiếp (mỗi giờ 5–22h).',
      '🪪',
    )
  const words = unaccented(typed('timThe'))
  // No check for an empty search is needed, since every text includes the empty string. Accents
  // are removed on both sides.
  const rows = all.filter(
    ({ nhomId, bienSo, taiXe, soNB, to, nhomTen }) =>
      (!group || nhomId === group) && unaccented([bienSo, taiXe, soNB, to, nhomTen].join(' ')).includes(words),
  )
  if (!rows.length) return empty('Không có thẻ nào khớp bộ lọc.', nothing, '🔎')
  // Taken from the filtered rows, so the longest bar belongs to the largest card on view and the
  // bars rescale with the filter.
  const most = mostOf(rows)
  // The row for fills without a card is no card that could be idle, so it is left out.
  const idle = rows.filter(({ rfid, lit }) => rfid !== NO_CARD && !lit).length
  // Team sums come in only through `orderCards`. The line below the table counts and adds up
  // `rows`, so no litres are counted twice.
  return html`${table({
      columns: cardColumns(most),
      rows: orderCards(rows, !!group),
      more,
      rest: 'thẻ',
      rowClass: (row) => (isCard(row) ? quiet(row) : 'table-light fw-bold'),
    })}
    <p class="card-body text-secondary m-0">
      ${rows.length} thẻ · ${showNumber(litresOf(rows), 1)}
      L${idle ? html` · <b>${idle} thẻ chưa cấp lượt nào trong kỳ</b>` : nothing}
    </p>`
}

function veBangThe(all: readonly CardRow[], groups: readonly GroupRow[]) {
  // A group with neither cards nor litres would only lead to an empty table. One with litres but
  // no cards stays.
  const offered = groups.filter(({ soThe, lit }) => soThe || lit)
  // A picked group that is not offered in this period falls back to all groups. `nhom` itself is
  // left as it is, so the choice returns once the group is offered again.
  const group = offered.some(({ id }) => id === nhom) ? nhom : ''
  return html`<section class="card">
    <div class="card-header k-bar align-items-center">
      <h2 class="h6 m-0">Thẻ</h2>
      ${filterSelect(
        'locNhom',
        'Nhóm khách hàng',
        choices(
          offered.map(({ id, ten }) => ({ value: id, label: ten })),
          group,
          'Tất cả nhóm',
        ),
        (value) => (nhom = value),
        'k-push',
      )}
      ${filterSearch('timThe', 'Tìm thẻ', 'Biển số, tài xế, tổ…')}
    </div>
    <div id="bangThe">${cardTable(all, group)}</div>
  </section>`
}

/** Of the day records that were read last; the period bar says when they are older ones. */
export function view() {
  const days = page.chiTiet?.ngay
  // A skeleton only while a read is running; otherwise no records means an empty screen.
  if (!days) return detail.loading ? html`<section class="card">${skeleton()}</section>` : nothing
  // The fills are summed by card once, and the groups are built from those same sums, so both
  // tables rest on the same figures. The catalogue goes in as well as the day records, since the
  // cards table also reports on cards without a fill.
  const cards = gomTheoThe(days, dsTheDayDu())
  const groups = groupByCustomer(cards, page.boSung.nhom ?? [])
  return html`${catalogueTrouble()} ${veNhomKH(groups)} ${veBangThe(cards, groups)}`
}
