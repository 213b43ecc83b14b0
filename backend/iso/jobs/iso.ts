// What follows a record of the management system: the file of a deleted one goes with it, whoever stored it; earlier ones stay.
// One that was made without a network takes the next code when a colleague's has got its own meanwhile. The history of a document
// says where its approver may be nobody else than its drafter.
import { type Condition, newId, type Operation } from '#backend/documents/admin'
import { namesOwnFile } from '#backend/iso/rules/iso-records'
import { rightsIn } from '#backend/rules/kept-rights'
import { isJustNow } from '#backend/rules/people'
import { drafterOf } from '#iso/documents/core/workflow'
import { generateRecordCode } from '#iso/records/core/record-code'
import { ISO_DOCUMENTS, ISO_STEPS, type IsoDocument, type IsoStep } from '#records/iso-documents'
import { ISO_RECORD_STEPS, ISO_RECORDS, type IsoRecord } from '#records/iso-records'
import { PERSONNEL } from '#records/personnel'
import { ALL } from '#utils/account/rights'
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

const OF_DRAFTER = 'Tài khoản của người duyệt do người soạn lập hoặc đặt mật khẩu.'
/** Whoever made an account may be the one who signs in with it. One officer may have made all: nobody is refused for it. */
onWrite(ISO_STEPS, ({ backend: { documents, identity, store }, path, before, after, judged }) => {
  const { step = '', documentId, revisionId, fromUid, comment } = (after ?? {}) as Partial<IsoStep>
  if (before || !judged || !fromUid || !['approve', 'revision_merged'].includes(step)) return
  if (comment?.includes(OF_DRAFTER)) return // out of a backup
  const drafter = drafterOf(documents.get<IsoDocument>(`${ISO_DOCUMENTS}/${revisionId ?? documentId}`) ?? {})
  const makers = [identity.makerOf(fromUid), documents.get(`${PERSONNEL}/${fromUid}`)?.createdBy]
  if (drafter && makers.includes(drafter) && !rightsIn(store, drafter).has(ALL))
    documents.update(path, { comment: [comment, OF_DRAFTER].filter(Boolean).join(' · ') })
})
