/*
 * Runs the registers and their books against a backend that `withBackend` fills with records, and
 * mostly judges by what `documents` holds afterwards. A colleague is played by `documents.update`,
 * which changes a record behind the back of the open form; the answer to a question is played by
 * pressing the button found in the page. Registers such as `QlclNCC` are single objects that
 * several tests share, so an open record or a signed-in user would reach the next test: those who
 * set `modules.currentUser` put it back in `finally`. The tests of the tab and of the computed
 * days need no backend.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import {
  CHEMICALS,
  type Complaint,
  COMPLAINTS,
  REVIEWS,
  RISK_ROUNDS,
  SUPPLIERS,
  type Supplier,
} from '#records/laboratory-registers'
import { ISO_NCRS } from '#records/shared-register'
import { expiryOf, reviewDue } from '#chatluong/laboratory-expiry'
import { QlclBuoc } from '#chatluong/next-steps/next-steps'
import { NumberTaken, recordBook } from './register-book'
import { registerTab } from './registers'
import { sharedBook } from './shared-register'
import { QlclXemXet } from '#chatluong/registers/reviews/reviews'
import { QlclRisk } from '#chatluong/registers/risks/risks'
import { QlclNCC } from '#chatluong/registers/suppliers/suppliers'
import { modules, publish } from '#utils/modules'

/**
 * Not yet approved, so that a test can go through the approval itself. The id is no field here: it
 * is the last part of the path under which the record is laid.
 */
const stored = {
  ten: 'Đo lường',
  loai: 'hieuchuan',
  phamVi: 'Cân',
  daPheDuyet: false,
  ngayPheDuyet: '',
  tepNangLuc: [],
}

test('a record is added once, keeps what others changed meanwhile, and hands over only when it is new', async () => {
  const backend = await withBackend({ [`${SUPPLIERS}/a`]: stored })
  // Stands in for the handover to the next steps, so that its calls can be counted without opening
  // anything.
  const moLoai = vi.spyOn(QlclBuoc, 'moLoai').mockResolvedValue()
  const before = modules.currentUser
  modules.currentUser = { id: 'tester', role: 'admin' } as typeof modules.currentUser
  try {
    await QlclNCC.loadAll()

    QlclNCC.mo('a')
    QlclNCC.dat('daPheDuyet', 'true')
    expect(await QlclNCC.luu()).toBe(false) // an approval has a day
    QlclNCC.dat('ngayPheDuyet', '2026-01-31')
    // `save` leaves `buocTiep` out of what it writes, and of the other fields sends those that
    // differ from `before`. So the colleague's tick and his `phamVi` both outlast an approval that
    // changes `daPheDuyet` and `ngayPheDuyet`.
    backend.documents.update(`${SUPPLIERS}/a`, { phamVi: 'Cân và quả cân', buocTiep: { mua: { by: 'u' } } })
    expect(await QlclNCC.luu()).toBe(false) // nobody approves what he has not read
    expect(await QlclNCC.luu()).toBe(true)
    expect(backend.documents.get(`${SUPPLIERS}/a`)).toMatchObject({
      phamVi: 'Cân và quả cân',
      daPheDuyet: true,
      buocTiep: { mua: { by: 'u' } },
    })
    // Checked before the new record is made: the single call that is expected further down can
    // then come from that one alone.
    expect(moLoai).not.toHaveBeenCalled()

    QlclNCC.mo('a')
    await QlclNCC.leave()
    expect(QlclNCC.row).toBeNull()

    QlclNCC.mo()
    QlclNCC.dat('ten', 'Phòng thử nghiệm B')
    QlclNCC.dat('loai', 'thunghiem')
    // Not awaited yet: it ends when the question is answered, and the button for that is pressed
    // below.
    const leaving = QlclNCC.leave() // what was typed is not dropped by one press
    const stay = () => [...document.querySelectorAll('button')].find((one) => one.textContent?.trim() === 'Nhập tiếp')
    ;(await vi.waitUntil(stay))!.click()
    await leaving
    // Two presses at once: both answer true, yet the list below has two records, the seeded one
    // and one new one, not three.
    expect(await Promise.all([QlclNCC.luu(true), QlclNCC.luu()])).toEqual([true, true])
    expect(QlclNCC.ds().map(({ ten }) => ten)).toEqual(['Phòng thử nghiệm B', 'Đo lường'])
    expect(backend.documents.list(SUPPLIERS)).toHaveLength(2)
    expect(moLoai).toHaveBeenCalledExactlyOnceWith('ncc', QlclNCC.ds()[0])
    await QlclNCC.leave() // asks nothing: the saved record is closed
  } finally {
    modules.currentUser = before
  }
})

