/*
 * Checks how pasted spreadsheet rows become goods lines, and how a contractor is put together from
 * a quotation and the book. Rows go in as raw tab-separated text, as the clipboard gives them.
 * Entries of the book start from the empty contractor of `goiMoi`, so a case names just the fields
 * it is about.
 */
import { expect, test } from 'vitest'
import {
  readPastedGoods,
  firmOfPrices,
  unreadableNumbers,
  contractorId,
  contractorFromQuotation,
  accountsToCheck,
  otherNameInQuotation,
} from './contractors'
import { goiMoi } from './package'

test.each<[string, object[]]>([
  ['1\tCáp mạng\tcuộn\t2', [{ ten: 'Cáp mạng', dvt: 'cuộn', sl: 2, vat: '' }]],
  ['12\tcái\t3', [{ ten: '12', dvt: 'cái', sl: 3 }]], // three cells: no running number
  [
    'Máy in\tcái\t1.500\t1.200.000\t\t0\t990.000\t"- Khổ A4\n- In ""hai mặt"""\t8%\r\n\t\t\r\nMực\thộp\t2,5\r\n',
    [
      { ten: 'Máy in', sl: 1500, g: [1_200_000, '', ''], dg: 990_000, yc: '- Khổ A4\n- In "hai mặt"', vat: 8 },
      { ten: 'Mực', sl: 2.5, dg: '', yc: '' },
    ],
  ],
  ['Ống 21" loại\tm\t3\n"A" mới\tm\t4', [{ ten: 'Ống 21" loại' }, { ten: '"A" mới', sl: 4 }]],
  ['\tcái\t3\n \n', []],
  [
    'STT\tTên hàng\tĐVT\tSố lượng\nI\tThiết bị\t\t\n1\tCáp\tm\t2\n\tMáy in\tcái\t3\n\tTổng cộng\t\t5',
    [{ ten: 'Cáp' }, { ten: 'Máy in', sl: 3 }],
  ],
])('pasted rows: %j', (text, lines) => {
  expect(readPastedGoods(text)).toMatchObject(lines)
  expect(readPastedGoods(text)).toHaveLength(lines.length)
})

test('what should be a number and is none is named, not left out', () => {
  // The running number is cut off first, so "1.85O.000" (with a letter O) and "-5" are the second
  // and third price. A negative number counts as unreadable; "A4" stands in the column of
  // requirements and is not looked at.
  expect(unreadableNumbers('1\tMáy in\tcái\t2\t450,000\t1.85O.000\t-5\t\tA4\t8%')).toEqual(['1.85O.000', '-5'])
  expect(readPastedGoods('1\tMáy in\tcái\t2\t450,000')[0]!.g[0]).toBe(450_000)
  expect(unreadableNumbers('Máy in\tcái\t2\t$450.00')).toEqual(['$450.00'])
})

test('cells say how a spreadsheet writes its numbers', () => {
  // Commas group the prices and no price has a dot group, so "1,250" is 1250. The dotted price two
  // cases below turns this round, and the same cell is 1.25.
  const [tin] = readPastedGoods('Tôn\tm²\t1,250\t185,000 ₫\t190,000\t')
  expect(tin).toMatchObject({ sl: 1250, g: [185_000, 190_000, ''] })
  expect(readPastedGoods('Thép\ttấn\t2.125\t18,500,000')[0]).toMatchObject({ sl: 2.125, g: [18_500_000, '', ''] })
  expect(readPastedGoods('Phân\ttấn\t1,250\t8.500.000 đ')[0]).toMatchObject({ sl: 1.25, g: [8_500_000, '', ''] })
})

