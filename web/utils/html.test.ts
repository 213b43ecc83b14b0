import { expect, test } from 'vitest'
import { escapeHtml, safeUrl } from './html'

test('markup is shown, not run', () => {
  expect(escapeHtml(`<a href="x" id='y'>&`)).toBe('&lt;a href=&quot;x&quot; id=&#39;y&#39;&gt;&amp;')
  expect(escapeHtml(null)).toBe('')
})

test.each([
  ['https://a.example/?q="x"', 'https://a.example/?q=%22x%22'],
  ["./o'clock", './o%27clock'],
  ['DATA:image/png;base64,AA', 'DATA:image/png;base64,AA'],
  ['java\nscript:alert(1)', '#'],
  ['data:text/html,x', '#'],
  ['', '#'],
])('the address %s becomes %s', (address, safe) => expect(safeUrl(address)).toBe(safe))
