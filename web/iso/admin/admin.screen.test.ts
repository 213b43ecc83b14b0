/*
 * Runs the administration's backup, restore, role and bulk tools against a test back end, and the
 * log's filter as a plain function. Most tests publish an admin, fill the back end, press through
 * the real dialogs and then compare stored documents and toasts. The helpers `agree`, `backup` and
 * `restore` carry that path: questions are answered while the work is still running, the saved
 * file is caught instead of downloaded, and the reload after a restore is swallowed. Screens are
 * drawn into a bare element, with the shared lists filled by hand beforehand.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { drawNow, show } from '#components/screens'
import { allDepartments, allDocs, allPersonnel, loaded } from '#iso/page'
import { db, doc, serverTimestamp, setDoc, updateDoc } from '#utils/db'
import { publish } from '#utils/modules'
import { Permissions } from '#utils/account/permissions'
import * as files from '#utils/papers/save-file'
import { backupIsoData, ISO_BACKUP_COLLECTIONS, restoreIsoData } from './backup'
import { applyBulkDept, renderAdminDataTools } from './bulk-tools'
import { chosenSteps } from './core/audit-log'
import { editIsoRole, renderIsoRoleManager, saveIsoRoleAssignment } from './roles'

/**
 * The id turns up again in what is written: `createdBy` of a backup and `fromUid` of the history
 * entries.
 */
const admin = { currentUser: { id: 'tester', role: 'admin' } }
/**
 * All toasts on the page as one string. Runs of white space shrink to one blank, so that line
 * breaks in a template do not matter to the expected texts.
 */
const toasts = () =>
  [...document.querySelectorAll('.toast')].map((toast) => toast.textContent!.replace(/\s+/g, ' ')).join('|')
/** Answers the questions that come, one after another. */
async function agree(run: Promise<unknown>, times = 1, label = 'Đồng ý') {
  // `waitFor` repeats its callback while it throws. As long as the wanted button is missing,
  // `click` on undefined throws, so the loop waits up to three seconds for each question.
  for (let at = 0; at < times; at++)
    await vi.waitFor(() => {
      const button = [...document.querySelectorAll('[role=alertdialog] button')].find(
        ({ textContent }) => textContent!.trim() === label,
      )
      ;(button as HTMLElement).click()
    }, 3000)
  // Awaited after the answers: the work itself waits for them and would never end the other way
  // round.
  await run
}
async function backup() {
  // The second argument of `saveFile` is the text of the file. Parsing it again gives the restore
  // exactly what a picked file would give, with times as plain objects.
  const save = vi.spyOn(files, 'saveFile').mockImplementation(() => {})
  await agree(backupIsoData())
  return JSON.parse(save.mock.lastCall![1] as string) as Record<string, any>
}
/**
 * Taken before the spy is set; otherwise the replacement would call itself.
 */
const real = setTimeout
const restore = async (data: object) => {
  // The wait of 3000 ms is the one before the page reload, which would break the test. Other waits
  // go to the real timer.
  const later = (run: () => void, time?: number) => (time === 3000 ? 0 : real(run, time)) // then the page loads anew
  vi.spyOn(globalThis, 'setTimeout').mockImplementation(later as never)
  // Two presses, because a restore asks twice.
  await agree(restoreIsoData(data as never), 2)
}

