// "Văn bản": every document of the package with its day, its number, and what only this document says.
import { html, nothing } from 'lit-html'
import { redraw } from '#components/screens'
import { dayFirst, ngayGoiY } from '#hosomuasam/core/dates'
import { defaultAcceptanceText } from '#hosomuasam/core/document-data'
import { buocCuaVanBan, type PackageDocument, vanBanCuaGoi } from '#hosomuasam/core/document-sets'
import { stepNames } from '#hosomuasam/core/steps'
import { canhBaoHoc, ttNhomVb } from '#hosomuasam/documents/notes'
import { on } from '#hosomuasam/events'
import { page } from '#hosomuasam/page'
import { veDonViSuDung } from '#hosomuasam/people/user-units'
import type { ProcurementPackage } from '#records/procurement'
import { me } from '#utils/me'
import { setDay, packageField } from './fields'
import { parts } from './parts'
import { shownStep, nhanDaTai, downloadButton } from './steps'

/** Open groups: the person's, else the current step's; all as long as nobody knows the current step. */
const isOpen = (pack: ProcurementPackage, step: number) =>
  page.openGroups ? page.openGroups.has(step) : !parts.cacBuoc || step === shownStep(pack)

export function documentsTab(pack: ProcurementPackage) {
  const documents = vanBanCuaGoi(pack)
  const steps = [...new Set(documents.map((paper) => buocCuaVanBan(paper, pack)))].sort((a, b) => a - b)
  return html`${parts.veBanKyChung?.()}
    ${steps.map((step) => {
      const own = documents.filter((paper) => buocCuaVanBan(paper, pack) === step)
      const open = isOpen(pack, step)
      // The day that completes a step must not close it under the hands of who goes on typing there.
      return html`<section class="mb-3" @input=${() => (page.openGroups ??= new Set([step]))}>
        <h3 class="h6 border-bottom">
          <button
            type="button"
            class="btn btn-link w-100 text-start text-wrap px-0 d-flex flex-wrap justify-content-between"
            data-nhom=${step}
            aria-expanded=${open ? 'true' : 'false'}
          >
            <span>${open ? '▾' : '▸'} Bước ${step} · ${stepNames(pack)[step - 1]}</span>
            <span class="text-secondary">${ttNhomVb(step, pack)}</span>
          </button>
        </h3>
        ${open ? own.map((paper) => row(pack, paper)) : nothing}
      </section>`
    })}
    <section>
      <h3 class="h6 border-bottom pb-2">In trong nhiều văn bản</h3>
      <div class="row gx-2">
        <div class="col-sm-8">${packageField('cty_dc', 'Địa chỉ Công ty')}</div>
        <div class="col-sm-4">${packageField('dieule_ngay', 'Ngày thông qua Điều lệ', 'date')}</div>
      </div>
    </section>`
}

/** A department's own documents bear its code. */
const ofDepartment = (pack: ProcurementPackage, { byDepartment }: PackageDocument, text = '') =>
  byDepartment && pack.pb.ma ? text.replace(/KHVT$/, pack.pb.ma) : text

function row(pack: ProcurementPackage, paper: PackageDocument) {
  const details = paper.dayCode && DETAILS[paper.dayCode]?.(pack)
  const number = paper.numberCode
  return html`<div class="border-bottom py-2">
    <div class="row gx-3 gy-1 align-items-center">
      <div class="col-12 col-xl-3">
        <b>${paper.number} · ${paper.name}</b
        ><span class="d-block text-secondary">${ofDepartment(pack, paper, paper.issuer)}</span>
      </div>
      <div class="col-6 col-md-3 col-xl-2">
        ${paper.dayCode ? packageField(`ngay.${paper.dayCode}`, '', 'date', { name: `Ngày ${paper.name}` }) : nothing}
        ${nutNgayGoiY(pack, paper)}
      </div>
      <div class="col-6 col-md-4 col-xl-3">
        ${
          number
            ? html`<div class="input-group">
                ${packageField(`so.${number}`, '', 'text', { name: `Số ${paper.name}`, placeholder: 'Số' })}<span
                  class="input-group-text px-1"
                  >${ofDepartment(pack, paper, paper.suffix)}</span
                >
              </div>`
            : nothing
        }
      </div>
      <div class="col-12 col-md k-bar align-items-center">
        ${downloadButton(paper, 'Tải Word')} ${nhanDaTai(pack, paper)}
        ${paper.dayCode ? parts.oBanKy?.(paper) : nothing}
      </div>
    </div>
    ${canhBaoHoc(paper, pack)} ${details ? html`<div class="row gx-2 mt-2 ps-lg-4">${details}</div>` : nothing}
  </div>`
}

