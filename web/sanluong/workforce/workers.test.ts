/*
 * Tests the register of workers from the reading of workbooks up to the merging of two people. The
 * first two tests call pure functions on made-up rows; the others start a backend from the shared
 * company records, act through the client's functions and look at the stored documents. What a
 * test writes is used by its later steps, so the order of statements inside a test matters.
 * Together they hold to three rules: a code belongs to one person, rights end at the team, and
 * records follow their worker.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { loadMaster } from '#sanluong/catalogs'
import { refill, WORKERS } from '#sanluong/page'
import { SanluongAssign } from '#sanluong/panels/assign'
import { setCurrentUser } from '#utils/current-user'
import { db, deleteDoc, doc, setDoc, updateDoc } from '#utils/db'
import { callFunction } from '#utils/server/functions'
import { codesAfter } from './core/worker-codes'
import { readFileRecords } from './core/file-sheet'
import { alreadyHere } from './core/incoming-workers'
import { dayOfCell, readWorkers } from './core/worker-sheet'
import { nextWorkerCode, freeWorkerCode, createWorkers, freeWorkerCodes, ownFormerCode } from './new-codes'

/**
 * Two people of the same name in two teams. CN00001 is named in every way the records know: as a
 * field, inside a document id, as the second tapper, and within a JSON text. CN00009 has a
 * weighing but no worker, so it is a code that is used without being registered.
 */
const company = {
  'cansanluong_doi/V': { ten_doi: 'Đội Veloa' },
  'cansanluong_doi/S': { ten_doi: 'Đội Sarvel' },
  'cansanluong_to/V2': { ten_to: 'Tổ 2', idphongban: 'V' },
  'cansanluong_workers/CN00001': { idnhanvien: 'CN00001', ten_nhanvien: 'An', idphongban: 'V', idbophan: 'V1' },
  'cansanluong_workers/CN00002': { idnhanvien: 'CN00002', ten_nhanvien: 'An', idphongban: 'S', idbophan: 'S1' },
  'cansanluong_phancao/p1': {
    idvc_phancao: 'P1',
    idnhanvien: 'CN00001',
    idphongban: 'V',
    idbophan: 'V1',
    ngay_hieuluc: '2026-01-01',
  },
  'cansanluong_weighings/w1': { ngay: '2026-11-02', idnhanvien: 'CN00001', nuoc: 10 },
  'cansanluong_weighings/w2': { ngay: '2026-11-02', idnhanvien: 'CN00002', idnhanvien_caochoang: 'CN00001' },
  'cansanluong_weighings/w3': { ngay: '2026-11-02', idnhanvien: 'CN00009' },
  'diemdanh_employees/nv_CN00001': { maNV: 'CN00001', name: 'An' },
  'diemdanh_checkins/c1': { employeeId: 'nv_CN00001', employeeCode: 'CN00001' },
  'cansanluong_kehoach/k1': {
    ngay: '2026-11-02',
    idnhanvien: 'CN00002',
    idnhanvien_caochoang: '[{"id": "CN00001","name":"An"}]',
  },
  'sanluong_nhansu/CN00001': { maNV: 'CN00001', idphongban: 'V', phongBan: 'Đội Veloa', boPhan: 'Tổ 1' },
  'sanluong_nhansu/CN00001/private/info': { maNV: 'CN00001', cccd: '001' },
  'sanluong_chamcong_thang/2026-11_CN00001': {
    thang: '2026-11',
    nam: 2026,
    idnhanvien: 'CN00001',
    cells: { 2: 'X', 3: 'N' },
  },
  'sanluong_chamcong_thang/2026-11_CN00002': {
    thang: '2026-11',
    nam: 2026,
    idnhanvien: 'CN00002',
    cells: { 2: 'N', 3: 'X' },
  },
}
/**
 * Turns a promise into 'ok' or its error code, so that a row of attempts can be compared as one
 * list. It never rejects.
 */
const outcome = (work: Promise<unknown>) =>
  work.then(
    () => 'ok',
    ({ code }: { code: string }) => code,
  )
const no = 'permission-denied'

