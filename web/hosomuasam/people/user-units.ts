// The units that will use the goods: they sign the acceptance beside the departments.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { redraw } from '#components/screens'
import { unlessTyped } from '#components/fields/unless-typed'
import { highestPosition, cvDonVi, dsSuDung, nguoiTheoTen } from '#hosomuasam/core/signers'
import { fieldId } from '#hosomuasam/editor/fields'
import { on } from '#hosomuasam/events'
import { henLuu, page } from '#hosomuasam/page'
import { areas } from '#records/factories'
import type { ProcurementPackage, UserUnit } from '#records/procurement'
import { me } from '#utils/me'
import { loadPersonnelLater } from './personnel'

const blank = (): UserUnit => ({ ten: '', xh: 'Ông', cv: '', dv: '' })

/** The open package's own list, never without a row. */
function units(pack: ProcurementPackage) {
  if (!pack.sd_ds?.length) {
    const older = dsSuDung(pack).map(({ ten, xh, cv, dv }) => ({ ten, xh: xh || 'Ông', cv, dv }))
    pack.sd_ds = older.length ? older : [blank()]
  }
  return pack.sd_ds
}

function typed(at: number, name: 'ten' | 'cv' | 'dv', value: string, label: string, placeholder: string) {
  const path = `sd_ds.${at}.${name}`
  return html`<div class="col-12 col-sm">
    <input
      class="form-control"
      id=${fieldId(path)}
      data-k=${path}
      data-sd-ten=${name === 'ten' ? at : nothing}
      list=${name === 'ten' ? 'dsNhanSu' : nothing}
      aria-label=${`${label}, đơn vị ${at + 1}`}
      placeholder=${placeholder}
      autocomplete="off"
      ?readonly=${!me.writes}
      .value=${unlessTyped(value)}
    />
  </div>`
}

export function veDonViSuDung(pack: ProcurementPackage) {
  loadPersonnelLater()
  return html`<section class="mt-4">
    <h3 class="h5">Đơn vị sử dụng ký xác nhận</h3>
    <p class="text-secondary mb-2">(ngoài các phòng ở khối Thành phần thực hiện & ký)</p>
    ${repeat(
      units(pack),
      (unit) => unit,
      (unit, at) =>
        html`<div class="row g-2 mb-2">
          <div class="col-auto">
            <select class="form-select" data-k="sd_ds.${at}.xh" aria-label="Ông / Bà" ?disabled=${!me.writes}>
              ${choices(['Ông', 'Bà'], unit.xh)}
            </select>
          </div>
          ${
            me.writes
              ? html`<div class="col-auto order-sm-last">
                  <button
                    type="button"
                    class="btn btn-link text-danger"
                    title="Bỏ đơn vị này"
                    aria-label="Bỏ đơn vị này"
                    data-sd-bo=${at}
                  >
                    ✕
                  </button>
                </div>`
              : nothing
          }
          ${typed(at, 'ten', unit.ten, 'Người ký', 'Người ký — gõ để chọn')}
          ${typed(at, 'cv', unit.cv, 'Chức vụ', 'Chức vụ (Quản đốc NM CBCS …)')}
          ${typed(at, 'dv', unit.dv, 'Đơn vị', `Đơn vị — đầu ô ký (NMCBCS ${areas.A01})`)}
        </div>`,
    )}
    ${
      me.writes
        ? html`<button type="button" class="btn btn-outline-secondary" id="btnThemDonVi">+ Thêm đơn vị sử dụng</button>`
        : nothing
    }
  </section>`
}

/** A known name brings its title, and what was not typed of position and unit. */
function dienDonViSuDung(field: HTMLInputElement) {
  const unit = page.package?.sd_ds?.[Number(field.dataset.sdTen)]
  const person = nguoiTheoTen(page.people, field.value)[0]
  const position = person && highestPosition(person.positions)
  if (!unit || !position || !me.writes) return
  Object.assign(unit, { ten: person.ten, xh: person.xh })
  unit.cv ||= cvDonVi(position)
  unit.dv ||= position.phong.replace(/^phòng\s+/iu, 'Phòng ')
  if (field.value !== person.ten) field.value = person.ten
  henLuu()
  redraw()
}

on<HTMLInputElement>('input', '[data-sd-ten]', dienDonViSuDung)
on('click', '#btnThemDonVi', () => {
  page.package?.sd_ds?.push(blank())
  henLuu()
  redraw()
})
on('click', '[data-sd-bo]', ({ dataset }) => {
  page.package?.sd_ds?.splice(Number(dataset.sdBo), 1)
  henLuu()
  redraw()
})
