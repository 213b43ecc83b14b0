// The certificates of a bundle with their devices, and above them what somebody has to look at.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { live } from 'lit-html/directives/live.js'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { unlessTyped } from '#components/fields/unless-typed'
import { nearDevices, type ReadCertificate, textForm } from '#chatluong/equipment/core/scanned-certificates'
import { deviceById, devicesInOrder, nameOfDevice } from '#chatluong/equipment/equipment'
import { equipment } from '#chatluong/frame/page'
import { showDay } from '#utils/dates'
import type { ScanBatch } from './certificate-reading'
import { faultsIn, type ImportRow, isOpen, missingFields, planAfter, verdictLooks } from './certificate-rows'

/**
 * What the view needs to draw itself. The list is readonly but its rows are not: ticks and
 * corrections are written straight into a row, and `changed` is called afterwards so that the
 * owner can react. A device is not set here; `assign`, `choose` and `create` pass the place of the
 * row in `rows` and leave it to the owner.
 */
export interface Review {
  rows: readonly ImportRow[]
  batches: readonly ScanBatch[]
  reading: boolean
  /** The file itself could not be read. */
  problem: string
  /** Rows that were not looked up among the recorded certificates. */
  unchecked: boolean
  /** They are being written. */
  closed: boolean
  /** After a tick or a correction. */
  changed: () => void
  /** By what somebody typed. */
  assign: (at: number, text: string) => void
  choose: (at: number, id: string) => void
  create: (at: number) => void
  split: () => Promise<void>
  readAgain: () => Promise<void>
}

/**
 * The fieldset switches off the inputs and buttons inside it at once while the rows are being
 * written. Progress and problems show even without rows; banners and table need at least one.
 */
export const reviewView = (review: Review) =>
  html`<fieldset ?disabled=${review.closed}>
    ${progress(review)} ${review.rows.length ? html`${banners(review)} ${table(review)}` : nothing}
  </fieldset>`

const alert = (look: string, content: unknown) => html`<div class="alert py-2 mb-2 ${look}">${content}</div>`
const quiet = 'btn btn-sm btn-outline-secondary'

function progress({ batches, reading, problem, readAgain }: Review) {
  // Failed batches count as done: with two read and one failed out of five, the bar stands at 3/5.
  // The button to read again appears only once reading has stopped, so two readings cannot be
  // started over each other from here.
  const done = batches.filter(({ state }) => state !== 'waiting').length
  const failed = batches.filter(({ state }) => state === 'failed')
  return html`${
    reading
      ? html`<p role="status">
            <span class="spinner-border spinner-border-sm"></span> Đang đọc… ${done}/${batches.length || '?'} đợt
          </p>
          <progress class="w-100" max=${batches.length || 1} value=${done}></progress>`
      : nothing
  }
  ${problem ? alert('alert-danger', problem) : nothing}
  ${
    failed.length
      ? alert(
          'alert-danger',
          html`⚠️ <b>${failed.length} đợt chưa đọc được</b> — giấy ở các trang đó chưa có trong danh sách.
            ${reading ? nothing : busyButton(`↻ Đọc lại ${failed.length} đợt`, readAgain, { look: quiet, busy: 'Đang đọc…' })}
            ${failed.map(
              ({ number, pages, problem }) => html`<div>Đợt ${number} (từ trang ${pages[0]! + 1}): ${problem}</div>`,
            )}`,
        )
      : nothing
  }`
}

// ---- banners

