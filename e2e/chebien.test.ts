/*
 * Leads the production page through the work of a factory, from the latex of the trucks to packed
 * lots, vouchers and a printed settlement, and compares the screen with the documents in the back
 * end. Steps wait for a message, a row or a stored value before the next one begins, since the
 * page saves and redraws in its own time. The later journeys cut or stall the network and check
 * that entries stay on the device, arrive once, or come back for correction. All share one suite,
 * so they keep to their own factory, day or place, or compare with the state before.
 */
import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { STORAGE_LOTS, type StorageLot } from '#records/latex-workbook'
import { LINE_RECORDS, type LineRecord } from '#records/line-records'
import { PACKAGES } from '#records/packages'
import { SHIFT_SCHEDULES, type ShiftSchedule, shiftScheduleId } from '#records/shift-schedules'
import { WAREHOUSE_VOUCHERS, type WarehouseVoucher } from '#records/warehouse-vouchers'
import { addDays, showDay, today } from '#utils/dates'
import { useSuite } from './journey'

const suite = useSuite()

const stage = (page: Page, name: string) => page.locator('#mesProcessChain').getByRole('button', { name }).click()
/**
 * Dialogs can lie on top of each other, as when a lot is made from a sheet; the last in the
 * document is meant.
 */
const inDialog = (page: Page, name: string) => page.locator('[role=dialog]').last().getByText(name).click()
const agree = (page: Page) => page.locator('[role=alertdialog] .btn-primary').click()
const told = (page: Page, text: string) => page.locator('.toast').getByText(text).waitFor()
/** The page and all that it has loaded lie on the device: the worker keeps them behind the first rows. */
const isKept = (page: Page) =>
  expect
    .poll(() =>
      page.evaluate(async () => {
        await navigator.serviceWorker.ready
        // The browser's own list of what this page has loaded, so parts fetched only when a tab
        // was opened are asked for, too.
        const files = performance
          .getEntriesByType('resource')
          .flatMap(({ name }) => (name.includes('/assets/') ? name : []))
        // The address may carry a query such as ?nm=A2, which must not hide the kept page. A file
        // that is not kept gives undefined, and the poll asks again.
        const kept = [location.href, ...files].map((file) =>
          caches.match(file, { ignoreSearch: true, ignoreVary: true }),
        )
        return (await Promise.all(kept)).every(Boolean)
      }),
    )
    .toBe(true)
/**
 * A page that still scrolls closes the menu again. The entry is pressed inside the page, which knows whether it was
 * there: a click that a busy machine reports too late would look like a missed one, and be done twice.
 */
async function menu(row: Locator, item: string) {
  const entry = row.page().getByRole('menuitem', { name: item })
  // Gives true only if the entry was still in the document when it was pressed.
  const press = (button: HTMLElement) => button.isConnected && (button.click(), true)
  for (let chosen = false; !chosen;) {
    await row.getByText('⋯').click()
    // If the entry does not appear within two seconds, or is gone before it is pressed, the menu
    // is opened once more. After a press the loop ends, so nothing is deleted twice.
    chosen = await entry.evaluate(press, undefined, { timeout: 2000 }).catch(() => false)
  }
}
/** In the book of lots. In January many others have the digit of a new one. */
async function rowOf(page: Page, { code }: FinishedLot, day: string) {
  const [number, made] = [String(code), showDay(day)]
  await page.locator('#flSearch').fill(`${number} ${made}`)
  // The search alone is not enough, as a short number can also be part of a longer one; a text
  // equal to the number and the date must both be in the row.
  const rows = page.locator('#finishedLotsBody tr', { has: page.getByText(number, { exact: true }) })
  return rows.filter({ hasText: made }).first()
}
/**
 * The keys go to whatever has the focus, as on a real keyboard, and Enter makes the cell take the
 * value.
 */
