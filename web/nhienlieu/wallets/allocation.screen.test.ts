/*
 * Runs the allocation form and the wallet editor on a page with a test backend, by typing and
 * pressing as a person would, and compares the messages, the ledger and the wallet. The steps form
 * one story and share their state: each balance follows from the slips before it (500, 490, 497,
 * 504), so moving or dropping a step changes the numbers that later ones expect. After a press the
 * test waits for the message, then for the button to be free again, before it goes on.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { drawNow, show } from '#components/screens'
import { publish } from '#utils/modules'
import type { LedgerEntry } from '#records/fuel'
import { addDays, today } from '#utils/dates'
import { page } from '#nhienlieu/page'
import { napTomTat } from '#nhienlieu/station/load'
import * as allocation from './allocation'
import { moSuaVi } from './editor'
import { lamMoiVi } from './load'

/**
 * Templates break their lines in the middle of sentences, so runs of white space are made one
 * blank before words are looked for.
 */
const text = () => document.body.textContent.replace(/\s+/g, ' ')
const press = (selector: string, label = '') => {
  drawNow()
  const found = [...document.querySelectorAll<HTMLElement>(selector)].filter((one) => one.textContent.includes(label))
  // The last match is pressed: the dialogs stand after the page in the document, so a dialog's
  // button goes before one of the same label on the page. No match throws here and ends the test.
  found.at(-1)!.click()
  drawNow()
}
const type = (id: string, value: string) => {
  const field = document.getElementById(id) as HTMLInputElement
  field.value = value
  // The event has to bubble, as the form listens for input on the card around its fields and not
  // on each field.
  field.dispatchEvent(new Event('input', { bubbles: true }))
  drawNow()
}

