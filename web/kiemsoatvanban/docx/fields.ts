// Fields of a Word file: cross-references, dates and links, which write their result into the text anew when they are brought up
// to date.
import { type Atom, contentOf, setText } from './model'
import { elements, isWord, WORD_NAMESPACE } from './xml'

interface Field {
  code: string
  /** All but its result. */
  controls: Atom[]
  result: Atom[]
}

/** The fields (cross-references, dates …) that end in a paragraph, inner ones first. */
function fieldsOf(atoms: Atom[]): Field[] {
  const open: (Field & { inResult: boolean })[] = []
  const found: Field[] = []
  for (const atom of atoms) {
    const kind = fieldSign(atom)
    if (kind === 'begin') open.push({ code: '', controls: [], result: [], inResult: false })
    const field = open.at(-1)
    if (!field) continue
    if (kind === 'separate') field.inResult = true
    if (!field.inResult) field.code += atom.r.textContent ?? ''
    if (kind || !field.inResult) field.controls.push(atom)
    else if (atom.t) for (const each of open) each.result.push(atom)
    if (kind === 'end') found.push(open.pop()!)
  }
  return found
}

/** The short form of a field has no room for tracked changes of the field itself. */
export function spellOut(field: Element) {
  const doc = field.ownerDocument
  const add = (name: string, fill: (node: Element) => void) => {
    const run = field.parentNode!.insertBefore(doc.createElementNS(WORD_NAMESPACE, 'w:r'), field)
    fill(run.appendChild(doc.createElementNS(WORD_NAMESPACE, name)))
  }
  const sign = (type: string) => add('w:fldChar', (node) => node.setAttributeNS(WORD_NAMESPACE, 'w:fldCharType', type))
  sign('begin')
  add('w:instrText', (node) => setText(node, field.getAttributeNS(WORD_NAMESPACE, 'instr') ?? ''))
  sign('separate')
  for (const node of elements(field)) if (!isWord(node, 'fldData')) field.parentNode!.insertBefore(node, field)
  sign('end')
  field.parentNode!.removeChild(field)
}

/** A field whose whole result goes, goes too: it would write its result again. */
export function withFields(atoms: Atom[], removed: Set<Atom>) {
  for (const { controls, result } of fieldsOf(atoms))
    if (result.length && result.every((each) => removed.has(each))) for (const each of controls) removed.add(each)
  return atoms.filter((atom) => removed.has(atom))
}

/** The text of links and of forms is people's own. */
const KEEPS_TEXT = /^\s*(?:HYPERLINK|FORM)/

/** The result of a field of which a span takes only a part: what is put there would go when the field is brought up to date. */
export function resultCut(atoms: Atom[], from: number, to: number) {
  for (const { code, result } of fieldsOf(atoms)) {
    const [s, e] = [result[0]?.s ?? 0, result.at(-1)?.e ?? 0]
    if (from < e && to > s && (from > s || to < e) && !KEEPS_TEXT.test(code)) return { s, e }
  }
  return undefined
}

export const fieldSign = ({ r }: Atom) => {
  const [content] = contentOf(r)
  return content && isWord(content, 'fldChar') ? content.getAttributeNS(WORD_NAMESPACE, 'fldCharType') : ''
}

/** Do these runs end inside a field? */
export const inField = (runs: Atom[]) =>
  runs.filter((atom) => fieldSign(atom) === 'begin').length > runs.filter((atom) => fieldSign(atom) === 'end').length
