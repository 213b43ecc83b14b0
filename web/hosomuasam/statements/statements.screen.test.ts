/*
 * Plays the payment statements through the real pane against a test backend: each test stores
 * records, opens or lists them, and then reads both the stored documents and the text on the
 * screen. The helper begin fills the backend and signs in one user, text reads the page with its
 * white space collapsed, and press waits for a button and clicks it. The open statement and the
 * page state are shared by the whole module, so a test starts with what the one before left open
 * unless it closes it.
 */
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { printedVoucher } from '#backend/hosomuasam/functions/printed-vouchers'
import { scriptAnswers } from '#backend/outside/ai'
import { withBackend } from '#backend/testing'
import { drawNow, show } from '#components/screens'
import { checkInvoices } from '#hosomuasam/core/independence'
import { goiMoi } from '#hosomuasam/core/package'
import { loadIndex } from '#hosomuasam/packages/lists'
import { moGoi } from '#hosomuasam/packages/open-package'
import { packageDraft, page } from '#hosomuasam/page'
import type { Statement } from '#records/payment-statements'
import { addDays, today, weekdayNumber } from '#utils/dates'
import { ref, storage, uploadBytes } from '#utils/server/files'
import { callFunction } from '#utils/server/functions'
import { publish } from '#utils/modules'
import { bangKeMoi } from './core/statement'
import { newStatementLine } from './core/vouchers'
import { chuyenSangBangKe } from './from-package'
import { loadStatementList } from './list'
import { docChungTuBk } from './read-vouchers'
import { statementPage, henLuuBk, luuBk, moBangKe, statementDraft } from './statements'
import { statementsPane } from './view'

// What is still to be saved must not meet the records of other tests.
afterAll(() => {
  packageDraft.close()
  statementDraft.close()
  page.people = people
})
// Else they are read behind the screen, and arrive while another test has its own.
const people = page.people
// Set while the module loads, after the earlier value was put aside; afterAll puts that one back.
page.people = [{ id: 'an', ten: 'Lê Thị An', xh: 'Bà', positions: [] }]

const low = { uid: 'an', role: 'user', department: 'kh' } as const
const owner = { tao_boi: 'an', sua_boi: 'an', _ver: 1 }
const payer = { ten: 'Lê Thị An', the4: '4242', tk: '', nh: '' }
const text = () => document.body.textContent!.replace(/\s+/g, ' ')
/**
 * Retries until the button exists, since dialogs appear only after awaited work. The search runs
 * from the end of the document, so a button in a dialog wins over one with the same label in the
 * pane. The label must match as a whole: “Tải lại” does not hit “↻ Tải lại bản mới”.
 */
const press = (label: string) =>
  vi.waitFor(() => {
    const button = [...document.querySelectorAll('button')].reverse().find((one) => one.textContent?.trim() === label)
    expect(button, label).toBeTruthy()
    button!.click()
  })

/**
 * Each record starts as a new statement of 2026-08 with one payer, owned by the user an at version
 * 1. What the test gives is spread last and so can replace any of this, the owner included.
 * Documents in more are stored as they are, without these defaults.
 */
async function begin(statements: Record<string, Partial<Statement>>, more = {}) {
  const rows = Object.entries(statements).map(([id, statement]) => [
    `hsms_bang_ke/${id}`,
    { ...bangKeMoi('2026-08'), nguoi: [payer], ...owner, ...statement },
  ])
  const access = { 'appPermissions/hosomuasam_department_access': { departments: ['kh'] } }
  const { documents } = await withBackend({ ...access, ...Object.fromEntries(rows), ...more }, { as: low })
  publish({ currentUser: { ...low, id: 'an', hoTen: 'Lê Thị An' } })
  return documents
}

beforeEach(() => {
  // New, empty containers for every test, so no toast or dialog of the test before can satisfy a
  // search for text.
  document.body.innerHTML = '<div id="chinh"></div><div id="dialogs"></div><div id="toasts"></div>'
  show('chinh', statementsPane)
  vi.spyOn(console, 'error').mockImplementation(() => {})
})

