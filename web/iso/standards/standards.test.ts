/*
 * Runs `saveExternalStandard` and bare store calls against the backend that `withBackend` sets up
 * for one signed-in person, then reads the outcome from `documents`. The first test is one
 * sequence: each step builds on the record left by the step before, so its steps cannot change
 * places. The second tries bare writes as a person without the secretary's role and expects
 * refusals.
 */
import { expect, test, vi } from 'vitest'
import { type Person, withBackend } from '#backend/testing'
import { db, deleteDoc, doc, setDoc } from '#utils/db'
import { ref, storage, uploadBytes } from '#utils/server/files'
import { publish } from '#utils/modules'
import { Permissions } from '#utils/account/permissions'
import { saveExternalStandard } from './form'

/**
 * The spaces and the empty year matter below: the record is expected to hold 'TCVN 1' and null.
 */
const values = { code: ' TCVN 1 ', title: 'Cao su', year: '', org: 'Bộ KHCN', description: '' }
const secretary: Person = {
  uid: 'an',
  role: 'user',
  appRolesCache: { 'iso-hoso': { roles: ['iso_owner'], scopes: { departments: [] } } },
}

test('the secretary keeps the register; a copy that did not arrive leaves nothing behind', async () => {
  const { documents } = await withBackend(
    { 'isoExternalStandards/b': { code: 'TCVN 2', title: 'B', org: 'X' } },
    { as: secretary },
  )
  publish({ currentUser: { ...secretary, id: 'an' } })
  await Permissions.loadRights()
  const entry = { id: 'a', isNew: true, before: values, values }
  // One byte more than 30 MiB, so that the upload fails and the save with it.
  const tooLarge = new File([new Uint8Array(30 * 1024 * 1024 + 1)], 'a.pdf')
  await expect(saveExternalStandard({ ...entry, pdf: tooLarge })).rejects.toThrow('Lỗi lưu')
  expect(documents.get('isoExternalStandards/a')).toBeNull()
  await saveExternalStandard({ ...entry, pdf: new File(['%PDF'], 'Bản 1.PDF') })
  expect(documents.get('isoExternalStandards/a')).toMatchObject({
    code: 'TCVN 1',
    year: null,
    createdBy: 'an',
    pdfSize: 4,
  })

  // Entered elsewhere a moment ago: this page's list does not have it yet.
  await expect(saveExternalStandard({ ...entry, id: 'c', values: { ...values, code: 'TCVN 2' } })).rejects.toThrow(
    'Mã "TCVN 2" đã tồn tại',
  )
  documents.update('isoExternalStandards/a', { title: 'Của người khác' })
  // The title is the same in `before` and `values`, so it counts as untouched and the colleague's
  // stays; the year goes in.
  await saveExternalStandard({ ...entry, isNew: false, values: { ...values, year: '2016' } })
  expect(documents.get('isoExternalStandards/a')).toMatchObject({ title: 'Của người khác', year: '2016' })
  // Here the title differs from `before`, so it is written over the colleague's.
  const mine = { ...entry, isNew: false, before: { ...values }, values: { ...values, title: 'Của tôi' } }
  await saveExternalStandard(mine)
  expect(documents.get('isoExternalStandards/a')).toMatchObject({ title: 'Của tôi' })
  await expect(deleteDoc(doc(db, 'isoExternalStandards/a'))).rejects.toMatchObject({ code: 'permission-denied' })
})

test('others read it, and put nothing there', async () => {
  await withBackend({}, { as: { uid: 'binh', role: 'user' } })
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await expect(setDoc(doc(db, 'isoExternalStandards/a'), { code: 'X' })).rejects.toMatchObject({
    code: 'permission-denied',
  })
  await expect(uploadBytes(ref(storage, 'iso/external/a/a.pdf'), new Uint8Array(3))).rejects.toThrow()
})
