/*
 * Drives the record dialog through the page: each test puts documents into the shared lists, opens
 * the dialog, types or clicks, and reads the inputs after a drawing. The lists, the `loaded` set
 * and the dialogs already opened carry over from one test to the next, so their order matters. The
 * first test empties the lists, and the later ones add to them.
 */
import { expect, test } from 'vitest'
import { refusalOf } from '#components/fields/field-marks'
import { drawNow } from '#components/screens'
import { allDocs, allRecords, loaded } from '#iso/page'
import { today } from '#utils/dates'
import type { Annex } from '#records/iso-documents'
import { openRecordModal, openRecordModalForAttachment } from './record-dialog'

/**
 * One table with a computed column, used by two of the tests.
 */
const formSchema: Annex['formSchema'] = [
  {
    name: 'lo',
    label: 'Lô',
    type: 'table',
    columns: [
      { name: 'kg', type: 'number' },
      { name: 'x2', computed: true, formula: 'kg * 2' },
    ],
  },
]
/**
 * Inputs are named by field, row and column, as tbl_lo__0__kg, or fld_do for a field outside a
 * table.
 */
const field = (name: string) => document.querySelector<HTMLInputElement>(`[name="${name}"]`)
const byId = (id: string) => document.getElementById(id) as HTMLInputElement | null
/** As it stands after a drawing. */
const shown = (read: () => HTMLInputElement | null) => () => {
  // Drawing belongs to the reading: expect.poll calls this again and again, and a value that
  // arrives late is in the input only after a drawing.
  drawNow()
  return read()?.value
}
const press = (title: string) => document.querySelector<HTMLElement>(`[title="${title}"]`)!.click()

test('an annex with a form is filled in on the page, and may still be a file', async () => {
  const annex: Annex = { id: 'a', code: 'BM-05', name: 'Sổ cân', formSchema }
  allDocs.splice(0, Infinity, { id: 'd', docCode: 'TT-01', title: 'Cân', status: 'active', attachments: [annex] })
  // As long as records are not loaded, no running number can be proposed.
  loaded.delete('records')
  openRecordModalForAttachment('d', 'a')
  drawNow()
  expect(byId('recordCode')!.value).toBe('') // the records are still on their way
  const month = `BM-05_${today().slice(0, 7).replace('-', '')}`
  // The list is filled before `loaded` says so, because the proposal counts from it: after 001
  // comes 002.
  allRecords.splice(0, Infinity, { id: 'r', recordCode: `${month}_001` } as (typeof allRecords)[number])
  loaded.add('records')
  await expect.poll(shown(() => byId('recordCode'))).toBe(`${month}_002`)
  expect(byId('recModeOnline')!.checked).toBe(true)

  const kg = field('tbl_lo__0__kg')!
  kg.value = '1,5'
  kg.dispatchEvent(new Event('input', { bubbles: true }))
  drawNow()
  // The comma is read as a decimal sign: 1.5 times 2 is 3.
  expect(field('tbl_lo__0__x2')!.value).toBe('3')
  press('Xoá dòng') // the only row is emptied
  drawNow()
  expect([field('tbl_lo__0__kg')!.value, field('tbl_lo__1__kg')]).toEqual(['', null])

  // The handler takes the mode from its own button, so the event alone is enough, without checking
  // the input.
  byId('recModeUpload')!.dispatchEvent(new Event('change'))
  drawNow()
  expect([byId('recordOnlineFields'), !!byId('recModeUploadBox')]).toEqual([null, true])
})

test('who fills in a form while it is revised hears it once, and keeps what he typed', async () => {
  const old: Annex = {
    id: 'b',
    code: 'BM-09',
    name: 'Nhiệt độ',
    recordCycle: 'monthly',
    formSchema: [
      { name: 'do', type: 'number' },
      { name: 'kq', computed: true, formula: 'do <= 27' },
    ],
  }
  const at = allDocs.push({ id: 'e', docCode: 'TT-02', title: 'Đo', status: 'active', attachments: [old] }) - 1
  openRecordModalForAttachment('e', 'b')
  drawNow()
  // No period was passed on opening, so the test waits until the list shows one of a month.
  await expect.poll(shown(() => byId('recordPeriod'))).toMatch(/-\d\d$/)
  const degrees = field('fld_do')!
  degrees.value = '26,5'
  degrees.dispatchEvent(new Event('input', { bubbles: true }))
  drawNow()
  // 26.5 is at most 27, and a true result is written as "Đạt".
  expect(field('fld_kq')!.value).toBe('Đạt')
  const revised: Annex['formSchema'] = [
    { name: 'do', type: 'number' },
    { name: 'kq', computed: true, formula: 'do <= 25' },
  ]
  // The document is replaced while the dialog is open. Its draft still holds the fields with which
  // it was opened.
  allDocs[at] = { ...allDocs[at]!, attachments: [{ ...old, formSchema: revised }] }
  // Looked up from the field, because an earlier dialog with a save button of its own is still on
  // the page.
  field('fld_do')!.closest('dialog, .modal')!.querySelector<HTMLElement>('.modal-footer .btn-primary')!.click()
  await expect.poll(() => document.body.textContent).toContain('vừa được soát xét')
  // By the revised formula 26.5 would be over 25 and fail, so "Đạt" shows that the old form is
  // still in use.
  expect([field('fld_do')!.value, field('fld_kq')!.value]).toEqual(['26,5', 'Đạt'])
})

test('who fills in a form while its document is withdrawn hears it before the record is made', async () => {
  const annex: Annex = { id: 'c', code: 'BM-10', name: 'Sổ giao ca', formSchema }
  const at = allDocs.push({ id: 'f', docCode: 'TT-03', title: 'Giao ca', status: 'active', attachments: [annex] }) - 1
  openRecordModalForAttachment('f', 'c')
  drawNow()
  // On opening the document was in force, so this doubt is new to the dialog and stops the first
  // attempt to save.
  allDocs[at] = { ...allDocs[at]!, status: 'expired' }
  const buttons = document.querySelectorAll<HTMLElement>('.modal-footer .btn-primary')
  buttons[buttons.length - 1]!.click() // the dialogs before are still open
  await expect.poll(() => document.body.textContent).toContain('TT-03 vừa hết hiệu lực')
})

test('a time of keeping that cannot be read is said there, until a day is chosen', async () => {
  openRecordModal()
  drawNow()
  const [typed, until] = [byId('recordRetention')!, byId('recordExpiry')!]
  // Input sets the day and change marks the field, so both are sent. Gives the day then shown, and
  // whether the period is marked as refused.
  const type = async (input: HTMLInputElement, text: string) => {
    input.value = text
    for (const kind of ['input', 'change']) input.dispatchEvent(new Event(kind, { bubbles: true }))
    await new Promise((drawn) => setTimeout(drawn, 50))
    return [until.value, !!refusalOf(typed)]
  }
  const usual = until.value
  expect(usual).not.toBe('')
  // An unreadable period leaves the day before it standing: first the usual one, then the empty
  // one of "vĩnh viễn". A chosen day lifts the mark, and a readable period replaces that day
  // again.
  expect(await type(typed, '1O năm')).toEqual([usual, true])
  expect(await type(typed, 'vĩnh viễn')).toEqual(['', false])
  expect(await type(typed, 'theo hợp đồng')).toEqual(['', true])
  expect(await type(until, '2041-12-31')).toEqual(['2041-12-31', false])
  expect(await type(typed, '5 năm')).toEqual([usual, false])
})