test('a backup fills an empty back end with the same data, to the millisecond', async () => {
  publish(admin)
  const time = new Date('2026-09-20T07:05:09.123Z')
  // Holds the shapes that the encoding has to carry: times inside lists and nested maps, an empty
  // map, null, a fraction, a boolean, and keys with a dot or a slash.
  const rich = {
    at: time,
    list: [{ at: time, 'a.b': 1 }, {}, 'x'],
    map: { 'x/y': null, deep: { at: time } },
    n: 0.1,
    yes: true,
  }
  // 450 steps, one record for each of the 13 collections, the document `d` and the step `now` make
  // the 465 of the toast below.
  const many = Object.fromEntries(Array.from({ length: 450 }, (_, at) => [`isoApprovalSteps/s${at}`, { ...rich, at }]))
  const records = Object.fromEntries(ISO_BACKUP_COLLECTIONS.map((name) => [`${name}/một 1`, { ...rich, name }]))
  const first = await withBackend({ ...records, ...many, 'isoDocuments/d': { docCode: 'TT-01', later: 1 } })
  // This time is set by the back end and not by the fixture; it has to come back just as exactly.
  await setDoc(doc(db, 'isoApprovalSteps/now'), { documentId: 'd', timestamp: serverTimestamp() })
  // Reads through `first.documents` also after `withBackend` has been called again; the
  // expectations further down rely on its showing the current data.
  const all = () =>
    Object.fromEntries(
      ISO_BACKUP_COLLECTIONS.map((name) => [name, first.documents.list(name).map(({ id, data }) => ({ id, data }))]),
    )
  // Cloned, so that later writes cannot change the expected state along with the stored one.
  const before = structuredClone(all())
  const data = await backup()
  expect(Object.keys(data)).toEqual(['_meta', ...ISO_BACKUP_COLLECTIONS])
  expect(data._meta).toMatchObject({ version: 2, createdBy: 'tester', appVersion: 'iso-hoso-v2' })

  await withBackend()
  await restore(data)
  expect(toasts()).toContain('465 thành công, 0 lỗi. Đang tải lại trang')
  // The history is part of the comparison, so this also proves that filling an empty store adds no
  // "restore" entries to it.
  expect(all()).toEqual(before)

  // Over what is there: newer fields and documents stay, and the history takes its own entries back.
  await setDoc(doc(db, 'isoDocuments/new'), { docCode: 'TT-02' })
  // `docCode` is in the backup and is set back to TT-01; `added` is not, and stays, as the restore
  // merges field by field.
  await updateDoc(doc(db, 'isoDocuments/d'), { docCode: 'TT-09', added: 1 })
  await restore(data)
  // The toasts of both restores are in the text; "0 lỗi" passes, any count from 1 up does not.
  expect(toasts()).not.toMatch(/[1-9]\d* lỗi/)
  expect(first.documents.get('isoDocuments/d')).toEqual({ docCode: 'TT-01', later: 1, added: 1 })
  expect(first.documents.get('isoDocuments/new')).toBeTruthy()
}, 30_000)

test('a document that comes back in an earlier state has no approval or signature of a later one', async () => {
  publish(admin)
  const before = { docCode: 'TT-01', status: 'active', currentVersion: '00', pdfUrl: '/a.pdf' }
  const plan = { name: 'Nhà máy', status: 'in_progress' }
  const ncr = { ncrCode: 'NCR-2026-001', status: 'corrective_action' }
  const record = { recordCode: 'BM-01_202612_001', fileUrl: '/r1.pdf', filePath: 'iso/d/records/r/1.pdf' }
  const kept = { title: 'Phiếu', status: 'active', fileUrl: '/g.pdf', filePath: 'g.pdf' }
  // `same` is not changed after the backup. It is there to show that an unchanged document gets no
  // history entry.
  const { documents } = await withBackend({
    'isoDocuments/d': before,
    'isoDocuments/same': before,
    'isoAuditPlans/p': plan,
    'isoNCRs/n': ncr,
    'isoRecords/r': record,
    'isoRecords/gone': kept,
  })
  const data = await backup()
  // Marks of the later revision 01. None of them may remain on the document once it is back at 00.
  const signed = { approvedBy: 'tester', digitalSignature: { signedBy: 'tester' }, mergedFromRevision: 'd_01' }
  documents.update('isoDocuments/d', { ...signed, currentVersion: '01', pdfUrl: '/b.pdf', pdfSize: 9, folderId: 'f' })
  documents.update('isoAuditPlans/p', { status: 'completed', completedBy: 'tester', conclusion: 'Đạt' })
  documents.update('isoNCRs/n', { status: 'closed', verifyNote: 'Không tái diễn', verifiedBy: 'tester' })
  documents.update('isoRecords/r', { fileUrl: '/r2.pdf', filePath: 'iso/records/r/v2.pdf', versionCount: 2 })
  const disposed = { status: 'disposed', fileUrl: null, filePath: null, disposedAt: '2026-12-01' }
  // Besides the disposal, the title changes too, so the test can tell fields that come back from
  // those that must not.
  documents.update('isoRecords/gone', { ...disposed, title: 'Phiểu' })
  await restore(data)
  // The newer file holds number 2, so the one that comes back gets 2 + 1 = 3.
  expect(documents.get('isoRecords/r')).toEqual({ ...record, versionCount: 3 })
  // Approval, signature, merge mark and `pdfSize` are gone; `folderId` says nothing about the
  // state and stays.
  expect(documents.get('isoDocuments/d')).toEqual({ ...before, folderId: 'f' })
  const told = documents.list('isoApprovalSteps').map(({ data: step }) => step)
  // Matching against a list also checks its length: one entry for `d`, none for `same`.
  expect(told).toMatchObject([{ documentId: 'd', step: 'restore', fromUid: 'tester' }])
  expect(told[0]!.comment).toContain('lần 01, Hiệu lực → lần 00, Hiệu lực')
  // The title comes back, but status and the empty file fields stay as the disposal left them.
  expect(documents.get('isoRecords/gone')).toEqual({ ...disposed, title: 'Phiếu' }) // its file is gone
  // The conclusion and `completedBy` that came after the backup are removed, not merely the status
  // set back.
  expect(documents.get('isoAuditPlans/p')).toEqual(plan)
  expect(documents.get('isoNCRs/n')).toEqual(ncr)
}, 15_000)

