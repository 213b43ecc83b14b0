import { expect, test } from 'vitest'
import type { LabAssignment } from '#records/laboratory'
import { assignmentOn } from './assignments'

const day = '2026-03-05'
const on = (...list: Partial<LabAssignment>[]) =>
  assignmentOn(
    day,
    list.map((one, at) => ({ id: `${at}`, userId: 'an', ...one })),
    ({ userId }) => userId === 'an',
  )

test('only assignments that hold today count, and several become one', () => {
  expect(
    on({ deleted: true }, { userId: 'ba' }, { validFrom: '2026-03-06' }, { validTo: '2026-03-04' }),
  ).toBeUndefined()
  expect(on({ validFrom: day, validTo: day })).toMatchObject({ id: '0', validTo: day })
  const merged = on(
    {
      svrIndicators: { CB: 'G', TRO: true },
      permissions: { canInput: true, canApprove: false },
      validFrom: '2026-01-01',
    },
    { svrIndicators: { CB: 'R', TRO: 'chinh', ML: false }, permissions: { canApprove: true }, validTo: '2026-04-01' },
  )
  expect(merged).toMatchObject({
    svrIndicators: { CB: 'R', TRO: true, ML: false },
    permissions: { canInput: true, canApprove: true },
    validFrom: null,
    validTo: null,
    _gop: ['0', '1'],
  })
})
