// The parts of lots that planning takes, filtered and added up: by project, team, handover year; and lots that only
// nearly match the catalog.
import type { PlanningLink } from '#records/planning'
import type { Lot } from '#records/lots'
import { readNumber, round } from '#utils/numbers'
import { compareText } from '#utils/text'

export interface PlanningFilter {
  /** A handover year, or `KEPT_ONLY`. */
  nam: string
  nhom: string
  doi: string
  tim: string
}
export const KEPT_ONLY = '_conlai'

export function filterLinks(links: readonly PlanningLink[], { nam, nhom, doi, tim }: PlanningFilter) {
  const wanted = tim.trim().toLowerCase()
  return links.filter((link) => {
    if (nam === KEPT_ONLY ? !link.laConLai : nam && (link.laConLai || String(link.namBanGiao) !== nam)) return false
    if ((nhom && link.nhom !== nhom) || (doi && link.doi !== doi)) return false
    return !wanted || `${link.maLo}\n${link.duAn}`.toLowerCase().includes(wanted)
  })
}

/** Lots are counted by their key. */
export const lotOfLink = ({ loKey, maLo }: PlanningLink) => loKey || maLo
const year = ({ namBanGiao }: PlanningLink) => Number(namBanGiao) || 0
const area = ({ dienTich }: PlanningLink) => Number(dienTich) || 0
const lastWithout = (year: number) => year || Infinity

export interface ProjectGroup {
  duAn: string
  nhom: string
  raw: string
  kept: boolean
  /** The earliest; 0 for none. */
  nam: number
  soLo: number
  dt: number
  doi: Set<string>
}

export function groupByProject(rows: readonly PlanningLink[]): ProjectGroup[] {
  const groups = new Map<string, ProjectGroup>()
  for (const row of rows) {
    const { duAn = '', nhom = '', namBanGiaoRaw: raw = '', laConLai, doi } = row
    const group = groups.get(duAn) ?? {
      duAn,
      nhom,
      raw,
      kept: !!laConLai,
      nam: 0,
      soLo: 0,
      dt: 0,
      doi: new Set<string>(),
    }
    groups.set(duAn, group)
    group.soLo++
    group.dt += area(row)
    if (doi) group.doi.add(doi)
    if (year(row) && !laConLai) group.nam = Math.min(lastWithout(group.nam), year(row))
  }
  return [...groups.values()].sort((a, b) => lastWithout(a.nam) - lastWithout(b.nam) || b.dt - a.dt)
}

export interface TeamGroup {
  doi: string
  lots: Set<string>
  kept: number
  taken: number
  /** Hectares by handover year, 0 for none. */
  nam: Map<number, number>
}

export function groupByTeam(rows: readonly PlanningLink[]) {
  const teams = new Map<string, TeamGroup>()
  for (const row of rows) {
    const teamCode = row.doi || '(chưa rõ)'
    const team = teams.get(teamCode) ?? { doi: teamCode, lots: new Set(), kept: 0, taken: 0, nam: new Map() }
    teams.set(teamCode, team)
    team.lots.add(lotOfLink(row))
    if (row.laConLai) team.kept += area(row)
    else {
      team.taken += area(row)
      team.nam.set(year(row), (team.nam.get(year(row)) ?? 0) + area(row))
    }
  }
  const groups = [...teams.values()].sort((a, b) => b.taken + b.kept - a.taken - a.kept)
  const years = [...new Set(groups.flatMap(({ nam }) => [...nam.keys()]))].sort((a, b) => a - b)
  return { groups, years }
}

/** What goes in each year, and the rubber that is left after it. */
export function groupByYear(rows: readonly PlanningLink[]) {
  const years = new Map<number, { dt: number; lots: Set<string>; duAn: Set<string> }>()
  let [total, kept] = [0, 0]
  for (const row of rows) {
    total += area(row)
    if (row.laConLai) {
      kept += area(row)
      continue
    }
    const group = years.get(year(row)) ?? { dt: 0, lots: new Set(), duAn: new Set() }
    years.set(year(row), group)
    group.dt += area(row)
    group.lots.add(lotOfLink(row))
    group.duAn.add(row.duAn ?? '')
  }
  let left = total
  const all = [...years]
    .sort(([a], [b]) => a - b)
    .map(([nam, { dt, lots, duAn }]) => {
      left -= dt
      return { nam, dt: round(dt, 2), soLo: lots.size, soDA: duAn.size, conLai: round(Math.max(0, left), 2) }
    })
  return { total: round(total, 2), kept: round(kept, 2), years: all }
}

