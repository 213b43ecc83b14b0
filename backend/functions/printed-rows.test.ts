import { expect, test } from 'vitest'
import { printedQuotation } from '#backend/hosomuasam/functions/procurement-answers'
import { printedRequest } from '#backend/vpp/functions/supply-letters'

test('a row whose name takes several lines is read whole', () => {
  const prices = `12 Lê Lợi
1
Máy in laser, in
2 mặt, model L240-
dn
cái 4 5.000.000 20.000.000
2 Công lắp đặt gói 1 500,000 đ 500,000 đ
3
Dây mạng
Cat6 mét 10 9.000 90.000
Cộng tiền hàng: 20.590.000
Thuế GTGT 8%: 1,647,200`
  expect(printedQuotation(prices)).toMatchObject({
    items: [
      { ten: 'Máy in laser, in 2 mặt, model L240-dn', sl: 4, don_gia: 5_000_000 },
      { ten: 'Công lắp đặt', don_gia: 500_000 },
      { ten: 'Dây mạng Cat6', dvt: 'mét', thanh_tien: 90_000 },
    ],
    tien_hang: 20_590_000,
    vat_nhom: [{ pct: 8, tien: 1_647_200 }],
  })
  const letter = 'Giấy đề nghị\n1 Giấy A4 ram 4\n2\nBút bi hộp 12\nmàu xanh\ncây 5 cho tổ bảo vệ\nNơi nhận'
  expect(printedRequest(letter)!.mat_hang).toMatchObject([
    { ten_hang: 'Giấy A4', so_luong: '4' },
    { ten_hang: 'Bút bi hộp 12 màu xanh', dvt: 'cây', so_luong: '5', ghi_chu: 'cho tổ bảo vệ' },
  ])
})
