/*
 * Checks how assignments become rights, in two steps. The first test filters a person's
 * assignments by a fixed day and merges those left; the second turns one assignment into the names
 * of its rights.
 */
import { expect, test } from 'vitest'
import type { LabAssignment } from '#records/laboratory'
import { assignmentOn, laboratoryRights } from './assignments'

const day = '2026-03-05'
/**
 * Ids are the places in the list, '0' and '1', and an entry can override the user.
 */
const on = (...list: Partial<LabAssignment>[]) =>
  assignmentOn(
    day,
    list.map((one, at) => ({ id: `${at}`, userId: 'an', ...one })),
    ({ userId }) => userId === 'an',
  )

test('only assignments that hold today count, and several become one', () => {
  // Each entry fails for one reason: deleted, another user, begins tomorrow, ended yesterday.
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
  // R (3) beats G (1) for CB; true and 'chinh' rank equal, so the first stays. One missing bound
  // leaves that end of the merged period open.
  expect(merged).toMatchObject({
    svrIndicators: { CB: 'R', TRO: true, ML: false },
    permissions: { canInput: true, canApprove: true },
    validFrom: null,
    validTo: null,
    _gop: ['0', '1'],
  })
})

test('an assignment says its rights in the words of pages and rules; by a user name nobody approves', () => {
  const deputy: LabAssignment = {
    id: 'a',
    svrIndicators: { CB: 'R', ML: false },
    latexIndicators: { pH: true },
    permissions: { canApprove: true, canEditSampleQty: true, canDelete: false },
  }
  // The pH level counts under the tab NH3_PH, and ML with false brings nothing.
  const own = ['tests:CB', 'tests:NH3_PH', 'enters:CB', 'enters:NH3_PH'].map((right) => `laboratory.${right}`)
  const issues = 'laboratory.canEditSampleQty'
  expect(laboratoryRights(deputy)).toEqual(['laboratory.work', 'laboratory.canApprove', issues, ...own])
  expect(laboratoryRights(deputy, true)).toEqual(['laboratory.work', issues, ...own])
  expect(laboratoryRights({ ...deputy, permissions: { canInput: false } })).toEqual([
    'laboratory.work',
    ...own.slice(0, 2),
  ])
})
