/*
 * Checks the rules of the core functions on small texts, from finding a passage and placing edits
 * to reading answers and forming batches, and then runs `composeEdits` on top of them. Most of it
 * needs no backend: the calls to the AI are replaced by a function that hands out prepared answers
 * in order. The last test goes through `askAi` instead. Many expectations are exact offsets or
 * finding numbers, so a changed sample text shifts them.
 */
import { expect, test, vi } from 'vitest'
import { askAi } from '#backend/outside/ai'
import '#backend/kiemsoatvanban/functions/document-corrections'
import type { Edit } from '#records/document-revisions'
import { wholeObjectsOf, docKetQuaTuChinh } from './core/answer'
import { apDungSua } from './core/apply'
import { chiaLoTuChinh, chonDiemCanSua, dungDanhSachTuChinh } from './core/findings'
import { sharedEnds, timViTri } from './core/locate'
import { vanBanSauSua } from './core/segments'
import { composeEdits } from './run'

/**
 * The kind comes last because most cases are replacements. Placing does not look at `items`, so
 * the same number does for all.
 */
const edit = (find: string, replace: string, kind = 'replace'): Edit => ({
  items: [1],
  kind,
  find,
  replace,
  reason: '',
})

test('a passage is found though its blanks, quotes and dashes were typed another way', () => {
  // The no-break space, curly quotes, double line feed and en dashes are what the folded search
  // must bridge. In the second row the passage shrinks to one with single blanks; its last
  // character maps to place 24, so the end is 25.
  const text = ' Điều 1.\u00a0 “Hạn”\n\nlà 30–40 ngày là 30–40'
  for (const [passage, start, end, soLan] of [
    ['là 30–40', 17, 25, 2],
    ['"Hạn" là  30-40 ', 10, 25, 1],
    ['aa', -1, -1, 0],
    ['  ', -1, -1, 0],
  ] as const)
    expect(timViTri(text, passage), passage).toEqual(start < 0 ? null : { start, end, soLan })
  // Occurrences may overlap: "aa" stands at 0 and at 1 in "aaa".
  expect(timViTri('aaa', 'aa')?.soLan).toBe(2)
})

test('a heading is corrected where it stands, not in the table of contents', () => {
  // Three shapes of entry: title, tab, page; an own number and dots before the page; and a title
  // that has no heading of its own further down.
  const contents = 'Điều 5. Nộp mủ\t12\n\n1.\tHiệu lực ........ 13\n\nMáy in\t20\n\n'
  const regulation = `${contents}Điều 5. Nộp mủ\n\nTheo hợp đồng.\n\nHiệu lực\n\nMáy in mới`
  // The second spelling has two blanks and so takes the folded search, while the first is found as
  // it stands. Each counts once, since the entry in the contents is left out.
  for (const heading of ['Điều 5. Nộp mủ', 'Điều 5.  Nộp mủ', 'Hiệu lực'])
    expect(timViTri(regulation, heading)).toMatchObject({
      start: regulation.lastIndexOf(heading.replace('  ', ' ')),
      soLan: 1,
    })
  // "Máy in mới" is no line made of the passage alone, so nothing shows that it is a heading: the
  // first place is kept and both are counted.
  expect(timViTri(regulation, 'Máy in')).toMatchObject({ start: regulation.indexOf('Máy in'), soLan: 2 })
})

// The curly quotes rule out an exact match, so the whole text has to be folded. The time limit
// fails a folding whose cost grows with the square of the length.
test('a long document is looked through at once', () => {
  const text = 'Đơn vị lập kế hoạch, trình duyệt và lưu hồ sơ.\n\n'.repeat(8000)
  expect(timViTri(`${text}Hết “hạn”.`, 'Hết "hạn".')?.start).toBe(text.length)
}, 2000)

// In the first row five characters agree, but the fifth is the blank before "5", so the start
// steps back to 4 and the blank is replaced along with the number. In the last row the old text
// ends where the two part, which counts as a word's end.
test('only the words that differ are replaced', () => {
  for (const [before, after, dau, cuoi] of [
    ['Điều 5 khoản 2', 'Điều 6 khoản 2', 4, 8],
    ['hạn 30 ngày.', 'hạn 15 ngày.', 3, 6],
    ['abc', 'abc def', 3, 0],
  ] as const)
    expect(sharedEnds(before, after), after).toEqual({ dau, cuoi })
})

