// Some problems in the gardens, at every stage of their way.
import { ALERTS, type GardenAlert } from '#records/alerts'
import { COL } from '#records/garden'
import { teams, type TeamPrefix } from '#records/teams'
import { addDays, today } from '#utils/dates'
import { makeGardens, unitId, wholeCompany } from './garden'
import type { SampleRecords } from '#backend/seed/index'

/**
 * The status decides which further fields a row gets below, and the place in the list decides its
 * team, lot and dates.
 */
const notes: [kind: string, note: string, status: GardenAlert['status']][] = [
  ['gaydo', 'Gió mạnh đêm qua, gãy khoảng 15 cây ở hàng giáp đường liên lô.', 'active'],
  ['benh', 'Lá rụng nhiều bất thường, nghi phấn trắng.', 'assigned'],
  ['miengcao', 'Khoảng 20 cây khô miệng cạo, đề nghị cho nghỉ cạo.', 'inprogress'],
  ['ngap', 'Nước đọng sau mưa, xe gom mủ không vào được.', 'pending'],
  ['chay', 'Cỏ khô sát bìa lô, cần làm đường băng cản lửa.', 'assigned'],
  ['matcap', 'Mất mủ chén ở 3 hàng cuối lô.', 'resolved'],
]

export function sample(): SampleRecords {
  const day = today()
  const { lots } = makeGardens(wholeCompany, day)
  const records: SampleRecords = {}
  for (const [row, [alertType, note, status]] of notes.entries()) {
    const team = (row % 2 ? 'SV' : 'VA') as TeamPrefix
    // Rows step through the team's lots by seven: row 0 takes index 11, row 5 index 46. The
    // gardens must therefore be those of the whole company; the four lots per team of the small
    // one would leave this undefined.
    const lot = lots.filter(({ idphongban }) => idphongban === unitId(team))[11 + row * 7]!
    // The offset is written out, so the moment is the same whatever time zone the server runs in.
    const at = (days: number) => new Date(`${addDays(day, days)}T08:10:00+07:00`)
    // Only an 'active' problem has nobody to handle it yet. For the others odd rows are due
    // yesterday and even rows in five days, which gives the sample both overdue and open work.
    const given = status !== 'active'
    const head = { assignedToId: 'nv0014', assignedToName: 'Đinh Văn Khải' }
    records[`${ALERTS}/mau-${row + 1}`] = {
      lotId: lot.idvc_danhmuc_lo,
      lotName: lot.ten_lo,
      team: `Đội sản xuất ${teams[team]}`,
      doiId: lot.idphongban,
      toId: lot.idbophan,
      alertType,
      status,
      note,
      imageUrl: '',
      createdBy: 'doitruong',
      createdByName: 'Phạm Văn Đội',
      createdAt: at(-9 + row),
      updatedAt: at(-2),
      source: 'app-sanluong',
      ...(given && {
        ...head,
        assignedTeam: '',
        assignedAt: at(-5),
        assignedBy: 'admin',
        assignedByName: 'Lê Minh Quản',
        primaryAssignment: { ...head, assignedAt: at(-5).toISOString(), assignedBy: 'admin' },
        dueDate: addDays(day, row % 2 ? -1 : 5),
      }),
      ...(status === 'pending' && { handleNote: 'Đã khơi mương thoát nước.', handledAt: at(-1), handledBy: 'nv0014' }),
      ...(status === 'resolved' && { resolvedAt: at(-1), approvedAt: at(-1), approvedByName: 'Lê Minh Quản' }),
    } satisfies GardenAlert
  }
  // The map goes by alertType: here 'chay' alone has a person of its own.
  records[`${COL.rights}/alert_routing`] = { map: { chay: { name: 'Lý Thị Thanh Tâm', toId: 'nv0012' } } }
  return records
}
