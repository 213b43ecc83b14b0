/*
 * Plays a person at the keyboard against the searchable select and checks what the box, the list
 * and the owner's state hold afterwards. The select is tried in place of a plain one, in a form
 * with a save button, and in a view that is redrawn. The helpers look up the first `.ss-input` at
 * each call, so every test first fills the body with its own markup and keeps to one box.
 */
import { html } from 'lit-html'
import { expect, test, vi } from 'vitest'
import { busyButton } from '#components/busy-button'
import { forget } from '#components/page/drawing'
import { drawNow, show } from '#components/screens'
import { SearchableSelect, searchSelect } from './select'

const box = () => document.querySelector<HTMLInputElement>('.ss-input')!
const shown = () => [...document.querySelectorAll('.ss-option')].map((row) => row.textContent!.trim())
/**
 * Dispatching runs the listeners at once, so the result tells whether the select took the key.
 * Without `cancelable` it would be false for every key.
 */
const press = (key: string) => {
  const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true })
  box().dispatchEvent(event)
  return event.defaultPrevented
}
function type(text: string) {
  box().focus()
  box().value = text
  box().dispatchEvent(new Event('input', { bubbles: true }))
}

test('takes the place of a plain select, which keeps its value and tells its changes', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  document.body.innerHTML = `<p id="text"></p><select id="team"><option value="">Mọi đội</option>
    <option value="1">Đội 1</option><option value="3">Đội 3</option><option value="31">Tổ đội 31</option></select>`
  const changed = vi.fn()
  const plain = document.querySelector('select')!
  plain.addEventListener('change', () => changed(plain.value))
  // A paragraph and a missing id both give null with a warning, hence the silenced console.
  expect([SearchableSelect.fromSelect('text'), SearchableSelect.fromSelect('none')]).toEqual([null, null])
  SearchableSelect.fromSelect('team')
  expect(box().placeholder).toBe('Mọi đội')

  // Both teams contain "doi 3", but only one has it as its whole text, so Enter takes that one
  // without a highlight.
  type('  DOI 3 ')
  expect(shown()).toEqual(['Đội 3', 'Tổ đội 31'])
  expect(press('Enter')).toBe(true) // no form is sent
  expect([changed.mock.lastCall, box().value]).toEqual([['3'], 'Đội 3'])
  // The highlight starts at -1 and is held within the two rows: up gives 0, down 1, down again
  // still 1, which is team 31.
  type('doi 3')
  press('ArrowUp')
  press('ArrowDown')
  press('ArrowDown')
  press('Enter')
  expect([changed.mock.lastCall, box().value, shown()]).toEqual([['31'], 'Tổ đội 31', []])

  type('xyz')
  expect(document.querySelector('.ss-empty')!.textContent).toBe('Không tìm thấy kết quả')
  press('Escape')
  expect([box().value, plain.value]).toEqual(['Tổ đội 31', '31'])
  type('') // emptied and left: all of them again
  box().dispatchEvent(new Event('blur'))
  expect(changed.mock.lastCall).toEqual([''])
})

test('what was typed counts when the field is left, and a name that is not clear stops the save', async () => {
  document.body.innerHTML = '<div id="page"></div>'
  const items = ['Nguyễn Thị Ca', 'Lê Minh Quản', 'Lê Minh Quân', 'Lê Minh'].map((text) => ({ value: text, text }))
  const state = { to: 'Nguyễn Thị Ca' }
  const sent: string[] = []
  show(
    'page',
    () =>
      html`<form>
        ${searchSelect({ items, value: state.to, choose: (to) => (state.to = to) })}
        ${busyButton('Gửi', () => sent.push(state.to))}
      </form>`,
  )
  const send = async (text: string) => {
    type(text)
    // `click()` from a script moves no focus, so the blur has to be sent by hand.
    box().dispatchEvent(new Event('blur')) // as a press on the button does
    drawNow()
    document.querySelector('button')!.click()
    await Promise.resolve()
    return [sent.at(-1), box().value]
  }
  expect(await send('nguyen')).toEqual(['Nguyễn Thị Ca', 'Nguyễn Thị Ca'])
  expect(await send('le minh')).toEqual(['Lê Minh', 'Lê Minh'])
  // Two names contain "minh q" and neither equals it: the choice is emptied and nothing is sent,
  // so the last entry is still the one before.
  expect(await send('Minh Q')).toEqual(['Lê Minh', 'Minh Q'])
  expect([state.to, document.querySelector('.invalid-feedback')!.textContent]).toEqual([
    '',
    expect.stringContaining('“Minh Q”'),
  ])
  expect(await send('ca')).toEqual(['Nguyễn Thị Ca', 'Nguyễn Thị Ca'])
  // Four tries, three sent; the clear name also took the mark away.
  expect([sent.length, document.querySelector('.invalid-feedback')]).toEqual([3, null])
  forget('page')
})

test('in a view it follows the state, and a redraw does not disturb the search', () => {
  document.body.innerHTML = '<div id="filter"></div>'
  const items = Array.from({ length: 500 }, (_, at) => ({ value: `${at}`, text: `Lô ${at}`, searchText: `L${at}` }))
  const state = { lot: '7' }
  const choose = (value: string) => (state.lot = value)
  show('filter', () => html`${searchSelect({ items, value: state.lot, choose })}`)
  expect(box().value).toBe('Lô 7')
  // Found through `searchText`: L49 and L490 to L499 make 11 rows, and the second is 490. The text
  // "Lô 49" would not match.
  type('l49')
  drawNow()
  expect([box().value, shown().length]).toEqual(['l49', 11])
  document.querySelectorAll<HTMLElement>('.ss-option')[1]!.click()
  expect([state.lot, box().value]).toEqual(['490', 'Lô 490'])
  state.lot = ''
  drawNow()
  expect(box().value).toBe('')
  forget('filter')
})
