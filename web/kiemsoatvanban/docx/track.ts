// Writes edits into the text of a Word file as tracked changes: refused, the old text stands there again, accepted, the new one.
import { chotSua, type PlacedEdit } from '#kiemsoatvanban/corrections/core/apply'
import type { Choices } from '#kiemsoatvanban/corrections/core/edits'
import { sharedEnds } from '#kiemsoatvanban/corrections/core/locate'
import type { Edit } from '#records/document-revisions'
import type { WordOptions } from './build'
import { fieldSign, inField, resultCut, spellOut, withFields } from './fields'
import { paragraphToFollow, newRun, continuesList, formatOf, mainFormat, paragraphLike } from './formatting'
import {
  runsOf,
  splitRunAt,
  wordModel,
  paragraphAt,
  type Atom,
  contentOf,
  type Paragraph,
  readMainPart,
  runsIn,
  type WordModel,
} from './model'
import { AUTHOR, childOf, elements, isWord, KHAI_BAO, markTime, WORD_NAMESPACE, type XmlTools } from './xml'

export interface TrackOptions extends WordOptions, XmlTools {
  /** The time that marks and comments carry. */
  ngay?: string
  /** The first id for marks and comments; the file must not know it yet. */
  idBatDau?: number
}

const after = <Fresh extends Node>(node: Node, fresh: Fresh): Fresh =>
  node.parentNode!.insertBefore(fresh, node.nextSibling)

/** The paragraph or table behind a paragraph, in the same cell or text box. */
function neighbour(p: Element, step: 'nextSibling' | 'previousSibling' = 'nextSibling'): Element | null {
  for (let node = p[step]; node; node = node[step])
    if (node.nodeType === 1 && isWord(node as Element, 'p', 'tbl', 'sdt', 'customXml', 'sectPr')) return node as Element
  return null
}

const endsSection = (p: Element) => {
  const properties = childOf(p, 'pPr')
  return !!properties && !!childOf(properties, 'sectPr')
}

/** May the next paragraph join this one? A section's end holds its page set-up: that must not go with a correction. */
function joinsNext(p: Element) {
  const next = neighbour(p)
  return !!next && isWord(next, 'p') && !endsSection(p)
}

/** Where a paragraph's own mark is tracked as inserted or deleted. */
const markHome = (p: Element) => {
  const properties = childOf(p, 'pPr')
  return properties && childOf(properties, 'rPr')
}

/** Records that the paragraph's end itself was inserted or deleted. */
function danhDauDoan(p: Element, mark: Element) {
  const doc = p.ownerDocument
  const properties =
    childOf(p, 'pPr') ??
    (p.insertBefore(doc.createElementNS(WORD_NAMESPACE, 'w:pPr'), p.firstChild) as unknown as Element)
  const behind = childOf(properties, 'sectPr') ?? childOf(properties, 'pPrChange') ?? null
  const home =
    childOf(properties, 'rPr') ?? properties.insertBefore(doc.createElementNS(WORD_NAMESPACE, 'w:rPr'), behind)
  // An insertion that somebody else has tracked stands first.
  const inserted = mark.localName === 'del' && childOf(home, 'ins')
  home.insertBefore(mark, inserted ? inserted.nextSibling : home.firstChild)
}

const isNote = ({ r }: Atom) => contentOf(r).some((node) => isWord(node, 'footnoteReference', 'endnoteReference'))

/**
 * The runs up to an offset, with the ends of fields that close there: new text comes behind a field, not into it. The sign
 * of a footnote stays with the words that it explains.
 */
function before({ atoms }: Paragraph, offset: number) {
  let count = atoms.length
  while (count && !(atoms[count - 1]!.t && atoms[count - 1]!.e <= offset)) count--
  while (count && atoms[count] && (fieldSign(atoms[count]!) === 'end' || isNote(atoms[count]!))) count++
  return atoms.slice(0, count)
}