async function type(page: Page, id: string, keys: string) {
  await page.locator(`#${id}`).click()
  await page.keyboard.type(keys)
  await page.keyboard.press('Enter')
}

test('latex of two trucks is treated, coagulated, rolled in three shifts and over midnight, dried and packed; then taken back', async () => {
  const coagulated = today()
  // The journey reaches over three days: coagulated today, rolled tomorrow, and the night shift
  // ends on the day after that.
  const rolled = addDays(coagulated, 1)
  const page = await suite.open('/app-sanxuat', { as: 'admin' })
  await page.locator('#factorySelect').selectOption('A1')
  await page.locator('[data-tab=mes]').click()

  // The trucks fill a tank, the tank makes a batch
  await page.locator('#blendingAddBtn').click()
  await page.locator('#blendingTank').selectOption('1')
  await page.locator('#blendingGrade').selectOption('SVR3L')
  await page.locator('#blendingStatus').selectOption('full')
  for (const at of [0, 1]) await page.locator('[role=dialog] tbody input[type=checkbox]').nth(at).check()
  await inDialog(page, '💾 Lưu hồ')
  await page.getByText('🧪 Xử lý & lô').click()
  // The tile has to show the tank as full before it is pressed, because the batch is made from
  // what was just saved.
  await page.locator('#mesTankGrid [data-tank-no="1"]').getByText('Đầy').waitFor()
  await page.locator('#mesTankGrid [data-tank-no="1"]').click()
  await page.locator('#paramNuocPhaLoang').pressSequentially('3.000')
  await inDialog(page, '💾 Lưu lô')
  await told(page, 'Đã lưu lô H01/')
  await page.getByText('Chuyển bước →').click()
  await agree(page)
  await told(page, 'Đã chuyển sang: Tạo đông')

  // Six troughs
  await stage(page, 'Tạo đông')
  await page.locator('#stepDashboard').getByText('Nhập thông số').click()
  await page.locator('#paramKLBotDayHo').pressSequentially('100')
  // The six troughs decide what follows: six rows in rolling, numbered 0 to 5, and with three
  // trolleys for each, eighteen in the oven.
  await page.locator('#paramSoMuong').pressSequentially('6')
  await inDialog(page, '💾 Lưu lô')
  await page.locator('#stepDashboard').getByText('✓ Hoàn thành').click()
  await agree(page)
  await told(page, 'Hồ đã hoàn thành Tạo Đông!')

  // Another machine follows the same day
  const other = await suite.open('/app-sanxuat', { as: 'sanxuat' })
  await other.locator('#factorySelect').selectOption('A1')
  await other.locator('[data-tab=mes]').click()
  for (const one of [page, other]) {
    await one.locator('#mesDate').fill(rolled)
    await stage(one, 'Cán kéo')
    // Row 5 is the sixth trough, so when it is there, the day of rolling has been drawn
    // completely.
    await one.locator('#cmbd2_MN1_5').waitFor()
  }
  // Typed on the second machine and not saved, so that the update from the first one meets an
  // unfinished entry.
  await type(other, 'cmbd2_MN2_6', '0905')

  // Rolling in three shifts, the last trough after midnight
  for (const [at, time] of ['0600', '1330', '1410', '2150', '2210', '0030'].entries())
    await type(page, `cmbd2_MN1_${at}`, time)
  // 0030 follows 2210 and so lies on the next day, yet it belongs to the same night: three sheets
  // come out of it, not four.
  await page.getByText('💾 Lưu & tách phiếu theo ca').click()
  await told(page, 'Đã lưu 3 phiếu cán.')
  await other.getByText('Có cập nhật từ máy khác').waitFor()
  expect(await other.locator('#cmbd2_MN2_6').inputValue()).toBe('09:05') // nothing typed is taken away
  await other.getByRole('button', { name: 'Làm mới' }).filter({ visible: true }).last().click()
  await other.getByText(`MN1-SX3-${addDays(rolled, 1).replaceAll('-', '')}`).waitFor() // a night bears the day on which it ends
  // Reads all cells instead of the one by its id, as the refresh draws the table anew and only the
  // value has to survive.
  const typed = () =>
    other.locator('#canmuInline input').evaluateAll((all) => all.map((one) => (one as HTMLInputElement).value))
  expect(await typed()).toContain('09:05')

  // Trolleys, and their way through the oven
  await stage(page, 'Tạo hạt')
  // Six troughs with three trolleys each, which makes the 18 that are checked after drying.
  for (let at = 0; at < 6; at++) await type(page, `thNum_MN1_${at}`, '3')
  await page.getByText('💾 Lưu Băm tinh').click()
  await told(page, 'Đã lưu 3 phiếu băm tinh.')
  await stage(page, 'Sấy')
  for (const [id, keys] of [
    ['syStart', '0630'],
    ['syReady', '0730'],
    ['syInt', '15'],
  ] as const)
    await type(page, `${id}_MN1`, keys)
  await page.getByText('+ Khung nhiệt').first().click()
  await page.getByLabel('Từ giờ, khung 1').click()
  await page.keyboard.type('0730')
  await page.keyboard.press('Tab')
  // The label bears the time of the frame, so this field is found only once the 0730 above has
  // been taken.
  await page.getByLabel('Đầu đốt 1 (°C), 07:30').fill('118')
  // Numbers and times of the trolleys are not typed but worked out from the three values above,
  // which therefore have to be entered first.
  await page.getByText('⚡ Cấp số + tính giờ').first().click()
  await page.getByText('💾 Lưu Sấy').click()
  // In the morning some of today's trolleys are still in the oven, and leave it only on the day that is entered here.
  const overnight = page.locator('[role=alertdialog]', { hasText: 'nằm lò' })
  // Either the question or the message comes. Counting the dialogs without this wait could find
  // none merely because the page is still busy.
  await overnight.or(page.locator('.toast').getByText('phiếu sấy.')).first().waitFor()
  if (await overnight.count()) await agree(page)
  await told(page, 'phiếu sấy.')
  // The sheets of all later steps are found by the day of coagulation, not of rolling. Deleted
  // ones drop out, so the same function counts them down at the end.
  const sheets = () =>
    suite.backend.documents
      .list<LineRecord>('productionLineRecords')
      .filter(({ data }) => data.factory === 'A1' && data.taodongDate === coagulated && !data.deletedAt)
  const trolleys = sheets().flatMap(({ data }) => data.stageData?.say?.trolleyDrying ?? [])
  // The numbers run on from one shift's sheet to the next: 1 to 18, without a gap or a repetition.
  // They are sorted as numbers, since as text 10 would come before 2.
  expect(trolleys.map(({ trolleyNo }) => Number(trolleyNo)).sort((a, b) => a - b)).toEqual(
    Array.from({ length: 18 }, (_, at) => at + 1),
  )
  expect(trolleys.every(({ timeIn, timeOut }) => timeIn && timeOut)).toBe(true)

  // Packed into a lot, which holds everything before it
  const code = `MN1-SX1-${rolled.replaceAll('-', '')}`
  const card = page.locator('#stepDashboard article').filter({ hasText: code })
  await stage(page, 'Ép')
  await card.getByText('Nhập thông số').click()
  await page.locator('#crateBaleType').selectOption({ index: 1 })
  await page.locator('#paramSoLuongBanh').pressSequentially('20')
  await inDialog(page, '💾 Lưu phiếu')
  await told(page, 'Đã lưu phiếu.')
  // The sheet is opened again to see that the 20 was stored. The form of the lot takes its count
  // from there, so the value must be in the field before the lot is made.
  await card.getByText('Nhập thông số').click()
  const valueOf = (id: string) => expect.poll(() => page.locator(id).inputValue())
  await valueOf('#paramSoLuongBanh').toBe('20')
  await inDialog(page, '📦 Tạo lô thành phẩm')
  await valueOf('#flSoBanh').toBe('20')
  await page.locator('#flBaleType').selectOption({ index: 1 })
  await inDialog(page, '💾 Lưu')
  const lot = () => {
    // Read once: the back end runs in this process, and does nothing else meanwhile.
    const ids = new Set(sheets().map(({ id }) => id))
    // The lot is known by the sheets from which it was made, so its number need not be foreseen.
    return suite.backend.documents
      .list<FinishedLot>('eudrFinishedLots')
      .find(({ data }) => data.sourceLineRecordIds?.some((id) => ids.has(id)))
  }
  await expect.poll(lot).toBeTruthy()
  await page.locator('#flSoBanh').waitFor({ state: 'hidden' })
  // Closes the dialog of the sheet, which still lies beneath that of the lot.
  await page.keyboard.press('Escape')

  // Nothing goes while something later rests on it
  await menu(card, '🗑️ Xóa phiếu')
  await told(page, 'Không thể xóa: lô thành phẩm (bước sau) còn liên kết')
  await page.locator('#mesDate').fill(coagulated)
  await stage(page, 'Tạo đông')
  // A locator looks for its element at each use, so this one also serves further down, after the
  // page has gone to other days and stages.
  const batch = page.locator('#stepDashboard article')
  // Reopening and deleting are both refused while the sheets of rolling hang on the batch.
  await menu(batch, '↩ Mở lại để xử lý tiếp')
  await told(page, 'phiếu DC liên kết')
  await menu(batch, '🗑️ Xóa lô')
  await told(page, 'Không thể xóa: bước sau (phiếu DC) còn liên kết')

  // From the end to the beginning all of it goes
  await page.locator('[data-tab=donggoi]').click()
  await menu(await rowOf(page, lot()!.data, coagulated), '🗑️ Xóa lô')
  await agree(page)
  // A deleted lot stays in the back end with a mark. It is found through its sheets, which is one
  // more reason why they go only after it.
  await expect.poll(() => lot()!.data.deletedAt).toBeTruthy()
  await page.locator('[data-tab=mes]').click()
  await page.locator('#mesDate').fill(rolled)
  await stage(page, 'Cán kéo')
  for (let left = 3; left; left--) {
    // The first card is always taken, so the list must have become shorter before the next round;
    // otherwise the menu of a sheet already deleted would be opened. The counts go 2, 1, 0.
    await menu(page.locator('#stepDashboard article').first(), '🗑️ Xóa phiếu')
    await agree(page)
    await expect.poll(() => sheets().length).toBe(left - 1)
    // What follows from the sheet is taken back before the list is read anew.
    await expect.poll(() => page.locator('#stepDashboard article').count()).toBe(left - 1)
  }
  await page.locator('#mesDate').fill(coagulated)
  await stage(page, 'Tạo đông')
  // The batch had finished coagulation, so it is reopened, sent back one step and only then
  // deleted under treatment.
  await menu(batch, '↩ Mở lại để xử lý tiếp')
  await agree(page)
  await menu(batch, '↩ Quay lại bước trước')
  await agree(page)
  await stage(page, 'Xử lý mủ')
  await menu(batch, '🗑️ Xóa lô')
  await agree(page)
  await told(page, 'Đã xóa!')
  await batch.getByText('Chưa nhập liệu').waitFor() // the tank is free for another batch
})

