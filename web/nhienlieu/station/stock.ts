// The station's store: what is left of each fuel type, and the period's receipts and issues.
import { html, nothing } from 'lit-html'
import { table } from '#components/tables/plain-table'
import { empty } from '#components/screens'
import { tiles } from '#components/tables/tiles'
import type { StationSummary, StockVoucher } from '#records/fuel'
import { showShortDay } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { shortYearDay } from '#nhienlieu/core/format'
import { isStationUnread, page, tenLoaiTheoId } from '#nhienlieu/page'

/** Litres below which a fuel type is running out. */
const NGUONG_TON_THAP = 100

interface Stock {
  ten: string
  ton: number
  /**
   * Set for rows booked from vouchers, left out for reported ones. Where it is there, veBangKho
   * shows it in place of the words about low stock; the warning colour still comes from isLow.
   */
  note?: string
}

/** As the station's system reports it, else by its vouchers. */
export function stockOf({ tonKho = [], kho }: StationSummary, name: (id: unknown) => string) {
  // An entry without a fuel type is dropped, and one without an amount counts as 0. The reported
  // amount is divided by 1000 to get litres: a TonKho of 250000 becomes 250, which isLow can then
  // compare with its limit in litres.
  const reported = tonKho
    .filter(({ NhienLieu }) => NhienLieu)
    .map(({ NhienLieu, TonKho = 0 }): Stock => ({ ten: name(NhienLieu), ton: TonKho / 1000 }))
  // A single reported row is enough to set the vouchers aside. The two ways of counting are not
  // mixed within one table, so the sentence in source holds for each row of it.
  if (reported.length) return { rows: reported, source: 'Theo số tồn của trạm bơm SmartGas.' }
  const booked = (kho?.tonTheoLoai ?? []).map(({ ten = '', ton = 0, nhap = 0, xuat = 0 }): Stock => {
    // The balance is taken as the summary gives it, already in litres: it is neither divided by
    // 1000 nor worked out again from receipts and issues, which go into the note alone.
    return { ten, ton, note: `Nhập ${showNumber(nhap, 0)} · xuất ${showNumber(xuat, 0)} L` }
  })
  return { rows: booked, source: 'Tính theo sổ nhập – xuất kho (Σ nhập − Σ xuất).' }
}

/**
 * The limit itself is not low: 100 litres pass, 99.9 do not, and a balance below zero counts as
 * low too.
 */
export const isLow = ({ ton }: Pick<Stock, 'ton'>) => ton < NGUONG_TON_THAP

const head = (title: string, tag: unknown) =>
  html`<div class="card-header k-bar align-items-center">
    <h2 class="h6 m-0">${title}</h2>
    <span class="k-push text-secondary">${tag}</span>
  </div>`

/**
 * The tag in the header has room for one message, and low stock goes before the total. Balances of
 * 80 and 900 give "1 loại sắp hết"; 150 and 900 give the total of 1050 litres; with no rows the
 * tag stays empty.
 */
function veBangKho() {
  const { rows, source } = stockOf(page.tomTat, tenLoaiTheoId)
  const low = rows.filter(isLow).length
  const total = rows.reduce((sum, { ton }) => sum + ton, 0)
  const tag = low
    ? html`<span class="k-st warn" id="tagTon">${low} loại sắp hết</span>`
    : html`<span id="tagTon">${rows.length ? `Tổng ${showNumber(total, 0)} L` : nothing}</span>`
  return html`<section class="card">
    ${head('Tồn kho theo loại', tag)}
    <div class="card-body d-grid gap-3" id="bangKho">
      ${
        rows.length
          ? html`${tiles(
                rows.map((row) => ({
                  label: row.ten,
                  value: row.ton,
                  decimals: 0,
                  unit: 'lít',
                  colour: isLow(row) ? 'var(--k-warn)' : undefined,
                  note:
                    row.note ??
                    (isLow(row) ? html`<span class="text-danger">Dưới 100 L — cần nhập thêm</span>` : undefined),
                })),
                'Tồn kho',
              )}
              <p class="text-secondary m-0">${source}</p>`
          : empty(
              'Trạm bơm chưa ghi phiếu nhập kho nào.',
              html`<span
                >Khi nhập hàng ở mục <em>Kho</em> trên SmartGas, tồn kho theo từng loại sẽ tự hiện ở đây.</span
              >`,
              '🛢️',
            )
      }
    </div>
  </section>`
}

