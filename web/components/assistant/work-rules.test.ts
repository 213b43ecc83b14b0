/*
 * Checks the findings that `work-rules` draws from lines written as the scans write them, and the
 * day arithmetic over the new year. The lines go through `findingsOf`, as they do in the dialog,
 * so the choice of the kind by id is tested along with its parser. The numbers sit on both sides
 * of the thresholds, and lines of a foreign form must yield nothing.
 */
import { expect, test, vi } from 'vitest'
import { findingsOf, ngayCach } from './work-rules'

/**
 * Strips only `<b>`, so any other markup that slipped through unescaped would show up in the
 * comparison.
 */
const plain = (texts: string[]) => texts.map((text) => text.replace(/<\/?b>/g, ''))
const found = (kind: string, lines: string[], so = lines.length) => plain(findingsOf({ id: `${kind}|V`, so }, lines))

test('what the lines of each kind tell', () => {
  const tsc = (...values: string[]) => values.map((value, at) => `0${at + 1}/12 · CN ${at} · TSC ${value}`)
  // 3,5 and 345 fit once the comma moves; 0,5 gives 5 and 600 gives 60, which do not. 10 and 55
  // are the limits themselves and count as neither low nor high.
  const [counted, rescued] = found('tsc_sai', tsc('3,5', '345', '0,5', '600', '10', '55'))
  expect(counted).toBe('2 dòng TSC dưới 10, 2 dòng trên 55.')
  expect(rescued).toContain('2/6 dòng nếu dời dấu phẩy')
  expect(found('tsc_sai', Array<string>(3).fill('02/12 · <i>An</i> · TSC 3')).at(-1)).toBe(
    'Lặp lại ở công nhân &lt;i&gt;An&lt;/i&gt; (3 lần).',
  )

  const days = (times: number) => ['03/12: 2 lượt, 1000 kg', `02/12: ${times} lượt, 1000 kg`, '01/12: 1 lượt, 1000 kg']
  expect(found('tsc_thieu', days(9))).toEqual([
    '3.000 kg mủ nước trong 3 ngày chưa quy khô được (TSC 30 % ≈ 900 kg khô).',
    'Ngày cũ nhất còn thiếu: 01/12 — làm từ ngày cũ trước.',
  ])
  expect(found('tsc_thieu', days(10))[2]).toContain('Ngày 02/12 thiếu cả 10 lượt')

  // 25 panels over 7 points give four points 4 panels and three points 3, so the finding that
  // needs 5 at one point stays away.
  const panels = Array.from({ length: 25 }, (_, at) => `P${at} · Điểm tiếp nhận ${at % 7}`)
  expect(found('phan_cao_trong', panels, 40).at(-1)).toBe('Danh sách dưới chỉ hiện 25/40 phần cạo — xem đủ trong app.')
  expect(found('phan_cao_trong', panels)).toEqual([
    'Tập trung ở Điểm tiếp nhận 0 (4 phần), Điểm tiếp nhận 1 (4 phần), Điểm tiếp nhận 2 (4 phần), Điểm tiếp nhận 3 (4 phần)….',
  ])
  expect(found('phan_cao_het_han', ['An · Q · hết hiệu lực 31/12', 'Bê · Q · hết hiệu lực 31/12'])[1]).toContain(
    'ngày 31/12 (2 người)',
  )

  const lots = ['Lô 3K · SVR 10 · 02/12', 'Lô 4K · SVR 10 · 02/12', 'Lô 5K · SVR L · 02/12']
  expect(found('lo_chua_nhap', lots)[1]).toContain('quên nhập cả ca')
  expect(found('lo_chua_nhap', lots.slice(1))[1]).toBe('Ngày SX từ 02/12 đến 02/12.')

  const shifted = (...pairs: string[]) =>
    pairs.map((pair) => `Lô 1 · ${pair.replace('>', ' ≠ app ').replace(/^/, 'QLCL ')}`)
  // The shifts are 1, 1, -1, 8 and 7 days: three of five is exactly the 60 % needed, and the
  // finding about large shifts gives way.
  const byOne = found(
    'ngay_sx_lech',
    shifted('31/12>01/01', '05/01>06/01', '07/01>06/01', '01/01>09/01', '02/01>09/01'),
  )
  expect(byOne[0]).toContain('app SAU QLCL 1 ngày (2 lô)')
  expect(byOne.slice(1)).toEqual([expect.stringContaining('3/5 lô chỉ lệch đúng 1 ngày')])
  expect(found('ngay_sx_lech', shifted('01/01>09/01'))[1]).toContain('từ 3 ngày trở lên')

  expect(found('ngan_hao_hut', ['Ngăn 1/2 · hao hụt -3,5 %', 'Ngăn 2/1 · hao hụt 9 %'])).toHaveLength(2)
  expect(
    found('gn_chua_giao', [
      '02/12 · Q · cân 900 kg · KHÔNG có phiếu giao nào',
      ...['03', '04', '05'].map((day) => `${day}/12 · V · mủ tạp cân 900 kg, giao 700 kg`),
    ]),
  ).toEqual([
    expect.stringContaining('1 lượt điểm tiếp nhận không có phiếu giao nào'),
    expect.stringContaining('Lặp lại ở V (3 ngày)'),
    expect.stringContaining('3 dòng chỉ lệch mủ tạp'),
  ])

  for (const kind of ['tsc_sai', 'tsc_thieu', 'lo_chua_nhap', 'ngay_sx_lech', 'ngan_hao_hut', 'new'])
    expect(found(kind, ['something else'])).toEqual([])
})

test('days lie close over the new year', () => {
  // 2028 is a leap year, so the correction has to be 366 days there and 365 in 2027.
  for (const year of ['2027', '2028']) {
    vi.setSystemTime(`${year}-01-02`)
    expect([ngayCach('02/01', '30/12'), ngayCach('30/12', '02/01'), ngayCach('05/06', '01/06')]).toEqual([3, -3, 4])
  }
  vi.useRealTimers()
})
