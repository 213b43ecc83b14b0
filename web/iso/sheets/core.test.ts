/*
 * Types texts into cells and works out formulas in workbooks made in memory, and compares both the
 * stored values and the texts shown. The first two tests follow a typed text from `typedCell`
 * through `typeInto` to `shownCell`, and on into a saved workbook that is read again. The last one
 * fills a sheet with formulas whose stored results are wrong, recalculates the whole book, then
 * changes one cell and recalculates only from there. Expected texts are in the Vietnamese manner:
 * a dot parts thousands, a comma decimals, and the day stands before the month.
 */
import { expect, test } from 'vitest'
import { shownCell } from '#utils/papers/cell-format'
import { newWorkbook, readSheets, workbookBytes } from '#utils/papers/excel'
import { recalculate } from './recalculate'
import { isFixed, typedCell, typeInto } from './core'

test('cells keep their kind when somebody types in them', async () => {
  const sheet = (await newWorkbook()).addWorksheet('a')
  const cell = (address: string, value: unknown, numFmt = '') =>
    Object.assign(sheet.getCell(address), { value, numFmt })
  const sum = cell('A3', { formula: 'A1*2', result: 2469 }, '#,##0')
  expect([shownCell(sum), isFixed(sum)]).toEqual(['2.469', true])
  sheet.mergeCells('B1:C1')
  // In a merged area only the first cell, B1, takes what is typed; C1 merely belongs to it.
  expect([isFixed(sheet.getCell('B1')), isFixed(sheet.getCell('C1'))]).toEqual([false, true])
  // One dot before three digits parts thousands ("1.300" is 1300), but before a single digit it is
  // a decimal point ("5.5").
  expect(['1.234,5', '1.300', '31,500', '5.5'].map((typed) => typedCell(typed, 1))).toEqual([1234.5, 1300, 31.5, 5.5])
  // The cell held a text before, so digits typed into it stay a text.
  expect(typedCell('1234', 'SX01')).toBe('1234')
  expect(typedCell('109,5', '')).toBe(109.5) // an empty text is an empty cell
  expect([typedCell('007', null), typedCell('61K-1', null), typedCell(' ', 5)]).toEqual(['007', '61K-1', null])
  expect(typedCell('2/11/2026', null)).toEqual(new Date('2026-11-02T00:00:00Z'))
})

test('a typed day, time or percentage is shown as one, and counts as a number', async () => {
  const book = await newWorkbook()
  const sheet = book.addWorksheet('a')
  // Each row holds the typed text, the format the cell had before, the value it must store and the
  // text it must show. "7:30" is 27,000 of the 86,400 seconds of a day, hence 0.3125.
  const typed = [
    ['7:30', '', 0.3125, '07:30'],
    ['27:30', '[h]:mm', 27.5 / 24, '27:30'],
    ['15%', '', 0.15, '15,00%'],
    ['12,5', '0.0%', 0.125, '12,5%'],
    ['2/11/2026', '', new Date('2026-11-02'), '02/11/2026'],
    ['2/11/2026 7:30', 'm/d/yy "h":mm', new Date('2026-11-02T07:30Z'), '02/11/2026 07:30'],
  ] as const
  typed.forEach(([text, numFmt, value, shown], at) => {
    const cell = sheet.getCell(1, at + 1)
    // The format goes in before the typing, because `typeInto` reads it: "12,5" becomes 0.125 only
    // because the cell already shows percentages.
    cell.numFmt = numFmt
    typeInto(cell, text)
    expect([cell.value, shownCell(cell)]).toEqual([value, shown])
  })
  // Saved and read again, the cells must show the same texts, so the formats have to reach the
  // file too.
  const read = await readSheets(await workbookBytes(book), { shown: true })
  expect(read[0]!.rows).toEqual([typed.map(([, , , shown]) => shown)])
})

