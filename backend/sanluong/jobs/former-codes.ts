// A worker's code changes while weighing stations and telephones without a network still have the old one: what they send later
// is the same person's.
import type { Admin } from '#backend/documents/admin'
import { codeNow, personNow } from '#backend/rules/workplace'
import type { Data } from '#backend/services'
import { workerFaceId } from '#diemdanh/enrolment/core/roster'
import { ASSIGNMENTS } from '#records/assignments'
import { CHECKINS, PATROLS } from '#records/checkins'
import { type FaceEnrolment, FACES } from '#records/faces'
import { COL } from '#records/garden'
import { SUPERVISION_ENTRIES } from '#records/supervision-entries'
import { TAPPING_PLANS } from '#records/tapping-plans'
import { recodeSubstitutes } from '#sanluong/attendance/core/plan-check'
import { onWrite } from '#backend/jobs/index'

const now = (documents: Admin, code: string) => codeNow((path) => documents.get(path), code)

const follow = (name: string, fieldsOf: (documents: Admin, record: Data) => Data) =>
  onWrite(name, ({ backend: { documents }, path, after }) => {
    if (!after) return
    const changes = Object.entries(fieldsOf(documents, after)).filter(([field, value]) => value !== after[field])
    if (changes.length) documents.update(path, Object.fromEntries(changes))
  })

const named = (name: string, ...fields: string[]) =>
  follow(name, (documents, record) =>
    Object.fromEntries(
      fields.flatMap((field) => {
        const code = record[field]
        return typeof code === 'string' && code ? [[field, recodeSubstitutes(code, (one) => now(documents, one))]] : []
      }),
    ),
  )

named(COL.weighings, 'idnhanvien', 'idnhanvien_caochoang')
named(TAPPING_PLANS, 'idnhanvien', 'idnhanvien_caochoang')
named(SUPERVISION_ENTRIES, 'congNhanId')
// A page that was open before gives him a panel by the old one.
named(COL.phancao, 'idnhanvien')
named(ASSIGNMENTS, 'idnhanvien')
for (const name of [CHECKINS, PATROLS])
  follow(name, (documents, { employeeId }) => {
    const old = /^nv_(.+)/.exec(String(employeeId))?.[1]
    const code = old && now(documents, old)
    return old && code !== old ? { employeeId: workerFaceId(code!), employeeCode: code } : {}
  })
/** Whoever takes his consent back, or leaves, has his face taken out under his present code: it lies nowhere else. */
onWrite(FACES, ({ backend: { documents }, id, path, after }) => {
  const place = `${FACES}/${personNow((other) => documents.get(other), id)}`
  if (!after || place === path) return
  const isEnrolled = documents.get<FaceEnrolment>(place)?.status === 'active'
  documents.commit([...(isEnrolled ? [] : [{ set: place, data: after }]), { delete: path }])
})
