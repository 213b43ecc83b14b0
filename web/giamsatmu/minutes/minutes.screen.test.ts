/*
 * Drives the minutes form against a backend from `withBackend` and compares what is stored
 * afterwards with what was typed. Most tests start with `open()`, which signs in a person, chooses
 * a place and looks its minutes up; they then type with `typeField`, save, confirm or sign, and
 * read the records through `stored()`. Changes by other people are put straight into the backend,
 * behind the form's back. `form`, `dates`, `doiName` and `modules.currentUser` are shared by the
 * whole module, so a test starts from what the one before left there, apart from what `empty`
 * clears.
 */
import { render } from 'lit-html'
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { dates, doiName, initDates } from '#giamsatmu/page'
import {
  MINUTES_NUMBERS,
  type MinutesMember,
  type MinutesRole,
  SUPERVISION_MINUTES,
  type SupervisionMinutes,
} from '#records/supervision-minutes'
import { deleteDoc, doc, db, setDoc, updateDoc } from '#utils/db'
import { modules } from '#utils/modules'
import { accountsOf, bbKyKey, membership } from './core/rights'
import { minutesStamp } from './core/values'
import { minutesForm } from './form'
import { bbXacNhan } from './life'
import { bbLoad, bbThuDOM, choosePlace, empty, form, turnDay, typeField, valueOf } from './minutes'
import { bbMoLapTo } from './people'
import { bbSave, bbSaveBlock } from './saving'
import { bbKy } from './signing'

const person = { role: 'user', status: 'active', name: 'Bình' } as const
/**
 * Day, group, team and point must be set before `bbLoad`, which asks for nothing while the place
 * is incomplete. No minutes are seeded, so `form.data` stays null and the first save has to create
 * the record. `stored` is a function so that each call reads the backend anew.
 */
const open = async () => {
  const backend = await withBackend(
    { 'categoryPersonnel/other': { ...person, name: 'An' } },
    { as: { uid: 'u', ...person } },
  )
  modules.currentUser = { id: 'u', uid: 'u', name: 'Bình' }
  dates.bbNgay = '2026-11-19'
  Object.assign(form, { group: 'tgs2', team: 'CX', point: 'SO5' })
  await bbLoad()
  const stored = () => backend.documents.list<SupervisionMinutes & Record<string, any>>(SUPERVISION_MINUTES)
  return { backend, stored }
}
// For a place that is already shown `bbLoad` keeps what was typed, so text left by one test would
// otherwise be saved by the next.
beforeEach(empty)
// `empty` leaves the chosen place alone, so group, team and point are cleared separately.
afterAll(() => {
  modules.currentUser = null
  Object.assign(form, { group: '', team: '', point: '' })
  empty()
  initDates()
})