test('formulas follow a change, and show nothing where they cannot', async () => {
  const book = await newWorkbook()
  const sheet = book.addWorksheet('a')
  sheet.addRow([2, 3, null, 'x'])
  const formulas = {
    A2: ['A1*$B$1/4', 1.5],
    B2: ['SUM(A1:D1)+A2', 6.5],
    C2: ['IF(A1<>2,"sai","đúng")', 'đúng'],
    D2: ['AVERAGE(A1:C1)', 2.5],
    E2: ['XLOOKUP(A1,B1:C1,B1:C1)', undefined],
    F2: ['F2+1', undefined],
    G2: ['-A1^2+10%', 4.1],
    H2: ["'Khác'!A1", { error: '#REF!' }],
    I2: ['IF(AND(A1<>"",C1<>""),AVERAGE(A1:C1),"")', ''],
    J2: ['IF(AND(A1<>"",B1<>""),AVERAGE(A1:C1),"")', 2.5],
    K2: ['AVERAGE(C1:D1)', { error: '#DIV/0!' }], // no 0, which a limit would be held against
    L2: ['IFERROR(K2,"")&IF(K2>1,"Đạt","Không")', { error: '#DIV/0!' }],
    M2: ['COUNTIF(A1:D1,">=3")+COUNTIF(A1:D1,"X")+COUNTBLANK(A1:D1)', 3],
    N2: ['VLOOKUP(3,A3:B4,2,FALSE)&" "&TEXT(1234.5,"#,##0.00")', 'Kho 1.234,50'],
    O2: ['SUM(D1,A1)*0', 0],
    P2: ['ROUND(1.005,2)+1/3-1/3', 1.01],
    T2: ['COUNTIF(J2:L2,">2")+COUNT(J2:L2)', 2], // though K2 is an error
    U2: ['IF(ISNUMBER(MATCH("y",A1:D1,0)),1,IFERROR(K2,7))', 7],
    V2: ['SUM(J2:K2)', { error: '#DIV/0!' }],
    W2: ['IF(0.1+0.2<=0.3,"Đạt","Không")', 'Đạt'],
    R2: ['D2&" x"', '2,5 x'],
    S2: ['COUNTIF(A2:B2,">=6,5")', 1],
    Q2: ['STDEV(A1:B1)^2', 0.5],
  } as const
  sheet.getCell('A4').value = 3
  sheet.getCell('B4').value = 'Kho'
  // The stored result 99 is wrong for each formula, so one that was not worked out again gives
  // itself away.
  for (const [address, [formula]] of Object.entries(formulas)) sheet.getCell(address).value = { formula, result: 99 }
  recalculate(book)
  const results = Object.entries(formulas).map(([address]) => sheet.getCell(address).result)
  const expected = Object.values(formulas).map(([, result]) =>
    typeof result === 'number' ? (expect.closeTo(result, 9) as number) : result,
  )
  expect(results).toEqual(expected)
  expect(shownCell(sheet.getCell('O2'))).toBe('0')

  // What does not rest on the changed cell keeps the result of the spreadsheet program.
  sheet.getCell('A3').value = { formula: 'XLOOKUP(B1,B1:C1,B1:C1)', result: 7 }
  sheet.getCell('B3').value = { formula: 'A3*2', result: 14 }
  // The formula has no stored result. A5 does not rest on A1, yet B5 adds it up, and must take it
  // for an empty text that counts for nothing: 5 in all.
  sheet.getCell('A5').value = { formula: 'IF(C1="","",C1)' } // as a file brings an empty text
  sheet.getCell('B5').value = { formula: 'SUM(A1,A5)', result: 2 }
  // A2 is now 5*3/4 = 3.75. E2 rests on A1 too but uses a function that is not known here, so its
  // result is undefined rather than out of date.
  sheet.getCell('A1').value = 5
  recalculate(book, sheet.getCell('A1'))
  expect(sheet.getCell('B5').result).toBe(5)
  expect(['A3', 'B3', 'A2', 'E2'].map((address) => sheet.getCell(address).result)).toEqual([7, 14, 3.75, undefined])
})
