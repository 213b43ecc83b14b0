/*
 * Checks tracked changes by playing the word processor: `settle` accepts or refuses them in the
 * written XML, and the outcome is compared with what was expected. Random documents get random
 * edits; refusing must give back the old text and look, accepting the text that `apDungSua` and
 * `vanBanSauSua` compute without any Word file. Short documents then test single rules on styles,
 * fields and footnotes, and whole packages go through `suaDocxGoc`. Seeds are fixed, so a failure
 * names a document that can be made again.
 */
import { DOMParser as XmlParser, XMLSerializer as XmlWriter } from '@xmldom/xmldom'
import { strFromU8, strToU8 } from 'fflate'
import { expect, test } from 'vitest'
import { apDungSua } from '#kiemsoatvanban/corrections/core/apply'
import { vanBanSauSua } from '#kiemsoatvanban/corrections/core/segments'
import type { Edit } from '#records/document-revisions'
import { taoDocx } from './build'
import { docZip, dongZip } from './container'
import { suaDocxGoc } from './edit-file'
import { wordModel, type WordModel, wordText } from './model'
import { suaDocumentXml } from './track'
import { childOf, elements, isWord, parseXml, WORD_NAMESPACE } from './xml'

const tools = {
  DOMParser: XmlParser as unknown as typeof DOMParser,
  XMLSerializer: XmlWriter as unknown as typeof XMLSerializer,
}
/**
 * Changes are written under this name; `settle` leaves those of other authors, such as `Người`, as
 * they are.
 */
const ME = 'Máy'
const read = (xml: string) => parseXml(xml, tools)!
const wrap = (body: string) =>
  `<w:document xmlns:w="${WORD_NAMESPACE}"><w:body>${body}<w:sectPr/></w:body></w:document>`
const edit = (find: string, replace: string, kind = 'replace'): Edit => ({
  items: [1],
  kind,
  find,
  replace,
  reason: '',
})

/** Accepts or refuses all of my changes, as a word processor does. */
function settle(xml: string, accept: boolean) {
  // `wordModel` reads `w:t` but not `w:delText`: without this a refused deletion would come back
  // without its words.
  const doc = read(xml.replaceAll('w:delText', 'w:t'))
  const [stays, goes] = accept ? ['ins', 'del'] : ['del', 'ins']
  const ends: Element[] = []
  // The lists are live, hence the copies: the loop moves and removes what they hold.
  for (const mark of ['ins', 'del'].flatMap((name) => Array.from(doc.getElementsByTagNameNS(WORD_NAMESPACE, name)))) {
    const parent = mark.parentNode as Element
    if (mark.getAttributeNS(WORD_NAMESPACE, 'author') !== ME) continue
    // A mark inside `rPr` concerns the end of a paragraph, not text. If it goes, the paragraph two
    // levels up is joined to the next one later; otherwise just the mark is removed.
    if (isWord(parent, 'rPr')) {
      if (mark.localName === goes) ends.push(parent.parentNode!.parentNode as Element)
    } else if (mark.localName === stays) while (mark.firstChild) parent.insertBefore(mark.firstChild, mark)
    parent.removeChild(mark)
  }
  for (const change of Array.from(doc.getElementsByTagNameNS(WORD_NAMESPACE, 'pPrChange'))) {
    const properties = change.parentNode as Element
    // Refusing swaps in the old properties. `rPr` and `sectPr` stay, as the record does not cover
    // them. The record is removed with the others, yet can still be read through `change`.
    if (!accept) {
      for (const node of elements(properties)) if (!isWord(node, 'rPr', 'sectPr')) properties.removeChild(node)
      // Each is put at the very front, so the last must go first: `b`, then `a`, end up as `a`,
      // `b`.
      for (const node of elements(childOf(change, 'pPr')!).reverse())
        properties.insertBefore(node, properties.firstChild)
    } else properties.removeChild(change)
  }
  // Document order matters for chains: when the ends of `a` and `b` both go, `a` moves into `b`,
  // then `ab` into the paragraph behind, whose properties win.
  for (const p of ends) {
    let next = p.nextSibling as Element | null
    const rest = elements(p).filter((node) => !isWord(node, 'pPr'))
    // Content passes over a table to the next paragraph among the siblings, and there must be one;
    // an empty paragraph needs no place and simply vanishes.
    while (next && !isWord(next, 'p')) next = rest.length ? (next.nextSibling as Element) : null
    const first = next && (childOf(next, 'pPr')?.nextSibling ?? (childOf(next, 'pPr') ? null : next.firstChild))
    for (const node of rest) next!.insertBefore(node, first)
    p.parentNode!.removeChild(p)
  }
  return wordModel(doc)
}