/** The vouchers of the period, the newest first. */
export const stockVouchers = (): StockVoucher[] => {
  const { tu, den } = page.khoang
  // Days are compared as text, which needs year, month and day in this order, with leading zeros.
  // Both ends belong to the period. A voucher without a day counts as '' and falls out before the
  // first day. The filter keeps the ledger's order and does not sort.
  return (page.tomTat.kho?.ledger ?? []).filter(({ ngay = '' }) => ngay >= tu && ngay <= den)
}

/**
 * A voucher without laNhap counts as an issue, one without litres as 0, so the sums for true and
 * false together cover the whole list.
 */
const liters = (vouchers: StockVoucher[], received: boolean) =>
  vouchers.filter(({ laNhap }) => !!laNhap === received).reduce((sum, { lit = 0 }) => sum + lit, 0)

function vouchers() {
  // The first of the whole ledger, whatever the period: it tells an empty ledger from an empty
  // period, and is named as the latest voucher in the second case.
  const newest = page.tomTat.kho?.ledger?.[0]
  // Must come before the check for an empty ledger, which would otherwise claim that there are no
  // vouchers.
  if (isStationUnread()) return nothing
  if (!newest)
    return empty(
      'Chưa có phiếu nhập / xuất kho.',
      'Phiếu nhập hàng ghi trên SmartGas sẽ tự đồng bộ về đây mỗi giờ.',
      '📒',
    )
  const rows = stockVouchers()
  if (!rows.length) {
    const { laNhap, lit, ten, ngay } = newest
    const last = `${laNhap ? 'nhập' : 'xuất'} ${showNumber(lit ?? 0, 0)} L ${ten ?? ''} ngày ${shortYearDay(ngay) || '—'}`
    return empty('Không có phiếu nhập / xuất trong kỳ này.', `Phiếu gần nhất: ${last}.`, '📒')
  }
  // The sums below the table are taken from the same rows as the table. They are rounded to whole
  // litres and the rows to one decimal, so the shown figures may differ slightly when added by
  // hand.
  return html`${table({
      columns: [
        { label: 'Ngày', show: ({ ngay }) => shortYearDay(ngay) },
        {
          label: 'Loại phiếu',
          phone: 'bare',
          show: ({ laNhap }) =>
            laNhap ? html`<span class="k-st ok">Nhập kho</span>` : html`<span class="k-st info">Xuất kho</span>`,
        },
        { label: 'Nhiên liệu', phone: 'bare', show: ({ ten }) => ten },
        { label: 'Số lít', show: ({ lit }) => `${showNumber(lit ?? 0, 1)} L`, number: true, phone: 'first' },
        { label: 'Ghi chú', show: ({ ghiChu }) => ghiChu, long: true, phone: 'bare' },
      ],
      rows,
    })}
    <p class="card-body text-secondary m-0">
      Trong kỳ: nhập <b>${showNumber(liters(rows, true), 0)} L</b> · xuất
      <b>${showNumber(liters(rows, false), 0)} L</b> · ${rows.length} phiếu
    </p>`
}

function veSoKho() {
  const { tu, den } = page.khoang
  const caption = html`<span id="motaSo">${showShortDay(tu)} – ${showShortDay(den)}</span>`
  return html`<section class="card">
    ${head('Phiếu nhập – xuất kho', caption)}
    <div id="bangSo">${vouchers()}</div>
  </section>`
}

export const view = () => [veBangKho(), veSoKho()]
