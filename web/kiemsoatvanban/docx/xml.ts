// The XML of Word files: names, text that may stand in it, and the few steps through its tree.
import { thisMoment } from '#utils/dates'
import { escapeHtml } from '#utils/html'

export const WORD_NAMESPACE = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main'
export const REL_COMMENTS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/comments'
export const CT_COMMENTS = 'application/vnd.openxmlformats-officedocument.wordprocessingml.comments+xml'
export const KHAI_BAO = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'
export const AUTHOR = 'AI rà soát'

/** The browser's own unless given: Node has none. */
export interface XmlTools {
  DOMParser?: typeof DOMParser
  XMLSerializer?: typeof XMLSerializer
}

/** Signs that no XML may hold, whatever they come from: one of them, and Word refuses the file. */
export const xmlText = (text: string) =>
  text.replace(
    // oxlint-disable-next-line no-control-regex
    /[\0-\x08\x0b-\x1f\ufffe\uffff]|[\ud800-\udbff](?![\udc00-\udfff])|(?<![\ud800-\udbff])[\udc00-\udfff]/g,
    '',
  )
export const escapeXml = (value: unknown) => escapeHtml(xmlText(String(value ?? '')))

/** The current time as marks and comments carry it. */
export const markTime = () =>
  thisMoment()
    .toISOString()
    .replace(/\.\d+Z$/, 'Z')

export function parseXml(text: string, { DOMParser: Parser = DOMParser }: XmlTools): Document | null {
  try {
    const doc = new Parser().parseFromString(text, 'application/xml')
    return doc.getElementsByTagName('parsererror').length ? null : doc
  } catch {
    return null
  }
}

export const elements = (parent: Node) =>
  Array.from(parent.childNodes).filter((node): node is Element => node.nodeType === 1)

export const isWord = (node: Element, ...names: string[]) =>
  node.namespaceURI === WORD_NAMESPACE && names.includes(node.localName)

export const childOf = (parent: Node, name: string) => elements(parent).find((node) => isWord(node, name))
