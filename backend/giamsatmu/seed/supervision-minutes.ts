// Minutes of the sample company's supervision groups: those of the last weeks are signed, the newest still wait.
import type { Backend } from '#backend/services'
import { BB_KHOI, BB_TO_GS, BLOCK_FIELDS, COMMENT_FIELD, type Field, PRODUCTION } from '#giamsatmu/minutes/core/blocks'
import { DAYS_BACK, production, sourceOf } from '#giamsatmu/minutes/core/production'
import { pointPart, teamPart, codeStart, withNumber } from '#giamsatmu/minutes/core/code'
import { bbKyKey, membership } from '#giamsatmu/minutes/core/rights'
import { minutesStamp } from '#giamsatmu/minutes/core/values'
import { COL } from '#records/garden'
import {
  type MinutesMember,
  type MinutesSignature,
  type ProductionKind,
  SUPERVISION_MINUTES,
  type SupervisionMinutes,
} from '#records/supervision-minutes'
import type { ReceptionPoint, Unit } from '#records/units'
import { type Weighing, WEIGHINGS } from '#records/weighings'
import { addDays, today } from '#utils/dates'
import { dice } from '#backend/seed/dice'
import { accounts, type SampleRecords } from '#backend/seed/index'

const HOUR = 3_600_000
const remarks = ['Thực hiện đúng lịch phân công.', 'Còn vài trường hợp cần nhắc nhở.', 'Đã chấn chỉnh ngay tại lô.']
const times: Record<string, string> = {
  gioCao: '02:30',
  gioTrut: '09:30',
  gioCan: '10:15',
  gioXeDen: '11:00',
  gioXeDi: '11:40',
}

/**
 * Returns the records by path and writes nothing itself. Points, teams and weighings are read from
 * the documents, so they have to be there first; without points there are no minutes.
 */
