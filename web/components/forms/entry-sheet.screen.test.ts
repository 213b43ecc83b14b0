/*
 * Drives sheets through the events a person would cause: fields are filled, keys pressed and cells
 * pasted, then focus, shown text and unsaved edits are compared. The helpers find fields by their
 * `aria-label`. `show` gets the id of an element that the test has put into the page before, and
 * `drawNow` comes before checks of what only a new drawing brings.
 */
import { html, nothing, render } from 'lit-html'
import { expect, test } from 'vitest'
import { entrySheet, rowKeys, sheetKeys } from './entry-sheet'
import { dateField } from '#components/fields/date-field'
import { pasteCells } from '#components/fields/sheet-keys'
import { forget } from '#components/page/drawing'
import { drawNow, show } from '#components/screens'

const at = (label: string) => document.querySelector<HTMLInputElement>(`[aria-label="${label}"]`)!
const here = () => document.activeElement?.getAttribute('aria-label') ?? document.activeElement?.id
const press = (key: string, shiftKey = false) =>
  document.activeElement!.dispatchEvent(
    new KeyboardEvent('keydown', { key, shiftKey, bubbles: true, cancelable: true }),
  )
/**
 * `shapeTime` masks only with the caret at the end, hence the selection. With `leave` false there
 * is no `change`, so times are not completed nor numbers rounded: the cell is still being typed
 * in.
 */
function type(label: string, text: string, leave = true) {
  at(label).value = text
  at(label).setSelectionRange(text.length, text.length)
  at(label).dispatchEvent(new Event('input', { bubbles: true }))
  if (leave) at(label).dispatchEvent(new Event('change', { bubbles: true }))
}

test('a time that reads otherwise than it was typed is marked until its cell was left twice', () => {
  document.body.innerHTML = '<div id="sheet"></div>'
  const sheet = entrySheet()
  show(
    'sheet',
    () =>
      html`<table>
        <tr>
          ${sheet.cell('1', 'time', '', { kind: 'time', label: 'time' })}
        </tr>
      </table>`,
  )
  const keys = (text: string) => {
    at('time').value = ''
    at('time').focus()
    // Key by key, because the mask works on its own last result: a slip found early lasts while
    // the text goes on from it.
    for (const key of text) type('time', at('time').value + key, false)
    // Text set by a script fires no `change` of its own. It must come before `blur`, where
    // `showSlip` reads the finished time.
    at('time').dispatchEvent(new Event('change', { bubbles: true }))
    at('time').blur()
    drawNow()
    return [at('time').value, at('time').dataset.slip]
  }
  // '7:05' is no slip although a 0 was added: `noteSlip` takes 705 and 0705 for the same digits.
  expect(['0730', '7:05', '9'].map(keys)).toEqual([
    ['07:30', undefined],
    ['07:05', undefined],
    ['09:00', undefined],
  ])
  expect(keys('1175').slice(1)).toEqual(['shown'])
  expect(keys('2400')).toEqual(['20:00', 'shown'])
  // The first leaving turned the slip from 'typed' to 'shown'; the second finds 'shown' and
  // removes it.
  at('time').focus()
  at('time').blur()
  expect(at('time').dataset.slip).toBeUndefined()
  forget('sheet')
})

test('keys move between the cells that can be filled; typed cells stay until they are saved', () => {
  document.body.innerHTML = '<div id="sheet"></div>'
  const rows = [1, 2, 3].map((id) => ({ id: String(id), time: '06:05', drc: 30 as number | null }))
  const sheet = entrySheet()
  show(
    'sheet',
    () =>
      html`<table @keydown=${sheetKeys}>
        ${rows.map(
          ({ id, time, drc }) =>
            html`<tr>
              <th>${id}</th>
              ${sheet.cell(id, 'time', time, { kind: 'time', label: `t${id}`, readonly: id === '2', below: nothing })}
              ${sheet.cell(id, 'drc', drc, { kind: 'number', decimals: 1, label: `d${id}` })}
            </tr>`,
        )}
      </table>`,
  )
  const path = (start: string, ...keys: string[]) => {
    at(start).focus()
    at(start).select()
    // `^` stands for Shift; the comma runs the key first, then reads where the focus went.
    return keys.map((key) => (press(key.replace('^', ''), key.startsWith('^')), here()))
  }
  // t2 is readonly and passed over.
  expect(path('t1', 'Enter', 'Enter', '^Enter')).toEqual(['t3', 't3', 't1'])
  expect(path('t1', 'Tab', 'Tab', 'Tab', 'Tab', 'Tab')).toEqual(['d1', 'd2', 't3', 'd3', 'd3'])
  expect(path('d2', '^Tab', 'ArrowDown', 'ArrowRight', 'ArrowLeft')).toEqual(['d1', 'd2', 't3', 'd2'])

  type('d1', '31,25')
  type('d2', '')
  type('d3', 'abc')
  type('t1', '730', false)
  drawNow()
  expect(['d1', 'd3', 't1'].map((label) => at(label).value)).toEqual(['31,3', 'abc', '07:30'])
  expect([sheet.count, sheet.wrong]).toEqual([4, 1])
  // `cells` drops objects, functions and symbols; the `below: nothing` kept with t1 is a symbol,
  // on which `structuredClone` would throw.
  expect(structuredClone(sheet.cells())).toHaveLength(3) // the device keeps them
  const sent = sheet.changes()
  // Row 3 is missing altogether, as 'abc' was its only edit; the emptied d2 is sent as null.
  expect(Object.fromEntries(sent)).toEqual({ 1: { drc: 31.3, time: '07:30' }, 2: { drc: null } })
  type('d1', '32') // meanwhile
  Object.assign(rows[0]!, { time: '07:30', drc: 31.3 })
  // The time and the null equal what was sent and are let go. d1 holds 32 against the sent 31.3,
  // so it stays, with 31,3 as the text it was last saved with.
  sheet.saved(sent)
  expect(Object.fromEntries(sheet.changes())).toEqual({ 1: { drc: 32 } })
  forget('sheet')
})

