// A worker's code changes, or two codes turn out to be one person: everything that names the old code follows at once.
import type { Find, Get } from '#backend/documents/typed'
import { setImmediate as breathe } from 'node:timers/promises'
import type { Operation } from '#backend/documents/admin'
import { payFault } from '#backend/sanluong/rules/garden'
import { gainedBy } from '#backend/rules/kept-rights'
import type { Ask } from '#backend/rules/index'
import { codeUse, spelt, WORKER_FIELDS } from '#backend/sanluong/rules/worker-codes'
import { hrGrant, keepsWorkersOf } from '#backend/sanluong/rules/workforce'
import { mayWrite } from '#backend/rules/people'
import { workerFaceId } from '#diemdanh/enrolment/core/roster'
import { ATTENDANCE_MONTHS, type AttendanceMonth } from '#records/attendance-months'
import { AUDIT_LOG } from '#records/audit-log'
import { CHECKINS, PATROLS } from '#records/checkins'
import { FACES } from '#records/faces'
import { COL } from '#records/garden'
import { LOST_NUMBERS, type LostNumbers } from '#records/lost-numbers'
import { isEmployed, type Personnel, PERSONNEL, nameOfPerson } from '#records/personnel'
import { COL_HR, PII_DOC, PII_SUB } from '#records/personnel-files'
import { TAPPING_PLANS } from '#records/tapping-plans'
import type { Weighing } from '#records/weighings'
import { FORMER_CODES, type FormerCode, hasLeft, type Worker, WORKER_DAYS_FIELDS } from '#records/workers'
import { recodeSubstitutes, substitutesOf } from '#sanluong/attendance/core/plan-check'
import {
  GROUP_KINDS,
  workerCodeFrom,
  personnelFileId,
  highestNumber,
  isWorkerKind,
  MOST_SKIPPED,
  kindAndNumber,
} from '#sanluong/workforce/core/worker-codes'
import type { WorkerRecordCounts } from '#sanluong/workforce/worker-history'
import { faultOf } from '#utils/documents/declared'
import { dayOf, today } from '#utils/dates'
import { documentId, isDocumentId, plainCode } from '#utils/text'
import { newId } from '#backend/documents/admin'
import { askerOf, type Call, callable, FunctionError, only, sentText, writersOnly } from '#backend/functions/registry'

/** As rules read. */
const reads = ({ backend: { documents } }: Call): Pick<Ask, 'get' | 'find'> => ({
  get: ((path) => documents.get(path)) as Get,
  find: ((name, ...where) => documents.list(name, { where: [where], limit: 1 }).map(({ data }) => data)) as Find,
})

