// The dossier of a device: certificates, checks, maintenance and incidents with their scans, acceptance reports, and the
// checks before it was used again.
import { keepInSight } from '#components/page/frame'
import { html, nothing } from 'lit-html'
import { keyed } from 'lit-html/directives/keyed.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { ask, type Dialog, openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { withProgress } from '#components/page/progress'
import { drawNow, failure, redraw, skeleton } from '#components/screens'
import { showToast } from '#components/toast'
import { isSameAttachment } from '#records/attachments'
import {
  DEVICE_RECORD_FIELDS,
  type DeviceRecord,
  type DeviceRecordKind,
  type LabDevice,
} from '#records/laboratory-devices'
import { attachments, uploadAttachment } from '#chatluong/frame/attachments'
import { controlPlanOf, isMain } from '#chatluong/equipment/core/control-plan'
import { recordKind, deviceConformity, recordKinds, declaredFigure } from '#chatluong/equipment/core/devices'
import { deviceById, devices, recordsChanged } from './equipment'
import { isUnsentId } from '#utils/lists/device-list'
import { showDay, today } from '#utils/dates'
import { faultsOf } from '#utils/documents/declared'
import { safeUrl } from '#utils/html'
import { recordBadge } from '#chatluong/next-steps/next-steps-devices'
import { changedFields } from '#utils/together/merged-members'
import { type Entry, entryFromRecord, newEntry } from './equipment-entry'
import { entryForm } from './equipment-entry-form'
import { changeDevice, changeRecord, deviceRecords } from './equipment-records'
import { moveRecord } from './record-move'
import { type ReturnChecks, returnChecks, returnChecksView } from './return-checks'

/**
 * Everything one open dialog knows. Steps that wait for the server hold on to their own Dossier,
 * so a late answer lands in the one that asked for it and not in whichever is open by then.
 */
interface Dossier {
  device: LabDevice
  dialog: Dialog
  kind: DeviceRecordKind
  records: DeviceRecord[]
  state: 'reading' | 'failed' | 'ready'
  problem: string
  /** What is typed, by the record that is edited, else by the kind: it outlives a look at another page. */
  entries: Map<string, Entry>
  /**
   * Unset while a new record is written. Once set, its id takes the place of the kind as the key
   * into entries.
   */
  editing?: DeviceRecord
  checks: ReturnChecks
}
/**
 * At most one dossier is open at a time; closing its dialog empties this.
 */
let open: Dossier | undefined

/**
 * This order is the order of the tabs, and also the order in which an opening dossier looks for a
 * kind that has records.
 */
const kinds = Object.keys(recordKinds) as DeviceRecordKind[]
/**
 * Newest first. The filter makes a new array, so sorting leaves the dossier's records in the order
 * they were read.
 */
const ofKind = ({ records }: Dossier, kind: DeviceRecordKind) =>
  records.filter(({ loai }) => loai === kind).sort((a, b) => (a.ngay < b.ngay ? 1 : -1))

/**
 * Shows the dialog at once with an empty dossier, then reads the records and the register side by
 * side and renews the dossier from both.
 */
export async function moHoSoThietBi(id: string) {
  const device = deviceById(id)
  if (!device) return showToast('Không tìm thấy thiết bị', 'error')
  if (isUnsentId(id)) return showToast('Thiết bị này chưa gửi lên máy chủ — có mạng rồi mở lại hồ sơ.', 'warning')
  // A dossier that is still reading or has failed is not kept: asking for it again builds it anew.
  if (open?.device.id === id && open.state === 'ready') return // with what is typed in it
  // Closing sets open to undefined, so the old dialog has to go before the new dossier is assigned
  // below.
  open?.dialog.close()
  const dialog = openDialog({
    id: 'equipRecordsModal',
    size: 'xl',
    title: html`📁 ${device.name} — ${device.code}`,
    // The dialog is opened before its dossier exists, so a first draw may find nothing to show
    // yet.
    body: () => (open ? body(open) : skeleton()),
    closed: () => (open = undefined),
  })
  open = {
    device,
    dialog,
    kind: 'hieuchuan',
    records: [],
    state: 'reading',
    problem: '',
    entries: new Map(),
    checks: returnChecks(device),
  }
  drawNow()
  // While the two readings run, the user may close this dossier or open another; from here on open
  // may be a different one.
  const mine = open
  await Promise.all([read(mine), devices.load()]) // the page's register may be of this morning
  renew(mine)
  // A device without calibrations but with maintenance opens on the maintenance tab. With no
  // records at all, or after a failed reading, the kind stays as it is.
  if (!ofKind(mine, mine.kind).length) mine.kind = kinds.find((kind) => ofKind(mine, kind).length) ?? mine.kind
  redraw()
}