test('codes go on behind the highest of their kind, and workbooks are read as people write them', () => {
  // Case and leading spaces do not matter, so ' ns00012' counts as 12 and the next are 13 and 14.
  // The code of another kind and the malformed NS1X have no say.
  expect(codesAfter(['NS00007', ' ns00012', 'NS3', 'CN00099', 'NS1X'], 'ns', 2)).toEqual(['NS00013', 'NS00014'])
  // A kind that is not known is numbered as NS, and the number grows a sixth digit after 99999
  // instead of starting over.
  expect(codesAfter(['NS99999'], 'unknown', 1)).toEqual(['NS100000'])
  // 45,000 is a spreadsheet's day number. Written dates are read day first, mixed separators and a
  // time behind the date are accepted, and a bare 12 is no date.
  const days = [45_000, '7/3/2021', '07-3/2021', '2021-03-07 08:00', 12, 'chưa rõ', ''].map(dayOfCell)
  expect(days).toEqual(['2023-03-15', '2021-03-07', '2021-03-07', '2021-03-07', '', '', ''])
  // The title above the heads is skipped. An empty starting day is taken from the trial column,
  // and the row without a name is dropped together with its department. The two departments left
  // give a note, and the first one stands.
  const table = readWorkers([
    ['DANH SÁCH CÔNG NHÂN MỚI'],
    ['', 'Họ và tên', 'Ngày sinh', 'Ngày vào làm', 'Thử việc từ', 'Phòng ban'],
    [1, ' Lê An ', '5/1/1990', '', 45_000, ''],
    [2, '', '', '', '', 'Đội ma'],
    [3, 'Võ Bình', '', '1/2/2026', 45_000, 'Đội Veloa'],
    [4, 'Võ Chi', '', '1/2/2026', 45_000, 'Đội Jalvo'],
  ])
  expect(table).toMatchObject({
    workers: [
      { ten: 'Lê An', ngaySinh: '1990-01-05', ngayVao: '2023-03-15' },
      { ten: 'Võ Bình', ngayVao: '2026-02-01' },
      { ten: 'Võ Chi' },
    ],
    department: 'Đội Veloa',
    section: '',
    notes: [expect.stringContaining('2 phòng ban')],
  })
})

