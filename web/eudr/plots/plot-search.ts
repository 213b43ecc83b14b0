// Finds plots by the codes that tanks, lots, statements and people use for them.
import type { FormerPlot, Plot } from '#records/plots'
import { lotKeyOf, lotsByKey } from '#sanluong/core/lot-key'
import { containsPoint } from '#utils/map/geo'
import { readNumber } from '#utils/numbers'
import { normCode } from '#utils/text'
import {
  byLotCode,
  type CatalogLot,
  type CatalogUnit,
  certificateOf,
  codeOfLot,
  farmLotKey,
  farmOfUnit,
  lotName,
  yearOfLot,
} from './lot-matching'
import { classifyPlot } from './plot-records'

/** The suffix of a tapping panel at the end of a lot code: "_05", "-B10". A year stays, and so does "-X36-". */
const PANEL = /[_-][a-z]*\d{1,3}$/i

/** The one plot, or the pieces of one lot, that an index knows under a key. */
function onlyLot(plots: readonly Plot[] | undefined): Plot | undefined {
  const [first] = plots ?? []
  return first && plots!.every(({ id }) => id === first.id) ? first : undefined
}

/** Surveys of the same ground differ a little. */
const SAME_GROUND = 0.95
/** The lot that a neighbour was joined to. One that was divided has no such plot: each part is smaller than it was. */
function joinedTo(plots: readonly Plot[], { gone, viDo, kinhDo, dienTich }: CatalogLot): Plot | undefined {
  const centre = { lat: Number(viDo), lng: Number(kinhDo) }
  if (!gone || !centre.lat || !centre.lng) return undefined
  const plot = onlyLot(plots.filter(({ geometry }) => containsPoint(geometry, centre)))
  return plot && plot.area >= (readNumber(dienTich) || Infinity) * SAME_GROUND ? plot : undefined
}

/** The lot as it lay before the map lost it. `lot`: its entry in the catalog, where its certificate is kept. */
function formerPlot({ ranh, ...was }: FormerPlot, lot: CatalogLot | undefined): Plot {
  const geometry = JSON.parse(ranh) as Plot['geometry']
  const place = { to: '', idphongban: '', idbophan: '', geometry, hasGeometry: true }
  const certificate = (lot ? certificateOf(lot) : was.certificate) || undefined
  const plot: Plot = { ...was, ...place, certificate, id: was.code, loCode: was.code }
  classifyPlot(plot)
  return plot
}

function grouped(plots: readonly Plot[], keyOf: (plot: Plot) => string) {
  const groups = new Map<string, Plot[]>()
  for (const plot of plots) {
    const key = keyOf(plot)
    if (key) groups.set(key, [...(groups.get(key) ?? []), plot])
  }
  return groups
}

/**
 * `keyOf` gives the farm-and-name key of a catalog lot: a code that no plot carries, as that of an earlier planting, leads to
 * the plot on the same ground. `former`: what the map has no longer.
 */
export function plotSearch(
  plots: readonly Plot[],
  lots: readonly CatalogLot[] = [],
  keyOf: (lot: CatalogLot) => string = () => '',
  former: readonly FormerPlot[] = [],
): (code: unknown) => Plot | undefined {
  const indexes = [byLotCode(plots, ({ loCode }) => loCode), byLotCode(plots, ({ code, id }) => code || id)]
  const names = grouped(plots, ({ name }) => lotName(name))
  const grounds = grouped(plots, ({ _fk = '' }) => _fk)
  const known = byLotCode(lots, codeOfLot)
  const corrected = lotsByKey(lots)
  const lost = byLotCode(former, ({ code }) => code)

  /** By the lot's code of now: goods go on naming the one that it had before a correction. */
  function renamed(code: string) {
    const lot = corrected.get(lotKeyOf(code))
    return lot && lotKeyOf(codeOfLot(lot)) !== lotKeyOf(code) ? find(codeOfLot(lot)) : undefined
  }
  function onGround(code: string) {
    const lot = known.exact(code) ?? known.loose(code)
    const there = lot && grounds.get(keyOf(lot))
    const plot = there
      ? (onlyLot(there) ?? onlyLot(there.filter(({ year }) => String(year) === yearOfLot(lot))))
      : lot && joinedTo(plots, lot)
    const planted = lot && Number(yearOfLot(lot))
    if (!plot || !planted || planted === plot.year) return plot
    // Replanted since: the goods come from the trees that stood there before.
    return { ...plot, code: codeOfLot(lot), year: planted, certificate: certificateOf(lot) || undefined }
  }

  function since(code: string) {
    const plot = renamed(code) ?? onGround(code)
    const was = lost.exact(code) ?? lost.loose(code)
    // One that was divided may have left its name, or its entry in the catalog, to a part.
    return was && !(plot && plot.area >= was.area * SAME_GROUND)
      ? formerPlot(was, corrected.get(lotKeyOf(was.code)))
      : plot
  }

  function find(wanted: unknown): Plot | undefined {
    const code = String(wanted ?? '').trim()
    const codes = [code, code.replace(PANEL, '')].filter((one, at, all) => normCode(one) && all.indexOf(one) === at)
    const first = (look: (code: string) => Plot | undefined) => {
      for (const one of codes) {
        const plot = look(one)
        if (plot) return plot
      }
      return undefined
    }
    return (
      first((one) => indexes[0]!.exact(one) ?? indexes[1]!.exact(one)) ??
      first((one) => indexes[0]!.loose(one) ?? indexes[1]!.loose(one)) ??
      (codes.length ? onlyLot(names.get(lotName(code))) : undefined) ??
      first(since)
    )
  }
  return find
}

/** All pieces of the lot that a search has found, as that describes it. `lots`: the pieces by the plots' ids. */
export function piecesFound(lots: ReadonlyMap<string, Plot[]>, found: Plot | undefined): Plot[] {
  const pieces = found ? (lots.get(found.id) ?? [found]) : []
  return pieces.includes(found!) ? pieces : pieces.map(({ geometry }) => ({ ...found!, geometry }))
}

/** In the company's garden, with the catalog that its plots were made with. */
export function gardenSearch(
  plots: readonly Plot[],
  lots: readonly CatalogLot[],
  units: readonly CatalogUnit[],
  former: readonly FormerPlot[] = [],
) {
  const unitsById = new Map(units.map((unit) => [unit.idphongban || unit.id, unit]))
  const keyOf = ({ idphongban = '', ten_lo }: CatalogLot) =>
    farmLotKey(farmOfUnit(unitsById.get(idphongban) ?? { id: idphongban, idphongban }), ten_lo)
  return plotSearch(plots, lots, keyOf, former)
}
