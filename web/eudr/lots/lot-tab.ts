// What a factory has made: finished lots, or the storage tanks of a latex factory. A tab of the traceability page.
// offered by name beside this tab
import '#eudr/blending/blending'
import '#eudr/containers/containers'
import '#eudr/plots/plots'
import { containerKindOf, factoryNow } from '#eudr/factories'
import { EudrLatexStorage } from '#eudr/latex-storage/latex-storage'
import { latexStorageView } from '#eudr/latex-storage/storage-table'
import { EudrLots } from './lots'
import { lotBookView } from './lot-list'

const isLatex = () => containerKindOf(factoryNow()) === 'feed'

export const view = () => (isLatex() ? latexStorageView() : lotBookView())
export const open = () => (isLatex() ? EudrLatexStorage : EudrLots).init()