test('lists of people are read as offices make them, and what could not be read is told with its row', () => {
  // The heads take two rows, as merged cells leave them: the second repeats the first, except that
  // the number's column has its own word there.
  const [head, below] = [
    ['STT', 'Họ và tên', '', 'Ngày, tháng, năm sinh', 'Mã nhân viên', 'CCCD'],
    ['STT', 'Họ và tên', '', 'Ngày, tháng, năm sinh', 'Mã nhân viên', 'Số'],
  ]
  // Counted from 1 as in the workbook, the people stand in rows 5, 6 and 8; row 7 is a total and
  // row 9 the line for signatures.
  const rows = [
    ['CÔNG TY CAO SU'],
    head,
    below,
    [1, 2, 3, 4, 5, 6],
    [1, 'Tống Văn', 'An', 33_000, 'CN1', 1_234_567_890],
    [2, 'Lê', 'Bình', '12/25/1990', 'CN2', 123_456_789],
    ['', 'Tổng cộng', '', 2, '', ''],
    [3, 'Tống Văn', 'An', '07/05/1990', '', ''],
    ['', 'Người lập biểu', '', 'Giám đốc', '', ''],
  ]
  const { workers, notes } = readWorkers(rows)
  // Day number 33,000 is 7 May 1990, so row 8 is the person of row 5 again and is taken once.
  // 12/25/1990 has no month 25 read day first, so that birthday stays empty.
  expect(workers).toMatchObject([
    { ten: 'Tống Văn An', ngaySinh: '1990-05-07' },
    { ten: 'Lê Bình', ngaySinh: '' },
  ])
  // The first number in each note is its row: 9 for the signatures, 6 for the unreadable birthday,
  // 8 for the repeated person. The total in row 7 is passed over without a note.
  expect(notes.map((note) => /\d+/.exec(note)?.[0])).toEqual(['9', '6', '8'])
  // The birthday is split into a column for men and one for women, so the column that is filled
  // also tells the sex. Both readers have to understand this.
  const bySex = [
    ['Mã NV', 'Họ và tên', 'Ngày sinh', 'Ngày sinh'],
    ['Mã NV', 'Họ và tên', 'Nam', 'Nữ'],
    ['CN1', 'Võ Bình', '5/1/1990', ''],
    ['CN2', 'Lê Thị Chi', '', '6/1/1991'],
  ]
  const days = ['1990-01-05', '1991-01-06']
  expect(readWorkers(bySex).workers.map(({ gt, ngaySinh }) => [gt, ngaySinh])).toEqual([
    ['Nam', days[0]],
    ['Nữ', days[1]],
  ])
  expect(readFileRecords(bySex)).toMatchObject([
    { gioiTinh: 'Nam', ngaySinh: days[0] },
    { gioiTinh: 'Nữ', ngaySinh: days[1] },
  ])
  const here = { idnhanvien: 'CN7', ten_nhanvien: 'Tống Văn An', ngay_sinh: '1990-05-07' }
  // The same name and birthday are enough; the code plays no part. Someone who left before the
  // given day is not counted as here, so a person who returns can be added.
  expect(alreadyHere(workers, 'V', [here], '2026-03-01')).toEqual([workers[0]])
  expect(alreadyHere(workers, 'V', [{ ...here, ngay_nghi_viec: '2026-02-01' }], '2026-03-01')).toEqual([])
  // Without a birthday the name still matches within a team. The row's own team J is used, not the
  // V given for rows that name none.
  const ofOther = { ten: 'Lê Bình', ngaySinh: '', ngayVao: '', idphongban: 'J' }
  const there = { idnhanvien: 'CN8', ten_nhanvien: 'Lê Bình', idphongban: 'J' }
  expect(alreadyHere([ofOther], 'V', [there], '2026-03-01')).toEqual([ofOther])

  const unread: string[] = []
  const files = readFileRecords(rows, unread)!
  // A card number of ten digits has lost its leading zeros in the sheet and is filled up to
  // twelve, while one of nine digits is left as it is. Rows without a code give no record.
  expect(files).toMatchObject([{ hoTen: 'Tống Văn An', cccd: '001234567890' }, { cccd: '123456789' }])
  expect(files[1]).not.toHaveProperty('ngaySinh') // what is stored stays
  // Row 8 is told for a different reason than above: here a row needs a code, and it has none.
  expect(unread.map((note) => /\d+/.exec(note)?.[0])).toEqual(['6', '8', '9'])
  // The appended row is the tenth, and its cn1 equals the CN1 of row 5 in another case. The whole
  // reading stops, since either row could be the right one.
  expect(() => readFileRecords([...rows, [4, 'Võ', 'Chi', '', 'cn1', '']])).toThrow('Dòng 5 và 10')
  expect(readFileRecords([...rows, ['', '', '', '', 'CN3', '']], unread)!.at(-1)).not.toHaveProperty('hoTen')
  // An error cell and a number in exponent form give no card number, as the digits are already
  // lost. Eleven digits get their zero back.
  const card = (cell: string) => readFileRecords([...rows, [4, 'Võ', 'Chi', '', 'CN3', cell]])!.at(-1)!.cccd
  expect(['#N/A', '7,9087E+10', '79087001234'].map(card)).toEqual([undefined, undefined, '079087001234'])
})

test('a new worker never lands on somebody, nor on what is left of somebody who is gone', async () => {
  // Two workers who will be deleted, each leaving something behind: CN00010 a private part with a
  // bank account, CN00011 an attendance record with a face.
  const backend = await withBackend({
    ...company,
    'cansanluong_workers/CN00010': { idnhanvien: 'CN00010', ten_nhanvien: 'Tâm', idphongban: 'V' },
    'cansanluong_workers/CN00011': { idnhanvien: 'CN00011', ten_nhanvien: 'Yên', idphongban: 'V' },
    'sanluong_nhansu/CN00010/private/info': { maNV: 'CN00010', soTaiKhoan: '007' },
    'diemdanh_employees/nv_CN00011': { maNV: 'CN00011', status: 'active', faceDescriptor: [1] },
  })
  for (const code of ['CN00010', 'CN00011']) await deleteDoc(doc(db, 'cansanluong_workers', code))
  await loadMaster()
  // The first answer comes from the page alone, the others ask the backend. A wished code that is
  // free is granted in capitals.
  expect([nextWorkerCode('cn'), await freeWorkerCode('cn'), await freeWorkerCode('cn', 'cn00012')]).toEqual([
    'CN00003',
    'CN00003',
    'CN00012',
  ])
  // Each is taken in another way: by a worker, by a weighing alone, by a private part left over,
  // by an attendance record left over. The wish is then passed over for the first free code.
  for (const taken of ['CN00001', 'CN00009', 'CN00010', 'CN00011'])
    expect(await freeWorkerCode('cn', taken), taken).toBe('CN00003')
  // Only the six codes CN00003 to CN00008 are free in front of CN00009, so seven in a row start
  // behind the highest, at CN00012.
  expect(await freeWorkerCodes('cn', 7)).toEqual(codesAfter(['CN00011'], 'cn', 7))
  await expect(freeWorkerCodes('cn', 1e9), 'it would hold everybody up').rejects.toThrow('5000')
  // Polled, because the attendance record is marked as a consequence of the deletion and not by
  // the deleting call itself.
  await expect.poll(() => backend.documents.get('diemdanh_employees/nv_CN00011')?.status).toBe('deleted')
  refill(WORKERS, []) // a page that does not know of others
  const mine = { idnhanvien: 'CN00002', ten_nhanvien: 'Somebody else' }
  // With WORKERS emptied the page cannot notice that CN00002 exists, so the refusal has to come
  // from the backend. CN00003 is free afterwards, which shows that the batch is written as a whole
  // or not at all.
  await expect(createWorkers([{ idnhanvien: 'CN00003' }, mine])).rejects.toThrow('CN00002')
  expect(await freeWorkerCode('cn')).toBe('CN00003')
})

