// The dialog "⚙ Cấu hình": what new packages begin with.
import { html, nothing } from 'lit-html'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { drawLater } from '#components/tables/behind'
import { withProgress } from '#components/page/progress'
import { type SaveForm, saveForm } from '#components/forms/save-form'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { SIGNING_DEPARTMENTS } from '#hosomuasam/constants'
import { dayFirst, docNgay } from '#hosomuasam/core/dates'
import { loadTemplateSettings, templateSettings } from '#hosomuasam/documents/template-settings'
import { showDialog } from '#hosomuasam/messages'
import { loadSettings } from '#hosomuasam/packages/lists'
import { tpMacDinhPhong } from '#hosomuasam/packages/new-package'
import { page } from '#hosomuasam/page'
import { C_CH, type ProcurementSettings } from '#records/procurement'
import { db, doc, serverTimestamp } from '#utils/db'
import { fieldAt, withFields } from '#utils/documents/field-at'
import { changedFields } from '#utils/together/merged-members'
import { phongCuaToi, taiNhanSu } from './personnel'
import { veThanhPhan, working } from './signing'

const days = new Set(['dieule_ngay', 'kh_ms.ngay'])
const shown = (path: string) => {
  const value = String(fieldAt(page.settings, path) ?? '')
  return days.has(path) ? dayFirst(value) : value
}

const idOf = (path: string) => `ch_${path.replace('.', '_')}`
function field(path: string, label: string, placeholder?: string) {
  const id = idOf(path)
  return html`<div class="col-sm-6 col-lg">
    <label class="form-label" for=${id}>${label}</label>
    <input
      class="form-control"
      id=${id}
      data-ch=${path}
      autocomplete="off"
      inputmode=${days.has(path) ? 'numeric' : nothing}
      placeholder=${placeholder ?? (days.has(path) ? 'dd/mm/yyyy' : nothing)}
      ?readonly=${!me.isAdmin}
      .defaultValue=${shown(path)}
    />
  </div>`
}

const company = () =>
  html`<h3 class="h5 mt-4">
      Kế hoạch năm (căn cứ tờ trình chỉ định thầu — chỉ dùng cho gói NẰM TRONG kế hoạch; gói phát sinh không cần)
    </h3>
    <div class="row g-2">
      ${field('kh_ms.so', 'Số QĐ HĐQT', '1152')} ${field('kh_ms.ngay', 'Ngày QĐ')}
      ${field('kh_ms.nam', 'Kế hoạch năm', '2026')}
    </div>
    <h3 class="h5 mt-4">Công ty</h3>
    <div class="row g-2">
      ${field('cty_dc', 'Địa chỉ công ty (thư mời, hợp đồng)')}
      ${field('dieule_ngay', 'Ngày ĐHĐCĐ thông qua Điều lệ (căn cứ trong quyết định)')}
    </div>
    <div class="row g-2 mt-0">
      ${field('tm_dt', 'Điện thoại nhận báo giá')} ${field('tm_email', 'Email nhận báo giá')}
    </div>`

const body = () =>
  html`<p>
      Áp cho gói tạo MỚI. Gói đã có giữ thành phần ký của nó (sửa ở thẻ “Thông tin chung” từng gói). Thành phần ký mặc
      định lưu <b>theo từng phòng</b> — người thuộc phòng nào sửa được mặc định của phòng
      đó.${me.isAdmin ? nothing : html` Các mục kế hoạch năm, công ty bên dưới <b>chỉ quản trị (CNTT) sửa được</b>.`}
    </p>
    ${
      page.departments.length > SIGNING_DEPARTMENTS.length // and the main one
        ? nothing
        : html`<p>Chỉ chọn được phòng đã có <b>Mã</b>: nhập mã của phòng ở ứng dụng Nhân sự.</p>`
    }
    ${veThanhPhan(true)} ${drawLater(company)} ${me.isAdmin ? drawLater(templateSettings) : nothing}`

export async function moCauHinh() {
  await taiNhanSu().catch((error: unknown) => console.error('[hosomuasam] danh sách nhân sự', error))
  working.composition = tpMacDinhPhong(phongCuaToi()[0])
  if (me.isAdmin) void loadTemplateSettings()
  const before = page.settings
  const dialog = showDialog(
    '⚙ Cấu hình',
    body,
    me.isAdmin
      ? [
          {
            label: 'Lưu cấu hình',
            look: 'main',
            run(element) {
              void save(element, before).then((done) => done && dialog.close())
              return false // what was typed stays until it is stored
            },
          },
          { label: 'Huỷ' },
        ]
      : [{ label: 'Đóng' }],
    () => (working.composition = null),
    'xl',
  )
}

/** What the fields hold; those that nobody touched follow what others store. */
function typedIn(element: HTMLElement, before: Partial<ProcurementSettings>) {
  let found = before
  for (const { dataset, value, defaultValue } of element.querySelectorAll<HTMLInputElement>('[data-ch]')) {
    const path = dataset.ch!
    if (value === defaultValue) continue
    const text = days.has(path) ? docNgay(value) : value.trim()
    if (path !== 'dieule_ngay' || text) found = withFields(found, { [path]: text ?? '' })
  }
  return found
}

/** Days that nobody could read: they were left out. */
const unread = (element: HTMLElement) =>
  [...element.querySelectorAll<HTMLInputElement>('[data-ch]')].flatMap(({ dataset, value }) =>
    days.has(dataset.ch!) && docNgay(value) === null ? `“${value}”` : [],
  )

async function save(element: HTMLElement, before: Partial<ProcurementSettings>) {
  const mine = typedIn(element, before)
  try {
    const form: SaveForm<ProcurementSettings> = {
      at: doc(db, C_CH, 'chung'),
      settings: true,
      shown: before,
      mine: changedFields(mine, before),
      stamps: { sua_luc: serverTimestamp(), sua_boi: me.id },
      idOf,
      done: 'Đã lưu cấu hình',
    }
    await withProgress('Đang lưu…', () => saveForm(form)) // the dialog closes then, with all that is typed meanwhile
  } catch (error) {
    console.error(error)
    showToast(`Không lưu được: ${reasonOf(error)}`, 'error')
    return false
  }
  const left = unread(element)
  if (left.length) showToast(`Chưa lưu ngày ${left.join(', ')} — gõ đủ ngày, tháng, năm, như 05/10/2026`, 'error')
  page.settings = { ...page.settings, ...mine }
  await loadSettings().catch(console.warn) // with what colleagues have changed since
  redraw()
  return true
}
