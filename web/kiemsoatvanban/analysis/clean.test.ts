/*
 * Checks how findings of the AI are tied to the uploaded text and weeded out. `placeQuote` is
 * tried from an exact match down to a mere citation, then the limits of sentence cutting are
 * tested. The rest covers statements about laws that were not sent and findings on other subjects.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { Finding } from '#records/assessments'
import { cleanFindings, extractSentence, findBestQuoteInUpload, openText, placeQuote, strikeUnsent } from './core/clean'

beforeEach(() => void vi.spyOn(console, 'info').mockReturnValue())

/**
 * Keeps the two sentences that can be quoted far apart, so that a match near one does not take in
 * the other.
 */
const filler = 'công ty giao phòng hành chính chuẩn bị hồ sơ và trình lãnh đạo xem xét trước khi ký ban hành. '.repeat(
  3,
)
/**
 * The double blank before "lập" is deliberate: `plan` below has a single one, so blanks must not
 * matter to a match.
 */
const upload = openText(
  `QUY CHẾ MUA SẮM\nĐiều 1. Phòng Hành chính  lập kế hoạch mua sắm hàng năm trình Giám đốc phê duyệt; ${filler}` +
    'Căn cứ Nghị định 24/2024/NĐ-CP về lựa chọn nhà thầu.',
)
const plan = 'Phòng Hành chính lập kế hoạch mua sắm hàng năm trình Giám đốc phê duyệt;'

// Each row needs a looser kind of match than the one before, until only the cited number helps and
// at last nothing does, which gives an empty text.
test.each<[string, Finding, string]>([
  [
    'stands there with other blanks and letters',
    { quote: 'phòng hành chính lập kế\nhoạch' },
    'phòng hành chính lập kế\nhoạch',
  ],
  ['begins there and ends otherwise', { quote: 'Phòng Hành chính lập kế hoạch mua rồi thôi' }, plan],
  ['most of its words stand close together', { quote: 'Kế hoạch năm do Giám đốc duyệt, hành chính trình' }, plan],
  ['three words in a row', { quote: 'xyz trình Giám đốc phê' }, plan],
  [
    'only the regulation is cited',
    { quote: 'abc', regulation: 'Nghị định 24/2024/NĐ-CP' },
    'Căn cứ Nghị định 24/2024/NĐ-CP về lựa chọn nhà thầu.',
  ],
  [
    'no quote, but a cited regulation',
    { regulation: '24/2024/nđ-cp' },
    'Căn cứ Nghị định 24/2024/NĐ-CP về lựa chọn nhà thầu.',
  ],
  ['nothing of it', { quote: 'abc', regulation: 'Luật 1/2020/QH14' }, ''],
])('a quotation: %s', (_, item, expected) => expect(placeQuote(upload, item)).toBe(expected))

test('sentences and windows at their limits', () => {
  const long = openText('a'.repeat(100) + ' bcd ' + 'e'.repeat(300))
  // With no sentence end nearby, the piece is cut to 150 characters and starts ten before the
  // position: nine letters and the blank.
  expect(extractSentence(long, 101)).toHaveLength(150)
  expect(extractSentence(long, 101).startsWith('aaaaaaaaa bcd')).toBe(true)
  expect(findBestQuoteInUpload(openText('mua sắm nhà thầu'), ['thầu', 'sắm'], 1)).toBe(-1)
})

test('what is said of laws that the AI was not given is struck', () => {
  const sent = new Set(['214/2025/nđ-cp'])
  const after = (detail: string, more: Finding = {}) => {
    const item: Finding = { status: 'fail', detail, ...more }
    strikeUnsent(item, sent)
    return [item.status, item.detail]
  }
  const kept = 'Điều 3 Nghị định 214/2025/NĐ-CP yêu cầu ba báo giá.'
  // "14/2025/NĐ-CP" is also the tail of the number that was sent and must not pass for it. Only
  // the clause up to the semicolon is struck.
  expect(after(`Theo 14/2025/NĐ-CP thì khác; ${kept}`)).toEqual(['fail', `Theo ${kept}`])
  expect(after('Xem 214/2025/ND-CP về ba báo giá.')).toEqual(['fail', 'Xem 214/2025/ND-CP về ba báo giá.'])
  // Nothing is left after striking, so a fixed sentence takes its place and the failure is lowered
  // to a warning.
  expect(after('Trái 5/2019/NĐ-CP.')).toEqual(['warning', 'Không tìm thấy điều khoản cụ thể trong CSDL được cung cấp.'])
  // Findings from internal documents are not measured against the laws sent.
  expect(after('Trái 5/2019/NĐ-CP.', { source: 'internal' })).toEqual(['fail', 'Trái 5/2019/NĐ-CP.'])
})

test('findings of other subjects go; a fifth of common words is enough', () => {
  const stays = (detail: string, status: Finding['status'] = 'fail', quote = '') =>
    cleanFindings([{ status, detail, quote }], 'mua sắm hàng hóa', new Set()).length === 1
  expect(stays('sắm alpha beta gamma delta')).toBe(true) // 1 of 5
  // One common word of six is about 0.17, below the fifth that the line above just reaches.
  expect(stays('sắm alpha beta gamma delta epsilon')).toBe(false)
  expect(stays('alpha beta gamma delta', 'missing')).toBe(true)
  // Two words are too few to judge the subject by, so the finding stays.
  expect(stays('alpha beta')).toBe(true)
  expect(stays('alpha beta gamma delta', 'fail', 'mua sắm hàng')).toBe(true) // it quotes the document
  expect(stays('Trái 5/2019/NĐ-CP.')).toBe(true) // its struck detail says why
})