test('edits are placed, or say why not', () => {
  const text = 'Hạn nộp là 30 ngày. Công ty báo cáo. Công ty lưu hồ sơ.'
  // The third edit carries a list number that the text lacks; it is found once the marker is taken
  // off both sides. The two insertions share one place and both stand, in the given order, since
  // an empty span does not cover its own end.
  const edits = [
    edit('30 ngày. Công ty báo', '15 ngày. Công ty gửi'),
    edit('Công ty', 'Nhà máy'), // collides with the first
    edit('2.1. lưu hồ sơ', '2.1. giữ hồ sơ'),
    edit('hồ sơ', ' gốc', 'insert_after'),
    edit('hồ sơ', ' 5 năm', 'insert_after'),
    edit('không có', 'x'),
    edit('Hạn nộp', 'Hạn nộp'),
    edit('Hạn nộp', 'Thời hạn nộp'),
  ]
  // The last edit is left out by its choice, so it appears neither among the applied nor among the
  // refused, though its passage exists.
  const { doan, daAp, loi, canhBao } = apDungSua(text, edits, [...Array(7).fill(true), false])
  expect(vanBanSauSua(doan)).toBe('Hạn nộp là 15 ngày. Công ty gửi cáo. Công ty giữ hồ sơ gốc 5 năm.')
  expect(daAp).toEqual([0, 2, 3, 4])
  // `sua` counts from 0 and the message from 1: "chỗ sửa 1" is the edit with index 0.
  expect(loi).toEqual([
    { sua: 1, lyDo: 'Chồng lên chỗ sửa 1 — bỏ chọn một trong hai' },
    { sua: 5, lyDo: 'Không tìm thấy đoạn gốc trong văn bản (AI chép sai nguyên văn)' },
    { sua: 6, lyDo: 'Nội dung mới giống hệt nội dung cũ' },
  ])
  // The warning is noted before collisions are looked for, so the second edit has one although it
  // is refused.
  expect(canhBao).toEqual([{ sua: 1, lyDo: 'Đoạn gốc xuất hiện 2 lần — đã sửa ở chỗ ĐẦU TIÊN, cần xem lại' }])
  // Kept and deleted pieces joined must give back the input, character for character.
  expect(
    doan
      .filter(({ loai }) => loai !== 'them')
      .map((each) => each.text)
      .join(''),
  ).toBe(text)
})

test('an answer is read from its fence, with loose values, and as far as it came', () => {
  const answer =
    '```json\n{"edits":[{"items":3,"kind":"sửa","find":"a}","replace":"b"},{"items":["2",0,-1],"kind":"delete","find":"c","replace":"d"},{"find":" "}],"notDone":[{"why":"w"}]}\n```'
  // A bare number becomes a list, "2" a number, and 0 and -1 are dropped. An unknown kind counts
  // as a replacement, a deletion loses its new text, and an edit with a blank passage disappears.
  const edits = [
    { items: [3], kind: 'replace', find: 'a}', replace: 'b', reason: '' },
    { items: [2], kind: 'delete', find: 'c', replace: '', reason: '' },
  ]
  expect(docKetQuaTuChinh(answer)).toEqual({ edits, notDone: [{ item: 0, why: 'w' }], biCat: false })
  // The cut falls right after the third edit's `"find":`, so the two whole edits before it survive
  // and the answer is marked as cut off.
  expect(docKetQuaTuChinh(answer.slice(0, answer.indexOf('{"find":" "') + 8))).toEqual({
    edits,
    notDone: [],
    biCat: true,
  })
  // An unreadable object is skipped without losing the next one, a brace inside a string closes
  // nothing, and the array under another key is not read.
  expect(wholeObjectsOf('{"edits": [{"a":1},{oops},{"b":"\\"}"}], "x":[{"c":1}]', 'edits')).toEqual([
    { a: 1 },
    { b: '"}' },
  ])
  // Two failures are told apart: no JSON at all, and JSON that stops before its first whole
  // object.
  expect(() => docKetQuaTuChinh('Xin lỗi')).toThrow('AI không trả về JSON')
  expect(() => docKetQuaTuChinh('{"edits":[')).toThrow('cụt')
})

/**
 * The quotes run against the numbers: of two findings, 1 quotes "đoạn 2." and 2 quotes "đoạn 1.".
 * The full stop keeps "đoạn 1" from matching inside "đoạn 10".
 */
const findings = (count: number) =>
  chonDiemCanSua(
    Array.from({ length: count }, (_, at) => ({ status: 'fail', regulation: 'Luật', quote: `đoạn ${count - at}.` })),
  )
const text = Array.from({ length: 40 }, (_, at) => `đoạn ${at}.`).join(' ')