function banners({ rows, unchecked, split }: Review) {
  // Rows stored in this session leave this banner, even if they have replaced an older record.
  const double = rows.filter(({ recorded, applied }) => recorded && !applied)
  // How many older records would be overwritten with the ticks as they stand now; it is recounted
  // whenever the view is drawn.
  const over = double.filter(({ chosen }) => chosen).length
  // Ticked or not, a row without a device counts, and this same number is shown on the button that
  // splits them off.
  const left = rows.filter(({ equipId }) => !equipId).length
  return html`${
    unchecked
      ? alert(
          'alert-warning',
          '⚠️ Chưa kiểm tra được giấy nào đã có trong hệ thống (máy chủ không trả lời) — sẽ kiểm tra lại khi bấm Áp dụng.',
        )
      : nothing
  }
  ${
    double.length
      ? alert(
          'alert-danger',
          html`⚠️ <b>${double.length} giấy đã có trong hệ thống</b> (trùng số giấy) — các dòng đó <b>không tick sẵn</b>.
            Tick vào là <b>GHI ĐÈ</b> bản ghi cũ bằng nội dung AI vừa đọc, không tạo thêm bản trùng. Bỏ trống thì giữ
            nguyên bản cũ. ${over ? html`<b>Đang chọn ghi đè ${over} giấy.</b>` : nothing}`,
        )
      : nothing
  }
  ${sharedDevices(rows)}
  ${
    left
      ? alert(
          'alert-warning',
          html`⚠️ ${left} giấy chưa gán được thiết bị (máy chưa có trong danh mục, hoặc tên/mã trên giấy khác danh
            mục).<br />Bấm <b>＋ Tạo thiết bị</b> ngay ở dòng đó để lập máy mới từ chính nội dung giấy rồi gán luôn —
            hoặc tách riêng để xử lý sau:
            ${busyButton(`⤓ Tách ${left} giấy chưa gán ra tệp riêng`, split, { look: quiet, busy: 'Đang tách…' })}
            <div class="small">
              Các giấy đã áp dụng lần này về sau nạp lại cũng không bị nhập trùng — app nhận ra theo số giấy và bỏ tick
              sẵn.
            </div>`,
        )
      : nothing
  }`
}

/** Devices that several certificates name: one for each quantity, or a slip. */
function sharedDevices(rows: readonly ImportRow[]) {
  // Device id to its rows. Only rows that are ticked or already stored take part, so unticking one
  // of two certificates takes their device out of both banners.
  const groups = new Map<string, ImportRow[]>()
  for (const row of rows)
    if (row.equipId && (row.chosen || row.applied)) groups.set(row.equipId, [...(groups.get(row.equipId) ?? []), row])
  // Returning an empty list drops a device with a single certificate, and also an id that
  // `deviceById` does not find.
  const several = [...groups].flatMap(([id, own]) => {
    const device = own.length > 1 && deviceById(id)
    // Keyed by `textForm`, so two spellings with the same form are one serial number, shown as the
    // last row has it. Certificates without a serial number are passed over: two with the same
    // number and one with none give a single entry and no suspicion.
    const serials = new Map(own.flatMap(({ cert: { serial } }) => (serial ? [[textForm(serial), serial]] : [])))
    return device ? [{ device, own, serials: [...serials.values()] }] : []
  })
  // A part of `several`, so a device under suspicion appears in the red banner and in the blue one
  // as well. The blue one takes its days from `planAfter`, given just these rows.
  const wrong = several.filter(({ serials }) => serials.length > 1)
  // Tells the certificates of one device apart: by the code on the paper, else by the number of
  // the certificate, with the calibrated range in brackets where there is one.
  const nameOf = ({ cert }: ImportRow) =>
    `${cert.idCode || `giấy ${cert.certNo || '?'}`}${cert.calibRange ? ` (${cert.calibRange})` : ''}`
  return html`${
    wrong.length
      ? alert(
          'alert-danger',
          html`⚠️ Nghi gán nhầm thiết bị — nhiều giấy về cùng một máy nhưng số sê-ri không giống nhau:
          ${wrong.map(
            ({ device, own, serials }) =>
              html`<div>
                ${nameOfDevice(device)}: ${own.length} giấy nhưng ${serials.length} số sê-ri khác nhau
                (${serials.join(' · ')}) — đây là mấy máy khác nhau, xem lại ô gán của các dòng đó.
              </div>`,
          )}`,
        )
      : nothing
  }
  ${
    several.length
      ? alert(
          'alert-info',
          html`ℹ️ Có thiết bị nhận nhiều giấy (máy đo nhiều đại lượng thì mỗi đại lượng một giấy):
          ${several.map(({ device, own }) => {
            const { from, due } = planAfter(own, device)
            return html`<div>
              ${nameOfDevice(device)}: ${own.length} giấy — ${own.map(nameOf).join(' · ')}; lưu đủ ${own.length} hồ sơ
              riêng, kế hoạch lấy mốc ${showDay(from) || '—'}, hạn ${showDay(due) || '—'} (sớm nhất)
            </div>`
          })}`,
        )
      : nothing
  }`
}

