// Where goods come from: the garden plots behind the codes that finished lots and statements name, of the company or of the
// partners for whom it processes.
import { COL } from '#records/garden'
import type { Plot } from '#records/plots'
import { EudrCompliance } from '#eudr/compliance'
import { type CatalogLot, codesOfLot } from './lot-matching'
import { EudrPlots } from './plots'
import { EudrToll } from '#eudr/toll/toll'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { db } from '#utils/db'
import type { Outline } from '#utils/map/geo'
import { modules } from '#utils/modules'

export interface SourcePlot extends Pick<Plot, 'code' | 'name' | 'team' | 'area' | 'year' | 'certificate' | 'status'> {
  /** The same for all codes that lead to this plot. */
  key: string
  /** The partner whose plot it is; '': the company's. */
  owner: string
  /** All its pieces; none: nobody knows where it lies. */
  outlines: Outline[]
}

type Plots = Map<string, Plot[]>

async function plotsOf(partner: string): Promise<Plots> {
  const table: Plots = new Map()
  for (const plot of await EudrPlots.tollPlotsFor(partner)) {
    const key = EudrCompliance.normCode(plot.code)
    table.set(key, [...(table.get(key) ?? []), plot])
  }
  return table
}

const located = (plots: readonly Plot[] | undefined) => !!plots?.some(({ geometry }) => geometry)

function sourcePlot(plots: readonly Plot[] | undefined): SourcePlot | undefined {
  const [first] = plots ?? []
  if (!first) return undefined
  const { code, id, name, team, area, year, certificate, status } = first
  const outlines = plots!.flatMap(({ geometry }) => (geometry ? [geometry] : []))
  return {
    key: `${first.tollPartnerId ?? ''}/${id}`,
    owner: first.tollPartnerId ?? '',
    code: code || id,
    name,
    team,
    area,
    year,
    certificate,
    status,
    outlines,
  }
}

export interface Goods {
  plotCodes?: readonly string[]
  /** For whom they were processed. */
  tollPartnerId?: string
}

/**
 * Finds the plots of these goods. The partner's own come first: its codes may sound like those of the company's lots or of
 * other partners. Fails where plots cannot be read: they would look as if nobody knew where they lie.
 */
export async function sourcePlots({ plotCodes = [], tollPartnerId = '' }: Goods) {
  const own = tollPartnerId ? await plotsOf(tollPartnerId) : undefined
  const garden = modules.eudrIsPartner ? undefined : await EudrPlots.gardenFinder()
  const others: Plots = new Map()
  /** Of the company's own lot nobody else says where it lies. */
  const lots = new Set<string>()
  const find = (code: string) => {
    const key = EudrCompliance.normCode(code)
    const candidates = [own?.get(key), garden?.(code), lots.has(key) ? undefined : others.get(key)]
    return candidates.find(located) ?? candidates.find((plots) => plots?.length)
  }
  const unknown = () => plotCodes.some((code) => !lots.has(EudrCompliance.normCode(code)) && !located(find(code)))
  if (!modules.eudrIsPartner && unknown()) {
    if (!tollPartnerId)
      for (const lot of await CatalogCache.list<CatalogLot>(db, COL.lo))
        for (const code of codesOfLot(lot)) lots.add(EudrCompliance.normCode(code))
  }
  if (!modules.eudrIsPartner && unknown()) {
    await EudrToll.ensureLoaded()
    const failed: string[] = []
    for (const { id, name } of EudrToll.getPartners())
      if (id !== tollPartnerId)
        try {
          for (const [key, plots] of await plotsOf(id)) others.set(key, plots)
        } catch (error) {
          console.warn('[EUDR] lô của đối tác:', name, (error as Error).message)
          failed.push(name)
        }
    if (failed.length && unknown())
      throw new Error(`Chưa đọc được lô vườn của ${failed.join(', ')}. Kiểm tra mạng rồi thử lại.`)
  }
  const known = new Map<string, SourcePlot | undefined>()
  return (code: string) => {
    if (!known.has(code)) known.set(code, sourcePlot(find(code)))
    return known.get(code)
  }
}
