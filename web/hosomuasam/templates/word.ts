// Writes Word templates: paragraphs and tables in the form of administrative documents. No paragraph stands in a text
// box, where wording could not be replaced. Tags like [[hd_gia]] are filled later. `**bold**` and `~~italic~~` in a text.

export interface Look {
  align?: 'left' | 'center' | 'right' | 'both'
  bold?: boolean
  italic?: boolean
  /** Points. */
  size?: number
  /** Points above and below. */
  before?: number
  after?: number
  /** First line moved in, as running text is. */
  first?: boolean
  /** Moved in from both sides, in millimetres. */
  sides?: number
  /** Moved in from the left, in millimetres. */
  left?: number
  /** Stays with the next paragraph. */
  keep?: boolean
  /** A line below, as under the national motto. */
  rule?: boolean
}

const twips = (mm: number) => Math.round((mm * 1440) / 25.4)
const escaped = (text: string) => text.replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/>/g, '&gt;')

function run(text: string, { bold, italic, size = 13 }: Look) {
  const look = `${bold ? '<w:b/>' : ''}${italic ? '<w:i/>' : ''}<w:sz w:val="${size * 2}"/><w:szCs w:val="${size * 2}"/>`
  const content = text
    .split(/(\n|\t)/)
    .filter(Boolean)
    .map((piece) => {
      if (piece === '\n') return '<w:br/>'
      return piece === '\t' ? '<w:tab/>' : `<w:t xml:space="preserve">${escaped(piece)}</w:t>`
    })
  return `<w:r><w:rPr>${look}</w:rPr>${content.join('')}</w:r>`
}

export function paragraph(text: string, look: Look = {}): string {
  const { align = 'both', before = 0, after = 6, first, sides, left = sides, rule } = look
  // The last sentence, which ends with "./.", stays with the signatures.
  const keep = look.keep ?? text.endsWith('./.')
  const tabs = text.includes('\t') ? `<w:tabs><w:tab w:val="left" w:pos="${twips(82)}"/></w:tabs>` : ''
  const indent = [
    left ? `w:left="${twips(left)}"` : '',
    sides ? `w:right="${twips(sides)}"` : '',
    first ? `w:firstLine="${twips(10)}"` : '',
  ].join(' ')
  const runs = text
    .split(/(\*\*.+?\*\*|~~.+?~~)/s)
    .filter(Boolean)
    .map((piece) => {
      if (piece.startsWith('**')) return run(piece.slice(2, -2), { ...look, bold: true })
      return piece.startsWith('~~') ? run(piece.slice(2, -2), { ...look, italic: true }) : run(piece, look)
    })
  return `<w:p><w:pPr>${keep ? '<w:keepNext/>' : ''}${
    rule ? '<w:pBdr><w:bottom w:val="single" w:sz="6" w:space="0" w:color="auto"/></w:pBdr>' : ''
  }${tabs}<w:spacing w:before="${before * 20}" w:after="${after * 20}"${
    rule ? ' w:line="60" w:lineRule="exact"' : ''
  }/>${indent.trim() ? `<w:ind ${indent}/>` : ''}<w:jc w:val="${align}"/>${
    text ? '' : `<w:rPr><w:sz w:val="${(look.size ?? 13) * 2}"/></w:rPr>`
  }</w:pPr>${runs.join('')}</w:p>`
}

/** Running text. */
export const bodyText = (words: string, look: Look = {}) => paragraph(words, { first: true, ...look })
export const center = (words: string, look: Look = {}) => paragraph(words, { align: 'center', ...look })
/** A tag that opens or closes a part of the document; its paragraph is gone afterwards. */
export const tag = (name: string) => paragraph(`[[${name}]]`, { after: 0 })
/** The part once for each entry of a list, or once if the value holds. */
export const each = (name: string, ...parts: string[]) => [tag(`#${name}`), ...parts, tag(`/${name}`)].join('')
export const unless = (name: string, ...parts: string[]) => [tag(`^${name}`), ...parts, tag(`/${name}`)].join('')

// ---- tables

export interface Cell extends Look {
  /** Finished paragraphs, or a text. */
  of: string
  span?: number
}
type CellOrText = Cell | string

/** Between the margins, in twips. */
const WIDTH = twips(165)

interface TableLook {
  /** Lines around the cells. */
  grid?: boolean
  /** Rows on top that come again on each page. */
  heads?: number
  /** Beside the cells' texts, in twips. */
  margin?: number
}

