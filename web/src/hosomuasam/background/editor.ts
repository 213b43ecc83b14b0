// The editor of a package and the downloads of its documents.
import { redraw } from '#components/screens'
import '#hosomuasam/documents/download'
import { packageEditor } from '#hosomuasam/editor/editor'
import { panes } from '#hosomuasam/page'

panes[''] = packageEditor
redraw()
