// The history book of a device: what it is, and everything in its dossier in the order of the days.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { narrow } from '#components/page/narrow'
import { empty, failure, redraw, skeleton } from '#components/screens'
import type { DeviceRecord, LabDevice } from '#records/laboratory-devices'
import { recordKind } from '#chatluong/equipment/core/devices'
import { deviceById, devices, devicesInOrder } from './equipment'
import { deviceRecords } from './equipment-records'
import { loadFormTemplates, templateList } from '#chatluong/frame/form-templates'
import { ensureCalibListLoaded, offeredInstruments } from './instruments'
import { asStoredNow } from '#chatluong/frame/lists'
import { equipment } from '#chatluong/frame/page'
import { formPage } from '#chatluong/frame/paper'
import { showReportPreview } from '#chatluong/frame/preview'
import { busyButton } from '#components/busy-button'
import { reasonOf } from '#utils/reason'
import { selectField } from '#components/fields/select-field'
import { showDay } from '#utils/dates'
import { escapeHtml, safeUrl } from '#utils/html'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'

/** Kept for the life of the page: who comes back finds the same device. */
let lyLichEquipId = ''
/**
 * Undefined while nothing is chosen, while reading and after a failure; `view` tells these apart
 * by `lyLichEquipId` and `problem`.
 */
let lyLichData: { device: Partial<LabDevice>; records: DeviceRecord[] } | undefined
/**
 * Goes before the data in `view`, so it has to be emptied at the start of each reading, or an old
 * failure would hide the new book.
 */
let problem = ''

/**
 * Leaves the page's state alone, so that the screen and the print can both use it. Days are
 * compared as text, oldest first; a record without a day counts as '' and comes before the dated
 * ones, and records of the same day keep the order in which they were read. A device that the
 * register does not have becomes an empty object, whose facts show as dashes while its records are
 * still listed.
 */
async function bookOf(id: string): Promise<NonNullable<typeof lyLichData>> {
  const records = await deviceRecords(id)
  const day = ({ ngay = '' }: Partial<DeviceRecord>) => ngay
  records.sort((a, b) => (day(a) < day(b) ? -1 : day(a) > day(b) ? 1 : 0))
  return { device: deviceById(id) ?? {}, records }
}

/**
 * Without an argument the device in view is read again; the select passes the new id. The old book
 * is cleared and the page redrawn before the reading starts, so the records of one device are not
 * shown under the name of another.
 */
export async function loadLyLich(id = lyLichEquipId) {
  lyLichEquipId = id
  lyLichData = undefined
  problem = ''
  redraw()
  // The empty choice ends here: the redraw above has already put the hint in place of the book.
  if (!id) return
  try {
    const found = await bookOf(id)
    // If A is chosen and then B, the answer for A may come last; without this line it would
    // replace the book of B.
    if (id !== lyLichEquipId) return // meanwhile another one was chosen
    lyLichData = found
  } catch (error) {
    problem = reasonOf(error)
  }
  redraw()
}

/**
 * Drops what is empty together with its separator: a brand without a model stands alone, and with
 * neither the result is '', which the callers show as a dash.
 */
const joined = (...parts: unknown[]) => parts.filter(Boolean).join(' · ')
/**
 * Serves both the screen and the print, which put a dash for any falsy value. That is why the
 * cycle gets its unit only when there is one: 12 becomes "12 tháng", while 0 or nothing stays
 * falsy.
 */
const facts = (device: Partial<LabDevice>): [label: string, value: unknown][] => [
  ['Tên thiết bị', device.name],
  ['Mã / Số hiệu', device.code],
  ['Hãng · Model', joined(device.brand, device.model)],
  ['Số serial', device.serial],
  ['Năm · Nước SX', joined(device.year, device.country)],
  ['Phạm vi đo', device.range],
  ['Nơi sử dụng', device.location],
  ['Chu kỳ', device.cycleMonths && `${device.cycleMonths} tháng`],
]

/**
 * The order is that of the cells in `book` and in `print`. The file column has to stay last,
 * because the print cuts off the last head and has no cell for it.
 */
const heads = ['STT', 'NGÀY', 'LOẠI', 'ĐƠN VỊ / NGƯỜI LÀM', 'NỘI DUNG · KẾT QUẢ', 'TỆP']

/**
 * On a narrow screen the inline columns are left out, so two pairs of label and value are not
 * forced side by side.
 */
