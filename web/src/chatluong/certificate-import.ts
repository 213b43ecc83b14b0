// Calibration certificates from a scanned bundle into the devices' dossiers: read, matched, looked over, applied.
import { html, nothing } from 'lit-html'
import { ask, busyButton, type Dialog, openDialog, reasonOf } from '#components/dialog'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import type { DeviceRecord, LabDevice } from '#records/laboratory-devices'
import { chooseFiles } from '#utils/attachments'
import { showDay } from '#utils/dates'
import { publish } from '#utils/modules'
import { editPdf, takePages } from '#utils/pdf'
import { saveFile } from '#utils/save-file'
import { uploadAttachment } from './attachments'
import { openNewDevice } from './certificates/new-device'
import { type Reading, readCertificates, type Recorded, recordedNumbers } from './certificates/reading'
import { congThang } from './core/month-rule'
import { parseNumericValue } from './core/device-list'
import {
  cycleBy,
  deviceByText,
  deviceOf,
  nearDevices,
  pagesOf,
  type ReadCertificate,
  textForm,
} from './core/scanned-certificates'
import { _tbTim, nameOfDevice, recordsChanged } from './equipment'
import { changeRecord } from './equipment/records'
import { equipment } from './page'

/**
 * One certificate on its way from the scan to a record. The handlers and `apply` change it in
 * place and then call `redraw`, because nothing watches these objects.
 */
export interface ImportRow {
  cert: ReadCertificate
  /**
   * Empty while no device is assigned: such a row cannot be applied and counts among those that
   * `tachChuaGan` splits off.
   */
  equipId: string
  /** How the device was found. */
  how: string
  /**
   * Starts as false where the certificate number is already recorded, so that overwriting takes a
   * deliberate act. `assign` ticks the row as well.
   */
  chosen: boolean
  /**
   * The record that already bears this number; its `id` makes `apply` write over it. After saving
   * it holds the record just written.
   */
  recorded?: Recorded
  /** Already written in this run. */
  applied?: boolean
}

/**
 * The state of one import, shared by all functions below. `open` replaces file, rows and reading
 * when a new run begins.
 */
let file: File | undefined
let reading: Reading | undefined
let rows: ImportRow[] = []
/**
 * Known once the reading is done; `pagesOf` gets it together with a certificate to work out its
 * pages.
 */
let pageCount = 0
/**
 * Besides being the open window it tells runs apart, see `own` in `open`.
 */
let dialog: Dialog | undefined

/**
 * Opens the dialog before reading, so that progress can be seen, and fills `rows` in one go once
 * certificates and recorded numbers are both there. Errors of the reading are shown in the dialog
 * instead of being thrown.
 */
async function open() {
  const [chosen] = await chooseFiles('application/pdf')
  if (!chosen) return
  file = chosen
  rows = []
  // A `count` of 0 means that the number of batches is not known yet; `body` then shows "?".
  reading = { done: 0, count: 0, failed: [] }
  dialog = openDialog({
    id: 'calibImportModal',
    title: `🤖 Đọc giấy hiệu chuẩn — ${chosen.name}`,
    size: 'xl',
    body,
    cancel: 'Đóng',
    firm: true,
    // Worked out at each drawing: the button comes with the first row that is ready, and its label
    // follows the ticks.
    buttons: () => (rows.some(isReady) ? busyButton(applyLabel(), apply, { busy: 'Đang áp dụng…' }) : nothing),
    closed: () => (dialog = undefined),
  })
  // Closing clears `dialog` and another opening replaces it, so comparing with `own` after the
  // waiting tells whether this run is still the one on screen.
  const own = dialog
  try {
    const read = await readCertificates(chosen, (now) => {
      reading = now
      redraw()
    })
    // A number that could not be looked up must not be written twice: the import stops there.
    const recorded = await recordedNumbers(read.certificates)
    // Without this a slow reading would put its certificates into the import of another file
    // opened meanwhile.
    if (dialog !== own) return
    pageCount = read.pages
    rows = read.certificates.map((cert) => {
      const found = deviceOf(cert, equipment)
      // Looked up by the trimmed number, the same form in which `recordOf` stores it as `soGiay`.
      const before = recorded.get((cert.certNo ?? '').trim())
      return {
        cert,
        equipId: found?.device.id ?? '',
        how: found?.how ?? 'chưa chọn',
        chosen: !before,
        recorded: before,
      }
    })
    // Said only when no batch failed, since a failed batch may have held certificates and has its
    // own message in the dialog.
    if (!rows.length && !reading.failed.length) showToast('Không tìm thấy giấy hiệu chuẩn nào trong tệp', 'warning')
  } catch (error) {
    // Batch 0 stands for the file as a whole; `body` then leaves out the batch and page.
    reading.failed.push({ batch: 0, page: 1, message: reasonOf(error) })
  }
  // Ends the progress bar after an error too: stopped at 3 of 5, it becomes 5 of 5. Where `count`
  // is still 0, the entry in `failed` hides the bar.
  reading.done = reading.count
  redraw()
}