/** What names this code, as the changes that let it name another one. */
function following({ backend: { documents } }: Call, from: string, to: string, name?: string) {
  // These count documents, not fields: one that names the worker in two fields is counted once,
  // under the kind that was met first.
  const counts: WorkerRecordCounts = { weighings: 0, plans: 0, panels: 0, assignments: 0, others: 0 }
  // Kept by path, so that several changes to one document become a single update with all its
  // fields.
  const changes = new Map<string, Record<string, unknown>>()
  const change = (kind: keyof WorkerRecordCounts, path: string, fields: object) => {
    if (!changes.has(path)) counts[kind]++
    changes.set(path, { ...changes.get(path), ...fields })
  }
  for (const [kind, collection, field] of WORKER_FIELDS)
    for (const { path, data } of documents.list(collection, { where: [[field, '==', from]] })) {
      change(kind, path, { [field]: to })
      // The copied name changes only in documents that already carry one. Merging passes a name,
      // since the code then belongs to another person's record; a change of code passes none.
      if (name !== undefined && field === 'idnhanvien' && 'ten_congnhan' in data)
        change(kind, path, { ten_congnhan: name })
    }
  // Several people in the worker's place stand as JSON: `[{"id":"CN00001","name":"…"}]`.
  const lists = documents.list<{ idnhanvien_caochoang: string }>(TAPPING_PLANS, {
    where: [
      ['idnhanvien_caochoang', '>=', '['],
      ['idnhanvien_caochoang', '<', '\\'],
    ],
  })
  // The range above starts at "[" and ends before the backslash, the very next character, so it
  // finds all texts that begin like a JSON list. Which of them name this worker shows only after
  // reading them.
  for (const { path, data } of lists) {
    const { idnhanvien_caochoang: others } = data
    if (!substitutesOf(others).some(({ id }) => id === from)) continue
    change('plans', path, { idnhanvien_caochoang: recodeSubstitutes(others, (code) => (code === from ? to : code)) })
  }
  // An account is its worker's by this number alone.
  const numbered = (code: string) =>
    (['employeeCode', 'code'] as const).flatMap((field) =>
      documents.list<Personnel>(PERSONNEL, { where: [[field, '==', code]] }).map((one) => ({ ...one, field })),
    )
  // An account keeps its old number where somebody employed already has the new one, or two people
  // at work would share it. Accounts of former staff do not stand in the way. When workerRecords
  // merely counts, both codes are the same and this check is skipped.
  if (from === to || !numbered(to).some(({ data }) => isEmployed(data)))
    for (const { path, field } of numbered(from)) change('others', path, { [field]: to })
  // People without an account are known to the attendance page by their code.
  const [face, newFace] = [from, to].map(workerFaceId) as [string, string]
  for (const name of [CHECKINS, PATROLS])
    for (const { path } of documents.list(name, { where: [['employeeId', '==', face]] }))
      change('others', path, { employeeId: newFace, employeeCode: to })
  const [enrolled, place] = [`${FACES}/${face}`, `${FACES}/${newFace}`]
  // The code is part of the enrolment's id, so it cannot be updated in place and is moved. An
  // enrolment that already exists under the new code is kept, and the old one then stays where it
  // is.
  const enrolment = face !== newFace && !documents.get(place) && documents.get(enrolled)
  const moved: Operation[] = enrolment
    ? [{ set: place, data: { ...enrolment, ...changes.get(enrolled) } }, { delete: enrolled }]
    : []
  // The changes gathered for it have gone into the moved copy, so no separate update of the old
  // place is left.
  if (enrolment) changes.delete(enrolled)
  const operations = [...[...changes].map(([path, data]): Operation => ({ update: path, data })), ...moved]

  for (const { path, data } of documents.list<AttendanceMonth>(ATTENDANCE_MONTHS, {
    where: [['idnhanvien', '==', from]],
  })) {
    // Month rows carry the code in their id as well, so each is written under the new id and its
    // old row is deleted.
    const target = `${ATTENDANCE_MONTHS}/${documentId(`${data.thang}_${to}`, '_')}`
    const known = documents.get<AttendanceMonth>(target)
    const cells = { ...data.cells }
    // Where both codes have a row for the month, X wins from either side. Old cells 1: X, 2: N and
    // known cells 1: N, 2: X, 3: N give 1: X, 2: X, 3: N.
    for (const [day, mark] of Object.entries(known?.cells ?? {})) if (cells[day] !== 'X') cells[day] = mark
    const marked = (wanted: string) => Object.values(cells).filter((mark) => mark === wanted).length
    // Other fields come from the row already at the new code, where there is one. The sums are
    // counted again from the joined cells, 2 and 1 in the example above, since adding the two
    // rows' sums would count shared days twice.
    const month = { ...data, ...known, idnhanvien: to, cells, cong: marked('X'), nghi: marked('N') }
    operations.push({ set: target, data: month }, { delete: path })
    counts.others++
  }
  const [file, newFile] = [from, to].map((code) => `${COL_HR.nhansu}/${personnelFileId(code)}`) as [string, string]
  const personnel = documents.get(file)
  // Where a file already exists at the new place it is left as it is. This also covers two codes
  // that lead to the same file.
  if (personnel && !documents.get(newFile)) {
    const [part, newPart] = [file, newFile].map((path) => `${path}/${PII_SUB}/${PII_DOC}`) as [string, string]
    // The personal part is a document with a path of its own, so it needs its own move. Together
    // with the file it counts as one.
    const personal = documents.get(part)
    operations.push({ set: newFile, data: { ...personnel, maNV: to } }, { delete: file })
    if (personal) operations.push({ set: newPart, data: { ...personal, maNV: to } }, { delete: part })
    counts.others++
  }
  return { counts, operations }
}

/** The accounts among them go by the other worker's number from now on: his unit's faces come with it, also to the caller. */
function checkRights({ backend: { documents, store }, caller }: Call, operations: Operation[], workers = {}) {
  // Builds the accounts as they would stand after the change, by laying the planned fields over
  // the stored ones. It has to run before the commit, while a refusal still leaves everything
  // untouched.
  const accounts = operations.flatMap((one): [string, object][] =>
    'update' in one && one.update.startsWith(`${PERSONNEL}/`)
      ? [[one.update, { ...documents.get(one.update), ...one.data }]]
      : [],
  )
  // The workers passed in are laid over the stored ones too; null stands for a record that will be
  // gone.
  if (gainedBy(store, caller.uid, { ...workers, ...Object.fromEntries(accounts) }))
    throw new FunctionError(
      'PERMISSION_DENIED',
      'Tài khoản mang mã này sẽ có quyền mà bạn không được trao: hãy nhờ quản trị viên.',
    )
}