test('findings keep their numbers, and come in even batches along the text', () => {
  // The passed item and the null still take up numbers 1 and 3.
  expect(
    chonDiemCanSua([{ status: 'pass' }, { status: 'fail' }, null, { status: 'missing' }]).map(({ stt }) => stt),
  ).toEqual([2, 4])
  // 25 findings at 12 a batch need three batches, and 25 / 3 rounded up is 9: hence 9, 9 and 7,
  // not 12, 12 and 1.
  for (const [count, sizes] of [
    [12, [12]],
    [13, [7, 6]],
    [25, [9, 9, 7]],
    [37, [10, 10, 10, 7]],
  ] as const)
    expect(chiaLoTuChinh(text, findings(count), 12).map((batch) => batch.length)).toEqual(sizes)
  // Finding 9 quotes what the text lacks and goes last, though it is given first.
  const [first, second] = chiaLoTuChinh(text, [{ stt: 9, item: { quote: 'lạ' } }, ...findings(2)], 2)
  expect([first, second].map((batch) => batch!.map(({ stt }) => stt))).toEqual([[2, 1], [9]])
  expect(
    dungDanhSachTuChinh([{ stt: 4, item: { status: 'missing', article: 'Điều 1', quote: 'q', suggestion: 's' } }]),
  ).toBe(
    '===== DANH SÁCH ĐIỂM CẦN SỬA (1 điểm) =====\n\n#4 [Thiếu]  — Điều 1\n  Đoạn trong văn bản: "q"\n  Đề xuất: s\n\n===== HẾT DANH SÁCH =====\n',
  )
})

test('a run survives batches that fail or are cut off', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const asked: [string, string, object | undefined][] = []
  // The warming call fails each time, which must not end the run. The other calls take the
  // prepared answers in the order they start.
  const run = (count: number, answers: (string | Error)[]) =>
    composeEdits(text, findings(count), async (system, wanted = '', _files, options) => {
      asked.push([system, wanted, options])
      if (options?.warm) throw new Error('lạnh')
      const answer = answers.shift()!
      if (answer instanceof Error) throw answer
      return answer
    })
  // Names findings 13 and 12, then breaks off inside the next entry.
  const cut = '{"edits":[{"items":[13],"find":"đoạn 1.","replace":"x"}],"notDone":[{"item":12,"why":"w"},{"item'
  const { edits, notDone, chon } = await run(13, [cut, new Error('503')])
  expect([edits.length, chon]).toEqual([1, [true]])
  // Along the text the batches are 13 to 7 and 6 to 1. Finding 13 has its edit and 12 the AI's own
  // reason; 11 to 7 were lost to the cut and 6 to 1 to the failed call.
  expect(notDone.map(({ item }) => item)).toEqual([12, 11, 10, 9, 8, 7, 6, 5, 4, 3, 2, 1])
  expect(notDone[1]!.why).toBe('AI trả lời bị cắt trước khi tới điểm này — bấm 🔄 Soạn lại')
  expect(notDone.at(-1)!.why).toBe('AI lỗi ở lô này (503) — bấm 🔄 Soạn lại')
  expect(asked.map(([, wanted, options]) => [!!wanted, Object.keys(options ?? {})])).toEqual([
    [false, ['textShared', 'warm']],
    [true, ['textShared']],
    [true, ['textShared']],
  ])
  // When no batch succeeds, the error of the first one is thrown.
  await expect(run(13, [new Error('một'), new Error('hai')])).rejects.toThrow('một')
  asked.length = 0
  await run(1, ['{}'])
  // A single batch skips the warming and passes no options; the document stands in the same
  // message as the list. "đoạn 39." is quoted by no finding here, so it shows that the whole text
  // was sent.
  expect(asked).toEqual([[expect.any(String), expect.stringMatching(/đoạn 39\.[^]*\(1 điểm\)/), undefined]])
})

test('without an AI service the suggestions come behind their passages', async () => {
  // The first quote holds quotation marks and a line feed, which must come back unchanged in
  // `find`. The second finding has no quote and therefore no place for an insertion.
  const found = chonDiemCanSua([
    { status: 'fail', quote: 'đoạn "3". Hết\ndòng', suggestion: 'nêu căn cứ' },
    { status: 'missing', suggestion: 'thêm điều khoản' },
  ])
  const { edits, notDone } = await composeEdits(text, found, async (system, wanted) => {
    return (await askAi({ app: 'kiemsoatvanban', system, text: wanted })).text
  })
  expect(edits).toMatchObject([{ items: [1], find: 'đoạn "3". Hết\ndòng', replace: ' (nêu căn cứ)' }])
  expect(notDone).toMatchObject([{ item: 2 }])
})