/**
 * Decides both what the button counts and what `apply` writes. Since saved rows drop out, pressing
 * again after a failure takes just the rest.
 */
const isReady = (row: ImportRow) => row.chosen && !!row.equipId && !row.applied
const applyLabel = () => `Áp dụng ${rows.filter(isReady).length} giấy`

// ---- assignment

function assign(row: ImportRow, device: LabDevice, how: string) {
  // `how` changes together with `equipId`, as it is shown beneath the field as the reason for the
  // choice.
  Object.assign(row, { equipId: device.id, how, chosen: true })
  redraw()
}
/**
 * Text that matches no device clears the assignment just as empty text does, so a row cannot keep
 * its old device under a new text. The tick stays, but without a device the row is not ready.
 */
function datThietBiTheoChu(row: ImportRow, typed: string) {
  const text = typed.trim()
  const device = text ? deviceByText(text, equipment, nameOfDevice) : undefined
  if (device) return assign(row, device, 'chọn tay')
  Object.assign(row, { equipId: '', how: text ? `⚠ không có thiết bị nào khớp "${text}"` : 'chưa chọn' })
  redraw()
}

// ---- the review

function body() {
  const { done = 0, count = 0, failed = [] } = reading ?? {}
  // True before the first report as well, when `done` and `count` are both 0.
  const busy = done < count || !count
  return html`${
    busy && !failed.length
      ? html`<p role="status">
            <span class="spinner-border spinner-border-sm"></span> Đang đọc… ${done}/${count || '?'} đợt
          </p>
          <progress class="w-100" max=${count || 1} value=${done}></progress>`
      : nothing
  }
  ${failed.map(
    ({ batch, page, message }) =>
      html`<div class="alert alert-danger py-2">
        ${batch ? `Đợt ${batch} (từ trang ${page})` : 'Không đọc được tệp'}: ${message}
      </div>`,
  )}
  ${rows.length ? html`${banners()} ${table()}` : nothing}`
}

/**
 * Derives its notices from `rows` at each drawing and stores nothing, so they follow each
 * assignment and tick.
 */
