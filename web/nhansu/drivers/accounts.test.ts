/*
 * Runs the driver account functions and the server functions they call against a backend that each
 * test seeds through withBackend, then reads the stored documents and sign-in accounts directly.
 * The lists drivers and vehicles belong to the module and outlive a test, so a test that moves
 * vehicles loads both first: handOver finds vehicles and their signers only there. In the seeds a
 * vehicle's document id may differ from its code, as with document 12 and code 12A.
 */
import { signInWithEmailAndPassword } from 'firebase/auth'
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { auth } from '#utils/server/backend'
import { db, doc, getDoc, serverTimestamp, setDoc, updateDoc } from '#utils/db'
import { callFunction } from '#utils/server/functions'
import {
  changePassword,
  drivers,
  grantAccount,
  loadDrivers,
  loadVehicles,
  saveVehiclesOf,
  usedAddresses,
} from './accounts'

const email = 'taixe.lai@test.example'

test('a driver gets an account and his vehicles; the server takes both back, but not an employee’s account', async () => {
  const { documents, identity } = await withBackend({
    [`driverProfiles/${email}`]: { email, hoTen: 'Lái', vehicles: ['10A'], pinHash: 'x' },
    'driverProfiles/tester@test.example': { email: 'tester@test.example', hoTen: 'Tester' },
    'categoryVehicles/10A': { vehicleNo: '10A' },
    'categoryVehicles/old': { vehicleNo: '11A', active: false },
    'categoryVehicles/12': { vehicleNo: '12A', driverEmail: email },
  })
  // Of the four seeded vehicles three get into the list: the one with active false is dropped, so
  // 11A can be handed to nobody.
  await Promise.all([loadDrivers(), loadVehicles()])
  const driver = drivers.find((one) => one.email === email)!
  expect(await grantAccount(driver, 'first one')).toEqual({ existed: false })
  expect(await grantAccount(driver, 'another')).toEqual({ existed: true })
  // The second grant found the account and left its password alone: 'first one' still opens it.
  expect(await identity.checkPassword(email, 'first one')).toBeTruthy()
  // His profile lists only 10A, so handOver makes him its signer. 12A named him without being in
  // his profile, and no other driver has it, so both driver fields are deleted there.
  expect(documents.get('categoryVehicles/10A')).toMatchObject({ driverEmail: email, driverName: 'Lái' })
  expect(documents.get('categoryVehicles/12')).not.toHaveProperty('driverEmail') // his former one
  // The refusal comes from the sign-in, before updatePassword is reached, so 'first one' is still
  // valid on the next line.
  await expect(changePassword(email, 'wrong one', 'his own')).rejects.toThrow()
  await changePassword(email, 'first one', 'his own')

  // The grant wrote the new signer of 10A to the server and not to the list in memory. handOver
  // releases only vehicles whose listed driverEmail is his, so without this fresh read 10A would
  // keep his name.
  await loadVehicles(true)
  // Shown and stored are both 10A and he ticks 12A, so the merge leaves 12A alone: 10A is released
  // and 12A signed over to him.
  await saveVehiclesOf(driver, ['12A'])
  expect(documents.get('categoryVehicles/10A')).not.toHaveProperty('driverEmail')
  await callFunction('gnxDatLaiPin', { email })
  expect(documents.get(`driverProfiles/${email}`)).toMatchObject({ vehicles: ['12A'], authCreated: true })
  expect(documents.get(`driverProfiles/${email}`)).not.toHaveProperty('pinHash')

  await callFunction('gnxXoaTaiXe', { email })
  await callFunction('gnxXoaTaiXe', { email: 'tester@test.example' })
  expect(documents.list('driverProfiles')).toEqual([])
  expect(documents.get('categoryVehicles/12')).not.toHaveProperty('driverEmail')
  // Both profiles are gone, but only the driver's account went with his; the employee's sign-in
  // account still exists under its uid.
  expect([identity.getUserByEmail(email), identity.getUserByEmail('tester@test.example')?.uid]).toEqual([
    null,
    'tester',
  ])
})

