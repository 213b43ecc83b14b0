// Above the records of the rolling stage: the table in which their times are entered.
import { publish } from '#utils/modules'
import { saveRolling } from '#sanxuat/rolling/rolling-save'
import { open, view } from '#sanxuat/rolling/rolling-table'

export { open, view }

publish({ renderCanmuInline: view, _cmInitCaTables: open, saveCanmuInlineAll: saveRolling })