function banners() {
  // Saved rows have `recorded` too, set by `apply`; without the test of `applied` they would be
  // reported as duplicates right after saving.
  const double = rows.filter(({ recorded, applied }) => recorded && !applied)
  const over = double.filter(({ chosen }) => chosen).length
  const left = rows.filter(({ equipId }) => !equipId).length
  // Gathers the certificates by device; rows without one are left out, or they would look like a
  // single device with many certificates.
  const groups = new Map<string, ImportRow[]>()
  for (const row of rows) if (row.equipId) groups.set(row.equipId, [...(groups.get(row.equipId) ?? []), row])
  const several = [...groups].filter(([, own]) => own.length > 1)
  // Different serial numbers, compared in their `textForm` but shown as printed. Certificates
  // without one are passed over: A1, A1 and none give one number, A1 and B2 give two.
  const serials = (own: readonly ImportRow[]) => [
    ...new Map(own.filter(({ cert }) => cert.serial).map(({ cert }) => [textForm(cert.serial), cert.serial!])).values(),
  ]
  // Several certificates for one device are normal where it measures several quantities; more than
  // one serial number suggests several devices.
  const wrong = several.filter(([, own]) => serials(own).length > 1)
  // Sorted as text, which is the order of time as long as dates are written year first: of
  // 2024-05-02 and 2024-03-10 the second is taken. Each field is searched on its own, so the two
  // dates may come from different certificates; without a date the result is `undefined`.
  const earliest = (own: readonly ImportRow[], field: 'calibratedAt' | 'calibDueAt') =>
    own
      .map(({ cert }) => cert[field] ?? '')
      .filter(Boolean)
      .sort()[0]
  const label = (id: string) => nameOfDevice(_tbTim(id) ?? {})
  return html`${
    double.length
      ? html`<div class="alert alert-danger py-2">
          ⚠️ <b>${double.length} giấy đã có trong hệ thống</b> (trùng số giấy) — các dòng đó <b>không tick sẵn</b>. Tick
          vào là <b>GHI ĐÈ</b> bản ghi cũ bằng nội dung AI vừa đọc, không tạo thêm bản trùng. Bỏ trống thì giữ nguyên
          bản cũ. ${over ? html`<b>Đang chọn ghi đè ${over} giấy.</b>` : nothing}
        </div>`
      : nothing
  }
  ${
    wrong.length
      ? html`<div class="alert alert-danger py-2">
          ⚠️ Nghi gán nhầm thiết bị — nhiều giấy về cùng một máy nhưng số sê-ri không giống nhau:
          ${wrong.map(
            ([id, own]) =>
              html`<div>
                ${label(id)}: ${own.length} giấy nhưng ${serials(own).length} số sê-ri khác nhau
                (${serials(own).join(' · ')}) — đây là mấy máy khác nhau, xem lại ô gán của các dòng đó.
              </div>`,
          )}
        </div>`
      : nothing
  }
  ${
    several.length
      ? html`<div class="alert alert-info py-2">
          ℹ️ Có thiết bị nhận nhiều giấy (máy đo nhiều đại lượng thì mỗi đại lượng một giấy):
          ${several.map(([id, own]) => {
            const parts = own.map(
              ({ cert }) =>
                `${cert.idCode || `giấy ${cert.certNo ?? '?'}`}${cert.calibRange ? ` (${cert.calibRange})` : ''}`,
            )
            return html`<div>
              ${label(id)}: ${own.length} giấy — ${parts.join(' · ')}; lưu đủ ${own.length} hồ sơ riêng, kế hoạch lấy
              mốc ${showDay(earliest(own, 'calibratedAt'))}, hạn ${showDay(earliest(own, 'calibDueAt'))} (sớm nhất)
            </div>`
          })}
        </div>`
      : nothing
  }
  ${
    left
      ? html`<div class="alert alert-warning py-2">
          ⚠️ ${left} giấy chưa gán được thiết bị (máy chưa có trong danh mục, hoặc tên/mã trên giấy khác danh mục).<br />Bấm
          <b>＋ Tạo thiết bị</b> ngay ở dòng đó để lập máy mới từ chính nội dung giấy rồi gán luôn — hoặc tách riêng để
          xử lý sau:
          ${busyButton(`⤓ Tách ${left} giấy chưa gán ra tệp riêng`, tachChuaGan, { look: 'btn btn-sm btn-outline-secondary', busy: 'Đang tách…' })}
          <div class="small">
            Các giấy đã áp dụng lần này về sau nạp lại cũng không bị nhập trùng — app nhận ra theo số giấy và bỏ tick
            sẵn.
          </div>
        </div>`
      : nothing
  }`
}

/**
 * The one `datalist` serves the device fields of all rows through its id. Its options carry
 * `nameOfDevice`, the same function that `datThietBiTheoChu` gives to `deviceByText` for finding
 * the device again.
 */
const table = () => {
  const counts = new Map<string, number>()
  for (const { equipId } of rows) if (equipId) counts.set(equipId, (counts.get(equipId) ?? 0) + 1)
  return html`<datalist id="calibEquipList">
      ${equipment.map((device) => {
        const count = counts.get(device.id)
        return html`<option value=${nameOfDevice(device)}>${count ? `đã gán ${count} giấy trong đợt này` : ''}</option>`
      })}
    </datalist>
    <div class="k-scroll">
      <table class="table k-table align-top">
        <thead>
          <tr>
            <th></th>
            <th>Giấy</th>
            <th>Thiết bị trên giấy</th>
            <th>Đặc trưng</th>
            <th>Hiệu chuẩn</th>
            <th>Kết quả</th>
            <th>Gán vào thiết bị</th>
          </tr>
        </thead>
        <tbody>
          ${rows.map(line)}
        </tbody>
      </table>
    </div>`
}

/** A value, marked where the reader was not sure. */
function value({ cert }: ImportRow, field: keyof ReadCertificate, text = cert[field] as string | undefined) {
  // `text` lets a caller show a value in another form, as `line` does with dates, while the doubt
  // is still looked up under the field's own name.
  return cert.uncertainFields?.includes(field)
    ? html`<mark title="AI không chắc ô này — xin kiểm lại trên giấy">${text || '—'}</mark>`
    : html`${text || '—'}`
}