test('a record that comes back keeps its newer file among the versions, and later confirmations', async () => {
  publish(admin)
  // The day follows from the length of the uid, so "an" and "binh" get different times.
  // Confirmations are told apart by uid and time together.
  const signed = (uid: string) => ({ uid, at: `2026-12-2${uid.length}T01:00:00.000Z` })
  const record = { title: 'Sổ', fileUrl: '/1', filePath: 'iso/d/records/r/1.pdf', signatures: [signed('an')] }
  const { documents } = await withBackend({ 'isoRecords/r': record })
  const data = await backup()
  const newer = { fileUrl: '/2', filePath: 'iso/records/r/v2.pdf', versionCount: 2 }
  documents.update('isoRecords/r', { ...newer, signatures: [signed('an'), signed('binh')] })
  // Run twice, because the second restore finds the old file already in place: it must neither
  // store another version nor raise the number from 3 to 4.
  for (let time = 0; time < 2; time++) await restore(data)
  const both = [signed('an'), signed('binh')]
  // "an" is in both the backup and the stored record and appears once; "binh" came later and is
  // kept.
  expect(documents.get('isoRecords/r')).toEqual({ ...record, signatures: both, versionCount: 3 }) // 2 is the newer one's
  // One version after two restores, holding the newer file under its own number 2.
  expect(documents.list('isoRecordVersions').map(({ data: version }) => version)).toMatchObject([
    { parentRecordId: 'r', version: 2, pdfUrl: '/2', pdfPath: newer.filePath, replacedBy: record.filePath },
  ])
}, 15_000)

test('a deleted document comes back out of force when another one has got its code since', async () => {
  publish(admin)
  const procedure = { docCode: 'HD-KT-01', status: 'active', currentVersion: '00' }
  const { documents } = await withBackend({ 'isoDocuments/old': procedure, 'isoDocuments/kept': { docCode: 'TT-01' } })
  const data = await backup()
  documents.delete('isoDocuments/old')
  // Another document in force under the same code, created after the backup.
  documents.set('isoDocuments/new', procedure)
  // A replaced code ends the restore with a notice that waits for "Đóng", so that press has to run
  // beside the restore. In the second round `old` is expired in the store but active in the file,
  // and must be held back again.
  for (let time = 0; time < 2; time++) await Promise.all([restore(data), agree(Promise.resolve(), 1, 'Đóng')])
  expect(documents.get('isoDocuments/old')).toMatchObject({ docCode: 'HD-KT-01', status: 'expired' })
  expect(documents.get('isoDocuments/new')).toMatchObject({ status: 'active' })
}, 30_000)

