import { execFileSync } from 'node:child_process'
import { expect, test } from 'vitest'

test.each([
  ['tank refused', 'backend/eudr/rules/tanks.ts'],
  ['purchase refused', 'backend/hosomuasam/rules/procurement.ts'],
  ['sample field', 'web/records/laboratory-samples.ts'],
])('whoever looks for "%s" finds its home first', (words, home) => {
  const found = execFileSync(process.execPath, ['tools/where.js', ...words.split(' ')], { encoding: 'utf8' })
  expect(found.split('\n')[0]).toBe(home)
})