test('whoever keeps the workers of a team adds and moves them there, and nowhere else', async () => {
  // An ordinary user whose grant covers team V alone, without personal data.
  const grants = { hr: { scope: ['V'], pii: false } }
  // Three files without a worker or of another team are added: two belong to S and one names no
  // team. They serve below as codes that must not be taken over.
  const backend = await withBackend(
    {
      ...company,
      'sanluong_nhansu/CN00002': { idphongban: 'S' },
      'sanluong_nhansu/CN00003': { idphongban: 'S' },
      'sanluong_nhansu/CN00004': { idphongban: '' },
      'sanluong_config/hr_access': { grants },
    },
    { as: { uid: 'hr', role: 'user' } },
  )
  const worker = (id: string) => doc(db, 'cansanluong_workers', id)
  const person = (idphongban: string, more = {}) => ({
    idnhanvien: 'CN00005',
    ten_nhanvien: 'Mới',
    idphongban,
    ...more,
  })
  // Evaluated one after the other: CN00006 is created by the fourth attempt and used by later
  // ones. A worker without a team is accepted only with the department's text beside it. Errors of
  // server functions carry a prefix, which is cut off so that all refusals read alike.
  expect(
    [
      await outcome(setDoc(worker('CN00005'), person('S'))),
      await outcome(setDoc(worker('CN00005'), person(''))),
      await outcome(setDoc(worker('CN00005'), person('', { phongBanHS: 'Phòng Kỹ thuật' }))),
      await outcome(createWorkers([{ ...person('V'), idnhanvien: 'CN00006' }])),
      await outcome(updateDoc(worker('CN00001'), { idphongban: 'S' })),
      await outcome(updateDoc(worker('CN00001'), { la_archived: true })),
      await outcome(updateDoc(worker('CN00001'), { idnhanvien: 'CN00007' })),
      await outcome(updateDoc(doc(db, 'cansanluong_phancao/p1'), { idnhanvien: 'CN00006' })),
      await outcome(deleteDoc(worker('CN00006'))),
      await outcome(callFunction('recodeWorker', { id: 'CN00002', code: 'NS00001', kind: 'ns' })),
      await outcome(callFunction('mergeWorkers', { keep: 'CN00001', drop: 'CN00002' })),
    ].map((one) => one.replace('functions/', '')),
  ).toEqual([no, no, 'ok', 'ok', no, no, no, no, no, no, no])
  // A code is one worker's: nobody takes another team's kilograms and files by naming it.
  const taken = (id: string, idnhanvien: string) => outcome(setDoc(worker(id), person('V', { idnhanvien })))
  // The document ids are new and the team is the person's own, so only the code inside can be the
  // ground for refusing. A file that names no team protects its code as well.
  expect([await taken('X', 'CN00002'), await taken('Y', 'CN00003'), await taken('Z', 'CN00004')]).toEqual([no, no, no])
  // Recoding the person's own worker is allowed as such; here the new code fails because a file
  // already bears it.
  const recoded = (code: string) => outcome(callFunction('recodeWorker', { id: 'CN00001', code, kind: 'cn' }))
  expect([await recoded('CN00003'), await recoded('CN00004')]).toEqual(Array(2).fill('functions/already-exists'))
  backend.documents.set('cansanluong_workers/X', person('V', { idnhanvien: 'CN00002' })) // older catalogs hold such
  // The second worker under CN00002 is in V, yet the file stays with S: a shared code must not
  // pull it into another team's hands.
  expect(backend.documents.get('sanluong_nhansu/CN00002')).toMatchObject({ idphongban: 'S' })
  // A code that two workers share cannot be recoded, since its records could not be told apart.
  expect(await outcome(callFunction('recodeWorker', { id: 'X', code: 'CN00077', kind: 'cn' }))).toBe(
    'functions/failed-precondition',
  )
  const move = {
    idnhanvien: 'CN00001',
    loai: 'to',
    tuDoi: 'V',
    tuTo: 'V1',
    denDoi: 'V',
    denTo: 'V2',
    ngayHieuLuc: '2026-11-10',
  }
  // The move stays within team V, from section V1 to V2. His one panel is closed and freed.
  expect(await SanluongAssign.transferWorker(move as never)).toEqual({ closedCount: 1, freedPhanCao: 1 })
  expect(backend.documents.get('cansanluong_workers/CN00001')).toMatchObject({ idbophan: 'V2' })
  // The file follows its worker, so that it stays in the right hands.
  expect(backend.documents.get('sanluong_nhansu/CN00001')).toMatchObject({
    idphongban: 'V',
    idbophan: 'V2',
    boPhan: 'Tổ 2',
  })
  // The panel that this freed comes back with him, and goes to nobody else.
  const given = (idnhanvien: string) =>
    outcome(updateDoc(doc(db, 'cansanluong_phancao/p1'), { idnhanvien, trongChoPhan: false }))
  // CN00006 is in the same team, so the right to the team alone does not permit handing over a
  // freed panel by a direct update.
  expect(await given('CN00006')).toBe(no)
  // The way back, with takeBack set, gives him the freed panel again.
  await SanluongAssign.transferWorker({ ...move, tuTo: 'V2', denTo: 'V1', takeBack: true } as never)
  expect(backend.documents.get('cansanluong_phancao/p1')).toMatchObject({ idnhanvien: 'CN00001' })
})

