// Where the texts of a PDF page lie over its picture, and which of them hold a citation.
import { findNumber } from '#kiemsoatvanban/core/document-number'
import { plainText } from '#kiemsoatvanban/core/plain-text'
import type { TextPiece } from '#utils/papers/pdf-text'

export interface PdfPage {
  /** From 1. */
  pageNum: number
  text: string
  items: TextPiece[]
}

/** In pixels of the drawn page; both matrices are six numbers, as the PDF reader gives them. */
export function placeOf(viewport: readonly number[], { transform = [], height = 0 }: TextPiece, scale: number) {
  const [a = 0, b = 0, c = 0, d = 0, e = 0, f = 0] = viewport
  const [a2 = 0, b2 = 0, , , e2 = 0, f2 = 0] = transform
  return {
    left: a * e2 + c * f2 + e,
    top: b * e2 + d * f2 + f - height * scale,
    size: Math.abs(a * a2 + c * b2) || 12,
  }
}

const plain = (text = '') => plainText(text).toLowerCase().replace(/\s+/g, '')

/**
 * The first page with the citation and the places of the texts that it runs over, also across lines and where each letter
 * is a text of its own. From the first page without it, its document number is looked for in its place.
 */
export function findPieces(pages: readonly PdfPage[], citation: string) {
  let wanted = plain(citation)
  if (!wanted) return undefined
  for (const { pageNum, items } of pages) {
    let text = ''
    const owners: number[] = []
    for (const [at, { str }] of items.entries()) {
      const piece = plain(str)
      text += piece
      for (let length = piece.length; length > 0; length--) owners.push(at)
    }
    if (!text.includes(wanted)) wanted = plain(findNumber(citation)) || wanted
    const pieces = new Set<number>()
    for (let at = text.indexOf(wanted); at >= 0; at = text.indexOf(wanted, at + wanted.length))
      for (const owner of owners.slice(at, at + wanted.length)) pieces.add(owner)
    if (pieces.size) return { pageNum, pieces: [...pieces] }
  }
  return undefined
}
