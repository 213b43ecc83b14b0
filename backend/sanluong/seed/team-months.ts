// One sheet of the sample company that was drawn up and locked: the month before last, of the first team.
import { type TeamFigures, type TeamMonth, TEAM_MONTHS } from '#records/team-months'
import { TAPPER_GRADES } from '#sanluong/team-month/constants'
import { completeEntries } from '#sanluong/team-month/core/sheet'
import { addMonths, thisMonth } from '#utils/dates'
import { unitId } from './garden'
import type { SampleRecords } from '#backend/seed/index'

/**
 * Holds fixed figures for one team and wraps them in a month sheet that is already locked. The
 * figures must agree with one another: `tong` is 208,740 both as the sum of the four latex kinds
 * and as `thuong` plus `cn`, and the tapper grades 5, 7, 4, 2 and 0 add up to 18. The month and
 * its stamps are reckoned from the present month at each call.
 */
const soLieu: TeamFigures = {
  sl: {
    nuoc: 182_450,
    chen: 24_310,
    day: 1_120,
    dong: 860,
    nuocF: 561_380,
    chenF: 44_200,
    dayF: 1_860,
    dongF: 1_610,
    tong: 208_740,
    thuong: 181_320,
    cn: 27_420,
    ngay: 27,
    donVi: ['NT Veloa'],
  },
  quiTra: 0,
  khNam: 1_950_000,
  cv: [{ nd: 'Phát dọn cỏ giữa hàng', dvt: 'Ha', kl: 36.4, gc: 'Công 54,60 · Lô VA1.22002' }],
  tn: { tong: 18, loai: Object.fromEntries(TAPPER_GRADES.map((grade, at) => [grade, [5, 7, 4, 2, 0][at]!])) },
  soChuyen: 62,
  nguon: 'server',
}

export function sample(): SampleRecords {
  const month = addMonths(thisMonth(), -2)
  // Run in May, this gives the sheet of March, stamped 4 April, so the stamp lies in the past.
  const at = `${addMonths(month, 1)}-04T03:00:00.000Z`
  const doiId = unitId('VA')
  // Spread first, so that the fields below win over what the completed entries may hold.
  const sheet: TeamMonth = {
    ...completeEntries({ kh: { thang: 200 }, cong: { doMu: 54, tsc: 189 }, kyTen: 'Phạm Văn Đội' }),
    thang: month,
    doiId,
    doiTen: 'Đội sản xuất Veloa',
    chot: true,
    soLieu,
    chotAt: at,
    chotBy: 'admin',
    chotByName: 'Lê Minh Quản',
    createdAt: at,
    createdBy: 'admin',
    updatedAt: at,
    updatedBy: 'admin',
    updatedByName: 'Lê Minh Quản',
  }
  return { [`${TEAM_MONTHS}/${month}__${doiId}`]: sheet }
}