/** The reader of papers draws no pages here: it gets their text. */
scriptAnswers('hosomuasam', ({ files = [] }) => {
  // The uploaded bytes are plain text here, and printedVoucher turns them into voucher data. When
  // no file yields any, the answer is undefined, which stands for papers that cannot be read.
  const chung_tu = files.flatMap(({ base64 }) => printedVoucher(Buffer.from(base64, 'base64').toString()) ?? [])
  return chung_tu.length ? JSON.stringify({ chung_tu }) : undefined
})
const voucher = (name: string, lines: string[]) => new File([lines.join('\n')], name, { type: 'application/pdf' })

/**
 * A week back lies safely in the past, and a day whose weekday number is 0 is moved back by one,
 * so that a bank rate can be expected for it.
 */
const workday = () => {
  const day = addDays(today(), -7)
  return weekdayNumber(day) ? day : addDays(day, -1)
}

test('vouchers become lines with the bank’s rate; a receipt joins its invoice, and nothing is read twice', async () => {
  const documents = await begin({ a: {}, b: {} })
  await moBangKe('a')
  // Turns the order of the date round for the printed paper: 2026-08-05 becomes 05/08/2026.
  const paid = workday().split('-').reverse().join('/')
  const invoice = voucher('receipt.pdf', ['Invoice number: INV-7', 'From: Cloud', `Invoice date: ${paid}`, 'Total: $20.00']) // prettier-ignore
  await docChungTuBk([invoice, invoice])
  // The same file was handed over twice in one go. toMatchObject compares the length of arrays
  // too, so a second line would fail here.
  expect(documents.get<Statement>('hsms_bang_ke/a')?.dong).toMatchObject([
    { so_hd: 'INV-7', so_tien: 20, tien_te: 'USD' },
  ])
  await docChungTuBk([invoice])
  expect(text()).toContain('1 file này đã có trong bảng kê — không đọc lại')
  // Another month's paper of the same name and size.
  const receipt = voucher('receipt.pdf', ['Receipt number: 99', `Date paid: ${paid}`, 'Total: $20.00', 'Card: 4242'])
  // Carries no invoice number, yet must end up in the line of INV-7, which has the same amount in
  // dollars; the next check expects one line with both numbers and the payer whose card ends in
  // 4242.
  await docChungTuBk([receipt])
  await luuBk()
  const stored = documents.get<Statement>('hsms_bang_ke/a')!
  expect(stored.dong).toMatchObject([{ so_hd: 'INV-7', so_bn: '99', nguoi: 'Lê Thị An', ty_gia: expect.any(Number) }])
  expect(stored.tep.map(({ ten }) => ten)).toEqual(['receipt.pdf', 'receipt.pdf'])
  expect(text()).toContain('✓ khớp VCB')
  // A receipt may name its invoice, which is there already.
  const named = ['Invoice number: INV-8', 'Total: 500.000 VND']
  await docChungTuBk([voucher('8.pdf', named)])
  await docChungTuBk([voucher('9.pdf', [...named, 'Receipt number: 100', `Date paid: ${paid}`])])
  expect(statementPage.statement!.dong).toMatchObject([
    { so_hd: 'INV-7' },
    { so_hd: 'INV-8', so_bn: '100', ngay_tt: workday() },
  ])
  // A scan that the AI cannot read is filed all the same.
  const filed = docChungTuBk([voucher('scan.pdf', ['▒▒▒'])])
  // The reading is not awaited before this press, because it goes on only once the person has
  // answered; awaiting it first would hang the test.
  await press('📁 Chỉ lưu file')
  await filed
  expect([statementPage.statement!.dong.length, statementPage.statement!.tep.at(-1)?.ten]).toEqual([2, 'scan.pdf'])
})

test('opened: repeated lines and files go, equal names with other content stay', async () => {
  const line = { ...newStatementLine(), so_hd: 'A1', so_tien: 5 }
  const file = (path: string) => ({ ten: 'receipt.pdf', co: 3, luc: '', path: `hsmsbk/a/${path}` })
  // All three files look alike by name and size. Files 1 and 3 hold “abc” and file 2 holds “xyz”,
  // so by checksum only the third is a repeat, and 1 and 2 stay.
  const documents = await begin({ a: { dong: [line, line], tep: ['1', '2', '3'].map(file) } })
  for (const [path, content] of Object.entries({ 1: 'abc', 2: 'xyz', 3: 'abc' }))
    await uploadBytes(ref(storage, `hsmsbk/a/${path}`), new TextEncoder().encode(content))
  await moBangKe('a')
  const stored = documents.get<Statement>('hsms_bang_ke/a')!
  expect([stored.dong.length, stored.tep.map(({ path }) => path.at(-1))]).toEqual([1, ['1', '2']])
  // The message is shown by a timer 300 ms after the tidying, so it has to be waited for.
  await vi.waitFor(() => expect(text()).toContain('Đã dọn 1 file trùng, 1 dòng trùng do đọc lại nhiều lần'))
})