// ---- the rows

const heads = [
  ['Giấy', 18],
  ['Thiết bị trên giấy', 18],
  ['Đặc trưng', 18],
  ['Kết quả', 18],
  ['Gán vào thiết bị', 28],
] as const

function table(review: Review) {
  const { rows } = review
  // Certificates for each device, whether ticked or not. The list of suggestions shows the count,
  // so that somebody sees that a device has been given a certificate before choosing it again.
  const counts = new Map<string, number>()
  for (const { equipId } of rows) if (equipId) counts.set(equipId, (counts.get(equipId) ?? 0) + 1)
  // The value of each option is `nameOfDevice`, the same text that the input of a row shows for
  // its device. What is picked therefore reaches `assign` as that name and not as an id.
  return html`<datalist id="calibEquipList">
      ${devicesInOrder().map((device) => {
        const count = counts.get(device.id)
        return html`<option value=${nameOfDevice(device)}>${count ? `đã gán ${count} giấy trong đợt này` : ''}</option>`
      })}
    </datalist>
    <div class="k-scroll">
      <table class="table k-table k-stack">
        <thead>
          <tr>
            ${heads.map(([text, width]) => html`<th style="width:${width}%">${text}</th>`)}
          </tr>
        </thead>
        <tbody>
          ${rows.map((row, at) => line(review, row, at))}
        </tbody>
      </table>
    </div>`
}

const UNSURE = 'AI không chắc ô này — xin kiểm lại trên giấy'
/**
 * The fields that `marked` may print as they are. The days are left out, as `day` formats them and
 * lets them be corrected.
 */
type TextField = 'certNo' | 'deviceName' | 'idCode' | 'serial' | 'range' | 'calibRange'

/** A value, marked where the reader was not sure. */
const marked = ({ cert }: ImportRow, field: TextField) =>
  cert.uncertainFields?.includes(field)
    ? html`<mark title=${UNSURE}>${cert[field] || '—'}</mark>`
    : html`${cert[field] || '—'}`

/** By the number a certificate is found again: what was not read for certain can be corrected. */
function certificateNumber(row: ImportRow, { changed }: Review) {
  // A number that is not open is plain text. Otherwise the input writes the trimmed number into
  // the certificate itself, and `changed` follows so that what depends on the number can be worked
  // out anew.
  if (!isOpen(row, 'certNo')) return html`<b>${row.cert.certNo}</b>`
  return html`<mark class="d-block" title=${UNSURE}
    ><input
      class="form-control form-control-sm"
      aria-label="Số giấy"
      placeholder="Số giấy"
      .value=${unlessTyped(row.cert.certNo)}
      @change=${({ target }: Event) => {
        row.cert.certNo = (target as HTMLInputElement).value.trim()
        changed()
      }}
  /></mark>`
}

/** The plan of the device follows from these days. */
function day(row: ImportRow, field: 'calibratedAt' | 'calibDueAt', label: string, { changed }: Review) {
  const value = row.cert[field]
  // A day stays open after it has been corrected, so the field does not vanish once its value is
  // good and a slip in the correction can still be mended.
  if (!isOpen(row, field)) return html`<div>${label} ${showDay(value) || '—'}</div>`
  // The day goes into the certificate before `changed` is called; the other way round the owner
  // would still see the old one.
  const change = (typed: string) => {
    row.cert[field] = typed
    changed()
  }
  return html`<div>${label} <mark class="d-block" title=${UNSURE}>${dateField({ value, change, label })}</mark></div>`
}