/** Text and look of every paragraph, however its runs are cut. */
const looks = ({ paras }: WordModel) =>
  paras.map(({ p, atoms }) => {
    const properties = childOf(p, 'pPr')
    // A letter carries `*` if its run has properties: a bold `ab` gives `*a*b`, be it one run or
    // two.
    const letters = atoms.flatMap(({ r, t }) => t.split('').map((sign) => (childOf(r, 'rPr') ? `*${sign}` : sign)))
    return `${properties && childOf(properties, 'pStyle')?.getAttributeNS(WORD_NAMESPACE, 'val')}|${letters.join('')}`
  })
const lines = (text: string) => text.split(/\n+/).filter(Boolean)

/**
 * The same seed gives the same rolls, each from 0 to `sides - 1`; `>>> 0` keeps the remainder from
 * being negative.
 */
function dice(seed: number) {
  let state = seed * 2_654_435_761
  return (sides: number) => {
    state = (Math.imul(state ^ (state >>> 15), 0x2c1b3c6d) + 0x9e3779b9) | 0
    return ((state ^ (state >>> 13)) >>> 0) % sides
  }
}

const WORDS = 'Điều khoản 1 hạn 30 ngày, công ty cao su phải nộp báo cáo; theo Luật số 5. (a) và'.split(' ')

function makeDocument(roll: (sides: number) => number) {
  const words = () => Array.from({ length: 1 + roll(4) }, () => WORDS[roll(WORDS.length)]).join(' ')
  const run = (inner = `<w:t xml:space="preserve">${words()}${roll(2) ? ' ' : ''}</w:t>`) =>
    `<w:r>${roll(3) ? '' : '<w:rPr><w:b/></w:rPr>'}${inner}</w:r>`
  const sign = (type: string) => `<w:r><w:fldChar w:fldCharType="${type}"/></w:r>`
  // `run` stands three times to make plain text likelier. The ids 1 to 3 may repeat, but stay
  // below the 10 from which the test numbers its own changes.
  const pieces = [
    run,
    run,
    run,
    () => run('<w:tab/><w:t>x</w:t><w:br/><w:t>y</w:t>'),
    () => `<w:hyperlink>${run()}${run()}</w:hyperlink>`,
    () => `<w:ins w:id="1" w:author="Người">${run()}${run()}</w:ins>`,
    () => `<w:del w:id="2" w:author="Người"><w:r><w:delText>cũ</w:delText></w:r></w:del>`,
    () => `<w:sdt><w:sdtContent>${run()}${run()}</w:sdtContent></w:sdt>`,
    () => `${sign('begin')}<w:r><w:instrText>REF</w:instrText></w:r>${sign('separate')}${run()}${sign('end')}`,
    () => (roll(4) ? run() : run(`<w:pict><w:txbxContent><w:p>${run()}</w:p></w:txbxContent></w:pict>`)),
    () => '<w:bookmarkStart w:id="3"/><w:r><w:footnoteReference w:id="1"/></w:r>',
  ]
  const paragraph = (): string => {
    const section = roll(25) ? '' : '<w:sectPr/>'
    const content = Array.from({ length: roll(5) }, () => pieces[roll(pieces.length)]!()).join('')
    return `<w:p><w:pPr><w:pStyle w:val="S${roll(3)}"/>${section}</w:pPr>${content}</w:p>`
  }
  const some = () => Array.from({ length: 1 + roll(4) }, paragraph).join('')
  const table = () => `<w:tbl><w:tr><w:tc>${some()}</w:tc><w:tc>${some()}</w:tc></w:tr></w:tbl>`
  // A table never comes last, so content from a paragraph before it still finds one behind it to
  // join.
  const xml = wrap(some() + (roll(4) ? '' : table()) + some())
  const model = wordModel(read(xml))
  const text = model.full
  const edits = Array.from({ length: 1 + roll(5) }, () => {
    // Two paragraphs at least, with a separator between them, keep the text from being empty, so
    // `find` has one character or more. It may reach across paragraphs.
    const start = roll(text.length)
    const find = text.slice(start, start + 1 + roll(roll(3) ? 15 : 60))
    const fresh = Array.from({ length: roll(4) }, () => ['\n', '\n\n', ' ', '\t', ''][roll(5)] + words())
    const kept = roll(2) ? find.slice(0, roll(find.length)) : ''
    return edit(find, kept + fresh.join('') + ['', '', '\n'][roll(3)], ['replace', 'insert_after', 'delete'][roll(3)])
  })
  return { xml, model, text, edits }
}

