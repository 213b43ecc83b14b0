// May a lot go under the deforestation regulation? All its garden plots must be located and compliant.
import type { FinishedLot } from '#records/finished-lots'
import type {} from '#eudr/plots/plots'
import { modules } from '#utils/modules'

export interface LotCompliance {
  ok: boolean
  total: number
  resolved: number
  compliant: number
  missing: number
}

let known = new Map<string, LotCompliance>()
/** Plots or verdicts may be others now. */
export const forgetCompliance = () => void (known = new Map())

export function lotCompliance(lot: FinishedLot): LotCompliance {
  const kept = known.get(lot.id)
  if (kept) return kept
  const codes = lot.declaredSource?.plotCodes ?? lot.plotCodes ?? []
  const found = codes.flatMap((code) => {
    const plot = modules.EudrPlots?.findPlot(code)
    return plot?.geometry ? [plot] : []
  })
  const [total, resolved] = [codes.length, found.length]
  const compliant = found.filter(({ status }) => status === 'compliant').length
  const answer = {
    ok: !!total && resolved === total && compliant === resolved,
    total,
    resolved,
    compliant,
    missing: total - resolved,
  }
  known.set(lot.id, answer)
  return answer
}
