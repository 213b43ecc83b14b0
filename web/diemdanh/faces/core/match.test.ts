/*
 * Checks whom the matching names at exact distances, when it has doubts, and which pictures are
 * too poor or how far they are made smaller. The looked-for face is all zeros and a known face
 * differs from it in its first number alone, so that number is the distance between them.
 */
import { expect, test } from 'vitest'
import { fittedSize } from '#diemdanh/faces/store'
import { type FaceRecord, knownAs, matchLive, matchStrictly, poorFace } from './match'

/** A face at this distance from the one that is looked for: the origin. */
const face = (employeeId: string, distance: number): FaceRecord => ({
  employeeId,
  employeeName: employeeId.toUpperCase(),
  employeeCode: '',
  descriptor: [distance, ...Array<number>(127).fill(0)],
  timestamp: '',
})
const looked = Array<number>(128).fill(0)

// Both limits are exclusive: 0.45 is no strict match but an unsure live one, and 0.6 is none at
// all. Confidence is one minus the distance, so 0.449 gives 55.1. In the last row b and c are
// equally near; the first wins, and the other makes it unsure.
test.each([
  { faces: [], strict: 'NO_REGISTERED', live: undefined },
  { faces: [face('a', 0.449)], strict: ['a', 55.1], live: ['a', 55.1, undefined] },
  { faces: [face('a', 0.45)], strict: 'NO_MATCH', live: ['a', 55, true] },
  { faces: [face('a', 0.6), face('b', 1.2)], strict: 'NO_MATCH', live: undefined },
  { faces: [face('a', 0.4), face('b', 0.125), face('c', 0.125)], strict: ['b', 87.5], live: ['b', 87.5, true] },
])('the nearest face that is near enough: $faces.length known, $strict', ({ faces, strict, live }) => {
  const one = matchStrictly(faces, looked)
  expect(one.success ? [one.employee!.id, one.confidence] : one.reason).toEqual(strict)
  const other = matchLive(faces, looked)
  const { id, isUnsure } = other.employee ?? {}
  expect(other.success ? [id, Math.round(other.confidence! * 10) / 10, isUnsure] : undefined).toEqual(live)
})

test('of two who look alike both are named; the second enrolment of one person is no other', () => {
  const coded = (id: string, distance: number, employeeCode: string) => ({ ...face(id, distance), employeeCode })
  const other = (...faces: FaceRecord[]) =>
    [matchStrictly, matchLive].map((match) => match(faces, looked).employee?.lookalike?.id)
  // a is nearest at 0.44, so others count below 0.49; c at 0.46 is nearer than b.
  expect(other(face('a', 0.44), face('b', 0.47), face('c', 0.46))).toEqual(['c', 'c'])
  expect(other(face('a', 0.4), face('b', 0.46))).toEqual([undefined, undefined])
  expect(other(coded('an', 0.4, 'CN1'), coded('nv_CN1', 0.41, 'cn1'))).toEqual([undefined, undefined])
  // Without a code on one side the names decide, and case and extra spaces make no difference.
  const unnumbered = { ...face('an', 0.4), employeeName: 'Lê An' }
  const own = { ...coded('nv_CN1', 0.41, 'CN1'), employeeName: 'LÊ  AN' }
  expect(other(unnumbered, own)).toEqual([undefined, undefined])

  // Enrolled once more under somebody else's name.
  const known = [coded('nv_CN1', 0.1, 'CN1')]
  // Under CN2 the near face belongs to somebody else and is reported; under cn1 it is the person's
  // own and is left out.
  const enrolled = (code: string) => knownAs(known, coded('x', 0, code))?.employeeId
  expect([enrolled('CN2'), enrolled('cn1')]).toEqual(['nv_CN1', undefined])
})

test('a still picture must show the face well', () => {
  // The score is looked at first, so 0.69 with a width of 10 reports the score and not the size.
  const look = (score: number, width: number, height = 60) => poorFace({ score, box: { width, height } })?.[1]
  expect([look(0.7, 60), look(0.69, 10), look(0.9, 59), look(0.9, 80, 59)]).toEqual([
    undefined,
    'LOW_SCORE',
    'FACE_TOO_SMALL',
    'FACE_TOO_SMALL',
  ])
})

// The longer side is brought to 80 and the proportions stay: 640 × 480 is divided by 8. A picture
// that fits already is not enlarged.
test.each([
  [640, 480, [80, 60]],
  [480, 640, [60, 80]],
  [1000, 1000, [80, 80]],
  [50, 40, [50, 40]],
])('a small picture of %i × %i', (width, height, size) => expect(fittedSize(width, height, 80, 80)).toEqual(size))