/** One pass over a document. Edits come from the last to the first, so that earlier places stay true. */
class Tracker {
  readonly comments: { id: number; text: string }[] = []
  private readonly marks = new Set<Node>()

  constructor(
    private readonly doc: Document,
    private readonly model: WordModel,
    private readonly author: string,
    private readonly date: string,
    public nextId: number,
    private readonly tracked: boolean,
  ) {}

  private element(name: string, attributes: Record<string, string | number> = {}) {
    const element = this.doc.createElementNS(WORD_NAMESPACE, `w:${name}`)
    for (const [key, value] of Object.entries(attributes))
      element.setAttributeNS(WORD_NAMESPACE, `w:${key}`, String(value))
    return element
  }

  private mark(kind: 'ins' | 'del', ...content: Element[]) {
    const mark = this.element(kind, { id: this.nextId++, author: this.author, date: this.date })
    for (const each of content) mark.appendChild(each)
    this.marks.add(mark)
    return mark
  }

  private inserted = (text: string, format?: Element | null) => this.mark('ins', newRun(this.doc, format, text))

  /** This pass's own mark on the end of a paragraph. */
  private ownEnd(p: Element, kind: 'ins' | 'del') {
    const home = markHome(p)
    return home && elements(home).find((node) => isWord(node, kind) && this.marks.has(node))
  }

  /** Marks never stand in each other: what comes beside a run comes beside the outermost mark around it. */
  private ngoai(node: Element): Element {
    let outermost = node
    for (let up = node.parentNode; up; up = up.parentNode) if (this.marks.has(up)) outermost = up as Element
    return outermost
  }

  /** The element behind which text at the offset belongs; null at the paragraph's beginning. */
  private anchor(para: Paragraph, offset: number): Element | null {
    const last = before(para, offset).at(-1)
    return last ? this.ngoai(last.r) : null
  }

  private remove(para: Paragraph, from: number, to: number): Element[] {
    // What the text doesn't show stays: pictures, footnotes, comments of others.
    const removed = new Set(para.atoms.filter(({ s, e, t }) => t && s >= from && e <= to))
    const marks: Element[] = []
    for (const { r } of withFields(para.atoms, removed)) {
      for (const node of contentOf(r)) {
        const name = isWord(node, 't') ? 'delText' : isWord(node, 'instrText') ? 'delInstrText' : ''
        if (!name) continue
        const deleted = this.element(name)
        deleted.textContent = node.textContent
        deleted.setAttributeNS('http://www.w3.org/XML/1998/namespace', 'xml:space', 'preserve')
        r.replaceChild(deleted, node)
      }
      const last = marks.at(-1)
      if (last && last.nextSibling === r) last.appendChild(r)
      else {
        const mark = this.mark('del')
        r.parentNode!.insertBefore(mark, r)
        mark.appendChild(r)
        marks.push(mark)
      }
    }
    return marks
  }

  /** Puts a node behind the anchor, or at the paragraph's beginning. */
  private put(p: Element, anchor: Element | null, node: Element) {
    if (anchor) {
      let behind = anchor
      // Word keeps insertions side by side: one of somebody else is parted for ours.
      if (this.tracked && isWord(node, 'ins'))
        while (isWord(behind.parentNode as Element, 'ins')) behind = this.part(behind)
      return after(behind, node)
    }
    const properties = childOf(p, 'pPr')
    return p.insertBefore(node, properties ? properties.nextSibling : p.firstChild)
  }

