// The ledger's entries as tables: the full one of the ledger, the compact one beside the allocation form.
import { html, nothing } from 'lit-html'
import { unroll, longList } from '#components/tables/unroll'
import type { LedgerEntry } from '#records/fuel'
import { showDayTime } from '#utils/dates'
import { gioPhutNgay } from '#nhienlieu/core/format'
import { TEN_KIEU, toldHolders } from '#nhienlieu/core/wallets'
import { page, tenLoaiTheoId } from '#nhienlieu/page'
import { me } from '#utils/me'
import { soDu, thayDoi } from './marks'

/**
 * The id goes with each entry because the full table passes it to longList for every row and the
 * cancel button hands it on to moHuyCap.
 */
export type Entry = LedgerEntry & { id: string }

/**
 * A kind that TEN_KIEU does not know shows its raw code, so the cell is not left blank.
 */
export const entryKindName = ({ kieu }: LedgerEntry) => TEN_KIEU[kieu] ?? kieu
/**
 * The name stored with the entry wins. Because of ||, an empty stored name is looked up by id just
 * like a missing one.
 */
export const tenLoai = ({ loaiTen, loaiId }: LedgerEntry) => loaiTen || tenLoaiTheoId(loaiId)
/**
 * Called once as the module loads, so all compact tables share its result; inside bangButToan each
 * draw would make a new one.
 */
const more = unroll()

/**
 * Empty parts go before the join, so no separator stands alone: 'A', '' and 'B' give 'A · B', and
 * with nothing left the result is ''.
 */
const dots = (...texts: unknown[]) => texts.filter(Boolean).join(' · ')
const crossed = ({ daHoan }: LedgerEntry) => (daHoan ? 'text-decoration-line-through text-secondary' : '')
/** Escapes the line through its row. */
const undone = (text: string) => html`<small class="d-inline-block text-danger">${text}</small>`
/**
 * Only an allocation is called cancelled, other kinds are given back. An entry that still counts
 * yields nothing, so callers can place this without asking first.
 */
export const reversed = ({ daHoan, kieu }: LedgerEntry) =>
  daHoan ? undone(kieu === 'cap' ? 'đã huỷ' : 'đã hoàn') : nothing

/** Where a fill was drawn, else who made the entry and why. */
export function chiTietBT({ kieu, cot, the, theKhoa, nguoiLap, canCu }: LedgerEntry) {
  // A fill always takes this branch, with '?' for a missing column or card: without cot and with
  // card 'A1' it reads 'Cột ? · thẻ A1'. A 'hoan' takes it only if it has a column, otherwise it
  // tells who made it and why.
  if (kieu === 'do' || (kieu === 'hoan' && cot))
    return html`Cột ${cot || '?'} · thẻ
    ${the || '?'}${theKhoa ? html` <span class="text-danger">(ví đang khoá)</span>` : nothing}`
  // A missing value makes its whole part falsy and dots drops it, so no label stands without its
  // text.
  return dots(nguoiLap && `Lập: ${nguoiLap}`, canCu && `Căn cứ: ${canCu}`)
}

interface TableOptions {
  /** Without the column of the person. */
  anNguoi?: boolean
  /** Managers may cancel an allocation from here; called when one was cancelled. */
  huy?: () => unknown
  /**
   * Most rows to draw, 500 when left out. The full table says below itself when it had to cut.
   */
  gioiHan?: number
  gon?: boolean
}

/**
 * Needs all four: a callback, an allocation, one not yet reversed, and the right to manage. The
 * dialog's code is loaded on the click, and `then` goes along with the id.
 */
const cancelButton = (entry: Entry, then?: () => unknown) =>
  then && entry.kieu === 'cap' && !entry.daHoan && me.may('fuel.manage')
    ? html`<button
        type="button"
        class="btn btn-link text-danger"
        aria-label="Huỷ phiếu cấp cho ${entry.hoTen}"
        @click=${async () => (await import('./cancel')).moHuyCap(entry.id, then)}
      >
        Huỷ
      </button>`
    : nothing

