// What is kept of a land title, which lots it covers, and when its term ends.
import type { LandTitle, LegalBoundary, TitleFile, TitleKind } from '#records/land-titles'
import type { Plot } from '#records/plots'
import { addDays } from '#utils/dates'
import { type Ring, outlinesMeet, outlineParts } from '#utils/map/geo'
import { readNumber } from '#utils/numbers'
import { isEqual } from '#utils/together/merge'

/** In the order of every list and menu. */
export const TITLE_KINDS: readonly { k: TitleKind; n: string; i: string; c: string }[] = [
  { k: 'gcn', n: 'Giấy chứng nhận QSDĐ', i: '📕', c: '#16a34a' },
  { k: 'qdgiao', n: 'Quyết định giao đất', i: '📜', c: '#2563eb' },
  { k: 'hdthue', n: 'Hợp đồng thuê đất', i: '📑', c: '#7c3aed' },
  { k: 'banve', n: 'Bản vẽ pháp lý', i: '🗺️', c: '#0891b2' },
  { k: 'gpkd', n: 'Giấy phép kinh doanh', i: '🏢', c: '#b45309' },
]
export const titleKind = (key: string | undefined) =>
  TITLE_KINDS.find(({ k }) => k === key) ?? { k: key ?? '', n: key || 'Khác', i: '📄', c: '#64748b' }

export interface TitleInput {
  id?: string | null
  soHieu?: string
  loai?: string
  ngayCap?: string
  coQuanCap?: string
  dienTich?: number | string | null
  thoiHan?: string
  ghiChu?: string
  loCodes?: readonly string[]
  files?: readonly TitleFile[]
  ranh?: LegalBoundary | null
}
export type TitleFields = Omit<
  LandTitle,
  'createdAt' | 'createdBy' | 'createdByName' | 'updatedAt' | 'updatedBy' | 'updatedByName' | 'source'
>

const trimmed = (text: string | undefined) => String(text ?? '').trim()

/** Hectares to four decimals. A text that is no number is refused: it would be lost. */
function area(value: TitleInput['dienTich']) {
  if (value === undefined || value === null || !String(value).trim()) return null
  const number = readNumber(value)
  if (number === null) throw new Error('Diện tích trên sổ chưa phải là số')
  return Math.round(number * 10_000) / 10_000
}

export function titleFields(input: TitleInput, keyOf: (code: unknown) => string): TitleFields {
  const loCodes = (input.loCodes ?? []).map(trimmed).filter(Boolean)
  return {
    soHieu: trimmed(input.soHieu),
    loai: input.loai ?? '',
    ngayCap: input.ngayCap || '',
    coQuanCap: trimmed(input.coQuanCap),
    dienTich: area(input.dienTich),
    thoiHan: input.thoiHan || '',
    ghiChu: trimmed(input.ghiChu),
    loCodes,
    loKeys: loCodes.map(keyOf),
    files: [...(input.files ?? [])],
    ranh: input.ranh ?? null,
  }
}

/** What is wrong with it, in the order of the form. */
export function titleFault({ soHieu, loai, loCodes }: TitleFields) {
  if (!soHieu) return 'Nhập số hiệu sổ'
  if (!TITLE_KINDS.some(({ k }) => k === loai)) return 'Chọn loại giấy tờ'
  return loCodes.length ? '' : 'Chọn ít nhất một lô thuộc sổ này'
}

/** A list that two people changed: mine, with what came to the stored one since I saw it and without what went. */
function together<Item>(
  before: readonly Item[],
  mine: readonly Item[],
  stored: readonly Item[],
  key: (one: Item) => string,
) {
  const [old, own, now] = [before, mine, stored].map((list) => new Set(list.map(key)))
  return [
    ...mine.filter((one) => now!.has(key(one)) || !old!.has(key(one))),
    ...stored.filter((one) => !old!.has(key(one)) && !own!.has(key(one))),
  ]
}

/** What a person made of the title that was shown, on top of what is stored by now. */
export function mergedTitle(
  before: TitleFields,
  mine: TitleFields,
  stored: TitleFields,
  keyOf: (code: unknown) => string,
): TitleFields {
  const merged = { ...stored }
  for (const field of Object.keys(mine) as (keyof TitleFields)[])
    if (!isEqual(mine[field], before[field])) Object.assign(merged, { [field]: mine[field] })
  merged.loCodes = together(before.loCodes, mine.loCodes, stored.loCodes, keyOf)
  merged.loKeys = merged.loCodes.map(keyOf)
  merged.files = together(before.files, mine.files, stored.files, ({ path, url }) => path || url)
  return merged
}

/** The legal boundary for the map; a closed triangle has four positions. */
export const drawableRing = (ranh: LegalBoundary | null | undefined): Ring | null =>
  ranh && ranh.ring.length > 3 ? ranh.ring.map(({ lat, lng }) => [lng, lat]) : null

export const isExpired = ({ thoiHan }: Pick<LandTitle, 'thoiHan'>, today: string) => !!thoiHan && thoiHan < today

/** Those whose term ends within so many days, or has ended: the first to end first. */
export const expiringTitles = <Title extends Pick<LandTitle, 'thoiHan'>>(
  titles: readonly Title[],
  days: number,
  today: string,
) =>
  titles
    .filter(({ thoiHan }) => thoiHan && thoiHan <= addDays(today, days))
    .map((title) => ({ ...title, _hetHan: isExpired(title, today) }))
    .sort((one, other) => (one.thoiHan < other.thoiHan ? -1 : one.thoiHan > other.thoiHan ? 1 : 0))

function boxOf(ring: Ring) {
  const [lngs, lats] = [ring.map((at) => at[0]!), ring.map((at) => at[1]!)]
  const least = (all: number[]) => all.reduce((one, other) => Math.min(one, other), Infinity)
  const most = (all: number[]) => all.reduce((one, other) => Math.max(one, other), -Infinity)
  return { west: least(lngs), east: most(lngs), south: least(lats), north: most(lats) }
}

/** Codes of the lots that share ground with the boundary, also those that only touch it. */
export function lotsUnder(ring: Ring, plots: readonly Plot[]): string[] {
  const parcel = { type: 'Polygon' as const, coordinates: [ring] }
  const mine = boxOf(ring)
  const hit = new Set<string>()
  for (const { geometry, loCode, code } of plots) {
    const lot = loCode || code
    if (!geometry || !lot || hit.has(lot)) continue
    const touches = outlineParts(geometry).some(([border = []]) => {
      if (border.length < 3) return false
      const { west, east, south, north } = boxOf(border)
      if (west > mine.east || east < mine.west || south > mine.north || north < mine.south) return false
      return outlinesMeet(parcel, { type: 'Polygon', coordinates: [border] })
    })
    if (touches) hit.add(lot)
  }
  return [...hit].sort()
}