test('refusing all changes gives the old document, accepting them the corrected text', () => {
  let applied = 0
  for (let seed = 1; seed <= 1000; seed++) {
    const { xml, model, text, edits } = makeDocument(dice(seed))
    // The expected outcome comes from the plain text alone. Edits that find no place there must be
    // missing from the `daAp` of the Word side too.
    const { doan, daAp } = apDungSua(text, edits)
    const corrected = vanBanSauSua(doan)
    applied += daAp.length
    const about = `document ${seed}`
    const chuThich = Object.fromEntries(edits.map((_, at) => [at, 'vì sao']))

    const tracked = suaDocumentXml(xml, edits, undefined, { ...tools, tacGia: ME, chuThich, idBatDau: 10 })
    expect(tracked.daAp, about).toEqual(daAp)
    expect(tracked.comments, about).toHaveLength(daAp.length)
    // Text put into a colleague's insertion must not become an insertion directly inside it.
    const inserted = Array.from(read(tracked.xml).getElementsByTagNameNS(WORD_NAMESPACE, 'ins'))
    expect(
      inserted.filter((one) => isWord(one.parentNode as Element, 'ins')),
      about,
    ).toEqual([])
    expect(looks(settle(tracked.xml, false)), about).toEqual(looks(model))
    // A correction joins no cells of a table, no text boxes and no sections.
    const whole = /<w:tbl>|<w:pict>|<w:sectPr\/><\/w:pPr>/.test(xml)
    // A text box stands behind its paragraph, which a correction may part.
    const boxes = xml.includes('<w:pict>')
    // Three degrees of strictness: `ab\n\nc` becomes the sorted letters `a`, `b`, `c`, or the
    // string `abc`, or the lines `ab` and `c`.
    const compared = (all: string) =>
      boxes ? all.replace(/\n/g, '').split('').sort() : whole ? all.replace(/\n/g, '') : lines(all)
    expect(compared(settle(tracked.xml, true).full), about).toEqual(compared(corrected))
    if (seed % 5) continue
    const clean = suaDocumentXml(xml, edits, undefined, { ...tools, tacGia: ME, danhDau: false })
    expect(clean.xml, about).not.toContain(ME)
    expect(compared(wordModel(read(clean.xml)).full), about).toEqual(compared(corrected))
  }
  // Keeps the test from passing on edits that are hardly ever applied.
  expect(applied).toBeGreaterThan(1500)
})

test('a corrected text becomes a new file with the same changes', async () => {
  for (let seed = 1; seed <= 100; seed++) {
    const { text, edits } = makeDocument(dice(seed))
    const { doan } = apDungSua(text, edits)
    // The file is built from segments, without the original, so lines are compared and not looks.
    // `isMain` is declared further down but exists once a test body runs.
    const xml = strFromU8((await docZip(taoDocx(doan, { tacGia: ME, chuThich: { 0: 'a' } }))).find(isMain)!.du)
    expect(lines(settle(xml, false).full), `document ${seed}`).toEqual(lines(text))
    expect(lines(settle(xml, true).full), `document ${seed}`).toEqual(lines(vanBanSauSua(doan)))
    const clean = await wordText(taoDocx(doan, { danhDau: false }), tools)
    expect(lines(clean), `document ${seed}`).toEqual(lines(vanBanSauSua(doan)))
  }
})

const P = (text: string, style = '', properties = '') =>
  `<w:p><w:pPr>${style && `<w:pStyle w:val="${style}"/>`}${properties}</w:pPr><w:r><w:t>${text}</w:t></w:r></w:p>`

test('each paragraph keeps its look, and new ones look like their kind', () => {
  const xml = wrap(
    P('Điều 1. Tên', 'H') +
      P('Thân bài một.', 'B') +
      P('Mục a', 'L', '<w:numPr/>') +
      P('Điều 2. Khác', 'H') +
      P('Hết.', 'B'),
  )
  const after = (...edits: Edit[]) => looks(settle(suaDocumentXml(xml, edits, [], { ...tools, tacGia: ME }).xml, true))
  // Body text put behind a heading follows the nearest paragraph that is no heading; `Điều 1a.`
  // counts as a heading by its number.
  expect(after(edit('Điều 1. Tên', '\nĐoạn mới.\n\nĐiều 1a. Thêm\n', 'insert_after')).slice(0, 4)).toEqual([
    'H|Điều 1. Tên',
    'B|Đoạn mới.',
    'H|Điều 1a. Thêm',
    'B|Thân bài một.',
  ])
  expect(after(edit('Mục a', '\nMục b', 'insert_after'))[3]).toBe('L|Mục b')
  // `b)` is a typed number, so the pattern is the nearest paragraph outside the list, not the list
  // item right in front.
  expect(after(edit('Mục a', '\nb) Tự đánh số', 'insert_after'))[3]).toBe('B|b) Tự đánh số')
  expect(after(edit('Tên\n\nThân bài một.', 'Tựa\n\nThân bài hai.')).slice(0, 2)).toEqual([
    'H|Điều 1. Tựa',
    'B|Thân bài hai.',
  ])
  expect(after(edit('\n\nThân bài một.', '', 'delete'))).toHaveLength(4)
  // A paragraph that loses all of its text goes whole and leaves no empty one between its
  // neighbours.
  expect(after(edit('Mục a', '', 'delete')).slice(1, 3)).toEqual(['B|Thân bài một.', 'H|Điều 2. Khác'])
})

