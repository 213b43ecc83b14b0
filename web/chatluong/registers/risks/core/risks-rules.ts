// Rounds of risk assessment: their numbers, and what one still lacks.
import type { RiskRound } from '#records/laboratory-registers'
import { lacking } from '#chatluong/frame/core/lacking'

type Named = Pick<RiskRound, 'nam' | 'maDot'>
/** "RR-03/2026": the third of its year. */
export const placeOfRound = ({ nam, maDot }: Named): [year: string, number: number] => [
  String(nam),
  Number(/\d+/.exec(maDot)?.[0] ?? 0),
]

/** The highest number of the year, and one. */
export function nextCode(rounds: readonly Named[], year: number) {
  const numbers = rounds.map(placeOfRound).map(([of, number]) => (of === String(year) ? number : 0))
  return `RR-${String(Math.max(0, ...numbers) + 1).padStart(2, '0')}/${year}`
}

/** What a round still lacks. */
export function missingInRound(round: RiskRound): string[] {
  const approved = round.trangThai === 'daduyet'
  return lacking([
    [round.ngayThucHien, 'ngày thực hiện'],
    [round.nguoiThucHien, 'người thực hiện'],
    [round.tep?.length, 'bảng nhận diện rủi ro đính kèm'],
    [!approved || round.ketLuan, 'kết luận'],
    [!approved || round.ngayPheDuyet, 'ngày phê duyệt'],
    [!approved || round.nguoiPheDuyet, 'người phê duyệt'],
  ])
}
