// What a factory has made: finished lots, or the storage tanks of a latex factory. A tab of the traceability page.
import '#eudr/blending'
import '#eudr/containers'
import '#eudr/plots'
import { containersOf } from '#eudr/factories'
import { EudrLatexStorage } from '#eudr/latex-storage'
import { latexStorageView } from '#eudr/latex-storage/table'
import { EudrLots } from '#eudr/lots'
import { lotBookView } from '#eudr/lots/book'
import { modules } from '#utils/modules'

const isLatex = () => containersOf(modules.getEudrFactory?.() ?? '') === 'feed'

export const view = () => (isLatex() ? latexStorageView() : lotBookView())
export const open = () => (isLatex() ? EudrLatexStorage : EudrLots).init()
