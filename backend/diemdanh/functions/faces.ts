// What devices learn of enrolled faces: those of their unit, and which of the faces that they keep have been taken back.
import { setImmediate as breathe } from 'node:timers/promises'
import { type FaceEnrolment, FACES } from '#records/faces'
import { isDocumentId } from '#utils/text'
import type { Backend } from '#backend/services'
import { readerOf } from '#backend/rules/kept-rights'
import { departmentOf, faceAt, leadsUnit } from '#backend/rules/workplace'
import { askerOf, callable, FunctionError, staffOnly } from '#backend/functions/registry'

/** More than any device keeps. */
const MAX_IDS = 20_000

const enrolmentAt = ({ documents }: Backend, id: string) => faceAt((path) => documents.get(path), id)

/** Looked up at once: some 10 ms, before others get their answers. */
const BATCH_SIZE = 100

/** `marks`: the first number of each face as the device has it; another one has been enrolled since where it differs. */
callable('facesTakenBack', staffOnly, async ({ data: { ids, marks }, backend }) => {
  const isGone = (id: unknown, at: number) => {
    const face = typeof id === 'string' && isDocumentId(id) && enrolmentAt(backend, id)
    if (!face) return false
    const [mark, now] = [Array.isArray(marks) ? (marks as unknown[])[at] : undefined, face.faceDescriptor?.[0]]
    return face.status === 'deleted' || (typeof mark === 'number' && now !== undefined && mark !== now)
  }
  const asked = Array.isArray(ids) ? (ids as unknown[]).slice(0, MAX_IDS) : []
  const gone: unknown[] = []
  for (const [at, id] of asked.entries()) {
    if (at % BATCH_SIZE === BATCH_SIZE - 1) await breathe()
    if (isGone(id, at)) gone.push(id)
  }
  return gone
})

const known = ['name', 'employeeCode', 'maNV', 'status', 'assignedLot'] as const

/**
 * The enrolments of a unit, of all units without one, also those taken back. A colleague's device gets what it knows
 * people by; addresses of photos are for who leads them. `numbers`: with those of the faces.
 */
callable('unitFaces', staffOnly, (call) => {
  const { unit, numbers } = call.data
  const { sees, may } = askerOf(call) // auditors see who is enrolled, but no face
  if (typeof unit !== 'string' || !(sees(unit ? `faces:${unit}` : 'faces') || sees('faces.list')))
    throw new FunctionError('PERMISSION_DENIED', 'Bạn không được xem khuôn mặt của đơn vị này.')
  const leads = leadsUnit(may, unit)
  const knowsAll = may(unit ? `faces:${unit}` : 'faces')
  const reader = readerOf(call.backend.store)
  const knows = (id: string) => numbers === true && (knowsAll || may(`attendance.lead:${departmentOf(reader, id)}`))
  const where: [string, '==', string][] = [unit ? ['doiId', '==', unit] : ['status', '==', 'active']]
  return call.backend.documents.list<FaceEnrolment>(FACES, { where }).map(({ id, data }) => ({
    id,
    ...Object.fromEntries(known.flatMap((name) => (data[name] === undefined ? [] : [[name, data[name]]]))),
    ...(data.faceDescriptor && {
      hasOfflineDescriptor: true,
      ...(knows(id) && { faceDescriptor: data.faceDescriptor }),
    }),
    faceImages: (data.faceImages ?? []).map(({ angle, url }) => ({ angle, url: leads ? url : '' })),
  }))
})
