// The person's packages beside the open one.
import { html, nothing } from 'lit-html'
import { failure, redraw } from '#components/screens'
import { unroll } from '#components/tables/unroll'
import { vietHoaDau } from '#hosomuasam/core/names'
import { dinhDangSo } from '#hosomuasam/core/numbers'
import { hasContractPrices, tinhDuToan, tinhHopDong } from '#hosomuasam/core/prices'
import { quyTrinhGoi } from '#hosomuasam/core/procedure'
import { on } from '#hosomuasam/events'
import { page, seesAllPackages } from '#hosomuasam/page'
import type { ProcurementPackage } from '#records/procurement'
import { me } from '#utils/me'
import { taiDsGoi } from './lists'
import { tienDo } from './progress'

/** The contract price once every line has one, else the estimate, VAT included. */
export const packagePrice = (pack: ProcurementPackage) =>
  hasContractPrices(pack) ? tinhHopDong(pack.items, pack.vat_pct).gia : tinhDuToan(pack.items ?? [], pack.vat_pct).tc

const more = unroll(30)
type Row = (typeof page.packages)[number]
/** Looked through at every letter. */
const texts = new WeakMap<Row, string>()
/**
 * Kept by object, not by id: a package that a save has replaced gets a new text, and the old entry
 * can go with its object. An object changed in place would go on being found by its old name.
 */
function textOf(pack: Row) {
  const known = texts.get(pack)
  if (known !== undefined) return known
  const text = `${pack.ten_goi} ${pack.ncc?.ten ?? ''}`.toLowerCase()
  texts.set(pack, text)
  return text
}

/**
 * Draws from `page` alone, so whoever changes the filter, the list or the open package has to call
 * `redraw`. The open package is copied at each drawing; the copy is new to `texts`, so the search
 * sees its name as typed.
 */
export function veBen() {
  const sought = page.filter.trim().toLowerCase()
  // The open one as it is typed, not as it was stored.
  const all = page.packages.map((one) =>
    one.id === page.packageId && page.package ? { ...page.package, id: one.id } : one,
  )
  // The whole phrase has to occur in the name or the contractor: ` Máy ` is sought as `máy` and
  // finds `Mua máy in`. A blank filter keeps everything.
  const found = sought ? all.filter((pack) => textOf(pack).includes(sought)) : all
  // An empty result is explained in a fixed order: older packages still loading, then nothing
  // matching the filter, then no packages at all. Otherwise somebody would read that there are
  // none while they are on their way.
  return html`${
      me.writes
        ? html`<div class="k-bar mb-2">
            <button type="button" class="btn btn-primary" id="btnGoiMoi">＋ Gói thầu mới</button>
            <button type="button" class="btn btn-link px-0" id="btnGoiTap2" title="Gói có sẵn dữ liệu mẫu để làm quen">
              🧪 Tạo gói tập dượt
            </button>
            <button type="button" class="btn btn-link px-0" id="btnCauHinh">⚙ Cấu hình</button>
          </div>`
        : nothing
    }
    ${
      page.package && page.pane !== 'overview'
        ? html`<button type="button" class="btn btn-outline-secondary w-100 mb-2" id="btnTheoDoi">
            📋 Theo dõi các gói
          </button>`
        : nothing
    }
    <input
      class="form-control mb-2"
      type="search"
      id="locGoi"
      placeholder="Tìm gói, nhà thầu…"
      aria-label="Tìm gói, nhà thầu"
    />
    ${
      page.olderPackages === 'failed'
        ? failure('Không tải được các gói cũ hơn.', 'Kiểm tra mạng rồi thử lại.', () =>
            taiDsGoi().catch(console.error).then(redraw),
          )
        : nothing
    }
    ${
      found.length
        ? html`<div class="list-group">${more(found, 0, card, 'gói')}</div>`
        : html`<p class="text-secondary">
            ${
              page.olderPackages === 'loading'
                ? 'Đang tải các gói cũ hơn…'
                : all.length
                  ? 'Không gói nào khớp từ khoá.'
                  : html`Chưa có gói thầu nào.<br />Bấm ＋ Gói thầu mới để bắt đầu.`
            }
          </p>`
    }`
}

/**
 * The `data-goi` on the button is what the click handler in `open-package.ts` looks for; it passes
 * the id to `moGoi`.
 */
function card(pack: ProcurementPackage & { id: string }) {
  const check = quyTrinhGoi(pack)
  // A price of 0 is shown as a dash, like one not yet known.
  const price = packagePrice(pack)
  // The bar shows the finished share, rounded: 3 of 8 documents gives 38%. With no documents the
  // divisor becomes 1, so the width is 0% and not `NaN`.
  const progress = tienDo(pack)
  const isOpen = pack.id === page.packageId
  // The author is named only to somebody who sees everybody's packages, and only on those of other
  // people.
  const others = seesAllPackages() && pack.tao_boi !== me.id
  return html`<button
    type="button"
    class=${isOpen ? 'list-group-item list-group-item-action active' : 'list-group-item list-group-item-action'}
    aria-current=${isOpen ? 'true' : nothing}
    data-goi=${pack.id}
  >
    <b class="d-block">${vietHoaDau(pack.ten_goi) || '(chưa đặt tên)'}</b>
    <span class="d-block">${pack.ncc?.ten_thuong || pack.ncc?.ten || 'Chưa chọn nhà thầu'}</span>
    ${others ? html`<span class="d-block">👤 ${pack.tao_boi_ten || 'người khác'} · ${pack.pb?.ma}</span>` : nothing}
    <span class="d-flex justify-content-between gap-2">
      <span>${check.name}${check.level === 'loi' ? ' — ⚠ sai hạn mức' : ''}</span>
      <span class="k-num">${price ? `${dinhDangSo(price)} đ` : '—'}</span>
    </span>
    <span class="d-flex align-items-center gap-2">
      <span
        class="progress flex-fill"
        role="presentation"
        style=${isOpen ? '--bs-progress-bg:rgb(255 255 255 / 30%)' : nothing}
        ><span
          class=${isOpen ? 'progress-bar bg-white' : 'progress-bar'}
          style="width:${Math.round((progress.doneCount / (progress.documentCount || 1)) * 100)}%"
        ></span
      ></span>
      ${progress.doneCount}/${progress.documentCount}
    </span>
  </button>`
}

// The package stays open with what was typed in it; only the main pane changes. `moGoi` sets the
// pane back to the editor.
on('click', '#btnTheoDoi', () => {
  page.pane = 'overview'
  redraw()
})
// The text is kept in `page`, so the filter outlasts a redraw and holds until the field is
// changed.
on<HTMLInputElement>('input', '#locGoi', ({ value }) => {
  page.filter = value
  redraw()
})