/** Tab passes it by: it goes as soon as a day is typed, and the number that is typed next would go nowhere. */
function nutNgayGoiY(pack: ProcurementPackage, { dayCode }: PackageDocument) {
  const day = dayCode && me.writes ? ngayGoiY(pack, dayCode, page.lessons) : ''
  return day
    ? html`<button
        type="button"
        tabindex="-1"
        class="btn btn-link btn-sm px-0 py-md-0"
        data-goi-y=${dayCode}
        data-ngay=${day}
        title="Gợi ý theo văn bản trước, hạn chót nhận báo giá và khoảng ngày ở các hồ sơ đã ký trước"
      >
        ↳ gợi ý ${dayFirst(day)}
      </button>`
    : nothing
}

const at = (width: string, field: unknown) => html`<div class=${width}>${field}</div>`
const narrow = 'col-6 col-md-3'

/** What only one document says, by its date code. */
const DETAILS: Record<string, (pack: ProcurementPackage) => unknown> = {
  tm: () => [
    at(narrow, packageField('tm.han', 'Hạn chót nhận báo giá', 'date')),
    at(narrow, packageField('tm.han_gio', 'Giờ hạn chót')),
    at(narrow, packageField('tm.hieuluc', 'Báo giá có hiệu lực (ngày)', 'so')),
    at(narrow, packageField('tm.dt', 'Điện thoại nhận báo giá')),
    at('col-12 col-md-6', packageField('tm.email', 'E-mail nhận báo giá')),
  ],
  yc: ({ hinh_thuc }) =>
    at(
      'col-12 col-md-6',
      packageField(
        'yc_han',
        hinh_thuc === 'chi_dinh' ? 'Hạn nộp báo giá dự thầu' : 'Hạn phản hồi yêu cầu mua sắm',
        'date',
      ),
    ),
  bbtt: () => [
    at(narrow, packageField('bbtt.gio', 'Bắt đầu lúc')),
    at(narrow, packageField('bbtt.gio_kt', 'Kết thúc lúc')),
  ],
  nt: (pack) => [
    at(narrow, packageField('nt.gio_bd', 'Bắt đầu lúc')),
    at(narrow, packageField('nt.gio_kt', 'Kết thúc lúc')),
    at(
      'col-12',
      packageField('nt.noidung', 'Nội dung nghiệm thu', 'area', { rows: 2, placeholder: defaultAcceptanceText(pack) }),
    ),
    at('col-md-4', packageField('nt.chatluong', 'Chất lượng', 'area', { rows: 2 })),
    at('col-md-4', packageField('nt.ykien', 'Ý kiến', 'area', { rows: 2 })),
    at('col-md-4', packageField('nt.ketluan', 'Kết luận', 'area', { rows: 2 })),
    at('col-12', veDonViSuDung(pack)),
  ],
}

on('click', '[data-goi-y]', ({ dataset }) => {
  if (page.package && me.writes) setDay(`ngay.${dataset.goiY!}`, dataset.ngay!)
})
on('click', '[data-nhom]', ({ dataset }) => {
  const pack = page.package!
  const step = Number(dataset.nhom)
  const open = new Set(
    vanBanCuaGoi(pack)
      .map((paper) => buocCuaVanBan(paper, pack))
      .filter((one) => isOpen(pack, one)),
  )
  if (!open.delete(step)) open.add(step)
  page.openGroups = open
  redraw()
})