  /** Replaces a span of one paragraph; each further text begins a paragraph. Gives the marks in their order. */
  private change(i: number, from: number, to: number, texts: string[]): Element[] {
    const para = this.model.paras[i]!
    splitRunAt(para, from)
    splitRunAt(para, to)
    const beside = para.atoms.filter(({ e, t }) => t && e <= to).at(-1) ?? para.atoms[0]
    const format = formatOf(beside?.r)
    const marks = this.remove(para, from, to)
    // Refused, somebody else's insertion would take along what stands for text outside it.
    const outside = this.tracked ? [] : marks.filter((mark) => !isWord(mark.parentNode as Element, 'ins'))
    const anchor = outside.at(-1) ?? marks.at(-1) ?? this.anchor(para, from)
    // A field cannot run on into another paragraph: there a new line must do.
    const lines = inField(before(para, to)) || !this.divides(para.p, anchor) ? [texts.join('\n')] : texts
    return [...marks, ...this.insert(para, i, anchor, lines, format)]
  }

  private insert(para: Paragraph, i: number, anchor: Element | null, texts: string[], format?: Element | null) {
    const [first = '', ...more] = texts
    const { p } = para
    const last = !this.followed(p, anchor) && !this.ownEnd(p, 'del')
    if (last) while (more.length && !more.at(-1)) more.pop()
    const marks: Element[] = []
    const add = (text: string, home: Element, behind: Element | null, look = format) => {
      if (!text) return
      const mark = this.inserted(text, look)
      this.put(home, behind, mark)
      marks.push(mark)
    }
    const kin = (text: string) => paragraphToFollow(this.model, i, text, continuesList(para, text))
    const paragraph = (text: string) => {
      const like = kin(text)
      const fresh = paragraphLike(like.p, 'pageBreakBefore')
      danhDauDoan(fresh, this.mark('ins'))
      add(text, fresh, null, mainFormat(like))
      return fresh
    }
    if (!more.length) add(first, p, anchor)
    else if (last && !first && joinsNext(p)) {
      let at = p
      for (const text of more) at = after(at, paragraph(text))
    } else {
      // The end of the old paragraph stays behind its text: the new ends come before it.
      const head = this.divide(p, anchor)
      danhDauDoan(head, this.mark('ins'))
      add(first, head, head.lastChild && !isWord(head.lastChild as Element, 'pPr') ? (head.lastChild as Element) : null)
      for (const text of more.slice(0, -1)) p.parentNode!.insertBefore(paragraph(text), p)
      const text = more.at(-1)!
      const like = last ? kin(text) : para
      add(text, p, null, like === para ? format : mainFormat(like))
      if (like !== para) this.restyle(p, like.p)
      para.p = head
    }
    return marks
  }

  /** Sets a paragraph like another one, as a tracked change. */
  private restyle(p: Element, like: Element) {
    const old = childOf(p, 'pPr')
    if (old && childOf(old, 'pPrChange')) return
    const change = this.element('pPrChange', { id: this.nextId++, author: this.author, date: this.date })
    this.marks.add(change)
    const before = change.appendChild(this.element('pPr'))
    const fresh = childOf(paragraphLike(like, 'pageBreakBefore', 'rPr'), 'pPr') ?? this.element('pPr')
    for (const node of old ? elements(old) : []) (isWord(node, 'rPr', 'sectPr') ? fresh : before).appendChild(node)
    fresh.appendChild(change)
    if (old) p.replaceChild(fresh, old)
    else p.insertBefore(fresh, p.firstChild)
  }

  /** Does text that stays follow in the paragraph? */
  private followed(p: Element, anchor: Element | null) {
    if (!anchor) return runsOf(p).some(isLive)
    for (let node: Node = anchor; node !== p; node = node.parentNode!)
      for (let next = node.nextSibling; next; next = next.nextSibling)
        if (next.nodeType === 1 && runsIn(next as Element).some(isLive)) return true
    return false
  }

  /** Can the paragraph be parted behind the anchor? Not inside a form's field. */
  private divides(p: Element, anchor: Element | null) {
    for (let node = anchor; node && node.parentNode !== p; node = node.parentNode as Element)
      if (node.nextSibling && !isWord(node.parentNode as Element, 'hyperlink', 'ins')) return false
    return true
  }

