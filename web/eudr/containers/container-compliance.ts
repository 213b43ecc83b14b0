// Which lots may go under the deforestation regulation, by the plots that the page has or reads.
import { codesOf, judgeLot, type LotCompliance } from './core/eligible'
import type { FinishedLot } from '#records/finished-lots'
import { EudrPlots } from '#eudr/plots/plots'
import { type SourcePlot, sourcePlots } from '#eudr/plots/source-plots'
import { modules } from '#utils/modules'

let known = new Map<string, LotCompliance>()
/** Plots or verdicts may be others now. */
export const forgetCompliance = () => void (known = new Map())

/** Plots of gardens that the page does not show, by partner ('' for the company). */
const elsewhere = new Map<string, (code: string) => SourcePlot | undefined>()
const partnerOf = ({ tollPartnerId = '' }: FinishedLot) => tollPartnerId
const isShown = (lot: FinishedLot) =>
  partnerOf(lot) === (modules.getEudrMode?.() === 'toll' ? (modules.getTollPartner?.() ?? '') : '')

function plotOf(lot: FinishedLot, code: string) {
  const plot = EudrPlots.findPlot(code)
  const here = plot?.geometry && plot
  const other = elsewhere.get(partnerOf(lot))?.(code)
  const there = other?.outlines.length ? other : undefined
  return isShown(lot) ? here || there : there || here
}

/** Reads the plots of lots from other gardens than the one that the page shows: a container may hold both. Fails where they cannot be read. */
export async function readSources(lots: readonly FinishedLot[]) {
  const wanted = new Map<string, string[]>()
  for (const lot of lots)
    for (const code of codesOf(lot))
      if (!isShown(lot) || !plotOf(lot, code)) wanted.set(partnerOf(lot), [...(wanted.get(partnerOf(lot)) ?? []), code])
  for (const [tollPartnerId, codes] of wanted)
    elsewhere.set(tollPartnerId, await sourcePlots({ plotCodes: [...new Set(codes)], tollPartnerId }))
  forgetCompliance()
}

export function lotCompliance(lot: FinishedLot): LotCompliance {
  const kept = known.get(lot.id)
  if (kept) return kept
  const answer = judgeLot(lot, (code) => plotOf(lot, code))
  known.set(lot.id, answer)
  return answer
}