/**
 * A failure ends up in state and problem instead of being thrown, so those who wait for it carry
 * on. The state is not set back to 'reading', so during a later reading the old rows stay in view.
 */
async function read(dossier: Dossier) {
  try {
    dossier.records = await deviceRecords(dossier.device.id)
    dossier.state = 'ready'
  } catch (error) {
    dossier.problem = reasonOf(error)
    dossier.state = 'failed'
  }
  redraw()
}

/** After a change of the records: the device has another plan. */
async function readAgain(dossier: Dossier) {
  await Promise.all([read(dossier), recordsChanged()])
  renew(dossier)
}

/**
 * Takes over the device as the register has it now. Forms nobody has touched are thrown away, so
 * that the next draw makes their suggestions from the new plan; touched forms and changed return
 * checks stay.
 */
function renew(dossier: Dossier) {
  // A device that has meanwhile left the register keeps its last known data.
  dossier.device = deviceById(dossier.device.id) ?? dossier.device
  for (const [key, { touched }] of dossier.entries) if (!touched) dossier.entries.delete(key)
  if (!dossier.checks.changed) dossier.checks = returnChecks(dossier.device)
  redraw()
}

// ---- the form

const entryKey = ({ editing, kind }: Dossier) => editing?.id ?? kind
/**
 * Makes the entry at the first draw and hands out the same object afterwards. The form writes
 * straight into it, and the view rebuilds the form when the object is another one, so it must not
 * be copied here.
 */
function entryIn(dossier: Dossier): Entry {
  const { editing, device, kind, entries } = dossier
  const key = entryKey(dossier)
  if (!entries.has(key)) entries.set(key, editing ? entryFromRecord(editing, device) : newEntry(device, kind, today()))
  return entries.get(key)!
}

/**
 * A kind that recordKinds does not know is ignored.
 */
export async function tbChonLoai(kind: string) {
  if (!open || !(kind in recordKinds)) return
  open.kind = kind as DeviceRecordKind
  // A record of another kind cannot stay in the form. What was typed for it remains in entries
  // under its id and is back when it is edited again.
  if (open.editing?.loai !== kind) open.editing = undefined
  redraw()
}

export async function tbSuaBanGhi(id: string) {
  const record = open?.records.find((one) => one.id === id)
  if (!open || !record) return
  // The tab follows the record, since the list and the form are both drawn by kind.
  open.kind = record.loai
  open.editing = record
  // The form must already be on the page, as it is looked up right below.
  drawNow()
  const form = open.dialog.element.querySelector('#equipRecordForm')
  form?.scrollIntoView({ block: 'center', behavior: 'smooth' })
  // Without preventScroll the focus would jump to the field and cut the smooth scrolling short.
  form?.querySelector('input')?.focus({ preventScroll: true })
}

export function tbHuySua() {
  if (!open) return
  // The key depends on editing, so the entry goes first; the other way round, the form for a new
  // record of this kind would be emptied instead.
  open.entries.delete(entryKey(open))
  open.editing = undefined
  redraw()
}

/**
 * Checks the entry, asks about a nearly empty duplicate, uploads the scan, stores the record, and
 * only then drops the form and reads again. An error on the way to the storing leaves the entry as
 * typed, so the user can try once more.
 */