  /** Parts the element around a node behind that node, and gives its first half. */
  private part(last: Element): Element {
    const box = last.parentNode as Element
    if (last.nextSibling) {
      const rest = box.cloneNode(false) as Element
      if (isWord(box, 'ins')) rest.setAttributeNS(WORD_NAMESPACE, 'w:id', String(this.nextId++))
      while (last.nextSibling) rest.appendChild(last.nextSibling)
      after(box, rest)
    }
    return box
  }

  /** Moves what stands up to the anchor into a new paragraph in front. */
  private divide(p: Element, anchor: Element | null): Element {
    const head = paragraphLike(p)
    p.parentNode!.insertBefore(head, p)
    let last = anchor
    while (last && last.parentNode !== p) last = this.part(last)
    for (const node of last ? Array.from(p.childNodes) : []) {
      if (node.nodeType !== 1 || !isWord(node as Element, 'pPr')) head.appendChild(node)
      if (node === last) break
    }
    return head
  }

  /** `free`: the text between the corrections before and behind it. */
  write({ a, b, e }: PlacedEdit, free: { from: number; to: number }, note?: string) {
    const { paras } = this.model
    const to = paragraphAt(this.model, b, false)
    let from = paragraphAt(this.model, a, true)
    // Text between the two line feeds that part two paragraphs is one of its own.
    const between = from.i > to.i
    if (between) from = to
    const texts = `${between ? '\n' : ''}${e.replace}`.split(/\n+/)
    const marks: Element[] = []
    const change = (i: number, start: number, end: number, pieces: string[]) => {
      const [text = ''] = pieces
      const { text: whole, atoms, bd } = paras[i]!
      const old = whole.slice(start, end)
      const { dau, cuoi } = pieces.length === 1 && old ? sharedEnds(old, text) : { dau: 0, cuoi: 0 }
      const fresh = pieces.length === 1 ? [text.slice(dau, text.length - cuoi)] : [...pieces]
      let [first, last] = [start + dau, end - cuoi]
      for (let cut; (cut = resultCut(atoms, first, last));) {
        const [s, e] = [Math.min(first, cut.s), Math.max(last, cut.e)]
        if (bd + s < free.from || bd + e > free.to) break
        fresh[0] = whole.slice(s, first) + fresh[0]
        fresh.push(fresh.pop()! + whole.slice(last, e))
        ;[first, last] = [s, e]
      }
      marks.unshift(...this.change(i, first, last, fresh))
    }
    const startIn = (i: number) => (i === from.i ? from.o : 0)
    const endIn = (i: number) => (i === to.i ? to.o : paras[i]!.text.length)
    // Paragraph for paragraph as far as both sides have them, so that each keeps its look.
    const pairs = Math.min(to.i - from.i, texts.length - 1)
    const rest = from.i + pairs
    for (let i = to.i; i > rest; i--) {
      change(i, 0, endIn(i), [''])
      if (neighbour(paras[i - 1]!.p) === paras[i]!.p && joinsNext(paras[i - 1]!.p))
        danhDauDoan(paras[i - 1]!.p, this.mark('del'))
    }
    change(rest, startIn(rest), endIn(rest), texts.slice(pairs))
    for (let i = rest - 1; i >= from.i; i--) change(i, startIn(i), endIn(i), [texts[i - from.i]!])
    if (note) this.comment(note, marks, paras[from.i]!, from.o)
  }

  private comment(text: string, marks: Element[], para: Paragraph, offset: number) {
    const id = this.nextId++
    this.comments.push({ id, text })
    const start = this.element('commentRangeStart', { id })
    const end = this.element('commentRangeEnd', { id })
    const reference = this.element('r')
    reference.appendChild(this.element('commentReference', { id }))
    const [first] = marks
    if (first) {
      first.parentNode!.insertBefore(start, first)
      after(marks.at(-1)!, end)
    } else {
      this.put(para.p, this.anchor(para, offset), start)
      after(start, end)
    }
    // In a new paragraph the comment goes with it when it is refused.
    const home = end.parentNode as Element
    after(end, isWord(home, 'p') && this.ownEnd(home, 'ins') ? this.mark('ins', reference) : reference)
  }

