// A filed statement keeps the plots that it declares as they were: its papers and the buyers' page are made from them,
// whatever becomes of the garden.
import { withPlotsOfNow } from '#backend/functions/trace'
import type { Backend } from '#backend/services'
import { type FiledPlot, filedPlots, type Statement, STATEMENTS } from '#records/statements'
import { isFiled } from '#eudr/settled'
import { daily, onWrite } from './index'

type Declared = Pick<Statement, 'plotCodes' | 'tollPartnerId'>

function keepPlots({ documents }: Backend, id: string, { plotCodes = [], tollPartnerId }: Declared) {
  withPlotsOfNow(documents, (find) =>
    documents.commit(
      plotCodes.flatMap((named, at) => {
        const pieces = find(named, tollPartnerId)
        const [plot] = pieces ?? []
        if (!plot) return []
        const { code, name, team, area, year, certificate, status } = plot
        const outlines = JSON.stringify(pieces!.flatMap(({ geometry }) => geometry ?? []))
        const data = { named, id: plot.id, code, name, team, area, year, certificate, status, outlines }
        const filed: FiledPlot = { ...data, tollPartnerId: plot.tollPartnerId ?? '' }
        return [{ set: `${filedPlots(id)}/${at}`, data: filed }]
      }),
    ),
  )
}

onWrite(STATEMENTS, ({ backend, id, before, after }) => {
  if (after && isFiled(after) && !(before && isFiled(before))) return keepPlots(backend, id, after)
  if (after) return
  const { documents } = backend
  documents.commit(documents.list(filedPlots(id)).map((plot) => ({ delete: `${filedPlots(id)}/${plot.id}` })))
})

/** Statements that were filed before they kept any plots: from now on theirs stay, too. */
daily('filedPlots', '03:40', (backend) => {
  for (const { id, data } of backend.documents.list<Statement>(STATEMENTS))
    if (isFiled(data) && data.plotCodes?.length && !backend.documents.count(filedPlots(id), { limit: 1 }))
      keepPlots(backend, id, data)
})
