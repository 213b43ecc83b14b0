/*
 * Runs saving, alerting and deleting of patrols against the test backend, and checks the wording
 * of places without one. The tests with a backend publish their own user, call the code as the
 * page would and read the documents back. What is published outlives a test, so each of them
 * restores the earlier user in `finally`, also after a failed assertion.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { storePhoto } from '#diemdanh/checkin/evidence'
import { here } from '#diemdanh/page'
import { PATROLS, STRANGER_ALERTS } from '#records/checkins'
import type { Patrol, StrangerAlert } from '#records/patrols'
import { db, deleteDoc, doc, setDoc } from '#utils/db'
import { modules, publish } from '#utils/modules'
import { type KeptPatrol, placeText, strangerAlert } from './core/patrol'
import { savePatrolLog, sendStrangerAlert } from './log'
import { deletePatrol } from './recent'

/**
 * Compared with `toMatchObject`, so the rejection may carry more than its code.
 */
const refused = { code: 'permission-denied' }
const photo = new Blob([Uint8Array.of(0xff, 0xd8, 0xff), 'a picture'], { type: 'image/jpeg' })
/**
 * Read while the module loads, before a test publishes its own user; each `finally` therefore
 * returns to this state and not to that of the previous test.
 */
const before = modules.currentUser

test('a stranger is logged with his photo and told once; nobody writes or removes patrols of others', async () => {
  const { documents, files } = await withBackend({}, { as: { uid: 'p', role: 'user', department: 'doi-veloa' } })
  publish({ currentUser: { uid: 'p', id: 'p', name: 'Kiểm', role: 'user', department: 'doi-veloa' } })
  here.position = null // an earlier test file may have stood somewhere
  try {
    const saved = await savePatrolLog('UNKNOWN', undefined, photo)
    // Online, `savePatrolLog` has already started this alert without waiting for it. The second
    // call finds the id in `told` and gets the same promise, so the test can wait for the alert
    // and no second one is written.
    await sendStrangerAlert(saved)
    const [one] = documents.list<Patrol>(PATROLS)
    expect(one!.data).toMatchObject({ checkResult: 'UNKNOWN', patrolBy: 'p', syncStatus: 'synced', employeeId: null })
    expect(one!.data.evidencePhotoUrl).toContain('patrol_')
    expect(files.list('patrol_evidence')).toHaveLength(1)
    // The alert takes the patrol's id as its own and is written apart from it, so the list is
    // polled; two calls must still leave one document.
    await vi.waitFor(() => expect(documents.list(STRANGER_ALERTS)).toHaveLength(1))
    const [alert] = documents.list<StrangerAlert>(STRANGER_ALERTS)
    expect(alert!.data).toMatchObject({ locationText: 'Không xác định', reportedByDepartment: 'doi-veloa' })

    // The role 'user' can neither create a patrol in another's name nor change or delete one that
    // is stored, even its own: `one` belongs to 'p', who is signed in here.
    await expect(setDoc(doc(db, PATROLS, 'x'), { ...one!.data, patrolBy: 'other' })).rejects.toMatchObject(refused)
    await expect(setDoc(doc(db, PATROLS, one!.id), { employeeName: 'B' }, { merge: true })).rejects.toMatchObject(
      refused,
    )
    await expect(deleteDoc(doc(db, PATROLS, one!.id))).rejects.toMatchObject(refused)
  } finally {
    publish({ currentUser: before })
  }
})