test('the bales of a day are counted by shift until the day is complete, packed into lots, and their packages get labels', async () => {
  const day = addDays(today(), -1)
  const page = await suite.open('/app-sanxuat', { as: 'sanxuat' })
  await page.locator('#factorySelect').selectOption('A1')
  await page.locator('[data-tab=mes]').click()
  await page.locator('#mesDate').fill(day)
  await stage(page, 'Sấy')
  await page.getByText('Cân đối theo Hồ').click()
  // At first the page must name tanks whose count is missing; without this the message of a
  // complete day further down would prove nothing.
  await page.locator('#banhChotStrip').getByText('thiếu: Hồ').first().waitFor()
  const cards = page.locator('#hoBalanceCards [data-ho]')
  for (const card of await cards.all()) {
    const type = card.getByLabel('Loại bành của hồ')
    // Types and counts that the sample company already has are kept; only the gaps are filled.
    if (!(await type.inputValue())) await type.selectOption({ label: 'B33 · Bành 33,33 kg' })
    for (const count of await card.locator('[data-key] input:enabled').all()) {
      if (await count.inputValue()) continue
      await count.fill('61')
      await count.press('Enter')
    }
  }
  await page.locator('#banhChotStrip').getByText('Ngày đã đủ số').waitFor()

  await stage(page, 'Ép')
  // Remembered before packing, as the new lot is afterwards known only by not being among these.
  const before = new Set(suite.backend.documents.list(FINISHED_LOTS).map(({ id }) => id))
  await page
    .getByRole('button', { name: /Xếp \d+ bành vào/ })
    .first()
    .click()
  await told(page, 'Lô mới')
  const { id, data } = suite.backend.documents.list<FinishedLot>(FINISHED_LOTS).find((one) => !before.has(one.id))!
  const packages = () =>
    suite.backend.documents.list<{ lotId: string; bales: number }>(PACKAGES).filter((one) => one.data.lotId === id)
  // The packages may be written after the lot, so their bales are added up until they match: a lot
  // of 144 needs packages that hold 144 together.
  await expect.poll(() => packages().reduce((sum, one) => sum + one.data.bales, 0)).toBe(data.totalBales)

  await page.locator('[data-tab=donggoi]').click()
  await (await rowOf(page, data, data.productionDate!)).getByText('Tem kiện').click()
  await page.getByText(`In ${packages().length} tem`).waitFor()

  // The day closes by itself, also while people are elsewhere
  const closed = () =>
    suite.backend.documents.get<ShiftSchedule>(`${SHIFT_SCHEDULES}/${shiftScheduleId('A1', day)}`)?.banhChotNgay?.muNuoc
      ?.du
  // Nobody presses anything for this; the page stands on the packing tab while the day of the
  // shift schedule is marked as complete.
  await expect.poll(closed, { timeout: 30_000 }).toBe(true)
})

