/*
 * Checks the register's rules on plain records, with no screen or backend: filtering, reading
 * replacements and amendments, finding duplicates and gaps, and merging related documents. Records
 * are built with only the fields a case needs, and results are mostly compared as ids in a row, so
 * the order counts as well. Where a rule depends on the date, the day is passed in and the answers
 * do not change with the calendar.
 */
import { expect, test } from 'vitest'
import type { LegalEntry } from '#kiemsoatvanban/page'
import { findDuplicates, findIncomplete, incompleteLine } from './core/clean-up'
import { mergeRelated, typeByNumber } from './core/edit'
import { filterLaws } from './core/filter'
import { accumulateAmendedBy, allAmending, effectiveReplacement, extractParentDocNumbers } from './core/law'

/**
 * Without `more` a law has an id and no full text; all else is absent, which several cases rely
 * on.
 */
const law = (id: string, more: Partial<LegalEntry> = {}): LegalEntry => ({ id, hasFullText: false, ...more })
const ids = (laws: readonly LegalEntry[]) => laws.map(({ id }) => id).join(' ')

test('the filters tell what ends, what has ended, and what lacks something', () => {
  const summary = 'Được thay thế  bởi Nghị định số 9/2030/NĐ-CP.'
  const laws = [
    law('new', { number: '9/2030/NĐ-CP', title: 'Nghị định mới', issuedBy: 'CP', effectiveDate: '2030-01-01' }),
    law('ahead', { status: 'replaced', expiredDate: '2029-01-01' }),
    law('over', { status: 'expired', expiredDate: '2026-01-10' }),
    law('named', { summary, expiredDate: '31/12/2025', _replacedByCleared: true }),
    law('alone', { status: 'active', expiredDate: '2029-01-01' }),
    law('marked', { status: 'expired' }),
    law('amended', { relatedDocs: [{ relation: 'bosung', number: '1/2020/NĐ-CP' }], issuedBy: 'Không rõ' }),
  ]
  // The day is the very one on which 'over' ends, so that law tests the boundary.
  const shown = (filter: object) =>
    ids(filterLaws(laws, { search: '', status: '', type: '', content: '', ...filter }, '2026-01-10'))
  // 'alone' has an end date in 2029 too, but nothing in it speaks of a replacement, and it is not
  // listed.
  expect(shown({ status: 'expiring' })).toBe('ahead named')
  expect(shown({ status: 'expired' })).toBe('over marked')
  expect(shown({ status: 'amended' })).toBe('amended')
  // 'named' has a successor in its summary, yet is left out because its replacement was cleared.
  expect(shown({ status: 'replaced' })).toBe('ahead')
  // Only 'new' has number, title, issuer and effective date. It has no full text, so that alone
  // does not make a law incomplete.
  expect(shown({ content: 'incomplete' })).toBe('ahead over named alone marked amended')
  // The words are spread over title and number and differ in case from the record.
  expect(shown({ search: 'NGHỊ ĐỊNH MỚI 9/2030' })).toBe('new')
})

test('replacements, amendments and parents are read as the records tell them', () => {
  const summary = 'thay thế bằng Thông tư 5/2025/TT-BTC, từ 2026'
  const relatedDocs = [{ relation: 'thaythet' as const, title: 'Luật mới' }]
  // The three cases show the precedence: related documents win over the summary, and a cleared
  // replacement silences both.
  expect(effectiveReplacement({ summary })).toBe('5/2025/TT-BTC')
  expect(effectiveReplacement({ summary, relatedDocs })).toBe('Luật mới')
  expect(effectiveReplacement({ summary, relatedDocs, _replacedByCleared: true })).toBe('')
  // Numbers differing only in case count as one, and the spelling already recorded stays.
  expect(accumulateAmendedBy({ amendedBy: '12/2019/NĐ-CP' }, '12/2019/nđ-cp, 5/2020/TT-BTC')).toBe(
    '12/2019/NĐ-CP, 5/2020/TT-BTC',
  )
  // A list is accepted as well as a string; blanks and values that are no strings fall away.
  expect(accumulateAmendedBy({}, [' 1/2020/NĐ-CP ', '', 7])).toBe('1/2020/NĐ-CP')
  expect(
    allAmending({ amendedBy: '1/2020/NĐ-CP', relatedDocs: [{ relation: 'suadoi', number: '2/2020/NĐ-CP' }] }),
  ).toBe('1/2020/NĐ-CP, 2/2020/NĐ-CP')
  expect(extractParentDocNumbers('Nghị định sửa đổi, bổ sung một số điều của Nghị định số 15/2018/NĐ-CP')).toEqual([
    '15/2018/NĐ-CP',
  ])
  // A title that merely names a law's number is no amendment, so it yields no parent.
  expect(extractParentDocNumbers('Nghị định về Luật 15/2018/QH14')).toEqual([])
  // Lower case is recognised, and a number without any letters falls back to 'luat'.
  expect(['05/2020/tt-btc', '15/2018/NĐ-CP', '45/2019/QH14', '123/2020/QĐ-TTg', '7'].map(typeByNumber)).toEqual([
    'thongtu',
    'nghidinh',
    'luat',
    'quyetdinh',
    'luat',
  ])
})

test('of records with one number the fullest stays, of equal ones the newest, and the law keeps its end', () => {
  const end = { status: 'expired', expiredDate: '2025-07-01' } as const
  const laws = [
    law('newest', { number: '1/2020/NĐ-CP' }),
    law('equal', { number: '1/2020/nđ-cp ' }),
    law('poor', { number: '2/2020/NĐ-CP', title: 'Nghị định hai', ...end }),
    law('full', { number: '2/2020/NĐ-CP', hasFullText: true }),
    law('replaced', { number: '3/2020/NĐ-CP', replacedBy: '9/2026/NĐ-CP' }),
    law('amended', { number: '3/2020/NĐ-CP', hasFullText: true, status: 'amended' }),
    law('none'),
    law('other'),
  ]
  // The laws stand newest first, so 'newest' wins over 'equal'. 'full' wins by its text although
  // 'poor' has a title, and takes over the end that only 'poor' knew. The two laws without a
  // number form no group.
  const { groups, spare, ends } = findDuplicates(laws)
  const kept = [
    { id: 'full', end },
    { id: 'amended', end: { replacedBy: '9/2026/NĐ-CP' } },
  ]
  expect([groups, ids(spare), ends]).toEqual([3, 'equal poor replaced', kept])

  const unknown = law('u', { title: 'Luật rừng', number: '3/2020/QH14', issuedBy: 'Không rõ', effectiveDate: 'n/a' })
  // One record may stand in several of the four lists.
  expect(findIncomplete([unknown]).map(({ length }) => length)).toEqual([0, 1, 1, 1])
  expect(incompleteLine(unknown)).toBe('- 3/2020/QH14 | Luật rừng  [thiếu: ]')
})

test('related documents of two persons come together', () => {
  const [a, b, c, d] = ['a', 'b', 'c', 'd'].map((title) => ({ title }))
  expect(mergeRelated({ shown: [a!, b!], mine: [a!, d!], stored: [a!, b!, c!] })).toEqual([a, c, d])
})