test('the first block makes the minutes once, and two people keep what each of them wrote', async () => {
  const { backend, stored } = await open()
  // Typed as 230, stored as 02:30: fields of kind time pass through `readTime` before they are
  // written.
  typeField('m1', 'gioCao', '230')
  typeField('m2', 'nhanXet', 'Vườn sạch')
  await bbSave()
  expect(stored()).toHaveLength(1)
  const [{ id, data }] = stored() as [ReturnType<typeof stored>[0]]
  expect(data).toMatchObject({
    maBienBan: 'GS-261119-CX-SO5-T2-01',
    toTruongUid: 'u',
    thanhVienUids: ['u'],
    trangThai: 'nhap',
    m1: { gioCao: '02:30', _ten: 'Bình' },
    m2: { nhanXet: 'Vườn sạch' },
  })

  // Meanwhile somebody else writes into the same block, and into another one.
  const path = `${SUPERVISION_MINUTES}/${id}`
  // The merge adds `thoiTiet` beside the remark that is already in m2, so the next save meets a
  // block that holds a field this person never typed.
  backend.documents.set(
    path,
    { m2: { thoiTiet: 'nang', _boi: 'other' }, m3: { coMat: '24', _boi: 'other' } },
    { merge: true },
  )
  typeField('m2', 'nhanXet', 'Vườn sạch cỏ')
  await bbSave()
  // Only the typed field may be overwritten: `thoiTiet` survives in m2 although `_boi` changes to
  // u, and m3, where nothing was typed, keeps its own writer.
  expect(stored()[0]!.data).toMatchObject({
    m2: { thoiTiet: 'nang', nhanXet: 'Vườn sạch cỏ', _boi: 'u' },
    m3: { coMat: '24', _boi: 'other' },
  })
  // The form itself has taken over the other person's m3, without another `bbLoad`.
  expect(bbThuDOM('m3')).toMatchObject({ coMat: '24' })

  // Another device makes the same minutes from an empty form, of before some of their members were stored.
  const { diemGiao, thanhVienUids, dsxUids, ...older } = stored()[0]!.data as Record<string, unknown>
  // Without merge this replaces the whole record, so the three members taken out above are really
  // gone.
  backend.documents.set(path, older)
  // What was taken out can be derived from the rest: the point from `toId`, the accounts by
  // `accountsOf`.
  expect([diemGiao, dsxUids, accountsOf(older).all]).toEqual([older.toId, [], thanhVienUids])
  // With `form.id` empty, `minutesId()` falls back on the place, joined as 2026-11-19_tgs2_CX_SO5.
  // The save must therefore land on the existing record and leave its m1 as it is.
  Object.assign(form, { id: '', data: null })
  typeField('m5', 'nhanXet', 'Đủ dụng cụ')
  await bbSaveBlock('m5')
  expect(stored()).toHaveLength(1)
  expect(stored()[0]!.data).toMatchObject({ m1: { gioCao: '02:30' }, m5: { nhanXet: 'Đủ dụng cụ' } })

  // A code is not given twice.
  await deleteDoc(doc(db, path))
  // Takes the deleted record out of the form, so that the next save creates minutes again, even
  // with nothing typed.
  await bbLoad()
  await bbSaveBlock('m1')
  // The count is kept in `MINUTES_NUMBERS`, apart from the minutes, so it goes on from 01 to 02
  // although no record was left.
  expect(stored()[0]!.data.maBienBan).toBe('GS-261119-CX-SO5-T2-02')
})

test('over a slow network a remark that is written anew stands once, and minutes opened meanwhile are not confirmed', async () => {
  const { backend, stored } = await open()
  typeField('m1', 'nhanXet', 'Mưa đêm')
  const saving = bbSaveBlock('m1')
  // Gives the save that has begun a turn of the event loop, so that the new remark is typed while
  // the old one is under way.
  await new Promise((done) => setTimeout(done))
  typeField('m1', 'nhanXet', 'Trời nắng')
  await saving
  // The first save carried the older text; this one brings the newer. The exact comparison below
  // would also fail if both remarks were strung together.
  await bbSaveBlock('m1')
  expect(stored()[0]!.data.m1.nhanXet).toBe('Trời nắng')

  const other = { ...stored()[0]!.data, diemGiao: 'SO6', toId: 'SO6' }
  backend.documents.set(`${SUPERVISION_MINUTES}/other`, other)
  // Not awaited: the form changes to the other minutes while the confirmation is still running,
  // and then neither record may leave the state `nhap`.
  const confirming = bbXacNhan()
  Object.assign(form, { id: 'other', data: other })
  await confirming
  expect(stored().map(({ data }) => data.trangThai)).toEqual(['nhap', 'nhap'])
})

