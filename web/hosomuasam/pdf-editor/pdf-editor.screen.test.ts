import { afterAll, expect, test, vi } from 'vitest'
import { savePdf } from '#utils/papers/pdf-changing'
import { doiThuTu, lenh } from './pdf-editor'
import { T, type Trang } from './state'

const before = { ...T }
afterAll(() => Object.assign(T, before))

const ids = () => T.trang.map(({ id }) => id).join(' ')

test('pages are moved, copied and removed, each with a way back; only the whole document counts as saved', async () => {
  const { PDFDocument } = await import('@cantoo/pdf-lib')
  const source = await PDFDocument.create()
  for (let n = 0; n < 3; n++) source.addPage()
  const page = (so: number): Trang => ({ id: -1 - so, nguon: 0, so, xoay: 0, chu: [], chon: false })
  const shown = { rotate: 0, getViewport: () => ({ rotation: 0, width: 595, height: 842 }) }
  T.nguon = [{ ten: 'a', bytes: await savePdf(source), js: {} as never, trang: [shown, shown, shown] as never }]
  T.trang = [page(0), page(1), page(2)]

  for (const at of [1, 2]) doiThuTu(1, at) // before and behind itself
  expect([ids(), T.lich.length]).toEqual(['-1 -2 -3', 0])
  doiThuTu(0, 3)
  expect(ids()).toBe('-2 -3 -1')
  doiThuTu(2, 1)
  expect(ids()).toBe('-2 -1 -3')
  T.trang[1]!.chon = true
  await lenh('nhan')
  expect(ids()).toMatch(/^-2 -1 \d+ -3$/)
  await lenh('xoaTr')
  expect(ids()).toMatch(/^-2 \d+ -3$/)
  for (let n = 0; n < 4; n++) await lenh('undo')
  expect(ids()).toBe('-1 -2 -3')
  await lenh('redo')
  expect(ids()).toBe('-2 -3 -1')

  const names: string[] = []
  vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(function (this: HTMLAnchorElement) {
    names.push(this.download)
  })
  T.trang[0]!.chon = true
  await lenh('tach')
  expect(T.chuaLuu).toBe(true)
  await lenh('luu')
  expect([T.chuaLuu, names]).toEqual([false, ['tai-lieu-tach-1-trang.pdf', 'tai-lieu-da-sua.pdf']])
  for (const one of T.trang) one.chon = true
  await lenh('xoaTr') // refused: no page would be left
  expect(T.trang).toHaveLength(3)
  vi.restoreAllMocks()
})