test('a paragraph whose first word changes gets no empty one in front', () => {
  const xml = wrap(P('Điều 1. Nộp mủ') + P('Công ty nộp hồ sơ.'))
  for (const begins of ['Đơn vị', '1. Đơn vị nộp mủ.\n\n2. Đơn vị']) {
    const changed = edit('Nộp mủ\n\nCông ty', `Nộp mủ\n\n${begins}`)
    for (const danhDau of [true, false]) {
      const written = suaDocumentXml(xml, [changed], [], { ...tools, tacGia: ME, danhDau }).xml
      // An empty paragraph too many would show as two more line breaks. Without marks `settle`
      // finds nothing to do, so one check serves both modes.
      expect(settle(written, true).full).toBe(`Điều 1. Nộp mủ\n\n${begins} nộp hồ sơ.`)
    }
  }
})

test('a clause behind a bold heading is set like the text, not like the heading', () => {
  const heading = '<w:p><w:r><w:rPr><w:b/></w:rPr><w:t>Điều 2. Trách nhiệm</w:t></w:r></w:p>'
  const added = edit('Điều 2. Trách nhiệm', '\nTrưởng đơn vị thi hành.', 'insert_after')
  const { xml } = suaDocumentXml(wrap(heading + P('Đơn vị nộp hồ sơ.')), [added], [], { ...tools, danhDau: false })
  // `undefined` stands for no style, and the missing `*` shows that the bold of the heading was
  // not taken over.
  expect(looks(wordModel(read(xml)))[1]).toBe('undefined|Trưởng đơn vị thi hành.')
})

// The reference has no text, so the offset behind `máy.` fits before and after it alike; only the
// order in the XML shows where the new words went.
test('a footnote stays with its sentence when text is put behind it', () => {
  const note = '<w:r><w:footnoteReference w:id="1"/></w:r>'
  const xml = wrap(`<w:p><w:r><w:t>Mua 20 máy.</w:t></w:r>${note}</w:p><w:p/>`)
  for (const added of ['\nThời hạn: 30 ngày.', ' Thời hạn: 30 ngày.']) {
    const written = suaDocumentXml(xml, [edit('20 máy.', added, 'insert_after')], [], { ...tools, danhDau: false }).xml
    expect(written.indexOf('footnoteReference')).toBeLessThan(written.indexOf('Thời hạn'))
  }
})

test('a cross-reference that is corrected becomes text: brought up to date, it would name the old article again', () => {
  const sign = (type: string) => `<w:r><w:fldChar w:fldCharType="${type}"/></w:r>`
  const result = '<w:r><w:t>Điều 5</w:t></w:r>'
  const long = `${sign('begin')}<w:r><w:instrText>REF a</w:instrText></w:r>${sign('separate')}${result}${sign('end')}`
  // The two forms of a field, in separate runs and as one element with its instruction in an
  // attribute; `REF` must be gone from both.
  for (const field of [long, `<w:fldSimple w:instr="REF a">${result}</w:fldSimple>`]) {
    const xml = wrap(`<w:p><w:r><w:t>Theo </w:t></w:r>${field}</w:p>`)
    const clean = suaDocumentXml(xml, [edit('Điều 5', 'Điều 6')], [], { ...tools, danhDau: false }).xml
    expect([wordModel(read(clean)).full, clean.includes('REF')]).toEqual(['Theo Điều 6', false])
  }
})

