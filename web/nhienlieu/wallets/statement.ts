// One wallet: balances, cards and limit, and what moved it in a month.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { dateField } from '#components/fields/date-field'
import { openDialog } from '#components/dialog'
import { goToTab } from '#components/page/frame'
import { reading } from '#components/tables/reading'
import { empty, redraw } from '#components/screens'
import { type Tile, tiles } from '#components/tables/tiles'
import { FUEL_LEDGER, hanMucVi, type LedgerEntry } from '#records/fuel'
import { showDayTime, showMonth, thisMonth } from '#utils/dates'
import { answered, collection, db, getDocs, query, where } from '#utils/db'
import { coDau, fmtL } from '#nhienlieu/core/format'
import { newestFirst, monthStatement, walletState, isBeyondLimit } from '#nhienlieu/core/wallets'
import { page, tenLoaiTheoId, type Wallet } from '#nhienlieu/page'
import { me } from '#utils/me'
import { chiTietBT, type Entry, reversed, entryKindName, tenLoai } from './entries'
import { readWallet } from './load'
import { soDu, thayDoi } from './marks'

/**
 * A type without a known name still needs a label: id '7' becomes 'NL 7'.
 */
const nameOf = (typeId: string) => tenLoaiTheoId(typeId) || `NL ${typeId}`

/** The months of one wallet; each place that shows a wallet has its own. */
export function walletStatement(uid: string) {
  // The month in front. The query, the summary and the date field all read this variable, and only
  // read and choose change it.
  let monthKey = thisMonth()
  const entries = reading('Không tải được sao kê:', async () => {
    // Built inside the loader, so each load asks for the month in front at that moment. readWallet
    // runs for its effect, which is to put the fresh wallet on the page; its result is not used.
    const month = query(collection(db, FUEL_LEDGER), where('uid', '==', uid), where('thang', '==', monthKey))
    // Balances and entries are of one moment: older ones would not agree.
    const [found] = await Promise.all([getDocs(month).then(answered), readWallet(uid)])
    return newestFirst(found.docs.map((one): Entry => ({ ...(one.data() as LedgerEntry), id: one.id })))
  })

  /** On a page that stays open the month in front goes on with the calendar. */
  let current = monthKey
  // Example: opened in May with May in front, then read again in June: the month has changed and
  // monthKey still equals current, so June comes to the front. Had April been chosen, monthKey
  // would differ from current and April would stay.
  function read() {
    const month = thisMonth()
    if (month !== current && monthKey === current) {
      monthKey = month
      entries.data = undefined
    }
    // Must come after the comparison; set earlier, the turn of the month would never be noticed.
    current = month
    return entries.load()
  }

  function choose(month: string) {
    // A cleared date field and the month already in front both leave everything as it is, without
    // another read.
    if (!month || month === monthKey) return
    monthKey = month
    // The old rows go and the page is redrawn before the load starts, so entries of the former
    // month never stand under the new one.
    entries.data = undefined
    redraw()
    void entries.load()
  }

  function summary(wallet: Wallet) {
    // Worked out from the wallet and not from the entries, so the summary does not depend on the
    // list below it. A wallet without rows for the month gets no table at all.
    const rows = monthStatement(wallet, monthKey)
    if (!rows.length) return nothing
    // One adjustment in any row brings the column for all rows, so that head and cells keep the
    // same number; rows without one show a dash in it.
    const adjusted = rows.some(({ dc }) => dc)
    // Zero becomes a dash, so that only real movements show a number.
    const movement = (label: string, litres: number) =>
      html`<td class="k-num" data-label=${label}>${litres ? coDau(litres, 2) : '–'}</td>`
    return html`<div class="k-scroll">
      <table class="table k-table k-stack m-0">
        <thead>
          <tr>
            <th>Nhiên liệu</th>
            <th class="k-num">Đầu tháng</th>
            <th class="k-num">Cấp</th>
            <th class="k-num">Đổ</th>
            ${adjusted ? html`<th class="k-num">Đ.chỉnh</th>` : nothing}
            <th class="k-num">Cuối tháng</th>
          </tr>
        </thead>
        <tbody>
          ${rows.map(
            (row) =>
              html`<tr>
                <td><b>${nameOf(row.loaiId)}</b></td>
                <td class="k-num" data-label="Đầu tháng">${soDu(row.dau)}</td>
                ${movement('Cấp', row.cap)} ${movement('Đổ', row.do)}
                ${adjusted ? movement('Đ.chỉnh', row.dc) : nothing}
                <td class="k-num" data-label="Cuối tháng"><b>${soDu(row.cuoi)}</b></td>
              </tr>`,
          )}
        </tbody>
      </table>
    </div>`
  }

  // entries.view calls this with the loaded list. Reversed entries stay in it, struck through,
  // each with the balance stored at its time.
  function movements(list: readonly Entry[]) {
    if (!list.length) return empty(`Không có giao dịch nào trong ${showMonth(monthKey).toLowerCase()}.`, nothing, '📒')
    return html`<div class="k-scroll">
      <table class="table table-hover k-table k-stack m-0">
        <thead>
          <tr>
            <th>Thời gian</th>
            <th>Nội dung</th>
            <th class="k-num">Số lít</th>
            <th class="k-num">Số dư</th>
          </tr>
        </thead>
        <tbody>
          ${list.map(
            (one) =>
              html`<tr class=${one.daHoan ? 'text-decoration-line-through text-secondary' : ''}>
                <td>${showDayTime(one.luc)}</td>
                <td class="k-wrap">
                  ${entryKindName(one)} ${tenLoai(one)} ${one.daHoan ? html`(${reversed(one)})` : nothing}
                  <small class="d-block text-secondary"
                    >${chiTietBT(one)}${one.ghiChu ? html` · ${one.ghiChu}` : nothing}</small
                  >
                </td>
                <td class="k-num" data-label="Số lít">${thayDoi(one.lit)}</td>
                <td class="k-num" data-label="Số dư">${soDu(one.soDuSau, one.vuotHanMuc)}</td>
              </tr>`,
          )}
        </tbody>
      </table>
    </div>`
  }

  // monthKey is not handed out: callers can only read again or draw, and a month is chosen through
  // the date field.
  return {
    read,
    // Takes the wallet at each draw because readWallet puts a new object on the page; one kept
    // from the start would show old balances. The field allows no month after the present one.
    veSaoKe: (wallet: Wallet) =>
      html`<section class="card">
        <div class="card-header k-bar align-items-center">
          <h3 class="h6 m-0">Sao kê</h3>
          <span class="k-push"
            >${dateField({ month: true, value: monthKey, max: thisMonth(), change: choose, label: 'Tháng của sao kê' })}</span
          >
        </div>
        ${summary(wallet)} ${entries.view(movements)}
      </section>`,
  }
}

