// Storage tanks of centrifuged latex: each filling is a finished lot that is counted in kilograms.
import { publish } from '#utils/modules'
import { latexForm } from './latex-storage/form'
import { tankStore } from './latex-storage/store'
import { tankList } from './latex-storage/table'

export const EudrLatexStorage = { ...tankStore, ...tankList, ...latexForm }

publish({ EudrLatexStorage })
declare module '#utils/modules' {
  interface Modules {
    EudrLatexStorage: typeof EudrLatexStorage
  }
}