test('in a clean copy corrected words stay when a colleague’s insertion beside them is refused', () => {
  const run = (text: string) => `<w:r><w:t xml:space="preserve">${text}</w:t></w:r>`
  const xml = wrap(`<w:p>${run('Đơn vị nộp ')}<w:ins w:id="1" w:author="Văn">${run('ba bộ')}</w:ins></w:p>`)
  // The edit starts in plain text and ends inside the insertion by `Văn`. Its new words must stand
  // outside, since cutting that insertion out below plays its refusal.
  const clean = suaDocumentXml(xml, [edit('nộp ba', 'gửi hai')], [], { ...tools, danhDau: false }).xml
  expect(wordModel(read(clean.replace(/<w:ins .*<\/w:ins>/, ''))).full).toBe('Đơn vị gửi hai')
})

const TYPES = 'http://schemas.openxmlformats.org/package/2006/content-types'
/**
 * A package of two parts; `extra` adds others or replaces one of the same name. The bookmark's 41
 * is the largest id, and new ones count on from it.
 */
const original = (extra: Record<string, string> = {}) =>
  dongZip(
    Object.entries({
      '[Content_Types].xml': `<Types xmlns="${TYPES}"></Types>`,
      'word/document.xml': wrap('<w:p><w:bookmarkStart w:id="41"/><w:r><w:t>Hạn 30 ngày.</w:t></w:r></w:p>'),
      ...extra,
    }).map(([ten, text]) => ({ ten, du: strToU8(text) })),
  )
const isMain = ({ ten }: { ten: string }) => ten === 'word/document.xml'

test('letters whose accents are signs of their own are found and corrected', () => {
  const xml = wrap(P('Thời hạn nộp là ba mươi ngày.'.normalize('NFD')))
  const { xml: written, daAp } = suaDocumentXml(xml, [edit('ba mươi', 'mười')], [], { ...tools, tacGia: ME })
  expect([daAp, settle(written, true).full]).toEqual([[0], 'Thời hạn nộp là mười ngày.'])
})

test('an uploaded file gets its comments, beside those that it has', async () => {
  const write = async (file: Uint8Array) => {
    const options = { ...tools, chuThich: { 0: 'Điểm #1 <Vi phạm>' }, tacGia: 'A&B' }
    // `40` does not occur in the text: the second edit must be reported in `loi` while the first
    // is still written.
    const { u8, daAp, loi } = await suaDocxGoc(file, [edit('30', '15'), edit('40', '50')], undefined, options)
    expect([daAp, loi.map(({ sua }) => sua)]).toEqual([[0], [1]])
    return Object.fromEntries((await docZip(u8)).map(({ ten, du }) => [ten, strFromU8(du)]))
  }
  const fresh = await write(original())
  // After 41 the changes take 42 and 43, and the comment 44, which recurs wherever the text refers
  // to it.
  expect(fresh['word/document.xml']!.match(/w:id="\d+"/g)!.map((id) => parseInt(id.slice(6)))).toEqual([
    41, 44, 42, 43, 44, 44,
  ])
  expect(fresh['word/comments.xml']).toContain('<w:comment w:id="44" w:author="A&amp;B"')
  expect(fresh['word/_rels/document.xml.rels']).toMatch(/Id="rIdKsvb1" Type="[^"]+\/comments" Target="comments.xml"/)
  expect(fresh['[Content_Types].xml']).toContain('PartName="/word/comments.xml"')

  // With a leading slash the target counts from the root of the package, not from `word/`.
  const present = {
    'word/_rels/document.xml.rels': fresh['word/_rels/document.xml.rels']!.replace('comments.xml', '/word/notes.xml'),
    'word/notes.xml': `<w:comments xmlns:w="${WORD_NAMESPACE}"><w:comment w:id="50"/></w:comments>`,
  }
  const joined = await write(original(present))
  // The 50 in `notes.xml` is now the largest id, so the changes get 51 and 52 and the comment 53.
  // It joins that part, and no second one for comments appears.
  expect(joined['word/notes.xml']).toMatch(/<w:comment w:id="50"\/><w:comment w:id="53" .*<\/w:comments>$/)
  expect(Object.keys(joined)).toHaveLength(4)
  await expect(write(original({ ...present, 'word/notes.xml': '<x/>' }))).rejects.toThrow('comments.xml lạ')
})

test('a file that is corrected a second time names its rounds apart', async () => {
  const correct = async (file: Uint8Array, find: string, replace: string) =>
    (await suaDocxGoc(file, [edit(find, replace)], [], { ...tools, tacGia: 'A&B' })).u8
  const twice = await correct(await correct(original(), '30', '15'), '15', '20')
  const xml = strFromU8((await docZip(twice)).find(isMain)!.du)
  // The second round deletes the `15` that the first inserted, so its deletion lies inside that
  // insertion, under a name of its own.
  expect(xml).toMatch(/<w:ins [^>]*"A&amp;B"[^>]*><w:del [^>]*"A&amp;B, lần 2"/)
})
