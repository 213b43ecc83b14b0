// The register as the controlled form "TB-DM", by types of equipment.
import { showToast } from '#components/toast'
import type { LabDevice } from '#records/laboratory-devices'
import { CONTROL_INTERVALS, intervalOf } from '#chatluong/equipment/core/control-intervals'
import { controlPlanOf } from '#chatluong/equipment/core/control-plan'
import { deviceConformity, sortWithParts, indicatorsOfDevice, declaredFigure } from '#chatluong/equipment/core/devices'
import { loadFormTemplates, templateList } from '#chatluong/frame/form-templates'
import { asStoredNow } from '#chatluong/frame/lists'
import { equipment } from '#chatluong/frame/page'
import { formPage } from '#chatluong/frame/paper'
import { showReportPreview } from '#chatluong/frame/preview'
import { today } from '#utils/dates'
import { escapeHtml } from '#utils/html'
import { devices } from './equipment'

const FORM = 'TB-DM'
/**
 * Heading for devices whose name matches no entry of CONTROL_INTERVALS. It is also a key in the
 * map of groups, so the two uses have to stay the same string.
 */
const UNGROUPED = 'Chưa phân nhóm (không có trong bảng ARL 05)'

/**
 * Makes 18 columns in all: ten single ones, two for the conclusion, four for control and two at
 * the end. `row` has to supply 18 cells, and the group heading spans the same number.
 */
const head = `<thead>
<tr><th rowspan="2">TT</th><th rowspan="2">Tên thiết bị</th><th rowspan="2">Mã số</th><th rowspan="2">Năm SX</th>
<th rowspan="2">Nước SX</th><th rowspan="2">Phạm vi đo</th><th rowspan="2">Độ chia</th><th rowspan="2">Đơn vị</th>
<th rowspan="2">ĐKĐBĐ (U)</th><th rowspan="2">Yêu cầu sử dụng</th><th colspan="2">Kết luận</th><th colspan="4">Kiểm soát</th>
<th rowspan="2">Nơi sử dụng</th><th rowspan="2">Chỉ tiêu sử dụng</th></tr>
<tr><th>PH</th><th>KPH</th><th>KĐ</th><th>HC</th><th>KT</th><th>BT</th></tr></thead>`

/**
 * The order is that of the headings KĐ, HC, KT, BT; changing it here would put the ticks under the
 * wrong kind of control.
 */
const controls = ['kiemdinh', 'hieuchuan', 'kiemtra', 'baotri'] as const

/**
 * An empty number marks a part: its name gets a dash and an indent of 5 mm, and the first column
 * stays blank.
 */
function row(device: LabDevice, number: number | '') {
  const { name, code, year, country, range, resolution, unit, uValue, reqValue, location } = device
  const conformity = deviceConformity(device)
  const plan = controlPlanOf(device)
  // For conformity both ticks can stay empty: a device without enough figures is neither PH nor
  // KPH.
  const tick = (is: unknown) => ({ value: is ? '✓' : '', look: 'c' })
  const cells = [
    { value: number, look: 'c' },
    { value: number ? name : `- ${name}`, look: '', indent: !number },
    { value: code, look: 'c n' },
    { value: year, look: 'c' },
    ...[country, range, resolution, unit].map((value) => ({ value, look: 'c' })),
    ...[uValue, reqValue].map((value) => ({ value: declaredFigure(value), look: 'c' })),
    tick(conformity === 'PH'),
    tick(conformity === 'KPH'),
    ...controls.map((work) => tick(plan[work])),
    { value: location, look: '' },
    {
      value: indicatorsOfDevice(device)
        .map(({ ten }) => ten)
        .join(', '),
      look: '',
    },
  ]
  // Each value is escaped here and nowhere earlier, so cells have to be given plain text. `look`
  // is put in as it is and comes only from the literals above.
  const cell = ({ value, look, indent }: { value: unknown; look: string; indent?: boolean }) =>
    `<td class="${look}"${indent ? ' style="padding-left:5mm"' : ''}>${escapeHtml(value)}</td>`
  return `<tr>${cells.map(cell).join('')}</tr>`
}

/** Parts go with their instrument. */
export function catalogRows(devices: readonly LabDevice[]) {
  // A Map keeps the order of insertion, so the groups print in the order of CONTROL_INTERVALS with
  // the ungrouped devices last.
  const groups = new Map<string, string[]>(
    [...CONTROL_INTERVALS.map(({ equipment: ten }) => ten), UNGROUPED].map((name) => [name, []]),
  )
  // Runs on through all groups. An instrument with two parts followed by another instrument prints
  // as 1, blank, blank, 2.
  let number = 0
  // Carried from one device to the next: a part takes the group of the instrument before it,
  // whatever its own name would match. This relies on sortWithParts putting parts directly after
  // their instrument.
  let group = UNGROUPED
  const numbered = sortWithParts(devices).map((one) => {
    if (!one.con) group = intervalOf(one.e.name)?.equipment ?? UNGROUPED
    return { ...one, group }
  })
  // Numbers are given here and not in the pass above, because they have to follow the printed
  // order of the groups.
  for (const title of groups.keys())
    for (const { e, con } of numbered.filter((one) => one.group === title))
      groups.get(title)!.push(row(e, con ? '' : ++number))
  // Groups without a device are left out, heading included.
  return [...groups]
    .filter(([, rows]) => rows.length)
    .map(
      ([title, rows]) =>
        `<tr style="break-after:avoid"><td colspan="18" class="g">${escapeHtml(title)}</td></tr>${rows.join('')}`,
    )
    .join('')
}

export async function inDanhMucThietBi() {
  // Both must be there before the page is built, and neither depends on the other. Templates that
  // are still fresh are not loaded again.
  await Promise.all([asStoredNow(devices), templateList.fresh || loadFormTemplates()])
  // Devices marked broken are left out of the controlled list, so a register with nothing else
  // ends in the message below.
  const inUse = equipment.filter(({ status }) => status !== 'broken')
  if (!inUse.length) return showToast('Không có dữ liệu', 'warning')
  const year = today().slice(0, 4)
  showReportPreview(
    formPage({
      title: `Danh mục thiết bị ${year}`,
      code: FORM,
      heading: `DANH MỤC THIẾT BỊ CẦN HIỆU CHUẨN, KIỂM ĐỊNH, KIỂM TRA NĂM ${year}`,
      body: `<table>${head}<tbody>${catalogRows(inUse)}</tbody></table>`,
      wide: true,
      signs: ['PHÊ DUYỆT', 'NGƯỜI LẬP'],
    }),
  )
}
