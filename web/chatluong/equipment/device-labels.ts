// The label of a device, filled from the register.
import { html } from 'lit-html'
import { EQUIPMENT_RECORDS } from '#records/laboratory-devices'
import { controlPlanOf } from '#chatluong/equipment/core/control-plan'
import { deviceById, deviceChoices } from './equipment'
import { deviceRecords } from './equipment-records'
import { formCodes } from '#chatluong/frame/form-templates'
import { printDeviceLabel } from '#chatluong/samples/sample-labels'
import { formDraft, registerFields } from '#chatluong/register-frame/register-form'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { showDay } from '#utils/dates'
import { onChanged } from '#utils/news'

/**
 * The form, the filling from the register and the print all share this one object, so it is
 * changed in place and never replaced.
 */
const row = { id: '', ten: '', so: '', hieuChuan: '', baoTri: '', phieu: '' }
let hint = ''
/** Somebody has written on the label himself. */
let typed = false
/**
 * Choosing a device clears the mark and fills the label afresh, over anything written before; a
 * change in another field sets the mark, and open then leaves the label alone.
 */
const form = formDraft('nhanTB', row, (field) => {
  typed = field !== 'id'
  if (!typed) void nhanDienTuThietBi()
})

/**
 * 12 gives "12 tháng"; a cycle of 0, null or undefined gives an empty text.
 */
const months = (cycle: number | null | undefined) => (cycle ? `${cycle} tháng` : '')

/**
 * Fills the label in two steps: at once from the register, then, when the records have been read,
 * with the slip number of the latest maintenance that has one.
 */
async function nhanDienTuThietBi() {
  const device = deviceById(row.id)
  if (!device) return
  const { id, name, code, serial, cycleMonths, maintNo } = device
  hint = ''
  // Code "A1" with serial "77" gives "A1 (77)"; if either is missing, no stray space or bracket
  // remains.
  Object.assign(row, {
    ten: name ?? '',
    so: [code, serial && `(${serial})`].filter(Boolean).join(' '),
    hieuChuan: months(cycleMonths),
    baoTri: months(controlPlanOf(device).baotri?.chuKy),
    phieu: maintNo ?? '',
  })
  redraw()
  try {
    const numbered = (await deviceRecords(id)).filter(({ loai, soGiay }) => loai === 'baotri' && soGiay)
    // The dates compare as text, year first, so the last one is the latest; without a numbered
    // maintenance it is undefined.
    const last = numbered.sort((a, b) => (a.ngay < b.ngay ? -1 : 1)).at(-1)
    // Another device may have been chosen during the reading; its label must not get this one's
    // number.
    if (!last || row.id !== id) return
    row.phieu = last.soGiay!
    hint = `Số phiếu của lần bảo trì gần nhất (${showDay(last.ngay)})`
  } catch (error) {
    // The label stays usable with the slip number from the register.
    console.warn(`[${EQUIPMENT_RECORDS}]`, (error as Error).message)
  }
  redraw()
}

function print() {
  if (!row.ten.trim()) return showToast('Vui lòng nhập tên thiết bị', 'error')
  const [, code] = formCodes('TB-DM')
  printDeviceLabel({
    title: 'NHÃN THIẾT BỊ',
    code: ['Phụ lục 1', code],
    rows: [
      ['Tên thiết bị', row.ten],
      ['Số hiệu', row.so],
      ['Chu kỳ hiệu chuẩn', row.hieuChuan],
      ['Chu kỳ bảo trì', row.baoTri],
      ['Số phiếu bảo trì', row.phieu],
    ],
  })
}

/** The device may have had its maintenance since. */
export const open = () => void (typed || nhanDienTuThietBi())
onChanged('deviceRecords', open)

export const view = () =>
  html`${registerFields(form, [
      {
        name: 'id',
        label: 'Thiết bị',
        options: [{ value: '', label: '— chọn thiết bị —' }, ...deviceChoices()],
        width: 'half',
      },
      { name: 'ten', label: 'Tên thiết bị', required: true, width: 'half' },
      { name: 'so', label: 'Số hiệu' },
      { name: 'hieuChuan', label: 'Chu kỳ hiệu chuẩn' },
      { name: 'baoTri', label: 'Chu kỳ bảo trì' },
      { name: 'phieu', label: 'Số phiếu bảo trì', hint },
    ])} <button type="button" class="btn btn-primary mt-3" @click=${print}>🖨 In nhãn</button>`
