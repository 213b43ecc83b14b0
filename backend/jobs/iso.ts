// The file of a deleted record goes with it, whoever stored it; earlier ones stay.
import { namesOwnFile } from '#backend/rules/iso-records'
import { ISO_RECORDS, type IsoRecord } from '#records/iso-records'
import { onWrite } from './index'

onWrite(ISO_RECORDS, async ({ backend, id, before, after }) => {
  const record = before as IsoRecord | null
  if (!after && record?.filePath && namesOwnFile(id, record)) await backend.files.remove(record.filePath)
})
