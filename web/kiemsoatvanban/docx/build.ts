// A new Word file from corrected text, with tracked changes and comments or as a clean copy.
import type { Segment } from '#kiemsoatvanban/corrections/core/segments'
import { compressed, dongZip } from './container'
import { AUTHOR, CT_COMMENTS, escapeXml, KHAI_BAO, markTime, REL_COMMENTS, WORD_NAMESPACE } from './xml'

export interface WordOptions {
  /** Tracked changes, unless exactly false: then a clean copy, also without comments. */
  danhDau?: boolean
  /** The comment of each edit, by its index. */
  chuThich?: Record<number, string>
  /**
   * Missing or empty, AUTHOR takes its place.
   */
  tacGia?: string
}

/**
 * The beginning of namespace names and relationship types. They are identifiers that readers
 * compare as text, so they must stay exact.
 */
const OFFICE = 'http://schemas.openxmlformats.org'
const WORD_TYPE = 'application/vnd.openxmlformats-officedocument.wordprocessingml'
const RELATIONSHIP = `${OFFICE}/officeDocument/2006/relationships`

/** A4 with the margins of Vietnamese administrative papers, in twentieths of a point. */
const PAGE =
  '<w:sectPr><w:pgSz w:w="11906" w:h="16838"/>' +
  '<w:pgMar w:top="1134" w:right="1134" w:bottom="1134" w:left="1701" w:header="567" w:footer="567" w:gutter="0"/></w:sectPr>'

/**
 * Font sizes count half points, so 28 is 14 pt; spacing counts twentieths of a point, so 120 is 6
 * pt. The backslashes at the line ends keep line breaks out of the string.
 */
const STYLES = `${KHAI_BAO}<w:styles xmlns:w="${WORD_NAMESPACE}"><w:docDefaults><w:rPrDefault><w:rPr>\
<w:rFonts w:ascii="Times New Roman" w:hAnsi="Times New Roman" w:eastAsia="Times New Roman" w:cs="Times New Roman"/>\
<w:sz w:val="28"/><w:szCs w:val="28"/><w:lang w:val="vi-VN"/></w:rPr></w:rPrDefault>\
<w:pPrDefault><w:pPr><w:spacing w:after="120"/></w:pPr></w:pPrDefault></w:docDefaults>\
<w:style w:type="paragraph" w:default="1" w:styleId="Normal"><w:name w:val="Normal"/></w:style></w:styles>`

/**
 * Splits at tabs, as a tab is an element of its own in Word. "a\tb" gives a run with a, then a run
 * with a tab and b; an empty text gives an empty string, which write takes as nothing to add.
 * Deleted text needs w:delText in place of w:t.
 */
function _runs(text: string, deleted: boolean): string {
  const element = deleted ? 'w:delText' : 'w:t'
  return text
    .split('\t')
    .map((piece, at) => {
      // Edits can cut a sentence next to a space, and without xml:space="preserve" Word would drop
      // spaces at the ends of a piece.
      const words = piece && `<${element} xml:space="preserve">${escapeXml(piece)}</${element}>`
      return at || words ? `<w:r>${at ? '<w:tab/>' : ''}${words}</w:r>` : ''
    })
    .join('')
}

/** One comment: a paragraph for each line. */
export function commentXml({ id, text }: { id: number; text: string }, author: string, date: string): string {
  const lines = text
    .split('\n')
    .map((line) => `<w:p>${line && `<w:r><w:t xml:space="preserve">${escapeXml(line)}</w:t></w:r>`}</w:p>`)
  return `<w:comment w:id="${id}" w:author="${escapeXml(author)}" w:date="${escapeXml(date)}" w:initials="AI">${lines.join('')}</w:comment>`
}

export const commentsPart = (comments: string) =>
  `${KHAI_BAO}<w:comments xmlns:w="${WORD_NAMESPACE}">${comments}</w:comments>`

