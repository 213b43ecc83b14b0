import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { page } from '#nhienlieu/page'
import { BaoCaoExcel } from '#utils/papers/excel-report'
import { xuatExcel } from './export'
import { veTheoKhoang } from './load'

test('a fill stands under the wallet that paid it, also when its card has another holder by now', async () => {
  const day = '2026-12-31'
  const fill = { g: '07:10:05', cot: '3', loai: '2', lit: 20, the: 'A1' }
  await withBackend({
    [`nhienLieuNgay/${day}`]: {
      date: day,
      tongLit: 60,
      gd: [fill, ...['09:00:00', '11:00:00'].map((g) => ({ ...fill, g }))],
    },
    'nhienLieuSoCai/a': { kieu: 'do', ngay: day, luot: `${day}-071005-3`, hoTen: 'Khải', lit: -20 },
    'nhienLieuVi/ca': { hoTen: 'Ca', the: ['A1'] },
    'nhienLieuVi/bao': { hoTen: 'Bảo', the: [], giuThe: [{ the: 'A1', tu: '', den: `${day} 10:00` }] },
  })
  page.khoang = { tu: day, den: day }
  await veTheoKhoang()
  const written = vi.spyOn(BaoCaoExcel, 'xuatNhieu').mockResolvedValue(null)
  await xuatExcel()
  const fills = written.mock.lastCall![0].trang.find(({ sheet }) => sheet === 'Luot cap')!
  expect(fills.dong.map((row) => (row as unknown[]).at(-2))).toEqual(['Khải', 'Bảo', 'Ca'])
})
