// Finds lots by number, team, code, variety or reception point: entries in, results out.
import { DOI_TEN, inHectares } from '#danduong/map/lots'
import type { Lot } from '#danduong/routing/route'
import type { GardenFeature } from '#records/garden-map'
import { showKm, kmBetween, type SearchResult } from './results'
import { parseLotQuery, searchKey, searchWords } from './words'

export interface LotEntry {
  /** The lot of the map; null: only the catalog knows it. */
  f: GardenFeature | null
  cat: boolean
  name: string
  malo: string
  /** Letters and name of the team. */
  doi: string
  tenDoi: string
  /** The number within the team. */
  so: string
  /** Number of the reception point. */
  to: string
  nam: string
  /** Hectares; 0: unknown. */
  dt: number
  giong: string
  center: Lot['center'] | null
  soNorm: string
  soLien: string
  doiNorm: string
  maloNorm: string
  maloLien: string
  giongNorm: string
  /** By a number that the lot has no longer. */
  former?: boolean
}
type Known = Pick<LotEntry, 'f' | 'name' | 'malo' | 'doi' | 'so' | 'to' | 'nam' | 'dt' | 'giong' | 'center'>

const joined = (text: string) => text.replaceAll(' ', '')
export function lotEntry(known: Known): LotEntry {
  const tenDoi = DOI_TEN[known.doi] ?? known.doi
  const [soNorm, maloNorm] = [searchKey(known.so), searchKey(known.malo)]
  return {
    ...known,
    cat: !known.f,
    tenDoi,
    soNorm,
    soLien: joined(soNorm),
    maloNorm,
    maloLien: joined(maloNorm),
    doiNorm: searchKey(`${known.doi} ${tenDoi}`),
    giongNorm: searchKey(known.giong),
  }
}

export const lotLabel = ({ so, tenDoi }: Pick<LotEntry, 'so' | 'tenDoi'>) => `Lô ${so}${tenDoi ? ` · ${tenDoi}` : ''}`

function _lotInfo({ to, dt, giong, nam, malo }: LotEntry) {
  const parts = [to && `Tổ ${to}`, dt && inHectares(dt), giong, nam && nam !== '0' && `trồng ${nam}`]
  return parts.filter(Boolean).join(' · ') + (malo ? `  [${malo}]` : '')
}
function catalogInfo({ center, malo }: LotEntry, d: number | null) {
  const where = center ? (d === null ? 'theo toạ độ' : `${showKm(d)} (theo toạ độ)`) : 'chưa có toạ độ'
  return `⚠ Chưa có ranh trên bản đồ · ${where} [${malo}]`
}

function resultOf(entry: LotEntry, d: number | null, score: number): SearchResult {
  const { name, tenDoi, to, center, so, doi, malo, f, cat } = entry
  return {
    name,
    farm: to ? `${tenDoi} · Tổ ${to}` : tenDoi,
    center,
    label: lotLabel(entry),
    info: cat ? catalogInfo(entry, d) : [d !== null && showKm(d), _lotInfo(entry)].filter(Boolean).join(' · '),
    score,
    so,
    doi,
    malo,
    f,
    d,
    cat,
  }
}

/** What a word of the query says for a lot; nothing: it speaks against it. */
function pointsOf(token: string, entry: LotEntry): number | undefined {
  const has = (text: string) => text.split(' ').includes(token)
  if (/^\d+$/.test(token)) {
    if (entry.soNorm === token) return 100
    if (entry.soNorm.startsWith(token)) return 40
    if (entry.nam === token) return 18
    if (entry.to === token) return 14
    if (has(entry.maloNorm)) return 10
    return entry.soNorm.includes(token) ? 6 : has(entry.giongNorm) ? 5 : undefined // "RRIV 106"
  }
  if (has(entry.doiNorm)) return 60
  if (entry.doiNorm.includes(token)) return 35
  if (entry.maloNorm.includes(token) || has(entry.soNorm)) return 15 // a lot may be renamed "3.6B" and keep its code
  return entry.giongNorm.includes(token) ? 5 : undefined
}

const teamWords = new Set(Object.entries(DOI_TEN).flatMap(([code, name]) => [searchKey(code), ...searchWords(name)]))
/** The numbers of a query, as one. */
const numbersOf = (words: string[]) => words.filter((word) => !teamWords.has(word)).join('')
/** Does a lot have the numbers as they were said? "3.10" also finds 10.3. */
export function hasSaidNumbers(query: string, { so = '', malo = '' }: Pick<SearchResult, 'so' | 'malo'>): boolean {
  const numbers = numbersOf(parseLotQuery(query).toks)
  return joined(searchKey(so)).startsWith(numbers) || joined(searchKey(malo)).includes(numbers)
}
/** Is this the lot's number, be it written with dots? */
export const isLotNumber = (query: string, { so }: Pick<SearchResult, 'so'>) =>
  joined(searchKey(so)) === numbersOf(parseLotQuery(query).toks)
const whole = (number = '') => parseInt(number, 10) || 0
const MAX_NEAR = 10

/** Best first. Without words that name a lot: the nearest ones. */
export function findLots(query: string, index: LotEntry[], from?: Lot['center']): SearchResult[] {
  const { toks, to } = parseLotQuery(query)
  const open = to ? index.filter((entry) => entry.to === to) : index
  if (!toks.length) {
    if (!from) return []
    return open
      .flatMap((entry) => (entry.center && !entry.former ? [{ entry, d: kmBetween(from, entry.center)! }] : []))
      .sort((a, b) => a.d - b.d)
      .slice(0, MAX_NEAR)
      .map(({ entry, d }) => ({
        ...resultOf(entry, d, 0),
        farm: entry.tenDoi,
        near: true,
        info: `${showKm(d)} · ${_lotInfo(entry)}`,
      }))
  }
  // "VA1.32004", as the other pages write VA-1.3-2004
  const code = joined(searchKey(query))
  const together = numbersOf(toks)
  const results: SearchResult[] = []
  for (const entry of open) {
    let score = entry.cat ? -5 : 0
    let fits = true
    for (const token of toks) {
      const points = pointsOf(token, entry)
      if (points === undefined) {
        fits = false
        break
      }
      score += points
    }
    if (!fits && (code.length < 5 || !entry.maloLien.startsWith(code))) continue
    if (entry.maloLien === code) score += 200
    if (together)
      score +=
        entry.soLien === together
          ? 150
          : entry.soLien.startsWith(together)
            ? 70
            : entry.maloLien.includes(together)
              ? 25
              : 0
    results.push(resultOf(entry, kmBetween(from, entry.center), score))
  }
  results.sort(
    (a, b) =>
      b.score! - a.score! ||
      (a.d !== null && b.d !== null ? a.d - b.d : 0) ||
      a.doi!.localeCompare(b.doi!, 'vi') ||
      whole(a.so) - whole(b.so),
  )
  const seen = new Set<string>()
  return results.filter(({ malo, doi, so }) => {
    const key = malo || `${doi}|${so}`
    return !seen.has(key) && seen.add(key)
  })
}
