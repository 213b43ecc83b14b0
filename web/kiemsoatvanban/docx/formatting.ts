// How new text looks in an existing Word file: like the run or the paragraph that it joins.
import type { Paragraph, WordModel } from './model'
import { setText } from './model'
import { childOf, elements, isWord, WORD_NAMESPACE, xmlText } from './xml'

/** "Điều 5. Phạm vi", "CHƯƠNG II", or a short line in capitals. */
const NUMBERED = /^\s*(?:phần|chương|mục|tiểu mục|điều|phụ lục)\s+(?:\d+|[ivxlc]+)\p{L}?\s*(?:[.:–-]|$)/iu
const LA_TIEU_DE = (text: string) =>
  NUMBERED.test(text) || (text.length < 150 && /\p{Lu}{2}/u.test(text) && !/\p{Ll}/u.test(text))

/** Typed numbers such as "a)" or "2.": in a list that Word numbers they would stand twice. */
const TYPED_NUMBER = /^\s*(?:\d+(?:\.\d+)*|[a-zđ])[.)]\s/i
const _laDanhSach = (p: Element) => {
  const properties = childOf(p, 'pPr')
  return !!properties && !!childOf(properties, 'numPr')
}

/** The paragraph like which a new one is set: the nearest of its kind. */
export function paragraphToFollow({ paras }: WordModel, i: number, text: string, inList: boolean): Paragraph {
  const heading = LA_TIEU_DE(text)
  const near = [paras[i]!]
  for (let far = 1; far < paras.length; far++)
    for (const each of [paras[i - far], paras[i + far]]) if (each) near.push(each)
  const fits = near.filter((each) => each.text.trim() && LA_TIEU_DE(each.text) === heading)
  return (heading ? undefined : fits.find(({ p }) => _laDanhSach(p) === inList)) ?? fits[0] ?? paras[i]!
}

export const continuesList = (para: Paragraph, text: string) => _laDanhSach(para.p) && !TYPED_NUMBER.test(text)

const CHANGES = ['ins', 'del', 'moveFrom', 'moveTo', 'rPrChange', 'pPrChange']

function without(parent: Element, ...names: string[]) {
  for (const node of elements(parent)) if (isWord(node, ...names)) parent.removeChild(node)
  return elements(parent).length ? parent : null
}

/** A copy of run properties without records of changes. */
const _rPrSach = (format: Element) => without(format.cloneNode(true) as Element, ...CHANGES)

/** A new run; `text` may hold tabs and line breaks. */
export function newRun(doc: Document, format: Element | null | undefined, text: string): Element {
  const run = doc.createElementNS(WORD_NAMESPACE, 'w:r')
  const clean = format && _rPrSach(format)
  if (clean) run.appendChild(clean)
  for (const piece of xmlText(text).split(/([\t\n])/)) {
    if (!piece) continue
    const element = run.appendChild(
      doc.createElementNS(WORD_NAMESPACE, piece === '\t' ? 'w:tab' : piece === '\n' ? 'w:br' : 'w:t'),
    )
    if (element.localName === 't') setText(element, piece)
  }
  return run
}

export const formatOf = (run: Element | undefined) => run && childOf(run, 'rPr')

/** The format of most of a paragraph's text: its first words are often bold. */
export function mainFormat({ atoms }: Paragraph) {
  const [longest] = [...atoms].sort((x, y) => y.t.length - x.t.length)
  return formatOf(longest?.r) ?? null // none of its own: not that of its neighbours either
}

/** An empty paragraph that is set like another one. Section and page breaks stay where they are. */
export function paragraphLike(p: Element, ...leaveOut: string[]): Element {
  const doc = p.ownerDocument
  const fresh = doc.createElementNS(WORD_NAMESPACE, 'w:p')
  const properties = childOf(p, 'pPr')?.cloneNode(true) as Element | undefined
  if (!properties) return fresh
  const mark = childOf(properties, 'rPr')
  if (mark && !without(mark, ...CHANGES)) properties.removeChild(mark)
  if (without(properties, 'sectPr', 'pPrChange', ...leaveOut)) fresh.appendChild(properties)
  return fresh
}