/**
 * Derived from the function, so it follows whatever walletStatement returns.
 */
type Statement = ReturnType<typeof walletStatement>

/**
 * Shared by the own tab and the dialog. With isOwn the note about the wallet is left out, and a
 * missing card comes with advice on whom to ask.
 */
export function veViChiTiet(wallet: Wallet, statement: Statement, isOwn = false) {
  const { cfgVi } = page
  const { text, look } = walletState(wallet)
  // One tile per fuel type. Beyond the limit is asked first, as such a balance would otherwise get
  // the milder mark for being below zero: -20 within the limit is marked as an advance, 10 has
  // neither colour nor note. A wallet without soDu gives no tiles and the sentence below instead.
  const balances = Object.entries(wallet.soDu ?? {}).map(([typeId, balance]): Tile => {
    const beyond = isBeyondLimit(balance, wallet, cfgVi)
    return {
      label: nameOf(typeId),
      value: fmtL(balance),
      unit: 'lít',
      colour: beyond ? 'var(--k-bad)' : balance < 0 ? 'var(--k-warn)' : undefined,
      note: beyond ? 'Vượt hạn mức ứng trước' : balance < 0 ? 'Đang ứng trước' : undefined,
    }
  })
  const { the = [] } = wallet
  return html`<div class="d-grid gap-3">
    <div class="d-flex flex-wrap gap-2 align-items-center">
      <b>${wallet.hoTen}</b>
      <span class="text-secondary">${[wallet.maNV, wallet.phongTen].filter(Boolean).join(' · ')}</span>
      <span class=${look}>${text}</span>
    </div>
    ${balances.length ? tiles(balances, 'Số dư') : html`<p class="m-0 text-secondary">Chưa có số dư nào.</p>`}
    <dl class="k-facts">
      <dt>Thẻ</dt>
      <dd>${the.length ? the.join(', ') : isOwn ? 'Chưa gắn thẻ — liên hệ quản lý trạm.' : 'Chưa gắn thẻ'}</dd>
      <dt>Hạn mức ứng trước</dt>
      <dd>${fmtL(hanMucVi(wallet, cfgVi))} L</dd>
      ${
        !isOwn && wallet.ghiChu
          ? html`<dt>Ghi chú</dt>
              <dd class="k-lines">${wallet.ghiChu}</dd>`
          : nothing
      }
    </dl>
    ${statement.veSaoKe(wallet)}
  </div>`
}

/** Opens one of the wallets that are loaded. */
export function moXemVi(id: string) {
  // Searches anew on each call, because readWallet replaces both the list and the wallet in it.
  const find = () => page.dsVi.find((one) => one.id === id)
  // An id that is not among the loaded wallets opens nothing.
  if (!find()) return
  const statement = walletStatement(id)
  // Not awaited: the dialog opens at once with the wallet already loaded, and the month's entries
  // follow.
  void statement.read()
  openDialog({
    title: 'Ví nhiên liệu',
    id: 'hopXemVi',
    size: 'lg',
    guard: false,
    leaveOutside: true,
    body() {
      // Should the wallet have left the list meanwhile, the body is empty instead of failing.
      // Managers who open their own wallet see it as its holder does.
      const wallet = find()
      return wallet ? veViChiTiet(wallet, statement, id === page.viToi?.id) : nothing
    },
    // The first button can look the wallet up after closing, since find reads the page and not the
    // dialog; a wallet no longer there gives empty texts. The second loads the editor before it
    // closes the dialog, so if that load fails the dialog stays open.
    buttons: (dialog) =>
      me.may('fuel.manage')
        ? html`${button('➕ Cấp nhiên liệu', () => {
            dialog.close()
            const { hoTen = '', maNV = '', phongTen = '' } = find() ?? {}
            void goToTab('cap', { id, hoTen, maNV, phong: phongTen })
          })}
          ${button('✎ Sửa ví / thẻ', async () => {
            const { moSuaVi } = await import('./editor')
            dialog.close()
            moSuaVi(id)
          })}`
        : nothing,
  })
}