test('lots that two machines make at the same moment share no number and hold no bale too many', async () => {
  const machines = await Promise.all(
    ['admin', 'sanxuat'].map(async (as) => {
      const page = await suite.open('/app-sanxuat', { as })
      await page.locator('#factorySelect').selectOption('A1')
      await page.locator('[data-tab=donggoi]').click()
      await page.locator('#finishedLotsBody tr').first().waitFor()
      // The lots are made below by calling the page's function directly, without the form, so the
      // types of bales are loaded here by hand.
      await page.evaluate('TabFinishedLots.loadBaleTypes()')
      await expect.poll(() => page.evaluate('SxPerm.isMonitorOnly()')).toBe(false) // rights may come later than lots
      return page
    }),
  )
  const stored = () =>
    new Map(suite.backend.documents.list<FinishedLot>(FINISHED_LOTS).map(({ id, data }) => [id, data]))
  // Lots of the sample company count as well, because an unfinished one among them is filled up
  // and grows without being new.
  const before = stored()
  const runs = [500, 500, 500]
  // All of them want to fill up the same unfinished lot first.
  const make = `Promise.all([${runs}].map((soBanh) => TabFinishedLots.createAutoLots({
    soBanh, baleTypeId: 'b35', product: 'SVR5', materialSource: 'congty', productionLine: 'MN1',
    trolleys: [{ trolleyNo: 1, bales: soBanh, muongNos: [] }], sourceLineRecordIds: [] }))).then(() => 0)`
  // Three calls on each of two machines run together, six times 500 bales in all.
  await Promise.all(machines.map((page) => page.evaluate(make)))

  const after = stored()
  const bales = (lots: typeof after) => [...lots.values()].reduce((sum, { totalBales = 0 }) => sum + totalBales, 0)
  const made = [...after].filter(([id]) => !before.has(id)).map(([, lot]) => lot)
  // 3000 bales at 144 to a lot: even if an unfinished lot takes in 143 of them, 2857 are left,
  // which need 20 new lots.
  expect(made.length).toBeGreaterThanOrEqual(20)
  expect(new Set(made.map(({ batchNM }) => batchNM)).size).toBe(made.length)
  // Exactly 144 shows both that lots are filled to the limit and that none goes beyond it.
  expect(Math.max(...made.map(({ totalBales = 0 }) => totalBales))).toBe(144)
  // Taken over old and new lots together: a bale lost when two machines write to the same lot
  // would be missing here.
  expect(bales(after) - bales(before)).toBe(2 * 3 * 500)
})