test('two people in one statement: the later one is told and stays with what was typed', async () => {
  const documents = await begin({ a: {}, b: {} })
  await moBangKe('a')
  // Raises the stored version to 2 behind the screen while the open draft still rests on an older
  // one, which makes the next save a conflict.
  documents.set('hsms_bang_ke/a', { ...documents.get('hsms_bang_ke/a')!, _ver: 2, ten: 'mới' })
  statementPage.statement!.ten = 'của tôi'
  henLuuBk()
  expect(await luuBk()).toBe(false)
  expect(text()).toContain('Không lưu được bảng kê: Bảng kê vừa được sửa ở nơi khác — tải lại trang')
  // Opening b first tries to save a, fails again and asks. The promise is therefore kept and
  // awaited only after the answer has been pressed.
  const leaving = moBangKe('b')
  await press('Ở lại bảng kê này')
  await leaving
  expect([statementPage.statementId, statementPage.statement!.ten, documents.get('hsms_bang_ke/a')?.ten]).toEqual([
    'a',
    'của tôi',
    'mới',
  ])
  // Draws at once, so that the reload button, shown only in the conflict state, is on the page.
  drawNow()
  await press('↻ Tải lại bản mới')
  await press('Tải lại')
  await vi.waitFor(() => expect(statementPage.statement!.ten).toBe('mới'))
})

test('who went on with a statement on the telephone goes on at the desk where he left off there', async () => {
  const documents = await begin({ a: { ten: 'Tháng 12' } })
  await moBangKe('a')
  // Opening may have tidied the record and left a change waiting. Saving it first settles the
  // version counted from below, and a draft with unsaved changes would not be replaced by the
  // newer record.
  await luuBk()
  documents.update('hsms_bang_ke/a', { ten: 'Tháng 12, sửa trên điện thoại', _ver: statementDraft.version + 1 })
  document.dispatchEvent(new Event('visibilitychange'))
  await vi.waitFor(() => expect(statementPage.statement!.ten).toBe('Tháng 12, sửa trên điện thoại'))
  statementPage.statement!.ten = 'Tháng 12/2026'
  henLuuBk()
  // Succeeds only because the draft took over the newer version along with its text; with the old
  // version number this save would be refused.
  expect(await luuBk()).toBe(true)
})

test('a payer named like another one by a slip does not get his lines paid to that one’s account', async () => {
  const line = { ...newStatementLine(), so_tien: 5, tien_te: 'VND' }
  // The two names differ in a single accent, An and Ân, and each payer gets one line.
  const nguoi = [payer, { ...payer, ten: 'Lê Thị Ân', the4: '2222', tk: '2' }]
  await begin({ a: { nguoi, dong: nguoi.map(({ ten }, at) => ({ ...line, ncc: `${at}`, nguoi: ten })) } })
  await moBangKe('a')
  drawNow()
  const field = document.querySelector<HTMLInputElement>('[data-bk="nguoi.1.ten"]')!
  field.value = payer.ten
  field.dispatchEvent(new Event('change', { bubbles: true }))
  // The change is refused and the field shows the old name again. Had it been accepted, both
  // payers would share one name, and lines find their payer by name alone.
  expect(field.value).toBe('Lê Thị Ân')
  expect(statementPage.statement!.dong.map((one) => one.nguoi)).toEqual([payer.ten, 'Lê Thị Ân'])
})

