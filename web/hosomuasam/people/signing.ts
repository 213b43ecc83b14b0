// The block "Thành phần thực hiện & ký": who signs the open package, or the packages that a department will make.
import { html, nothing } from 'lit-html'
import { drawLater } from '#components/tables/behind'
import { choices, longChoices } from '#components/choices'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { withProgress } from '#components/page/progress'
import { redraw } from '#components/screens'
import { unlessTyped } from '#components/fields/unless-typed'
import { showToast } from '#components/toast'
import { SIGNING_DEPARTMENTS } from '#hosomuasam/constants'
import { banSao } from '#hosomuasam/core/package'
import { nguoiCuaPhong, signersId, tenCd } from '#hosomuasam/core/people'
import {
  withTitle,
  withLeader,
  withPerson,
  chucDanh,
  type Composition,
  docCho,
  withDepartment,
  ghiCho,
  lanhDao,
  type SignSlot,
  type SlotKey,
  followMainDepartment,
  timPhong,
} from '#hosomuasam/core/signers'
import { on } from '#hosomuasam/events'
import { loadSettings } from '#hosomuasam/packages/lists'
import { tpMacDinhPhong } from '#hosomuasam/packages/new-package'
import { henLuu, page } from '#hosomuasam/page'
import { C_CH } from '#records/procurement'
import { db, doc, runTransaction, serverTimestamp, type Transaction } from '#utils/db'
import { merge } from '#utils/together/merge'
import { loadPersonnelLater, phongCuaToi } from './personnel'

/** What the settings dialog works on; null while it is closed. */
export const working = { composition: null as Composition | null }
const inSettings = (element: Element) => !!element.closest('[data-tp-nguon=cauhinh]')

const slotId = (settings: boolean, key: string, field: string) => `tp_${settings ? 'ch_' : ''}${key}_${field}`

function typedField(settings: boolean, key: SlotKey, field: 'ten' | 'cv', value: string, label: string) {
  return html`<input
    class="form-control"
    id=${slotId(settings, key, field)}
    data-tp=${key}
    data-tp-f=${field}
    list=${field === 'ten' ? 'dsNhanSu' : nothing}
    placeholder=${field === 'ten' ? 'Người ký — gõ để chọn' : 'Chức vụ in trong văn bản'}
    aria-label=${label}
    autocomplete="off"
    ?readonly=${!me.writes}
    .value=${unlessTyped(value)}
  />`
}

function chosenField(
  key: SlotKey,
  field: string,
  label: string,
  items: { value: string; label: string }[],
  now: string,
) {
  return html`<select class="form-select" data-tp=${key} data-tp-f=${field} aria-label=${label} ?disabled=${!me.writes}>
    ${longChoices(items, now, items.some(({ value }) => value === now) ? undefined : '— chọn —', 0)}
  </select>`
}

