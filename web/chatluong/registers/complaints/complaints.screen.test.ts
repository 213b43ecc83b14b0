/*
 * Runs the two registers through their public object `QlclKhieuNai` against a test backend, and
 * the pure rules directly. The first three tests fill the backend, pick a tab, load, and then
 * compare the stored documents with what was edited; changes made straight on `documents` play the
 * part of other people and systems. The tab and the signed-in user are module state shared by the
 * tests, so each of these tests picks its tab first and the user is put back at the end. The last
 * two tests need no backend and check numbering, independence, gaps and the wording on paper.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { drawNow } from '#components/screens'
import { type Complaint, COMPLAINTS, type NonconformingWork } from '#records/laboratory-registers'
import { ISO_NCRS, OLDER_NONCONFORMING } from '#records/shared-register'
import { today } from '#utils/dates'
import { db, doc, setDoc, updateDoc } from '#utils/db'
import { modules } from '#utils/modules'
import { QlclKhieuNai } from './complaints'
import { complaintLacks, decisionsOf, nextRecordNumber, notIndependent } from './core/complaints-rules'

/**
 * Held so that the user set for these tests can be put back when they are over.
 */
const before = modules.currentUser
beforeAll(() => void (modules.currentUser = { id: 'tester', role: 'admin' } as typeof modules.currentUser))
afterAll(() => void (modules.currentUser = before))

test('older records move into the shared register once; a save leaves what the management system wrote', async () => {
  const one = {
    so: 'KPH-2025-001',
    ngayPhatHien: '2025-04-02',
    moTa: 'Sai mẫu',
    mucDo: 'nang',
    trangThai: 'moi',
    createdBy: 'u',
  }
  // With 'a' this makes 231 older records to move, a number large enough that the move has to cope
  // with more than a handful of documents.
  const many = Object.fromEntries(
    Array.from({ length: 230 }, (_, at) => [`${OLDER_NONCONFORMING}/x${at}`, { ...one, so: `X${at}` }]),
  )
  // 'gone' already bears the mark of a moved record and must not come over again. 'other' belongs
  // to the management system: it stays in the shared register but must not show up among the
  // laboratory's works.
  const { documents } = await withBackend({
    ...many,
    [`${OLDER_NONCONFORMING}/a`]: one,
    [`${OLDER_NONCONFORMING}/gone`]: { ...one, migratedToIsoNCRs: true },
    [`${ISO_NCRS}/other`]: { domain: 'iso', ncrCode: 'NCR-1' },
  })
  QlclKhieuNai.doiTab('kp')
  await QlclKhieuNai.loadAll()
  // A function, so that each expectation reads the document as it is stored at that moment.
  const stored = () => documents.get(`${ISO_NCRS}/a`) as Record<string, unknown>
  // 230 + 1 rows are listed; the shared collection holds one more, 232, because of 'NCR-1'.
  expect(QlclKhieuNai.ds()).toHaveLength(231)
  expect(documents.list(ISO_NCRS)).toHaveLength(232)
  // The move adds the shared fields beside the record's own: 'nang' becomes 'major' and 'moi'
  // becomes 'open'. The first author is kept.
  expect(stored()).toMatchObject({ ncrCode: one.so, severity: 'major', clause: '7.10', status: 'open', createdBy: 'u' })

  // Written behind the register's back. After the save the due date, which the laboratory does not
  // keep, is still there, while `status` is 'open' again because it follows the record's
  // `trangThai`, still 'moi'.
  documents.update(`${ISO_NCRS}/a`, { verifyDueDate: '2026-01-01', status: 'verifying' })
  QlclKhieuNai.mo('a')
  QlclKhieuNai.dat('hanhDongTucThoi', 'Thử lại')
  expect(await QlclKhieuNai.luu()).toBe(true)
  expect(stored()).toMatchObject({ verifyDueDate: '2026-01-01', status: 'open', immediateAction: 'Thử lại' })

  // A colleague has closed it since this form was opened.
  QlclKhieuNai.mo('a')
  // Comes after `mo`, so the open form still holds the old status and description. Saving one
  // edited field must not put those old values back.
  documents.update(`${ISO_NCRS}/a`, { trangThai: 'dong', status: 'closed', moTa: 'Sai nhãn', description: 'Sai nhãn' })
  QlclKhieuNai.dat('nguyenNhan', 'Vội')
  expect(await QlclKhieuNai.luu()).toBe(true)
  expect(stored()).toMatchObject({ trangThai: 'dong', status: 'closed', description: 'Sai nhãn', nguyenNhan: 'Vội' })
  // Opens the record again and reloads, so that the attempt to close it below starts from an open
  // one.
  documents.update(`${ISO_NCRS}/a`, { trangThai: 'moi', status: 'open' })
  await QlclKhieuNai.loadAll()

  QlclKhieuNai.mo('a')
  QlclKhieuNai.dat('trangThai', 'dong')
  expect(await QlclKhieuNai.luu(true)).toBe(false) // much is missing
  QlclKhieuNai.dong()

  // The record had come from the older collection, so loading again must not bring it back from
  // there.
  documents.delete(`${ISO_NCRS}/a`) // by the management system
  await QlclKhieuNai.loadAll()
  expect(QlclKhieuNai.ds().some(({ id }) => id === 'a')).toBe(false)
})

