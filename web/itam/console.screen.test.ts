/*
 * Drives the edit form and the settings of the console in a real document, as an administrator,
 * against stored records from `withBackend`. Between opening a form and saving it, the tests
 * change the records as a colleague would, and then check that both changes are kept. The last two
 * tests need no page: they check the heading of the report and the conclusions drawn from
 * licences.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { drawNow } from '#components/screens'
import type { ItSettings, LicenceGroup } from '#records/it-assets'
import { publish } from '#utils/modules'
import { conclusionOf, officeShown } from './detail/licences'
import { openEdit, saveEdit } from './detail/edit'
import { deviceLabel, loadOrg, page, subscribeDevices } from './page'
import { reportContent } from './reports/content'
import { rescanLicenses } from './settings/rescan'
import { addViewer, loadCfgState, openSettings, saveEnrollKey, saveWatchlist, sha256Hex } from './settings/settings'

const field = (id: string) => document.getElementById(id) as HTMLInputElement
const toasts = () => document.getElementById('toasts')!.textContent!

/**
 * The user and the three host elements have to be there before the subscription begins. It returns
 * once the devices are ready and the departments loaded, so that tests can use `page` at once.
 */
async function start(documents: Record<string, object>) {
  const backend = await withBackend(documents)
  publish({ currentUser: { id: 'tester', uid: 'tester', role: 'admin' } })
  document.body.innerHTML = '<div id="page"></div><div id="dialogs"></div><div id="toasts"></div>'
  subscribeDevices()
  await Promise.all([loadOrg(), vi.waitFor(() => expect(page.state).toBe('ready'))])
  return backend
}

test('a form writes what was changed in it, on top of what others wrote meanwhile', async () => {
  const { documents } = await start({
    'itamDevices/a': { displayName: 'Máy 1', location: 'Tầng 1', departmentId: 'gone', summary: { cpu: 'i5' } },
    'categoryDepartments/kt': { name: 'Phòng Kỹ thuật' },
  })
  expect(deviceLabel(page.devices[0]!)).toBe('Máy 1')
  openEdit('a')
  // No stored department has the id 'gone', yet the form must keep it, or saving another field
  // would unassign the computer.
  await vi.waitFor(() => expect(field('eDeptId').value).toBe('gone'))
  // Both fields change after the form was opened and are not touched in it, so saving must leave
  // the new values alone.
  documents.update('itamDevices/a', { location: 'Tầng 2', 'summary.cpu': 'i7' })
  field('eName').value = ' Máy 2 '
  expect(await saveEdit()).toBe(true)
  expect(documents.get('itamDevices/a')).toEqual({
    displayName: 'Máy 2',
    location: 'Tầng 2',
    departmentId: 'gone',
    summary: { cpu: 'i7' },
  })
  documents.set('itamDevices/b', { windowsHostname: 'Máy 2' }) // set up from a copy of the other
  // The second computer has no display name and goes by its Windows name; since the two labels are
  // now equal, each gets its id added.
  await vi.waitFor(() => expect(page.devices.map(deviceLabel).sort()).toEqual(['Máy 2 (a)', 'Máy 2 (b)']))
})

test('settings: the key only as a digest, viewers once, all computers judged anew', async () => {
  const inventory = { groups: { license: { windows: { productKeyChannel: 'Volume:GVLK', status: '1' } } } }
  // Two of three computers have an inventory, and b has no summary at all, which the rescan has to
  // cope with.
  const { documents } = await start({
    'itamDevices/a': { summary: { cpu: 'i5', watchCount: 3 } },
    'itamDevices/b': {},
    'itamDevices/c': { summary: {} },
    'itamInventory/a': inventory,
    'itamInventory/b': inventory,
    'itamConfig/main': { watchlist: [] },
    'categoryPersonnel/lan': { username: 'lan.nt', hoTen: 'Lan' },
  })
  await loadCfgState()
  await openSettings()
  // The fields must be in the document before the test can fill them.
  drawNow()
  // Seven characters once trimmed, which is refused; the eight further down are accepted, and the
  // digest is that of the trimmed key.
  field('cfgKey').value = '  1234567  '
  await saveEnrollKey()
  expect(documents.get('itamConfig/main')?.enrollKeyHash).toBeUndefined()
  field('cfgKey').value = ' 12345678 '
  await saveEnrollKey()
  expect(documents.get('itamConfig/main')).toMatchObject({ enrollKeyHash: await sha256Hex('12345678') })
  expect(field('cfgKey').value).toBe('')
  // The same person twice must leave a single entry.
  for (const _ of [1, 2]) {
    field('vwEmail').value = 'lan.nt'
    await addViewer()
  }
  expect(documents.get('itamConfig/main')).toMatchObject({
    viewerUids: ['lan'],
    viewers: [{ uid: 'lan', name: 'Lan', email: '' }],
  })
  await rescanLicenses()
  expect(toasts()).toContain('Đã quét lại 3 máy, cập nhật 2 máy có inventory.')
  // The watch list is empty, so the earlier count of 3 stays while the verdict is new.
  expect(documents.get('itamDevices/a')?.summary).toMatchObject({ cpu: 'i5', watchCount: 3, crackVerdict: 'crack' })
})

test('a watch list typed while a colleague saved his keeps both, also when the settings were read anew in between', async () => {
  const { documents } = await start({ 'itamConfig/main': { watchlist: ['zalo'] } })
  await openSettings()
  drawNow()
  field('cfgWatch').value = 'zalo\nautocad'
  // The text is based on the list shown at this moment, ['zalo']. Were it compared with the list
  // read anew below, the missing 'corel' would look like a removal.
  field('cfgWatch').dispatchEvent(new Event('input'))
  documents.update('itamConfig/main', { watchlist: ['zalo', 'corel'] })
  await loadCfgState()
  await saveWatchlist()
  expect([...documents.get<ItSettings>('itamConfig/main')!.watchlist!].sort()).toEqual(['autocad', 'corel', 'zalo'])
})

test('the report of somebody who sees some departments names them', async () => {
  const first = async (departments?: string[]) =>
    (await reportContent([], false, async () => '', departments)).blocks[0]
  // The name must be escaped, as the block is HTML.
  expect(await first(['Phòng <A>', 'Kho'])).toContain('Chỉ gồm máy của: Phòng &lt;A&gt;, Kho')
  expect(await first()).not.toContain('Chỉ gồm')
})

// The flag says whether there is a volume agreement. It turns a lone KMS licence from 'crack' into
// 'volume'; an activated retail licence beside it is enough for 'lawful' without one.
test('what the licences amount to', () => {
  const kms = { productKeyChannel: 'Volume:GVLK', status: '1' }
  const retail = { productKeyChannel: 'Retail', status: '1' }
  const cases: [LicenceGroup, boolean][] = [
    [{ office: [kms] }, false],
    [{ office: [kms] }, true],
    [{ office: [kms, retail] }, false],
    [{ office: [kms, retail] }, true],
    [{ windows: { status: '0' } }, false],
  ]
  expect(cases.map((one) => conclusionOf(...one))).toEqual(['crack', 'volume', 'lawful', 'volume', 'open'])
  expect(officeShown({ office: [kms, retail] })).toEqual([retail])
})
