// What buyers go on reading of goods that have left or were declared, whatever becomes of gardens, weighings and names.
import { onThread } from '#backend/threads/index'
import { declaredPlots } from '#eudr/dds/core/statement'
import { filedFor } from '#eudr/settled'
import { linesOf } from '#eudr/containers/core/shipped'
import { readerFor } from '#backend/rules/reader'
import { EUDR_SETTINGS, type EudrOperator } from '#records/channels'
import { type Container, CONTAINERS } from '#records/containers'
import { type Departure, departures } from '#records/departures'
import { APP_SETTINGS } from '#records/garden-map'
import type { FiledPlot } from '#records/statements'
import { TOLL_PARTNERS, type TollPartner } from '#records/toll'
import { compartmentsOf, pointsOf, trucksKept } from './journey'
import { forgetPlots, type plotFinder } from './plots'
import { type Documents, readOne } from './records'
import { sourceOf } from './source'

/** Under their places in the list. */
export const plotsToKeep = (codes: readonly string[], owner: string | undefined, find: ReturnType<typeof plotFinder>) =>
  codes.flatMap((named, at): [number, FiledPlot][] => {
    const pieces = find(named, owner)
    const [plot] = pieces ?? []
    if (!plot) return []
    const { id, code, name, team, area, year, certificate, status, tollPartnerId = '' } = plot
    const outlines = JSON.stringify(pieces!.flatMap(({ geometry }) => geometry ?? []))
    return [[at, { named, id, code, name, team, area, year, certificate, status, outlines, tollPartnerId }]]
  })

export const departureOf = (documents: Documents, container = '') =>
  readOne<Departure>(documents, departures(container), container && 'kept')

/** Gardens that a filed statement keeps are not kept twice. */
export const departing = onThread(import.meta.url, 'departing', (reading, id: string) => {
  const documents = reading as Documents
  const container = readOne<Omit<Container, 'id'>>(documents, CONTAINERS, id)
  if (!container) return { plots: [] }
  forgetPlots()
  const source = sourceOf(documents)
  const { tollPartnerId } = container
  const lots = linesOf(container, source.lotById).flatMap(({ lotId }) => source.lotById(lotId) ?? [])
  const isDeclared = filedFor(container, readerFor(documents).earlier).length > 0
  const plotCodes = isDeclared ? undefined : declaredPlots([container], source.lotById).plotCodes
  const departure: Departure = {
    company: readOne<EudrOperator>(documents, APP_SETTINGS, EUDR_SETTINGS)?.operatorName ?? '',
    partner: readOne<TollPartner>(documents, TOLL_PARTNERS, tollPartnerId)?.name ?? '',
    ...trucksKept(lots, source),
    compartments: compartmentsOf(lots, source),
    points: pointsOf(lots, source),
    ...(plotCodes && { plotCodes }),
  }
  return { departure, plots: plotsToKeep(plotCodes ?? [], tollPartnerId, source.plots) }
})
