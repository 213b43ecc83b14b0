/*
 * Plays one long working session of a clerk against the test backend: files are dropped in, read,
 * corrected, accepted or discarded, and the stored orders are checked after each step. No real
 * reading takes place, because each file's bytes are the answer that the scripted AI hands back.
 * The steps build on each other: letters only grows, a discarded letter keeps its place, and the
 * numbers 0 to 9 in the calls are positions in the order of dropping. Orders, products and letter
 * numbers left by one step are the setting of the next, so steps cannot be moved or removed
 * singly.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import '#backend/vpp/functions/supply-letters'
import { scriptAnswers } from '#backend/outside/ai'
import { type Person, withBackend } from '#backend/testing'
import { drawNow, show } from '#components/screens'
import type { SupplyOrder } from '#records/supplies'
import { setCurrentUser } from '#utils/current-user'
import { forgetPersonnelData } from '#vpp/people'
import { loadProducts, productsRead } from '#vpp/products/products'
import { sessionsRead } from '#vpp/sessions/sessions'
import { vbXacNhan } from './accept'
import { vbThemSP } from './add-product'
import {
  isReady,
  letters,
  themTep,
  vbBo,
  vbBoDong,
  vbDon,
  vbDonVi,
  setReading,
  vbNgoai,
  enterByHand,
  vbSL,
  setLineName,
  addLetterLine,
  waiting,
} from './batch'
import { open, view } from './tab'

/**
 * A waiting order with two reams of paper. The fields in more come last and replace the defaults,
 * and itemCount is the sum of the quantities, not the number of lines.
 */
const order = (requesterId: string, department: string, maDK: string, more: Partial<SupplyOrder> = {}) => ({
  requesterId,
  requesterName: requesterId,
  department,
  maDK,
  sessionId: 's',
  status: 'Chờ ký eOffice',
  items: [{ productId: 'giay', name: 'Giấy A4', unit: 'Ram', quantity: 2 }],
  itemCount: 2,
  createdAt: new Date(),
  ...more,
})
/**
 * The date in Vietnam, whatever the zone of the machine, written day first as docNgayVN reads it.
 */
const today = new Date().toLocaleDateString('vi-VN', { timeZone: 'Asia/Ho_Chi_Minh' })
/**
 * Two papers with equal contents have equal bytes even under different names, which the duplicate
 * checks below depend on. Fields in read replace the defaults, so a letter is approved, dated
 * today and numbered 7/ĐN unless it says otherwise.
 */
const paper = (name: string, read: object) => {
  const answer = { co_duyet_lanh_dao: true, ngay_van_ban: today, so_van_ban: '7/ĐN', ...read }
  return new File([JSON.stringify(answer)], name, { type: 'application/pdf' })
}
/**
 * The unit is Cái even for paper, which the orders count in Ram; the note about differing units
 * further down comes from this.
 */
const line = (ten_hang: string, so_luong: unknown) => ({ ten_hang, dvt: 'Cái', so_luong })