function features(row: ImportRow) {
  const { cert } = row
  const maker = [cert.brand, cert.model].filter(Boolean).join(' · ')
  // The same order of preference as in the form for a new device, so both show the same step for
  // one certificate.
  const step = cert.d || cert.resolution || cert.e
  // Used only when the certificate gives no range as text: min 0, max 220 and g read `Min 0 Max
  // 220 g`. The check for min or max below keeps a unit from standing there alone.
  const span = [cert.min && `Min ${cert.min}`, cert.max && `Max ${cert.max}`, cert.unit].filter(Boolean).join(' ')
  // Entries that are empty or false are filtered out, so a missing value leaves no blank line;
  // with none left the cell shows a dash.
  const lines = [
    maker && html`<b>${maker}</b>`,
    cert.range
      ? html`<span title="Phạm vi đo của máy">Phạm vi: ${marked(row, 'range')}</span>`
      : (cert.min || cert.max) && span,
    cert.calibRange &&
      html`<span title="Phần thực sự được hiệu chuẩn trên giấy">HC: ${marked(row, 'calibRange')}</span>`,
    step && html`<span title="Giá trị độ chia / độ phân giải">Độ chia: ${step} ${cert.scaleUnit || cert.unit}</span>`,
    cert.sealNo && html`<span class="text-secondary">Tem ${cert.sealNo}</span>`,
  ].filter(Boolean)
  return lines.length ? lines.map((one) => html`<div>${one}</div>`) : '—'
}

