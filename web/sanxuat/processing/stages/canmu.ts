// Above the records of the rolling stage: the table in which their times are entered.
import { publish } from '#utils/modules'
import { saveRolling } from '#sanxuat/rolling/rolling-save'
import { open, view } from '#sanxuat/rolling/rolling-table'

export { open, view }

const names = { renderCanmuInline: view, _cmInitCaTables: open, saveCanmuInlineAll: saveRolling }
publish(names)
type Names = typeof names
declare module '#utils/modules' {
  interface Modules extends Names {}
}