test('a stranger reported without a network reaches the managers with his photo, whichever arrives first', async () => {
  const { documents } = await withBackend({}, { as: { uid: 'p', role: 'user', department: 'doi-veloa' } })
  publish({ currentUser: { uid: 'p', id: 'p', name: 'Kiểm', role: 'user', department: 'doi-veloa' } })
  try {
    // The result 'IDENTIFIED' skips the alert in `savePatrolLog`, so the id is not yet in `told`
    // and the call below really sends one.
    const { id, patrol } = await savePatrolLog('IDENTIFIED', { id: 'nv_CN1', name: 'Lành' }, photo) // tells nobody yet
    // Without the photo's address both alerts set out as they would from a patrol whose photo is
    // not uploaded yet.
    const kept = { ...patrol, evidencePhotoUrl: '' }
    await sendStrangerAlert({ id, patrol: kept })
    // The order turned round: under 'late' the alert goes first, and the patrol with its photo is
    // written two steps later.
    await sendStrangerAlert({ id: 'late', patrol: kept })
    const evidencePhotoUrl = await storePhoto('patrol_evidence/patrol_1_late.jpg', photo)
    await setDoc(doc(db, PATROLS, 'late'), { ...patrol, patrolTime: new Date(patrol.patrolTime), evidencePhotoUrl })
    const photoOf = (alert: string) => documents.get<StrangerAlert>(`${STRANGER_ALERTS}/${alert}`)?.evidencePhotoUrl
    // No line of this test writes an address into an alert, so it has to come over from the patrol
    // with the same id, in both orders. That takes its own time, hence the polling.
    await vi.waitFor(() => expect([photoOf(id), photoOf('late')]).toEqual([patrol.evidencePhotoUrl, evidencePhotoUrl]))
  } finally {
    publish({ currentUser: before })
  }
})

test('who deletes a patrol that was sent while the question stood open deletes it at the company, too', async () => {
  const { documents } = await withBackend({}, { as: { uid: 'p', role: 'admin' } })
  publish({ currentUser: { uid: 'p', id: 'p', name: 'Kiểm', role: 'admin' } })
  try {
    const { id } = await savePatrolLog('IDENTIFIED', { id: 'nv_CN1', name: 'Lành' }, photo)
    // The row still says 'pending' although the patrol has been sent. `deletePatrol` must go by
    // the missing copy on the device and not by this state. It is not awaited yet, because it
    // stands still until the dialog is answered.
    const deleting = deletePatrol({ id, syncStatus: 'pending' })
    // Until the dialog is drawn the query finds null and the click throws; `waitFor` then tries
    // again.
    await vi.waitFor(() => document.querySelector<HTMLElement>('[role=alertdialog] .btn-danger')!.click())
    await deleting
    expect(documents.list(PATROLS)).toEqual([])
  } finally {
    publish({ currentUser: before })
  }
})

test('the place of a patrol reads as lot, distance and coordinates, as far as they are known', () => {
  const location = { latitude: 11.5, longitude: 106.5, accuracy: 5 }
  const lot = (distance: number) => ({ lotName: 'QB12', farmName: 'Quenby', distance })
  const patrol = (part: Partial<KeptPatrol>) => ({ location: null, nearestLot: null, ...part }) as KeptPatrol
  const far = { name: '', malo: 'VA3', nongTruong: '', distance: 2500, centroid: { lat: 0, lng: 0 }, isInside: false }
  // Each case gives the patrol's part, the lot that a search finds, the text of the list and that
  // of the alert. A kept lot 350 m away gets its distance, one at 0 m does not. Without a kept lot
  // the list names the found VA3, but the alert keeps to the coordinates. In the last case there
  // is no location, so the found lot does not count either.
  const cases: [Partial<KeptPatrol>, typeof far | null, string, alert: string][] = [
    [{ location, nearestLot: lot(350) }, null, 'QB12 - Quenby (350 m) | 11.500000, 106.500000', 'QB12 - Quenby'],
    [{ location, nearestLot: lot(0) }, null, 'QB12 - Quenby | 11.500000, 106.500000', 'QB12 - Quenby'],
    [{ location }, far, 'VA3 (2500 m) | 11.500000, 106.500000', '11.500000, 106.500000'],
    [{ location }, null, '11.500000, 106.500000', '11.500000, 106.500000'],
    [{}, far, 'N/A', 'Không xác định'],
  ]
  for (const [part, found, text, alert] of cases) {
    // Metres whatever the size, so that 2500 reads '2500 m' and the expected texts do not depend
    // on `formatDistance`.
    const away = (metres: number) => `${metres} m`
    expect(placeText(patrol(part), () => found, away)).toBe(text)
    expect(strangerAlert(patrol(part), {}).locationText).toBe(alert)
  }
})
