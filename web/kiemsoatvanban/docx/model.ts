// The text of a Word file as paragraphs and runs, with their places: what is read, checked and corrected is this one text.
import { plainText } from '#kiemsoatvanban/core/plain-text'
import { docZip, type PackagePart } from './container'
import { childOf, elements, isWord, parseXml, WORD_NAMESPACE, type XmlTools } from './xml'

export interface Atom {
  r: Element
  /** The span within the paragraph's text. */
  s: number
  e: number
  t: string
}

export interface Paragraph {
  p: Element
  /** Where it begins in the full text. */
  bd: number
  atoms: Atom[]
  text: string
}

export interface WordModel {
  paras: Paragraph[]
  /** An empty line stands between paragraphs. */
  full: string
}

const MAIN_TYPES = [
  'application/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml',
  'application/vnd.ms-word.document.macroEnabled.main+xml',
  'application/vnd.openxmlformats-officedocument.wordprocessingml.template.main+xml',
]

/** The part with the document's text; its name stands in the table of contents. */
export function mainPart(parts: PackagePart[], decoder: { decode(bytes: Uint8Array): string }): PackagePart {
  const types = parts.find(({ ten }) => ten === '[Content_Types].xml')
  const overrides = types
    ? decoder.decode(types.du).matchAll(/<(?:\w+:)?Override\b[^>]*?\sPartName="\/([^"]+)"\s+ContentType="([^"]+)"/g)
    : []
  const name = [...overrides].find(([, , type]) => MAIN_TYPES.includes(type!))?.[1] ?? 'word/document.xml'
  const main = parts.find(({ ten }) => ten === name)
  if (!main) throw new Error(`Không thấy nội dung chính của tệp Word (${name})`)
  return main
}

/** The paragraph's runs, without what is deleted or moved away. */
export const runsOf = (p: Element): Element[] => elements(p).flatMap(runsIn)

export const runsIn = (node: Element): Element[] =>
  isWord(node, 'r') ? [node] : isWord(node, 'del', 'moveFrom', 'pPr') ? [] : runsOf(node)

export const contentOf = (run: Element) => elements(run).filter((node) => !isWord(node, 'rPr'))

/** One run per piece of content, so that each is a text, a tab, or nothing to read. */
function _bungRun(run: Element) {
  const content = contentOf(run)
  if (content.length < 2) return
  const format = childOf(run, 'rPr')
  for (const piece of content) {
    const single = run.cloneNode(false)
    if (format) single.appendChild(format.cloneNode(true))
    single.appendChild(piece)
    run.parentNode!.insertBefore(single, run)
  }
  run.parentNode!.removeChild(run)
}

/** What a reader sees of a run. */
function textOf(run: Element): string {
  const [piece] = contentOf(run)
  if (!piece || piece.namespaceURI !== WORD_NAMESPACE) return ''
  if (piece.localName === 't') return plainText(piece.textContent ?? '')
  if (piece.localName === 'br')
    return /^(page|column)$/.test(piece.getAttributeNS(WORD_NAMESPACE, 'type') ?? '') ? '' : '\n'
  return { tab: '\t', cr: '\n', noBreakHyphen: '-' }[piece.localName] ?? ''
}

/** Text boxes stand twice in a file, the second time for old programs. */
function isSpare(p: Element): boolean {
  for (let node = p.parentNode; node; node = node.parentNode)
    if ((node as Element).localName === 'Fallback') return true
  return false
}

export function wordModel(doc: Document): WordModel {
  const paras: Paragraph[] = []
  let full = ''
  for (const p of Array.from(doc.getElementsByTagNameNS(WORD_NAMESPACE, 'p'))) {
    if (isSpare(p)) continue
    if (paras.length) full += '\n\n'
    runsOf(p).forEach(_bungRun)
    let text = ''
    const atoms = runsOf(p).map((r): Atom => {
      const t = textOf(r)
      text += t
      return { r, s: text.length - t.length, e: text.length, t }
    })
    paras.push({ p, bd: full.length, atoms, text })
    full += text
  }
  return { paras, full }
}

/** The paragraph of an offset. On the empty line between two, a start belongs to the next and an end to the one before. */
export function paragraphAt({ paras }: WordModel, offset: number, isStart: boolean): { i: number; o: number } {
  const i = paras.findIndex(({ bd, text }) => offset <= bd + text.length)
  if (i < 0) return { i: paras.length - 1, o: paras.at(-1)?.text.length ?? 0 }
  const o = offset - paras[i]!.bd
  return o >= 0 ? { i, o } : isStart ? { i, o: 0 } : { i: i - 1, o: paras[i - 1]!.text.length }
}

/** Text in a `w:t`, its outer blanks kept. */
export function setText(element: Element, text: string) {
  element.textContent = text
  element.setAttributeNS('http://www.w3.org/XML/1998/namespace', 'xml:space', 'preserve')
}

/** Splits the run under the offset, so that a correction covers whole runs. */
export function splitRunAt(para: Paragraph, offset: number) {
  const at = para.atoms.findIndex(({ s, e }) => s < offset && offset < e)
  const atom = para.atoms[at]
  const words = atom && childOf(atom.r, 't')
  if (!words) return
  const rest = atom.r.cloneNode(true) as Element
  const cut = offset - atom.s
  setText(words, atom.t.slice(0, cut))
  setText(childOf(rest, 't')!, atom.t.slice(cut))
  atom.r.parentNode!.insertBefore(rest, atom.r.nextSibling)
  para.atoms.splice(
    at,
    1,
    { ...atom, e: offset, t: atom.t.slice(0, cut) },
    { ...atom, r: rest, s: offset, t: atom.t.slice(cut) },
  )
}

export function readMainPart(xml: string, tools: XmlTools): Document {
  const doc = parseXml(xml, tools)
  if (!doc) throw new Error('document.xml không đọc được')
  return doc
}

/**
 * The text of a Word file: paragraphs with an empty line between them. Fails for what is no .docx package.
 *
 *   const text = await wordText(new Uint8Array(await file.arrayBuffer()))
 */
export async function wordText(bytes: Uint8Array, tools: XmlTools = {}): Promise<string> {
  const decoder = new TextDecoder()
  return wordModel(readMainPart(decoder.decode(mainPart(await docZip(bytes), decoder).du), tools)).full
}

/** How many footnotes and endnotes a Word file has: they stand outside its text, and those without a type are people's own. */
export async function countNotes(bytes: Uint8Array): Promise<number> {
  const notes = (await docZip(bytes)).filter(({ ten }) => /^word\/(?:foot|end)notes\d*\.xml$/.test(ten))
  const own = /<w:(?:foot|end)note\s(?![^>]*w:type=)/g
  return notes.reduce((count, { du }) => count + (new TextDecoder().decode(du).match(own)?.length ?? 0), 0)
}