  /** Paragraphs whose whole text goes disappear, and one that keeps text keeps its own look. */
  tidy() {
    for (const { p } of [...this.model.paras].reverse()) {
      const before = neighbour(p, 'previousSibling')
      const joined = before && isWord(before, 'p') && this.ownEnd(before, 'del')
      if (this.ownEnd(p, 'ins')) {
        if (!joined && !elements(p).some((node) => !isWord(node, 'pPr'))) p.parentNode!.removeChild(p)
        continue
      }
      if (joined || !Array.from(p.getElementsByTagNameNS(WORD_NAMESPACE, 'del')).some((node) => this.marks.has(node)))
        continue
      const chain = [p]
      while (this.ownEnd(chain.at(-1)!, 'del')) chain.push(neighbour(chain.at(-1)!)!)
      const end = chain.at(-1)!
      const live = chain.filter((each) => runsOf(each).some(isLive))
      if (live.length > 1 || this.ownEnd(end, 'ins') || !joinsNext(end)) continue
      for (const each of chain) {
        const mark = this.ownEnd(each, 'del')
        if (each === live[0]) mark?.parentNode!.removeChild(mark)
        else if (!mark) danhDauDoan(each, this.mark('del'))
      }
    }
  }

  /** The clean copy: this pass's own changes as if somebody had accepted them. */
  accept() {
    for (const mark of this.marks as Set<Element>) {
      const parent = mark.parentNode
      if (!parent) continue
      if (isWord(parent as Element, 'rPr')) {
        const p = parent.parentNode!.parentNode as Element
        parent.removeChild(mark)
        if (mark.localName === 'ins') continue
        const next = neighbour(p)!
        const properties = childOf(next, 'pPr')
        const first = properties ? properties.nextSibling : next.firstChild
        for (const node of Array.from(p.childNodes))
          if (node.nodeType !== 1 || !isWord(node as Element, 'pPr')) next.insertBefore(node, first)
        p.parentNode!.removeChild(p)
        continue
      }
      if (mark.localName === 'ins') while (mark.firstChild) parent.insertBefore(mark.firstChild, mark)
      parent.removeChild(mark)
    }
  }
}

/** Anything that a reader would miss. */
const isLive = (run: Element) =>
  contentOf(run).some((node) => !isWord(node, 'commentReference', 'lastRenderedPageBreak'))

export function suaDocumentXml(xml: string, edits: readonly Edit[], choices: Choices, options: TrackOptions = {}) {
  const { danhDau, chuThich = {}, tacGia, ngay, idBatDau = 900_000 } = options
  const doc = readMainPart(xml, options)
  Array.from(doc.getElementsByTagNameNS(WORD_NAMESPACE, 'fldSimple')).forEach(spellOut)
  const model = wordModel(doc)
  const { chot, loi, canhBao } = chotSua(model.full, edits, choices)
  const tracked = danhDau !== false
  const tracker = new Tracker(doc, model, tacGia || AUTHOR, ngay || markTime(), idBatDau, tracked)
  for (let at = chot.length - 1; at >= 0; at--) {
    const free = { from: chot[at - 1]?.b ?? 0, to: chot[at + 1]?.a ?? Infinity }
    tracker.write(chot[at]!, free, tracked ? chuThich[chot[at]!.sua] : undefined)
  }
  tracker.tidy()
  if (!tracked) tracker.accept()
  const Writer = options.XMLSerializer ?? XMLSerializer
  const written = new Writer().serializeToString(doc)
  return {
    xml: written.startsWith('<?xml') ? written : KHAI_BAO + written,
    comments: tracker.comments,
    idTiep: tracker.nextId,
    daAp: chot.map(({ sua }) => sua).sort((x, y) => x - y),
    loi,
    canhBao,
    toanVan: model.full,
  }
}