test('a driver whom a colleague has just added keeps his address', async () => {
  const { documents } = await withBackend()
  await loadDrivers()
  // Written after loadDrivers, so only the new read in usedAddresses can find it. The row has no
  // email field: the address comes from the document's id.
  documents.set(`driverProfiles/${email}`, { hoTen: 'Lái' })
  expect([...(await usedAddresses())]).toEqual([email])
})

test('a truck that two share goes back to the other one', async () => {
  const other = { email: 'taixe.b@test.example', hoTen: 'Bình', vehicles: ['10A', '12A'], authCreated: true }
  const { documents } = await withBackend({
    [`driverProfiles/${email}`]: { email, hoTen: 'Lái', vehicles: ['10A', '12A'], authCreated: true },
    [`driverProfiles/${other.email}`]: other,
    'categoryVehicles/10A': { vehicleNo: '10A', driverEmail: email, driverName: 'Lái' },
    'categoryVehicles/12': { vehicleNo: '12A', driverEmail: email, driverName: 'Lái' },
  })
  await Promise.all([loadDrivers(), loadVehicles(true)])
  // He keeps 12A and gives back 10A. otherDriver picks Bình for it, who has an account and lists
  // 10A in his profile; without such a driver the fields would be deleted.
  await saveVehiclesOf(
    drivers.find((one) => one.email === email)!,
    ['12A'],
  )
  const signer = (id: string) => documents.get(`categoryVehicles/${id}`)?.driverName
  expect(['10A', '12'].map(signer)).toEqual(['Bình', 'Lái'])
  // Deleting him on the server passes on his remaining truck in the same way, since Bình lists 12A
  // too.
  await callFunction('gnxXoaTaiXe', { email })
  expect(signer('12')).toBe('Bình')
})

test('a driver who gets one more truck leaves the one that his substitute drives', async () => {
  const other = { email: 'taixe.b@test.example', hoTen: 'Bình', vehicles: ['10A'], authCreated: true }
  const { documents } = await withBackend({
    [`driverProfiles/${email}`]: { email, hoTen: 'Lái', vehicles: ['10A'], authCreated: true },
    [`driverProfiles/${other.email}`]: other,
    'categoryVehicles/10A': { vehicleNo: '10A', driverEmail: other.email, driverName: 'Bình' },
    'categoryVehicles/12': { vehicleNo: '12A' },
  })
  await Promise.all([loadDrivers(), loadVehicles(true)])
  // The merged list is 10A and 12A, but heldByOthers finds that Bình signs for 10A, has an account
  // and lists it. So only 12A reaches handOver, and 10A keeps its signer.
  await saveVehiclesOf(
    drivers.find((one) => one.email === email)!,
    ['10A', '12A'],
  )
  expect(['10A', '12'].map((id) => documents.get(`categoryVehicles/${id}`)?.driverName)).toEqual(['Bình', 'Lái'])
})

test('a former driver who gets an account later does not take back the truck of who drives it now', async () => {
  const now = { email: 'taixe.b@test.example', hoTen: 'Bình', vehicles: ['10A'], authCreated: true }
  const { documents } = await withBackend({
    [`driverProfiles/${email}`]: { email, hoTen: 'Lái', vehicles: ['10A', '12A'] },
    [`driverProfiles/${now.email}`]: now,
    'categoryVehicles/10A': { vehicleNo: '10A', driverEmail: now.email, driverName: 'Bình' },
    'categoryVehicles/12': { vehicleNo: '12A' },
  })
  await Promise.all([loadDrivers(), loadVehicles(true)])
  // The profile still lists both trucks from before. grantAccount leaves out 10A, which Bình signs
  // for, and hands over only 12A.
  await grantAccount(
    drivers.find((one) => one.email === email)!,
    'first one',
  )
  expect(['10A', '12'].map((id) => documents.get(`categoryVehicles/${id}`)?.driverName)).toEqual(['Bình', 'Lái'])
})

