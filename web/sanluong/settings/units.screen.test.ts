/*
 * Drives the forms of units and points, their deletion and the granting of teams through the page
 * itself, and checks both what the dialogs say and what ends up in the documents of a test
 * backend. A test seeds documents, fills the catalogs where it needs them, starts an action, and
 * presses buttons by their label. Actions that wait for an answer are started without await, since
 * awaiting them before the button is pressed would block for good. The lists, the cached catalogs
 * and the published rights are shared by the tests, so they are cleared after each one.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { drawNow, show } from '#components/screens'
import { loadMaster, loadPc } from '#sanluong/catalogs'
import { doiName, toName } from '#sanluong/core/names'
import { ALLDOIS, PCS, refill, TOS, ENDED_POINTS, unreadCatalogs, WORKERS } from '#sanluong/page'
import { teamManagers } from '#sanluong/rights'
import { toggleDoiPerm } from '#sanluong/workers/managers'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { db, doc, setDoc } from '#utils/db'
import { publish } from '#utils/modules'
import { Permissions } from '#utils/account/permissions'
import { ALL } from '#utils/account/rights'
import { pastTeams } from '#sanluong/unit-filters'
import { savePrefix } from './lot-prefixes'
import { deleteDoi, deleteTo } from './unit-deleting'
import { nextPointCode, openDoiForm, openToForm } from './unit-forms'
import { view } from './units'

/**
 * Setting a value by script fires no event, so change is sent by hand; the proposal of a code and
 * the hiding of the prefix depend on it. Fields that are not named keep what they had.
 */
const fill = (fields: Record<string, string>) => {
  for (const [id, value] of Object.entries(fields)) {
    const field = document.getElementById(id) as HTMLInputElement
    field.value = value
    field.dispatchEvent(new Event('change'))
  }
}
/**
 * Without this a later load could answer from the cache of an earlier state instead of the seeded
 * documents.
 */
const forget = () =>
  Promise.all(['doi', 'to', 'workers', 'phancao'].map((name) => CatalogCache.forget(`cansanluong_${name}`)))
const settled = () => new Promise((done) => setTimeout(done, 60))
const press = async (text: string) => {
  // The label must match entirely after trimming, and a missing button makes the test fail with an
  // error at once.
  const buttons = [...document.querySelectorAll<HTMLButtonElement>('#dialogs button')]
  buttons.find((button) => button.textContent!.trim() === text)!.click()
  await settled()
}

beforeEach(() => {
  document.body.innerHTML = '<div id="page"><div id="list"></div></div>'
  publish({ CAN_EDIT: true, currentUser: { id: 'tester', role: 'admin' } })
  // Vitest runs a function returned from beforeEach as the cleanup after the test.
  return async () => {
    // The lists are emptied in place because the modules hold on to the same arrays.
    for (const list of [ALLDOIS, TOS, ENDED_POINTS, WORKERS, PCS]) refill(list as unknown[], [])
    publish({ CAN_EDIT: undefined, currentUser: undefined })
    await forget()
  }
})