test('what was typed under the wrong day goes along to the right one, without the kilograms of the wrong one', async () => {
  await open()
  form.arranged.thanhVien = [{ uid: 'u', ten: 'Bình', vai: 'tt' }]
  typeField('m1', 'nhanXet', 'Mưa đêm')
  typeField('m7', 'nhanXet', 'Đủ cân')
  typeField('m7', 'nuoc', [{ ma: 'a', nay: 5 }])
  // Awaiting this here would hang, because `choosePlace` first asks whether the text comes along
  // and goes on only after the click below.
  const going = choosePlace({ day: '2026-11-18' })
  const along = () => [...document.querySelectorAll('button')].find((one) => one.textContent.trim() === 'Mang theo')
  // Until the dialog is drawn `along()` is undefined and the click throws, which makes `waitFor`
  // try again.
  await vi.waitFor(() => along()!.click())
  expect(await going).toBe(true)
  expect(dates.bbNgay).toBe('2026-11-18')
  // `nuoc` is no text field of the production block, so it is deleted before the move. The rest
  // survives the look-up because `choosePlace` clears `shownPlace`, and `lookUp` then calls `goOn`
  // instead of `empty`.
  expect(form.typed).toEqual({ m1: { nhanXet: 'Mưa đêm' }, m7: { nhanXet: 'Đủ cân' } })
  expect(form.arranged.thanhVien).toHaveLength(1)
})

test('a leader of the production side saves the comments of several blocks in one go', async () => {
  const { backend, stored } = await open()
  await bbSaveBlock('m1')
  const [{ id, data }] = stored() as [ReturnType<typeof stored>[0]]
  const members: MinutesMember[] = [
    { uid: 'other', ten: 'An', vai: 'tt' },
    { uid: 'u', ten: 'Bình', vai: 'doi' },
  ]
  // Hands the lead to the other person and leaves u as `doi`. The form learns of it through the
  // `bbLoad` that follows, since rights are judged by `form.data`.
  backend.documents.set(`${SUPERVISION_MINUTES}/${id}`, { ...data, toTruongUid: 'other', ...membership(members) })
  await bbLoad()
  document.body.innerHTML = '<main></main>'
  render(minutesForm(), document.querySelector('main')!)
  expect(document.getElementById('bbLuu')).toBeTruthy()
  // The page is gone before anything is saved: the comments come from `form.typed`, not from the
  // inputs.
  document.body.innerHTML = ''
  typeField('m1', 'yKienDSX', 'Xe đến trễ')
  typeField('m3', 'yKienDSX', 'Vắng có phép')
  await bbSave()
  expect(stored()[0]!.data).toMatchObject({ m1: { yKienDSX: 'Xe đến trễ' }, m3: { yKienDSX: 'Vắng có phép' } })
})