function row(source: Partial<Composition>, settings: boolean, key: SlotKey, title: string) {
  const slot = docCho(source, key)
  const name = `${title}: người ký`
  const positions = chucDanh(slot, page).map(tenCd)
  const leaders = lanhDao(page)
  const now = timPhong(page.departments, slot)
  const departments = page.departments.map(({ id, ma, ten }) => ({ value: id, label: `${ma} — ${ten}` }))
  return html`<div class="row g-2 mb-2 align-items-center" role="group" aria-label=${title}>
    <div class="col-lg-3">
      <b>${title}</b>${
        key !== 'tgd' && !now && slot.ma ? html`<span class="d-block">Phòng ${slot.phong || slot.ma}</span>` : nothing
      }
    </div>
    ${
      key === 'tgd'
        ? leaders.length
          ? html`<div class="col-sm-6 col-lg-3">
              ${chosenField(
                key,
                'ld',
                `${title}: chọn từ danh sách`,
                leaders.map(({ id, nguoi, cd }) => ({ value: id, label: `${nguoi.ten} (${cd.cv})` })),
                leaders.find(({ nguoi, cd }) => nguoi.ten === slot.ten && [tenCd(cd), cd.cv].includes(slot.cd))?.id ??
                  leaders.find(({ nguoi }) => nguoi.ten === slot.ten)?.id ??
                  '',
              )}
            </div>`
          : nothing
        : departments.length
          ? html`<div class="col-sm-6 col-lg-3">
              ${chosenField(key, 'phong', `${title}: phòng`, departments, now?.id ?? '')}
            </div>`
          : nothing
    }
    <div class="col-sm-6 col-lg-3">
      <div class="input-group">
        <select
          class="form-select flex-grow-0 w-auto"
          data-tp=${key}
          data-tp-f="xh"
          aria-label=${`${title}: Ông / Bà`}
          ?disabled=${!me.writes}
        >
          ${choices(
            ['Ông', 'Bà'].map((value) => ({ value, label: value })),
            slot.xh || 'Ông',
          )}
        </select>
        ${typedField(settings, key, 'ten', slot.ten, name)}
      </div>
    </div>
    <div class="col-sm-6 col-lg-3">
      ${typedField(settings, key, 'cv', slot.cv, `${title}: chức vụ`)}
      ${
        positions.length > 1 && key !== 'tgd'
          ? html`<div class="mt-1">
              ${chosenField(
                key,
                'cd',
                `${title}: ký với tư cách`,
                positions.map((label) => ({ value: label, label })),
                slot.cd,
              )}
            </div>`
          : nothing
      }
    </div>
  </div>`
}

/** May the person change what this department's new packages begin with? The server asks the same. */
const ownsDefaults = (code: string) => me.isAdmin || phongCuaToi().some((one) => one.ma === code)

/** Of the open package, or of the settings dialog. */
export function veThanhPhan(settings = false) {
  const source = settings ? working.composition : page.package
  if (!source) return nothing
  loadPersonnelLater()
  const { ma } = source.pb
  return html`<section class="mb-4" data-tp-nguon=${settings ? 'cauhinh' : 'goi'}>
    <h3 class="h5">Thành phần thực hiện & ký</h3>
    ${row(source, settings, 'tgd', 'Lãnh đạo phê duyệt')} ${row(source, settings, 'pb', 'Phòng thực hiện chính')}
    ${drawLater(
      () =>
        html`${SIGNING_DEPARTMENTS.map(({ k }, at) => row(source, settings, k, `Phòng tham gia ký ${at + 1}`))}
        ${
          !me.writes || !ma
            ? nothing
            : html`<div class="k-bar">
                <button type="button" class="btn btn-outline-secondary" data-tp-lay>
                  ↻ Lấy lại mặc định của phòng ${ma}
                </button>
                ${
                  ownsDefaults(ma)
                    ? html`<button type="button" class="btn btn-outline-secondary" data-tp-luu>
                        Lưu làm mặc định của phòng ${ma}
                      </button>`
                    : nothing
                }
              </div>`
        }`,
    )}
  </section>`
}

type Field = HTMLInputElement | HTMLSelectElement

/** One edit in the block. */
function suaTP(field: Field) {
  const settings = inSettings(field)
  const source = settings ? working.composition : page.package
  if (!source || !me.writes) return
  const key = field.dataset.tp as SlotKey
  const what = field.dataset.tpF!
  const old = docCho(source, key)
  const next = edited(old, key, what, field, settings)
  if (!next) return
  ghiCho(source, key, next)
  if (!settings) {
    if (key === 'pb' && (what === 'phong' || what === 'ten')) sauDoiPhongChinh(old, next)
    henLuu()
  }
  redraw()
}

