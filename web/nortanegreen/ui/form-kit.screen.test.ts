/*
 * Drives the form dialogs through the page as a person would: it fills fields by their ids, clicks
 * or presses keys, and reads the messages and marks that appear. One form goes through several
 * failed saves before a good one, so each step starts from what the last left in the fields. The
 * other tests cover how confirmations and plain dialogs end, and how quantities, times and CSV
 * text are written.
 */
import { html } from 'lit-html'
import { expect, test, vi } from 'vitest'
import { type FormValues, forms, type FormField } from './form-kit'
import { tools } from './tools'

const $ = <Found extends HTMLElement = HTMLInputElement>(selector: string) => document.querySelector<Found>(selector)!
/**
 * False means that a listener called `preventDefault`. The event must be cancelable for that, and
 * must bubble to reach the listener on the dialog.
 */
const enter = (selector: string) =>
  $(selector).dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }))
const message = () => $('.k-problem')?.textContent.trim()
/**
 * Saving is asynchronous, so this waits for the message and for the button to be enabled again;
 * the next click then starts a new save.
 */
async function saveInVain(why: string) {
  $('#bm-luu').click()
  await vi.waitFor(() => expect([message(), $('#bm-luu').disabled]).toEqual([`✕ ${why}`, false]))
}

const fields: FormField[] = [
  { ma: 'ma', nhan: 'Mã', batBuoc: true, kiemTra: (value) => value === 'A' && 'Đã có' },
  { ma: 'sl', nhan: 'Sản lượng', kieu: 'number', batBuoc: true, kiemTra: (value) => +value < 0 && 'Không âm' },
  { ma: 'diem', nhan: 'Điểm', kieu: 'cham', batBuoc: true },
  {
    ma: 'loai',
    nhan: 'Loại',
    kieu: 'select',
    chon: [
      { gt: null, nhan: '—' },
      { gt: 1, nhan: 'Một' },
    ],
    giaTri: 1,
  },
  { ma: 'ghi_chu', nhan: 'Ghi chú', kieu: 'textarea' },
]

test('a form asks for required values first, then numbers, then its own checks, and keeps what a failed save held', async () => {
  // Only the first call fails; later ones resolve.
  const luu = vi.fn<(values: FormValues) => Promise<void>>().mockRejectedValueOnce(new Error('Mất mạng'))
  const saved = forms.moForm({
    tieuDe: 'Sản phẩm',
    truong: fields,
    duoiForm: html`<table>
      <tr>
        <td><input id="o" /></td>
      </tr>
    </table>`,
    kiemTra: ({ ghi_chu }) => ghi_chu === 'x' && 'Ghi chú quá ngắn',
    luu,
  })
  const wrong = () => [...document.querySelectorAll('.loi-truong')].map((line) => line.textContent)
  await saveInVain('Còn 3 trường chưa hợp lệ')
  expect(wrong()).toEqual(['Bắt buộc nhập', 'Bắt buộc nhập', 'Bắt buộc nhập'])
  $('#f-ma').value = 'A'
  // Not a number, so the field's own check is not asked: `+value < 0` would let NaN pass.
  $('#f-sl').value = 'nhiều'
  $('[name="diem"][value="4"]').checked = true
  await saveInVain('Còn 2 trường chưa hợp lệ')
  expect(wrong()).toEqual(['Đã có', 'Phải là số'])
  $('#f-ma').value = ' B '
  $('#f-sl').value = '-1,5'
  await saveInVain('Còn 1 trường chưa hợp lệ')
  expect(wrong()).toEqual(['Không âm'])
  $('#f-sl').value = '1,5'
  // The check of the whole form runs only once no field is wrong, so its message comes without any
  // marked field.
  $('#f-ghi_chu').value = 'x'
  await saveInVain('Ghi chú quá ngắn')
  expect(wrong()).toEqual([])
  $('#f-ghi_chu').value = ''
  expect(enter('#o')).toBe(false) // in a table it goes on, and sends nothing
  expect(luu).not.toHaveBeenCalled()

  await saveInVain('Mất mạng')
  expect($('#f-ma').value).toBe(' B ')
  // The second click comes while the first save is still under way and must not save twice.
  // `slice(1)` below skips the failed call and finds just one more, with ' B ' trimmed, the
  // select's 1 as text and the empty note as null.
  $('#bm-luu').click()
  $('#bm-luu').click()
  expect(await saved).toBe(true)
  expect(luu.mock.calls.slice(1)).toEqual([[{ ma: 'B', sl: 1.5, diem: 4, loai: '1', ghi_chu: null }]])
  expect($('#lop-phu')).toBeNull()
})

test('Esc does not agree, and frees what a dialog holds', async () => {
  const khiDong = vi.fn()
  const escape = () => document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))
  const left = forms.xacNhan('Xóa', 'Xóa thật?')
  escape()
  expect(await left).toBe(false)
  // A string is shown as text, tags included; only a template becomes markup.
  forms.mo({ tieuDe: 'Tệp', than: '<b>a</b>', khiDong })
  expect($('.modal-body').textContent.trim()).toBe('<b>a</b>')
  escape()
  escape()
  expect(khiDong).toHaveBeenCalledOnce()
  const sure = forms.xacNhan('Xóa', 'Xóa thật?')
  $('#xn-ok').click()
  expect(await sure).toBe(true)
})

test('quantities are read as people and spreadsheets write them, and written so that they are read again', () => {
  const read = ['1.234,5', '1,234.5', '1.234', '0,125', ' ', null, 'mười'].map(tools.docSo)
  expect(read).toEqual([1234.5, 1234.5, 1234, 0.125, null, null, NaN])
  // 1.234 is the hard case: written with a point it would be read back as 1234.
  for (const value of [0, 12, 1234, 1.234, 0.125, 1234.567]) expect(tools.docSo(tools.amountText(value))).toBe(value)
  expect(tools.ngay('2025-12-31 22:50:00')).toBe('01/01/2026 05:50')
  const csv = tools.sangCSV(
    [{ a: 'Mủ "tạp"', b: 1.5 }],
    [
      { nhan: 'A', lay: ({ a }) => a },
      { nhan: 'B', lay: ({ b }) => b },
    ],
  )
  expect(csv).toBe('\uFEFF"A","B"\r\n"Mủ ""tạp""","1.5"')
})
