// What supervisors look for in the field. Entries store these texts.
export const VIOLATIONS = [
  'Cạo sát, phạm cây',
  'Cạo cạn',
  'Cạo sót cây',
  'Cạo sớm hơn giờ quy định',
  'Dày dăm, hao vỏ',
  'Lệch độ dốc miệng cạo',
  'Vượt ranh tiền, ranh hậu',
  'Trút sót mủ',
  'Mủ lẫn tạp chất',
  'Pha nước vào mủ',
  'Chén, kiềng, máng không vệ sinh',
  'Bôi thuốc kích thích sai quy định',
] as const
