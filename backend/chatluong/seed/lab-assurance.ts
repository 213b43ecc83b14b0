// Evaluations of analysts through the year: most are good, one is not.
import { type Evaluation, EVALUATIONS, PT_ROUNDS, type PtRound } from '#records/laboratory-assurance'
import { PERSONNEL, type Personnel, nameOfPerson } from '#records/personnel'
import { INDICATORS } from '#chatluong/assurance/core/assured'
import { judgeEvaluation } from '#chatluong/assurance/core/evaluation'
import { changeCell } from '#chatluong/assurance/core/proficiency'
import { MV_2023_DATA, MV_VERSION_INFO } from '#chatluong/assurance/core/validation-data'
import type { Backend } from '#backend/services'
import { addDays, today, thisYear } from '#utils/dates'
import { round } from '#utils/numbers'
import type { SampleRecords } from '#backend/seed/index'

/** Usual results, around which the pairs lie. */
const middle: Record<string, number> = { CB: 0.02, TRO: 0.3, BH: 0.32, NITO: 0.37, Po: 41, PRI: 82, ML: 60, DRC: 60.1 }

/** Two years of rounds: one result is questionable. */
function proficiencyRounds(analyst: string): SampleRecords {
  const year = thisYear()
  // The round's id is built from its group, year and number, so the same round gets the same key
  // on each run.
  const kept = (one: PtRound) => [`${PT_ROUNDS}/pt-${one.nhom}-${one.nam}-${one.dot}`, one] as const
  return Object.fromEntries(
    [year - 1, year].flatMap((year, at) =>
      [1, 2].map((dot) => {
        const chiTieu = ['CB', 'TRO', 'Po', 'PRI', 'ML'].map((code, nth) => {
          const assigned = middle[code]!
          const sd = round(assigned * 0.04, 4)
          // The offset is in units of sd. The modulo term runs from 0 to 8, so ordinary results
          // stay within ±4/3 sd; CB in round 1 of last year gives (3 − 4) / 3, about −0.33. Only
          // PRI in round 1 of this year is set to 2.4: with 82 assigned and an sd of 3.28, the
          // result is 89.872.
          const far = at && dot === 1 && code === 'PRI' ? 2.4 : (((nth * 7 + dot * 3 + at) % 9) - 4) / 3
          const empty = {
            ma: code,
            nguoiThucHien: analyst,
            kqPhong: null,
            giaTriGan: assigned,
            sd,
            z: null,
            kyHieu: null,
            hoSo: [],
            ghiChu: '',
          }
          // The score fields start as null, and the result goes in through changeCell instead of
          // into the literal, so that the row is filled by the same rule as a typed cell.
          return changeCell(empty, 'kqPhong', round(assigned + far * sd, 4))
        })
        const month = dot === 1 ? '04' : '10'
        return kept({
          nam: year,
          dot,
          nhom: 'SVR',
          chuongTrinh: 'So sánh liên phòng cao su SVR',
          nhaCungCap: 'Chương trình So sánh liên phòng Á Châu (mẫu)',
          tuNgay: `${year}-${month}-05`,
          denNgay: `${year}-${month}-28`,
          chiTieu,
          createdAt: `${year}-${month}-05T02:00:00.000Z`,
          updatedAt: `${year}-${month}-28T02:00:00.000Z`,
        })
      }),
    ),
  )
}

export function sample({ documents }: Backend): SampleRecords {
  const people = documents
    .list<Personnel>(PERSONNEL)
    .filter(({ data }) => ['Võ Thị Nghiệm', 'Mai Xuân Lộc'].includes(nameOfPerson(data)))
  // The second match in list order is taken, then the first, then an empty id when neither person
  // is stored.
  const analyst = people[1]?.id ?? people[0]?.id ?? ''
  // An indicator needs a usual result above and an entry in MV_2023_DATA, which is read below
  // without a check.
  const keys = INDICATORS.map(({ key }) => key).filter((key) => key in middle)
  const all = Object.fromEntries(
    keys.flatMap((indicator, at) =>
      [20, 110, 200].map((ago, nth) => {
        // Each indicator is shifted by three more days: the third one's latest evaluation is 26
        // days ago, not 20.
        const evalDate = addDays(today(), -ago - at * 3)
        const [grade, figures] = Object.entries(MV_2023_DATA[indicator]!)[0]!
        const limit = figures.R!
        // The second result of a pair lies a part of R above the first. Only the latest ML
        // evaluation has a pair at 1.3 R, beyond the limit.
        const typed = [0.2, 0.5, indicator === 'ML' && !nth ? 1.3 : 0.7].map((part, row) => ({
          lot: String(120 + nth * 40 + row),
          sampleNo: String(row + 1),
          result1: middle[indicator]!,
          result2: round(middle[indicator]! + limit * part, 4),
        }))
        // The judgement is spread after the empty conclusion, so it can replace it, and before the
        // status, which it cannot change. The latest evaluation stays a draft.
        const evaluation: Evaluation = {
          evalDate,
          location: 'Phòng thử nghiệm',
          indicator,
          grade,
          mvVersion: MV_VERSION_INFO.version,
          performerId: analyst,
          evaluatorId: 'nv0017',
          conclusion: '',
          ...judgeEvaluation(typed, limit),
          status: nth ? 'signed' : 'draft',
          signedAt: nth ? evalDate : null,
          signedByName: nth ? 'Cao Thị Hiền' : null,
          createdAt: new Date(evalDate),
          updatedAt: new Date(evalDate),
        }
        // The audit samples refer to danhgia-ML-1 by this id, so the pattern and the order of the
        // three ages must stay.
        return [`${EVALUATIONS}/danhgia-${indicator}-${nth + 1}`, evaluation]
      }),
    ),
  )
  return { ...all, ...proficiencyRounds(analyst) }
}
