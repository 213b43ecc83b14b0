// Tables that older builds of the page saved without a network: their changes go over what others have entered since.
import { deleteField } from '#backend/documents/plain'
import { LINE_RECORDS } from '#records/line-records'
import { laidOver } from '#sanxuat/lines/core/late-changes'
import { onWrite } from '#backend/jobs/index'

onWrite(LINE_RECORDS, ({ backend, path, before: stored, after: arrived }) => {
  if (!arrived?.madeFrom) return
  backend.documents.update(path, { ...(stored && laidOver(stored, arrived)), madeFrom: deleteField() })
})
