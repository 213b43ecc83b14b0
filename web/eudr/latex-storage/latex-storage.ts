// Storage tanks of centrifuged latex: each filling is a finished lot that is counted in kilograms.
import { publish } from '#utils/modules'
import { latexForm } from './storage-form'
import { tankStore } from './storage-store'
import { tankList } from './storage-table'

export const EudrLatexStorage = { ...tankStore, ...tankList, ...latexForm }

publish({ EudrLatexStorage })