test('an open record shows what colleagues have stored since, but keeps what is typed', async () => {
  const backend = await withBackend({ [`${SUPPLIERS}/a`]: stored })
  const before = modules.currentUser
  modules.currentUser = { id: 'tester', role: 'admin' } as typeof modules.currentUser
  try {
    await QlclNCC.loadAll()
    backend.documents.update(`${SUPPLIERS}/a`, { phamVi: 'Nhiệt kế', ten: 'Đo lường Miền Đông' })
    // Opens the copy that `loadAll` has read, still with the old `phamVi`. The colleague's value
    // arrives later, which is why the test waits for it after typing.
    QlclNCC.mo('a')
    QlclNCC.dat('ten', 'Đo lường 2')
    await vi.waitUntil(() => QlclNCC.row?.phamVi === 'Nhiệt kế')
    expect(QlclNCC.row?.ten).toBe('Đo lường 2')
    expect(await QlclNCC.luu()).toBe(true)
    expect(backend.documents.get(`${SUPPLIERS}/a`)).toMatchObject({ phamVi: 'Nhiệt kế', ten: 'Đo lường 2' })
  } finally {
    modules.currentUser = before
  }
})

test('one of several papers from before they had paths is taken out, and the others stay', async () => {
  // Neither has a `duong`. For such lists `listChange` gives back the whole new list instead of an
  // `arrayRemove`, and `save` then merges the field with what is stored.
  const [first, second] = ['1', '2'].map((ten) => ({ ten, url: `https://old.example/${ten}.pdf` }))
  const backend = await withBackend({ [`${SUPPLIERS}/a`]: { ...stored, tepNangLuc: [first, second] } })
  const before = modules.currentUser
  modules.currentUser = { id: 'tester', role: 'admin' } as typeof modules.currentUser
  try {
    await QlclNCC.loadAll()
    QlclNCC.mo('a')
    const removing = QlclNCC.xoaTep(0)
    // The whole text must be equal: the head of a record has a button “🗑️ Xóa”, which would delete
    // the record and not the file.
    const yes = () => [...document.querySelectorAll('button')].find((one) => one.textContent?.trim() === 'Xóa')
    ;(await vi.waitUntil(yes))!.click()
    await removing
    expect(backend.documents.get<Supplier>(`${SUPPLIERS}/a`)!.tepNangLuc).toEqual([second])
  } finally {
    modules.currentUser = before
  }
})

