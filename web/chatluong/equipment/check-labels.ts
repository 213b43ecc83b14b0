// The label of an internal check.
import { html } from 'lit-html'
import { me } from '#utils/me'
import { deviceConformity } from './core/devices'
import { deviceById, deviceChoices } from './equipment'
import { printNhanKTNoiBo } from '#chatluong/samples/sample-labels'
import { peopleNames } from '#chatluong/frame/organisation'
import { formDraft, registerFields } from '#chatluong/register-frame/register-form'
import { today } from '#utils/dates'

/**
 * The day last filled in by the form itself. A differing row.day was changed in the form and is
 * kept.
 */
let proposed = today()
const row = { id: '', name: '', number: '', checker: '', day: proposed, result: 'dat' }
const form = formDraft('nhanKT', row, (field) => {
  // Only a new choice of device fills in the other fields, so a name, number or result edited
  // afterwards stands until the next choice. An id without a device leaves them as they were.
  const device = field === 'id' && deviceById(row.id)
  if (!device) return
  // The label of an unfit device never says "ĐẠT" by what was chosen for the one before it.
  const result = deviceConformity(device) === 'KPH' ? 'khongdat' : 'dat'
  Object.assign(row, { name: device.name ?? '', number: device.code ?? '', result })
})

export function open() {
  row.checker ||= me.name
  const now = today() // the page may have stayed open overnight
  // Compared before proposed moves on: a form left at 14/10 and opened on 15/10 goes to 15/10,
  // while a typed 10/10 stays. With the two steps swapped, yesterday's proposal would look like a
  // typed day.
  if (row.day === proposed) row.day = now
  proposed = now
}

export const view = () =>
  html`${registerFields(form, [
      {
        name: 'id',
        label: 'Thiết bị',
        options: [{ value: '', label: '— chọn thiết bị —' }, ...deviceChoices()],
        width: 'half',
      },
      { name: 'name', label: 'Tên thiết bị', required: true, width: 'half' },
      { name: 'number', label: 'Số hiệu' },
      { name: 'checker', label: 'Người kiểm tra', suggest: peopleNames() },
      { name: 'day', label: 'Ngày kiểm tra', kind: 'date' },
      {
        name: 'result',
        label: 'Kết quả',
        options: [
          { value: 'dat', label: 'Đạt' },
          { value: 'khongdat', label: 'Không đạt' },
        ],
      },
    ])} <button type="button" class="btn btn-primary mt-3" @click=${() => printNhanKTNoiBo(row)}>🖨 In nhãn</button>`