/** `shares`: widths of the columns against each other. */
export function table(
  shares: number[],
  rows: CellOrText[][],
  { grid, heads = 0, margin = grid ? 70 : 0 }: TableLook = {},
): string {
  const whole = shares.reduce((total, share) => total + share, 0)
  const widths = shares.map((share) => Math.floor((WIDTH * share) / whole))
  const line = (side: string) => `<w:${side} w:val="single" w:sz="4" w:space="0" w:color="auto"/>`
  const borders = ['top', 'left', 'bottom', 'right', 'insideH', 'insideV'].map(line).join('')
  const written = rows.map((cells, at) => {
    let column = 0
    const inner = cells.map((one) => {
      const { of: content, span = 1, ...look } = typeof one === 'string' ? { of: one } : (one as Cell)
      const width = widths.slice(column, column + span).reduce((total, share) => total + share, 0)
      column += span
      const body = content.startsWith('<w:p>')
        ? content
        : paragraph(content, {
            align: 'left',
            size: grid ? 12 : 13,
            before: grid ? 2 : 0,
            after: grid ? 2 : 0,
            ...look,
          })
      return `<w:tc><w:tcPr><w:tcW w:w="${width}" w:type="dxa"/>${
        span > 1 ? `<w:gridSpan w:val="${span}"/>` : ''
      }${grid ? '<w:vAlign w:val="center"/>' : ''}</w:tcPr>${body}</w:tc>`
    })
    return `<w:tr><w:trPr><w:cantSplit/>${at < heads ? '<w:tblHeader/>' : ''}</w:trPr>${inner.join('')}</w:tr>`
  })
  return `<w:tbl><w:tblPr><w:tblW w:w="${WIDTH}" w:type="dxa"/>${
    grid ? `<w:tblBorders>${borders}</w:tblBorders>` : ''
  }<w:tblLayout w:type="fixed"/><w:tblCellMar><w:left w:w="${margin}" w:type="dxa"/><w:right w:w="${margin}" w:type="dxa"/></w:tblCellMar></w:tblPr><w:tblGrid>${widths
    .map((width) => `<w:gridCol w:w="${width}"/>`)
    .join('')}</w:tblGrid>${written.join('')}</w:tbl>`
}

/** After a table, so that two of them do not grow together. */
export const gap = (points = 4, keep = false) => paragraph('', { size: points, after: 0, keep })

// ---- the file

const HEAD = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>'
const main = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main'
const package_ = 'http://schemas.openxmlformats.org/package/2006'
const office = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'
const word = 'application/vnd.openxmlformats-officedocument.wordprocessingml'

const relations = (...all: [type: string, target: string][]) =>
  `${HEAD}<Relationships xmlns="${package_}/relationships">${all
    .map(([type, target], at) => `<Relationship Id="rId${at + 1}" Type="${office}/${type}" Target="${target}"/>`)
    .join('')}</Relationships>`

const font =
  '<w:rFonts w:ascii="Times New Roman" w:hAnsi="Times New Roman" w:cs="Times New Roman" w:eastAsia="Times New Roman"/>'

/** The parts of a .docx file by their names; pages after the first carry their number. */
export function wordFile(body: string): Record<string, string> {
  const page = `<w:sectPr><w:headerReference w:type="default" r:id="rId2"/><w:pgSz w:w="11906" w:h="16838"/><w:pgMar w:top="${twips(20)}" w:right="${twips(15)}" w:bottom="${twips(20)}" w:left="${twips(30)}" w:header="${twips(10)}" w:footer="${twips(10)}" w:gutter="0"/><w:titlePg/></w:sectPr>`
  return {
    '[Content_Types].xml': `${HEAD}<Types xmlns="${package_}/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Default Extension="xml" ContentType="application/xml"/><Override PartName="/word/document.xml" ContentType="${word}.document.main+xml"/><Override PartName="/word/styles.xml" ContentType="${word}.styles+xml"/><Override PartName="/word/header1.xml" ContentType="${word}.header+xml"/></Types>`,
    '_rels/.rels': relations(['officeDocument', 'word/document.xml']),
    'word/_rels/document.xml.rels': relations(['styles', 'styles.xml'], ['header', 'header1.xml']),
    'word/styles.xml': `${HEAD}<w:styles xmlns:w="${main}"><w:docDefaults><w:rPrDefault><w:rPr>${font}<w:sz w:val="26"/><w:szCs w:val="26"/><w:lang w:val="vi-VN"/></w:rPr></w:rPrDefault><w:pPrDefault/></w:docDefaults><w:style w:type="paragraph" w:default="1" w:styleId="Normal"><w:name w:val="Normal"/></w:style></w:styles>`,
    'word/header1.xml': `${HEAD}<w:hdr xmlns:w="${main}"><w:p><w:pPr><w:jc w:val="center"/></w:pPr><w:r><w:fldChar w:fldCharType="begin"/></w:r><w:r><w:instrText>PAGE</w:instrText></w:r><w:r><w:fldChar w:fldCharType="end"/></w:r></w:p></w:hdr>`,
    'word/document.xml': `${HEAD}<w:document xmlns:w="${main}" xmlns:r="${office}"><w:body>${body}${page}</w:body></w:document>`,
  }
}
