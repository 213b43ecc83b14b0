/*
 * Checks which steps each factory's chain shows, in what order, and which one is marked current.
 */
import { expect, test } from 'vitest'
import { processChain } from './process-chain'

const labels = (factory: string, stage?: string) =>
  processChain(factory, stage).map(({ label, current }) => (current ? `[${label}]` : label))

test('steps that a factory does in one go are one step of its chain', () => {
  // `taohat` has no step of its own here, so the mark moves to the drying step that absorbed it.
  expect(labels('A4', 'taohat')).toEqual(['Ngăn lưu trữ', '[Gia Công & Sấy]', 'Ép Bành & Bao Gói'])
  expect(labels('A1', 'canmu')).toEqual(['Xử lý mủ', 'Tạo đông', '[Cán kéo/mủ]', 'Tạo hạt', 'Sấy', 'Ép Bành & Bao Gói'])
  expect(labels('A2')).toEqual([
    'Pha loãng & HC',
    'Lắng',
    'Ly tâm',
    'Hoàn chỉnh',
    'Bồn trung chuyển',
    'Tồn trữ',
    'Xuất hàng',
  ])
})
