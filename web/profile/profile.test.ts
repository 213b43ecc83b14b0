import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import type { FaceEnrolment } from '#records/faces'
import { settings } from '#utils/settings'
import { saveItemConsent } from './item-consent'
import { passwordProblem } from './password-dialog'
import { savePolicyConsent } from './policy-consent'
import { type Edited, profileChanges, type Typed } from './profile-changes'

const empty: Typed = {
  phone: '',
  personalEmail: '',
  dateOfBirth: '',
  gender: '',
  maritalStatus: '',
  placeOfBirth: '',
  ethnicity: '',
  religion: '',
  permanentAddress: '',
  currentAddress: '',
  emergencyName: '',
  emergencyRelation: '',
  emergencyPhone: '',
}

test.each<[string, Edited, Partial<Typed>, unknown[]]>([
  ['an untouched form of a bare record', {}, {}, []],
  ['a new telephone number', { phone: '1' }, { phone: '2' }, [{ field: 'phone', oldValue: '1', newValue: '2' }]],
  ['a stored text as date of birth', { dateOfBirth: '2001-02-03' }, { dateOfBirth: '2001-02-03' }, []],
  [
    'another date of birth',
    { dateOfBirth: '3/2/2001' },
    { dateOfBirth: '2001-02-04' },
    [{ field: 'dateOfBirth', oldValue: '2001-02-02T17:00:00.000Z', newValue: '2001-02-03T17:00:00.000Z' }],
  ],
  [
    'one member of the emergency contact',
    { emergencyContact: { name: 'Mai' } },
    { emergencyName: 'Mai', emergencyPhone: '9' },
    [
      {
        field: 'emergencyContact',
        oldValue: { name: 'Mai' },
        newValue: { name: 'Mai', relation: '', phone: '9' },
      },
    ],
  ],
])('changes of a profile: %s', (_, record, typed, expected) => {
  const { update, changes } = profileChanges(record, { ...empty, ...typed })
  expect(changes).toEqual(expected)
  expect(Object.keys(update)).toEqual(changes.map(({ field }) => field))
})

test.each([
  ['', '', '', 'Nhập mật khẩu hiện tại'],
  ['cũ', '1234567', '1234567', 'Mật khẩu mới phải tối thiểu 8 ký tự'],
  ['cũ', '12345678', '1234567', 'Xác nhận mật khẩu không khớp'],
  ['12345678', '12345678', '12345678', 'Mật khẩu mới phải khác mật khẩu cũ'],
  ['cũ', '12345678', '12345678', ''],
])('a new password: %s, %s, %s → %s', (current, next, again, expected) => {
  expect(passwordProblem(current, next, again)).toBe(expected)
})

test.each<[string, FaceEnrolment | undefined, boolean, claims?: Record<string, string>]>([
  ['never enrolled', undefined, false],
  ['of a partner’s people', undefined, false, { userType: 'partner' }],
  ['deleted', { status: 'deleted', faceDescriptor: [1] }, false],
  ['enrolled', { status: 'active', faceDescriptor: [1] }, true],
  ['enrolled with photos only', { faceImages: [{ angle: 'front', url: '', uploadedAt: '' }] }, true],
])('withdrawing the face consent, %s: asks for deletion if there is anything', async (_, face, expected, claims) => {
  const backend = await withBackend(face ? { 'diemdanh_employees/lan': face } : {}, {
    as: { uid: 'lan', role: 'auditor', name: 'Lan', claims },
  })
  vi.stubGlobal('navigator', { userAgent: 'a phone' })
  await savePolicyConsent('lan', { app: 'thử' })
  expect(await saveItemConsent('khuonMat', 'withdraw', 'a'.repeat(80))).toEqual({ yeuCauXoa: expected })
  const { documents } = backend
  expect(documents.get('pdpConsents/lan')).toMatchObject({
    action: 'agree',
    version: settings.policyVersion,
    khuonMat: { action: 'withdraw', app: 'a'.repeat(60) },
  })
  expect(documents.list('pdpConsents/lan/history')).toHaveLength(2)
  const requests = documents.list('pdpYeuCau').map(({ data }) => data)
  expect(requests).toMatchObject(expected ? [{ uid: 'lan', loai: 'xoa_khuon_mat', trangThai: 'moi' }] : [])
})
