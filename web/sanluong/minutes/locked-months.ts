// Minutes of months whose sheet is locked already: there their work is missing, and in another month it counts again.
import type { WorkMinutes } from '#records/field-minutes'
import { TEAM_MONTHS, type TeamMonth } from '#records/team-months'
import { thisMonth } from '#utils/dates'
import { doc } from '#utils/db'
import { readDocuments } from '#utils/lists/whole-collection'
import { hostPage } from './host'

/** What the person is told before minutes are stored, corrected or deleted. Nothing where it cannot be read now. */
export async function lockedMonths(minutes: readonly Pick<WorkMinutes, 'ngay' | 'idphongban'>[]): Promise<string[]> {
  const ids = minutes
    .filter(({ ngay, idphongban }) => idphongban && ngay.slice(0, 7) < thisMonth())
    .map(({ ngay, idphongban }) => `${ngay.slice(0, 7)}__${idphongban}`)
  const places = [...new Set(ids)].map((id) => doc(hostPage.db, TEAM_MONTHS, id))
  const sheets = await readDocuments<TeamMonth>(places).catch(() => [])
  return sheets.flatMap((sheet) =>
    sheet?.chot
      ? `Khối lượng tháng ${sheet.thang.split('-').reverse().join('/')} của ${sheet.doiTen} đã chốt: báo admin mở chốt rồi chốt lại, không thì việc này bị thiếu hoặc tính hai lần.`
      : [],
  )
}
