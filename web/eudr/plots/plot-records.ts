// Plots from what is stored: the garden map with the lot catalog, or a partner's plots; corrected, screened, classified.
import type { GardenMap } from '#records/garden-map'
import type { PartnerPlot, Plot, PlotOverride } from '#records/plots'
import type { Verdict } from '#records/screening'
import type { ReceptionPoint } from '#records/units'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { readNumber } from '#utils/numbers'
import { documentId } from '#utils/text'
import { EudrCompliance } from '#eudr/compliance'
import {
  type CatalogLot,
  type CatalogUnit,
  certificateOf,
  codeOfLot,
  farmLotKey,
  farmOfCode,
  farmOfFeature,
  farmOfUnit,
  lotMatcher,
} from './lot-matching'
import { takeVerdicts } from './core/screening'

export type Overrides = Readonly<Record<string, PlotOverride>>

/** The id of a plot's correction: two partners may use the same code, and map files write codes in several ways. */
export const overrideKey = ({ code, id, tollPartnerId }: Pick<Plot, 'code' | 'id' | 'tollPartnerId'>) =>
  documentId(tollPartnerId ? `${tollPartnerId}~${code || id}` : lotKeyOf(code) || id)

export function applyOverride(plot: Plot, override: PlotOverride | undefined) {
  // What a partner wrote is about that partner's plots.
  if (!override || (override.tollPartnerId && override.tollPartnerId !== plot.tollPartnerId)) return
  plot.name = override.name || plot.name
  plot.team = override.team || plot.team
  plot.to = override.to || plot.to
  plot.certificate = override.certificate || plot.certificate
  plot.area = (readNumber(override.area) ?? parseFloat(String(override.area))) || plot.area
  plot.year = parseInt(String(override.year), 10) || plot.year
  plot._edited = true
  if (!override.geometryJson) return
  try {
    const outline = JSON.parse(override.geometryJson) as Plot['geometry'] | null
    if (!isOutline(outline)) return
    plot.geometry = outline
    plot.hasGeometry = plot._geomEdited = true
  } catch (error) {
    console.warn('[EUDR] geometryJson hỏng ở', overrideKey(plot), (error as Error).message)
  }
}

export const classifyPlot = (plot: Plot) => void Object.assign(plot, EudrCompliance.classifyPlot(plot))

const isOutline = (geometry: { type: string } | null | undefined): geometry is NonNullable<Plot['geometry']> =>
  geometry?.type === 'Polygon' || geometry?.type === 'MultiPolygon'

export interface GardenRecords {
  map: GardenMap
  lots: readonly CatalogLot[]
  units: readonly CatalogUnit[]
  points: readonly (ReceptionPoint & { id: string })[]
  overrides: Overrides
  verdicts?: Readonly<Record<string, Verdict>>
}

/** Makes a plot of a piece of the map, already corrected; a page does so in slices. `withVerdicts` is for all of them together. */
export function plotMaker({ lots, units, points, overrides }: Omit<GardenRecords, 'map' | 'verdicts'>) {
  const unitsById = new Map(units.map((unit) => [unit.idphongban || unit.id, unit]))
  const pointNames = new Map(points.map((point) => [point.idbophan || point.id, point.ten_to]))
  /** The farm's own team, where it has one alone. */
  const teamsByFarm = new Map<string, CatalogUnit | null>()
  for (const unit of units.filter(({ loai_donvi }) => loai_donvi !== 'phongban')) {
    const farm = farmOfUnit(unit)
    teamsByFarm.set(farm, teamsByFarm.has(farm) ? null : unit)
  }
  const unitOf = ({ idphongban = '' }: CatalogLot): CatalogUnit =>
    unitsById.get(idphongban) ?? { id: idphongban, idphongban }
  const farms = new Map<string, string>()
  /** A thousand lots belong to a handful of units. */
  function farmOfLot(lot: CatalogLot) {
    const { idphongban = '' } = lot
    if (!farms.has(idphongban)) farms.set(idphongban, farmOfUnit(unitOf(lot)))
    return farms.get(idphongban)!
  }
  const match = lotMatcher(lots, farmOfLot)

  return ({ geometry, properties }: GardenMap['features'][number], at: number): Plot | undefined => {
    if (!isOutline(geometry)) return undefined
    const props = EudrCompliance.readLotProps(properties)
    const [code, name] = [String(props.lotId), String(props.lotName)]
    const teamCode = properties?.DOI || properties?.doi || props.team
    const farm = farmOfFeature(teamCode, code)
    const lot = match({ farm, name, code, year: props.year })
    const unit = lot ? unitOf(lot) : teamsByFarm.get(farm)
    const certificate = lot && certificateOf(lot)
    // Each team has a "Tổ 1": of a lot that has gone to another one the map does not know the point.
    const isMoved = !!lot && !!farm && farmOfLot(lot) !== farm
    const plot: Plot = {
      id: code || `plot_${at}`,
      code,
      name: name || code,
      year: props.year,
      area: props.area,
      hientrang: props.status,
      giong: String(props.variety),
      namCao: props.namCao,
      team: unit?.ten_doi || unit?.id || farmOfCode(teamCode) || String(props.team),
      to: (lot && pointNames.get(lot.idbophan ?? '')) || (isMoved ? '' : String(props.to)),
      idphongban: lot?.idphongban ?? '',
      idbophan: lot?.idbophan ?? '',
      loCode: lot ? codeOfLot(lot) : '',
      ...(certificate && { certificate }),
      geometry,
      hasGeometry: true,
      _fk: farmLotKey(farm, name),
    }
    applyOverride(plot, overrides[overrideKey(plot)])
    return plot
  }
}

export function withVerdicts(plots: Plot[], verdicts: GardenRecords['verdicts']) {
  takeVerdicts(plots, verdicts)
  plots.forEach(classifyPlot)
  return plots
}

export function gardenPlots({ map, verdicts, ...records }: GardenRecords): Plot[] {
  const plotOf = plotMaker(records)
  return withVerdicts(
    map.features.flatMap((feature, at) => plotOf(feature, at) ?? []),
    verdicts,
  )
}

export const partnerPlots = (given: readonly PartnerPlot[], tollPartnerId: string, overrides: Overrides): Plot[] =>
  given.map(({ code, name, year, area, team, certificate, geometry, whispRisk }) => {
    const plot: Plot = {
      id: code,
      code,
      name: name || code,
      year: parseInt(String(year), 10) || null,
      area: area || 0,
      team: team || '',
      to: '',
      loCode: '',
      idphongban: '',
      idbophan: '',
      ...(certificate && { certificate }),
      ...(isOutline(geometry) && { geometry, hasGeometry: true }),
      tollPartnerId,
      whispRisk: whispRisk || '',
    }
    applyOverride(plot, overrides[overrideKey(plot)])
    // The verdict is about the partner's own outline.
    if (plot._geomEdited) plot.whispRisk = ''
    classifyPlot(plot)
    return plot
  })