// Writes go directly through `updateDoc`, `setDoc` and `deleteDoc`, so the refusals come from the
// backend and not from disabled fields.
test('past the page, a person writes only what the state of the minutes leaves to him', async () => {
  const { backend, stored } = await open()
  await bbSaveBlock('m1')
  const [{ id, data }] = stored() as [ReturnType<typeof stored>[0]]
  const path = `${SUPERVISION_MINUTES}/${id}`
  const ref = doc(db, path)
  const log = { khoi: 'm1', boi: 'Bình', uid: 'u', luc: '' }
  // A block is written together with the history, which is the stored list and one entry more.
  const block = (key: string, fields: object) => ({ [key]: fields, lichSu: [...data.lichSu!, log] })
  const signature = { ten: 'Bình', vai: 'tv', luc: minutesStamp(), cach: 'dientu' }
  const members: MinutesMember[] = [
    { uid: 'other', ten: 'An', vai: 'tt' },
    { uid: 'u', ten: 'Bình', vai: 'tv' },
  ]
  const pdfPath = `${path}/bienban_v1_1.pdf`
  await backend.files.put(pdfPath, '%PDF', 'application/pdf')
  const confirmed = {
    trangThai: 'choKy',
    soBienBan: '1',
    xacNhan: { luc: minutesStamp(), boi: 'Bình', uid: 'u' },
    pdfVersion: 1,
  }
  // The starting point of the cases: u is a plain member to whom only m4 is assigned, and somebody
  // else leads. A state with `toTruongUid: 'u'` turns him into the leader.
  const asMember = { toTruongUid: 'other', thanhVien: members, thanhVienUids: ['other', 'u'], phanCong: { m4: 'u' } }
  const signedBy = (uid: string, vai: MinutesRole) => ({
    trangThai: 'choKy',
    chuKy: { [bbKyKey(uid, vai)]: signature },
  })
  const without = (uid: string) => members.map((one) => (one.uid === uid ? { ...one, khongKy: true } : one))
  // Each case lays a state over the record, tries one change as u and says whether it must pass.
  // Many come in pairs that differ in a single point: with `dsxUids` holding u, m1 with a comment
  // added passes, but the same change with `gioCao` set to 03:00 as well is refused.
  const cases: [state: object, change: object, allowed: boolean][] = [
    [{}, block('m4', { nhanXet: 'x', _boi: 'u' }), true],
    [{}, block('m4', { nhanXet: 'x', _boi: 'other' }), false],
    [{}, block('m1', { nhanXet: 'x', _boi: 'u' }), false],
    [{}, { toTruongUid: 'u' }, false],
    [{}, { phanCong: { m1: 'u' } }, false],
    [{}, { trangThai: 'choKy', xacNhan: { luc: '', boi: '', uid: 'u' } }, false],
    [{ dsxUids: ['u'] }, block('m1', { ...data.m1, yKienDSX: 'Đồng ý' }), true],
    [{ dsxUids: ['u'] }, block('m1', { ...data.m1, gioCao: '03:00', yKienDSX: 'Đồng ý' }), false],
    [{ trangThai: 'choKy' }, block('m4', { nhanXet: 'x', _boi: 'u' }), false],
    [{ trangThai: 'choKy' }, { chuKy: { [bbKyKey('u', 'tv')]: signature } }, true],
    [{ trangThai: 'choKy' }, { chuKy: { [bbKyKey('u', 'tv')]: { ...signature, ten: 'An' } } }, false],
    [{ trangThai: 'choKy' }, { chuKy: { [bbKyKey('u', 'tv')]: { ...signature, luc: '2020-01-01T07:00:00' } } }, false],
    [{ trangThai: 'choKy' }, { chuKy: { [bbKyKey('u', 'tv')]: { ...signature, cach: 'pki' } } }, false],
    // Nobody signs as the head of a team whom he has entered himself as.
    [{ toTruongUid: 'u' }, membership([...members, { uid: 'u', ten: 'Đội trưởng An', vai: 'doi' }]), false],
    [{ toTruongUid: 'u' }, membership([...members, { uid: 'u', ten: 'Bình', vai: 'doi' }]), true],
    [{ toTruongUid: 'u' }, { ...confirmed, pdfUrl: '/elsewhere.pdf', pdfPath: 'iso/x/a.pdf' }, false],
    [{ toTruongUid: 'u' }, { ...confirmed, pdfUrl: backend.files.url(pdfPath), pdfPath }, true],
    [{ trangThai: 'choKy' }, { chuKy: { [bbKyKey('other', 'tt')]: { ...signature, vai: 'tt' } } }, false],
    [{ trangThai: 'choKy' }, { trangThai: 'hoanThanh' }, false],
    [{ toTruongUid: 'u' }, block('m1', { nhanXet: 'x', _boi: 'u' }), true],
    // Who can no longer sign is not waited for, and nobody else is passed over.
    [{ ...signedBy('u', 'tv'), toTruongUid: 'u' }, { thanhVien: without('other') }, true],
    [{ ...signedBy('u', 'tv') }, { thanhVien: without('other') }, false],
    [{ ...signedBy('other', 'tt'), toTruongUid: 'u' }, { thanhVien: without('u') }, false],
    [{ toTruongUid: 'u' }, { thanhVien: without('u') }, false],
    // Signed by somebody: nobody changes the content, not even the leader.
    [
      { toTruongUid: 'u', trangThai: 'choKy', chuKy: { 'other#tt': signature } },
      block('m1', { nhanXet: 'x', _boi: 'u' }),
      false,
    ],
  ]
  for (const [state, change, allowed] of cases) {
    // Replaces the record for each case, so a change that was allowed does not reach the next one.
    backend.documents.set(path, { ...data, ...asMember, ...state })
    const done = await updateDoc(ref, change).then(
      () => true,
      () => false,
    )
    expect(done, JSON.stringify([state, change])).toBe(allowed)
    // Once u has signed and the other is excused, nobody is left to wait for. The change names no
    // state, so the backend itself must complete the minutes.
    if (done && 'thanhVien' in change && 'chuKy' in state) expect(stored()[0]!.data.trangThai).toBe('hoanThanh')
  }
  backend.documents.set(path, { ...data, ...asMember })
  await expect(deleteDoc(ref)).rejects.toThrow()
  await expect(setDoc(doc(db, SUPERVISION_MINUTES, 'x'), { ...data, uid: 'other' })).rejects.toThrow()
  await expect(setDoc(doc(db, SUPERVISION_MINUTES, 'x'), data), 'its number twice').rejects.toThrow('đã có')
  const counter = doc(db, MINUTES_NUMBERS, 'GS-261119-CX-SO5-T2-')
  // 2 ** 53 is one more than the largest safe integer; adding 1 to it gives the same number again,
  // so a counter there could not go on.
  for (const so of [0, 2 ** 53]) await expect(setDoc(counter, { so })).rejects.toThrow()

  // Minutes whose leader is ill or has left get another one from an administrator.
  const leads = { toTruongUid: 'u', toTruongTen: 'Bình', ...membership([{ uid: 'u', ten: 'Bình', vai: 'tt' }]) }
  await expect(updateDoc(ref, leads)).rejects.toThrow()
  // The same change was refused a line before; only the role in the personnel record differs now.
  backend.documents.update('categoryPersonnel/u', { role: 'admin' })
  await updateDoc(ref, leads)
  expect(stored()[0]!.data.toTruongUid).toBe('u')
  // Put in past the rules, to show that an administrator can bring a counter stuck there back to
  // 3.
  backend.documents.set(counter.path, { so: 2 ** 53 })
  await setDoc(counter, { so: 3 })
})