test('what a shift saved without a network and the server refuses comes back into its cells after a reload, and is corrected', async () => {
  const page = await suite.open('/app-sanxuat?nm=A4', { as: 'sanxuat' })
  await page.locator('[data-tab=mes]').click()
  await stage(page, 'Sấy')
  // Only sheets that are still open and not deleted; the refusal below is brought about by
  // deleting the first of them.
  const sheets = () =>
    suite.backend.documents
      .list<LineRecord>(LINE_RECORDS)
      .filter(({ data }) => data.factory === 'A4' && !data.nganClosed && !data.deletedAt)
  const entries = () =>
    sheets().flatMap(({ data }) => (data.stageData?.say?.trolleyDrying ?? []).map(({ timeIn }) => timeIn))
  const save = page.getByText('💾 Lưu Gia Công & Sấy')
  // The new line has the focus at once, so the time is typed without choosing a cell.
  const add = async (time: string) => {
    await page.getByText('+ Thêm thùng').click()
    await page.keyboard.type(time)
  }
  await save.waitFor()
  await add('060507')
  await page.context().setOffline(true)
  await save.click()
  const sure = page.getByText('Vẫn lưu') // it lies before the trolley above; after midnight there is none of that day
  const waits = page.getByText('sẽ gửi khi có mạng')
  await sure.or(waits).first().waitFor()
  if (await sure.isVisible()) await sure.click()
  await waits.waitFor()
  await page.getByText('1 mục chờ gửi').waitFor()
  // The entry waits on the device, and the back end must not know it yet.
  expect(entries()).not.toContain('06:05:07')

  const { id } = sheets()[0]!
  // Deleted on the server while the entry for it still waits, so that it is refused as soon as the
  // network is back.
  suite.backend.documents.update(`${LINE_RECORDS}/${id}`, { deletedAt: new Date() })
  await page.context().setOffline(false)
  await page.reload()
  await page.getByText('1 mục bị máy chủ từ chối').waitFor()
  // The sheet is there again, so the same entry can be saved this time. Until then it is kept as
  // refused and not thrown away.
  suite.backend.documents.update(`${LINE_RECORDS}/${id}`, { deletedAt: null })
  await page.getByText('Số nhập khi mất mạng chưa được lưu').waitFor()
  // Exactly one new cell: the refused time is back, neither lost nor doubled.
  expect(
    await page.locator('td.k-new input').evaluateAll((all) => all.map((one) => (one as HTMLInputElement).value)),
  ).toEqual(['06:05:07'])
  await save.click()
  await expect.poll(entries).toContain('06:05:07')
  await page.getByText('1 mục bị máy chủ từ chối').waitFor({ state: 'hidden' })
})

