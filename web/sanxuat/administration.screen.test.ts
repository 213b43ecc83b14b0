/*
 * Drives the administration screen in a DOM the way its users do. Apart from one check of scopeOf
 * alone, a test fills a backend with records, opens a sub-tab, presses buttons by their text,
 * fills fields by id, and then looks at the page and at the stored documents. Writing straight to
 * those documents in between plays a second user at work. Drawing and saving are asynchronous, so
 * most expectations are retried with vi.waitFor. The factory and the user are published before
 * every test and taken back at the end.
 */
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { forget } from '#components/page/drawing'
import { drawNow, show } from '#components/screens'
import { DEPARTMENTS } from '#records/departments'
import { FINISHED_LOTS } from '#records/finished-lots'
import { FUEL_WALLETS } from '#records/fuel'
import { MATERIAL_SOURCES } from '#records/material-sources'
import { PACKAGES } from '#records/packages'
import { PERSONNEL } from '#records/personnel'
import { FACTORY_SETTINGS, TSC_FACTORS } from '#records/shift-schedules'
import { WAREHOUSES } from '#records/warehouses'
import { open, showSubTab, view } from '#sanxuat/administration'
import { accountEmail } from '#utils/account/identity'
import { auth } from '#utils/server/backend'
import { addHook } from '#utils/db'
import { modules, publish } from '#utils/modules'
import { scopeOf } from './core/organisation'
import { loadDepartments, TabAdmin } from './organisation'

/**
 * Lan has no factory and belongs to A1 through her department, stored by its name; Hoa belongs by
 * her factory code, although her department is none of these. Shift ca2 hangs on its parent, ca1
 * on its factory code.
 */
const company = {
  [`${DEPARTMENTS}/nm`]: { name: 'Nhà máy Veloa' },
  [`${DEPARTMENTS}/ca2`]: { name: 'Ca 2', type: 'ca_sx', code: 'SX-2', parentId: 'nm' },
  [`${DEPARTMENTS}/ca1`]: { name: 'Ca 1', type: 'ca_sx', factory: 'A1' },
  [`${PERSONNEL}/lan`]: { hoTen: 'Lan', department: 'Ca 2', status: 'active', phone: '0911' },
  [`${PERSONNEL}/hoa`]: { name: 'Hoa', department: 'ky-thuat', factory: 'A1', status: 'active' },
  [`${PERSONNEL}/cu`]: { hoTen: 'Cũ', factory: 'A1', status: 'inactive' },
}

beforeEach(() => {
  forget('adminSubTab1') // the laboratory's people stand in an element of the same name
  document.body.innerHTML = '<div id="box"></div>'
  publish({ currentFactory: 'A1', currentUser: { id: 'tester', uid: 'tester', role: 'admin' } })
  show('box', view)
})
afterAll(() => {
  modules._forgetSXShifts?.()
  forget('box')
  // Its shifts would be those of other test files, too.
  publish({ currentFactory: undefined, currentUser: undefined, TabAdmin: undefined })
})

/**
 * Pending changes are drawn first, otherwise the ids would be those of the previous state. Rows of
 * hidden sections do not count.
 */
const rows = () => {
  drawNow()
  return [...document.querySelectorAll<HTMLElement>('section:not([hidden]) tr[data-id]')].map((row) => row.dataset.id)
}
/**
 * Of several buttons with the same text the last in the document is pressed. If there is none, the
 * click throws, and that is what lets vi.waitFor repeat a press until a question has appeared.
 */
const press = (text: string) => {
  drawNow()
  const button = [...document.querySelectorAll('button')].filter((one) => one.textContent!.trim() === text).at(-1)
  button!.click()
}
/**
 * Sets the values without firing input events, so they reach the code only where it reads the
 * fields themselves. A missing id throws.
 */
const fill = (values: Record<string, string>) => {
  for (const [id, value] of Object.entries(values)) (document.getElementById(id) as HTMLInputElement).value = value
}

// In the first case the dash in the long name must not keep it from matching the short one. In the
// second no department fits the factory, so there is no parent, and the child of nm is not taken
// in either.
test.each([
  ['Nhà máy Morith – mủ tạp', 'A4', 'Morith mủ tạp', 'nm', ['child']],
  ['Phòng Kế hoạch', 'A4', 'Morith mủ tạp', undefined, []],
])('%s as the parent of %s', (name, factory, short, parent, children) => {
  const scope = scopeOf(
    [
      { id: 'nm', name },
      { id: 'child', parentId: 'nm' },
    ],
    factory,
    short,
  )
  expect([scope.parent?.id, scope.children.map(({ id }) => id)]).toEqual([parent, children])
})