function book({ device, records }: NonNullable<typeof lyLichData>) {
  return html`<dl class="k-facts my-3" style=${narrow.matches ? nothing : 'grid-template-columns:auto 1fr auto 1fr'}>
      ${facts(device).map(
        ([label, value]) =>
          html`<dt>${label}</dt>
            <dd>${value || '—'}</dd>`,
      )}
    </dl>
    ${
      records.length
        ? html`<div class="k-scroll">
            <table class="table k-table mb-0">
              <thead>
                <tr>
                  ${heads.map((head) => html`<th>${head}</th>`)}
                </tr>
              </thead>
              <tbody>
                ${records.map(({ ngay, loai, donVi, noiDung, soGiay, ketQua, fileUrl }, at) => {
                  const { ten, mau } = recordKind(loai)
                  return html`<tr>
                    <td>${at + 1}</td>
                    <td>${showDay(ngay)}</td>
                    <td><span class="badge" style="font-size:.875rem;background:${mau}">${ten}</span></td>
                    <td class="k-wrap">${donVi || '—'}</td>
                    <td class="k-wrap">
                      ${noiDung} ${soGiay ? html`<div>Số: ${soGiay}</div>` : nothing}
                      ${ketQua ? html`<div>${ketQua}</div>` : nothing}
                    </td>
                    <td>
                      ${
                        fileUrl
                          ? html`<a href=${safeUrl(fileUrl)} target="_blank" rel="noopener" aria-label="Mở bản quét"
                              >📎</a
                            >`
                          : '—'
                      }
                    </td>
                  </tr>`
                })}
              </tbody>
            </table>
          </div>`
        : empty(
            'Chưa có sự kiện nào trong hồ sơ thiết bị này.',
            html`<p>Ghi nhận hiệu chuẩn, kiểm tra, bảo trì bằng nút <b>📁 Hồ sơ</b> ở danh mục thiết bị.</p>`,
          )
    }`
}

/**
 * The register must be up to date before `bookOf` runs, since that takes the device from it. The
 * records are read anew instead of taken from `lyLichData`, so the paper can hold more than the
 * screen behind it. Templates that are still fresh are not loaded again.
 */
async function print() {
  await Promise.all([asStoredNow(devices), templateList.fresh || loadFormTemplates()])
  const { device, records } = await bookOf(lyLichEquipId)
  // The print is built as a string, where nothing is escaped by itself as it is in the lit
  // templates above. Values go through `escapeHtml`; `look` does not and must stay a fixed class
  // name.
  const cell = (value: unknown, look = '') => `<td class="${look}">${escapeHtml(value)}</td>`
  const card = facts(device).map(([label, value]) => `<b>${label}:</b> ${escapeHtml(value || '—')}`)
  const rows = records.map(({ ngay, loai, donVi, noiDung, soGiay, ketQua }, at) => {
    // Each part is escaped before the joining, so the line breaks between them remain markup. The
    // result goes into its cell directly, because `cell` would escape those breaks.
    const what = [noiDung, soGiay && `Số: ${soGiay}`, ketQua].filter(Boolean).map(escapeHtml).join('<br>')
    return `<tr>${cell(at + 1, 'c')}${cell(showDay(ngay), 'c n')}${cell(recordKind(loai).ten)}${cell(donVi || '—')}<td>${what}</td></tr>`
  })
  showReportPreview(
    formPage({
      title: `Lý lịch ${device.code ?? ''}`,
      code: 'TB-LYLICH',
      heading: 'SỔ LÝ LỊCH THIẾT BỊ',
      body: `<div style="columns:2;margin-bottom:4mm">${card.map((line) => `<div>${line}</div>`).join('')}</div>
<table><thead><tr>${heads
        .slice(0, -1)
        .map((head) => `<th>${head}</th>`)
        .join('')}</tr></thead><tbody>${rows.join('')}</tbody></table>`,
      signs: ['PHÊ DUYỆT', 'NGƯỜI GHI SỔ'],
    }),
  )
}

/** Without a register the calibration list offers its rows. */
const devicesToChoose = () =>
  equipment.length
    ? devicesInOrder().map(({ id, code = '', name = '' }) => ({ value: id, label: `${code} - ${name}` }))
    : offeredInstruments().map(({ id, soHieu = '', tenThietBi = '' }) => ({
        value: id,
        label: `${soHieu} - ${tenThietBi}`,
      }))

/**
 * The calibration list is needed for the select only when the register is empty. It is awaited
 * first, so that the choices are there when the book is drawn.
 */
export async function open() {
  if (!equipment.length) await ensureCalibListLoaded()
  await loadLyLich()
}

/**
 * The order of the cases matters: a failure goes first, then a book that was read, then a chosen
 * device still being read, and last the hint to choose one. The print button comes with the book,
 * so `print` starts with a device chosen.
 */
export function view() {
  return html`<div class="k-bar align-items-end">
      <div class="flex-fill" style="max-width:32rem">
        ${selectField(
          'lyLichEquip',
          'Thiết bị',
          choices(devicesToChoose(), lyLichEquipId, '-- Chọn thiết bị --'),
          loadLyLich,
        )}
      </div>
      ${lyLichData ? busyButton('🖨 In sổ lý lịch', print, { look: 'btn btn-outline-secondary k-push' }) : nothing}
    </div>
    ${
      problem
        ? failure(`Không đọc được hồ sơ: ${problem}`, '', () => void loadLyLich())
        : lyLichData
          ? book(lyLichData)
          : lyLichEquipId
            ? skeleton()
            : html`<p class="text-secondary my-3">Chọn thiết bị để xem sổ lý lịch</p>`
    }`
}

// Called without an argument, so the book in view is read again after a certificate or sheet was
// written; with no device chosen it merely redraws.
onChanged('deviceRecords', () => loadLyLich())

publish({ loadLyLich })