/**
 * Label and look for each `calibResult`. The labels are more than display: `recordOf` compares
 * them and stores "Đạt" and "Không đạt" as `ketQua`, so rewording one here also changes what is
 * written.
 */
const verdicts: Record<string, readonly [string, string]> = {
  dat: ['Đạt', 'text-success'],
  khongdat: ['Không đạt', 'text-danger'],
  khongketluan: ['Không kết luận', 'text-secondary'],
}

function features(row: ImportRow) {
  const { cert } = row
  const maker = [cert.brand, cert.model].filter(Boolean).join(' · ')
  // The first one that is filled in counts: `d`, then `resolution`, then `e`.
  const step = cert.d || cert.resolution || cert.e
  // Stands in for a missing `range`: Min 10, Max 220 and the unit g give "Min 10 Max 220 g".
  const span = [cert.min && `Min ${cert.min}`, cert.max && `Max ${cert.max}`, cert.unit].filter(Boolean).join(' ')
  // Missing parts come out as falsy values and are filtered away. A unit alone makes no line,
  // because the span needs a minimum or a maximum.
  const lines = [
    maker && html`<b>${maker}</b>`,
    cert.range
      ? html`<span title="Phạm vi đo của máy">Phạm vi: ${value(row, 'range')}</span>`
      : (cert.min || cert.max) && span,
    cert.calibRange &&
      html`<span title="Phần thực sự được hiệu chuẩn trên giấy">HC: ${value(row, 'calibRange')}</span>`,
    step && html`<span title="Giá trị độ chia / độ phân giải">Độ chia: ${step} ${cert.scaleUnit || cert.unit}</span>`,
    cert.sealNo && html`<span class="text-secondary">Tem ${cert.sealNo}</span>`,
  ].filter(Boolean)
  return lines.length ? lines.map((one) => html`<div>${one}</div>`) : '—'
}

function result({ cert }: ImportRow) {
  // A missing or unknown result gives a dash without colour.
  const [text, look] = verdicts[cert.calibResult ?? ''] ?? ['—', '']
  // Points without any reading are dropped before counting: of 8 points with one empty, 3 are
  // shown and "4 điểm nữa" is written.
  const points = (cert.results ?? []).filter(({ standard, indicated, error }) => standard || indicated || error)
  return html`<b class=${look}>${text}</b>
    ${cert.uncertainty ? html`<div title="Độ không đảm bảo đo ghi trên giấy">U = ${cert.uncertainty}</div>` : nothing}
    ${points
      .slice(0, 3)
      .map(
        ({ channel, standard, indicated, error, unit }) =>
          html`<div class="small">
            ${channel ? `${channel}: ` : ''}${standard ?? '?'} → ${indicated ?? '?'}${error ? ` (ss ${error})` : ''}
            ${unit}
          </div>`,
      )}
    ${
      points.length > 3
        ? html`<div class="small" title="Chuẩn → chỉ thị · sai số · hiệu chính · ĐKĐBĐ">
            … ${points.length - 3} điểm nữa
          </div>`
        : nothing
    }`
}

/** What the register says of the device, and where the certificate says otherwise. */
function crossCheck(row: ImportRow) {
  const device = _tbTim(row.equipId)
  if (!device) return nothing
  const { cert } = row
  // Speaks up only when both sides have a value; a serial number missing in the register or on the
  // certificate is no contradiction.
  const differs = (one?: string, other?: string) => one && other && textForm(one) !== textForm(other)
  // Looks through the other rows for the same device under another serial number and names the
  // first one found. It depends on all rows, so assigning one can bring a warning to another.
  const twin = rows.find((one) => one !== row && one.equipId === row.equipId && differs(one.cert.serial, cert.serial))
  const warnings = [
    differs(device.serial, cert.serial) && `S/N khác (${device.serial})`,
    differs(device.model, cert.model) && `kiểu khác (${device.model})`,
    twin && `trùng máy với giấy ${twin.cert.certNo} nhưng S/N khác (${twin.cert.serial})`,
  ].filter(Boolean)
  return html`<div class="small text-secondary">
      ${[device.code, [device.brand, device.model].filter(Boolean).join(' · '), device.range].filter(Boolean).join(' — ')}
    </div>
    ${warnings.length ? html`<div class="small text-danger">⚠ ${warnings.join(', ')}</div>` : nothing}`
}

/**
 * `at` is needed just for the spoken labels of a certificate without a number: the first row is
 * then called 1.
 */