test('Enter leads from the last row to the next table and the save button; copied cells fill the sheet', () => {
  const sheet = entrySheet()
  const table = (...rows: string[]) =>
    html`<table @keydown=${sheetKeys} class="k-sheet">
      ${rows.map(
        (id) =>
          html`<tr>
            ${['a', 'b'].map((column) => sheet.cell(id, column, null, { kind: 'number', label: column + id }))}
          </tr>`,
      )}
    </table>`
  document.body.innerHTML = '<main id="sheet"></main>'
  show(
    'sheet',
    () => html`${table('1', '2')} ${table('3', '4')}<button class="btn btn-primary" id="save">💾 Lưu</button>`,
  )
  at('a1').focus()
  expect(['Enter', 'Enter', 'Enter', 'Enter'].map((key) => (press(key), here()))).toEqual(['a2', 'a3', 'a4', 'save'])

  const clipboardData = { getData: (type: string) => (type === 'text' ? '10\t1.200\r\n11\tx\r\n12\t3\r\n' : '') }
  const paste = Object.assign(new Event('paste', { bubbles: true, cancelable: true }), { clipboardData })
  at('a1').dispatchEvent(paste)
  expect(paste.defaultPrevented).toBe(true)
  // '1.200' is read with the dot as decimal sign, giving 1,2. The third copied row has no place in
  // a table of two and does not run on into a3.
  expect(['a1', 'b1', 'a2', 'b2', 'a3'].map((label) => at(label).value)).toEqual(['10', '1,2', '11', 'x', ''])
  expect([sheet.count, sheet.wrong]).toEqual([4, 1])
  forget('sheet')

  // A field for a day takes it as the spreadsheet shows it; a line break inside a cell moves nothing.
  const fields = html`<tr>
    <td><input /></td>
    <td>${dateField({ value: '2026-01-05' })}</td>
  </tr>`
  document.body.innerHTML = '<main></main>'
  render(
    html`<table>
      ${fields} ${fields}
    </table>`,
    document.querySelector('main')!,
  )
  const days = { getData: (type: string) => (type === 'text' ? '"a\nb"\t25/12/2026\nc\tsau Tết' : '') }
  const copied = Object.assign(new Event('paste', { bubbles: true, cancelable: true }), { clipboardData: days })
  const inputs = [...document.querySelectorAll('input')]
  inputs[0]!.addEventListener('paste', (event) => pasteCells(event))
  inputs[0]!.dispatchEvent(copied)
  // 'sau Tết' is no day, so the second date keeps 2026-01-05. `slice(1)` leaves the first cell,
  // the one with the line break, out of the comparison.
  expect(
    inputs
      .map(({ value }) => value)
      .filter(Boolean)
      .slice(1),
  ).toEqual(['2026-12-25', 'c', '2026-01-05'])

  document.body.innerHTML = '<input inputmode="decimal" value="7">' // a single field takes no two cells
  const again = Object.assign(new Event('paste', { bubbles: true, cancelable: true }), { clipboardData })
  document.querySelector('input')!.dispatchEvent(again)
  // Cancelled although nothing is filled, so the browser does not insert the raw text either.
  expect([again.defaultPrevented, document.querySelector('input')!.value]).toEqual([true, '7'])
})

test('fields with ids: rows that are hidden or have none are passed over', () => {
  document.body.innerHTML = `<table><tr><td><input id="n_1"></td></tr><tr hidden><td><input id="n_2"></td></tr>
    <tr><td><input id="other"></td></tr><tr><td><input id="n_4"></td></tr></table>`
  const keys = rowKeys('n_')
  const go = (key: string) => {
    const field = document.activeElement as HTMLElement
    keys(new KeyboardEvent('keydown', { key, cancelable: true }), field)
    return here()
  }
  document.getElementById('n_1')!.focus()
  // Only n_1 and n_4 can be reached; at either end the focus stays where it is.
  expect(['ArrowUp', 'Enter', 'ArrowDown', 'ArrowUp'].map(go)).toEqual(['n_1', 'n_4', 'n_4', 'n_1'])
})

test('half a date is marked, and not saved as an emptied one', () => {
  const sheet = entrySheet()
  document.body.innerHTML = '<div id="sheet"></div>'
  show(
    'sheet',
    () =>
      html`<table>
        ${sheet.cell('1', 'day', '2026-12-30', { kind: 'date', label: 'day' })}
      </table>`,
  )
  type('day', '05/1')
  drawNow()
  // An empty text is no error and would be sent as '', so the unfinished '05/1' must reach the
  // edit as text. There it fails `isDay` and is held back from `changes`.
  expect([sheet.wrong, sheet.changes().size, at('day').getAttribute('aria-invalid')]).toEqual([1, 0, 'true'])
  type('day', '5/12/26')
  expect(Object.fromEntries(sheet.changes())).toEqual({ 1: { day: '2026-12-05' } })
  forget('sheet')
})
