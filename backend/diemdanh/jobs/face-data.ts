// Face data last as long as people were promised: numbers and enrolment photos until somebody leaves or takes his consent
// back, photos of check-ins for twelve months. Administrators hear of each request to delete.
import { setImmediate as breathe } from 'node:timers/promises'
import { deleteField } from '#backend/documents/plain'
import { sendPush } from '#backend/outside/push'
import { accountAt, calledAt, personNow, workerAt } from '#backend/rules/workplace'
import type { Backend } from '#backend/services'
import { upperCode, workerFaceId } from '#diemdanh/enrolment/core/roster'
import { CHECKINS } from '#records/checkins'
import { CONSENTS, type Consents, DELETION_REQUESTS, type DeletionRequest } from '#records/consents'
import { type FaceEnrolment, FACES } from '#records/faces'
import { COL } from '#records/garden'
import { USER_NOTIFICATIONS, type UserNotification } from '#records/notices'
import { type Personnel, PERSONNEL, nameOfPerson, employeeNumber } from '#records/personnel'
import { hasLeft } from '#records/workers'
import { instantOf, today } from '#utils/dates'
import { isDocumentId } from '#utils/text'
import { daily, onWrite } from '#backend/jobs/index'
import { administrators } from '#backend/jobs/server-state'

const DAY = 86_400_000
const FOLDER = 'face_enrollments'

/** No device knows the person from now on; the photos follow the record. */
function takeBack({ documents }: Backend, id: string, by = '') {
  const place = `${FACES}/${id}`
  const face = documents.get<FaceEnrolment>(place)
  if (!face || (face.status === 'deleted' && !face.faceImages?.length && !face.faceDescriptor)) return
  const gone = { faceDescriptor: deleteField(), faceImages: deleteField(), hasOfflineDescriptor: false }
  const said = face.status === 'deleted' ? {} : { status: 'deleted', deletedAt: new Date(), deletedBy: by }
  documents.update(place, { ...gone, ...said })
}

/** Under the account, and under the number among the workers. */
function takeBackAll(backend: Backend, uid: string, person: Personnel) {
  for (const id of [uid, workerFaceId(employeeNumber(person))]) takeBack(backend, id, uid)
}

onWrite(CONSENTS, ({ backend, id, before, after }) => {
  const [old, now] = [before, after].map((record) => (record as Consents | null)?.khuonMat)
  if (now?.action !== 'withdraw' || (old?.action === 'withdraw' && String(old.at) === String(now.at))) return
  takeBackAll(backend, id, backend.documents.get<Personnel>(`${PERSONNEL}/${id}`) ?? {})
})

/** Somebody who only pauses comes back. */
const isGone = (person: Personnel | null) => !person || person.status === 'resigned' || person.status === 'deleted'
onWrite(PERSONNEL, ({ backend, id, before, after }) => {
  if (isGone(after) && !isGone(before)) takeBackAll(backend, id, (after ?? before) as Personnel)
})

/**
 * Devices keep the faces of their unit: an enrolment follows its worker there, also one of earlier that names none. And it
 * is called as the registers call the person: under a colleague's number his face would pass for the colleague's.
 */
function place({ documents }: Backend, id: string, face = documents.get<FaceEnrolment>(`${FACES}/${id}`)) {
  if (face?.status !== 'active') return
  const get = (path: string) => documents.get(path)
  const { idphongban: doiId, idbophan: toId = '', idnhanvien } = workerAt(get, id) ?? {}
  const { name, employeeCode } = calledAt(get, id)
  const maNV = upperCode(idnhanvien || employeeCode)
  const known: Partial<FaceEnrolment> = {
    ...(name && { name }),
    ...(employeeCode && { employeeCode }),
    ...(maNV && (doiId || face.maNV) && { maNV }),
    ...(doiId && { doiId, toId }),
  }
  const isSaid = Object.entries(known).every(([field, value]) => (face[field as keyof FaceEnrolment] ?? '') === value)
  if (!isSaid) documents.update(`${FACES}/${id}`, known)
}

onWrite(COL.workers, ({ backend, id, before: old, after: worker }) => {
  const code = (worker ?? old)?.idnhanvien || id
  if (!worker) {
    // Older catalogs name some codes twice. Of who only got another code the face has gone on with him.
    const { documents } = backend
    if (!documents.list(COL.workers, { where: [['idnhanvien', '==', code]], limit: 1 }).length)
      takeBack(backend, workerFaceId(code))
    return
  }
  if (hasLeft(worker, today())) {
    if (!old || !hasLeft(old, today())) takeBack(backend, workerFaceId(code))
  } else if (old && (old.idphongban !== worker.idphongban || old.idbophan !== worker.idbophan)) {
    const accounts = backend.documents.list(PERSONNEL, { where: [['employeeCode', '==', code]] })
    for (const face of [workerFaceId(code), ...accounts.map((one) => one.id)]) place(backend, face)
  }
})

