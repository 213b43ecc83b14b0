// Which lot of the catalog a piece of the garden map belongs to. Codes are written differently in both, and names repeat
// from farm to farm and, after replanting, from planting to planting: farm, lot name and planting year decide together.
import type { Lot } from '#records/lots'
import { teams } from '#records/teams'
import { type Unit, unitPrefix } from '#records/units'
import { plantingYearOf, lotKeyOf, lotsByKey } from '#sanluong/core/lot-key'
import { unaccented, normCode } from '#utils/text'

export interface CatalogLot extends Lot {
  id: string
  /** It has left the catalog. */
  gone?: true
  /** Names of `chung_chi` in older records. */
  chungChi?: string
  ChungChi?: string
  certificate?: string
}
export type CatalogUnit = Unit & { id: string }

export const codeOfLot = (lot: CatalogLot) => lot.idvc_danhmuc_lo || lot.id
/** Also those that it had before: goods may still name them. */
export const codesOfLot = (lot: CatalogLot) => [codeOfLot(lot), ...(lot.maCu ?? [])]
export const certificateOf = (lot: CatalogLot) =>
  [lot.chung_chi, lot.chungChi, lot.ChungChi, lot.certificate].find((one) => one !== undefined && one !== null)

/** The farm whose code begins the text: "VA-5HK-" → "Veloa". */
export const farmOfCode = (text: unknown): string | undefined => {
  const [first = ''] = String(text ?? '')
    .trim()
    .toUpperCase()
    .split(/[-\s]+/)
  const farm = first.slice(0, 2)
  return Object.hasOwn(teams, farm) ? teams[farm as keyof typeof teams] : undefined
}

/** "Đội sản xuất Veloa", "NT Veloa" and "Veloa" have one keyword. */
function farmOfName(name: unknown): string {
  const text = normCode(name)
  return (
    Object.values(teams)
      .map(normCode)
      .find((farm) => text.includes(farm)) ?? text
  )
}

export const farmOfUnit = (unit: CatalogUnit) =>
  normCode(farmOfCode(unitPrefix(unit))) || farmOfName(unit.ten_doi || unit.id)

export const farmOfFeature = (teamCode: unknown, lotCode: unknown) =>
  normCode(farmOfCode(teamCode) ?? farmOfCode(lotCode)) || farmOfName(teamCode)

/** "Lô 10_1", "10-1" and "10.1" are one name, "101" is another. */
export const lotName = (name: unknown) =>
  unaccented(name)
    .replace(/^lo(?=[\s\d._-])/, '')
    .replace(/\s/g, '')
    .replace(/[-_,]/g, '.')
    .replace(/^\.+/, '')
    .toUpperCase()

/** Empty for a lot without a name: all of them would meet under one key. */
export function farmLotKey(farm: string, name: unknown) {
  const lot = lotName(name)
  return lot && `F|${farm}|${lot}`
}

const yearIn = (value: unknown) => /(?:19|20)\d{2}/.exec(String(value ?? ''))?.[0]
const yearOfCode = (code: string) => plantingYearOf(code) || undefined
const plantedIn = (lot: CatalogLot) => yearIn(lot.namTrong) ?? yearIn(lot.nam_trong)
export const yearOfLot = (lot: CatalogLot) => plantedIn(lot) ?? yearOfCode(codeOfLot(lot))

/**
 * Finds records by code: by the lot key first, and by letters and digits alone only where those name one lot. (Without
 * its point lot 10.1 of 2022 reads like lot 101.)
 */
export function byLotCode<Item>(items: Iterable<Item>, codeOf: (item: Item) => string, last = false) {
  const exact = new Map<string, Item>()
  const bare = new Map<string, Set<string>>()
  for (const item of items) {
    const key = lotKeyOf(codeOf(item))
    if (!key) continue
    if (last || !exact.has(key)) exact.set(key, item)
    const letters = normCode(key)
    if (!bare.has(letters)) bare.set(letters, new Set())
    bare.get(letters)!.add(key)
  }
  return {
    exact: (code: unknown) => exact.get(lotKeyOf(code)),
    loose(code: unknown) {
      const keys = bare.get(normCode(code))
      return keys?.size === 1 ? exact.get([...keys][0]!) : undefined
    },
  }
}

export interface WantedLot {
  farm: string
  name: unknown
  code: unknown
  year?: number | null
}

export function lotMatcher(lots: readonly CatalogLot[], farmOf: (lot: CatalogLot) => string) {
  const named = new Map<string, CatalogLot>()
  for (const lot of lots) {
    const key = farmLotKey(farmOf(lot), lot.ten_lo)
    if (!key) continue
    const years = new Set([yearOfCode(codeOfLot(lot)), plantedIn(lot)])
    for (const one of [key, ...[...years].filter(Boolean).map((year) => `${key}|${year}`)]) {
      const held = named.get(one)
      if (!held || (!held.chung_chi && lot.chung_chi)) named.set(one, lot)
    }
  }
  const [known, coded] = [lotsByKey(lots), byLotCode(lots, codeOfLot, true)]

  return ({ farm, name, code, year }: WantedLot): CatalogLot | undefined => {
    const key = farmLotKey(farm, name)
    const same = named.get(key)
    if (!year && same) return same
    const planted = named.get(`${key}|${year}`)
    if (planted) return planted
    // A replanted lot is another one: only its own code can name an entry of the earlier planting.
    if (same && [undefined, String(year)].includes(yearOfLot(same))) return same
    return known.get(lotKeyOf(code)) ?? coded.loose(code)
  }
}