async function save(dossier: Dossier) {
  const { device, kind, editing, dialog } = dossier
  // Key and entry are fixed before the first wait; the user may turn to another tab while the
  // question or the upload is open.
  const [key, entry] = [entryKey(dossier), entryIn(dossier)]
  const { ngay, donVi, soGiay, noiDung, hanKeTiep, uValue, reqValue, unit, ketQua, file } = entry
  if (!ngay) throw new Error('Chưa chọn ngày thực hiện.')
  // Faults marked as unlikely do not stop the save. Of the others the first is reported.
  const [fault] = faultsOf(DEVICE_RECORD_FIELDS, { ngay, hanKeTiep, uValue, reqValue }).filter(
    ({ unlikely }) => !unlikely,
  )
  if (fault) throw new Error(fault.text)
  // After a save the form stands ready for the next record: pressed once more, it would store one that says nothing.
  const bare = !editing && !soGiay.trim() && !noiDung.trim() && !file
  // Asked only when a record of the same kind and the same day exists; a refusal returns with the
  // form untouched.
  if (bare && dossier.records.some((one) => one.loai === kind && one.ngay === ngay)) {
    const title = `Đã có bản ghi ngày ${showDay(ngay)}`
    const text = 'Bản ghi này không có số giấy, nội dung hay bản quét. Vẫn ghi thêm?'
    if (!(await ask({ title, text, yes: 'Ghi thêm' }))) return
  }
  const upload = () => uploadAttachment(`qlcl/equipmentRecords/${device.id}`, file!)
  // Kept on the entry: if storing the record fails after the upload, the next attempt uses the
  // uploaded file again instead of sending it twice.
  if (file) entry.uploaded ??= await withProgress('Đang tải tệp…', upload)
  const { uploaded } = entry
  const fields = {
    ngay,
    hanKeTiep,
    uValue,
    reqValue,
    ketQua,
    donVi: donVi.trim(),
    soGiay: soGiay.trim(),
    noiDung: noiDung.trim(),
    unit: unit.trim(),
  }
  // Without a new scan this is undefined and adds no fields, so an edited record keeps the file it
  // has.
  const scan = uploaded && { fileUrl: uploaded.url, fileName: uploaded.ten, filePath: uploaded.duong }
  // No id means a new record, which therefore also carries its device and kind; an edit leaves
  // both out.
  const change = {
    id: editing?.id,
    // A colleague may have changed the rest of the record, or moved it to another device.
    fields: {
      ...(editing
        ? changedFields(fields, entryFromRecord(editing, device))
        : { equipId: device.id, loai: kind, ...fields }),
      ...scan,
    },
  }
  // Then the form is emptied: nobody types into it meanwhile, or turns to another one.
  await withProgress('Đang lưu…', () => changeRecord(change))
  // The next draw finds no entry under this key and makes a fresh one.
  dossier.entries.delete(key)
  dossier.editing = undefined
  // From here the dialog's mark follows the return checks alone.
  dialog.changed = dossier.checks.changed
  showToast(editing ? 'Đã lưu sửa bản ghi' : `Đã ghi nhận ${recordKind(kind).ten.toLowerCase()}`, 'success')
  if (isMain(kind) && ketQua === 'Không đạt')
    showToast('Thiết bị không đạt: đã chuyển sang KPH, cần hiệu chuẩn lại.', 'warning')
  await readAgain(dossier)
}

// ---- records

async function tbXoaBanGhi(dossier: Dossier, record: DeviceRecord) {
  const sure = await ask({
    title: 'Xoá bản ghi trong hồ sơ thiết bị',
    text: `Xoá "${record.noiDung || recordKind(record.loai).ten}" ngày ${showDay(record.ngay)}?

Hồ sơ thiết bị là bằng chứng §6.4.13. Chỉ xoá khi ghi nhầm, không xoá để dọn cho gọn.`,
    yes: 'Xoá',
    no: 'Giữ lại',
    danger: true,
  })
  if (!sure) return
  try {
    // Null in place of the fields removes the record; on failure the list and the form stay as
    // they were.
    await changeRecord({ id: record.id, fields: null })
  } catch (error) {
    return showToast(`Không xoá được: ${reasonOf(error)}`, 'error')
  }
  showToast(isMain(record.loai) ? 'Đã xoá — đã tính lại lịch của thiết bị' : 'Đã xoá', 'success')
  // Reading again also fetches the device anew, because its plan may rest on the record that has
  // gone.
  await withoutForm(dossier, record)
}
/** The record has left the dossier. */
async function withoutForm(dossier: Dossier, record: DeviceRecord) {
  if (dossier.editing === record) dossier.editing = undefined
  await readAgain(dossier)
}

