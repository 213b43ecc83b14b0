// What follows a record of the management system: the file of a deleted one goes with it, whoever stored it; earlier ones stay.
// One that was made without a line takes the next code when a colleague's has got its own meanwhile.
import { newId } from '#backend/documents/admin'
import { namesOwnFile } from '#backend/rules/iso-records'
import { isJustNow } from '#backend/rules/people'
import { generateRecordCode } from '#iso/records/core/record-code'
import { ISO_RECORD_STEPS, ISO_RECORDS, type IsoRecord } from '#records/iso-records'
import { onWrite } from './index'

onWrite(ISO_RECORDS, async ({ backend, id, before, after }) => {
  const record = before as IsoRecord | null
  if (!after && record?.filePath && namesOwnFile(id, record)) await backend.files.remove(record.filePath)
})

onWrite(ISO_RECORDS, ({ backend: { documents }, path, id, before, after, judged }) => {
  if (before || !after || !judged || !isJustNow(after.createdAt)) return // a backup brings records as they were
  const { recordCode, attachmentCode: annex, createdBy } = after as unknown as IsoRecord
  const code = recordCode ?? ''
  const [, year, month] = /_(\d{4})(\d\d)_\d{1,5}$/.exec(code) ?? []
  const start = `${annex}_${year}${month}_`
  if (!annex || !code.startsWith(start)) return // typed by hand
  const isTaken = documents.list(ISO_RECORDS, { where: [['recordCode', '==', code]] }).some((one) => one.path !== path)
  if (!isTaken) return
  const series = documents.list<IsoRecord>(ISO_RECORDS, {
    where: [
      ['recordCode', '>=', start],
      ['recordCode', '<', `${start}:`],
    ],
  })
  const next = generateRecordCode(
    annex,
    series.map(({ data }) => data),
    `${year}-${month}-01`,
  )
  const comment = `Mã ${code} đã có hồ sơ khác dùng: hồ sơ này mang mã ${next}`
  documents.commit([
    { update: path, data: { recordCode: next } },
    {
      set: `${ISO_RECORD_STEPS}/${newId()}`,
      data: { recordId: id, action: 'update_metadata', fromUid: createdBy, comment, timestamp: new Date() },
    },
  ])
})