test('the group is offered only people who can sign, and keeps its leader when another one is chosen', async () => {
  const { backend } = await open()
  const staff = { signs: {}, looks: { role: 'auditor' }, noAccount: { username: '' } }
  for (const [uid, change] of Object.entries(staff))
    backend.documents.set(`categoryPersonnel/${uid}`, { ...person, username: uid, ...change })
  document.body.innerHTML = '<div id="dialogs"></div>'
  form.arranged.thanhVien = [{ uid: 'signs', ten: 'An', vai: 'tt' }]
  void bbMoLapTo()
  const offered = () => [...document.querySelectorAll<HTMLElement>('#bbDsTV [data-uid]')].map((one) => one.dataset.uid)
  // The auditor and the person without an account are missing, and so is the one whom `open()`
  // seeds without a username.
  await vi.waitFor(() => expect(offered()).toEqual(['signs', 'u']))
  const ticked = document.querySelectorAll<HTMLInputElement>('#bbDsTV :checked')
  expect([...ticked].map(({ value }) => value)).toEqual(['signs'])
  document.body.innerHTML = ''
})

test('nobody signs what was changed since they saw it', async () => {
  const { backend, stored } = await open()
  await bbSaveBlock('m1')
  const [{ id, data }] = stored() as [ReturnType<typeof stored>[0]]
  const path = `${SUPERVISION_MINUTES}/${id}`
  const members = ['u', 'other'].map((uid) => ({ uid, ten: uid, vai: 'tv' }))
  backend.documents.set(path, { ...data, trangThai: 'choKy', thanhVien: members })
  await bbLoad()
  document.body.innerHTML = '<div id="dialogs"></div>'
  const press = () =>
    vi.waitFor(() => {
      const button = [...document.querySelectorAll('button')].find((one) => one.textContent?.trim() === 'Ký xác nhận')
      button!.click()
    })
  // `bbKy` waits for the button in its dialog, so both must run together. The result is the keys
  // of the stored signatures: an empty list means that the signing was refused.
  const sign = async () => {
    await Promise.all([bbKy(bbKyKey('u', 'tv')), press()])
    return Object.keys(stored()[0]!.data.chuKy)
  }
  backend.documents.set(path, { trangThai: 'nhap' }, { merge: true }) // reopened
  expect(await sign()).toEqual([])
  expect(form.data?.trangThai).toBe('nhap')
  backend.documents.set(path, { trangThai: 'choKy' }, { merge: true })
  await bbLoad()
  backend.documents.set(path, { m1: { gioCao: '03:00', _luc: '2026-11-19T09:00:00' } }, { merge: true })
  expect(await sign()).toEqual([])
  expect(bbThuDOM('m1')).toMatchObject({ gioCao: '03:00' }) // shown now
  typeField('m1', 'nhanXet', 'chưa lưu') // stands on the leader's sheet, but would not be signed
  // Called without `press`: unsaved text has to stop the signing before any button is needed.
  await bbKy(bbKyKey('u', 'tv'))
  expect(stored()[0]!.data.chuKy).toEqual({})
  form.typed = {}
  // Their paper was built before that change.
  const pdf = (time: string) =>
    backend.documents.set(path, { pdfLuc: Date.parse(`2026-11-19T${time}:00+07:00`), oKy }, { merge: true })
  // `pdf` reads this only when it is called, so its first call must stay below this line.
  const oKy = { u_tv: {}, other_tv: {} }
  // The block was changed at 09:00. A paper of 08:59 lacks that change and is refused, one of
  // 09:01 contains it.
  pdf('08:59')
  expect(await sign()).toEqual([])
  pdf('09:01')
  expect(await sign()).toEqual([bbKyKey('u', 'tv')])
  typeField('m1', 'nhanXet', 'quá muộn')
  // The text does lie in `form.typed`, but `typedIn` withholds it once the minutes are no longer a
  // draft and the field is closed to this person.
  expect(valueOf('m1', 'nhanXet')).toBe('')
  document.body.innerHTML = ''
})

