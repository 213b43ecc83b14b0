// Above the records of the crumbing stage: the table in which their trolleys are counted.
import { publish } from '#utils/modules'
import { saveCrumbing } from '#sanxuat/crumbing/crumbing-save'
import { open, view } from '#sanxuat/crumbing/crumbing-table'

export { open, view }

const names = { _thInitTables: open, saveTaohatInlineAll: saveCrumbing }
publish(names)
type Names = typeof names
declare module '#utils/modules' {
  interface Modules extends Names {}
}