// ---- the view

const button = (label: string, hint: string, run: () => unknown, look = 'btn btn-link') =>
  html`<button type="button" class=${look} title=${hint} aria-label=${hint} @click=${run}>${label}</button>`

function row(dossier: Dossier, record: DeviceRecord) {
  const { ngay, donVi, soGiay, noiDung, hanKeTiep, uValue, reqValue, unit, ketQua, fileUrl, fileName } = record
  // A U of 0 still counts as a figure, since the type is tested and not the value. A U without a
  // requirement is shown alone, without the slash.
  const figures = typeof uValue === 'number' && [declaredFigure(uValue), reqValue && declaredFigure(reqValue)]
  return html`<tr class=${dossier.editing === record ? 'table-active' : ''}>
    <td>
      ${showDay(ngay)}
      <div class="text-wrap" style="width:11.5rem">${recordBadge(record, dossier.records)}</div>
    </td>
    <td class="k-wrap">${donVi || '—'}</td>
    <td class="k-wrap">
      ${soGiay ? html`<b>${soGiay}</b>` : nothing} ${soGiay && noiDung ? html`<br />` : nothing}${noiDung}
    </td>
    <td data-label="Hạn kế tiếp">${showDay(hanKeTiep) || '—'}</td>
    <td data-label="U / yêu cầu">${figures ? `${figures.filter(Boolean).join(' / ')} ${unit ?? ''}` : '—'}</td>
    <td>${ketQua ? html`<span class=${ketQua === 'Đạt' ? 'k-st ok' : 'k-st bad'}>${ketQua}</span>` : '—'}</td>
    <td>
      ${
        fileUrl
          ? html`<a href=${safeUrl(fileUrl)} target="_blank" rel="noopener" title=${fileName ?? 'Mở bản quét'}
              >📎 Mở</a
            >`
          : '—'
      }
    </td>
    <td class="text-nowrap k-acts">
      ${
        me.writes
          ? [
              button('✏️', 'Sửa bản ghi', () => tbSuaBanGhi(record.id)),
              button('↪', 'Chuyển sang thiết bị khác', () => moveRecord(record, () => withoutForm(dossier, record))),
              button('🗑', 'Xoá bản ghi', () => tbXoaBanGhi(dossier, record)),
            ]
          : nothing
      }
    </td>
  </tr>`
}

/**
 * The empty last heading stands over the buttons of each row.
 */
const heads = ['Ngày', 'Đơn vị / người làm', 'Số giấy · nội dung', 'Hạn kế tiếp', 'U / yêu cầu', 'Kết quả', 'Tệp', '']

/**
 * The state comes first, so that an unread or failed dossier is not taken for one without records.
 * The retry reads the records alone, not the register.
 */
function list(dossier: Dossier) {
  if (dossier.state === 'reading') return skeleton()
  if (dossier.state === 'failed')
    return failure(`Không đọc được hồ sơ: ${dossier.problem}`, '', () => void read(dossier))
  const records = ofKind(dossier, dossier.kind)
  if (!records.length)
    return html`<p class="text-secondary my-3">
      Chưa có hồ sơ ${recordKind(dossier.kind).ten.toLowerCase()} nào của thiết bị này.
    </p>`
  return html`<div class="k-scroll">
    <table class="table table-hover k-table k-stack mb-0">
      <thead>
        <tr>
          ${heads.map((head) => html`<th>${head}</th>`)}
        </tr>
      </thead>
      <tbody>
        ${repeat(
          records,
          ({ id }) => id,
          (record) => row(dossier, record),
        )}
      </tbody>
    </table>
  </div>`
}

