import { html } from 'lit-html'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import type { Declaration } from '#records/declaration'
import { db, doc } from '#utils/db'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { openDialog } from '#components/dialog'
import { numberField, slipFrom } from '#components/fields/number-field'
import { saveForm } from './save-form'
import { forget } from '#components/page/drawing'
import { drawNow, show } from '#components/screens'
import { timeField } from '#components/fields/time-cell'
import { showToast } from '#components/toast'
import { unlessTyped } from '#components/fields/unless-typed'

const field = (id: string) => document.getElementById(id) as HTMLInputElement
const words = (id: string) => field(id).closest('label')!.querySelector('.invalid-feedback')?.textContent ?? ''
function type(id: string, text: string) {
  field(id).value = text
  for (const name of ['input', 'change', 'blur']) field(id).dispatchEvent(new Event(name, { bubbles: name !== 'blur' }))
  drawNow()
}
const button = (name: string) =>
  [...document.querySelectorAll('button')].reverse().find((one) => one.textContent!.includes(name))!
async function press(name: string) {
  button(name).click()
  await new Promise((done) => setTimeout(done))
  drawNow()
}
const toasts: string[] = []
beforeEach(() => {
  document.body.innerHTML = '<div id="page"></div>'
  toasts.length = 0
  vi.stubGlobal('showToast', (text: string) => toasts.push(text))
})
afterEach(() => forget('page'))

test('what cannot be read, or cannot be, is said at its field and stops every save of its form', async () => {
  const saved: unknown[] = []
  const form = { kg: 5 as number | null, share: null as number | null, day: '2026-05-04', time: '06:05' }
  const save = () => saved.push({ ...form })
  const fields = () =>
    html`<label
        >Khối lượng
        ${numberField({ id: 'kg', value: form.kg, usual: [1, 40_000], amount: true, change: (kg) => (form.kg = kg) })}</label
      >
      <label
        >Bụi
        ${numberField({ id: 'share', value: form.share, unit: '%', change: (share) => (form.share = share) })}</label
      >
      <label>${dateField({ id: 'day', value: form.day, max: '2026-12-31', change: (day) => (form.day = day) })}</label>
      <label>${timeField({ id: 'time', value: form.time, change: (time) => (form.time = time) })}</label>`
  show('page', () => html`<section class="card">${fields()} ${busyButton('Lưu phiếu', save)}</section>`)

  for (const [id, wrong, text, good] of [
    ['kg', '4O', 'Không đọc được số này', '40'],
    ['kg', '-40', 'Khối lượng: không dưới 0', '40'],
    ['share', '324', 'Bụi: từ 0 đến 100 %', '0,3'],
    ['day', '04/05/0202', 'Ngày chưa đủ, hoặc lịch không có', '6/5/26'],
    ['day', '2062-05-04', 'Không sau 31/12/2026', '2026-05-06'],
  ] as const) {
    type(id, wrong)
    expect([id, words(id)]).toEqual([id, text])
    await press('Lưu phiếu')
    expect(saved).toEqual([])
    expect(document.activeElement).toBe(field(id))
    type(id, good)
    expect(words(id)).toBe('')
  }
  await press('Lưu phiếu')
  expect(saved).toEqual([{ kg: 40, share: 0.3, day: '2026-05-06', time: '06:05' }])

  type('kg', '185.200')
  await press('Lưu phiếu')
  expect(document.querySelector('[role=alertdialog]')!.textContent).toContain('Khối lượng: 185.200, thường từ 1')
  await press('Xem lại')
  expect(document.activeElement).toBe(field('kg'))
  await press('Lưu phiếu')
  await press('Vẫn lưu')
  await press('Lưu phiếu') // was confirmed
  expect(saved.length).toBe(3)
  // Who corrects what the form itself found odd is not asked again.
  expect(slipFrom('185.200', '18.520', { usual: [1, 40_000], amount: true })).toBeUndefined()
  expect([slipFrom('5', '50', {}), slipFrom('0,029', '0,29', {})?.text]).toEqual([
    undefined,
    'Số này: 0,29, trước là 0,029',
  ])

  openDialog({
    title: 'Phiếu',
    body: () => numberField({ id: 'more', label: 'Số bành', value: 1277 }),
    save: { label: 'Xong', run: save },
  })
  type('more', '-3')
  await press('Xong')
  expect([saved.length, document.querySelector('.k-problem')!.textContent]).toEqual([3, '✕ Số bành: không dưới 0'])
  type('more', '12770')
  await press('Xong')
  expect(document.querySelector('[role=alertdialog]')!.textContent).toContain('Số bành: 12770, trước là 1277')
  await press('Xem lại')
  type('more', '1277')
  await press('Xong')
  expect([saved.length, document.querySelector('.modal')]).toEqual([4, null])
})