test('a signed letter moves its order on, once, with the lines that were signed', async () => {
  document.body.innerHTML = '<div id="page"></div><div id="dialogs"></div><div id="toasts"></div>'
  let readings = 0
  // Counts the readings and turns the uploaded base64 back into the JSON that paper wrote.
  const answer = (base64: string) => {
    readings++
    return Buffer.from(base64, 'base64').toString()
  }
  // What scriptAnswers returns is run at the end of the test, even after a failed expectation, so
  // the scripted answers do not leak into other tests.
  onTestFinished(scriptAnswers('vpp', ({ files }) => answer(files![0]!.base64)))
  // A plain user: the right to work here comes only from the role vanthu, whose permission is
  // stored in roleDefinitions below.
  const person: Person = { uid: 'clerk', role: 'user', hoTen: 'Văn', appRolesCache: { vpp: { roles: ['vanthu'] } } }
  const { documents } = await withBackend(
    {
      'roleDefinitions/vpp_vanthu': { appId: 'vpp', roleId: 'vanthu', permissions: ['session:manage'] },
      'categoryDepartments/kt': { name: 'Phòng Kỹ thuật' },
      'categoryDepartments/kh': { name: 'Phòng Kế hoạch' },
      'categoryPersonnel/binh': { hoTen: 'Trần Bình', department: 'kh', status: 'active' },
      'vpp_sessions/s': { name: 'Quý 1', status: 'open', startDate: new Date(), endDate: new Date() },
      'vpp_products/giay': { name: 'Giấy A4', unit: 'Ram', status: 'active' },
      'vpp_orders/two': order('chi', 'Phòng Kỹ thuật', 'VPP-2601-BBBB'),
      // The same number, last year.
      'vpp_orders/old': order('an', 'Phòng Kỹ thuật', 'VPP-2501-AAAA', {
        status: 'Đã Xuất Kho',
        vbSo: '7/ĐN',
        vanBanKy: { ngay: '03/01/2020' },
      }),
    },
    { as: person },
  )
  setCurrentUser('clerk', person)
  forgetPersonnelData()
  // These records live in modules and may be filled already. Unless they are reset, open() would
  // skip loading sessions and products from this backend.
  sessionsRead.done = false
  productsRead.state = 'loading'
  const stored = (id: string) => documents.get<SupplyOrder>(`vpp_orders/${id}`)!
  // A failed letter counts as finished too, so this also ends for the scan that cannot be read.
  const read = () =>
    vi.waitFor(() => expect(letters.every(({ state }) => !/^(waiting|reading)$/.test(state))).toBe(true))
  const blocking = (at: number) => letters[at]!.checks.filter(({ kind }) => kind === 'blocks').map(({ text }) => text)
  await open()
  // Only the order of chi waits; the old one has left the store long ago.
  expect(waiting).toHaveLength(1)
  documents.set('vpp_orders/one', order('an', 'Phòng Kỹ thuật', 'VPP-2601-AAAA')) // a colleague sends it meanwhile

  // One line matches a product apart from its capitals, one is unknown and has quantity 0, and one
  // is unknown and will be struck out.
  const signed = { ma_dk: 'VPP-2601-AAAA', mat_hang: [line('giấy a4', 5), line('Ghế xoay', 0), line('Cà phê', 1)] }
  // Same bytes in a and b under two names; the text file is not taken in and gets no place in
  // letters.
  themTep([paper('a.pdf', signed), paper('b.pdf', signed), new File(['x'], 'c.txt', { type: 'text/plain' })])
  await read()
  expect(readings).toBe(2) // a second reading would come over what the clerk has corrected meanwhile
  expect(letters.map(({ orderId, matchedBy, department }) => [orderId, matchedBy, department])).toEqual([
    ['one', 'code', 'Phòng Kỹ thuật'],
    ['one', 'code', 'Phòng Kỹ thuật'],
  ])
  expect(blocking(0)).toHaveLength(2)
  expect(blocking(1)[0]).toBe('Tệp này đã được nhận trước đó (đơn trong lô này)')
  // Clears what blocks the letter: the chair is accepted as an article from outside the catalogue,
  // gets a quantity, and the coffee line is removed.
  vbNgoai(0, 1)
  vbSL(0, 1, '2')
  vbBoDong(0, 2)
  expect(isReady(letters[0]!)).toBe(true)
  await vbXacNhan(0)
  // The signed 5 replaces the 2 that were ordered, and 5 + 2 chairs make an itemCount of 7. The
  // outside article gets an id made from its name in lower case without accents.
  expect(stored('one')).toMatchObject({
    status: 'Chờ Xuất Kho',
    items: [
      { productId: 'giay', name: 'Giấy A4', quantity: 5 },
      { productId: 'ngoai:ghe xoay', name: 'Ghế xoay', unit: 'Cái', quantity: 2 },
    ],
    itemCount: 7,
    vbSo: '7/ĐN',
    vanBanKy: { nhanBoi: 'clerk' },
    history: [{ action: 'approved', newStatus: 'Chờ Xuất Kho' }],
  })

  // Another scan of the accepted letter does not find the department's other order instead.
  themTep([paper('scan.pdf', { ...signed, don_vi: 'Kỹ thuật', so_van_ban: '', mat_hang: [line('Giấy A4', 5)] })])
  await read()
  expect(blocking(2)).toEqual(['Đơn VPP-2601-AAAA đã nhận văn bản ký trước đó — không nhận lần thứ hai'])

  // Its order was the wrong one, and is deleted while the clerk is away: the letter is free again.
  const one = stored('one')
  documents.delete('vpp_orders/one')
  // Stands for the clerk coming back to the browser tab. The orders are read again asynchronously,
  // hence the waiting below.
  document.dispatchEvent(new Event('visibilitychange'))
  await vi.waitFor(() => expect(blocking(2)).toEqual(['Chọn đơn đăng ký của văn bản này, hoặc tạo đơn mới từ văn bản']))
  // Put back because the next step needs an order that already holds number 7/ĐN.
  documents.set('vpp_orders/one', one)

  // Without an order in the page a letter becomes one; its number is another department's, too.
  themTep([paper('new.pdf', { don_vi: 'Kế hoạch', nguoi_lap: 'trần bình', mat_hang: [line('Giấy A4', '1')] })])
  await read()
  // No code and no waiting order of this department, so a new order is proposed. The number 7/ĐN
  // does not block, since it was taken by another department.
  expect([letters[3]!.orderId, blocking(3)]).toEqual(['moi', []])
  vbDonVi(3, 'Phòng Kỹ thuật')
  // Last year's order has the same number and department but is not the one named: its letter is
  // dated 2020, and numbers are compared within a year.
  expect(blocking(3)).toEqual(['Số văn bản "7/ĐN" đã nhận ở đơn VPP-2601-AAAA'])
  vbDonVi(3, 'Phòng Kế hoạch')
  await vbXacNhan(3)
  // The letter names its writer in small letters, and the order is nevertheless filed under the
  // personnel record binh. The quantity "1" arrived as a string and counts as 1.
  const made = documents.list<SupplyOrder>('vpp_orders', { where: [['requesterId', '==', 'binh']] })
  expect(made.map(({ data }) => [data.status, data.itemCount, data.department])).toEqual([
    ['Chờ Xuất Kho', 1, 'Phòng Kế hoạch'],
  ])
  expect(stored('two').status).toBe('Chờ ký eOffice')

  // Dropped by mistake, the file can be taken in again.
  const file = { don_vi: 'Kế hoạch', so_van_ban: '9/ĐN', mat_hang: [line('Giấy A4', '1')] }
  themTep([paper('once.pdf', file), paper('again.pdf', file)])
  await read()
  // The same file twice in one batch blocks the second; dropping the first releases it without
  // another reading.
  expect(blocking(5)).toHaveLength(1)
  vbBo(4)
  expect(blocking(5)).toEqual([])

  // The product has got another name since the letter was printed, and is counted in boxes.
  documents.update('vpp_products/giay', { name: 'Giấy in 70gsm', unit: 'Thùng' })
  await loadProducts()
  themTep([paper('renamed.pdf', { ma_dk: 'VPP-2601-BBBB', so_van_ban: '8/ĐN', mat_hang: [line('Giấy A4', 2)] })])
  await read()
  // The letter prints the old name, which now stands only in the order's own line; the match must
  // come from there.
  expect([blocking(6), letters[6]!.comparison]).toEqual([[], { same: 1, changed: [], added: [], missing: [] }])
  const notes = letters[6]!.checks.map(({ text }) => text)
  expect(notes).toContain('Đơn vị tính khác đơn đã đăng ký, xem lại số lượng: Giấy A4 (văn bản: Cái, đơn: Ram)')
  await vbXacNhan(6)
  // The name is the product's present one, but the unit stays the order's Ram, neither the
  // letter's Cái nor the catalogue's Thùng, because the quantity was agreed in reams.
  expect(stored('two').items).toMatchObject([{ productId: 'giay', name: 'Giấy in 70gsm', unit: 'Ram', quantity: 2 }])

  // So has the department since its order was sent.
  documents.set('vpp_orders/three', order('an', 'Phòng Máy', 'VPP-2601-CCCC', { departmentId: 'kt' }))
  themTep([paper('uncoded.pdf', { don_vi: 'Kỹ thuật', so_van_ban: '10/ĐN', mat_hang: [line('Giấy in 70gsm', 2)] })])
  await read()
  // The order carries the old name Phòng Máy, so only its departmentId kt can lead from the
  // letter's department to it.
  expect([letters[7]!.orderId, letters[7]!.matchedBy]).toEqual(['three', 'department'])

  // Two units in one letter are not summed, and a product that is paused is not made a second time.
  documents.set('vpp_products/but', { name: 'Bút chì', unit: 'Cây', status: 'inactive' })
  // Paper appears in two units, and Bút chì exists in the catalogue but is paused.
  const mixed = [line('Giấy in 70gsm', 5), { ...line('Giấy in 70gsm', 2), dvt: 'Hộp' }, line('Bút chì', 1)]
  themTep([paper('mixed.pdf', { don_vi: 'Kế hoạch', so_van_ban: '11/ĐN', nguoi_lap: 'Chi', mat_hang: mixed })])
  await read()
  vbThemSP(8, 2)
  await vi.waitFor(() => expect(document.getElementById('vbDvtSP')).toBeTruthy())
  const save = [...document.querySelectorAll('button')].find((one) => one.textContent!.includes('Lưu & chọn'))
  save!.click()
  // The line gets the id of the paused product, which shows that saving reused it instead of
  // creating a second one.
  await vi.waitFor(() => expect(letters[8]!.lines[2]!.productId).toBe('but'))
  await vbXacNhan(8)
  const [two] = documents.list<SupplyOrder>('vpp_orders', { where: [['vbSo', '==', '11/ĐN']] })
  // The two paper lines stay apart, 5 Cái and 2 Hộp; a sum of 7 would mean nothing.
  expect(two!.data.items).toMatchObject([
    { productId: 'giay', unit: 'Cái', quantity: 5 },
    { name: 'Giấy in 70gsm', unit: 'Hộp', quantity: 2 },
    { productId: 'but', name: 'Bút chì', quantity: 1 },
  ])

  // A scan that nobody but the clerk can read.
  documents.set('vpp_orders/four', order('an', 'Phòng Kỹ thuật', 'VPP-2601-DDDD'))
  // These bytes hold no JSON object, so the letter ends as failed and must be typed in.
  themTep([new File(['%PDF'], 'scan.pdf', { type: 'application/pdf' })])
  await read()
  expect(letters[9]!.state).toBe('failed')
  await enterByHand(9)
  // The next letter is read while he types.
  show('page', view)
  drawNow()
  const typing = document.querySelector<HTMLInputElement>('#so_van_ban9')!
  // The value is set without an event, like a number that is half typed and not yet stored
  // anywhere but in the field.
  typing.value = '12/'
  themTep([paper('next.pdf', { don_vi: 'Kế hoạch', so_van_ban: '13/ĐN', mat_hang: [line('Giấy in 70gsm', 1)] })])
  await read()
  drawNow()
  // 13/ĐN on the page proves that it was drawn again; the half-typed number must have survived
  // that.
  expect([document.getElementById('page')!.textContent!.includes('13/ĐN'), typing.value]).toEqual([true, '12/'])
  vbDon(9, 'four')
  vbSL(9, 0, 3)
  addLetterLine(9)
  setLineName(9, 1, 'Bảng tên')
  vbNgoai(9, 1)
  vbSL(9, 1, 4)
  // Approval is the one thing that still blocks; setReading then supplies it together with number
  // and date.
  expect(blocking(9)).toEqual(['Chưa thấy chữ ký duyệt của Tổng Giám đốc / Phó TGĐ'])
  setReading(9, { so_van_ban: '12/ĐN', ngay_van_ban: today, co_duyet_lanh_dao: true })
  await vbXacNhan(9)
  const byHand = stored('four')
  expect([byHand.status, byHand.vbSo, byHand.items.map(({ productId, quantity }) => [productId, quantity])]).toEqual([
    'Chờ Xuất Kho',
    '12/ĐN',
    [['giay', 3], ['ngoai:bang ten', 4]], // prettier-ignore
  ])
})