test('left open over midnight, an empty form is of the new day; what was typed, and a chosen day, stay', () => {
  // Only `Date` is faked, so real timers go on. 00:05 at +07:00 is still 17:05 of the day before
  // in UTC, so the test fails if `today()` counts by UTC.
  const at = (time: string) => vi.useFakeTimers({ toFake: ['Date'], now: new Date(`${time}:00+07:00`) })
  const night = () => {
    at('2027-01-01T00:05')
    const turned = turnDay()
    return [turned, dates.bbNgay]
  }
  const evening = () => {
    at('2026-12-31T23:50')
    // Must come with `initDates`: `turnDay` sets its remembered day to 31 December, then
    // `initDates` sets the form's day. If the two differed, `night` would take the form's day for
    // a chosen one and not turn it.
    turnDay()
    initDates()
  }
  try {
    evening()
    expect(night()).toEqual([true, '2027-01-01'])
    evening()
    dates.bbNgay = '2026-12-30'
    expect(night()).toEqual([false, '2026-12-30'])
    evening()
    typeField('m1', 'nhanXet', 'Đủ người')
    expect(night()).toEqual([false, '2026-12-31'])
  } finally {
    vi.useRealTimers()
  }
})

test('the sheet keeps the names that team and reception point had when it was made', async () => {
  const { stored } = await open()
  await bbSaveBlock('m1')
  const [{ data }] = stored() as [ReturnType<typeof stored>[0]]
  form.data = { ...data, doiTen: 'Đội Suối Ông', toTen: 'Điểm tiếp nhận 5_Suối Ông' }
  // The current list now has another name than the record; the sheet must show the record's, with
  // the point's name cut before the underscore.
  doiName.CX = 'Đội Sông Bé'
  const page = document.createElement('div')
  render(minutesForm(), page)
  expect(page.querySelector('#bbSheet')!.textContent).toMatch(/Điểm tiếp nhận 5,\s+Đội Suối Ông\./)
})