test('an invoice that a colleague pays, too, is told to both, whether with a statement or a package', async () => {
  const line = { ...newStatementLine(), so_tien: 5, tien_te: 'VND', nguoi: payer.ten }
  const documents = await begin({
    a: { ten: 'Của An', dong: [{ ...line, ncc: 'Google Cloud EMEA', so_hd: 'GC-1001' }] },
  })
  const theirs = { ...bangKeMoi('2026-08'), ten: 'Của Bình', tao_boi: 'binh', tao_boi_ten: 'Bình' }
  // The same invoice in another spelling: gc1001 for GC-1001, and the supplier without EMEA. Both
  // must still be recognised as one.
  documents.set('hsms_bang_ke/b', { ...theirs, dong: [{ ...line, ncc: 'Google Cloud', so_hd: 'gc1001' }] })
  await moBangKe('a')
  // Reads the index again and waits for it, since the colleague's statement is found through
  // page.packageIndex.
  await loadIndex(0)
  drawNow()
  expect(text()).toContain('hoá đơn GC-1001 đã có ở bảng kê “Của Bình” (Bình)')
  const { ncc } = goiMoi(undefined)
  const bought = (ten: string) => ({ ncc: { ...ncc, ten }, hoa_don: { so: 'GC1001', kyhieu: '', ngay: '' } })
  expect(checkInvoices(bought('CÔNG TY TNHH GOOGLE CLOUD'), 'x', page.packageIndex)[0]?.noi).toContain(
    'bảng kê “Của Bình” (Bình)',
  )
  // An equal number from an unrelated supplier is no repeat: the number alone does not decide.
  expect(checkInvoices(bought('CÔNG TY TNHH BƠM VIỆT'), 'x', page.packageIndex)).toEqual([])
})

test('a periodic payment that began as a package takes its files along, and the package goes', async () => {
  const paper = voucher('Invoice 1.pdf', ['Invoice number: INV-1', 'From: Cloud', 'Total: 500.000 VND'])
  // Both entries point to the same stored path, so the statement is expected to take over one
  // file, not two.
  const tep_bg = ['x', 'x'].map((path) => ({ ten: paper.name, path: `hsms/g/${path}`, co: 1, kieu: '', cot: ['0'], luc: '', boi: '' })) // prettier-ignore
  const pack = {
    ...goiMoi(undefined, 'an', '2026-08-01'),
    ...owner,
    ten_goi: 'Thanh toán phí cloud tháng 8/2026',
    tep_bg,
  }
  const documents = await begin({}, { 'hsms_goi/g': pack })
  await uploadBytes(ref(storage, 'hsms/g/x'), await paper.arrayBuffer())
  await moGoi('g')
  await chuyenSangBangKe(document.createElement('button'))
  expect(statementPage.statement).toMatchObject({
    thang: '2026-08',
    ten: pack.ten_goi,
    dong: [{ so_hd: 'INV-1', so_tien: 500_000 }],
  })
  expect(documents.get<Statement>(`hsms_bang_ke/${statementPage.statementId}`)?.tep).toHaveLength(1)
  await press('Xoá gói lập nhầm')
  // The package is only marked as deleted, and its version goes from 1 to 2 like with any other
  // save.
  await vi.waitFor(() => expect(documents.get('hsms_goi/g')).toMatchObject({ da_xoa: true, _ver: 2 }))
  await vi.waitFor(() => expect([page.package, page.pane]).toEqual([null, 'statements']))
})

test('only one’s own statements are listed, and a failed list is no empty one', async () => {
  // With a statement still open from an earlier test the pane would draw that one instead of the
  // list.
  statementDraft.close()
  const older = { thang: '2025-08', tao_boi: 'an' } // stored before statements had names and lines
  // Record b belongs to somebody else and must not be listed. Record c bypasses the defaults of
  // begin and so has neither name nor lines; its title must come from its month.
  await begin({ a: {}, b: { tao_boi: 'binh' } }, { 'hsms_bang_ke/c': older })
  await loadStatementList()
  drawNow()
  expect(statementPage.statements?.map(({ id }) => id)).toEqual(['a', 'c'])
  expect(text()).toContain('Bảng kê tháng 08/2025')
  // Replaces the backend by one without the access record and signs in a user without a
  // department, so the reading that follows is refused. The text for an empty list must not appear
  // then, or a refusal would look like having no statements.
  await withBackend({}, { as: { uid: 'an', role: 'user' } }) // no right any more
  await loadStatementList()
  expect(text()).not.toContain('Chưa có bộ hồ sơ')
  await expect(callFunction('tyGia', { ngay: ['2026-08-05'], tien_te: 'USD' })).rejects.toThrow()
})
