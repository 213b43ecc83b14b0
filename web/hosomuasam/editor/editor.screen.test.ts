import { afterAll, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { drawNow, show } from '#components/screens'
import { luuNhaThau, taiNhaThau } from '#hosomuasam/contractors/book'
import { chonNhaThauTuBaoGia } from '#hosomuasam/contractors/choice'
import { goiMoi } from '#hosomuasam/core/package'
import { henLuu, luuGoi, packageDraft, page } from '#hosomuasam/page'
import { moGoi } from '#hosomuasam/packages/open-package'
import type { ProcurementPackage } from '#records/procurement'
import { addDays, today } from '#utils/dates'
import { publish } from '#utils/modules'
import { packageEditor } from './editor'
import { denO } from './go-to'

// What is still to be saved must not meet the records of other tests.
afterAll(() => packageDraft.close())

const low = { uid: 'an', role: 'user', department: 'kh' } as const
const line = (ten: string, price: number, dg: number | string = '') => ({
  ten,
  dvt: 'cái',
  sl: 2,
  g: [price, price + 10, ''],
  dg,
  vat: 8,
})
const year = addDays(today(), -290).slice(0, 4) // with its October behind us

async function begin(more: Partial<ProcurementPackage> = {}) {
  const pack = {
    ...goiMoi(undefined, 'an', `${year}-10-01`),
    _ver: 1,
    sua_boi: 'an',
    ten_goi: 'mua máy in',
    items: [line('Máy in', 1000, 900), line('Mực', 100)],
    bao_gia: [{ ten: 'Công ty An Phát', ncc: { mst: '3900' } }],
    ...more,
  }
  const { documents } = await withBackend(
    { 'appPermissions/hosomuasam_department_access': { departments: ['kh'] }, 'hsms_goi/a': pack },
    { as: low },
  )
  publish({ currentUser: { ...low, id: 'an', hoTen: 'An' } })
  document.body.innerHTML = '<div id="chinh"></div><div id="dialogs"></div><div id="toasts"></div>'
  show('chinh', () => page.package && packageEditor())
  await moGoi('a')
  drawNow()
  await vi.waitFor(() => expect(document.querySelector('#thanTab [data-k]')).toBeTruthy())
  return documents
}
const field = (path: string) => document.querySelector<HTMLInputElement>(`[data-k="${path}"]`)!
function type(path: string, value: string) {
  const element = field(path)
  element.focus()
  element.value = value
  element.dispatchEvent(new Event('input', { bubbles: true }))
  element.dispatchEvent(new Event('change', { bubbles: true }))
  element.blur()
  drawNow()
  return element
}
const text = () => document.body.textContent!
const press = (label: string) =>
  vi.waitFor(() => {
    const button = [...document.querySelectorAll('button')].reverse().find((one) => one.textContent?.trim() === label)
    expect(button, label).toBeTruthy()
    button!.click()
  })

test('days, numbers and terms go into the package as they are typed', async () => {
  const documents = await begin({ ngay: { dn: `${year}-10-01`, tm: `${year}-10-02`, hd: `${year}-10-20` } })
  expect(type('ten_goi', 'mua máy in màu').isConnected).toBe(true) // the first letter leaves the cursor where it is
  denO('vb', 'ngay.dn')
  expect(type('ngay.dn', '31/02').classList).toContain('is-invalid')
  expect(page.package!.ngay.dn).toBe(`${year}-10-01`)
  type('ngay.dn', `5/10/${year}`)
  expect(page.package!.ngay).toMatchObject({ dn: `${year}-10-05`, tm: `${year}-10-05`, hd: `${year}-10-20` })
  expect(field('ngay.tm').value).toBe(`05/10/${year}`)

  denO('hang', 'items.0.dg') // shows the column of the contractor's prices
  expect(type('items.0.sl', '1500').value).toBe('1.500')
  expect(type('items.0.dg', '').value).toBe('')
  type('bao_gia.2.ten', 'Ba')
  expect(page.package!.items[0]).toMatchObject({ sl: 1500, dg: '' })

  denO('hd', 'hd.tg')
  expect(text()).toContain('thanh toán 2 đợt (có tạm ứng)')
  type('hd.tg', '20')
  await press('Một lần 100%')
  drawNow()
  expect(text()).toContain('thanh toán một lần')
  expect(await luuGoi()).toBe(true)
  expect(documents.get<ProcurementPackage>('hsms_goi/a')).toMatchObject({
    hd: { tg: 20, xac_nhan: true, dot: [{ pct: 100 }] },
    bao_gia: [{ ten: 'Công ty An Phát' }, {}, { ten: 'Ba' }],
  })
})

test('the day of payment and a late invoice are typed once the mark is set, and corrected while it is taken back', async () => {
  const documents = await begin({})
  denO('tt')
  const mark = () => {
    field('thanh_toan.xong').click()
    drawNow()
  }
  const stored = async (ngay: string) => {
    expect(await luuGoi()).toBe(true)
    expect(documents.get<ProcurementPackage>('hsms_goi/a')!.thanh_toan).toEqual({ xong: true, ngay })
  }
  mark()
  expect(await luuGoi()).toBe(true)
  type('thanh_toan.ngay', `5/10/${year}`)
  await stored(`${year}-10-05`)
  type('thanh_toan.ngay', `6/10/${year}`)
  await stored(`${year}-10-05`)
  for (const [path, value] of Object.entries({ so: '217', kyhieu: '1C26TSD' })) {
    type(`hoa_don.${path}`, value)
    expect(await luuGoi()).toBe(true)
  }
  type('hoa_don.so', '218')
  expect(documents.get<ProcurementPackage>('hsms_goi/a')!.hoa_don).toMatchObject({ so: '217', kyhieu: '1C26TSD' })
  mark()
  type('thanh_toan.ngay', `6/10/${year}`)
  expect(await luuGoi()).toBe(true)
  mark()
  await stored(`${year}-10-06`)
})

test('a payment mark that only administrators may still take back returns, and the rest can be saved', async () => {
  const documents = await begin({ thanh_toan: { xong: true } })
  documents.set('hsms_chi_muc/a', { tra_luc: new Date(Date.now() - 5 * 864e5) })
  denO('tt')
  field('thanh_toan.xong').click()
  expect(page.package!.thanh_toan!.xong).toBe(false)
  await vi.waitFor(() => expect(page.package!.thanh_toan!.xong).toBe(true))
  drawNow()
  expect(field('thanh_toan.xong').checked).toBe(true)
  denO('chung')
  type('thoi_gian_th', 'Tháng 12')
  expect(await luuGoi()).toBe(true)
  await vi.waitFor(() => expect(document.body.textContent).toContain('giữ nguyên: Gói đã thanh toán xong quá'))
})

test('a value that the server refuses keeps nothing else from being saved', async () => {
  const documents = await begin()
  const pack = page.package!
  const [ngay, ten_goi] = [pack.ngay, pack.ten_goi]
  pack.ngay = { ...ngay, dn: '1025-10-02' }
  henLuu()
  expect(await luuGoi()).toBe(false)
  pack.thoi_gian_th = 'Tháng 12'
  henLuu()
  expect(await luuGoi()).toBe(false)
  expect(documents.get('hsms_goi/a')).toMatchObject({ thoi_gian_th: 'Tháng 12', ngay, ten_goi, _ver: 2 })
  expect(packageDraft.unsaved).toBe(true)
  pack.ngay = { ...ngay, dn: `${year}-10-02` }
  henLuu()
  expect(await luuGoi()).toBe(true)
  expect(documents.get('hsms_goi/a')).toMatchObject({ ngay: { dn: `${year}-10-02` }, _ver: 3 })
})

test('in a long estimate, whose lines come little by little, a line that somebody is led to or adds stands at once', async () => {
  page.tab = 'chung'
  await begin({ items: Array.from({ length: 60 }, (_, at) => line(`Vật tư ${at}`, 100)) })
  denO('hang', 'items.40.sl')
  expect(field('items.40.sl').value).toBe('2')
  document.getElementById('btnThemDong')!.click()
  expect(document.activeElement).toBe(field('items.60.ten'))
  expect(await luuGoi()).toBe(true)
})

test('a quotation becomes the contractor; negotiated prices and the entries of others stay', async () => {
  const documents = await begin()
  chonNhaThauTuBaoGia(0)
  expect(page.package!.ncc).toMatchObject({ ten: 'CÔNG TY AN PHÁT', mst: '3900' })
  await press('Giữ giá đang có')
  expect(page.package!.items.map(({ dg }) => dg)).toEqual([900, ''])
  chonNhaThauTuBaoGia(0)
  await press('Chép giá báo giá 1')
  expect(page.package!.items.map(({ dg }) => dg)).toEqual([1000, 100])
  denO('hang', 'items.0.g.0')
  type('items.0.g.0', '1.050')
  type('items.1.dg', '95')
  type('items.1.g.0', '110')
  expect(
    page.package!.items.map(({ dg }) => dg),
    'a corrected quotation, a negotiated price',
  ).toEqual([1050, 95])

  denO('hd', 'ncc.mst')
  type('ncc.ten', 'CÔNG TY AN PHÚ')
  expect(page.package!.ncc.ten_thuong).toBe('Công ty An Phú')
  type('ncc.ten_thuong', 'An Phú')
  type('ncc.ten', 'CÔNG TY AN PHÁT')
  expect(page.package!.ncc.ten_thuong).toBe('An Phú')
  expect(field('ncc.mst').className).toContain('warning')
  type('ncc.mst', '3901')
  expect([page.package!.ncc_can_kiem, field('ncc.mst').className.includes('warning')]).toEqual([[], false])

  documents.set('hsms_nha_thau/3901', { ten: 'CŨ', mst: '3901', tk: '77', tao_boi: 'binh' })
  await luuNhaThau()
  expect(documents.get('hsms_nha_thau/3901')).toMatchObject({ ten: 'CŨ' })
  expect(text()).toContain('đã có trong danh bạ (người khác lưu)')
  documents.set('hsms_nha_thau/3901', { ten: 'CŨ', mst: '3901', tk: '77', tao_boi: 'an' })
  await luuNhaThau()
  expect(documents.get('hsms_nha_thau/3901')).toMatchObject({ ten: 'CÔNG TY AN PHÁT', tk: '77', tao_boi: 'an' })
  page.package!.ncc.mst = 'a/b'
  await luuNhaThau()
  await taiNhaThau()
  expect(page.contractors.map(({ mst }) => mst).sort()).toEqual(['3901', 'a/b'])

  type('ncc.tk', '77')
  type('ncc.ten', 'CÔNG TY BÌNH MINH')
  expect(page.package!.ncc_can_kiem, 'the account is still the former firm’s').toEqual(['mst', 'tk'])
  type('ncc.mst', '3901')
  const saving = luuNhaThau()
  await press('Xem lại mã số thuế')
  await saving
  expect(documents.get('hsms_nha_thau/3901'), 'as is its tax code').toMatchObject({ ten: 'CÔNG TY AN PHÁT' })
})
