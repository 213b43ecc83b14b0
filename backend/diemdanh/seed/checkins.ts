// A fortnight of attendance: most by face, some by hand and still to be decided.
import { type Checkin, CHECKINS } from '#records/checkins'
import { PERSONNEL } from '#records/personnel'
import { addDays, today } from '#utils/dates'
import { settings } from '#utils/settings'
import { dice } from '#backend/seed/dice'
import type { SampleRecords } from '#backend/seed/index'

/**
 * The keys are written again in sample(), where each person gets his team, so both places must
 * change together.
 */
const teams = { 'to-1': 'Tổ 1 Veloa', 'to-2': 'Tổ 2 Veloa' }
const people =
  `Trần Thị Lành|Phạm Văn Sớm|Lê Thị Mủ|Nguyễn Văn Cạo|Đinh Thị Hoa|Võ Văn Rừng|Bùi Thị Sáng|Hồ Văn Kiên`.split('|')

export function sample(): SampleRecords {
  const records: SampleRecords = {}
  const unit = { department: 'doi-veloa', departmentName: 'Đội sản xuất Veloa' }
  for (const [id, name] of Object.entries(teams))
    records[`categoryTeams/${id}`] = { name, ...unit, createdAt: new Date() }
  const chance = dice(28)
  // The position in the list gives everything else: the first person is cn1 with code CN301 in
  // to-1, the second cn2 with CN302 in to-2.
  for (const [at, hoTen] of people.entries()) {
    const id = `cn${at + 1}`
    const employeeCode = `CN${String(301 + at)}`
    const team = at % 2 ? 'to-2' : 'to-1'
    records[`${PERSONNEL}/${id}`] = {
      hoTen,
      employeeCode,
      team,
      department: 'doi-veloa',
      role: 'user',
      status: 'active',
    }
    for (let back = 0; back < 14; back++) {
      // About one day in eight stays without a record, as if the person had not come.
      if (chance() < 0.12) continue
      const day = addDays(today(), -back)
      // The hour is 5 or 6, or 8 for who comes late. It must keep one digit, because the next line
      // but one writes a zero before it; the minutes run from 10 to 58 and need none.
      const hour = chance() < 0.85 ? 5 + Math.floor(chance() * 2) : 8
      const time = new Date(`${day}T0${hour}:${String(10 + Math.floor(chance() * 49))}:00+07:00`)
      // Today counts as well, and its drawn time may still lie ahead.
      if (time > new Date()) continue
      const byHand = chance() < 0.1
      // Day and person make the key, so nobody has two records for one day. Only what was entered
      // by hand today or on the two days before is still pending.
      records[`${CHECKINS}/${day}-${id}`] = {
        employeeId: id,
        employeeName: hoTen,
        employeeCode,
        checkinDate: day,
        checkinTime: time,
        checkinHour: hour,
        checkinMethod: byHand ? 'MANUAL_OVERRIDE' : chance() < 0.3 ? 'FACE_ID_LIVE' : 'FACE_ID_OFFLINE',
        confidence: byHand ? null : Math.round(600 + chance() * 200) / 10,
        location: { latitude: settings.centre.lat, longitude: settings.centre.lng, accuracy: 8 },
        nearestLot: null,
        assignedLot: '',
        locationStatus: 'OK',
        evidencePhotoUrl: '',
        exceptionReason: byHand ? 'Camera hỏng' : null,
        adminVerifiedStatus: byHand && back < 3 ? 'PENDING' : 'APPROVED',
        noFace: false,
        ...(byHand // a colleague decides on these
          ? { teamLeaderId: 'cn1', teamLeaderName: people[0] }
          : { teamLeaderId: 'doitruong', teamLeaderName: 'Phạm Văn Đội' }),
        createdAt: time,
      } satisfies Checkin
    }
  }
  return records
}
