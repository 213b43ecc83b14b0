// What the results tab shows: an analysis, and what its run found out about the laws.
import { redraw } from '#components/screens'
import type { Selection } from '#kiemsoatvanban/analysis/core/select'
import { setMissingLaws } from '#kiemsoatvanban/references/missing'
import type { Analysis } from '#records/assessments'

export interface Sources extends Pick<Selection, 'expired' | 'expiring' | 'used' | 'noContent'> {
  _analysisBatchFail?: { count: number; all: number; error: string }
}

export const shown: { analysis: Analysis | null; sources: Sources | null } = { analysis: null, sources: null }

/** Stored analyses have no `sources`: the register may have changed since. */
export function displayResults(analysis: Analysis, sources: Sources | null = null) {
  shown.analysis = { ...analysis, items: analysis.items ?? [] } // older ones may have none
  shown.sources = sources
  setMissingLaws((sources?.noContent ?? []).filter(({ id }) => !id))
  redraw()
}