/** `entries`: the newest first. */
export function bangButToan(entries: readonly Entry[], options: TableOptions = {}) {
  const { anNguoi, huy, gioiHan = 500, gon } = options
  // Cuts from the end, which is why the newest must come first: of 620 entries the 500 newest stay
  // and the line below the table reads 500/620.
  const shown = entries.slice(0, gioiHan)
  // Head and rows both ask this one value, so the last column is in both or in neither. A single
  // row may still have an empty cell there.
  const buttons = huy && me.may('fuel.manage')
  if (gon) {
    // Names as the loaded wallets have them now; an entry whose uid is not among them falls back
    // to the name stored with it.
    const names = new Map(toldHolders(page.dsVi).map(({ id, hoTen }) => [id, hoTen]))
    return html`<div class="k-scroll">
      <table class="table table-hover k-table k-stack m-0">
        <thead>
          <tr>
            <th>Thời gian</th>
            <th>Người nhận</th>
            <th>Phiếu</th>
            <th class="k-num">Số lít</th>
            <th aria-label="Huỷ"></th>
          </tr>
        </thead>
        <tbody>
          ${more(
            shown,
            9,
            (one) =>
              html`<tr class=${crossed(one)}>
                <td>${gioPhutNgay(one.luc)}</td>
                <td class="k-wrap">
                  <b>${names.get(one.uid) ?? one.hoTen}</b>
                  <small class="d-block text-secondary">${dots(tenLoai(one), one.canCu, one.ghiChu)}</small>
                </td>
                <td>${entryKindName(one)} ${one.daHoan ? undone('đã huỷ') : nothing}</td>
                <td class="k-num" data-label="Số lít">${thayDoi(one.lit)}</td>
                <td>${cancelButton(one, huy)}</td>
              </tr>`,
          )}
        </tbody>
      </table>
    </div>`
  }
  // The balance column shows soDuSau as stored with each entry. Nothing is added up here, so a
  // filtered or shortened list still shows the right figure in each row.
  return html`<div class="k-scroll">
      <table class="table table-hover k-table k-stack m-0">
        <thead>
          <tr>
            <th>Thời gian</th>
            ${anNguoi ? nothing : html`<th>Người</th>`}
            <th>Bút toán</th>
            <th>Nhiên liệu</th>
            <th class="k-num">Số lít</th>
            <th class="k-num">Số dư sau</th>
            <th>Chi tiết</th>
            <th>Ghi chú</th>
            ${buttons ? html`<th aria-label="Huỷ"></th>` : nothing}
          </tr>
        </thead>
        <tbody>
          ${longList(
            shown,
            9,
            (one) =>
              html`<tr class=${crossed(one)}>
                <td>${showDayTime(one.luc)}</td>
                ${
                  anNguoi
                    ? nothing
                    : html`<td><b>${one.hoTen}</b><small class="d-block text-secondary">${one.maNV}</small></td>`
                }
                <td>${entryKindName(one)} ${reversed(one)}</td>
                <td>${tenLoai(one)}</td>
                <td class="k-num" data-label="Số lít">${thayDoi(one.lit)}</td>
                <td class="k-num" data-label="Số dư sau">${soDu(one.soDuSau, one.vuotHanMuc)}</td>
                <td>${chiTietBT(one)}</td>
                <td class="k-wrap">${one.ghiChu}</td>
                ${buttons ? html`<td>${cancelButton(one, huy)}</td>` : nothing}
              </tr>`,
            ({ id }) => id,
          )}
        </tbody>
      </table>
    </div>
    ${
      entries.length > gioiHan
        ? html`<p class="card-body text-secondary m-0">Đang hiện ${gioiHan}/${entries.length} dòng mới nhất.</p>`
        : nothing
    }`
}