test('a voucher typed and corrected without a network arrives once; where somebody else has corrected it, too, it comes back into its form', async () => {
  const page = await suite.open('/app-sanxuat?nm=A1', { as: 'admin' })
  // The voucher is recognised by its place, which this journey alone uses.
  const stored = () =>
    suite.backend.documents
      .list<WarehouseVoucher>(WAREHOUSE_VOUCHERS)
      .flatMap(({ id, data }) => (data.location === 'Kho 9' ? { id, quantity: data.quantity } : []))
  const row = page.locator('tr', { hasText: 'Kho 9' })
  const save = async (quantity: string) => {
    await page.locator('#warehouseQuantity').fill(quantity)
    await inDialog(page, '💾 Lưu')
    await row.getByText(quantity).waitFor()
  }
  await page.locator('[data-tab=kho]').click()
  // A digit in the total shows that the stock has been loaded, which has to happen before the
  // network goes.
  await page.locator('#totalInventory').getByText(/\d/).waitFor()
  await page.context().setOffline(true)
  await page.getByRole('button', { name: '+ Tạo Phiếu' }).click()
  await page.locator('#warehouseProduct').selectOption({ index: 1 })
  await page.locator('#warehouseLocation').fill('Kho 9')
  await save('500')
  await row.getByTitle('Sửa').click()
  await save('600')
  expect(stored()).toEqual([])
  await page.context().setOffline(false)
  // Creating and correcting were two saves, but one voucher with the corrected 600 arrives. A
  // second voucher would make the list longer and fail here.
  await expect.poll(() => stored().map(({ quantity }) => quantity)).toEqual([600])
  await page.getByText('chờ gửi').waitFor({ state: 'hidden' })

  await page.context().setOffline(true)
  await row.getByTitle('Sửa').click()
  await save('700')
  // Somebody else changes the voucher while the 700, entered upon the 600, still waits on the
  // device.
  suite.backend.documents.update(`${WAREHOUSE_VOUCHERS}/${stored()[0]!.id}`, { quantity: 550, notes: 'Đã cân lại' })
  // Leaves the page before the network returns, so the entry has to outlive the page that made it.
  await page.goto('about:blank')
  await page.context().setOffline(false)
  await page.goto('/') // the portal sends what waits, too
  await page.getByText('Xem', { exact: true }).click()
  await page.getByText('✎ Sửa').click()
  await expect.poll(() => page.locator('#warehouseQuantity').inputValue()).toBe('700')
  // The form joins both: the quantity typed here and the remark of the other person. The back end
  // keeps 550 until somebody decides and saves.
  expect(await page.locator('#warehouseNotes').inputValue()).toBe('Đã cân lại')
  expect(stored()).toMatchObject([{ quantity: 550 }])
})

