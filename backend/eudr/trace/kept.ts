// What buyers read of goods that were declared or have left: plots, points and compartments as they were then.
import { newEntries } from '#backend/rules/added'
import { departureOf } from '#backend/eudr/trace/departures'
import { filledWith } from '#backend/eudr/trace/journey'
import { readAll } from '#backend/eudr/trace/records'
import { isLive, type Source, speaksFor } from '#backend/eudr/trace/source'
import { isFiled } from '#eudr/settled'
import type { Container } from '#records/containers'
import { type KeptPoint, shippedPlots } from '#records/departures'
import type { Plot } from '#records/plots'
import { type FiledPlot, filedPlots, type Statement, STATEMENTS } from '#records/statements'

export type Filed = Omit<Statement, 'id'> & { deletedAt?: unknown }

/** Each delivery of a contract has its own. */
export const filedAbout = ({ documents }: Source, containers: readonly Container[]) =>
  containers.flatMap((container) =>
    readAll<Filed>(documents, STATEMENTS, { where: [['containerIds', 'array-contains', container.id]] }).filter(
      (statement) => isLive(statement) && isFiled(statement) && speaksFor(statement, container),
    ),
  )

/** Containers of one contract may hold rubber of the same receipts. */
function pointsTogether(left: Source['departures']) {
  const points = new Map<string, KeptPoint>()
  for (const { name, receipts } of left.flatMap((one) => one.points ?? [])) {
    const known = points.get(name)?.receipts ?? []
    points.set(name, { name, receipts: [...known, ...newEntries(known, receipts)] })
  }
  return [...points.values()]
}

/** Of a compartment from which several have left, the last one knows most. */
function keepCompartments(source: Source, left: Source['departures']) {
  if (left.length && left.every(({ points }) => !!points)) source.points = pointsTogether(left)
  const { tankById } = source
  const held = left.flatMap(({ compartments = [] }) => compartments).sort((a, b) => a.fills.length - b.fills.length)
  const filled = new Map(held.map((one) => [one.id, one]))
  source.tankById = (id) => {
    const [tank, then] = [tankById(id), filled.get(id)]
    return tank && then ? { ...filledWith(tank, then.fills), ...then } : tank
  }
}

/**
 * What filed statements declare is shown as it was filed, also that nobody knew where it lies; of other goods that have left
 * as it was then; the other plots as they are now.
 */
export function keepTo(
  source: Source,
  statements: readonly (Filed & { id: string })[],
  containers: readonly Container[],
) {
  const { documents, plots } = source
  const left = containers.flatMap(({ id, tollPartnerId }) => {
    const departure = departureOf(documents, id)
    return departure ? { ...departure, id, tollPartnerId } : []
  })
  source.partners = new Map(
    [
      ...left.map(({ tollPartnerId = '', partner }) => [tollPartnerId, partner] as const),
      ...statements.map(({ tollPartnerId = '', tollPartnerName = '' }) => [tollPartnerId, tollPartnerName] as const),
    ].filter(([id, name]) => id && name),
  )
  const known = new Map<string, Plot[] | undefined>()
  const keep = (codes: readonly string[], kept: readonly FiledPlot[]) => {
    for (const code of codes) if (!known.has(code)) known.set(code, undefined)
    for (const { named, outlines, ...plot } of kept) {
      const pieces = (JSON.parse(outlines) as Plot['geometry'][]).map((geometry) => ({ ...plot, geometry }) as Plot)
      known.set(named, pieces.length ? pieces : [plot as Plot])
    }
  }
  for (const { id, plotCodes = [] } of statements) {
    const kept = readAll<FiledPlot>(documents, filedPlots(id))
    if (kept.length) keep(plotCodes, kept)
  }
  const declared = new Set(known.keys())
  const isFree = (code: string) => !declared.has(code)
  for (const { id, plotCodes = [] } of left)
    keep(
      plotCodes.filter(isFree),
      readAll<FiledPlot>(documents, shippedPlots(id)).filter(({ named }) => isFree(named)),
    )
  source.departures = left
  // Goods that are still here hold what came later, too.
  if (left.length === containers.length) keepCompartments(source, left)
  source.plots = (code, owner) => (known.has(code) ? known.get(code) : plots(code, owner))
}