/** By handover year, those without one last, then by lot. */
export const inHandoverOrder = (rows: readonly PlanningLink[]) =>
  [...rows].sort(
    (a, b) =>
      lastWithout(a.laConLai ? 0 : year(a)) - lastWithout(b.laConLai ? 0 : year(b)) || compareText(a.maLo, b.maLo) || 0,
  )

// ---- lots that the catalog has under a longer code

export interface Suggestion {
  ma: string
  dt: number
  namTrong: number | string
  /** Without trees yet. */
  datTrong: boolean
  /** Its area is that of the roadmap. */
  khopDT: boolean
}
/** Hectares within which two areas are the same. */
const ROUNDING_HA = 0.011

/**
 * The roadmap may leave out the planting year of a lot code. One lot of the same area is it, or the only one; among
 * several nobody guesses.
 */
export function suggestLot(cut: string, planned: number, catalog: ReadonlyMap<string, Lot>): Suggestion | undefined {
  if (!cut) return undefined
  const candidates: Suggestion[] = []
  for (const [key, lot] of catalog) {
    if (!key.startsWith(cut)) continue
    const rest = key.slice(cut.length)
    if (!/^((19|20)\d\d|0)?$/.test(rest)) continue
    const dt = readNumber(lot.dienTich) ?? 0
    const bare = rest.length !== 4
    candidates.push({
      ma: lot.idvc_danhmuc_lo || key,
      dt,
      namTrong: lot.namTrong || (bare ? '' : rest),
      datTrong: bare,
      khopDT: planned > 0 && Math.abs(dt - planned) < ROUNDING_HA,
    })
  }
  const same = candidates.filter(({ khopDT }) => khopDT)
  if (same.length === 1) return same[0]
  return candidates.length === 1 ? candidates[0] : undefined
}

export interface PlanningReview {
  /** Lots that the catalog lacks, with the one that is probably meant. */
  missing: { ma: string; dt: number; goiY?: Suggestion }[]
  /** Lots whose parts add up to another area than the inventory has. */
  apart: { ma: string; parts: number; so: number; lech: number }[]
  /** Without trees yet. */
  bare: { ma: string; dt: number }[]
  /** Projects without a handover year. */
  undated: { duAn: string; dt: number }[]
}

/** `all` are the parts of the whole roadmap: a filter must not take some parts of a lot away. */
export function reviewOf(
  rows: readonly PlanningLink[],
  all: readonly PlanningLink[],
  catalog: ReadonlyMap<string, Lot>,
): PlanningReview {
  const parts = new Map<string, number>()
  for (const row of all) parts.set(lotOfLink(row), (parts.get(lotOfLink(row)) ?? 0) + area(row))
  const lots = new Map(rows.map((row) => [lotOfLink(row), row]))
  const review: PlanningReview = { missing: [], apart: [], bare: [], undated: [] }
  for (const [key, row] of [...lots].sort(([, a], [, b]) => compareText(a.maLo, b.maLo))) {
    const area = round(parts.get(key) ?? 0, 4)
    const lot = catalog.get(key)
    if (lot) {
      const hectares = readNumber(lot.dienTich) ?? 0
      const lech = round(area - hectares, 2)
      if (hectares && Math.abs(area - hectares) >= ROUNDING_HA && lech)
        review.apart.push({ ma: row.maLo, parts: area, so: hectares, lech })
    } else review.missing.push({ ma: row.maLo, dt: area, goiY: suggestLot(key, area, catalog) })
    if (Number(lot ? lot.namTrong : row.namTrong) === 0 && String((lot ?? row).namTrong ?? '') !== '')
      review.bare.push({ ma: row.maLo, dt: area })
  }
  review.apart.sort((a, b) => Math.abs(b.lech) - Math.abs(a.lech))
  review.undated = groupByProject(rows.filter((row) => !row.laConLai && !year(row))).map(({ duAn, dt }) => ({
    duAn,
    dt,
  }))
  return review
}
