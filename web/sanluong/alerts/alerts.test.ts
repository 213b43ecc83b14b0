/*
 * Runs garden alerts end to end against the simulated backend that `withBackend` sets up, seeded
 * per test with documents by path. The first test walks alerts through routing, assignment,
 * report, rejection and approval as an administrator. The next two sign in as an ordinary user and
 * also write to the database directly, so that the access rules are tested without the client's
 * own checks. The last one creates an alert offline. The alerts module keeps its current-user
 * getter between tests, so a test that replaces it puts the live one back at its end.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { ALERTS, type GardenAlert } from '#records/alerts'
import { doc, db, setDoc, updateDoc } from '#utils/db'
import { modules } from '#utils/modules'
import { SanluongAlerts } from './alerts'

const lot = { lotId: 'VA1.12014', doiId: 'DV.PB.V', note: 'Gãy 5 cây' }

test('an alert goes its way from the report to the approval, and no step overtakes another', async () => {
  // Two routes are configured: `chay` leads to a present employee, `gaydo` to one who has
  // resigned. The second must leave the alert unassigned.
  const backend = await withBackend({
    'categoryPersonnel/tam': { username: 'tam' },
    'categoryPersonnel/left': { username: 'left', status: 'resigned' },
    'sanluong_config/alert_routing': {
      map: { chay: { name: 'Tâm', toId: 'tam' }, gaydo: { name: 'Lê', toId: 'left' } },
    },
  })
  const before = modules.currentUser
  modules.currentUser = { id: 'tester', uid: 'tester', role: 'admin', name: 'Quản' } as typeof modules.currentUser
  // Routing read earlier would otherwise hide the map that was seeded just now.
  SanluongAlerts.forgetRouting()
  const stored = (id: string) => backend.documents.get<GardenAlert>(`${ALERTS}/${id}`)!
  try {
    const routed = await SanluongAlerts.create({ ...lot, type: 'chay' })
    expect(stored(routed)).toMatchObject({ status: 'assigned', assignedToId: 'tam', autoAssigned: true })
    expect(await SanluongAlerts.loadComments(routed)).toMatchObject([{ text: 'Tự giao theo cấu hình cho Tâm' }])
    // No `toId` is passed. The name equals the stored one, so `assign` keeps the id `tam` instead
    // of emptying it.
    await SanluongAlerts.assign(routed, { assigneeName: 'Tâm', due: '2026-01-31' })
    expect(stored(routed), 'who enters only a due date').toMatchObject({ assignedToId: 'tam', dueDate: '2026-01-31' })
    await expect(SanluongAlerts.create({ ...lot, lotId: '', type: 'chay' })).rejects.toThrow('Thiếu lô')

    const id = await SanluongAlerts.create({ ...lot, type: 'gaydo' })
    expect(stored(id)).toMatchObject({ status: 'active', lotName: lot.lotId, createdByName: 'Quản' })
    const khai = { toId: 'khai', name: 'Khải' }
    await SanluongAlerts.assign(id, { primary: khai, coops: [{ toId: 'vu', name: 'Vũ' }], due: '2026-01-31' })
    // An empty `due` clears the date, while leaving it out would keep 2026-01-31.
    await SanluongAlerts.assign(id, { mode: 'exec', executor: { toId: 'dang', name: 'Đăng' }, due: '' })
    expect(stored(id)).toMatchObject({ status: 'assigned', dueDate: '', executor: { assignedToName: 'Đăng' } })
    // The same head again keeps the executor; the change to another head below removes it.
    await SanluongAlerts.assign(id, { primary: khai })
    expect(stored(id).executor).toBeDefined()
    await SanluongAlerts.assign(id, { primary: { toId: 'vu', name: 'Vũ' } })
    expect(stored(id).executor).toBeUndefined()

    await expect(SanluongAlerts.approve(id)).rejects.toThrow() // nobody has reported a result
    await SanluongAlerts.submitReview(id, { note: 'Đã dọn' })
    const read = stored(id)
    await SanluongAlerts.reject(id, 'Còn 2 cây')
    expect(stored(id)).toMatchObject({ status: 'inprogress', rejectReason: 'Còn 2 cây' })
    // This second report has an empty note, so it differs from `read`, which still holds "Đã dọn".
    await SanluongAlerts.submitReview(id, {})
    await expect(SanluongAlerts.approve(id, read), 'the earlier result').rejects.toThrow('báo lại')
    // The tester also handled this alert, so the approval passes only because an administrator may
    // judge the own work.
    await SanluongAlerts.approve(id, stored(id))
    expect(SanluongAlerts.getActive().map((one) => one.id)).toEqual([routed])
    await expect(SanluongAlerts.assign(id, { primary: khai })).rejects.toThrow('Cảnh báo đã hoàn thành')
    // Eight successful steps leave eight entries in order. The refused calls left none, because
    // the check throws before anything is written.
    expect((await SanluongAlerts.loadComments(id)).map(({ kind }) => kind)).toEqual([
      'assign',
      'assign_exec',
      'assign',
      'assign',
      'submit',
      'reject',
      'submit',
      'approve',
    ])
  } finally {
    modules.currentUser = before
  }
})

test('whom an alert does not concern may comment, and change nothing', async () => {
  const alert = { ...lot, alertType: 'gaydo', status: 'assigned', createdBy: 'lan', assignedToId: 'khai' }
  await withBackend({ [`${ALERTS}/a`]: alert }, { as: { uid: 'minh', role: 'user' } })
  // `init` sets the name that the client writes; the `as` option above sets who the access rules
  // see.
  SanluongAlerts.init({ getCurrentUser: () => ({ id: 'minh', name: 'Minh' }) })
  await SanluongAlerts.addComment('a', { text: 'Tôi cũng thấy' })
  expect(await SanluongAlerts.loadComments('a')).toMatchObject([{ kind: 'comment', text: 'Tôi cũng thấy' }])
  await expect(updateDoc(doc(db, ALERTS, 'a'), { status: 'resolved' })).rejects.toThrow(/permission/i)
  const own = { createdBy: 'minh', status: 'active' }
  const judge = { status: 'assigned', assignedBy: 'minh', assignedToId: 'khai' } // he could approve the work
  await expect(setDoc(doc(db, ALERTS, 'b'), { ...own, ...judge })).rejects.toThrow(/permission/i)
  // The same alert without the assignment fields is accepted, so the refusal above is due to those
  // fields.
  await setDoc(doc(db, ALERTS, 'b'), own)
  SanluongAlerts.init({ getCurrentUser: () => modules.currentUser })
})

test('whoever handles an alert reports the result, and approves it by no other way either', async () => {
  const alert = { ...lot, alertType: 'gaydo', status: 'assigned', createdBy: 'lan', assignedToId: 'minh' }
  await withBackend({ [`${ALERTS}/a`]: alert }, { as: { uid: 'minh', role: 'user' } })
  const write = (fields: object) => updateDoc(doc(db, ALERTS, 'a'), fields)
  const refused = [
    { status: 'resolved', approvedBy: 'minh' },
    { status: 'pending', handledBy: 'lan' }, // in another's name: then he could approve it
    { lotId: 'VA9' },
    { status: 'pending', handledBy: 'minh', createdBy: 'minh' },
  ]
  // The fields serve as the message, so a failure tells which write got through.
  for (const fields of refused) await expect(write(fields), JSON.stringify(fields)).rejects.toThrow(/permission/i)
  // The refused writes changed nothing: the alert is still `assigned`, and the report is a valid
  // step from there.
  await write({ status: 'pending', handledBy: 'minh', handleNote: 'Đã dọn' })
  await expect(write({ status: 'resolved', approvedBy: 'minh' })).rejects.toThrow(/permission/i)
})

test('a device that keeps nothing sends the alert without the photo that the network does not take', async () => {
  const backend = await withBackend({}, { as: { uid: 'minh', role: 'user' } })
  SanluongAlerts.init({ getCurrentUser: () => ({ id: 'minh', name: 'Minh' }) })
  vi.stubGlobal('navigator', { onLine: false })
  const before = performance.now()
  const id = await SanluongAlerts.create({
    ...lot,
    type: 'gaydo',
    photo: { path: 'sanluong/canhbao/VA/cay.jpg', picture: new Blob(['…']) },
  })
  expect(performance.now() - before).toBeLessThan(15_000) // the file store retries for minutes
  // The note arrives and the image address stays empty: the report is stored even though its photo
  // is lost.
  expect(backend.documents.get(`${ALERTS}/${id}`)).toMatchObject({ note: lot.note, imageUrl: '' })
  SanluongAlerts.init({ getCurrentUser: () => modules.currentUser })
})
