// What follows a record of the management system: the file of a deleted one goes with it, whoever stored it; earlier ones stay.
// One that was made without a line takes the next code when a colleague's has got its own meanwhile.
import { type Condition, newId, type Operation } from '#backend/documents/admin'
import { namesOwnFile } from '#backend/iso/rules/iso-records'
import { isJustNow } from '#backend/rules/people'
import { generateRecordCode } from '#iso/records/core/record-code'
import { ISO_RECORD_STEPS, ISO_RECORDS, type IsoRecord } from '#records/iso-records'
import { gathered, onWrite } from '#backend/jobs/index'

onWrite(ISO_RECORDS, async ({ backend, id, before, after }) => {
  if (!after && before?.filePath && namesOwnFile(id, before)) await backend.files.remove(before.filePath)
})

const numbered = (code = '') => /^(.+)_(\d{4})(\d\d)_\d{1,5}$/.exec(code)
type Stored = Omit<IsoRecord, 'id'>

/** Whoever stores hundreds at once keeps nobody waiting: each series is read once for all of them. */
const giveCodes = gathered(({ documents }, ids) => {
  const series = new Map<string, { id: string; recordCode?: string }[]>()
  const operations: Operation[] = []
  for (const id of ids) {
    const path = `${ISO_RECORDS}/${id}`
    const { recordCode: code, attachmentCode: annex, createdBy } = documents.get<Stored>(path) ?? {}
    const [, prefix, year, month] = numbered(code) ?? []
    if (!annex || prefix !== annex) continue // typed by hand
    const start = `${annex}_${year}${month}_`
    const where: Condition[] = [
      ['recordCode', '>=', start],
      ['recordCode', '<', `${start}:`],
    ]
    const known =
      series.get(start) ?? documents.list(ISO_RECORDS, { where }).map((one) => ({ ...one.data, id: one.id }))
    series.set(start, known)
    const own = known.find((one) => one.id === id)
    if (!own || !known.some((one) => one !== own && one.recordCode === code)) continue
    const next = generateRecordCode(annex, known, `${year}-${month}-01`)
    own.recordCode = next
    const comment = `Mã ${code} đã có hồ sơ khác dùng: hồ sơ này mang mã ${next}`
    operations.push(
      { update: path, data: { recordCode: next } },
      {
        set: `${ISO_RECORD_STEPS}/${newId()}`,
        data: { recordId: id, action: 'update_metadata', fromUid: createdBy, comment, timestamp: new Date() },
      },
    )
  }
  if (operations.length) documents.commit(operations)
})

// A backup brings records as they were.
onWrite(ISO_RECORDS, ({ backend, id, before, after, judged }) =>
  !before && judged && isJustNow(after?.createdAt) && numbered(after?.recordCode)
    ? giveCodes(backend, [id])
    : undefined,
)
