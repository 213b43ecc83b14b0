// Fills that wait for a holder, and every fill of the period, by column, fuel type and customer group.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { table } from '#components/tables/plain-table'
import { empty, skeleton, typed } from '#components/screens'
import { filterSearch } from '#components/fields/search-field'
import { filterSelect } from '#components/fields/select-field'
import { unroll } from '#components/tables/unroll'
import { type FuelDay, holderFinder } from '#records/fuel'
import { me } from '#utils/me'
import { showNumber, sum } from '#utils/numbers'
import { compareText, unaccented } from '#utils/text'
import { dsTheDayDu } from '#nhienlieu/catalogue/cards'
import { shortYearDay } from '#nhienlieu/core/format'
import { type FillRow, gomLuot, daysWithoutFills } from '#nhienlieu/core/fills'
import { toldHolders } from '#nhienlieu/core/wallets'
import { page, tenLoaiTheoId } from '#nhienlieu/page'
import { loaiTheoCot, nothingInPeriod } from '#nhienlieu/station/charts'
import { detail } from '#nhienlieu/station/load'
import { veChoGan } from '#nhienlieu/wallets/pending'

const MAX_SHOWN = 500
const more = unroll()

/** The fills as they were put together last: thousands of them, and each key that is typed draws the page. */
let made: { of: unknown[]; rows: (FillRow & { words: string })[]; columns: Map<string, string> } | undefined

function fillsOf(days: readonly FuelDay[]) {
  const of = [days, page.dsVi, page.tomTat, page.boSung]
  if (made && of.every((one, at) => one === made!.of[at])) return made
  const columns = loaiTheoCot(days)
  const known = {
    cards: dsTheDayDu(),
    holderThen: holderFinder(toldHolders(page.dsVi)),
    typeName: tenLoaiTheoId,
    columns,
  }
  const rows = gomLuot(days, known).map((row) => ({
    ...row,
    words: unaccented([row.nguoi, row.bienSo, row.taiXe, row.soNB, row.the].join(' ')),
  }))
  return (made = { of, rows, columns })
}

const chosen = { cot: '', loai: '', nhomId: '' }

/** A filter over what the fills have; a choice that is not offered any more chooses nothing. */
function filter(id: string, field: keyof typeof chosen, all: string, label: string, offered: Map<string, string>) {
  const items = [...offered].map(([value, text]) => ({ value, label: text }))
  items.sort((a, b) => (field === 'cot' ? compareText(a.value, b.value) : compareText(a.label, b.label)))
  return filterSelect(
    id,
    label,
    choices(items, offered.has(chosen[field]) ? chosen[field] : '', all),
    (value) => (chosen[field] = value),
  )
}

function allFills() {
  const days = page.chiTiet?.ngay
  if (!days) return detail.loading ? html`<section class="card">${skeleton()}</section>` : nothing
  const { rows, columns } = fillsOf(days)
  const without = daysWithoutFills(days)
  if (!rows.length)
    return html`<section class="card" id="bangLuot">
      ${
        without
          ? empty(
              `Kỳ này có ${without} ngày cấp phát nhưng chưa có chi tiết từng lượt.`,
              'Chi tiết được ghi từ lần đồng bộ sau khi nâng cấp.',
              '🧾',
            )
          : nothingInPeriod('🧾')
      }
    </section>`

  const offered = {
    cot: new Map(
      rows
        .filter(({ cot }) => cot)
        .map(({ cot }) => [cot, `Cột ${cot}${columns.get(cot) ? ` · ${columns.get(cot)}` : ''}`]),
    ),
    loai: new Map(rows.filter(({ loai }) => loai).map(({ loai }) => [loai, loai])),
    nhomId: new Map(rows.map(({ nhomId, nhomTen }) => [nhomId, nhomTen])),
  }
  const fits = (row: FillRow, field: keyof typeof chosen) =>
    !offered[field].has(chosen[field]) || row[field] === chosen[field]
  const words = unaccented(typed('timLuot'))
  const shown = rows.filter(
    (row) => fits(row, 'cot') && fits(row, 'loai') && fits(row, 'nhomId') && row.words.includes(words),
  )
  const total = `${shown.length} lượt · ${showNumber(sum(shown.map(({ lit }) => lit)), 1)} L`
  return html`<section class="card">
    <div class="card-header k-bar align-items-center">
      <h2 class="h6 m-0">Lượt đổ</h2>
      <span class="text-secondary" id="tagLuot">${shown.length ? total : nothing}</span>
      <span class="k-push"></span>
      ${filter('locLuotCot', 'cot', 'Tất cả cột', 'Cột bơm', offered.cot)}
      ${filter('locLuotLoai', 'loai', 'Tất cả loại', 'Loại nhiên liệu', offered.loai)}
      ${filter('locLuotNhom', 'nhomId', 'Tất cả nhóm', 'Nhóm khách hàng', offered.nhomId)}
      ${filterSearch('timLuot', 'Tìm lượt đổ', 'Người, biển số, thẻ…')}
    </div>
    <div id="bangLuot">
      ${
        shown.length
          ? html`${table({
                columns: [
                  { label: 'Ngày', phone: 'bare', show: (row) => shortYearDay(row.ngay) },
                  { label: 'Giờ', phone: 'bare', show: (row) => row.gio.slice(0, 5) },
                  { label: 'Cột', show: (row) => row.cot },
                  { label: 'Loại NL', phone: 'bare', show: (row) => row.loai },
                  me.sees('fuel.see') && {
                    label: 'Người (ví)',
                    phone: 'bare',
                    show: (row) =>
                      row.nguoi
                        ? html`<b>${row.nguoi}</b>`
                        : html`<span class="text-secondary">${page.dsVi.length ? 'chưa gắn ví' : '–'}</span>`,
                  },
                  { label: 'Biển số', phone: 'name', show: (row) => html`<b>${row.bienSo}</b>` },
                  { label: 'Số NB', show: (row) => row.soNB },
                  { label: 'Tài xế', phone: 'bare', show: (row) => row.taiXe },
                  { label: 'Nhóm', phone: 'bare', show: (row) => row.nhomTen },
                  {
                    label: 'Số lít',
                    number: true,
                    phone: 'first',
                    show: (row) => html`<b>${showNumber(row.lit, 2)}</b> L`,
                  },
                ],
                rows: shown.slice(0, MAX_SHOWN),
                more,
                rest: 'lượt',
              })}
              <p class="card-body text-secondary m-0">
                ${total}${shown.length > MAX_SHOWN ? ` · đang hiện ${MAX_SHOWN} lượt mới nhất, xuất Excel để có đủ` : nothing}${
                  without ? html` · <b>${without} ngày chưa có chi tiết</b> (dữ liệu trước khi nâng cấp)` : nothing
                }
              </p>`
          : empty('Không có lượt nào khớp bộ lọc.', nothing, '🔎')
      }
    </div>
  </section>`
}

export const view = () =>
  html`<section class="d-grid gap-3">${veChoGan()}</section>
    <section class="d-grid gap-3">${allFills()}</section>`