/** What arrives under the old code later on is known by this. */
function keptCode({ backend: { documents } }: Call, from: string, to: string): Operation[] {
  // Codes that led to the old one are pointed straight at the new one: after A became B and B
  // becomes C, both A and B lead to C. codeNow follows a single step and would otherwise stop at
  // B.
  const older = documents.list<FormerCode>(FORMER_CODES, { where: [['maMoi', '==', from]] })
  // The new code may itself be a former one, as when a change is taken back. Its entry is deleted,
  // because a code in use must not lead elsewhere.
  const own = documents.list<FormerCode>(FORMER_CODES, { where: [['idnhanvien', '==', to]] })
  const codes = [from, ...older.map(({ data }) => data.idnhanvien)].filter((code) => code !== to)
  const at = new Date().toISOString()
  return [
    ...own.map(({ path }) => ({ delete: path })),
    ...codes.map((idnhanvien) => ({
      set: `${FORMER_CODES}/${documentId(idnhanvien, '_')}`,
      data: { idnhanvien, maMoi: to, at } satisfies FormerCode,
    })),
  ]
}

/**
 * Finds a worker by the id of his document, not by his code. A record without a code gets its id
 * as code, so callers can rely on having one.
 */
function workerAt({ backend: { documents } }: Call, value: unknown) {
  const id = sentText(value, 200)
  const worker = isDocumentId(id) ? documents.get<Worker>(`${COL.workers}/${id}`) : null
  if (!worker) throw new FunctionError('NOT_FOUND', 'Không tìm thấy công nhân.')
  return { path: `${COL.workers}/${id}`, worker: { ...worker, idnhanvien: worker.idnhanvien || id } }
}

const workerNamed = ({ backend: { documents } }: Call, code: string) =>
  isDocumentId(code) && documents.get(`${COL.workers}/${code}`)

/**
 * Who may edit the garden keeps all workers, others those of the units granted to them. The unit
 * is known only once the worker has been read, so the functions ask this themselves.
 */
const mayKeep = (call: Call, unit: string | undefined) => {
  const ask = askerOf(call)
  return ask.may('garden.edit') || keepsWorkersOf(ask, unit)
}
const refusal = 'Bạn không có quyền làm việc này.'
const refuse = () => {
  throw new FunctionError('PERMISSION_DENIED', refusal)
}
const keepersOfWorkersOnly = only((ask) => mayWrite(ask) && (ask.may('garden.edit') || !!hrGrant(ask)), refusal)
const keepersOfCatalogsOnly = only((ask) => ask.may('garden.edit'), refusal)

/**
 * Returns the entry without writing it, so that it goes into the same commit as the change it
 * describes.
 */
const logged = ({ caller, backend }: Call, action: string, detail: object): Operation => {
  const byName = nameOfPerson(backend.documents.get<Personnel>(`${PERSONNEL}/${caller.uid}`))
  const entry = { action, detail, by: caller.uid, byName, at: new Date() }
  return { set: `${AUDIT_LOG}/${newId()}`, data: entry }
}

callable('workerRecords', writersOnly, (call) => {
  const code = sentText(call.data.code, 200)
  const [worker] = call.backend.documents.list<Worker>(COL.workers, { where: [['idnhanvien', '==', code]] })
  // An unknown code is refused in the same words as a worker of another unit, so the answer does
  // not tell whether the code exists.
  if (!worker || !mayKeep(call, worker.data.idphongban)) refuse()
  // With the same code on both sides nothing is renamed; the planned operations are dropped and
  // the counts alone are answered.
  return following(call, code, code).counts
})

