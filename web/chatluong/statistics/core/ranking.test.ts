/*
 * Checks that a ranked lot copied as a table carries its numbers as numbers with fixed decimals
 * and its codes as text, in both the plain and the HTML form.
 */
import { expect, test } from 'vitest'
import { emptyLot } from '#chatluong/verdicts/core/evaluate'
import { asSpreadsheet, rankingFigures } from './ranking'

test('copied figures stay numbers with their decimals, and codes stay texts', () => {
  const lot = emptyLot('57', { CB: [0.02, 0.021], PRI_pri: [70] })
  const row = { ...rankingFigures(lot), lot: '57', nm: '1-12', grade: 'SVR 3L', xepLoai: '<A>', xuat: '', kiem: '' }
  const { html, text } = asSpreadsheet([row, row])
  const cells = text.split('\r\n')[1]!.split('\t')
  // Three cells that identify the lot, 22 figures and the class at the end.
  expect(cells).toHaveLength(26)
  // The mean 0.0205 is shown as 0.021, and the indicator without results as dashes.
  expect([...cells.slice(0, 7), cells[25]]).toEqual(['57', '1-12', 'SVR 3L', '0.021', '0.002', '0.021', '-', '<A>'])
  const table = [...html.matchAll(/<td ([^>]+)>([^<]*)/g)].map(([, look, shown]) => `${shown} ${look}`)
  expect(table[0]).toBe(`57 x:num="57" style="mso-number-format:'0'"`)
  expect(table[1]).toBe(`1-12 style="mso-number-format:'\\@'"`)
  expect(table[3]).toBe(`0.021 x:num="0.021" style="mso-number-format:'0\\.000'"`)
  expect(table[6]).toBe(`- style="mso-number-format:'\\@'"`)
  expect(html).toContain('&lt;A&gt;')
})
