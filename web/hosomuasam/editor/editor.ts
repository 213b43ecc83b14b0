// The open package: its name and state, figures, steps, and the tabs with its content.
import { html, nothing } from 'lit-html'
import { keyed } from 'lit-html/directives/keyed.js'
import { drawLater } from '#components/tables/behind'
import { keepInSight } from '#components/page/frame'
import { partInAddress } from '#components/page/place'
import { redraw } from '#components/screens'
import { vietHoaDau } from '#hosomuasam/core/names'
import { TAKEN_BACK_WITHIN } from '#hosomuasam/core/settled'
import { hasHandler, on } from '#hosomuasam/events'
import { saveStatus } from '#hosomuasam/packages/open-package'
import { page } from '#hosomuasam/page'
import type { Finding, ProcurementPackage } from '#records/procurement'
import { me } from '#utils/me'
import { later } from '#utils/modules'
import { contractTab } from './contract-tab'
import { documentsTab } from './documents-tab'
import { veKpi, veNhanQuyTrinh } from './figures'
import { veTabChung } from './general-tab'
import './go-to'
import { goodsTab } from './goods-tab'
import { parts, tabViews } from './parts'
import { paymentTab } from './payment-tab'
import { veBuoc, vePill, vePopBuoc } from './steps'

export const TABS: [key: string, label: string][] = [
  ['chung', 'Thông tin chung'],
  ['hang', 'Hàng hoá & báo giá'],
  ['hd', 'Nhà thầu & hợp đồng'],
  ['vb', 'Văn bản'],
  ['tt', 'Thanh toán'],
  ['kt', 'Kiểm tra'],
]
Object.assign(tabViews, {
  chung: veTabChung,
  hang: goodsTab,
  hd: contractTab,
  vb: documentsTab,
  tt: paymentTab,
})

export function packageEditor() {
  const pack = page.package!
  const status = saveStatus()
  return keyed(
    pack, // another package, or the same read anew: new fields
    html`<div class="k-bar align-items-start mb-3">
        <div class="flex-fill" style="flex-basis:20rem">
          <h2 class="h4 mb-1">${vietHoaDau(pack.ten_goi) || 'Gói thầu chưa đặt tên'}</h2>
          <div>${pack.du_an} · <b id="trangThaiLuu" class=${status.look} role="status">${status.text}</b></div>
          ${veNhanQuyTrinh(pack)}
        </div>
        <div class="k-push d-flex gap-2">
          ${me.writes ? copyButton : nothing} ${wholeSetButton()} ${handOverButton()} ${removeButton()}
        </div>
      </div>
      ${inTurn(() => about(pack))}`,
  )
}

/** Figures, steps and tabs under the package's name. */
function about(pack: ProcurementPackage) {
  const findings = parts.kiemGoi?.(pack)
  return html`${parts.veCanhDinhKy?.()}
    ${
      pack.thanh_toan?.xong
        ? html`<p class="alert alert-info py-2">
            🔒 Đã thanh toán xong: hàng hoá, giá, nhà thầu, hợp đồng, hoá đơn và ngày thanh toán giữ nguyên. Cần sửa thì
            bỏ dấu ở thẻ Thanh toán; sau ${TAKEN_BACK_WITHIN} ngày, nhờ quản trị viên bỏ dấu.
          </p>`
        : nothing
    }
    <div class="mb-3">${veKpi(pack, findings)}</div>
    ${veBuoc(pack)}
    <nav class="k-tabs nav nav-pills rounded mb-2 align-items-center" aria-label="Các phần của gói" ${keepInSight()}>
      ${vePill(pack)}
      ${TABS.filter(([key]) => tabViews[key]).map(
        ([key, label]) =>
          html`<button
            type="button"
            class=${key === shownTab() ? 'nav-link active' : 'nav-link'}
            aria-current=${key === shownTab() ? 'true' : nothing}
            data-tab=${key}
          >
            ${label} ${key === 'kt' && findings ? badge(findings) : nothing}
          </button>`,
      )}
    </nav>
    ${vePopBuoc(pack)}
    <section class="card card-body" id="thanTab">${inTurn(() => veTab(pack))}</section>`
}

const shownTab = () => (tabViews[page.tab] ? page.tab : 'chung')
function turnTo(tab: string) {
  if (page.package) Object.assign(page, { tab, pane: '' })
  redraw()
}
const linked = partInAddress({
  of: '',
  keys: TABS.map(([key]) => key),
  read: () => (page.package && !page.pane ? shownTab() : undefined),
  open: turnTo,
})
if (linked) page.tab = linked
/** The package whose fields stand there. */
let drawn = ''
const veTab = (pack: ProcurementPackage) => {
  drawn = page.packageId
  return keyed(shownTab(), tabViews[shownTab()]!(pack))
}
/** A frame after what stands above it in a package that is opened; one that is read anew stays where it is. */
const inTurn = (view: () => unknown) => drawLater(view, drawn === page.packageId, true)

const { giaoGoi } = later(() => import('#hosomuasam/packages/hand-over'), 'giaoGoi')

const copyButton = html`<button
  type="button"
  class="btn btn-outline-secondary"
  id="btnNhanBan"
  title="Tạo gói mới chép hàng hoá, nhà thầu, điều khoản của gói này"
>
  ⎘ Nhân bản
</button>`
const wholeSetButton = () =>
  hasHandler('#btnTaiBo')
    ? html`<button type="button" class="btn btn-primary" id="btnTaiBo">⬇ Tải cả bộ (.zip)</button>`
    : nothing
const handOverButton = () =>
  me.writes
    ? html`<button type="button" class="btn btn-outline-secondary" id="btnGiaoGoi">👤 Giao gói</button>`
    : nothing
const removeButton = () =>
  me.writes
    ? html`<button type="button" class="btn btn-outline-secondary" id="btnXoaGoi" title="Xoá gói" aria-label="Xoá gói">
        🗑
      </button>`
    : nothing

/** Of the checks tab: errors, else notes, else that all is well. */
function badge(findings: Finding[]) {
  const errors = findings.filter(({ muc }) => muc === 'loi').length
  const look = errors ? 'badge text-bg-danger' : findings.length ? 'badge text-bg-warning' : 'badge text-bg-success'
  return html`<span class=${look} id="demKT">${errors || findings.length || '✓'}</span>`
}

on('click', '#btnGiaoGoi', () => giaoGoi())
on('click', '[data-tab]', ({ dataset }) => turnTo(dataset.tab!))