test('everything that names a code follows it to the new one, and two codes of one person become one', async () => {
  const backend = await withBackend({ ...company, 'categoryPersonnel/an': { hoTen: 'An', employeeCode: 'CN00001' } })
  setCurrentUser('tester', { role: 'admin' })
  const get = (path: string) => backend.documents.get(path)
  // The new code is sent in small letters, and the records below bear it in capitals.
  const counts = await callFunction('recodeWorker', { id: 'CN00001', code: 'ns00001', kind: 'ns' })
  // The two weighings are w1, his own, and w2, where he is the second tapper. The weighing of
  // CN00009 stays out of the count.
  expect(counts).toEqual({ weighings: 2, plans: 1, panels: 1, assignments: 0, others: 5 })
  expect(get('categoryPersonnel/an')?.employeeCode).toBe('NS00001')
  expect(get('cansanluong_workers/CN00001')).toBeNull()
  expect(get('cansanluong_workers/NS00001')).toMatchObject({ idnhanvien: 'NS00001', loai_cn: 'ns', ten_nhanvien: 'An' })
  // The JSON text is parsed and written anew, which is why the space after "id": is gone.
  expect(get('cansanluong_kehoach/k1')?.idnhanvien_caochoang).toBe('[{"id":"NS00001","name":"An"}]')
  // The private part is a document below the file and has to be moved by itself; the old copy must
  // not remain.
  expect(get('sanluong_nhansu/NS00001/private/info')).toEqual({ maNV: 'NS00001', cccd: '001' })
  expect(get('sanluong_nhansu/CN00001/private/info')).toBeNull()
  expect(get('diemdanh_employees/nv_NS00001')).toEqual({ maNV: 'NS00001', name: 'An' })
  expect(get('diemdanh_employees/nv_CN00001')).toBeNull()
  expect(get('diemdanh_checkins/c1')).toMatchObject({ employeeId: 'nv_NS00001', employeeCode: 'NS00001' })
  // CN00009 has no worker, but one weighing is enough to make it unavailable.
  await expect(callFunction('recodeWorker', { id: 'CN00002', code: 'CN00009', kind: 'cn' })).rejects.toThrow(
    'vừa được dùng',
  )

  // A station that still has the old code sends a weighing of before; nobody else gets that code.
  backend.documents.set('cansanluong_weighings/late', { ngay: '2026-11-02', idnhanvien: 'CN00001', nuoc: 5 })
  // The old code is replaced as the record arrives, so late senders need not know of the change.
  // The next step shows the same for an update made by a client.
  expect(get('cansanluong_weighings/late')?.idnhanvien).toBe('NS00001')
  await updateDoc(doc(db, 'cansanluong_phancao/p1'), { idnhanvien: 'CN00001' })
  expect(get('cansanluong_phancao/p1')?.idnhanvien).toBe('NS00001')
  // Refused even to an admin, because a new person under the old code would have records
  // redirected to somebody else.
  expect(await outcome(setDoc(doc(db, 'cansanluong_workers/CN00001'), { idnhanvien: 'CN00001' }))).toBe(no)

  // It is this person's still, when the change was a mistake.
  expect([await ownFormerCode('NS00001', 'cn'), await ownFormerCode('NS00001', 'tm')]).toEqual(['CN00001', undefined])
  // Changed back and forth again: the late weighing, which was never sent under NS00001, has to
  // follow each time.
  await callFunction('recodeWorker', { id: 'NS00001', code: 'CN00001', kind: 'cn' })
  expect(get('cansanluong_weighings/late')?.idnhanvien).toBe('CN00001')
  await callFunction('recodeWorker', { id: 'CN00001', code: 'NS00001', kind: 'ns' })

  await callFunction('mergeWorkers', { keep: 'CN00002', drop: 'NS00001' })
  // One field names the first code and the other the second. Both have to end at CN00002, so
  // CN00001 is followed through NS00001 to the worker who was kept.
  const again = { ngay: '2026-11-03', idnhanvien: 'CN00001', idnhanvien_caochoang: '[{"id":"NS00001"}]' }
  backend.documents.set('cansanluong_kehoach/late', again)
  expect(get('cansanluong_kehoach/late')).toMatchObject({
    idnhanvien: 'CN00002',
    idnhanvien_caochoang: '[{"id":"CN00002"}]',
  })
  // Unlike recoding, a merge keeps the dropped worker's document, archived and with the reason.
  expect(get('cansanluong_workers/NS00001')).toMatchObject({ la_archived: true, archiveReason: 'Gộp vào CN00002' })
  expect([get('cansanluong_weighings/w1')?.idnhanvien, get('cansanluong_phancao/p1')?.idnhanvien]).toEqual([
    'CN00002',
    'CN00002',
  ])
  // Each code has a worked day, X, where the other has an absence, N. The worked day wins on both,
  // which gives 2 days worked and 0 absent, and one sheet is left for the month.
  expect(get('sanluong_chamcong_thang/2026-11_CN00002')).toMatchObject({ cells: { 2: 'X', 3: 'X' }, cong: 2, nghi: 0 })
  expect(backend.documents.list('sanluong_chamcong_thang')).toHaveLength(1)
})

