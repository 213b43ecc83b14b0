// Codes of management-system standards in typed lists, and clauses of the standards.
import { STANDARDS } from '#iso/constants'
import { oneLine } from '#utils/text'

/** The column of a spreadsheet: "ISO 9001; 14001", or "IMS" or "Tất cả" for all. What the page does not know is left out. */
export function parseStandardsCSV(text: unknown): string[] {
  const typed = String(text ?? '')
    .normalize()
    .trim()
    .toUpperCase()
  if (['ALL', 'IMS', '*', 'TẤT CẢ'].includes(typed)) return [...STANDARDS]
  const named = new Set(typed.split(/[,;|]/).map((part) => part.trim().replace(/^ISO\s*/, '')))
  return [...named].filter((code) => STANDARDS.includes(code))
}

/** "7.5.1, 9.2" */
export const parseIsoClauses = (text: unknown): string[] => [
  ...new Set(
    String(text ?? '')
      .split(/[,;\n]/)
      .map((clause) => clause.trim())
      .filter(Boolean),
  ),
]

const NUMBER = '\\d{1,2}(?:\\.\\d{1,2}){0,3}'
const CLAUSES = new RegExp(`(?:điều khoản|khoản|clauses?)\\s+(${NUMBER}(?:\\s*(?:,|;|và|and|&)\\s*${NUMBER})*)`, 'giu')
const OUTSIDE = /\b(?:ISO(?:\/(?:IEC|TS|TR))?|IEC|TCVN|QCVN|ASTM|PEFC ST)\s?[A-Z]?\s?\d{1,6}(?:[-–:]\d{1,4})*/g

export interface Cited {
  documents: string[]
  clauses: string[]
  /** Codes of outside standards, as they are written. */
  standards: string[]
}

/** What the text of a document cites: others by their code, clauses after their word, outside standards. */
export function citedIn(text: string, docs: readonly { id: string; docCode?: string }[]): Cited {
  const hay = ` ${oneLine(text)} `
  const upper = hay.toUpperCase()
  const stands = (code: string) => {
    for (let at = upper.indexOf(code); at >= 0; at = upper.indexOf(code, at + 1))
      if (!/[\p{L}\d-]/u.test(upper[at - 1]!) && !/^(?:[\p{L}\d]|-\d)/u.test(upper.slice(at + code.length))) return true
    return false
  }
  const documents = docs.filter(({ docCode = '' }) => docCode.trim().length > 3 && stands(docCode.trim().toUpperCase()))
  const clauses = [...hay.matchAll(CLAUSES)]
    .flatMap(([, list]) => list!.match(new RegExp(NUMBER, 'g')) ?? [])
    .filter((clause) => parseInt(clause) >= 4 && parseInt(clause) <= 10) // the chapters that ask for something
  const standards = [...hay.matchAll(OUTSIDE)].map(([code]) => code.replace(/\s+/g, ' ').trim())
  return {
    documents: documents.map(({ id }) => id),
    clauses: [...new Set(clauses)],
    standards: [...new Set(standards)],
  }
}