test('a form of the page asks before a reload drops what it holds; a failed save speaks beside its button', async () => {
  let stored = 5
  const save = vi.fn(() => void (stored = 7)).mockRejectedValueOnce(new Error('Số phiếu đã có.'))
  const view = () =>
    html`<main class="card">
      ${numberField({ id: 'kg', value: stored })}
      <input id="whole" type="checkbox" .checked=${unlessTyped(false)} />
      ${busyButton('💾 Lưu', save)}
    </main>`
  show('page', view)
  const mayReload = () => dispatchEvent(new Event('beforeunload', { cancelable: true }))
  expect(mayReload()).toBe(true)
  const tick = document.getElementById('whole')!
  tick.click()
  expect(mayReload()).toBe(false)
  tick.click()
  expect(mayReload()).toBe(true)
  type('kg', '7')
  expect(mayReload()).toBe(false)
  await press('Lưu')
  expect([document.querySelector('.k-problem')?.textContent, mayReload()]).toEqual(['✕ Số phiếu đã có.', false])
  await press('Lưu')
  expect([document.querySelector('.k-problem'), mayReload()]).toEqual([null, true])

  // A bar goes with the save: what was said beside its button is said elsewhere.
  let isChanged = true
  const saveBar = () => {
    showToast('Người khác cũng vừa ghi 8.', 'warning')
    isChanged = false
  }
  show('page', () => html`<main>${isChanged && html`<div class="k-save">${busyButton('Lưu', saveBar)}</div>`}</main>`)
  await press('Lưu')
  await vi.waitFor(() => expect(document.getElementById('toasts')?.textContent).toContain('Người khác cũng vừa ghi 8.'))
})

interface Store {
  name?: string
  hectares?: number
  people?: { id: string; kg: number }[]
}
const STORES: Declaration<Store> = {
  name: 'stores',
  holds: { hectares: { is: 'number', label: 'Diện tích', min: 0, max: 9 } },
}

test('a save takes what was changed here, keeps what others changed, and says where both changed the same', async () => {
  const shown: Store = { name: 'A', hectares: 1, people: [{ id: 'x', kg: 1 }] }
  const { documents } = await withBackend({ 'categoryPositions/a': shown })
  const save = (mine: Store) =>
    saveForm({
      at: doc(db, 'categoryPositions', 'a'),
      holds: STORES,
      shown,
      mine,
      stamps: { by: 'me' },
      done: 'Đã lưu',
    })
  documents.set('categoryPositions/a', {
    name: 'B',
    hectares: 2,
    people: [
      { id: 'x', kg: 1 },
      { id: 'y', kg: 2 },
    ],
  })

  expect(await save({ ...shown, people: [{ id: 'x', kg: 5 }] })).toBe(true)
  expect(documents.get('categoryPositions/a')).toEqual({
    name: 'B',
    hectares: 2,
    people: [
      { id: 'x', kg: 5 },
      { id: 'y', kg: 2 },
    ],
    by: 'me',
  })
  await save({ ...shown, hectares: 3 })
  expect(toasts).toEqual(['Đã lưu', expect.stringContaining('người khác cũng vừa ghi: Diện tích 2.')])
  documents.update('categoryPositions/a', { deletedAt: '2026-12-25' })
  await expect(save({ ...shown, name: 'C' })).rejects.toThrow('vừa bị xóa')
  documents.delete('categoryPositions/a')
  await expect(save({ ...shown, name: 'C' })).rejects.toThrow('vừa bị xóa')

  // Settings are there before anybody has stored them; what was changed within a field is said by its own cell.
  document.body.innerHTML += '<label for="plan_number">Số kế hoạch</label><input id="plan_number" />'
  const settings = (number: string) =>
    saveForm<{ plan: { number: string; year: string } }>({
      at: doc(db, 'categoryPositions', 'a'),
      settings: true,
      shown: { plan: { number: '1', year: '2026' } },
      mine: { plan: { number, year: '2026' } },
      idOf: (name) => name.replace('.', '_'),
    })
  await settings('1')
  expect(documents.get('categoryPositions/a')).toEqual({ plan: { number: '1', year: '2026' } })
  documents.set('categoryPositions/a', { plan: { number: '2', year: '2027' } })
  await settings('3')
  expect(documents.get('categoryPositions/a')).toEqual({ plan: { number: '3', year: '2027' } })
  expect(toasts.at(-1)).toContain('người khác cũng vừa ghi: Số kế hoạch “2”.')
})
