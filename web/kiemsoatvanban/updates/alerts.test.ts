/*
 * Holds the checks of the register and the reading of AI answers to exact results, with no
 * database, no AI and no clock. Each case alters one small law and passes it to `quickCheck`,
 * `resolveExpDate` or the readers, with today given as a fixed day. The answers go the way of a
 * real check: text becomes a list through `readList`, and the list becomes findings for a group of
 * laws. The cases sit mostly on the edges, such as the last day that still counts and answers that
 * fit no law.
 */
import { expect, test } from 'vitest'
import type { LegalEntry } from '#kiemsoatvanban/page'
import { quickCheck, resolveExpDate } from './core/alerts'
import { readList } from './core/answers'
import { readFindings, readReverse } from './core/findings'

/**
 * The days in the table count from here: 2026-04-10 is 90 days ahead and still reported,
 * 2026-04-11 is 91 and is not.
 */
const TODAY = '2026-01-10'
/**
 * Without a status the law is treated as in force, so the cases for laws that are out set one.
 */
const law = (more: Partial<LegalEntry>): LegalEntry => ({
  id: 'a',
  number: '1/2020/NĐ-CP',
  hasFullText: false,
  ...more,
})
/**
 * Names a successor in the text alone; no `replacedBy` is set, so it has to be derived.
 */
const summary = 'được thay thế bởi Nghị định 2/2025/NĐ-CP.'

// Each row holds its name, the altered fields, the expected type and the message. An empty type
// means that no alert may come.
test.each<[string, Partial<LegalEntry>, string, string?]>([
  ['ends today', { expiredDate: TODAY }, 'expired_but_active', 'Hết hiệu lực từ 10/01/2026 nhưng status vẫn "active"'],
  ['ends tomorrow', { expiredDate: '2026-01-11' }, 'expiring_soon', 'Sắp hết hiệu lực trong 1 ngày (11/01/2026)'],
  [
    'in 90 days',
    { expiredDate: '10/04/2026', replacedBy: 'x' },
    'expiring_soon',
    'Sắp hết hiệu lực trong 90 ngày (10/04/2026) → thay bởi x',
  ],
  ['in 91 days', { expiredDate: '2026-04-11' }, ''],
  ['no day at all', { expiredDate: 'không rõ' }, ''],
  [
    'replaced as its summary says',
    { summary },
    'missing_expired_date',
    'Có VB thay thế (2/2025/NĐ-CP) nhưng chưa có ngày hết HL → cần kiểm tra',
  ],
  ['that was taken out as wrong', { summary, _replacedByCleared: true }, ''],
  ['replaced and amended', { status: 'replaced', amendedBy: 'x' }, ''],
  [
    'out before its day',
    { status: 'expired', expiredDate: '2027-01-01' },
    'active_but_expired',
    'Ngày hết HL là 01/01/2027 (chưa đến), không có VB thay thế',
  ],
  [
    'out without a reason',
    { status: 'replaced' },
    'active_but_expired',
    'Không có ngày hết HL, không có VB thay thế nhưng status đã "expired"',
  ],
  ['without a number', { number: '', expiredDate: TODAY }, ''],
])('%s', (_, fields, type, message) => {
  // Comparing the whole list also proves that a law gives no second alert.
  const alerts = quickCheck([law(fields)], TODAY)
  expect(alerts.map((alert) => [alert.type, alert.message])).toEqual(type ? [[type, message]] : [])
})

test('a law ends on its own day, or when the next one begins', () => {
  const laws = [law({ number: '2/2025/NĐ-CP', effectiveDate: '01/07/2025' })]
  expect(resolveExpDate(law({ expiredDate: '31/12/2030' }), laws)).toBe('2030-12-31')
  expect(resolveExpDate(law({ summary, expiredDate: 'không rõ' }), laws)).toBe('2025-07-01')
  // With 'bằng' in place of 'bởi' the summary no longer says by whom this law is replaced, so no
  // day may be derived.
  expect(resolveExpDate(law({ summary: summary.replace('bởi', 'bằng') }), laws)).toBe('')
})

test('answers are read among other words, and fit their law or none', () => {
  const group = [law({ replacedBy: '2/2025/NĐ-CP' }), law({ id: 'b', number: '3/2020/NĐ-CP', title: 'Ba' })]
  // The second entry points to place 9 of a group of two and must come back without any `_docId`.
  const list = readList('Kết quả:\n```json\n[{"refIndex":2,"actualStatus":"active"},{"refIndex":9,"number":"7"}]\n```')!
  expect(readReverse(list, group)).toEqual([
    { number: '', actualStatus: 'active', note: '', _docId: 'b', _docTitle: 'Ba', _docNumber: '3/2020/NĐ-CP' },
    { number: '7', actualStatus: '', note: '' },
  ])
  expect(() => readList('không có')).toThrow()
  // The same replacement as in the register but in small letters, which must not count as news.
  const known = { refIndex: 1, newDocs: [{ relation: 'thaythe', number: '2/2025/nđ-cp' }] }
  const news = { refIndex: 2, newDocs: [{ relation: 'suadoi', number: '4/2025/NĐ-CP' }] }
  // The second `news` is dropped: the first answer for a law stands.
  expect(readFindings([known, news, news], group).map(({ needsUpdate }) => needsUpdate)).toEqual([false, true])
  // Place and number disagree here. The number decides, and one that fits no law of the group
  // gives no finding, even though its place would.
  const miscounted = [
    { ...news, refIndex: 1, number: '3/2020/NĐ-CP' },
    { ...news, number: '8/2020/NĐ-CP' },
  ]
  expect(readFindings(miscounted, group).map(({ doc }) => doc.id)).toEqual(['b'])
})