function line(row: ImportRow, at: number) {
  const { cert, recorded } = row
  const device = _tbTim(row.equipId)
  // A saved row stays in view, faded and with its fields disabled. The `Set` around the pages
  // writes "3" for a certificate on page 3 alone and "3–4" for one on two pages. Similar codes and
  // the button for a new device are offered while no device is assigned.
  return html`<tr class=${row.applied ? 'opacity-50' : ''}>
    <td>
      <input
        class="form-check-input"
        type="checkbox"
        aria-label="Áp dụng giấy ${cert.certNo ?? at + 1}"
        ?disabled=${row.applied}
        .checked=${row.chosen}
        @change=${({ target }: Event) => {
          row.chosen = (target as HTMLInputElement).checked
          redraw()
        }}
      />
    </td>
    <td>
      <b>${value(row, 'certNo')}</b>
      <div class="small text-secondary">trang ${[...new Set([cert.pageStart, cert.pageEnd])].join('–')}</div>
      ${
        row.applied
          ? html`<span class="k-st ok">đã lưu</span>`
          : recorded
            ? html`<div class="small text-danger text-wrap">
                đã có: ${showDay(recorded.ngay)}, ${nameOfDevice(_tbTim(recorded.equipId) ?? {})}
              </div>`
            : nothing
      }
    </td>
    <td>
      ${value(row, 'deviceName')}<br />${value(row, 'idCode')}${cert.serial ? html`<br />S/N ${value(row, 'serial')}` : nothing}
    </td>
    <td>${features(row)}</td>
    <td>
      ${value(row, 'calibratedAt', showDay(cert.calibratedAt))} → ${value(row, 'calibDueAt', showDay(cert.calibDueAt))}
      <div class="small text-secondary">${cert.certOrg}</div>
    </td>
    <td>${result(row)}</td>
    <td style="min-width:15rem">
      <input
        class="form-control"
        list="calibEquipList"
        placeholder="Gõ mã hoặc tên để tìm…"
        aria-label="Thiết bị của giấy ${cert.certNo ?? at + 1}"
        ?disabled=${row.applied}
        .value=${device ? nameOfDevice(device) : ''}
        @change=${({ target }: Event) => datThietBiTheoChu(row, (target as HTMLInputElement).value)}
      />
      <small>${row.how}</small>
      ${crossCheck(row)}
      ${
        device
          ? nothing
          : html`${nearDevices(cert.idCode, equipment).map(
                ({ device: near, away }) =>
                  html`<button
                    type="button"
                    class="btn btn-sm btn-outline-secondary d-block mt-1"
                    title="Mã trên giấy ${cert.idCode} gần giống mã thiết bị này (lệch ${away} ký tự) — kiểm lại rồi bấm để gán"
                    @click=${() => assign(row, near, 'chọn theo gợi ý mã')}
                  >
                    ↪ Có phải ${near.code}?
                  </button>`,
              )}
              <button
                type="button"
                class="btn btn-sm btn-outline-primary mt-1"
                @click=${() => openNewDevice(cert, file?.name ?? '', (made) => assign(row, made, 'thiết bị vừa lập từ giấy'))}
              >
                ＋ Tạo thiết bị
              </button>`
      }
    </td>
  </tr>`
}

// ---- what comes of it

async function tachChuaGan() {
  // Goes by the missing device alone; whether a row is ticked plays no part.
  const left = rows.filter(({ equipId }) => !equipId)
  if (!left.length || !file) return showToast('Không còn giấy nào chưa gán', 'info')
  // Certificates can share a page, which must not come twice. The comparison is by number, since
  // the default sort would put 10 before 9.
  const pages = [...new Set(left.flatMap(({ cert }) => pagesOf(cert, pageCount)))].sort((a, b) => a - b)
  if (!pages.length) return showToast('Các giấy này không có số trang — không tách được', 'warning')
  try {
    // With three certificates left, "lo1.pdf" becomes "lo1 - chua gan (3 giay).pdf"; a name that
    // is nothing but the ending falls back to "giay".
    const name = `${file.name.replace(/\.pdf$/i, '') || 'giay'} - chua gan (${left.length} giay).pdf`
    saveFile(name, await takePages(await editPdf(file), pages), 'application/pdf')
    showToast(`Đã tách ${left.length} giấy (${pages.length} trang) ra tệp riêng: ${name}`)
  } catch (error) {
    showToast(`Không tách được tệp: ${reasonOf(error)}`, 'error')
  }
}

/**
 * Turns a row into the fields of a device record, without the scan, which `apply` adds after
 * uploading it.
 */