test('the drivers’ accounts are the administrators’ alone', async () => {
  const profile = { [`driverProfiles/${email}`]: { email } }
  await withBackend(profile, { as: { uid: 'u', role: 'user' } })
  await expect(getDoc(doc(db, `driverProfiles/${email}`))).rejects.toThrow()
  await expect(setDoc(doc(db, 'categoryVehicles/1'), { vehicleNo: '1' })).rejects.toThrow()
  await expect(callFunction('gnxXoaTaiXe', { email })).rejects.toThrow()
})

test('who had a driver’s address before the administration made his account signs nothing', async () => {
  const path = `driverProfiles/${email}`
  const sign = () => updateDoc(doc(db, path), { pinHash: 'mine' })
  const { documents, identity } = await withBackend({ [path]: { email, hoTen: 'Lái' } }, { as: null })
  // Made directly, not through gnxCapTaiKhoan: the address matches the profile, but the profile
  // does not yet carry this uid.
  const { uid } = await identity.createUser({ email, password: 'a stranger’s' })
  await signInWithEmailAndPassword(auth, email, 'a stranger’s')
  await expect(getDoc(doc(db, path))).rejects.toThrow()
  await expect(sign()).rejects.toThrow()
  // Resolves only when both reads are allowed; one refusal rejects the pair.
  const place = () => Promise.all(['sanluong_diemtiepnhan/T1', 'categoryFactories/A1'].map((at) => getDoc(doc(db, at))))
  const way = { lotKey: 'diemgiao-T1#0', lotName: 'Tổ 1', farm: '', arrivalLng: 106.7, arrivalLat: 11.2, savedAt: '' }
  // The uid serves as document id and as savedBy, so one argument is enough to try a route under
  // another person's name.
  const share = (savedBy: string) =>
    setDoc(doc(db, `sharedRoutes/${savedBy}`), { ...way, savedBy, savedByName: 'taixe', createdAt: serverTimestamp() })
  await expect(place()).rejects.toThrow()
  await expect(share(uid)).rejects.toThrow()
  const admin = await identity.createUser({ email: 'admin@test.example', password: 'a password' })
  documents.set(`categoryPersonnel/${admin.uid}`, { role: 'admin', status: 'active' })
  await signInWithEmailAndPassword(auth, 'admin@test.example', 'a password')
  // existed is false although the address already had an account: the password from before stops
  // working and the one handed over replaces it. The uid stays the same, and the profile carries
  // it from now on.
  expect(await callFunction('gnxCapTaiKhoan', { email, password: 'handed over' })).toEqual({ existed: false })
  expect(await identity.checkPassword(email, 'a stranger’s')).toBeNull()
  await signInWithEmailAndPassword(auth, email, 'handed over')
  await sign()
  expect(documents.get(path)).toMatchObject({ pinHash: 'mine', uid })
  // The driver finds the reception points and factories, and shares the ways there, in no other name; the gardens' records stay closed.
  await place()
  await share(uid)
  await expect(share('another')).rejects.toThrow()
  await expect(getDoc(doc(db, 'cansanluong_lo/VA1'))).rejects.toThrow()
  // Nor does driving give an auditor something to write, or a leaver anything.
  documents.delete(`sharedRoutes/${uid}`)
  // Set straight in the store while the driver stays signed in, so his next calls meet the new
  // role. The route was deleted first, so the share below would have to create it anew.
  documents.set(`categoryPersonnel/${uid}`, { role: 'auditor', status: 'active' })
  await place()
  await expect(share(uid)).rejects.toThrow()
  documents.set(`categoryPersonnel/${uid}`, { role: 'user', status: 'resigned' })
  await expect(place()).rejects.toThrow()
})