test('what cannot come back is counted and does not hold up the rest; no id leads to another place', async () => {
  publish(admin)
  // An entry already in the history; the file below brings another text for the same id.
  const { documents } = await withBackend({ 'isoApprovalSteps/old': { comment: 'x' } })
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // Only listed collections that are arrays are read, so `users` and the text under `isoRecords`
  // are passed over without an error. Of the documents just `a` can be written: two have no id,
  // two have ids that are paths, and one has a time that cannot be read.
  await restore({
    _meta: { version: 1 },
    users: [{ _id: 'x', role: 'admin' }],
    isoRecords: 'none',
    isoDocuments: [
      null,
      { title: 'no id' },
      { _id: 'a/b/c' },
      { _id: '..' },
      { _id: 'bad', at: { _ts: 'soon' } },
      { _id: 'a' },
    ],
    isoApprovalSteps: [
      { _id: 'old', comment: 'another' },
      { _id: 'new', comment: 'y' },
    ],
  })
  // Six errors: the two entries without id count in the total alone, then three documents and one
  // step are named by collection. The two successes are document `a` and step `new`.
  expect(toasts()).toContain('2 thành công, 6 lỗi (isoDocuments 3, isoApprovalSteps 1)')
  expect(documents.get('isoApprovalSteps/old')).toEqual({ comment: 'x' })
  // `a` is stored as an empty document, so `_id` does not end up among the fields.
  expect([documents.get('isoApprovalSteps/new'), documents.get('isoDocuments/a')]).toEqual([{ comment: 'y' }, {}])
  // No press is needed here or below: a file without `_meta` and a user without rights are turned
  // away before the first question.
  await restoreIsoData({})
  expect(toasts()).toContain('Tệp sao lưu không đúng định dạng')
  Permissions.take([])
  await restoreIsoData({ _meta: {} })
  expect(toasts()).toContain('Chỉ quản trị ISO được phục hồi')
}, 15_000)

test('roles: without any tick they are withdrawn, after a question', async () => {
  const rights = { roles: ['iso_owner'], scopes: { departments: [] } }
  const lan = { name: 'Lan', role: 'user', status: 'active', appRolesCache: { 'iso-hoso': rights } }
  const { documents } = await withBackend({ 'categoryPersonnel/lan': lan })
  publish(admin)
  // The list is emptied and filled in place, because an imported binding cannot be assigned and
  // the other modules hold the same array.
  allPersonnel.splice(0, Infinity, { ...lan, id: 'lan' } as never)
  document.body.innerHTML = '<div id="roles"></div>'
  show('roles', renderIsoRoleManager)
  editIsoRole('lan')
  const box = document.querySelector<HTMLInputElement>('#roles [value=iso_owner]')!
  expect(box.checked).toBe(true)
  box.click()
  await agree(saveIsoRoleAssignment(), 1, 'Gỡ vai trò')
  // The whole entry of the app is taken out of the cache; no empty role list stays behind.
  expect(documents.get('categoryPersonnel/lan')?.appRolesCache).toEqual({})
  drawNow()
  expect(document.querySelector('#roles')!.textContent).toContain('Chưa ai được gán vai trò ISO')
  // Now there is no role left to withdraw, so saving without a tick is refused instead of asking
  // again.
  await saveIsoRoleAssignment()
  expect(toasts()).toContain('Tích ít nhất một vai trò')
  document.querySelector<HTMLInputElement>('#roles [value=iso_admin]')!.click()
  await saveIsoRoleAssignment()
  expect(documents.get('categoryPersonnel/lan')?.appRolesCache).toMatchObject({ 'iso-hoso': { roles: ['iso_admin'] } })
})

