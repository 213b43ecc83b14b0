import { expect, test } from 'vitest'
import type { WorkMinutes } from '#records/field-minutes'
import { checkWork, moTa, withRates, workTotals } from './core/work-kinds'
import { workPaper } from './core/work-paper'
import { withBackend } from '#backend/testing'
import { TEAM_MONTHS } from '#records/team-months'
import { lockedMonths } from './locked-months'

const spray = { benh: 'Phấn trắng', lan: '1', dt: '10' }
test.each([
  ['a lot of 10 ha, 2 % more', 'benh', { ...spray, dt: '10,2' }, [], 0],
  ['more than that', 'benh', { ...spray, dt: '10,21' }, [], 1],
  ['grades beside the diseased trees', 'benh', { ...spray, cap1: '5', cap2: '4', cap3: '3', cayBenh: '10' }, [], 1],
  ['more than all', 'benh', { ...spray, ptNT: '101' }, ['"% nghiệm thu" không quá 100.'], 0],
  ['decimals in a count', 'gaydo', { soCay: '1,5' }, ['"Số cây" phải là số nguyên.'], 0],
  ['less than nothing', 'gaydo', { soCay: '-3' }, ['"Số cây" không được âm.'], 0],
  ['more trees than a lot of 10 ha has', 'gaydo', { soCay: '8.001' }, [], 1],
  ['two signs', 'gaydo', { soCay: '1.5,5' }, ['"Số cây" phải là số.'], 0],
  ['a limit', 'mcm', { cayKT: '5', cayDat: '6' }, ['"Cây đạt" (6) lớn hơn "Cây kiểm tra" (5).'], 0],
  ['a limit of nothing', 'mcm', { cayKT: '0', cayDat: '6' }, [], 0],
  ['no amount at all', 'ganmcm', { ngua: '0' }, ['Nhập ít nhất một số lượng.'], 0],
])('check: %s', (_, kind, values, errors, warnings) => {
  const { loi, canh } = checkWork(kind, values, 10)
  expect([loi, canh.length]).toEqual([errors, warnings])
})

test('rates of a sum come from the sums; kinds that nobody knows are other work', () => {
  const minutes = [{ so: { cayKT: 10, cayDat: 10 } }, { so: { cayKT: 50, cayDat: 35 } }]
  expect(workTotals('mcm', minutes)).toEqual({ cayKT: 60, cayDat: 45, tyLe: 75 })
  expect(withRates('mcm', {}).tyLe).toBe('')
  expect(moTa('khác', { tenViec: 'Sửa đường', dvt: 'm', kl: 12.5 })).toBe(
    'Công việc khác: Sửa đường, m, Khối lượng 12,50',
  )
})

const stored = {
  loai: 'nongvu',
  loaiNV: 'mcm',
  ngay: '2026-05-03',
  loCode: 'VA<1',
  loKey: 'VA<1',
  tenLo: 'VA<1',
  dtLo: 4,
  so: { cayKT: 60, cayDat: 45 },
  thanhVien: '',
  ketLuan: 'lạ',
  photos: [],
  createdAt: '2026-05-04T01:05:00.000Z',
}

test('the paper: texts escaped, the day of the work, dots for the members, the rate', () => {
  const paper = workPaper(stored as unknown as WorkMinutes, { company: 'Cao su', team: 'Veloa', point: '' })
  for (const part of [
    'CAO SU',
    'ngày 03 tháng 05',
    '<b>VA&lt;1</b>, Đội',
    '…'.repeat(23),
    '75,00',
    'lúc 08:05',
    'Đạt.',
  ])
    expect(paper).toContain(part)
  expect(paper).not.toContain('Toạ độ')
})

test('who changes minutes of a month that is locked for the team is told', async () => {
  const sheet = (thang: string, chot: boolean) => ({ thang, doiId: 'DV.VA', doiTen: 'Đội Veloa', chot })
  await withBackend({
    [`${TEAM_MONTHS}/2026-05__DV.VA`]: sheet('2026-05', true),
    [`${TEAM_MONTHS}/2026-06__DV.VA`]: sheet('2026-06', false),
  })
  const told = await lockedMonths(['2026-05-03', '2026-06-03'].map((ngay) => ({ ngay, idphongban: 'DV.VA' })))
  expect(told).toEqual([expect.stringContaining('05/2026 của Đội Veloa đã chốt')])
})
