// The way into the lot dossier, from everywhere on the garden page.
import { getPlots } from '#sanluong/page'
import type { Plot } from '#records/plots'
import { SanluongDossier } from '#sanluong/dossier'
import { loadLoYield } from '#sanluong/yield/lot-yield'
import { modules, publish } from '#utils/modules'

export function openLoDossier(codeOrPlot: string | Plot, tab?: string) {
  void loadLoYield()
  // From a list it may be opened before the map has come.
  if (!getPlots().length)
    modules.EudrPlots?.ensureLoaded().then(
      () => SanluongDossier.refresh(),
      () => {},
    )
  SanluongDossier.open(codeOrPlot, tab)
}

/** A name that others call; nothing is left to set up. */
const _ensureDossier = () => true

publish({ openLoDossier, _ensureDossier })
