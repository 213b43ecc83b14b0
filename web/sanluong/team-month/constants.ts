// What the monthly sheet of a team presumes, for the company to confirm: further items, and what is scored by which points.

/** What a team does in a month, at most; beyond it somebody is asked. Tonnes of a month and a year, man-days or samples, metres. */
export const USUAL_MOST = { month: 400, year: 4000, count: 2000, metres: 20_000 }

/** Of section II. */
export const FURTHER_ITEMS = [
  { k: 'baoVe', n: 'Bảo vệ vườn cây', dvt: 'Công' },
  { k: 'duong', n: 'Tu sửa đường lô', dvt: 'm' },
  { k: 'diemTN', n: 'Vệ sinh điểm tiếp nhận mủ', dvt: 'Công' },
  { k: 'vatTu', n: 'Thu gom vật tư, rác thải trên lô', dvt: 'Công' },
] as const

export interface ScoredItem {
  n: string
  max: number
}
/** Appendices by which the month is scored. */
export const APPENDICES = {
  p3: {
    ten: 'PL3 — Vườn cây kinh doanh',
    muc: [
      { n: 'Tay nghề công nhân cạo', max: 40 },
      { n: 'Phòng trị bệnh, theo dõi cây gãy đổ', max: 30 },
      { n: 'Làm cỏ, chăm sóc vườn cây', max: 30 },
    ],
  },
  p4: {
    ten: 'PL4 — Vườn cây kiến thiết cơ bản',
    muc: [
      { n: 'Tỉa chồi, tạo tán', max: 40 },
      { n: 'Kiểm soát, điều trị bệnh', max: 30 },
      { n: 'Vệ sinh vườn cây', max: 30 },
    ],
  },
} as const satisfies Record<'p3' | 'p4', { ten: string; muc: readonly ScoredItem[] }>

/** From the best; the last one is listed only where somebody has it. */
export const TAPPER_GRADES = ['Xuất sắc', 'Giỏi', 'Khá', 'Trung bình', 'Kém'] as const
export const SIGNER = 'ĐỘI TRƯỞNG'
