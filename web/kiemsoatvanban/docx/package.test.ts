/*
 * Checks the ZIP container, the text model and the builder of new files: archives are written and
 * read back, handed to `fflate`, compared byte by byte, and damaged on purpose to see each error.
 * XML for the model comes from short strings that `model` parses, and the expected texts show how
 * paragraphs and runs join. The tests share only constants and small helpers, so none depends on
 * another having run.
 */
import { DOMParser as XmlParser } from '@xmldom/xmldom'
import { strToU8, unzipSync, zipSync } from 'fflate'
import { expect, test } from 'vitest'
import { taoDocx } from './build'
import { docZip, dongZip, ghiZip } from './container'
import { crc32 } from './crc'
import { splitRunAt, wordModel, mainPart, wordText } from './model'
import { parseXml, WORD_NAMESPACE } from './xml'

const tools = { DOMParser: XmlParser as unknown as typeof DOMParser }
const words = (bytes: Uint8Array) => new TextDecoder().decode(bytes)
/**
 * Deflate shrinks the first part but neither the single byte nor the empty part, so `ghiZip`
 * writes compressed and stored entries in one archive. The accented name needs the UTF-8 flag.
 */
const parts = [
  { ten: 'word/văn bản.xml', du: strToU8('một hai '.repeat(200)) },
  { ten: 'a', du: strToU8('x') },
  { ten: 'folder/', du: new Uint8Array() },
]

test('what is written is a ZIP for others too, and is read again in its order', async () => {
  expect(crc32(strToU8('123456789'))).toBe(0xcbf43926)
  for (const archive of [dongZip(parts), await ghiZip(parts)]) {
    expect((await docZip(archive)).map(({ ten, du }) => [ten, words(du)])).toEqual(
      parts.map(({ ten, du }) => [ten, words(du)]),
    )
    expect(words(unzipSync(archive)['word/văn bản.xml']!)).toBe(words(parts[0]!.du))
  }
  // Signature, version 20, UTF-8 flag, method 0, no time, the date 0x21, checksum, both sizes 1,
  // name length 1, no extra field: 30 bytes, then the name `a` and the data `x`.
  const header = 'PK\x03\x04\x14\0\0\x08\0\0\0\0\x21\0\x83\x16\xdc\x8c\x01\0\0\0\x01\0\0\0\x01\0\0\0ax'
  expect(String.fromCharCode(...dongZip([parts[1]!]).subarray(0, 32))).toBe(header)
})

test('archives that cannot be read say why', async () => {
  const archive = dongZip([parts[1]!])
  // The local entry takes 30 + 1 + 1 = 32 bytes and the directory entry 46 + 1 = 47; the damage
  // below is placed by these offsets.
  const central = 32
  const end = central + 47
  const changed = (at: number, ...bytes: number[]) => {
    const copy = archive.slice()
    copy.set(bytes, at)
    return copy
  }
  // The longest comment, 65,535 bytes, behind the 22 of the end record makes 65,557: the farthest
  // place at which `findEnd` looks.
  const commented = new Uint8Array(archive.length + 65_535)
  commented.set(archive)
  expect(await docZip(commented)).toHaveLength(1)
  for (const [bytes, message] of [
    [strToU8('không phải ZIP, chỉ là vài chữ dài'), 'Tệp không phải Word .docx (không đọc được ZIP)'],
    [new Uint8Array(3), 'Tệp không phải Word .docx (không đọc được ZIP)'],
    [changed(end + 16, 255, 255, 255, 255), 'Tệp Word quá lớn (ZIP64) — chưa hỗ trợ'],
    [changed(central, 0), 'Mục lục ZIP hỏng'],
    [changed(central + 8, 1), 'Tệp Word có mật khẩu — chưa hỗ trợ'],
    [changed(central + 10, 12), 'Kiểu nén ZIP 12 chưa hỗ trợ (a)'],
    [changed(central + 20, 0, 1), 'Mục lục ZIP hỏng'],
    [changed(central + 42, 0, 0, 1), 'Mục lục ZIP hỏng'],
  ] as const)
    await expect(docZip(bytes)).rejects.toThrow(message)

  const bomb = zipSync({ a: new Uint8Array(600_000), b: new Uint8Array(600_000) })
  expect(await docZip(bomb, 1_200_000)).toHaveLength(2)
  // The first entry leaves room for 599,999, the second brings it to -1 and fails before it is
  // unpacked. With one byte more the room ends at 0, which is allowed.
  await expect(docZip(bomb, 1_199_999)).rejects.toThrow('Tệp Word bung ra quá lớn')
  const liar = zipSync({ a: new Uint8Array(600_000) })
  // Behind the directory entry of 47 bytes stand the 22 of the end record; 24 is where the entry
  // keeps its unpacked size. It now claims 10, and the reader goes by that.
  new DataView(liar.buffer).setUint32(liar.length - 22 - 47 + 24, 10, true)
  expect((await docZip(liar, 10))[0]!.du).toHaveLength(10)
})

const TYPE = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml'
const model = (body: string) =>
  wordModel(parseXml(`<w:document xmlns:w="${WORD_NAMESPACE}">${body}</w:document>`, tools)!)

