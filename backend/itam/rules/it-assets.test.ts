/*
 * Checks who may reach the records of the computers, and what a report of an agent leaves in them.
 * The first two tests seed the same small company, act as an IT officer through the client
 * database, and differ in whether roles decide. The third sends packed reports over HTTP as an
 * agent would and looks at the stored documents directly. Its steps follow one computer from its
 * first report on, so each relies on what the earlier ones stored.
 */
import { gzipSync } from 'node:zlib'
import { expect, test } from 'vitest'
import { digestOf } from '#backend/itam/functions/it-assets'
import { type Person, withBackend } from '#backend/testing'
import type { ItDevice } from '#records/it-assets'
import { collection, db, deleteDoc, doc, getDoc, getDocs, query, setDoc, updateDoc, where } from '#utils/db'
import { postFunction } from '#utils/server/functions'

/**
 * The message must speak of permission: a call that fails for another reason does not count as
 * refused.
 */
const refused = (work: Promise<unknown>) => expect(work).rejects.toThrow(/permission/i)
const devices = collection(db, 'itamDevices')
const device = (id: string) => doc(db, 'itamDevices', id)

/**
 * Three computers: one in the officer's department, one in another, and one without any. `enabled`
 * switches between access by roles and access by `viewerUids` alone.
 */
const company = (enabled: boolean) => ({
  'itamConfig/access': { enabled },
  'itamConfig/main': { viewerUids: ['tester'], enrollKeyHash: 'x' },
  'roleDefinitions/itam_can_bo': { appId: 'itam', roleId: 'can_bo', permissions: ['device:edit', 'device:assign'] },
  'itamDevices/own': { displayName: 'A', departmentId: 'lab', summary: { cpu: 'i5' } },
  'itamDevices/other': { displayName: 'B', departmentId: 'office', summary: {} },
  'itamDevices/loose': { displayName: 'C', summary: {} },
  'itamInventory/own': { groups: {} },
  'itamInventory/other': { groups: {} },
  'itamInventory/other/changes/1': { ts: new Date() },
})
/**
 * The role id matches the `roleId` of the definition above, which gives the permissions; the scope
 * limits them to `lab`.
 */
const officer: Person = {
  role: 'user',
  appRolesCache: { itam: { roles: ['can_bo'], scopes: { departments: ['lab'] } } },
}

test('an IT officer of one department reaches its computers alone, by any way', async () => {
  await withBackend(company(true), { as: officer })
  const own = await getDocs(query(devices, where('departmentId', '==', 'lab')))
  expect(own.docs.map(({ id }) => id)).toEqual(['own'])
  expect((await getDoc(doc(db, 'itamInventory/own'))).exists()).toBe(true)
  // A query is refused as a whole, not cut down to the permitted rows, so a page must itself ask
  // for the department.
  await refused(getDocs(devices))
  await refused(getDocs(query(devices, where('departmentId', '==', 'office'))))
  // One department out of reach spoils the list, though `lab` alone would pass.
  await refused(getDocs(query(devices, where('departmentId', 'in', ['lab', 'office']))))
  await refused(getDocs(query(devices, where('displayName', '==', 'B'))))
  // `loose` has no department and so lies in no officer's scope.
  for (const path of ['itamDevices/other', 'itamDevices/loose', 'itamInventory/other', 'itamConfig/main'])
    await refused(getDoc(doc(db, path)))
  await refused(getDocs(collection(db, 'itamInventory')))
  await refused(getDocs(collection(db, 'itamInventory/other/changes')))

  await updateDoc(device('own'), { location: 'Tầng 2' })
  await refused(updateDoc(device('other'), { location: 'Tầng 2' }))
  // Verdicts come from the reports; the right to edit a computer does not reach them.
  await refused(updateDoc(device('own'), { 'summary.crackVerdict': 'clean' }))
  await refused(setDoc(device('made-up'), { departmentId: 'lab' }))
  await refused(deleteDoc(device('own')))
  await refused(setDoc(doc(db, 'itamConfig/access'), { enabled: false }))
  await refused(setDoc(doc(db, 'itamConfig/main'), { viewerUids: [] }, { merge: true }))
})

test('while roles do not decide, viewers see everything and change nothing; others see nothing', async () => {
  const { documents } = await withBackend(company(false), { as: officer })
  // Goes through `documents`, since the officer could not write this setting.
  documents.update('itamConfig/main', { hasVolumeLicensing: true })
  expect(await postFunction('itamReach')).toEqual({ views: true, hasVolumeLicensing: true })
  expect((await getDocs(devices)).size).toBe(3)
  await refused(updateDoc(device('own'), { location: 'Tầng 2' }))
  // The same role and department, and roles decide again, but this uid is not among `viewerUids`:
  // the role alone opens nothing.
  await withBackend(company(true), { as: { ...officer, uid: 'stranger' } })
  await refused(getDocs(query(devices, where('departmentId', '==', 'lab'))))
  await refused(getDoc(device('own')))
  expect(await postFunction('itamReach')).toEqual({ views: false, hasVolumeLicensing: false })
})

