// Queries as people type and say them.
import { rightNow } from '#utils/server/server-clock'
import { unaccented } from '#utils/text'

/** The form in which names and queries are compared: plain small letters and numbers, one blank between. */
export const searchKey = (text: unknown) =>
  unaccented(text)
    .replace(/[^a-z0-9]+/g, ' ')
    .replace(/([a-z])(?=\d)|(\d)(?=[a-z])/g, '$1$2 ')
    .trim()
export const searchWords = (text: unknown) => searchKey(text).split(' ').filter(Boolean)

/** Words of a request for a lot that say nothing about which one. */
const fillers =
  'lo den toi di ve chi duong dan cho tim gap o dau gan nhat cua tai muon hay mo xem doi to nt nong truong'
const _TU_DEM = new Set(fillers.split(' '))

export interface LotQuery {
  toks: string[]
  /** The number of a reception point; empty: any. */
  to: string
}
export function parseLotQuery(query: string): LotQuery {
  const words = searchWords(query)
  if (words[0] === 'l') words.shift()
  const found: LotQuery = { toks: [], to: '' }
  for (let at = 0; at < words.length; at++) {
    const word = words[at]!
    if (word === 'to' && /^\d+$/.test(words[at + 1] ?? '')) found.to = words[++at]!
    else if (!_TU_DEM.has(word)) found.toks.push(word)
  }
  return found
}

const FROM_TO =
  /^(?:(?:đi|di|chỉ đường|chi duong|dẫn đường|dan duong|tìm đường|tim duong)\s+)?(?:từ|tu)\s+(.+?)\s+(?:đến|den|tới|toi|về|ve|sang|qua)\s+(.+)$/i
/** "từ đội Veloa đến nhà máy": the two places. */
export function splitFromTo(text: string): [from: string, to: string] | undefined {
  const [, from, to] = FROM_TO.exec(text.normalize('NFC').trim()) ?? []
  return from && to ? [from.trim(), to.trim()] : undefined
}

const doubled: [RegExp, string][] = [
  [/oô|ôo/g, 'ô'],
  [/aă|ăa/g, 'ă'],
  [/eê|êe/g, 'ê'],
  [/uư|ưu/g, 'ư'],
  [/oơ|ơo/g, 'ơ'],
]
/** Mends what Vietnamese keyboards leave behind, and "lo" for "lô". */
export function normalizeVietnamese(text: string): string {
  let mended = text
  for (const [wrong, right] of doubled) mended = mended.replace(wrong, right)
  return mended
    .replace(/lo\s+/gi, 'lô ')
    .replace(/^lo$/i, 'lô')
    .replace(/lô\s*lô/gi, 'lô')
}

/** "59 phút trước" */
export function formatTimeAgo(time: number, now = rightNow()): string {
  const minutes = Math.floor((now - time) / 60_000)
  if (minutes < 1) return 'Vừa xong'
  if (minutes < 60) return `${minutes} phút trước`
  const hours = Math.floor(minutes / 60)
  return hours < 24 ? `${hours} giờ trước` : `${Math.floor(hours / 24)} ngày trước`
}