test('the book wins for the names, the quotation for the details; what only the quotation says is to be checked', () => {
  const entry = { ...goiMoi(undefined).ncc, id: '39', ten: 'CÔNG TY AN PHÁT', ten_thuong: 'Công ty An Phát' }
  const book = [{ ...entry, mst: '39 00', dd_xh: 'Bà', dc: 'cũ', nh: 'ACB' }]
  const quoted = { ten: 'Cty An Phat', ncc: { mst: '3900', dc: 'mới', tk: '123' } }
  // '39 00' and '3900' are one code, so the entry is found although the names differ. `dc` differs
  // but is in the book, too; `tk` is missing there and has to be checked.
  expect(contractorFromQuotation(quoted, book)).toEqual({
    ncc: {
      ten: 'CÔNG TY AN PHÁT',
      ten_thuong: 'Công ty An Phát',
      dc: 'mới',
      mst: '3900',
      dt: '',
      dd: '',
      dd_xh: 'Bà',
      cv: 'Giám đốc',
      tk: '123',
      nh: 'ACB',
    },
    canKiem: ['tk'],
  })
  expect(contractorFromQuotation({ ten: 'CÔNG TY TNHH BÌNH MINH' }, book).ncc.ten_thuong).toBe('Công ty TNHH Bình Minh')
})

test('prices that one firm quoted are not another one’s', () => {
  const line = { ten: 'Máy in', dvt: 'cái', sl: 1, g: [100, 120, ''], dg: 100 }
  const bao_gia = [{ ten: 'An Phát', ncc: { mst: '0301' } }, { ten: 'Hòa Phú' }, { ten: '' }]
  const whose = (dg: number | '', ten: string, mst = '') =>
    firmOfPrices({ items: [{ ...line, dg }], bao_gia }, { ten, mst })
  // At 100 the line equals the first quotation alone. At 95 it equals none, and without a price
  // nothing counts as taken over.
  expect([whose(100, 'HÒA PHÚ'), whose(100, 'CÔNG TY AN PHÁT'), whose(95, 'HÒA PHÚ'), whose('', 'HÒA PHÚ')]).toEqual(['An Phát', '', '', '']) // prettier-ignore
  expect(whose(100, 'SAO MAI', '0301'), 'renamed since').toBe('')
  const called = (ten: string, mst: string) =>
    otherNameInQuotation({ ncc: { ...goiMoi(undefined).ncc, ten, mst }, bao_gia })
  expect([called('SAO MAI', '0301'), called('CÔNG TY AN PHÁT', '0301'), called('SAO MAI', '')]).toEqual(['An Phát', '', '']) // prettier-ignore
})

test('a firm does not get the account of its namesake', () => {
  const entry = { ...goiMoi(undefined).ncc, ten: 'CÔNG TY MINH TÂM' }
  const book = ['39', '03'].map((mst) => ({ ...entry, id: mst, mst, tk: `of ${mst}` }))
  const accountOf = (mst: string, among = book) =>
    contractorFromQuotation({ ten: 'Công ty Minh Tâm', ncc: { mst } }, among).ncc.tk
  // '55' must not fall back on the name, because both entries have a code of their own. Without a
  // code two namesakes are ambiguous; with one entry left the name is enough.
  expect([accountOf('03'), accountOf('55'), accountOf(''), accountOf('', book.slice(1))]).toEqual(['of 03', '', '', 'of 03']) // prettier-ignore
})

test('an account that somebody else put into the book is checked unless the quotation names it, too', () => {
  const entry = {
    ...goiMoi(undefined).ncc,
    id: '39',
    ten: 'AN PHÁT',
    mst: '3900',
    tk: '0101 22',
    nh: 'ACB',
    sua_boi: 'an',
  }
  const quotation = (tk: string) => ({ ten: 'An Phát', ncc: { mst: '3900', tk } })
  expect(accountsToCheck(entry, [quotation('')], 'binh')).toEqual(['tk', 'nh'])
  // Spaces and hyphens do not count: '0101 22' and '0101-22' are the same account.
  expect(accountsToCheck(entry, [quotation('0101-22')], 'binh')).toEqual([])
  expect(accountsToCheck(entry, [], 'an')).toEqual([])
  expect(contractorFromQuotation(quotation('999'), [entry], 'binh')).toMatchObject({
    ncc: { tk: '999' },
    canKiem: ['tk', 'nh'],
  })
})

test('only a tax code becomes a document of the book', () => {
  // A code has to begin with a digit, so '-' and '../x' both give ''.
  expect(['3900 1234', '0301-001', 'a/b', '../x', '-', ''].map(contractorId)).toEqual(['39001234', '0301-001', '', '', '', '']) // prettier-ignore
})