function head({ device }: Dossier) {
  const { brand, model, serial, location, shc, thongSoVanHanh } = device
  const facts = [brand, model, serial && `S/N ${serial}`, location].filter(Boolean)
  // Without a conclusion there is no badge; any conclusion other than 'PH' is shown as bad.
  const conformity = deviceConformity(device)
  return html`<p class="mb-2">${facts.join(' · ') || 'chưa khai thông tin nhận dạng'}</p>
    <div class="d-flex flex-wrap gap-2 mb-3">
      ${shc ? html`<span class="badge text-bg-light border fs-6">SHC ${shc}</span>` : nothing}
      ${thongSoVanHanh ? html`<span class="badge text-bg-light border fs-6 text-wrap text-start">⚙ ${thongSoVanHanh}</span>` : nothing}
      ${conformity ? html`<span class=${conformity === 'PH' ? 'k-st ok' : 'k-st bad'}>${conformity}</span>` : nothing}
    </div>`
}

/** Works in the device's plan; the dossier is expected to hold records of them. */
export const plannedWorks = (device = open?.device) =>
  Object.fromEntries(Object.entries(controlPlanOf(device)).map(([work, { chuKy, moc }]) => [work, chuKy > 0 || !!moc]))

/**
 * A tab shows the number of its records in bold. A kind that is planned but has no records yet
 * gets a dot instead, so the gap is visible.
 */
function kindTabs(dossier: Dossier) {
  const planned = plannedWorks(dossier.device)
  return html`<nav class="k-tabs nav nav-pills mb-2" aria-label="Loại hồ sơ" ${keepInSight()}>
    ${kinds.map((kind) => {
      const count = ofKind(dossier, kind).length
      const chosen = kind === dossier.kind
      return html`<button
        type="button"
        class=${chosen ? 'nav-link active' : 'nav-link'}
        aria-current=${chosen ? 'page' : nothing}
        title=${planned[kind] ? 'Có trong kế hoạch kiểm soát' : nothing}
        @click=${() => tbChonLoai(kind)}
      >
        ${recordKinds[kind].ten}${count ? html` <b>${count}</b>` : planned[kind] ? ' ·' : nothing}
      </button>`
    })}
  </nav>`
}

function body(dossier: Dossier) {
  const { device, kind, editing, records, checks } = dossier
  // Called on every draw, even before the records are read; such an early entry is untouched, so
  // renew replaces it once they have arrived.
  const entry = entryIn(dossier)
  const acceptance = device.tepNghiemThu ?? []
  // The change is applied to the list that changeDevice hands over, not to the one drawn here,
  // which may be older.
  const store = (change: (files: typeof acceptance) => typeof acceptance) =>
    changeDevice(device.id, ({ tepNghiemThu = [] }) => ({ tepNghiemThu: change(tepNghiemThu) })).then((stored) => {
      // The register and the dossier may hold different objects for the same device, so both take
      // over what was stored.
      devices.put(device.id, stored)
      Object.assign(device, stored)
    })
  // The form waits for the records because it needs them for the planned batches, and is left out
  // for those who may not write. It is keyed by the entry: another entry builds new fields, so
  // nothing left in the old ones shows up in it.
  return html`${head(dossier)} ${kindTabs(dossier)} ${list(dossier)}
    ${
      !me.writes || dossier.state !== 'ready'
        ? nothing
        : keyed(
            entry,
            entryForm({ entry, device, kind, records, editing, save: () => save(dossier), cancel: tbHuySua }),
          )
    }
    <details class="mt-3" ?open=${acceptance.length > 0}>
      <summary><b>Biên bản nghiệm thu</b> (${acceptance.length})</summary>
      <div class="pt-2">
        ${attachments({
          files: acceptance,
          folder: `equipmentRecords/${device.id}`,
          prefix: 'nghiemthu_',
          label: '📎 Tải biên bản nghiệm thu',
          added: 'Đã tải biên bản nghiệm thu',
          removing: 'Xóa biên bản nghiệm thu này khỏi hồ sơ thiết bị?',
          add: (file) => store((files) => [...files, { ...file, nguoi: me.name }]),
          remove: (file) => store((files) => files.filter((one) => !isSameAttachment(one, file))),
        })}
      </div>
    </details>
    <details class="mt-3" ?open=${checks.rows.length > 0}>
      <summary><b>Kiểm tra trước khi đưa trở lại sử dụng</b> (${checks.rows.length})</summary>
      <div class="pt-2">${returnChecksView(checks)}</div>
    </details>`
}
