// The screening service that looks for lost forest on satellite data: the company's own access to it, or a stand-in.
import { shapesOf } from '#eudr/plots/core/screening'
import type { Backend } from '#backend/services'
import type { Outline } from '#utils/map/geo'
import { onlyInSample } from './stand-ins'

export interface ScreenedPlot {
  id: string
  geometry: Outline
  /** Of the company's gardens: "KD" is tapped. */
  hientrang?: string
}
type Risks = Map<string, 'high' | 'low'>

/** What the stand-in finds: something in one plot of twelve, always in the same ones. What is tapped was planted long before. */
export function supposedRisks(plots: readonly ScreenedPlot[]): Risks {
  const tapped = new Set(plots.flatMap(({ id, hientrang }) => (hientrang === 'KD' ? id : [])))
  const isSuspect = (shape: string) => parseInt(shape.slice(-4), 36) % 12 === 0
  return new Map([...shapesOf(plots)].map(([id, shape]) => [id, !tapped.has(id) && isSuspect(shape) ? 'high' : 'low']))
}

/** `appConfig/whispThu`, for demonstrations and tests of the stand-in: the reason why it fails. */
interface Script {
  fail?: string
}

/**
 * Is forest loss after the cut-off date suspected ("high")? By plot id. `WHISP_ADDRESS` gets the plots as a GeoJSON
 * FeatureCollection, from the bearer of `WHISP_KEY`, and answers such a record; without it the stand-in does.
 */
export async function screenPlots({ documents }: Backend, plots: readonly ScreenedPlot[]): Promise<Risks> {
  const { WHISP_ADDRESS, WHISP_KEY = '' } = process.env
  if (!WHISP_ADDRESS) {
    onlyInSample('Dịch vụ rà soát mất rừng')
    const { fail } = documents.get<Script>('appConfig/whispThu') ?? {}
    if (fail) throw new Error(fail)
    return supposedRisks(plots)
  }
  const features = plots.map(({ id, geometry }) => ({ type: 'Feature', id, properties: { id }, geometry }))
  const response = await fetch(WHISP_ADDRESS, {
    method: 'POST',
    headers: { authorization: `Bearer ${WHISP_KEY}`, 'content-type': 'application/json' },
    body: JSON.stringify({ type: 'FeatureCollection', features }),
    signal: AbortSignal.timeout(520_000),
  })
  if (!response.ok) throw new Error(`Whisp: HTTP ${response.status}`)
  const answer = (await response.json()) as Record<string, unknown>
  const known = Object.entries(answer).filter((one): one is [string, 'high' | 'low'] =>
    ['high', 'low'].includes(String(one[1])),
  )
  return new Map(known)
}