/** What an enrolment no longer names goes: a new one replaced it, or it was taken back. */
onWrite(FACES, async ({ backend, id, before, after, judged }) => {
  const [old, now] = [before, after].map((face) => (face as FaceEnrolment | null)?.faceImages ?? [])
  if (!after) return // it may go on under another number
  if (after.status === 'deleted' && now!.length) return takeBack(backend, id)
  if (judged) place(backend, id)
  const named = new Set(now!.map(({ url }) => url))
  for (const { url } of old!) {
    const file = named.has(url) ? null : backend.files.findByUrl(url)
    if (file?.name.startsWith(`${FOLDER}/`)) await backend.files.remove(file.name)
  }
})

/** Has he left, or taken his consent back after he was enrolled? */
function isOver({ documents }: Backend, id: string, face: FaceEnrolment) {
  const get = (path: string) => documents.get(path)
  const account = accountAt(get, id)
  const worker = account ? null : workerAt(get, id)
  const now = personNow(get, id)
  if (now !== id && get(`${FACES}/${now}`)) return true // of two workers that were made one
  if ((account && isGone(account)) || (worker && hasLeft(worker, today()))) return true
  const answer = documents.get<Consents>(`${CONSENTS}/${id}`)?.khuonMat
  return answer?.action === 'withdraw' && Number(instantOf(answer.at)) > Number(instantOf(face.enrolledAt))
}

/** Who leaves on a day that was noted before; what an upload that broke off has left. */
daily('face data', '00:10', async (backend) => {
  const { documents, files } = backend
  const named = new Set<string>()
  for (let last = ''; ;) {
    const where: [string, '>', string][] = last ? [['__name__', '>', last]] : []
    const part = documents.list(FACES, { where, orderBy: '__name__', limit: 200 })
    for (const { id, data } of part)
      if (data.status === 'deleted' || isOver(backend, id, data)) takeBack(backend, id)
      else {
        for (const { url } of data.faceImages ?? []) named.add(files.findByUrl(url)?.name ?? '')
        place(backend, id, data)
      }
    if (part.length < 200) break
    last = part.at(-1)!.id
    await breathe()
  }
  for (const { name, created } of files.list(FOLDER))
    if (!named.has(name) && created < Date.now() - DAY) await files.remove(name)
})

/** What is left to do for who asked. */
export const requestText = ({ documents }: Backend, { uid, ten }: DeletionRequest) =>
  `${nameOfPerson(documents.get<Personnel>(`${PERSONNEL}/${uid}`)) || ten} đã rút lại đồng ý dùng khuôn mặt và yêu cầu xóa dữ liệu. Ảnh đăng ký và đặc trưng khuôn mặt đã xóa; ảnh điểm danh tự xóa sau 12 tháng.`

const MONTHS = 12
daily('photos of check-ins', '00:25', async ({ documents, files }) => {
  const until = new Date()
  until.setMonth(until.getMonth() - MONTHS)
  for (;;) {
    const old = files.olderThan('checkin_evidence', +until, 200)
    for (const { name } of old) {
      const id = /_\d+_(.+)\.jpg$/.exec(name)?.[1] ?? ''
      const checkin = `${CHECKINS}/${id}`
      if (isDocumentId(id) && documents.get(checkin)) documents.update(checkin, { evidencePhotoUrl: '' })
      await files.remove(name)
    }
    if (old.length < 200) return
  }
})

/** In their bells and on their telephones; the portal of administrators names it, too. */
onWrite(DELETION_REQUESTS, async ({ backend, id, before, after }) => {
  if (before || !after) return
  const title = 'Yêu cầu xóa dữ liệu khuôn mặt'
  const body = requestText(backend, after)
  const to = administrators(backend)
  const notice = { title, body, type: 'warning', createdAt: new Date(), read: false }
  backend.documents.commit(
    to.map((userId) => ({
      set: `${USER_NOTIFICATIONS}/${id}-${userId}`,
      data: { ...notice, userId } satisfies UserNotification,
    })),
  )
  await sendPush(backend, { to, title, body, data: { type: 'FACE_DELETION' } })
})
