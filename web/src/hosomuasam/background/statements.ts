// The payment statements, and the way from a package to one.
import { redraw } from '#components/screens'
import { parts } from '#hosomuasam/editor/parts'
import { on } from '#hosomuasam/events'
import { panes } from '#hosomuasam/page'
import { veCanhDinhKy } from '#hosomuasam/statements/from-package'
import { showStatements } from '#hosomuasam/statements/list'
import { statementsPane } from '#hosomuasam/statements/view'

panes.statements = statementsPane
parts.veCanhDinhKy = veCanhDinhKy
on('click', '#btnBangKe', showStatements)
redraw()
