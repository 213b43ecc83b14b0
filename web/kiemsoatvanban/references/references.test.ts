/*
 * Checks the text rules behind the citation screens without a DOM: finding citations in a text,
 * matching them to records, finding a passage again, and choosing the clues to search by. All of
 * it works on plain strings and small records, so each case is an input with its exact result.
 */
import { expect, test } from 'vitest'
import { findCitations, matchLaw } from './core/citations'
import { findingClues, flexSearch, regulationClues } from './core/find'

// Each expected entry is the type and the text as cited. The last case holds near misses, a month,
// a date and the word "luật" inside "pháp luật", and must yield nothing.
test.each([
  ['Căn cứ Nghị định số 214/2025/NĐ-CP ngày 04/08/2025;', ['nghidinh Nghị định số 214/2025/NĐ-CP']],
  ['theo 214/2025/NĐ-CP và 4353/QĐ-UBND', ['sohieu 214/2025/NĐ-CP', 'sohieu 4353/QĐ-UBND']],
  [
    'Luật Đấu thầu số 22/2023/QH15, Luật Đất đai năm 2024',
    ['luat Luật Đấu thầu số 22/2023/QH15', 'luat Luật Đất đai năm 2024'],
  ],
  ['Căn cứ Luật Doanh nghiệp và Bộ luật Lao động;', ['luat Luật Doanh nghiệp', 'luat Bộ luật Lao động']],
  ['Thông tư liên tịch 05/2019/TTLT-BCT', ['thongtulientich Thông tư liên tịch 05/2019/TTLT-BCT']],
  ['điểm a khoản 2 Điều 5, theo NĐ 214', ['dieu điểm a khoản 2 Điều 5', 'shortref NĐ 214']],
  ['Tháng 12/2025 đơn vị chấp hành pháp luật, ngày 27/02/2024.', []],
])('%s', (text, expected) => {
  const found = findCitations(text)
  expect(found.map((one) => `${one.type} ${one.text}`)).toEqual(expected)
  // The offsets must cut exactly the cited text out of the input, with an exclusive end.
  for (const one of found) expect(text.slice(one.startIndex, one.endIndex)).toBe(one.text)
})

/**
 * The order matters: two laws share a title, and a citation by title alone gets the first of them.
 */
const laws = [
  { id: 'old', number: '43/2013/QH13', title: 'Luật Đấu thầu' },
  { id: 'new', number: '22/2023/QH15', title: 'Luật Đấu thầu' },
  { id: 'nd', number: '214/2025/NĐ-CP', title: '' },
  { id: 'none', title: 'Luật Đất đai' },
]
test.each([
  ['214/2025/nđ-cp', 'nd'],
  ['214/2025', 'nd'],
  ['Nghị định 214/2025/ND-CP', 'nd'],
  ['Nghị định 214/2025', 'nd'],
  ['Luật Đấu thầu số 22/2023/QH15', 'new'], // another law has the same title
  ['Luật Đấu thầu', 'old'],
  ['Nghị định 14/2025/NĐ-CP', undefined], // not 214
  ['Luật Đấu thầu số 1/2030/QH17', undefined],
  ['Luật Đất đai', undefined], // a record without a number is not found by citations
  ['Điều 5', undefined],
])('%s is the record %s', (cited, id) => expect(matchLaw(cited, laws)?.id).toBe(id))

test('a passage is found whatever its blanks are, in its own letter case', () => {
  const text = 'Theo quy định tại Điều 5.'
  // "Theo " takes five letters and the passage twelve, hence 5 to 17, although the wanted text has
  // more blanks.
  expect(flexSearch(text, 'quy  định\n tại')).toEqual({ pos: 5, end: 17 })
  // The end follows the text, not the wanted passage: the double blank makes six letters, from 2
  // to 8.
  expect(flexSearch('x ở  đây', 'ở đây')).toEqual({ pos: 2, end: 8 })
  // Other letter case, a passage that runs past the end of the text, and an empty one are not
  // found.
  expect([flexSearch(text, 'Quy định tại'), flexSearch(text, 'Điều 5. Thêm'), flexSearch(text, '')]).toEqual([
    null,
    null,
    null,
  ])
})

test('what a finding is looked up by, the surest clue first', () => {
  const item = {
    regulation: 'Nghị định 214/2025/NĐ-CP',
    article: 'Điều 12 khoản 3',
    quote: 'mua sắm trực tiếp',
    detail: 'Văn bản ghi “phòng Hành chính tự chọn nhà thầu” là sai.',
  }
  expect(regulationClues(item, 'do phòng Hành chính tự chọn nhà thầu')).toEqual([
    '214/2025/NĐ-CP',
    '214/2025',
    'Điều 12',
    'mua sắm trực tiếp',
  ])
  const detail = 'Ghi rằng phòng Hành chính tự chọn nhà thầu'
  // With no other clue, words of the detail that also stand in the text serve: "Ghi rằng" is
  // passed over, and the clue is a run of six words.
  expect(regulationClues({ detail }, 'do phòng Hành chính tự chọn nhà thầu')).toEqual(['phòng Hành chính tự chọn nhà'])
  // Here the quote leads and the law's number comes last, the reverse of the order for a
  // regulation. The passage in the detail loses its quotation marks.
  expect(findingClues(item)).toEqual([
    'mua sắm trực tiếp',
    'phòng Hành chính tự chọn nhà thầu',
    'Điều 12',
    '214/2025/NĐ-CP',
    '214/2025',
  ])
})