test('people of the factory by code or department; a shift is read once for all who ask', async () => {
  const { documents } = await withBackend(company)
  publish({ currentFactory: '' })
  await loadDepartments() // another file may have left its own
  publish({ currentFactory: 'A1' })
  let reads = 0
  const stop = addHook({
    around(call, next) {
      // Counts whatever touches the departments and any getDocs at all. Two simultaneous questions
      // may cost one read together, or none if the departments are already there.
      if (JSON.stringify(call.target ?? '').includes(DEPARTMENTS) || call.name === 'getDocs') reads++
      return next()
    },
  })
  const [one, two] = await Promise.all([TabAdmin.getDepartmentsByType('ca_sx'), TabAdmin.getDepartmentsByType('ca_sx')])
  stop()
  expect([one.map(({ id }) => id), two, reads <= 1]).toEqual([['ca1', 'ca2'], one, true])
  await open()
  await vi.waitFor(() => expect(rows()).toEqual(['hoa', 'lan']))

  document.querySelector<HTMLElement>('[data-id=lan] [title=Sửa]')!.click()
  await vi.waitFor(() => expect(document.getElementById('adminPerson_phone')).toHaveProperty('value', '0911'))
  // The form was filled before this write. Saving must leave the position alone, so p9 has to
  // survive, while the phone loses its trailing space and the department name Ca 2 turns into the
  // id ca2.
  documents.update(`${PERSONNEL}/lan`, { position: 'p9' }) // somebody else, meanwhile
  fill({ adminPerson_phone: '0922 ' })
  press('Lưu')
  await vi.waitFor(() =>
    expect(documents.get(`${PERSONNEL}/lan`)).toMatchObject({ phone: '0922', department: 'ca2', position: 'p9' }),
  )
  // Loading without a factory empties what was known of A1. The form is then opened and saved
  // while A1's departments are still being read, and the new one must nevertheless get nm as its
  // parent.
  publish({ currentFactory: '' })
  await loadDepartments()
  publish({ currentFactory: 'A1' })
  void showSubTab(1)
  press('+ Thêm bộ phận') // while the others are still on their way
  drawNow()
  fill({ adminDepartment_name: 'Ca 3' })
  press('Lưu')
  await vi.waitFor(() => expect(rows()).toHaveLength(3))
  expect(documents.list(DEPARTMENTS).find(({ data }) => data.name === 'Ca 3')?.data.parentId).toBe('nm')
})

test('whoever closes an account or moves somebody to another factory hears what he keeps', async () => {
  const wallet = { [`${FUEL_WALLETS}/lan`]: { hoTen: 'Lan', the: ['A02140'] } }
  const { documents } = await withBackend({ ...company, ...wallet })
  await showSubTab(0)
  const edit = async (id: string) => {
    await vi.waitFor(() => expect(rows()).toContain(id))
    document.querySelector<HTMLElement>(`[data-id=${id}] [title=Sửa]`)!.click()
    await vi.waitFor(() => expect(document.getElementById('adminPerson_factory')).not.toBeNull())
  }
  // With a factory of its own the shift ties Lan to A1 independently of her own factory field.
  documents.update(`${DEPARTMENTS}/ca2`, { factory: 'A1' })
  await loadDepartments()
  await edit('lan')
  fill({ adminPerson_factory: 'A3' })
  press('Lưu')
  await vi.waitFor(() => expect(document.body.textContent).toContain('Lan vẫn ở bộ phận Ca 2 của NM A1'))
  // Moving her to A3 does not take her off the list of A1, because her department still places her
  // there.
  await vi.waitFor(() => expect(rows()).toContain('lan'))
  document.querySelector<HTMLElement>('[data-id=lan] [title="Vô hiệu hóa"]')!.click()
  await vi.waitFor(() => press('Đồng ý'))
  await vi.waitFor(() => expect(document.body.textContent).toContain('thẻ nhiên liệu A02140'))
})

test('a new account leaves the administrator signed in, and goes again when its record is refused', async () => {
  const { documents, identity } = await withBackend(company)
  await showSubTab(0)
  // The spaces around the username must go. The record keeps the capital, Mai.1, while the account
  // is found under mai.1.
  const typed = { adminPerson_hoTen: 'Mai', adminPerson_username: ' Mai.1 ', adminPerson_password: 'sáu sáu' }
  const start = async () => {
    press('+ Thêm nhân sự')
    await vi.waitFor(() => expect(document.getElementById('adminPerson_username')).not.toBeNull())
    fill(typed)
  }
  await start()
  // Refuses the record but lets the creation of the account through, so saving fails halfway and
  // the account has to be removed again.
  const stop = addHook({ around: (call, next) => (call.name === 'setDoc' ? Promise.reject(new Error('no')) : next()) })
  press('Lưu')
  await vi.waitFor(() => expect(document.body.textContent).toContain('Lỗi: no'))
  stop()
  await vi.waitFor(() => expect(identity.getUserByEmail(accountEmail('mai.1'))).toBeNull())
  // The form is still open with what was typed, so the same press succeeds once the hook is gone.
  press('Lưu')
  await vi.waitFor(() => expect(document.getElementById('adminPerson_username')).toBeNull())
  const made = identity.getUserByEmail(accountEmail('mai.1'))!
  expect(documents.get(`${PERSONNEL}/${made.uid}`)).toMatchObject({
    hoTen: 'Mai',
    username: 'Mai.1',
    role: 'user',
    status: 'active',
  })
  // Creating an account must not replace the administrator's session with the new user's.
  expect(auth.currentUser?.uid).toBe('tester')
})