test('units and points: new ones, taken codes, and deletions that would leave people or panels behind', async () => {
  // The seeds are chosen for the edge cases: a code with two numbers, a worker who is archived, a
  // panel row that ended in 2020, and a point with coordinates.
  const { documents } = await withBackend({
    'cansanluong_doi/J': { ten_doi: 'Jalvo', maLoPrefix: 'JV' },
    'cansanluong_doi/K': { ten_doi: 'Kế toán', loai_donvi: 'phongban' },
    'cansanluong_to/J.BP.7.2': { idphongban: 'J', ten_to: 'Tổ SX 7_Jalvo' },
    'cansanluong_to/J.BP.3': { idphongban: 'J', ten_to: 'Tổ SX 3_Jalvo' },
    'cansanluong_workers/1': { idphongban: 'J', idbophan: 'J.BP.3', la_archived: true },
    'cansanluong_phancao/a': { idphongban: 'J', idbophan: 'J.BP.7.2' },
    'cansanluong_phancao/b': { idphongban: 'J', idbophan: 'J.BP.3', ngay_hethieuluc: '2020-01-01' },
    'sanluong_diemtiepnhan/J.BP.3': { idbophan: 'J.BP.3', diem: [{ lat: 11.2, lng: 106.7, ten: '' }] },
  })
  await Promise.all([loadMaster(), loadPc()])
  // "J.BP.7.2" counts as 7 and "J.BP.3" as 3, hence 8; K has no points and starts at 1.
  expect(nextPointCode('J')).toBe('J.BP.8')
  expect(nextPointCode('K')).toBe('K.BP.1')

  unreadCatalogs.add('to') // the proposed code would be that of a point that is only not known here
  openToForm()
  expect(document.getElementById('toOv')).toBeNull()
  unreadCatalogs.delete('to')

  show('list', view)
  drawNow()
  expect(document.querySelector('#donviRows')!.textContent).toMatch(/không dùng điểm tiếp nhận/)

  openDoiForm(undefined, 'sanxuat')
  // The prefix is typed in small letters with spaces around it and must be stored as "VA".
  fill({ doi_ten: 'Veloa', doi_ma: 'J', doi_prefix: ' va ' })
  await press('💾 Lưu đơn vị')
  expect(document.getElementById('doiOv')!.textContent).toContain('Mã J đã tồn tại.')
  // The slash is refused, and the same form is then saved with "V". The exact list of ids below
  // shows that nothing was added under the refused code.
  fill({ doi_ma: 'V/1' })
  await press('💾 Lưu đơn vị')
  fill({ doi_ma: 'V' })
  await press('💾 Lưu đơn vị')
  await expect.poll(() => ALLDOIS.map(({ id }) => id)).toEqual(['J', 'K', 'V'])
  expect(documents.get('cansanluong_doi/V')).toMatchObject({ ten_doi: 'Veloa', prefix: 'VA', loai_donvi: 'sanxuat' })

  openDoiForm(undefined, 'sanxuat')
  // The form stays open throughout, so the third case still carries code W from the second and
  // fails on the prefix alone.
  for (const [fields, reason] of [
    [{ doi_ten: 'Đội mới', doi_ma: 'v' }, 'Mã v trùng với V'],
    [{ doi_ten: ' VELOA', doi_ma: 'W' }, 'Đã có đơn vị tên Veloa'],
    [{ doi_ten: 'Đội mới', doi_prefix: 'VA' }, 'Tiền tố VA là của Veloa'],
  ] as const) {
    fill(fields)
    await press('💾 Lưu đơn vị')
    expect(document.getElementById('doiOv')!.textContent).toContain(reason)
  }
  await press('Hủy')

  // "va" belongs to V once capitalised, so J must get no prefix; " jx" is free and is stored as
  // "JX".
  await savePrefix('J', 'va')
  expect(documents.get('cansanluong_doi/J')).not.toHaveProperty('prefix')
  await savePrefix('J', ' jx')
  expect(documents.get('cansanluong_doi/J')).toMatchObject({ ten_doi: 'Jalvo', prefix: 'JX' })

  // One plot is enough for unitsChanged to ask the map for a fresh load.
  const ensureLoaded = vi.fn().mockResolvedValue([])
  publish({ EudrPlots: { getPlots: () => [{}], ensureLoaded } })
  openDoiForm('J')
  // Changed after the form was opened: the save of a new name must leave this prefix alone.
  documents.update('cansanluong_doi/J', { prefix: 'JY' }) // by somebody else
  fill({ doi_ten: 'Jalvo 1' })
  await press('💾 Lưu đơn vị')
  await expect
    .poll(() => documents.get('cansanluong_doi/J')) // the form looks at it once more
    .toMatchObject({ ten_doi: 'Jalvo 1', prefix: 'JY', tenCu: ['Jalvo'] })

  // The factory goes on writing the old name for J.
  await expect.poll(() => ALLDOIS.find(({ idphongban }) => idphongban === 'J')?.tenCu).toEqual(['Jalvo'])
  expect(ensureLoaded, 'the map’s lots bear the name').toHaveBeenCalledWith(true)
  publish({ EudrPlots: undefined })
  openDoiForm('V')
  // No unit bears the name any more, as J is now "Jalvo 1", so this is no refusal but a question,
  // and case does not matter for it.
  fill({ doi_ten: 'JALVO' })
  await press('💾 Lưu đơn vị')
  await expect.poll(() => document.getElementById('dialogs')!.textContent).toContain('là tên cũ của Jalvo 1')
  await press('Đặt tên khác')
  expect(documents.get('cansanluong_doi/V')?.ten_doi).toBe('Veloa')
  await press('Hủy')

  openDoiForm('K')
  // Deleted while its form is open: the save must report that and not create the document again.
  documents.commit([{ delete: 'cansanluong_doi/K' }]) // by somebody else
  fill({ doi_ten: 'Kế toán 2' })
  await press('💾 Lưu đơn vị')
  await expect.poll(() => document.getElementById('doiOv')!.textContent).toContain('vừa bị xóa ở nơi khác')
  expect(documents.get('cansanluong_doi/K')).toBeNull()
  await press('Hủy')

  // Each case stops at a different check: the archived worker blocks both the unit and his point,
  // while the other point has no worker and gets as far as its panel.
  for (const [remove, code, reason] of [
    [deleteDoi, 'J', 'còn 1 công nhân gán đơn vị này (kể cả lưu trữ)'],
    [deleteTo, 'J.BP.3', 'còn 1 công nhân'],
    [deleteTo, 'J.BP.7.2', 'còn 1 phần cạo'],
  ] as const) {
    const done = remove(code)
    await expect.poll(() => document.getElementById('dialogs')!.textContent).toContain(reason)
    await press('Đóng')
    await done
  }
  // The ended panel row b stays and must not block the deletion that follows.
  documents.commit([{ delete: 'cansanluong_workers/1' }, { delete: 'cansanluong_phancao/a' }])
  await forget()
  const done = deleteDoi('J')
  await expect.poll(() => document.getElementById('dialogs')!.textContent).toContain('có 2 điểm tiếp nhận (rỗng)')
  // Only J.BP.3 has coordinates, so only this point is named in the warning.
  expect(document.getElementById('dialogs')!.textContent).toContain('đưa tài xế đến Điểm tiếp nhận 3_Jalvo')
  await press('Xóa đơn vị')
  await done
  expect(documents.list('cansanluong_to')).toEqual([])
  expect(documents.get('cansanluong_doi/J')).toBeNull()
  expect(documents.get('cansanluong_config/doi_da_xoa')).toMatchObject({ map: { J: { tenCu: ['Jalvo'] } } })
  expect(doiName('J')).toBe('Jalvo 1') // pay and attendance of its last month go on naming it
  // After a fresh load the unit is gone from its collection, so its name has to come from the
  // entry written with the deletion.
  await loadMaster()
  await expect.poll(() => doiName('J')).toBe('Jalvo 1')
  expect(pastTeams()).toContainEqual(expect.objectContaining({ idphongban: 'J', ten_doi: 'Jalvo 1 (đã xóa)' }))
})

