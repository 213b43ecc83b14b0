import { beforeEach, expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { dateField } from '#components/fields/date-field'
import { openDialog } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { ModalForm } from '#components/forms/modal-form'
import { drawNow } from '#components/screens'
import { passesDeclaration } from '#components/forms/stands'
import { LOT_VISIT_FIELDS } from '#records/lot-visits'
import { PANEL_FIELDS } from '#records/panels'
import { loadLo } from '#sanluong/catalogs'
import { ALLDOIS, DOIS, LOS, refill, TOS } from '#sanluong/page'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { db, doc, runTransaction, setDoc, updateDoc } from '#utils/db'
import { completeRecord } from '#utils/documents/complete'
import { publish } from '#utils/modules'
import { readInventory } from './core/lot-inventory'
import { openLoForm } from './lot-form'

const lots = {
  'cansanluong_doi/V': { idphongban: 'V' },
  'cansanluong_lo/VA1': { idvc_danhmuc_lo: 'VA1', ten_lo: '1', idphongban: 'V', dienTich: -7, slcc: 5, la: 'x' },
}
const at = (id: string) => doc(db, 'cansanluong_lo', id)
const dialogs = () => [...document.querySelectorAll<HTMLElement>('[role=dialog], [role=alertdialog]')]
const press = (name: string) =>
  [...dialogs().at(-1)!.querySelectorAll('button')].find((one) => one.textContent!.includes(name))!.click()
function type(id: string, value: string) {
  const field = document.getElementById(id) as HTMLInputElement
  field.value = value
  for (const name of ['input', 'change']) field.dispatchEvent(new Event(name, { bubbles: true }))
  drawNow()
}
beforeEach(async () => {
  await CatalogCache.forget('cansanluong_lo')
  document.body.innerHTML = '<div id="page"></div>'
  for (const list of [ALLDOIS, DOIS]) refill(list, [{ id: 'V', idphongban: 'V', ten_doi: 'Đội Veloa', prefix: 'va' }])
  publish({ CAN_EDIT: true, currentUser: { id: 'tester', role: 'admin' } })
  return () => {
    for (const list of [ALLDOIS, DOIS, TOS, LOS]) refill(list as unknown[], [])
    publish({ CAN_EDIT: undefined, currentUser: undefined })
  }
})

test('server: only what a write changes is judged; unknown fields stay', async () => {
  const backend = await withBackend(lots)
  await updateDoc(at('VA1'), { slcc: 6 }) // -7 ha stands there already
  await updateDoc(at('VA1'), { neu: 'unknown' })
  const refusal = await updateDoc(at('VA1'), { dienTich: -8 }).catch((error: unknown) => error)
  expect([refusal, reasonOf(refusal)]).toMatchObject([{ code: 'invalid-argument' }, 'Diện tích: từ 0 đến 300 ha'])
  await expect(updateDoc(at('VA1'), { namTrong: 3010 })).rejects.toThrow('Năm trồng: từ 1900')
  await expect(updateDoc(at('VA1'), { idphongban: 'W' })).rejects.toThrow('Đội: không có "W"')
  await expect(setDoc(at('VA9'), { dienTich: -7 })).rejects.toThrow('Diện tích')
  await runTransaction(db, async (all) => {
    // the record moves to another code, -7 ha with it
    const old = await all.get(at('VA1'))
    all.set(at('VA2'), { ...old.data(), idvc_danhmuc_lo: 'VA2' })
    all.delete(at('VA1'))
  })
  expect(backend.documents.get('cansanluong_lo/VA2')).toMatchObject({ dienTich: -7, slcc: 6, la: 'x', neu: 'unknown' })
})

test('form: refused at the field, asked once, and the old value lets the rest be saved', async () => {
  const backend = await withBackend(lots)
  await loadLo()
  void openLoForm('VA1')
  drawNow()
  type('f_giong', 'PB 255')
  press('Lưu')
  await expect.poll(() => dialogs().length).toBe(0)
  expect(backend.documents.get('cansanluong_lo/VA1')).toMatchObject({ dienTich: -7, giong: 'PB 255' })
  void openLoForm('VA1')
  drawNow()
  type('f_dientich', '-9')
  const field = document.getElementById('f_dientich')!
  expect(field.closest('.col-12')!.textContent).toContain('từ 0 đến 300 ha')
  expect(field.classList).toContain('is-invalid')
  press('Lưu')
  await expect.poll(() => dialogs()[0]!.querySelector('.k-problem')?.textContent).toContain('từ 0 đến 300 ha')
  type('f_dientich', '90')
  press('Lưu')
  await expect.poll(() => dialogs().at(-1)!.textContent).toContain('Diện tích: 90, thường từ 0,1 đến 60 ha')
  press('Vẫn lưu')
  await expect.poll(() => dialogs().length).toBe(0)
  expect(backend.documents.get('cansanluong_lo/VA1')).toMatchObject({ dienTich: 90 })
})

test('workbook and reader', () => {
  const rows = [
    ['Mã lô', 'DT 01/01/2026', 'Năm trồng'],
    ['VA1', -4, 2010],
    ['VA2', 90, 3010],
  ]
  const { loi, ngo, rows: read } = readInventory([{ name: '', rows }], [])
  expect([loi, ngo]).toEqual([
    ['dòng 2: Diện tích: từ 0 đến 300 ha', expect.stringContaining('dòng 3: Năm trồng')],
    ['dòng 3: Diện tích: 90, thường từ 0,1 đến 60 ha'],
  ])
  expect(read.map(({ lot }) => lot)).toMatchObject([{ namTrong: 2010 }, { dienTich: 90 }])
  expect(completeRecord(LOT_VISIT_FIELDS, { loCode: 7, photos: 'x', topics: 5, more: 1 })).toMatchObject({
    loCode: '7',
    photos: ['x'],
    topics: [],
    more: 1,
  })
})

test('a form from descriptions', async () => {
  const saved: object[] = []
  const form = ModalForm.create<object>('t', {
    titleConfig: { create: 'Thêm', edit: 'Sửa' },
    holds: PANEL_FIELDS,
    fields: [
      { key: 'dien_tich', label: 'Diện tích', type: 'number' },
      { key: 'ngay_hieuluc', label: 'Từ', type: 'date' },
      { key: 'so_cay_cao', type: 'number' },
    ],
    onSave: (data) => saved.push(data),
  })
  form.open({ id: 'a', dien_tich: 5, ngay_hieuluc: '2026-01-01', so_cay_cao: -4 })
  drawNow()
  type('t_ngay_hieuluc', '2062-12-24')
  press('Lưu')
  await expect
    .poll(() => document.getElementById('t_ngay_hieuluc_error')!.textContent)
    .toContain('Ngày hiệu lực: từ 01/01/2000 đến')
  type('t_ngay_hieuluc', '2026-02-01')
  type('t_dien_tich', '20')
  press('Lưu')
  await expect.poll(() => dialogs().at(-1)!.textContent).toContain('Diện tích: 20, thường từ 0,1 đến 5 ha')
  press('Vẫn lưu')
  await expect.poll(() => saved).toMatchObject([{ dien_tich: 20, so_cay_cao: -4 }])
  await expect.poll(() => dialogs().length).toBe(0)
})

test('a date is marked until it is typed anew', async () => {
  const typed = () => ({ ngay_hieuluc: (document.getElementById('d') as HTMLInputElement).value })
  openDialog({
    title: 'Ngày',
    body: () => dateField({ id: 'd', value: '2026-01-01' }),
    save: { label: 'Lưu', run: (dialog) => passesDeclaration(dialog, PANEL_FIELDS, typed(), () => 'd') },
  })
  drawNow()
  type('d', '2062-12-24')
  press('Lưu')
  const marked = () => document.getElementById('d')?.classList.contains('is-invalid')
  await expect.poll(marked).toBe(true)
  type('d', '2026-03-01')
  expect(marked()).toBe(false)
  press('Lưu')
  await expect.poll(() => dialogs().length).toBe(0)
})
