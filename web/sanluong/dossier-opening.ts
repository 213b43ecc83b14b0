// The way into the lot dossier, from everywhere on the garden page.
import { getPlots } from '#sanluong/page'
import type { Plot } from '#records/plots'
import { SanluongDossier } from '#sanluong/dossier'
import { takeGoneLot } from '#sanluong/dossier/garden'
import { frame } from '#sanluong/frame'
import { tellStillComing } from '#sanluong/when-read'
import { loadLoYield } from '#sanluong/yield/lot-yield'
import { modules, publish } from '#utils/modules'

export function openLoDossier(codeOrPlot: string | Plot, tab?: string) {
  // It says who taps the lot and what is wrong there.
  const coming = tellStillComing()
  if (coming) {
    const from = frame.tab
    return void coming.then(() => frame.tab === from && openLoDossier(codeOrPlot, tab))
  }
  void loadLoYield()
  // From a list it may be opened before the map has come.
  if (!getPlots().length)
    modules.EudrPlots?.ensureLoaded().then(
      () => SanluongDossier.refresh(),
      () => {},
    )
  SanluongDossier.open(codeOrPlot, tab)
  const { code = '', loDocId } = SanluongDossier.record() ?? {}
  if (code && !loDocId) void takeGoneLot(code).then((isGone) => isGone && SanluongDossier.refresh())
}

/** A name that others call; nothing is left to set up. */
const _ensureDossier = () => true

publish({ openLoDossier, _ensureDossier })
