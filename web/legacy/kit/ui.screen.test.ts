/*
 * Drives the dialogs, tables, forms, busy marks and overlays of `UI` in a real document and checks
 * what a person would see or get back. Dialogs are opened, clicked through their class names and
 * awaited, and must leave neither a backdrop nor a locked page behind. The other tests write their
 * own markup into the body first, which also clears what an earlier test left there.
 */
import { expect, test, vi } from 'vitest'
import { publish } from '#utils/modules'
import { UI } from './ui'

const click = (query: string) => document.querySelector<HTMLElement>(query)!.click()
const body = () => document.body

// Each row holds a name, the question, the element to click and the expected answer. The question
// is a function so that its dialog opens only when its own test runs.
test.each<[string, () => Promise<unknown>, string, unknown]>([
  ['confirm', () => UI.confirm('Xóa "A"?'), '.confirm-btn', true],
  ['confirm refused', () => UI.confirm('?'), '.cancel-btn', false],
  ['confirm closed', () => UI.confirm('?'), '.modal-close-btn', false],
  ['confirm, a click beside it', () => UI.confirm('?'), '.modal-backdrop', false],
  ['prompt, empty', () => UI.prompt('?'), '.ok-btn', ''],
  ['prompt with a value', () => UI.prompt('?', { defaultValue: ' <b> ' }), '.ok-btn', ' <b> '],
  ['prompt closed', () => UI.prompt('?', { defaultValue: 'x' }), '.modal-close-btn', null],
  ['alert', () => UI.alert('!'), '.modal-close-btn', undefined],
])('%s', async (_, ask, query, answer) => {
  const answered = ask()
  // Checked before any await: the dialog must stand as soon as the call returns.
  expect(body().style.overflow).toBe('hidden')
  click(query)
  expect(await answered).toBe(answer)
  expect([document.querySelector('.modal-backdrop'), body().style.overflow]).toEqual([null, ''])
})

test('a text that is marked from inside the panel to beside it closes nothing', () => {
  const modal = UI.createModal({ title: '<i>', content: '<input>' })
  expect(modal.querySelector('h2')!.textContent).toBe('<i>')
  // The press begins in the field and the click lands on the backdrop, as when marking text ends
  // beside the panel.
  modal.querySelector('input')!.dispatchEvent(new Event('pointerdown', { bubbles: true }))
  modal.click()
  expect(modal.isConnected).toBe(true)
  // The element's own `remove` is replaced by one that also releases the page's scrolling.
  modal.remove()
  expect(body().style.overflow).toBe('')
})

test('tables show values, run rows but not their boxes, and lead to other pages', () => {
  document.body.innerHTML = '<div id="table"></div>'
  const pages = () => [...document.querySelectorAll('#table nav > *')].map(({ textContent }) => textContent).join(' ')
  const [open, turn] = [vi.fn(), vi.fn()]
  publish({ turn })
  // The values cover zero, which must show, null, which becomes a dash, and markup, which must
  // appear as text.
  const data = [
    { id: 'a', n: 0 },
    { id: 'b', n: null },
    { id: 'c', n: '<b>' },
  ]
  const columns = [{ key: 'n', label: 'Số' }]
  const draw = (currentPage: number) =>
    UI.renderTable('table', {
      data,
      columns,
      selectable: true,
      onRowClick: open,
      pagination: { currentPage, totalPages: 10, onPageChange: 'turn' },
    })
  draw(1)
  expect(pages()).toBe('← 1 2 ... 10 →')
  draw(4)
  // Pages 2 and 6 lie two away from 4 and become dots; 7 to 9 vanish.
  expect(pages()).toBe('← 1 ... 3 4 5 ... 10 →')
  draw(5)
  expect(pages()).toBe('← 1 ... 4 5 6 ... 10 →')
  click('#table nav button:last-child')
  expect(turn).toHaveBeenCalledWith(6)

  expect([...document.querySelectorAll('#table td:last-child')].map((cell) => cell.textContent)).toEqual([
    '0',
    '-',
    '<b>',
  ])
  click('.select-all')
  expect(document.querySelectorAll('.row-checkbox:checked')).toHaveLength(3)
  // This is the checkbox of row b; its click bubbles to the row, which must ignore it.
  click('[data-id="b"]')
  expect(open).not.toHaveBeenCalled()
  click('[data-index="2"] td:last-child')
  expect(open).toHaveBeenCalledWith(data[2], 2)
  // Without data the pager is left out too, although three pages are announced.
  UI.renderTable('table', { pagination: { currentPage: 1, totalPages: 3, onPageChange: 'turn' } })
  expect(document.getElementById('table')!.textContent).toBe('📋Không có dữ liệu')
})

test('forms are read and filled by the names of their fields', () => {
  document.body.innerHTML = `<form id="f"><input name="text" value="x"><input type="checkbox" name="on">
    <input type="radio" name="r" value="1"><input type="radio" name="r" value="2">
    <input type="hidden" name="many" value=""><input type="hidden" name="many" value="b"><input type="hidden" name="many" value="c"></form>`
  // Zero empties the text field, the number 2 finds the radio button "2", and a name without a
  // field is passed over.
  UI.setFormData('f', { text: 0, on: true, r: 2, none: 1 })
  expect(UI.getFormData('f')).toEqual({ text: '', on: 'on', r: '2', many: ['', 'b', 'c'] })
  expect(UI.getFormData('none')).toEqual({})
})

test('a button that is told twice to be busy gets its words back; each overlay goes by itself', () => {
  document.body.innerHTML = '<button>Lưu</button>'
  const button = document.querySelector('button')!
  // The second call must not store the spinner as the button's words.
  for (const busy of [true, true]) UI.setButtonLoading(button, busy)
  expect(button.textContent).toContain('Đang xử lý...')
  UI.setButtonLoading(button, false)
  expect([button.textContent, button.disabled]).toEqual(['Lưu', false])
  // An unknown container falls back to the whole page. Both overlays may be made in the same
  // millisecond and share an id, so each must be removed by reference.
  const [first, second] = [UI.showLoading('1'), UI.showLoading('2', 'nowhere')]
  first()
  first()
  expect(document.querySelector('[id^="loading-"]')!.textContent).toBe('2')
  second()
})
