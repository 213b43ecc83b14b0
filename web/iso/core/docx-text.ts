// The words of a .docx file: a line for each paragraph or row, cells apart by tabs.
import { strFromU8, unzipSync } from 'fflate'

const MAIN = 'word/document.xml'
const signs: Record<string, string> = { lt: '<', gt: '>', amp: '&', quot: '"', apos: "'" }

/** What a field does ("PAGE", "FORMTEXT"), what was deleted, and the second copy of a text box. */
const UNSEEN = /<w:(instrText|delText)\b[^<>]*>[^<]*<\/w:\1>|<mc:Fallback>(?:(?!<mc:Fallback>)[\s\S])*?<\/mc:Fallback>/g

export function docxText(bytes: Uint8Array): string {
  // A small file can unpack to an endless one.
  const { [MAIN]: xml } = unzipSync(bytes, { filter: ({ name, originalSize }) => name === MAIN && originalSize < 5e7 })
  if (!xml) throw new Error('Tệp Word không đọc được')
  return strFromU8(xml)
    .replace(UNSEEN, '')
    .replace(/<\/w:p>(?=\s*<\/w:tc>)/g, '')
    .replace(/<w:noBreakHyphen\/>/g, '-')
    .replace(/<w:tab\/>|<\/w:tc>/g, '\t')
    .replace(/<w:br\/>|<\/w:(?:p|tr)>/g, '\n')
    .replace(/<[^<>]+>/g, '')
    .replace(/&(lt|gt|amp|quot|apos);/g, (_, name: string) => signs[name]!)
}
