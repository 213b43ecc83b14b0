/*
 * Checks saving and deleting of suppliers' gardens against a test back end, where refusals come
 * from the back end's rights and not from the page. Each test sets up its own documents and user,
 * then looks at the rejected promise, the last toast and what is still stored.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { FACTORY_RIGHTS, FACTORY_RIGHTS_ID } from '#records/factory-rights'
import { presetTabs } from '#sanxuat/core/rights'
import { SxPerm } from '#sanxuat/perm'
import { publish } from '#utils/modules'
import { deleteGarden, gardens, loadGardens, saveGarden } from './supplier-gardens'

// The user is published for the whole page and would otherwise carry over into the next test.
afterEach(() => publish({ currentUser: undefined }))

const garden = { code: 'VC1', area: 2, ownerName: 'Hòa', ownerPhone: '', address: '', location: null }
const values = { ...garden, eudrStatus: 'pending', eudrCertDate: null }
const lastToast = () => document.querySelector('#toasts .toast:last-child')?.textContent ?? ''

test('two gardens have no code in common, however it is spelt', async () => {
  await withBackend({ 'rubberGardens/a': { ...values, createdAt: new Date() } })
  publish({ currentUser: { id: 'tester', role: 'admin' } })
  await expect(saveGarden({ ...values, code: 'vc 1' })).rejects.toThrow('Đã có vườn VC1')
})

test('a refusal of the back end is said, and nothing passes for saved or deleted', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const rights = { users: { ca1: { tabs: presetTabs('truongca') } } } // who only sees gardens
  const { documents } = await withBackend(
    { 'rubberGardens/a': { ...values, createdAt: new Date() }, [`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`]: rights },
    { as: { uid: 'ca1', role: 'user' } },
  )
  await loadGardens()
  expect(gardens).toHaveLength(1)
  vi.spyOn(SxPerm, 'guard').mockReturnValue(true) // as a page whose rights are out of date
  const deleting = deleteGarden('a')
  // The deletion waits for its confirmation, so it is not awaited before the click. Until the
  // dialog is there the click throws, and waitFor tries again.
  await vi.waitFor(() => document.querySelector<HTMLButtonElement>('[role=alertdialog] .btn-primary')!.click())
  await deleting
  expect(lastToast()).toContain('Lỗi xóa dữ liệu')
  await expect(saveGarden({ ...values, area: 9 }, 'a')).rejects.toThrow()
  await expect(saveGarden(values)).rejects.toThrow()
  // Still the toast of the deletion: the two refused saves reject and add none of their own.
  expect(lastToast()).toContain('Lỗi xóa dữ liệu')
  await loadGardens() // the refused write's connection ends meanwhile, not under the next file's window
  // The garden is still there with its area of 2, not the 9 of the refused save.
  expect([gardens.length, documents.get('rubberGardens/a')]).toMatchObject([1, { area: 2 }])
})