test('who came back under another code works on when the two become one, also under the code that had left', async () => {
  // CN00001 has left, and both the worker and the personnel file say so; the merge has to keep the
  // two in agreement.
  const { documents } = await withBackend({
    ...company,
    'cansanluong_workers/CN00001': { ...company['cansanluong_workers/CN00001'], ngay_nghi_viec: '2026-06-30' },
    'sanluong_nhansu/CN00001': { maNV: 'CN00001', idphongban: 'V', ngayNghi: '2026-06-30' },
  })
  setCurrentUser('tester', { role: 'admin' })
  // Puts CN00003 into the register anew and merges it into CN00001, returning the kept worker and
  // file. CN00001 carries over from one call to the next, so the case that changes it comes last.
  const merged = async (drop: object) => {
    documents.set('cansanluong_workers/CN00003', {
      idnhanvien: 'CN00003',
      ten_nhanvien: 'An',
      idphongban: 'S',
      ...drop,
    })
    await callFunction('mergeWorkers', { keep: 'CN00001', drop: 'CN00003' })
    return [documents.get('cansanluong_workers/CN00001'), documents.get('sanluong_nhansu/CN00001')]
  }
  const gone = { idphongban: 'V' }
  // Twice in the register by mistake: he has left all the same.
  expect(await merged({})).toMatchObject([
    { ...gone, ngay_nghi_viec: '2026-06-30' },
    { ...gone, ngayNghi: '2026-06-30' },
  ])
  const back = { idphongban: 'S', idbophan: 'S1' }
  // Starting on 1 September, after the leaving day of 30 June, means a return. The kept code takes
  // over the new team and section, and the leaving day is emptied in both records.
  expect(await merged({ ...back, ngay_vao_lam: '2026-09-01' })).toMatchObject([
    { ...back, ngay_nghi_viec: '' },
    { ...back, ngayNghi: '' },
  ])
})