// The form proposes 001 while the register is empty. The other complaint then takes 001 before the
// save, which has to move on to 002 and not overwrite or repeat it.
test('a number that somebody else took meanwhile is not given twice', async () => {
  const { documents } = await withBackend()
  QlclKhieuNai.doiTab('kn')
  await QlclKhieuNai.loadAll()
  QlclKhieuNai.mo()
  QlclKhieuNai.dat('noiDung', 'Giao chậm')
  const year = today().slice(0, 4)
  documents.commit([{ set: `${COMPLAINTS}/other`, data: { so: `KHN-${year}-001`, noiDung: 'Sai nhãn' } }])
  expect(await QlclKhieuNai.luu()).toBe(true)
  const numbers = documents.list<Complaint>(COMPLAINTS).map(({ data }) => data.so)
  expect(numbers.sort()).toEqual([`KHN-${year}-001`, `KHN-${year}-002`])
  // '2' and '002' count as the same number. The refusal comes from the write itself, as no form is
  // involved here.
  await expect(updateDoc(doc(db, COMPLAINTS, 'other'), { so: `KHN-${year}-2` })).rejects.toThrow('đã có người dùng')
  // One that was written without a network arrives later, under an id of its own.
  await setDoc(doc(db, COMPLAINTS, 'late'), { so: `KHN-${year}-002/PTN`, noiDung: 'Thiếu cân' })
  // The suffix does not make a number different: 002/PTN clashes with 002, so it is stored as 003
  // and keeps its suffix.
  expect(documents.get(`${COMPLAINTS}/late`)).toMatchObject({ so: `KHN-${year}-003/PTN` })
})

test('a complaint raises one corrective action', async () => {
  const complaint = { so: 'KHN-2026-001', noiDung: 'PRI thấp', thuocTrachNhiem: true, maHDKP: '', trangThai: 'moi' }
  const { documents } = await withBackend({ [`${COMPLAINTS}/a`]: complaint })
  // The register draws into the page, and the button is looked for there, so the containers must
  // exist first.
  document.body.innerHTML = '<div id="knPane"></div><div id="dialogs"></div>'
  QlclKhieuNai.doiTab('kn')
  await QlclKhieuNai.loadAll()
  // Goes the way of a user: open, draw, press. `drawNow` is needed before the search, or the
  // button might not be on the page yet. The number is written after the click returns, hence the
  // waiting.
  const raise = async () => {
    QlclKhieuNai.mo('a')
    drawNow()
    const button = [...document.querySelectorAll('button')].find((one) => one.textContent.includes('Lập phiếu HĐKP'))
    button!.click()
    await vi.waitFor(() => expect(documents.get<Complaint>(`${COMPLAINTS}/a`)?.maHDKP).toMatch(/^HĐKP-/))
    QlclKhieuNai.dong()
  }
  await raise()
  const [sheet, ...more] = documents.list(ISO_NCRS)
  expect(more).toEqual([])
  expect(sheet!.data).toMatchObject({ labKind: 'car', source: 'khieunai', sourceId: 'a', labStatus: 'open' })

  // The sheet exists but the complaint no longer names it. Pressing the button again must lead
  // back to that sheet, so the count stays at one.
  documents.update(`${COMPLAINTS}/a`, { maHDKP: '' }) // as if its number had not arrived
  await QlclKhieuNai.loadAll()
  await raise()
  expect(documents.list(ISO_NCRS)).toHaveLength(1)
})

test('numbers go on in their year; nobody looks into his own work', () => {
  const stored = ['KHN-2025-041', 'KHN-2026-007/PTN', 'KPH-2026-050'].map((so) => ({ so }))
  // Only numbers with the same prefix and year count: 007 leads to 008, and neither 041 of 2025
  // nor 050 of the other register matters. A year without numbers starts at 001.
  expect(nextRecordNumber('KHN', stored, 2026, '/PTN')).toBe('KHN-2026-008/PTN')
  expect(nextRecordNumber('KHN', stored, 2027)).toBe('KHN-2027-001')
  // ' Lan', 'LAN ' and 'Lan' are one person, as case and outer spaces are ignored. All three roles
  // clash here and the first message is about having done the work; with another performer, the
  // clash between investigator and approver remains.
  const one = { nguoiDieuTra: ' Lan', nguoiThucHien: 'LAN ', nguoiPheDuyet: 'Lan' } as Complaint
  expect(notIndependent(one)).toContain('đã thực hiện')
  expect(notIndependent({ ...one, nguoiThucHien: 'Hùng' })).toContain('phê duyệt')
  expect(notIndependent({ ...one, nguoiDieuTra: 'Mai' })).toBe('')
  // Outside the laboratory's responsibility, the day and the content are enough here to close. The
  // same record within its responsibility lacks four things more.
  const outside = { ngayNhan: '2026-01-02', noiDung: 'x', thuocTrachNhiem: false, trangThai: 'dong' } as Complaint
  expect(complaintLacks(outside)).toEqual([])
  expect(complaintLacks({ ...outside, thuocTrachNhiem: true })).toHaveLength(4)
})

test('papers recall nothing that was never released, and name no action that is not needed', () => {
  const work = { daPhatHanh: true, thuHoi: true, thongBaoKhachHang: null, canHDKP: true, maHDKP: 'HĐKP-2026-003' }
  // The values come in the order recall, notice, action. With `daPhatHanh` false the stored recall
  // is passed over, and with `canHDKP` false the stored number is not printed.
  const said = (more: object) => Object.values(decisionsOf({ ...work, ...more } as NonconformingWork))
  expect(said({})).toEqual(['Có', 'chưa kết luận', 'HĐKP-2026-003'])
  expect(said({ daPhatHanh: false, canHDKP: false })).toEqual(['—', '—', 'Không cần'])
})
