import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { PdpConsent } from '#profile/pdp-consent'
import { DELETION_REQUESTS } from '#records/consents'
import { type FaceEnrolment, FACES } from '#records/faces'
import { PERSONNEL } from '#records/personnel'

test('who withdraws the consent is recognised nowhere any more; the photos wait for the administrators', async () => {
  const face: FaceEnrolment = { name: 'A', status: 'active', faceDescriptor: [1], hasOfflineDescriptor: true }
  const enrolled = { [`${FACES}/u`]: face, [`${FACES}/nv_VA1`]: face, [`${FACES}/other`]: face }
  const { documents } = await withBackend(enrolled, { as: { uid: 'u', role: 'user', employeeCode: 'va1' } })
  expect(documents.get(`${PERSONNEL}/u`)).toMatchObject({ employeeCode: 'va1' })
  const states = () =>
    documents.list<FaceEnrolment>(FACES).map(({ id, data }) => [id, data.status, !!data.faceDescriptor])

  await PdpConsent.ghiMuc('khuonMat', 'agree')
  expect(states()).toContainEqual(['u', 'active', true])
  await PdpConsent.ghiMuc('khuonMat', 'withdraw')
  await vi.waitFor(() =>
    expect(states()).toEqual([
      ['nv_VA1', 'deleted', false],
      ['other', 'active', true],
      ['u', 'deleted', false],
    ]),
  )
  expect(documents.list(DELETION_REQUESTS)).toHaveLength(1)
})