test('two new records get two numbers, also at the same moment', async () => {
  const backend = await withBackend()
  const numberOf = ({ so }: Complaint) => so
  const books = [1, 2].map(() => recordBook<Complaint>(COMPLAINTS, { numberOf }))
  // The texts must differ. `placeFor` takes a record with the same number and equal fields for its
  // own one, sent a second time; with equal texts and equal times both saves could succeed on one
  // document.
  const complaint = (noiDung: string) => ({ so: 'KHN-2026-001/QLCL', noiDung }) as Complaint
  const results = await Promise.allSettled(books.map((book, at) => book.save(complaint(`Lô ${at}`))))
  // Sorted, because either of the two may come first. The later one finds “Lô 0” or “Lô 1” under
  // the same number and gets `NumberTaken`.
  expect(results.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected'])
  expect(results.find(({ status }) => status === 'rejected')).toMatchObject({ reason: expect.any(NumberTaken) })
  expect(backend.documents.list(COMPLAINTS)).toHaveLength(1)
})

test.each([
  ['own', (numberOf: (row: Complaint) => string) => recordBook<Complaint>(COMPLAINTS, { numberOf })],
  [
    'shared',
    (numberOf: (row: Complaint) => string) =>
      sharedBook<Complaint>({
        labKind: 'nonconforming',
        older: 'older',
        shared: ({ so }) => ({ ncrCode: so }) as never,
        numberOf,
      }),
  ],
])(
  'a new record of the laboratory’s %s register that was stored without an answer is not stored again',
  async (_, make) => {
    const { documents } = await withBackend()
    const { fetch, setTimeout } = globalThis
    let isLost = false
    vi.stubGlobal('fetch', async (...args: Parameters<typeof fetch>) => {
      const answer = isLost ? undefined : await fetch(...args)
      // The request that carries the text does reach the backend, and its answer is thrown away.
      // From then on nothing is sent at all, so the client cannot learn that the record is stored.
      // `save` must then fail: queued once more under a new id, the record would stand there
      // twice.
      isLost ||= String(args[1]?.body).includes('Mùi lạ')
      if (isLost) throw new TypeError('Failed to fetch')
      // A pause of 1500 ms becomes 5, one of 3 stays 3, and one of 6000 or more keeps its length,
      // so that long time limits do not run out early.
      return answer
    })
    // Between two tries the SDK pauses for seconds.
    const soon = (run: () => void, ms = 0, ...rest: []) => setTimeout(run, ms < 6000 ? Math.min(ms, 5) : ms, ...rest)
    vi.stubGlobal('setTimeout', soon)
    const book = make(({ so }) => so)
    await expect(book.save({ so: 'KHN-2026-001/QLCL', noiDung: 'Mùi lạ' } as Complaint)).rejects.toMatchObject({
      code: 'unavailable',
    })
    vi.unstubAllGlobals()
    // Counted over both collections, as the two kinds of book do not store in the same one.
    expect([COMPLAINTS, ISO_NCRS].flatMap((name) => documents.list(name))).toHaveLength(1)
  },
)

test('what could not be moved from an older register moves with its next save', async () => {
  const left = { so: 'KPH-2025-001', moTa: 'Sai mẫu', createdBy: 'lan', createdAt: '2025-04-02T01:00:00.000Z' }
  const { documents } = await withBackend({ 'qlclNonconforming/a': left })
  const shared = ({ so }: typeof left) => ({ ncrCode: so }) as never
  const book = sharedBook<typeof left>({ labKind: 'nonconforming', older: 'qlclNonconforming', shared })
  // `_legacy` marks a row that still lies in the older collection. It belongs to the list on the
  // screen and must not be stored, as is checked below.
  const shown = { ...left, id: 'a', _legacy: true }
  book.put('a', shown)
  await book.save({ ...shown, moTa: 'Sai nhãn' }, shown)
  const from = { migratedFrom: 'qlclNonconforming', ncrCode: left.so }
  expect(documents.get(`${ISO_NCRS}/a`)).toMatchObject({ ...left, ...from, moTa: 'Sai nhãn' })
  expect(documents.get(`${ISO_NCRS}/a`)).not.toHaveProperty('_legacy')
  // The older record keeps its old text and gets a mark that it has moved; the change goes to the
  // new place, under the same id.
  expect(documents.get('qlclNonconforming/a')).toMatchObject({ moTa: 'Sai mẫu', migratedToIsoNCRs: true })
  await book.save({ ...book.byId('a')!, moTa: 'Mất nhãn' }, book.byId('a'))
  expect(documents.get(`${ISO_NCRS}/a`)).toMatchObject({ moTa: 'Mất nhãn', createdBy: 'lan' })
})

test('two people in one record: who writes over a colleague hears it, and an empty field takes nothing away', async () => {
  const showToast = vi.fn()
  // Three versions of `noiDung` meet: “a” was shown, “mine” is typed and “theirs” is stored. The
  // typed one wins, and the message names the one that it replaced.
  const before = { so: '1', noiDung: 'a', lienHe: '' } as Complaint
  const backend = await withBackend({ [`${COMPLAINTS}/c`]: { ...before, noiDung: 'theirs', nguyenNhan: 'x' } })
  const known = modules.showToast
  publish({ showToast })
  const mine = { ...before, id: 'c', noiDung: 'mine', nguyenNhan: '' }
  await recordBook<Complaint>(COMPLAINTS).save(mine, { ...before, id: 'c' } as Complaint)
  expect(backend.documents.get(`${COMPLAINTS}/c`)).toMatchObject({ noiDung: 'mine', nguyenNhan: 'x' })
  await vi.waitFor(() => expect(showToast.mock.calls[0]?.[0]).toContain('“theirs” (bạn nhập “mine”)'))
  // Without a network it comes later, and the newer one stays.
  const book = Object.assign(recordBook<Complaint>(COMPLAINTS), { problem: 'Không có mạng' })
  const line = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
  // Still rests on “a”, while “mine” is stored by now: `noiDung` is refused with both texts in the
  // error. `lienHe` was changed by nobody else, so “09” arrives all the same.
  const late = book.save({ ...mine, noiDung: 'late', lienHe: '09' }, { ...before, id: 'c' } as Complaint)
  await expect(late).rejects.toThrow('mine (bạn nhập late)')
  line.mockRestore()
  expect(backend.documents.get(`${COMPLAINTS}/c`)).toMatchObject({ noiDung: 'mine', lienHe: '09' })
  publish({ showToast: known })
})

test('nobody approves a round of risks with what a colleague changed since he opened it', async () => {
  const round = {
    nam: 2026,
    maDot: 'RR-01/2026',
    ngayThucHien: '2026-02-01',
    nguoiThucHien: 'Lan',
    tep: [{ ten: 'x' }],
  }
  const backend = await withBackend({ [`${RISK_ROUNDS}/r`]: { ...round, ketLuan: 'ổn', trangThai: 'dangthuchien' } })
  const before = modules.currentUser
  modules.currentUser = { id: 'tester', role: 'admin', hoTen: 'Minh' } as typeof modules.currentUser
  const status = () => backend.documents.get(`${RISK_ROUNDS}/r`)!.trangThai
  const approve = async () => {
    const done = QlclRisk.pheDuyet('r')
    const yes = () =>
      [...document.querySelectorAll('[role=alertdialog] button')].find((one) => one.textContent?.trim() === 'Phê duyệt')
    ;((await vi.waitUntil(yes)) as HTMLButtonElement).click()
    await done
  }
  try {
    await QlclRisk.loadAll()
    QlclRisk.mo('r')
    backend.documents.update(`${RISK_ROUNDS}/r`, { ketLuan: 'không còn rủi ro' })
    await approve()
    // The refusal also brings the colleague's conclusion into the open record. Having it before
    // him, the same person may approve at the second try.
    expect([status(), QlclRisk.row!.ketLuan]).toEqual(['dangthuchien', 'không còn rủi ro'])
    await approve()
    expect(status()).toBe('daduyet')
  } finally {
    modules.currentUser = before
    QlclRisk.dong()
  }
})

test('what the device has kept is shown before the server has answered', async () => {
  const render = vi.fn()
  // Replaced as soon as `loadAll` is called. Until `answer(true)` the reading stays open, so a tab
  // that waited for it before drawing would fail at `waitFor`.
  let answer = (_read: boolean) => {}
  const register = { loadAll: () => new Promise<boolean>((done) => (answer = done)), render, ds: () => [{ id: 'a' }] }
  const opening = registerTab(register, 'xPane').open()
  await vi.waitFor(() => expect(render).toHaveBeenCalled())
  answer(true)
  await opening
})

test('the server asks for the rights too; a step may be ticked by everybody in the laboratory', async () => {
  await withBackend({ [`${CHEMICALS}/a`]: { ten: 'Axit' } }, { as: { uid: 'u', role: 'user' } })
  const { db, doc, getDocFromServer, updateDoc } = await import('#utils/db')
  const place = doc(db, CHEMICALS, 'a')
  await expect(updateDoc(place, { ten: 'Nước' })).rejects.toThrow()
  // Asked of the server, since a copy on the device could not prove that the refused write left
  // the record alone.
  expect((await getDocFromServer(place)).data()).toEqual({ ten: 'Axit' })
})

test('the earliest end counts, and says what it rests on', () => {
  // Two months after 30 November is 30 January, one day before the maker's 31 January, so the
  // opening decides. With both on 30 January the maker's day is named.
  const bottle = { hanNSX: '2027-01-31', ngayMo: '2026-11-30', thangSauMo: 2 }
  expect(expiryOf(bottle)).toEqual({ day: '2027-01-30', reason: 'hạn sau khi mở nắp' })
  expect(expiryOf({ ...bottle, hanNSX: '2027-01-30' })?.reason).toBe('hạn nhà sản xuất')
  expect(expiryOf({ ...bottle, khongHan: true, chuKyKiemThang: 6 })).toBeUndefined()
  // Counted from the later review and not from the approval: three months after 30 November would
  // be 30 February, which becomes the 28th in 2027.
  const provider: Partial<Supplier> = { chuKyThang: 3, ngayPheDuyet: '2026-01-31', ngayDanhGiaLai: '2026-11-30' }
  expect(reviewDue(provider)).toBe('2027-02-28')
  expect(reviewDue({ ...provider, chuKyThang: 0 })).toBe('')
})

test('a record with its signed copy is closed, also for pages that were opened before', async () => {
  const copy = { ten: 'bien-ban.pdf', duong: 'a' }
  const review = { nam: 2026, ngayHop: '2026-01-16', chuTri: 'Quản', ketLuan: 'cũ', tepBienBan: [] }
  const backend = await withBackend({ [`${REVIEWS}/a`]: review })
  const before = modules.currentUser
  modules.currentUser = { id: 'tester', role: 'admin' } as typeof modules.currentUser
  try {
    await QlclXemXet.loadAll()
    QlclXemXet.mo('a')
    // The signed copy arrives while the form is open, so the form itself does not yet know that
    // the record is closed.
    backend.documents.update(`${REVIEWS}/a`, { tepBienBan: [copy] })
    QlclXemXet.dat('ketLuan', 'mới')
    expect(await QlclXemXet.luu()).toBe(false)
    expect(document.body.textContent).toContain('đã được khóa bằng bản ký trên máy khác')
    expect(QlclXemXet.row?.ketLuan).toBe('mới') // what was typed stays, to be copied
    QlclXemXet.mo('a')
    expect(QlclXemXet.options.closed!(QlclXemXet.row!)).toBe(true)
    QlclXemXet.dong()
  } finally {
    modules.currentUser = before
  }
  const { db, deleteDoc, doc, updateDoc } = await import('#utils/db')
  const place = doc(db, REVIEWS, 'a')
  await expect(deleteDoc(place)).rejects.toThrow()
  await expect(updateDoc(place, { ketLuan: 'mới' })).rejects.toThrow()
  // Taking the copy away and changing the text in one write is refused as well. The copy has to go
  // first, by itself, and then the text may change; a tick in `buocTiep` passes even while the
  // copy is there.
  await expect(updateDoc(place, { ketLuan: 'mới', tepBienBan: [] })).rejects.toThrow()
  await updateDoc(place, { 'buocTiep.gui': { by: 'tester', byName: 'tester', at: new Date().toISOString() } })
  await updateDoc(place, { tepBienBan: [] })
  await updateDoc(place, { ketLuan: 'mới' })
  expect(backend.documents.get(`${REVIEWS}/a`)).toMatchObject({ ketLuan: 'mới', buocTiep: { gui: { by: 'tester' } } })
})

test('nobody types into a record that closes as soon as it is stored', async () => {
  await withBackend({ [`${SUPPLIERS}/a`]: stored })
  const before = modules.currentUser
  modules.currentUser = { id: 'tester', role: 'admin' } as typeof modules.currentUser
  try {
    await QlclNCC.loadAll()
    QlclNCC.mo('a')
    QlclNCC.dat('phamVi', 'Cân và quả cân')
    const { book } = QlclNCC.options
    // Taken before the spy is set, so that the record is really stored and the spy does not call
    // itself.
    const store = book.save
    const isVeiled = () => !!document.querySelector('.k-veil')
    const during: boolean[] = []
    vi.spyOn(book, 'save').mockImplementation((...args) => {
      // Looks at the moment when storing begins: the veil must lie over the page by then, and be
      // gone once `luu` has ended.
      during.push(isVeiled())
      return store(...args)
    })
    await QlclNCC.luu()
    expect([QlclNCC.row, during, isVeiled()]).toEqual([null, [true], false])
  } finally {
    vi.restoreAllMocks()
    modules.currentUser = before
  }
})
