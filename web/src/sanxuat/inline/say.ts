// Above the records of the drying stage: the tables in which the trolleys' ways through the ovens are entered.
import { publish } from '#utils/modules'
import { saveDrying } from './drying/save'
import { open, view } from './drying/table'

export { open, view }

const names = { renderSayInline: view, _syInitTables: open, saveSayInlineAll: saveDrying }
publish(names)
type Names = typeof names
declare module '#utils/modules' {
  interface Modules extends Names {}
}