function recordOf({ cert, equipId }: ImportRow): Partial<Omit<DeviceRecord, 'id'>> {
  const device = _tbTim(equipId)
  const cycle = cycleBy(cert, device)
  const ngay = cert.calibratedAt ?? ''
  // The label and not the key, so `ketQua` below can take it over as it is.
  const verdict = verdicts[cert.calibResult ?? '']?.[0]
  const parts = [
    cert.calibRange && `HC: ${cert.calibRange}`,
    cert.sealNo && `Tem ${cert.sealNo}`,
    cert.correction && `Hiệu chính ${cert.correction}`,
    cert.note,
  ]
  // The due date printed on the certificate outweighs the one reckoned from calibration date and
  // cycle; if the date or the cycle is missing too, `hanKeTiep` stays empty. "Không kết luận" is
  // stored as an empty `ketQua`, and any control type other than `kiemdinh` as `hieuchuan`.
  return {
    equipId,
    loai: device?.controlType === 'kiemdinh' ? 'kiemdinh' : 'hieuchuan',
    ngay,
    donVi: cert.certOrg ?? '',
    soGiay: (cert.certNo ?? '').trim(),
    noiDung: parts.filter(Boolean).join(' · '),
    hanKeTiep: cert.calibDueAt || (ngay && cycle ? congThang(ngay, cycle) : ''),
    uValue: parseNumericValue(cert.uncertainty),
    unit: cert.unit || device?.unit || '',
    ketQua: verdict === 'Đạt' || verdict === 'Không đạt' ? verdict : '',
  }
}

/** One record for each certificate, with its own pages; the device's plan follows from all of its records. */
async function apply() {
  // Fixed before the question is asked, so that the number confirmed is the number written.
  const ready = rows.filter(isReady)
  // One certificate without a date stops the whole run before anything is uploaded or written.
  const undated = ready.filter(({ cert }) => !cert.calibratedAt)
  if (undated.length)
    return showToast(
      `${undated.length} giấy không có ngày hiệu chuẩn: bỏ tick rồi nhập tay trong hồ sơ thiết bị`,
      'warning',
    )
  // Overwriting is named in the question; when nothing is overwritten its text stays empty.
  const over = ready.filter(({ recorded }) => recorded).length
  const text = over ? `${over} giấy ghi đè bản ghi cũ.` : ''
  if (!file || !(await ask({ title: `Áp dụng ${ready.length} giấy vào hồ sơ thiết bị?`, text, yes: 'Áp dụng' }))) return
  // Counts finished certificates for both messages: an error at the third of five reports 2/5.
  let saved = 0
  try {
    // Opened once for the whole run; each certificate then takes its own pages from it.
    const source = await editPdf(file)
    // One after the other: the first error ends the loop, and what was saved before keeps its
    // mark.
    for (const row of ready) {
      const { cert, equipId, recorded } = row
      const bytes = await takePages(source, pagesOf(cert, pageCount))
      const scan = new File([bytes], `${cert.certNo || 'giay'}.pdf`, { type: 'application/pdf' })
      // The upload comes first because the record needs its address; if it fails, no record is
      // written for this certificate.
      const { url, ten, duong } = await uploadAttachment(`qlcl/equipmentRecords/${equipId}`, scan)
      const fields = { ...recordOf(row), fileUrl: url, fileName: ten, filePath: duong }
      // With the id of an earlier record that one is changed; without an id a new one is made.
      // Either way the id comes back for the row.
      const id = await changeRecord({ id: recorded?.id, fields })
      // Marked right after each save and not at the end, or a later failure would leave saved rows
      // ready to be written a second time.
      Object.assign(row, { applied: true, chosen: false, recorded: { id, ngay: cert.calibratedAt, equipId } })
      saved++
      redraw()
    }
    showToast(`Đã lưu ${saved} giấy vào hồ sơ thiết bị`)
  } catch (error) {
    showToast(`Đã lưu ${saved}/${ready.length} giấy. Lỗi: ${reasonOf(error)}`, 'error')
  }
  // Runs after a failure as well, since some records may already have been written, and once for
  // the whole run rather than for each certificate.
  await recordsChanged()
}

/**
 * Published under this name so that other code can reach it through `modules`; the declaration
 * below gives that entry its type.
 */
export const QlclCalibImport = { open, tachChuaGan }
publish({ QlclCalibImport })
declare module '#utils/modules' {
  interface Modules {
    QlclCalibImport: typeof QlclCalibImport
  }
}