/** Codes that are looked at before somebody has to say that none is free. */
const MAX_TRIES = 1000
/** New workers in one go: each code is looked up in a dozen collections. */
const MOST_NEW = 5000
callable('freeWorkerCodes', keepersOfWorkersOnly, async (call) => {
  const { documents } = call.backend
  const isFree = (code: string) => !codeUse(reads(call), spelt(code))
  const wanted = plainCode(sentText(call.data.wanted, 200)).toUpperCase()
  // A code that was asked for by name is answered by itself if it is free, before kind and count
  // are looked at.
  if (isDocumentId(wanted) && isFree(wanted)) return [wanted]
  const kind = sentText(call.data.kind, 20)
  const count = Number(call.data.count)
  // Written as a negation so that a count that is no number is refused too: every comparison with
  // NaN is false.
  if (!(count >= 1 && count <= MOST_NEW))
    throw new FunctionError('INVALID_ARGUMENT', `Mỗi lần thêm từ 1 đến ${MOST_NEW} công nhân.`)
  const lost = documents.get<LostNumbers>(`${LOST_NUMBERS}/${COL.workers}`)?.rows ?? []
  // Lost numbers count as taken when the highest is sought, so new codes start after them as well.
  const register = [
    ...documents.list<Worker>(COL.workers).map(({ id, data }) => data.idnhanvien || id),
    ...lost.map(({ idnhanvien }) => String(idnhanvien)),
  ]
  const highest = highestNumber(register, kind)
  let first = highest + 1
  // Looks for an unbroken run of free codes. With 41 as the highest, a count of 3 and 43 taken,
  // first moves from 42 to 44, the end of the loop moves along with it, and the answer is 44 to
  // 46.
  for (let number = first; number < first + count; number++) {
    // An empty list means that no run was found within reach; in the example above the search
    // stops after 1044.
    if (number > highest + count + MAX_TRIES) return []
    if (!isFree(workerCodeFrom(kind, number))) first = number + 1
    // Each look-up is synchronous, so a long search would hold up other requests without these
    // pauses.
    if (number % 20 === 0) await breathe()
  }
  return Array.from({ length: count }, (_, row) => workerCodeFrom(kind, first + row))
})

callable('recodeWorker', writersOnly, (call) => {
  const { documents } = call.backend
  const { path, worker } = workerAt(call, call.data.id)
  if (!mayKeep(call, worker.idphongban)) refuse()
  if (worker.la_archived) throw new FunctionError('FAILED_PRECONDITION', 'Công nhân đã lưu trữ — không đổi mã.')
  const kind = sentText(call.data.kind, 20)
  const code = plainCode(sentText(call.data.code, 200)).toUpperCase()
  if (!isWorkerKind(kind) || !isDocumentId(code) || faultOf(WORKER_DAYS_FIELDS, 'idnhanvien', code))
    throw new FunctionError('INVALID_ARGUMENT', 'Mã mới không hợp lệ.')
  // The code in the record, which may differ from the id of its document; what follows is found by
  // the code.
  const from = worker.idnhanvien
  // A change by mistake is taken back: nobody else has had the code since.
  const use = codeUse(reads(call), [code], from)
  // A personnel file at the new code is no obstacle if the old code leads to the same file, since
  // it is then his own.
  if (use === 'file' && personnelFileId(code) !== personnelFileId(from))
    throw new FunctionError(
      'ALREADY_EXISTS',
      `Mã ${code} đang có hồ sơ nhân sự của người khác. Hãy nhờ phòng nhân sự đổi mã.`,
    )
  if (use && use !== 'file')
    throw new FunctionError('ALREADY_EXISTS', `Mã ${code} vừa được dùng cho người khác — thử lại.`)
  // A code that does not split into series and number counts as number 0 and so passes the check
  // on distance.
  const [series, number] = kindAndNumber(code) ?? [kind, 0]
  // The register is read only for a number above MOST_SKIPPED; for a smaller one the check below
  // has nothing to compare.
  const codes = number > MOST_SKIPPED ? documents.list<Worker>(COL.workers).map(({ data }) => data.idnhanvien) : []
  if (number > MOST_SKIPPED + highestNumber(codes, series))
    throw new FunctionError('INVALID_ARGUMENT', `Mã ${code} cách quá xa các mã đang có.`)
  // Everything that names the code would follow this one of the two.
  const same = documents.list<Worker>(COL.workers, { where: [['idnhanvien', '==', from]] })
  // Two people share the code if another record has it in its field, or if this record lies under
  // a different id and the document named by the code exists as well.
  if (same.some(({ path: other }) => other !== path) || (path !== `${COL.workers}/${from}` && workerNamed(call, from)))
    throw new FunctionError('FAILED_PRECONDITION', `Mã ${from} đang thuộc hai người. Hãy gộp hoặc sửa hồ sơ kia trước.`)
  const { counts, operations } = following(call, from, code)
  const fault = payFault(worker.la_daidien, GROUP_KINDS.has(kind))
  // A change of kind that payFault objects to is let through if there are no weighings yet, or if
  // the caller may edit the garden.
  if (fault && counts.weighings > 0 && !askerOf(call).may('garden.edit'))
    throw new FunctionError('FAILED_PRECONDITION', fault)
  const renamed: Worker = {
    ...worker,
    idnhanvien: code,
    loai_cn: kind,
    la_daidien: GROUP_KINDS.has(kind),
    updatedAt: new Date().toISOString(),
    updatedBy: call.caller.uid,
  }
  // The rights are judged as if the worker already stood under the new code and his old record
  // were gone.
  checkRights(call, operations, { [`${COL.workers}/${code}`]: renamed, [path]: null })
  // New record, removal of the old one, everything that follows, the former code and the log go
  // into one commit, so that no reader finds records under a code that has no worker.
  documents.commit([
    { set: `${COL.workers}/${code}`, data: renamed },
    { delete: path },
    ...operations,
    ...keptCode(call, from, code),
    logged(call, 'worker_recode', { maNV: code, from, ...counts }),
  ])
  return counts
})