test('a closed point keeps its code and name: what was weighed there never becomes another point’s', async () => {
  const point = { idphongban: 'J', ten_to: 'Tổ SX 3_Jalvo' }
  await withBackend({ 'cansanluong_doi/J': { ten_doi: 'Jalvo' }, 'cansanluong_to/J.BP.3': point })
  await Promise.all([loadMaster(), loadPc()])
  const done = deleteTo('J.BP.3')
  await expect.poll(() => document.getElementById('dialogs')!.textContent).toContain('XÓA')
  await press('Xóa điểm tiếp nhận')
  await done
  // The first round merely waits and so tests the lists in memory; the second drops the cache and
  // reads again.
  for (const read of [settled, () => forget().then(loadMaster)]) {
    await read() // on this device at once, elsewhere when it is read
    await expect.poll(() => [toName('J.BP.3'), nextPointCode('J')]).toEqual(['Điểm tiếp nhận 3_Jalvo', 'J.BP.4'])
  }
  openToForm()
  fill({ to_doi: 'J', to_ten: 'Tổ SX 9_Jalvo', to_ma: 'J.BP.3' })
  await press('💾 Lưu điểm tiếp nhận')
  expect(document.getElementById('toOv')!.textContent).toContain('là của điểm đã xóa Tổ SX 3_Jalvo')
  await press('Hủy')
  const place = doc(db, 'cansanluong_to/J.BP.3')
  // The backend itself refuses the closed code under another name, even when the form is bypassed;
  // with the former name and team it accepts it.
  await expect(setDoc(place, { ...point, ten_to: 'Tổ SX 9_Jalvo' })).rejects.toThrow('đã xóa')
  await setDoc(place, point) // deleted by mistake
})

test('a reception point does not change its team unasked while its lots and panels name the former one', async () => {
  const { documents } = await withBackend({
    'cansanluong_doi/J': { ten_doi: 'Jalvo' },
    'cansanluong_doi/V': { ten_doi: 'Veloa' },
    'cansanluong_to/J.1': { idphongban: 'J', ten_to: 'Tổ SX 1_Jalvo' },
    'cansanluong_phancao/a': { idphongban: 'J', idbophan: 'J.1' },
  })
  await Promise.all([loadMaster(), loadPc()])
  openToForm('J.1')
  fill({ to_doi: 'V' })
  await press('💾 Lưu điểm tiếp nhận')
  const said = () => document.getElementById('dialogs')!.textContent
  await expect.poll(said).toContain('1 phần cạo của điểm này vẫn ghi Jalvo')
  // Declining makes the save stop before it stores anything, so the point still names J.
  await press('Giữ lại')
  expect(documents.get('cansanluong_to/J.1')).toMatchObject({ idphongban: 'J' })
})

test('a grant changes one code of one person, and a refused one does not stay ticked', async () => {
  const { documents } = await withBackend({
    'cansanluong_config/doi_managers': { map: { 'a.b': ['J', 'K'], other: ['J'] } },
  })
  // The list in memory lacks K, which the document has. The stored result of K and V shows that
  // one code is added or removed there, and that the list is not replaced by the one in memory.
  teamManagers['a.b'] = ['J'] // somebody else gave K meanwhile
  await toggleDoiPerm('a.b', 'V', true)
  await toggleDoiPerm('a.b', 'J', false)
  expect(documents.get('cansanluong_config/doi_managers')).toMatchObject({ map: { 'a.b': ['K', 'V'], other: ['J'] } })

  await withBackend({}, { as: { uid: 'u', role: 'user' } })
  // The page is given all rights while the backend knows only an ordinary user, so the grant gets
  // as far as the save and fails there.
  Permissions.take([ALL])
  const refused = toggleDoiPerm('a.b', 'T', true)
  await expect.poll(() => document.getElementById('dialogs')?.textContent).toContain('Lỗi lưu phân quyền')
  await press('Đóng')
  await refused
  // From J, adding V and removing J left V; the refused T must not have stayed in the list.
  expect(teamManagers['a.b']).toEqual(['V'])
  // The cleanup after each test does not cover this record, so the entry is removed here.
  delete teamManagers['a.b']
})
