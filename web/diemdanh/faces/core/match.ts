// Whose face it is: the nearest one of those that the device knows, when it is near enough.
import type { Lookalike } from '#records/checkins'
import type { FaceMatch } from '#records/faces'
import { showNumber } from '#utils/numbers'
import { codeKey, unaccented } from '#utils/text'

/** A face on the device, by `employeeId`. */
export interface FaceRecord {
  /** Account id, or `nv_` and the worker's code. */
  employeeId: string
  employeeName: string
  employeeCode: string
  /** 128 numbers. */
  descriptor: number[]
  /** Of the save on this device, as ISO text. */
  timestamp: string
  /** A small JPEG as a data address, for faces that were taken here. */
  thumbnail?: string
}

function compareFaceDescriptors(one: ArrayLike<number>, other: ArrayLike<number>) {
  let sum = 0
  for (let at = 0; at < one.length; at++) sum += (one[at]! - (other[at] ?? Infinity)) ** 2
  return Math.sqrt(sum)
}

/** Below it two faces are one person. */
const SURE_DISTANCE = 0.45
/** Up to here they may be: for faces that pass by, a person decides. */
const POSSIBLE_DISTANCE = 0.6
export const isSure = (distance: number) => distance < SURE_DISTANCE

/** Of equally near faces the first. */
function nearest(faces: readonly FaceRecord[], descriptor: ArrayLike<number>, limit: number) {
  let best: { face: FaceRecord; distance: number } | undefined
  for (const face of faces) {
    const distance = compareFaceDescriptors(descriptor, face.descriptor)
    if (distance < (best?.distance ?? limit)) best = { face, distance }
  }
  return best
}

/** Who is not nearer than another by this much is not told from him. */
const LEAST_DIFFERENCE = 0.05

/**
 * One person may be enrolled under an account and under a number among the workers. Accounts may lack the number: a namesake
 * with nearly the same face is nobody else.
 */
const isSame = (one: FaceRecord, other: FaceRecord) =>
  one.employeeId === other.employeeId ||
  (one.employeeCode && other.employeeCode
    ? codeKey(one.employeeCode) === codeKey(other.employeeCode)
    : !!one.employeeName && unaccented(one.employeeName) === unaccented(other.employeeName))

/** Whether a person decides who it is: the face is not near enough, or somebody else's is nearly as near. */
function doubtOf(
  faces: readonly FaceRecord[],
  descriptor: ArrayLike<number>,
  { face, distance }: { face: FaceRecord; distance: number },
): { isUnsure?: boolean; lookalike?: Lookalike } {
  const others = faces.filter((one) => !isSame(one, face))
  const other = nearest(others, descriptor, distance + LEAST_DIFFERENCE)?.face
  if (!other) return isSure(distance) ? {} : { isUnsure: true }
  return {
    isUnsure: true,
    lookalike: { id: other.employeeId, name: other.employeeName, employeeCode: other.employeeCode || '' },
  }
}

/** Under whose name the device knows this face, if that is somebody else's. */
export const knownAs = (faces: readonly FaceRecord[], person: FaceRecord) =>
  nearest(
    faces.filter((one) => !isSame(one, person)),
    person.descriptor,
    SURE_DISTANCE,
  )?.face

const NOBODY: FaceMatch = {
  success: false,
  message: 'Chưa có khuôn mặt nào được đăng ký',
  reason: 'NO_REGISTERED',
}

/** For a picture that somebody took. */
export function matchStrictly(faces: readonly FaceRecord[], descriptor: ArrayLike<number>): FaceMatch {
  if (!faces.length) return { ...NOBODY }
  const best = nearest(faces, descriptor, SURE_DISTANCE)
  if (!best) return { success: false, message: '⚠️ NGƯỜI LẠ - Không có trong hệ thống', reason: 'NO_MATCH' }
  const { employeeId: id, employeeName: name, employeeCode } = best.face
  const confidence = Math.round((1 - best.distance) * 1000) / 10
  const message = `Nhận diện: ${name} (${showNumber(confidence, 1)}%)`
  const employee = { id, name, employeeCode: employeeCode || '', ...doubtOf(faces, descriptor, best) }
  return { success: true, employee, confidence, message }
}

/** For a face in the moving picture. */
export function matchLive(faces: readonly FaceRecord[], descriptor: ArrayLike<number>): FaceMatch {
  if (!faces.length) return { success: false, message: NOBODY.message }
  const best = nearest(faces, descriptor, POSSIBLE_DISTANCE)
  if (!best) return { success: false, message: 'Không tìm thấy khuôn mặt khớp' }
  const { employeeId: id, employeeName: name, employeeCode: code } = best.face
  const employee = { id, name, code, employeeCode: code, ...doubtOf(faces, descriptor, best) }
  return { success: true, employee, confidence: (1 - best.distance) * 100 }
}

/** What is wrong with a face in a still picture, of which there is only the one. */
export function poorFace({ score, box }: { score: number; box: { width: number; height: number } }) {
  if (score < 0.7) return ['Không rõ khuôn mặt. Vui lòng chụp lại.', 'LOW_SCORE'] as const
  if (box.width < 60 || box.height < 60) return ['Khuôn mặt quá nhỏ. Đến gần hơn.', 'FACE_TOO_SMALL'] as const
  return undefined
}