test('the main part is the one that the contents name', () => {
  const decoder = new TextDecoder()
  const find = (override: string) =>
    mainPart(
      [
        { ten: '[Content_Types].xml', du: strToU8(`<Types><Override ${override}/></Types>`) },
        { ten: 'word/document2.xml', du: new Uint8Array() },
      ],
      decoder,
    ).ten
  expect(find(`PartName="/word/document2.xml" ContentType="${TYPE}"`)).toBe('word/document2.xml')
  expect(() => find(`ContentType="${TYPE}" PartName="/word/document2.xml"`)).toThrow(
    'Không thấy nội dung chính của tệp Word (word/document.xml)',
  )
})

test('the model reads what a person sees, run by run', () => {
  const { full, paras } = model(
    `<w:p><w:pPr><w:rPr/></w:pPr><w:r w:rsidR="1"><w:rPr><w:b/></w:rPr><w:t>Số 1</w:t><w:tab/><w:t>NĐ</w:t><w:noBreakHyphen/><w:t>CP</w:t></w:r>
     <w:del><w:r><w:delText>bỏ</w:delText></w:r></w:del><w:ins><w:r><w:t> mới</w:t></w:r></w:ins>
     <w:hyperlink><w:r><w:t> nối</w:t></w:r></w:hyperlink></w:p>
     <w:tbl><w:tr><w:tc><w:p/></w:tc><w:tc><w:p><w:r><w:t>ô số 5/QĐ‑HC</w:t></w:r></w:p></w:tc></w:tr></w:tbl>
     <w:p><w:r><w:t>neo</w:t></w:r><w:r><w:txbxContent><w:p><w:r><w:t>khung</w:t></w:r></w:p></w:txbxContent></w:r></w:p>`,
  )
  // The empty first cell is a paragraph of its own, hence four line breaks in a row. The text box
  // becomes a separate paragraph behind `neo`, as `runsOf` does not look inside runs.
  expect(full).toBe('Số 1\tNĐ-CP mới nối\n\n\n\nô số 5/QĐ-HC\n\nneo\n\nkhung')
  const [first] = paras
  expect(first!.atoms.map(({ t }) => t)).toEqual(['Số 1', '\t', 'NĐ', '-', 'CP', ' mới', ' nối'])
  // Offset 3 cuts `Số 1` in two; offset 4 already lies between two runs, so the second call
  // changes nothing.
  splitRunAt(first!, 3)
  splitRunAt(first!, 4)
  expect(first!.atoms.slice(0, 3).map(({ r, s, e }) => [String(r.textContent), s, e])).toEqual([
    ['Số ', 0, 3],
    ['1', 3, 4],
    ['', 4, 5],
  ])
  // The five pieces of the bold run each got a copy of its format, and the split made a sixth.
  expect(first!.p.getElementsByTagNameNS(WORD_NAMESPACE, 'b')).toHaveLength(6)
})

test('a new file holds the changes and their comments, the clean copy only the new text', async () => {
  const segments = [
    { loai: 'giu', text: 'Điều 1\n\nHạn ', sua: -1 },
    { loai: 'xoa', text: '30\tngày\n', sua: 0 },
    { loai: 'them', text: '15 < 20\u0001', sua: 0 },
    { loai: 'giu', text: '\n\nHết', sua: -1 },
    { loai: 'them', text: '\n\nThêm', sua: 1 },
  ] as const
  const options = { chuThich: { 0: 'Điểm #1\nlý do' }, tacGia: 'A & B' }
  const tracked = taoDocx([...segments], options)
  // A paragraph whose end is marked as deleted still counts as one for the reader, so `Hạn ` and
  // `15 < 20` stand apart here and join only in the clean copy.
  expect(await wordText(tracked, tools)).toBe('Điều 1\n\nHạn \n\n15 < 20\n\nHết\n\n\n\nThêm')
  const files = Object.fromEntries((await docZip(tracked)).map(({ ten, du }) => [ten, words(du)]))
  const xml = files['word/document.xml']!
  expect(xml).toContain('<w:r><w:delText xml:space="preserve">30</w:delText></w:r><w:r><w:tab/>')
  // The deleted line break behind `ngày`, then the two inserted ones in front of `Thêm`.
  expect(xml.match(/<w:rPr><w:(ins|del) /g)).toEqual(['<w:rPr><w:del ', '<w:rPr><w:ins ', '<w:rPr><w:ins '])
  const ids = [...xml.matchAll(/<w:(?:ins|del|commentRangeStart) w:id="(\d+)"/g)].map(([, id]) => id)
  expect(new Set(ids).size).toBe(ids.length)
  expect(files['word/comments.xml']).toContain('w:author="A &amp; B"')
  expect(files['word/comments.xml']!.match(/<w:p>/g)).toHaveLength(2)

  const clean = taoDocx([...segments], { ...options, danhDau: false })
  expect(await wordText(clean, tools)).toBe('Điều 1\n\nHạn 15 < 20\n\nHết\n\n\n\nThêm')
  expect((await docZip(clean)).map(({ ten }) => ten)).not.toContain('word/comments.xml')
})