test('latex pumped into an empty tank without a network opens its lot on the device, and once in the books', async () => {
  const page = await suite.open('/app-sanxuat?nm=A2', { as: 'sanxuat' })
  // Reduces the entries of tank 17 to weight and number, so that one comparison shows how many
  // there are and what they hold.
  const lots = () =>
    suite.backend.documents
      .list<StorageLot>(STORAGE_LOTS)
      .flatMap(({ data }) => (data.bon === 17 ? Object.values(data.nhap ?? {}).map(({ kg, n }) => ({ kg, n })) : []))
  const row = page.locator('#ltBody tr', { hasText: 'Bồn 17' })
  await page.locator('[data-tab=lytam]').click()
  await page.locator('[data-k=tc]').click()
  await page.getByText('✓ đã đồng bộ').waitFor()
  // Needed for the reload further down, which happens without a network and can only be answered
  // from what the worker keeps.
  await isKept(page)
  await page.context().setOffline(true)
  await page.getByText('+ Thêm bồn trung chuyển').click()
  await page.locator('#tLit').fill('1.000')
  await page.locator('#tBonTT').selectOption('17')
  await inDialog(page, 'Lưu')
  // The tank is empty, so the page asks whether to open a new lot, and does it on the device
  // without the back end.
  await page.getByText('Mở lô mới', { exact: true }).click()
  await row.getByText('Bồn 17 (17.1)').waitFor()
  await row.getByText('Sửa').click()
  await page.locator('#tLit').fill('2.000')
  await inDialog(page, 'Lưu')
  // The dot separates thousands: 2.000 entered gives 1.880 in the row and 1880 in the books.
  await row.getByText('1.880').waitFor()
  await page.reload() // the entries lie on the device
  await row.getByText('1.880').waitFor()
  expect(lots()).toEqual([])
  await page.context().setOffline(false)
  // One entry with number 1: the correction has replaced the first value, and sending did not open
  // a second lot.
  await expect.poll(lots).toEqual([{ kg: 1880, n: 1 }])
  await page.getByText('chờ gửi').waitFor({ state: 'hidden' })
})