function result({ cert }: ImportRow) {
  // A missing verdict is looked up as an empty text; a verdict that has no entry gets a dash and
  // no colour.
  const [text, look] = verdictLooks[cert.calibResult ?? ''] ?? ['—', '']
  // Points without standard, indicated value and error are dropped before counting. Of eight that
  // remain, three are shown and the line below says 5 more.
  const points = (cert.results ?? []).filter(({ standard, indicated, error }) => standard || indicated || error)
  return html`<b class=${look}>${text}</b>
    ${cert.uncertainty ? html`<div title="Độ không đảm bảo đo ghi trên giấy">U = ${cert.uncertainty}</div>` : nothing}
    ${points
      .slice(0, 3)
      .map(
        ({ channel, standard, indicated, error, unit }) =>
          html`<div class="small">
            ${channel ? `${channel}: ` : ''}${standard || '?'} → ${indicated || '?'}${error ? ` (ss ${error})` : ''}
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

/**
 * A value that is missing on either side is no difference; otherwise each certificate without a
 * serial number would raise a warning.
 */
const differs = (one?: string, other?: string) => !!one && !!other && textForm(one) !== textForm(other)

/** What the register says of the device, and where the certificate says otherwise. */
function crossCheck({ rows }: Review, row: ImportRow) {
  // Without a device there is nothing to compare, and `line` shows the offers instead.
  const device = deviceById(row.equipId)
  if (!device) return nothing
  const { cert } = row
  // Finds the first other row with the same device and another serial number. Unlike
  // `sharedDevices` it does not ask whether the rows are ticked, so the hint stands beside a row
  // before anybody chooses it.
  const twin = rows.find((one) => one !== row && one.equipId === row.equipId && differs(one.cert.serial, cert.serial))
  // Each check gives its text or something false, and only the texts are kept. They are hints:
  // nothing here unticks the row or changes its device.
  const warnings = [
    differs(device.serial, cert.serial) && `S/N khác (${device.serial})`,
    differs(device.model, cert.model) && `kiểu khác (${device.model})`,
    twin && `trùng máy với giấy ${twin.cert.certNo || '?'} nhưng S/N khác (${twin.cert.serial})`,
  ].filter(Boolean)
  // Code, then maker and model, then range, so that the device can be compared with the paper
  // without opening the register. Empty parts leave no separator behind.
  const known = [device.code, [device.brand, device.model].filter(Boolean).join(' · '), device.range]
  return html`<div class="small text-secondary">${known.filter(Boolean).join(' — ')}</div>
    ${warnings.length ? html`<div class="small text-danger">⚠ ${warnings.join(', ')}</div>` : nothing}`
}

/** Devices that it may be, and the way to one that the register lacks. */
const offers = ({ choose, create }: Review, { idCode }: ReadCertificate, at: number) =>
  html`${nearDevices(idCode, equipment).map(({ device, away }) =>
    button(html`↪ Có phải ${device.code}?`, () => choose(at, device.id), {
      look: 'btn btn-sm btn-outline-secondary me-1 mt-1',
      title: `Mã trên giấy ${idCode} gần giống mã thiết bị này (lệch ${away} ký tự) — kiểm lại rồi bấm để gán`,
    }),
  )}
  ${button('＋ Tạo thiết bị', () => create(at), { look: 'btn btn-sm btn-outline-primary mt-1' })}`

function state(row: ImportRow) {
  const { applied, recorded, copyOf } = row
  // Comes first because a stored row needs no more warnings; it would otherwise still be reported
  // as recorded or copied.
  if (applied) return html`<span class="k-st ok">đã lưu</span>`
  const missing = missingFields(row)
  // The recorded certificate may belong to a device that is not found in the register; its bare id
  // is then shown in place of the name. Several of these notes can stand together, each for a
  // reason of its own.
  return html`${
    recorded
      ? html`<div class="small text-danger">
          đã có: ${showDay(recorded.ngay)}, ${nameOfDevice(deviceById(recorded.equipId) ?? { code: recorded.equipId })}
        </div>`
      : nothing
  }
  ${copyOf ? html`<div class="small text-danger">giấy này đã nằm ở trang ${copyOf}</div>` : nothing}
  ${missing ? html`<div class="small text-danger">⚠ thiếu ${missing} — gõ theo giấy thì mới áp dụng được</div>` : nothing}
  ${faultsIn(row).map(({ text }) => html`<div class="small text-danger">⚠ ${text} — sửa theo giấy thì mới áp dụng được</div>`)}`
}

const cell = 'align-top text-wrap'

function line(review: Review, row: ImportRow, at: number) {
  const { cert, applied } = row
  // Stays undefined for an empty id and for one that is not found. This decides whether the input
  // is filled with a name and whether near devices and the button for a new one are offered.
  const device = deviceById(row.equipId)
  // Labels the inputs for screen readers: by the number of the certificate, or by its place
  // counted from 1 when it has none.
  const name = cert.certNo || at + 1
  // `live` compares with what the page really shows, so a tick or text changed by hand is put
  // right when the row says otherwise. Typing only fills `row.typed`, which wins over the name of
  // the device even when empty, so a redraw does not bring back a name being deleted; `assign`
  // runs when the input is left or a suggestion taken. Pages 6 and 7 read `6–7`, and a single page
  // is written once.
  return html`<tr class=${applied ? 'opacity-50' : ''}>
    <td class=${cell}>
      <div class="d-flex gap-2">
        <input
          class="form-check-input flex-shrink-0"
          type="checkbox"
          aria-label="Áp dụng giấy ${name}"
          ?disabled=${applied}
          .checked=${live(row.chosen)}
          @change=${({ target }: Event) => {
            row.chosen = (target as HTMLInputElement).checked
            review.changed()
          }}
        />
        <div>
          ${certificateNumber(row, review)}
          <span class="small text-secondary">trang ${[...new Set([cert.pageStart, cert.pageEnd])].join('–')}</span>
          ${day(row, 'calibratedAt', 'Ngày', review)} ${day(row, 'calibDueAt', 'Hạn', review)} ${state(row)}
        </div>
      </div>
    </td>
    <td class=${cell}>
      <div>
        ${marked(row, 'deviceName')}<br />${marked(row, 'idCode')}${cert.serial ? html`<br />S/N ${marked(row, 'serial')}` : nothing}
        <div class="small text-secondary">${cert.certOrg}</div>
      </div>
    </td>
    <td class=${cell}><div>${features(row)}</div></td>
    <td class=${cell}><div>${result(row)}</div></td>
    <td class=${cell}>
      <div class="w-100">
        <input
          class="form-control"
          list="calibEquipList"
          placeholder="Gõ mã hoặc tên để tìm…"
          aria-label="Thiết bị của giấy ${name}"
          ?disabled=${applied}
          .value=${live(row.typed ?? (device ? nameOfDevice(device) : ''))}
          @input=${({ target }: Event) => (row.typed = (target as HTMLInputElement).value)}
          @change=${({ target }: Event) => review.assign(at, (target as HTMLInputElement).value)}
        />
        <div class="small">${row.how}</div>
        ${crossCheck(review, row)} ${device ? nothing : offers(review, cert, at)}
      </div>
    </td>
  </tr>`
}
