import '#profile/printed-page'
import { render } from 'lit-html'
import { expect, test } from 'vitest'
import { table, type PlainColumn } from './plain-table'
import { forget } from '#components/page/drawing'
import { drawNow, show } from '#components/screens'
import { unroll } from './unroll'

const lots = Array.from({ length: 200 }, (_, at) => ({ id: `L${at}`, kg: 10.5, note: at ? '' : 'Kho 1' }))
const columns: PlainColumn<(typeof lots)[number]>[] = [
  { label: 'Mã lô', show: ({ id }) => id },
  { label: 'KL (kg)', number: true, show: ({ kg }) => kg, sum: ({ kg }) => kg, phone: 'first' },
  { label: 'Vị trí', show: ({ note }) => note },
]

test('a card names its figure by the unit, and empty values not at all; the foot sums all rows', () => {
  const box = document.createElement('div')
  render(table({ columns, rows: lots.slice(0, 2), all: lots, count: 'lô' }), box)
  const labels = [...box.querySelectorAll('td')].map((cell) => cell.dataset.label)
  expect(labels).toEqual([undefined, 'kg', 'Vị trí', undefined, 'kg', undefined])
  expect([...box.querySelectorAll('tfoot th')].map((cell) => cell.textContent)).toEqual(['200 lô', '2.100', ''])
  expect(box.querySelector('td.k-num')!.textContent).toBe('10,5')
})

test('a list is drawn as far as somebody scrolls or asks for a row, and whole on paper', () => {
  document.body.innerHTML = '<div id="list"></div><main hidden><div class="k-paper"></div></main>'
  const behind = document.querySelector('.k-paper')! // a form in another tab, which keeps its layout
  Object.defineProperty(behind, 'offsetWidth', { value: 900 })
  const more = unroll()
  show('list', () => table({ columns, rows: lots, more }))
  const drawn = () => document.querySelectorAll('tbody td:first-child:not([colspan])').length
  expect(drawn()).toBe(15)
  more.reach(40)
  drawNow()
  expect(document.querySelector('tbody')!.textContent).toContain('L40')
  dispatchEvent(new Event('beforeprint'))
  expect(drawn()).toBe(200)
  expect(document.documentElement.style.getPropertyValue('--k-foot')).toMatch(/^"in lúc \d\d\/\d\d\/\d{4} \d\d:\d\d"$/)
  dispatchEvent(new Event('afterprint'))
  forget('list')
})
