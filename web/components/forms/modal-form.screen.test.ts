import { expect, test, vi } from 'vitest'
import { unsavedChecks } from '#utils/page/leaving'
import { ModalForm } from './modal-form'
import { drawNow } from '#components/screens'

const input = (key: string) => document.querySelector<HTMLInputElement>(`#f_${key}`)!
const problem = (key: string) => document.querySelector(`#f_${key}_error`)!.textContent!.trim()
function type(key: string, text: string) {
  input(key).value = text
  for (const kind of ['input', 'change']) input(key).dispatchEvent(new Event(kind, { bubbles: true }))
}
async function save() {
  document.querySelector('form')!.dispatchEvent(new Event('submit', { bubbles: true, cancelable: true }))
  await new Promise((done) => setTimeout(done))
  drawNow()
}

test('a record opens, is checked, survives a failed save and is handed over whole', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const toasts: string[] = []
  vi.stubGlobal('showToast', (message: string) => toasts.push(message))
  const onSave = vi.fn().mockRejectedValueOnce(new Error('offline'))
  const validate = vi.fn((value: number) => value % 2 === 0 || 'Phải là số chẵn')
  const form = ModalForm.create('f', {
    titleConfig: { create: 'Thêm phiếu', edit: ({ id }) => `Sửa phiếu ${id}` },
    fields: [
      { key: 'code', label: 'Mã', required: true },
      { key: 'day', label: 'Ngày', type: 'date' },
      { key: 'kg', label: 'Khối lượng', type: 'number', decimals: 1, amount: true },
      { key: 'count', label: 'Số bành', type: 'number', required: true, min: 10, validate },
      { key: 'start', label: 'Bắt đầu', type: 'time' },
      { key: 'ok', label: 'Đạt', type: 'checkbox', required: true },
      { key: 'owner', type: 'hidden' },
    ],
    onSave,
  })
  // 01:30 on 5 January in Vietnam; a weight with more decimals than are shown.
  const record = { id: 'x', code: 'P1', day: new Date('2026-01-04T18:30:00Z'), kg: 1234.567, owner: 'u1' }
  form.open(record)
  expect(document.querySelector('.modal-title')!.textContent).toBe('Sửa phiếu x')
  expect([input('day').value, input('kg').value]).toEqual(['2026-01-05', '1.234,6'])
  for (const holds of unsavedChecks) if (holds()) unsavedChecks.delete(holds) // another file's tests have typed something
  const mayReload = () => dispatchEvent(new Event('beforeunload', { cancelable: true }))
  expect(mayReload()).toBe(true)

  type('code', '')
  await save()
  expect([problem('code'), problem('count'), problem('ok')]).toEqual(['✕ Mã là bắt buộc', '✕ Số bành là bắt buộc', ''])
  expect(document.activeElement).toBe(input('code'))
  expect(validate).not.toHaveBeenCalled()

  type('code', 'P2')
  type('start', '7')
  type('kg', '1.500')
  expect([input('start').value, input('kg').value]).toEqual(['07:00', '1.500,0'])
  type('kg', '1.234,6')
  type('start', '605')
  type('count', '7')
  await save()
  expect(problem('count')).toBe('✕ Giá trị tối thiểu: 10')
  type('count', '11')
  await save()
  expect(problem('count')).toBe('✕ Phải là số chẵn')

  type('count', '12')
  await save()
  expect(toasts.at(-1)).toBe('Lỗi lưu dữ liệu: offline') // one of an earlier test may come late
  expect([input('code').value, mayReload()]).toEqual(['P2', false])
  await save()
  const data = { code: 'P2', day: '2026-01-05', kg: 1234.567, count: 12, start: '06:05', ok: false, owner: 'u1' }
  expect(onSave).toHaveBeenLastCalledWith(data, 'x', record)
  expect([input('code'), mayReload()]).toEqual([null, true])
})

test('what an older program stored stays with a save, though no list offers it', async () => {
  const onSave = vi.fn()
  const teams = vi.fn(() => [] as { value: string; label: string }[])
  const form = ModalForm.create('f', {
    titleConfig: { create: 'Thêm', edit: 'Sửa' },
    fields: [
      { key: 'role', label: 'Vai trò', type: 'select', placeholder: '--', options: [{ value: 'admin', label: 'QT' }] },
      { key: 'team', label: 'Tổ', type: 'select', placeholder: '--' },
      { key: 'since', label: 'Từ ngày', type: 'date' },
    ],
    onSave,
  })
  form.setFieldOptions('team', teams)
  const open = async (record: object) => {
    form.open(record)
    await Promise.resolve()
  }
  const record = { id: 'x', role: 'Admin', team: 't1', since: 'tháng 5/2021' }
  await open(record)
  await save()
  expect(onSave).toHaveBeenLastCalledWith({ role: 'Admin', team: 't1', since: 'tháng 5/2021' }, 'x', record)

  // A list that was on its way takes the value over, and drops it when another department is chosen.
  await open(record)
  teams.mockReturnValue([{ value: 't1', label: 'Tổ 1' }])
  drawNow()
  await Promise.resolve()
  expect(document.querySelector('#f_team')!.textContent).toMatch(/^\s*--\s*Tổ 1\s*$/)
  teams.mockReturnValue([{ value: 't2', label: 'Tổ 2' }])
  drawNow()
  await Promise.resolve()
  expect(input('team').value).toBe('')
  // What follows from another field outlives the next drawing, too.
  form.setValue('team', 't2')
  drawNow()
  await Promise.resolve()
  expect(input('team').value).toBe('t2')
  form.close()
})

test('a form that is being saved takes no typing: it closes with what it has sent', async () => {
  let arrive = () => {}
  const onSave = () => new Promise<void>((done) => (arrive = done))
  const titleConfig = { create: 'Thêm phiếu', edit: 'Sửa phiếu' }
  ModalForm.create('f', { titleConfig, fields: [{ key: 'note', label: 'Ghi chú' }], onSave }).open()
  drawNow()
  const takesTyping = () =>
    input('note').dispatchEvent(new InputEvent('beforeinput', { bubbles: true, cancelable: true, data: 'a' }))
  expect(takesTyping()).toBe(true)
  await save()
  expect(takesTyping()).toBe(false)
  arrive()
  await vi.waitFor(() => expect(input('note')).toBeNull())
})