test('agents report with the key alone; what the staff wrote stays, changed software is noted', async () => {
  // Has letters outside Latin-1, which a header cannot carry; `send` therefore passes its UTF-8
  // bytes as Latin-1, and the function turns them back.
  const key = 'một khóa dài'
  const settings = { enrollKeyHash: digestOf(key), watchlist: ['zalo'] }
  const { documents, url } = await withBackend({ 'itamConfig/main': settings }, { as: null })
  // `more` replaces whole top-level fields of the report, `own` adds headers. The nulls stand for
  // what a computer lacks and must be accepted.
  const send = (shown: string, programs: { name: string; version?: string }[], more = {}, own = {}) => {
    const groups = { software: { programs, patches: null }, license: { windows: null }, defender: null, more: null }
    const report = { deviceId: 'may-0001', windowsHostname: 'DV-1', department: 'KT', summary: { cpu: 'i5' }, groups }
    return fetch(`${url}/demo/us-central1/itamReport`, {
      method: 'POST',
      headers: { 'content-type': 'application/gzip', 'x-enroll-key': Buffer.from(shown).toString('latin1'), ...own },
      body: gzipSync(JSON.stringify({ ...report, ...more })),
    })
  }
  expect((await send('một khóa khác', [])).status).toBe(403)
  expect((await send(key, [], { deviceId: '../x' })).status).toBe(400)
  // Neither refused report left a trace.
  expect(documents.list('itamDevices')).toEqual([])
  const isProtected = { summary: { cpu: 'i5', antivirus: 'Good' } }
  expect(await (await send(key, [{ name: 'Zalo', version: '1' }, { name: 'Gone' }], isProtected)).json()).toEqual({
    ok: true,
    watchlist: ['zalo'],
  })
  // The staff change the name and department between two reports; the agent goes on sending `KT`.
  documents.update('itamDevices/may-0001', { displayName: 'Kế toán', department: 'Phòng Kế toán' })
  // Against the first report, Zalo went from 1 to 2, Gone is missing and New has come: one of each
  // kind.
  await send(key, [{ name: 'Zalo', version: '2' }, { name: 'New' }])
  expect(documents.get('itamDevices/may-0001')).toMatchObject({
    displayName: 'Kế toán',
    department: 'Phòng Kế toán',
    swChange: { installed: 1, removed: 1, updated: 1 },
    summary: { cpu: 'i5', watchHits: ['Zalo 2'], crackVerdict: 'clean' },
  })
  expect(documents.get<ItDevice>('itamDevices/may-0001')?.summary).not.toHaveProperty('antivirus') // it is gone
  // Each accepted report adds to the history, but the first has nothing to be compared with and
  // notes no change.
  expect(documents.list('itamInventory/may-0001/history')).toHaveLength(2)
  expect(documents.list('itamInventory/may-0001/changes').map(({ data }) => data)).toMatchObject([
    { removed: [{ name: 'Gone' }], updated: [{ name: 'Zalo', from: '1', to: '2' }] },
  ])
  // A query that failed on the computer makes no cracked one clean, and removes no programs.
  await send(key, [{ name: 'KMSpico' }])
  const known = () => [
    documents.get<ItDevice>('itamDevices/may-0001')?.summary?.crackVerdict,
    documents.list('itamInventory/may-0001/changes').length,
  ]
  expect(known()).toEqual(['crack', 2])
  // Without programs the known ones are kept, so the comparison finds no difference and the count
  // stays at 2.
  await send(key, [], { groups: { software: null } })
  expect(known()).toEqual(['crack', 2])

  // Whoever knows the common key reports in no other computer's name once its agent has shown a key of its own.
  const own = { 'x-device-key': 'k'.repeat(40) }
  expect((await send(key, [], {}, { 'x-device-key': 'short' })).status).toBe(400)
  expect((await send(key, [], {}, own)).status).toBe(200)
  const invented = { windowsHostname: 'GIAMDOC-PC' }
  // Leaving the key out is refused just like a wrong one.
  expect((await send(key, [], invented)).status).toBe(403)
  expect((await send(key, [], invented, { 'x-device-key': 'x'.repeat(40) })).status).toBe(403)
  expect((await send(key, [], { windowsHostname: 'DV-2' }, own)).status).toBe(200)
  expect(documents.get('itamDevices/may-0001')).toMatchObject({ windowsHostname: 'DV-2' })
  // The digest of the agent's key goes with the computer, so a report without one is accepted
  // again.
  documents.delete('itamDevices/may-0001')
  expect((await send(key, [])).status).toBe(200)

  // Whoever knows the key cannot fill the disk with the past of one computer.
  const answers = await Promise.all(Array.from({ length: 40 }, () => send(key, [])))
  // All 40 share one device id and so one pace. Reports refused for their key took no turns from
  // it, as the key is checked first.
  expect(answers.filter(({ status }) => status === 429).length).toBeGreaterThan(5)
})