/** The document's paragraphs, and the comments on them. */
function write(segments: Segment[], { danhDau, chuThich = {}, tacGia }: WordOptions) {
  const tracked = danhDau !== false
  const author = tacGia || AUTHOR
  const date = markTime()
  // One counter for comments, insertions, deletions and paragraph marks, so no two of them share
  // an id.
  let id = 0
  const stamp = () => `w:id="${++id}" w:author="${escapeXml(author)}" w:date="${date}"`
  const paragraphs: string[] = []
  const comments: string[] = []
  // The XML of the paragraph that is still open. It can gather runs from several segments until a
  // line break closes it.
  let content = ''
  // The id of the comment that was started last. It is kept apart because stamp moves the counter
  // on before the range ends.
  let open = 0
  /** The last paragraph's end is itself a tracked change: refused or accepted, the next paragraph joins it. */
  let joins = false

  // Ends the open paragraph; kind is that of the segment with the line break. Kept text "A\n\nB"
  // gives two paragraphs, as the second break finds no content and returns. After a tracked
  // paragraph end even an empty paragraph is written, because that end needs a following paragraph
  // to join.
  function dongDoan(kind: Segment['loai']) {
    const mark = tracked && kind !== 'giu' ? (kind === 'xoa' ? 'del' : 'ins') : ''
    // The empty line between two paragraphs is none itself.
    if (!content && kind === 'giu' && !joins) return
    // A w:del or w:ins inside the paragraph's own run properties marks the paragraph end, not its
    // text, as deleted or inserted.
    const properties = mark && `<w:pPr><w:rPr><w:${mark} ${stamp()}/></w:rPr></w:pPr>`
    paragraphs.push(`<w:p>${properties}${content}</w:p>`)
    content = ''
    joins = !!mark
  }

  segments.forEach(({ loai, text, sua }, at) => {
    if (!tracked && loai === 'xoa') return
    const note = tracked && sua >= 0 ? chuThich[sua] : undefined
    // Neighbouring segments with the same sua belong to one edit and share one comment: it starts
    // at the first and ends after the last. Before the first segment and past the last the
    // neighbour is undefined, which also differs. A negative sua belongs to no edit and gets no
    // note.
    if (note && segments[at - 1]?.sua !== sua) {
      comments.push(commentXml({ id: ++id, text: note }, author, date))
      content += `<w:commentRangeStart w:id="${id}"/>`
      open = id
    }
    // The break comes before each line but the first, so a segment without one continues the open
    // paragraph, and its last line stays open for the next segment.
    text.split('\n').forEach((line, number) => {
      if (number) dongDoan(loai)
      const runs = _runs(line, tracked && loai === 'xoa')
      if (!runs) return
      // Each line gets its own mark, as an insertion or deletion around runs cannot reach across a
      // paragraph end.
      const mark = tracked && loai !== 'giu' ? (loai === 'xoa' ? 'w:del' : 'w:ins') : ''
      content += mark ? `<${mark} ${stamp()}>${runs}</${mark}>` : runs
    })
    if (note && segments[at + 1]?.sua !== sua)
      content += `<w:commentRangeEnd w:id="${open}"/><w:r><w:commentReference w:id="${open}"/></w:r>`
  })
  // The last paragraph has no break after it and is closed here. Without any segments one empty
  // paragraph is still written; setting joins gets it past the early return in dongDoan.
  if (content || joins || !paragraphs.length) {
    joins = true
    dongDoan('giu')
  }
  return { body: paragraphs.join(''), comments: comments.join('') }
}

/** The whole file's bytes, at once: a download must not wait. */
export function taoDocx(segments: Segment[], options: WordOptions = {}): Uint8Array {
  const { body, comments } = write(segments, options)
  const override = (name: string, type: string) => `<Override PartName="/word/${name}.xml" ContentType="${type}"/>`
  // Ids need to be unique only within one relationships part, so both parts can begin with rId1.
  const relationship = (id: number, type: string, target: string) =>
    `<Relationship Id="rId${id}" Type="${type}" Target="${target}"/>`
  const relationships = (inner: string) =>
    `${KHAI_BAO}<Relationships xmlns="${OFFICE}/package/2006/relationships">${inner}</Relationships>`
  const parts: Record<string, string> = {
    '[Content_Types].xml':
      `${KHAI_BAO}<Types xmlns="${OFFICE}/package/2006/content-types">` +
      '<Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>' +
      '<Default Extension="xml" ContentType="application/xml"/>' +
      override('document', `${WORD_TYPE}.document.main+xml`) +
      override('styles', `${WORD_TYPE}.styles+xml`) +
      (comments && override('comments', CT_COMMENTS)) +
      '</Types>',
    '_rels/.rels': relationships(relationship(1, `${RELATIONSHIP}/officeDocument`, 'word/document.xml')),
    'word/document.xml': `${KHAI_BAO}<w:document xmlns:w="${WORD_NAMESPACE}"><w:body>${body}${PAGE}</w:body></w:document>`,
    'word/styles.xml': STYLES,
    'word/_rels/document.xml.rels': relationships(
      relationship(1, `${RELATIONSHIP}/styles`, 'styles.xml') +
        (comments && relationship(2, REL_COMMENTS, 'comments.xml')),
    ),
  }
  // The part, its content type and its relationship all depend on the same string, so they are
  // present together or not at all. A clean copy has none of them.
  if (comments) parts['word/comments.xml'] = commentsPart(comments)
  return dongZip(Object.entries(parts).map(([ten, xml]) => compressed({ ten, du: new TextEncoder().encode(xml) })))
}
