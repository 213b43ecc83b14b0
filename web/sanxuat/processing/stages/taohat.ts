// Above the records of the crumbing stage: the table in which their trolleys are counted.
import { publish } from '#utils/modules'
import { saveCrumbing } from '#sanxuat/crumbing/crumbing-save'
import { open, view } from '#sanxuat/crumbing/crumbing-table'

export { open, view }

publish({ _thInitTables: open, saveTaohatInlineAll: saveCrumbing })