test('a lot leaves the bin for good with its packages; what was restored meanwhile stays', async () => {
  const bin = { factory: 'A1', deletedAt: new Date() }
  const { documents } = await withBackend({
    [`${FINISHED_LOTS}/lot`]: { ...bin, code: '7' },
    [`${FINISHED_LOTS}/live`]: { factory: 'A1', code: '8' },
    [`${PACKAGES}/k1`]: { lotId: 'lot' },
    [`${PACKAGES}/k2`]: { lotId: 'live' },
    [`${WAREHOUSES}/all`]: { code: 'K1', deletedAt: new Date() },
    [`${WAREHOUSES}/a2`]: { ...bin, code: 'K2', factory: 'A2' },
  })
  await showSubTab(7)
  // A record without a factory is in every factory's bin, so K1 shows in A1; K2 belongs to A2 and
  // lot 8 is not deleted. Sets are compared because the order does not matter here.
  expect(new Set(rows())).toEqual(new Set([`${FINISHED_LOTS}/lot`, `${WAREHOUSES}/all`]))
  // The list on the page still holds the warehouse when everything is purged, so deletedAt must be
  // checked again at the time of deleting. That gives one item removed and one error.
  documents.update(`${WAREHOUSES}/all`, { deletedAt: null }) // somebody restores it
  press('🧹 Dọn sạch (xóa vĩnh viễn tất cả)')
  await vi.waitFor(() => press('Đồng ý'))
  await vi.waitFor(() => expect(document.body.textContent).toContain('Đã xóa vĩnh viễn 1 mục (1 lỗi)'))
  const left = [`${FINISHED_LOTS}/lot`, `${PACKAGES}/k1`, `${PACKAGES}/k2`, `${WAREHOUSES}/all`]
  // Package k1 goes with its lot, while k2 stays because its lot is live.
  expect(left.map((path) => !!documents.get(path))).toEqual([false, false, true, true])
})

test('a warehouse comes back beside another one of its code only when this is meant', async () => {
  const store = { code: 'K2', name: 'Kho 2', factory: 'A1' }
  await withBackend({
    [`${WAREHOUSES}/old`]: { ...store, deletedAt: new Date() },
    [`${WAREHOUSES}/new`]: { ...store, name: 'Kho mới' },
  })
  await showSubTab(7)
  // The bin shows old alone; new has the same code K2 and is in use, which is what the question
  // must name.
  await vi.waitFor(() => expect(rows()).toHaveLength(1))
  press('♻️ Khôi phục')
  await vi.waitFor(() => expect(document.body.textContent).toContain('Đã có kho khác cùng mã: K2 · Kho mới.'))
  press('Hủy')
})

test('one wrong factor refuses them all; factors of other sources that somebody else set meanwhile stay', async () => {
  const place = `${FACTORY_SETTINGS}/${TSC_FACTORS}`
  const sources = ['a', 'b', 'c'].map((id) => ({ id, name: id }))
  const { documents } = await withBackend({
    [`${MATERIAL_SOURCES}/default`]: { sources },
    [place]: { default: 0.9, bySource: { a: 0.8, b: 0.7 } },
  })
  await showSubTab(5)
  // The fields must hold the factors as they were before the next write, so that c is unknown to
  // the page when it saves.
  drawNow()
  documents.update(place, { bySource: { a: 0.8, b: 0.7, c: 0.6 } })
  // An emptied field means that the source loses its own factor. The zero for b is invalid and
  // must stop the removal of a as well.
  fill({ 'tscDrc-a': '', 'tscDrc-b': '0' })
  press('💾 Lưu hệ số quy đổi')
  await vi.waitFor(() => expect(document.body.textContent).toContain('Hệ số nguồn không hợp lệ (> 0)'))
  expect(documents.get(place)).toMatchObject({ bySource: { a: 0.8 } })
  fill({ 'tscDrc-b': '0,75' })
  press('💾 Lưu hệ số quy đổi')
  // The comma is read as a decimal point, so 0,75 becomes 0.75. Source a is gone because its field
  // is still empty, and c keeps the 0.6 that the page never showed.
  await vi.waitFor(() => expect(documents.get(place)!.bySource).toEqual({ b: 0.75, c: 0.6 }))
})

test('a store that all factories share stays theirs when one of them corrects it', async () => {
  const { documents } = await withBackend({ [`${WAREHOUSES}/all`]: { code: 'NL', name: 'Kho chung' } })
  await showSubTab(5)
  await vi.waitFor(() => expect(rows()).toEqual(['all']))
  document.querySelector<HTMLElement>('[data-id=all] [title=Sửa]')!.click()
  drawNow()
  fill({ adminWarehouse_note: 'Hóa chất' })
  press('Lưu')
  const store = () => documents.get(`${WAREHOUSES}/all`)!
  await vi.waitFor(() => expect(store().note).toBe('Hóa chất'))
  // The store belongs to all factories by having no factory field. Writing A1 into it on saving
  // would take it from the others.
  expect(store()).not.toHaveProperty('factory')
})