/** Who had left under the code that is kept, and came back under the other one, is where that one is. */
function returned({ backend: { documents } }: Call, keep: Worker, drop: Worker): Partial<Worker> | undefined {
  const left = dayOf(keep.ngay_nghi_viec)
  // Nothing is taken over if the kept worker has not left by today, or if the other record is
  // already archived.
  if (!hasLeft(keep, today()) || drop.la_archived) return undefined
  // By day, too, would be an index of its own over all weighings, and everybody would wait for it.
  const weighed = () => documents.list<Weighing>(COL.weighings, { where: [['idnhanvien', '==', drop.idnhanvien]] })
  // The date of joining is tried first, and the weighings are read only if it does not settle the
  // matter. Somebody who left on 2026-03-31 is back if the other code starts on 2026-05-01, or has
  // a weighing later than that last day.
  const isBack = dayOf(drop.ngay_vao_lam) > left || weighed().some(({ data }) => data.ngay > left)
  // A missing leaving date becomes an empty text on purpose: written over the old date, it clears
  // it, and the kept worker no longer counts as having left.
  const { idphongban = '', idbophan = '', ngay_nghi_viec = '' } = drop
  return isBack ? { idphongban, idbophan, ngay_nghi_viec } : undefined
}

callable('mergeWorkers', keepersOfCatalogsOnly, (call) => {
  const [keep, drop] = [workerAt(call, call.data.keep), workerAt(call, call.data.drop)]
  const [to, from] = [keep.worker.idnhanvien, drop.worker.idnhanvien]
  // Codes are compared, not ids, so two documents that carry the same code cannot be merged
  // either.
  if (to === from) throw new FunctionError('INVALID_ARGUMENT', 'Không thể gộp vào chính nó.')
  if (keep.worker.la_archived) throw new FunctionError('FAILED_PRECONDITION', `Công nhân ${to} đã lưu trữ.`)
  // The kept worker's name goes along, and replaces the other one wherever records hold a copy of
  // it.
  const { counts, operations } = following(call, from, to, keep.worker.ten_nhanvien)
  const present = returned(call, keep.worker, drop.worker)
  // Without a return, present is undefined and checkRights falls back to its empty default.
  // Otherwise the kept worker is judged in the unit that he is about to get.
  checkRights(call, operations, present && { [keep.path]: { ...keep.worker, ...present } })
  const at = new Date().toISOString()
  const file = `${COL_HR.nhansu}/${personnelFileId(to)}`
  if (present) operations.push({ update: keep.path, data: { ...present, updatedAt: at, updatedBy: call.caller.uid } })
  // The personnel file notes the leaving date separately, so it is brought into line with the
  // register.
  if (present && call.backend.documents.get(file))
    operations.push({ update: file, data: { ngayNghi: present.ngay_nghi_viec } })
  const archived = { la_archived: true, archivedAt: at, archivedBy: call.caller.uid, archiveReason: `Gộp vào ${to}` }
  // The dropped worker is archived, not deleted. While he is, codeNow leads his code to the kept
  // one; if he is taken out of the archive, his code stands for himself again.
  call.backend.documents.commit([
    ...operations,
    ...keptCode(call, from, to),
    { update: drop.path, data: archived },
    logged(call, 'worker_merge', { maNV: to, from, ...counts }),
  ])
  return counts
})