function edited(slot: SignSlot, key: SlotKey, what: string, field: Field, settings: boolean): SignSlot | null {
  const { value } = field
  if (what === 'cd') return withTitle(slot, value, page)
  if (what === 'ld') return withLeader(slot, value, page)
  if (what === 'ten') {
    const found = withPerson(slot, value, page)
    if (found && found.ten !== value) {
      field.value = found.ten // as the records write it, the cursor behind it
      if (field instanceof HTMLInputElement) field.setSelectionRange(found.ten.length, found.ten.length)
    }
    return found ?? { ...slot, ten: value.trim() }
  }
  if (what !== 'phong') return { ...slot, [what]: value }

  const department = page.departments.find(({ id }) => id === value)
  if (!department) return null
  if (settings && key === 'pb') {
    working.composition = tpMacDinhPhong(department)
    redraw()
    return null
  }
  if (!nguoiCuaPhong(page.people, department).length)
    showToast(`Phòng ${department.ma} chưa có trưởng phòng / phụ trách trong app Nhân sự — gõ tên người ký`, 'warning')
  const email = page.settings.phong.find(({ ma }) => ma === department.ma)?.email ?? ''
  return { ...withDepartment(slot, department, page), email: key === 'pb' ? email : '' }
}

/** In the open package, after its main department or that one's head has changed. */
function sauDoiPhongChinh(old: SignSlot, now: SignSlot) {
  if (!page.package) return
  if (now.ma !== old.ma && page.departmentSigners[now.ma])
    showToast(
      `Phòng ${now.ma} có thành phần ký mặc định riêng — bấm “↻ Lấy lại … của phòng ${now.ma}” nếu muốn dùng`,
      'warning',
    )
  followMainDepartment(page.package, old, now)
}

/** Puts the department's signers of today back. */
async function takeDefaults(button: HTMLElement) {
  const settings = inSettings(button)
  const source = settings ? working.composition : page.package
  const department = source && timPhong(page.departments, docCho(source, 'pb'))
  if (!source || !department) return showToast('Chưa có danh sách phòng — tải lại trang rồi thử lại', 'error')
  try {
    await loadSettings()
  } catch (error) {
    return showToast(`Không đọc được thành phần ký mặc định: ${reasonOf(error)}`, 'error')
  }
  if (source !== (settings ? working.composition : page.package)) return // another one was opened meanwhile
  const old = docCho(source, 'pb')
  Object.assign(source, tpMacDinhPhong(department))
  if (!settings) {
    followMainDepartment(page.package!, old, docCho(source, 'pb'))
    henLuu()
  }
  redraw()
  showToast(`Đã lấy thành phần ký mặc định của phòng ${department.ma}`, 'info')
}

async function keepDefaults(button: HTMLElement) {
  const source = inSettings(button) ? working.composition : page.package
  if (!source) return
  const mine = banSao({ pb: source.pb, nguoi_ky: source.nguoi_ky }) as (typeof page.departmentSigners)[string]
  const { pb } = mine
  const part = (record?: Partial<typeof mine>) => record && { pb: record.pb, nguoi_ky: record.nguoi_ky }
  const shown = part(tpMacDinhPhong(timPhong(page.departments, docCho(source, 'pb'))))
  let saved = mine
  try {
    const store = async (transaction: Transaction) => {
      const place = doc(db, C_CH, signersId(pb.ma))
      const stored = part((await transaction.get(place)).data())
      saved = (merge<unknown>({ shown, mine, stored }) ?? mine) as typeof mine
      transaction.set(place, { ...saved, sua_luc: serverTimestamp(), sua_boi: me.id })
    }
    await withProgress('Đang lưu…', () => runTransaction(db, store)) // what is stored takes the place of what is typed
  } catch (error) {
    console.error(error)
    return showToast(`Không lưu được: ${reasonOf(error)}`, 'error')
  }
  page.departmentSigners[pb.ma] = saved
  if (source === working.composition) Object.assign(source, banSao(saved)) // with what a colleague has changed since
  redraw()
  showToast(`Đã lưu thành phần ký mặc định của phòng ${pb.ma}`, 'info')
}

on<Field>('input', 'input[data-tp-f]', suaTP)
on<Field>('change', 'select[data-tp-f]', suaTP)
on('click', '[data-tp-lay]', takeDefaults)
on('click', '[data-tp-luu]', keepDefaults)
