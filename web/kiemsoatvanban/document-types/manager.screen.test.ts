/*
 * Runs the type manager end to end against a test backend: the dialog is opened, its fields are
 * filled and its functions called, then toasts, stored settings and labels are checked. The first
 * test changes the stored settings between opening and saving, so that the save has to merge. The
 * second goes through the refusals and a failed load. Both share the page's document and the
 * manager's module state, so the order of steps within a test matters.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { page } from '#kiemsoatvanban/page'
import { setCurrentUser } from '#utils/current-user'
import { typeLabel, typesOf } from './labels'
import { addDocType, openDocTypeManager, removeDocType, saveDocTypes, updateTypeLabel } from './manager'

const SETTINGS = 'appConfig/docTypeSettings'
const stored = { externalTypes: { luat: 'Luật', cu: 'Cũ', khac: 'Khác' }, internalTypes: { quydinh: 'Quy định' } }
/**
 * Sets the value without an input event. That is enough for the two fields of a new type, which
 * are read by id when the type is added.
 */
const type = (id: string, value: string) => ((document.getElementById(id) as HTMLInputElement).value = value)
const press = (text: string) =>
  [...document.querySelectorAll('button')].find((button) => button.textContent.trim() === text)!.click()
const said = () => document.getElementById('toasts')?.textContent ?? ''

afterEach(() => document.body.replaceChildren())

test('two administrators change the types at the same time, and both changes stay', async () => {
  const backend = await withBackend({ [SETTINGS]: stored })
  setCurrentUser('tester', { role: 'admin' })
  await openDocTypeManager()
  // Comes after opening, so the dialog knows neither the new name of luat nor the type moi.
  backend.documents.update(SETTINGS, { externalTypes: { luat: 'Luật, bộ luật', cu: 'Cũ', khac: 'Khác', moi: 'Mới' } })

  type('newTypeKey', 'Quy định 2')
  type('newTypeLabel', ' Thông lệ ')
  addDocType('external')
  updateTypeLabel('external', 'khac', 'Loại khác')
  page.legalDocsCache = [{ id: 'a', type: 'cu', hasFullText: false }]
  // Not awaited yet: the promise settles only after the question is answered below.
  const removed = removeDocType('external', 'cu')
  expect(document.getElementById('customConfirmDialog')!.textContent).toContain('Đang có 1 văn bản sử dụng loại này.')
  press('Xác nhận')
  await removed
  type('newTypeKey', 'qcvn')
  expect(await saveDocTypes(), 'a type without a name').toBe(false)
  // The refused save left qcvn in its field, so only the name is missing.
  type('newTypeLabel', 'Quy chuẩn')
  expect(await saveDocTypes()).toBe(true)
  // toMatchObject lets extra keys pass, such as updatedAt. That cu is gone shows below, where its
  // label falls back to the key.
  expect(backend.documents.get(SETTINGS)).toMatchObject({
    externalTypes: { luat: 'Luật, bộ luật', khac: 'Loại khác', moi: 'Mới', quynh2: 'Thông lệ', qcvn: 'Quy chuẩn' },
    internalTypes: stored.internalTypes,
  })
  expect([typeLabel('external', 'moi'), typeLabel('external', 'cu'), typeLabel('external', 'dieu')]).toEqual([
    'Mới',
    'cu',
    'Điều/Khoản',
  ])
  expect(Object.keys(typesOf('external'))).not.toContain('dieu')
})

test('built-in types stay, only administrators save, and unread settings are never edited', async () => {
  const backend = await withBackend({ [SETTINGS]: stored }, { as: { uid: 'an', role: 'user' } })
  setCurrentUser('an', { role: 'user' })
  await openDocTypeManager()
  await removeDocType('external', 'luat')
  expect(said()).toContain('Không thể xóa loại mặc định')
  // No stored type has this key; it is refused because a kind of citation has it.
  type('newTypeKey', 'sohieu')
  type('newTypeLabel', 'Số')
  addDocType('external')
  expect(said()).toContain('Mã "sohieu" đã tồn tại')
  expect(await saveDocTypes()).toBe(false)
  expect(said()).toContain('Chỉ quản trị viên mới có quyền thay đổi loại văn bản')
  expect(backend.documents.get(SETTINGS)).toEqual(stored)

  document.body.replaceChildren()
  backend.documents.update('categoryPersonnel/an', { status: 'resigned' }) // who has left reads nothing
  vi.spyOn(console, 'error').mockReturnValue()
  await openDocTypeManager()
  expect(document.getElementById('docTypeManager')).toBeNull()
  expect(said()).toContain('Không tải được loại văn bản')
})