export function sample({ documents }: Backend): SampleRecords {
  const points = documents.list<ReceptionPoint>(COL.to).map(({ data }) => data)
  const teams = documents.list<Unit>(COL.doi).map(({ data }) => ({
    idphongban: data.idphongban,
    ten_doi: data.ten_doi ?? '',
    prefix: data.prefix ?? '',
  }))
  const chance = dice(31)
  // Scales a draw to an index: with three remarks, 0.7 gives 2.1 and so the last one. The list
  // must not be empty.
  const one = <Item>(list: readonly Item[]) => list[Math.floor(chance() * list.length)]!
  const person = (uid: string): MinutesMember => ({ uid, ten: accounts[uid]?.hoTen ?? '' })
  const leader = person('admin')
  const members: MinutesMember[] = [
    { ...leader, vai: 'tt' },
    { uid: 'nv0014', ten: 'Đinh Văn Khải', vai: 'tv' },
    { ...person('doitruong'), vai: 'doi' },
  ]
  // Goes by the kind of field: a fixed hour by name, a number as text, a remark for free text,
  // else the first value offered. Comment fields stay empty, and so does an hour without an entry
  // in the table above.
  const valueOf = ({ name, kind, ...field }: Field) => {
    if (kind === 'time') return times[name] ?? ''
    if (kind === 'number') return String(name === 'vang' || name === 'caoChoang' ? 1 : 24)
    if (kind === 'area') return name === COMMENT_FIELD ? '' : one(remarks)
    return 'values' in field ? field.values[0]![0] : ''
  }

  const records: SampleRecords = {}
  for (let number = 0; number < 36 && points.length; number++) {
    // Steps of 1.4 days, rounded down, give 0, 1, 2, 4, 5 days back. As a step is longer than a
    // day, no two minutes share a day, which also keeps their ids apart.
    const day = addDays(today(), -Math.floor(number * 1.4))
    // Steps of seven mix the points: with ten of them the order is 0, 7, 4, 1.
    const { idbophan: point, idphongban: team, ten_to: name = '' } = points[(number * 7) % points.length]!
    const group = BB_TO_GS[number % 3]!
    // Everything is timed from 04:00 UTC of the day: blocks are entered at 05:00, the leader
    // confirms at 06:00, and the three members sign at 06:00, 07:00 and 08:00.
    const createdAtMs = Date.parse(`${day}T00:00:00Z`) + 4 * HOUR
    const stamps = { _boi: leader.uid, _ten: leader.ten, _luc: minutesStamp(createdAtMs + HOUR) }
    // The two newest minutes have just the blocks whose keys sort before m3. Production is left
    // out here because it is calculated below.
    const blocks = Object.keys(BB_KHOI).filter((block) => block !== PRODUCTION && (number > 1 || block < 'm3'))
    // Numbers 0 and 1 are drafts, 2 and 3 wait for signatures, and the rest are completed.
    const status = number < 2 ? 'nhap' : number < 4 ? 'choKy' : 'hoanThanh'
    const start = codeStart(day, teamPart(team, teams), pointPart(name || point), group.id)
    // Built for all minutes but used for completed ones alone; the key of a row joins the account
    // and its role.
    const signed = members.map(({ uid, ten, vai = 'tv' }, at): [string, MinutesSignature] => [
      bbKyKey(uid, vai),
      { ten, vai, luc: minutesStamp(createdAtMs + (2 + at) * HOUR), cach: 'dientu' },
    ])
    const confirmed = {
      soBienBan: withNumber(start, 1),
      xacNhan: { luc: minutesStamp(createdAtMs + 2 * HOUR), boi: leader.ten, uid: leader.uid },
    }
    // The rights lists come from the same members as the group, so they agree with each other. For
    // a draft the spread of false adds nothing, so it has no confirmation.
    const minutes: SupervisionMinutes = {
      maBienBan: withNumber(start, 1),
      ngay: day,
      toGiamSatId: group.id,
      toGiamSatTen: group.ten,
      doiId: team,
      doiTen: teams.find(({ idphongban }) => idphongban === team)?.ten_doi ?? team,
      diemGiao: point,
      toId: point,
      toTen: name,
      toTruongUid: leader.uid,
      toTruongTen: leader.ten,
      ...membership(members),
      phanCong: status === 'nhap' ? { m4: 'nv0014' } : {},
      chuKy: status === 'hoanThanh' ? Object.fromEntries(signed) : {},
      trangThai: status,
      ...(status !== 'nhap' && confirmed),
      nguoiLap: leader.ten,
      uid: leader.uid,
      createdAtMs,
      createdAt: new Date(createdAtMs),
    }
    // The stamps are spread last and would win over a field of the same name.
    const entered = blocks.map((block): [string, object] => {
      const fields = (BLOCK_FIELDS[block] ?? []).map((field) => [field.name, valueOf(field)])
      return [block, { ...Object.fromEntries(fields), ...stamps }]
    })
    // The same point and span of days as the job takes when it recalculates the tables.
    const slips = documents
      .list<Weighing>(WEIGHINGS, {
        where: [
          ['idbophan', '==', point],
          ['ngay', '>=', addDays(day, -DAYS_BACK)],
          ['ngay', '<=', day],
        ],
      })
      .map(({ data }) => data)
    // Simpler than in the job: no lot is excluded, every lot code is accepted, and workers appear
    // under their codes.
    const rules = {
      day,
      counts: () => true,
      lotOf: (slip: Weighing, kind: ProductionKind) => sourceOf(slip, kind, () => true),
      nameOf: String,
    }
    // The drafts get no production block, as if nobody had asked for the tables yet.
    if (number > 1) entered.push([PRODUCTION, { ...production(slips, rules), ...stamps }])
    const id = [day, group.id, team, point].join('_')
    records[`${SUPERVISION_MINUTES}/${id}`] = { ...minutes, ...Object.fromEntries(entered) }
  }
  return records
}