test('closed right after a save on a dead network: the next page names the day whose cells are not stored, and still has them', async () => {
  const day = addDays(today(), -1)
  const page = await suite.open(`/app-sanxuat?nm=A1`, { as: 'sanxuat' })
  await page.locator('[data-tab=mes]').click()
  await page.locator('#mesDate').fill(day)
  await stage(page, 'Cán kéo')
  // Takes the page as an argument, since the same cell is looked up in the old page and in the
  // next one.
  const cell = (on: Page) => on.locator('#canmuInline input[id^=cmbd2_]').first()
  // Waits for a stored time, because a value typed earlier could be overwritten when the cells are
  // filled.
  await expect.poll(() => cell(page).inputValue()).toMatch(/\d/)
  await cell(page).fill('06:17')
  await cell(page).press('Tab')
  await page.waitForTimeout(800) // until it lies on the device
  // Unlike being offline, the requests neither fail nor end, so the save stays open. The route
  // holds for this page only; the next one reaches the back end.
  await page.route(/Firestore|documents:|version\.json/, () => {}) // takes everything, answers nothing
  await page.getByText('💾 Lưu & tách phiếu theo ca').click()
  // A page of the same context shares the storage of the device, where the unsaved cells lie.
  const next = await page.context().newPage()
  await page.close()
  await next.goto('/app-sanxuat?nm=A1')
  await next.locator('[data-tab=mes]').click()
  // The button names the day, so the user is led back to it without having to remember which one
  // was left unsaved.
  await next.getByRole('button', { name: `Cán kéo ngày ${showDay(day)}` }).click()
  await stage(next, 'Cán kéo')
  await expect.poll(() => cell(next).inputValue()).toBe('06:17')
})

test('a settlement of two sheets is printed as text, and its explanation stands below the end of the table', async () => {
  const page = await suite.open('/app-sanxuat?nm=A2', { as: 'sanxuat' })
  await page.locator('[data-tab=vattu]').click()
  // Read from the field on the screen, to be found again as text on paper.
  const grease = await page.locator('#vt-tt-ct_mobo').inputValue()
  const { getDocument } = await import('pdfjs-dist/legacy/build/pdf.mjs')
  const data = new Uint8Array(await page.pdf({ preferCSSPageSize: true }))
  const pdf = await getDocument({ data, verbosity: 0 }).promise
  // Pages count from 1, so this is the second sheet, where the table ends.
  const { items } = await (await pdf.getPage(2)).getTextContent()
  /** By their height on the sheet. */
  const lines: Record<number, string> = {}
  for (const item of items)
    if ('str' in item) lines[Math.round(item.transform[5])] = (lines[Math.round(item.transform[5])] ?? '') + item.str
  const lineWith = (word: string) => Object.entries(lines).find(([, line]) => line.includes(word))!
  const [end, row] = lineWith('Mỡ')
  expect(row).toContain(grease) // a field with its box has another line than its row
  // Heights in a PDF grow upwards, so the explanation stands below the table if its number is the
  // smaller one. The keys of the object are text and are compared as numbers.
  expect(Number(lineWith('Giải trình')[0])).toBeLessThan(Number(end))
})