test('allocates, asks above 500 litres, adjusts only with a wallet and a reason', async () => {
  // The old entry has the same recipient, fuel and reason as a slip further down, but lies
  // fourteen days back. It tests that such a repetition passes without a question.
  const { documents } = await withBackend({
    'categoryPersonnel/an': { hoTen: 'An', status: 'active' },
    'nhienLieuMeta/tomTat': {
      dsLoai: [
        { id: 1, ten: 'DO' },
        { id: 2, ten: 'Xăng' },
      ],
    },
    'nhienLieuDanhMuc/vi': { hanMucUngMacDinh: 30 },
    'nhienLieuSoCai/cu': {
      kieu: 'cap',
      uid: 'an',
      loaiId: '1',
      lit: 45,
      canCu: 'Định mức tháng',
      ngay: addDays(today(), -14),
    },
  })
  publish({ currentUser: { id: 'tester', uid: 'tester', role: 'admin' } })
  page.cfgVi = { hanMucUngMacDinh: 30 }
  await Promise.all([lamMoiVi(), napTomTat()])
  document.body.innerHTML = '<div id="page"><div id="cap"></div></div><div id="dialogs"></div>'
  show('cap', allocation.view)
  const an = { id: 'an', hoTen: 'An', maNV: '', phong: '' }
  await allocation.open(an)
  // Entries of earlier days are left out, so neither the seeded one nor the colleague's counts
  // among what the form has booked.
  const entries = () =>
    documents.list<LedgerEntry>('nhienLieuSoCai').flatMap(({ data }) => (data.ngay === today() ? data.lit : []))
  // The button is disabled while its action runs. Waiting for it ensures that the last slip is
  // through, with what is read after it, before the next one is pressed.
  const sent = () => vi.waitFor(() => expect(document.querySelector<HTMLButtonElement>('#btCap')!.disabled).toBe(false))
  const said = (words: string) => vi.waitFor(() => expect(text()).toContain(words))

  press('#btCap')
  await said('Nhập số lít lớn hơn 0.')
  press('button', 'Chỉnh giảm') // there is no wallet yet
  await said('Chọn người nhận để xem')
  press('button', '➕ Cấp')
  await allocation.open(an)
  await said('hệ thống tự mở ví khi cấp')

  type('capLit', '500,5')
  press('#btCap')
  await said('Xác nhận cấp 500,5 lít cho An?')
  press('button', 'Hủy')
  await sent()
  expect(entries()).toEqual([])
  // Exactly 500 is not above the limit, so this goes through without the question that 500,5
  // raised.
  type('capLit', '500')
  type('capCanCu', 'Định mức tháng') // as two weeks ago
  press('#btCap')
  type('capLit', '400') // the next slip, while this one is sent
  const fuel = document.getElementById('capLoai') as HTMLSelectElement
  const choose = (id: string) => {
    fuel.value = id
    fuel.dispatchEvent(new Event('change', { bubbles: true }))
  }
  // The fuel is changed while the slip is on its way. The balance in the message and in the wallet
  // must still be that of fuel 1, for which the slip was made.
  choose('2')
  await said('Đã cấp 500,0 L cho An · số dư 500 L')
  // What was typed meanwhile stays, as the form is emptied only if it still holds what was sent.
  expect((document.getElementById('capLit') as HTMLInputElement).value).toBe('400')
  expect(documents.get('nhienLieuVi/an')).toMatchObject({ soDu: { 1: 500 } })
  choose('1')
  await sent()

  // The field still says 400 litres and the reason begins with a small letter, yet the slip of 500
  // is found: the same reason is enough, whatever the litres or capitals.
  type('capCanCu', 'định mức tháng')
  press('#btCap')
  await said('đã cấp 500,0 lít theo căn cứ “định mức tháng”')
  press('button', 'Không cấp')
  await sent()

  // A colleague has given it meanwhile, by the same paper.
  documents.set('nhienLieuSoCai/dongNghiep', {
    kieu: 'cap',
    uid: 'an',
    loaiId: '1',
    lit: 60,
    canCu: 'Giấy 118',
    ngay: addDays(today(), -1),
  })
  type('capCanCu', 'Giấy 118')
  press('#btCap')
  await said('đã cấp 60,0 lít theo căn cứ “Giấy 118”')
  press('button', 'Không cấp')
  await sent()

  press('button', 'Chỉnh giảm')
  // From 500 litres this leads to -30.5, just past the limit of 30 in advance. It is a preview and
  // is not sent.
  type('capLit', '530,5')
  await said('vượt hạn mức ứng trước (-30 L)')
  type('capLit', '10')
  type('capGhiChu', '  ')
  press('#btCap')
  await said('Điều chỉnh cần ghi lý do.')
  await sent()
  type('capGhiChu', 'Đổ không quẹt thẻ')
  press('#btCap')
  await said('Đã điều chỉnh 10,0 L cho An · số dư 490 L')
  // The refused slips have left nothing behind: today's ledger holds the allocation and the
  // reduction, the latter with its sign.
  expect(new Set(entries())).toEqual(new Set([500, -10]))
  await sent()
  type('capLit', '10')
  // Another reason does not hide a repeated adjustment: the same -10 litres on the same day are
  // asked about.
  type('capGhiChu', 'Quên quẹt thẻ')
  press('#btCap')
  await said('đã điều chỉnh -10')
  press('button', 'Không điều chỉnh')
  await sent()

  // Its answer gets lost on the way: the slip is there, and the next one of the same litres is another one.
  press('button', '➕ Cấp')
  type('capCanCu', '')
  type('capGhiChu', '')
  type('capLit', '7')
  const { fetch } = globalThis
  const lost = vi.spyOn(globalThis, 'fetch').mockImplementation(async (...request) => {
    // The real call is made first, so the backend books the slip; then the form is told that the
    // network failed.
    const answer = await fetch(...request)
    if (String(request[0]).includes('nhienLieuViCap')) throw new TypeError('Failed to fetch')
    return answer
  })
  press('#btCap')
  await said('Đã cấp 7,0 L cho An · số dư 497 L')
  lost.mockRestore()
  await sent()
  // The same litres once more must become a second slip, 497 + 7 = 504, and not be taken for a
  // repetition of the lost call.
  type('capLit', '7')
  press('#btCap')
  await said('Đã cấp 7,0 L cho An · số dư 504 L')
  await sent()

  // A card that was typed, and never added by its own button.
  moSuaVi('an')
  drawNow()
  type('suaThe', 'A7')
  // The first press adds the typed card and stops there; the second one saves.
  press('#btLuuVi')
  await said('Đã thêm thẻ vừa nhập')
  press('#btLuuVi')
  await said('Đã lưu ví.')
  expect(documents.get('nhienLieuVi/an')).toMatchObject({ the: ['A7'] })
})
