/*
 * Puts a table into the page, runs `labelTables` and reads the labels back.
 */
import { expect, test } from 'vitest'
import { labelTables } from './table-labels'

test('cells get the head of their column, past wide cells and their own labels', () => {
  document.body.innerHTML = `<table class="tbl"><thead><tr><th>Mã</th><th>Tên</th><th> Ngày </th></tr></thead><tbody>
    <tr><td colspan="2">a</td><td>b</td></tr><tr><td data-label="">c</td><td>d</td><td>e</td></tr></tbody></table>`
  labelTables()
  const labels = [...document.querySelectorAll('td')].map((cell) => cell.dataset.label)
  // The cell b stands after a colspan of 2, hence 'Ngày'; c keeps its empty label.
  expect(labels).toEqual(['Mã', 'Ngày', '', 'Tên', 'Ngày'])
})
