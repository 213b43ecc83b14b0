/*
 * Runs the search script in a Node process of its own and checks which paths it prints first. It
 * searches the repository's real files by paths relative to the working directory, so the tests
 * must start at the root, and rewording a file's first lines can change a result.
 */
import { execFileSync } from 'node:child_process'
import { expect, test } from 'vitest'

/**
 * A path begins its line while the text under it is indented, so a word character in front picks
 * out the paths, best first.
 */
const found = (words: string) =>
  execFileSync(process.execPath, ['tools/where.js', ...words.split(' ')], { encoding: 'utf8' })
    .split('\n')
    .filter((line) => /^\w/.test(line))

test.each([
  ['tank refused', 'backend/eudr/rules/tanks.ts'],
  ['purchase refused', 'backend/hosomuasam/rules/procurement.ts'],
  ['sample field', 'web/records/laboratory-samples.ts'],
])('whoever looks for "%s" finds its home first', (words, home) => {
  expect(found(words)[0]).toBe(home)
})

test.each([
  ['hợp đồng', 'web/eudr/orders/contract-table.ts'],
  ['duyệt đơn', 'web/vpp/approval/unit-head.ts'],
  ['nhiệt độ sấy', 'web/sanxuat/drying/drying-table.ts'],
  ['hiệu chuẩn thiết bị', 'web/chatluong/equipment/equipment-table.ts'],
])('whoever asks for "%s" finds its home among the first', (words, home) => {
  expect(found(words).slice(0, 5)).toContain(home)
})