test('many documents get a department in parts of 200, each with its entry in the history', async () => {
  publish(admin)
  const docs = Array.from({ length: 450 }, (_, at) => ({ id: `d${at}`, docCode: `HD-QLCL-${at}`, status: 'active' }))
  // `d300` is in the list on the screen but not in the back end, as if deleted meanwhile.
  const { documents } = await withBackend(
    Object.fromEntries(docs.filter((_, at) => at !== 300).map(({ id, ...data }) => [`isoDocuments/${id}`, data])),
  )
  for (const name of ['docs', 'records', 'people'] as const) loaded.add(name)
  // This one and `o` also contain QLCL, yet must not be counted: one is merged, the other already
  // has a department.
  const merged = { id: 'm', docCode: 'QLCL', status: 'merged' as const }
  allDocs.splice(0, Infinity, ...(docs as never[]), merged, { id: 'o', docCode: 'QLCL', department: 'kt' })
  allDepartments.splice(0, Infinity, { id: 'cl', name: 'Chất lượng' } as never)
  document.body.innerHTML = '<div id="tools"></div>'
  show('tools', renderAdminDataTools)
  // Types as a user would: sets the value, fires a bubbling event and draws at once, so the next
  // lookup sees the new screen.
  const give = (selector: string, value: string, event: string) => {
    const field = document.querySelector<HTMLInputElement>(selector)!
    field.value = value
    field.dispatchEvent(new Event(event, { bubbles: true }))
    drawNow()
  }
  // A stray cedilla and small letters still find the code, as the search ignores accents and case.
  give('[placeholder="Mã chứa… (vd QLCL)"]', 'qlçl', 'input')
  expect(document.body.textContent).toContain('450 tài liệu khớp: HD-QLCL-0, HD-QLCL-1')
  give('select', 'cl', 'change')
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // The parts are 0–199, 200–399 and 400–449. The second contains `d300` and fails as a whole,
  // which leaves 200 + 50 = 250 done and 200 failed.
  await agree(applyBulkDept())
  expect(toasts()).toContain('Đã gán 250 tài liệu, lỗi 200') // one of the second part has been deleted meanwhile
  expect(documents.list('isoDocuments').filter(({ data }) => data.department === 'cl')).toHaveLength(250)
  const steps = documents.list('isoApprovalSteps')
  // As many entries as changed documents: the failed part left no history either.
  expect(steps).toHaveLength(250)
  const comment = 'Gán phòng ban hàng loạt: — → Chất lượng'
  expect(steps[0]!.data).toMatchObject({ step: 'reassign_dept', toUid: null, fromUid: 'tester', comment })
})

test('documents of somebody who has left stand among those that need an owner', async () => {
  publish(admin)
  for (const name of ['docs', 'records', 'people'] as const) loaded.add(name)
  // `an` has no status at all and counts as still there; only `left` is marked as resigned.
  allPersonnel.splice(0, Infinity, { id: 'an', username: 'an' }, { id: 'left', username: 'left', status: 'resigned' })
  const owned = (owner: string) => ({ id: owner, docCode: `TT-${owner}`, status: 'active' as const, owner })
  allDocs.splice(0, Infinity, owned('an'), owned('left'))
  document.body.innerHTML = '<div id="tools"></div>'
  show('tools', renderAdminDataTools)
  expect(document.body.textContent).toContain('1 tài liệu có người chủ trì đã nghỉ')
  const code = document.querySelector<HTMLInputElement>('[placeholder="Mã chứa… (vd HD-QLCL)"]')!
  // Both codes contain "tt", so finding just TT-left shows that the list was narrowed to documents
  // in need of an owner.
  code.value = 'tt'
  code.dispatchEvent(new Event('input', { bubbles: true }))
  drawNow()
  expect(document.body.textContent).toContain('1 tài liệu khớp: TT-left')
})

test('the log is searched without accents, by days of Vietnam', () => {
  // 23:30 UTC is 06:30 of the next day in Vietnam, so the first entry belongs to the 20th. The
  // second has no time and drops out as soon as a day is set.
  const all = [
    { documentId: 'd', step: 'approve', fromName: 'Nguyễn An', timestamp: new Date('2026-09-19T23:30:00Z') },
    { documentId: 'gone', step: 'update', fromUid: 'b', comment: 'sửa' },
  ]
  // `gone` has no document any more, and its entry has no stored name, so its person is found
  // through `nameOf`.
  const names = {
    docOf: (id: string) => (id === 'd' ? { docCode: 'TT-01', title: 'Đào tạo' } : undefined),
    nameOf: () => 'Trần Bình',
  }
  const none = { step: '', from: '', to: '', q: '' }
  // Each filter stands with the ids it should leave, joined by blanks in their original order. The
  // cases cover step, days, person, title, a bare document id and blanks around the search text.
  const cases: [object, string][] = [
    [{}, 'd gone'],
    [{ step: 'update' }, 'gone'],
    [{ from: '2026-09-20', to: '2026-09-20' }, 'd'],
    [{ to: '2026-09-19' }, ''],
    [{ q: ' nguyen ' }, 'd'],
    [{ q: 'dao tao' }, 'd'],
    [{ q: 'GONE' }, 'gone'],
    [{ q: 'tran binh' }, 'gone'],
  ]
  for (const [filter, expected] of cases) {
    const found = chosenSteps(all, { ...none, ...filter }, names).map(({ documentId }) => documentId)
    expect(found.join(' '), JSON.stringify(filter)).toBe(expected)
  }
})
