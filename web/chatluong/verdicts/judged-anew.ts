// What other limits or rules make of lots that have their verdict. They hold from the moment they are saved, also for lots that
// were published: whoever changes them sees first what follows.
import { ask } from '#components/dialog'
import type { AllowableRange, DecisionRow, GradeTable, Standard } from '#records/laboratory-standards'
import { labLots } from '#chatluong/samples/samples'
import { planLoaded } from '#chatluong/sampling/sampling-loaded'
import { addMonths, today } from '#utils/dates'
import { judgeResults, type SvrLot } from './core/evaluate'
import { statusOf } from './core/lot-status'
import { getAllowableRange, getDecisionRules, uncertaintyNow } from './decision-rules'
import { activeStandard, gradeTable } from './standards'
import { testedLots } from './tested-lots'
import { requiredResults } from './verdict'

interface Judging {
  specs: GradeTable
  rules: DecisionRow[]
  rangeOf: (grade: string) => AllowableRange
}
const judgingBy = (standard: Standard): Judging => ({
  specs: gradeTable(standard),
  rules: getDecisionRules(standard),
  rangeOf: (grade) => getAllowableRange(grade, standard),
})

/** Lots wait in store for so long, and so far back reports are drawn up again. */
const MONTHS_BACK = 12

/** "SVR 3L: 143 lô đạt hạng thành rớt hạng", by grade. */
export function judgedAnewBy(next: Judging, now = judgingBy(activeStandard())): string[] {
  const book = labLots()
  const since = addMonths(today(), -MONTHS_BACK)
  const counts = new Map<string, number>()
  for (const [key, lot] of testedLots()) {
    const sample = book.get(key)
    if (!sample || sample.deletedAt || (sample.sampleDate ?? '') < since) continue
    const failsBy = ({ specs, rules, rangeOf }: Judging) => {
      const judge = (one: SvrLot, grade: string) =>
        judgeResults(one, { spec: specs[grade] ?? {}, rules, range: rangeOf(grade), uncertainty: uncertaintyNow() })
      const status = statusOf(lot, sample, requiredResults, judge)
      return status === 'pending' ? undefined : status === 'RH'
    }
    const [failed, fails] = [failsBy(now), failsBy(next)]
    if (failed === fails || failed === undefined) continue
    const becomes = fails === undefined ? 'mất kết luận' : fails ? 'đạt hạng thành RỚT HẠNG' : 'rớt hạng thành ĐẠT'
    const text = `${lot.grade}|${becomes}`
    counts.set(text, (counts.get(text) ?? 0) + 1)
  }
  return [...counts].map(([text, count]) => text.replace('|', `: ${count} lô `)).sort()
}

/** False when the person takes a change back, having read which lots it grades anew. */
export async function mayBeJudgedAnew(standard: Standard, change: Partial<Judging> = {}): Promise<boolean> {
  const isRead = await planLoaded()
  const found = isRead ? judgedAnewBy({ ...judgingBy(standard), ...change }) : []
  if (isRead && !found.length) return true
  const text = isRead
    ? `${found.join('\n')}\n\nKể cả lô đã công bố hay chờ xuất, ở mọi bảng và báo cáo lập từ nay. Phiếu và mã QR đã công bố giữ nguyên.`
    : 'Chưa đọc được đủ kết quả để biết lô nào đổi kết luận.'
  return ask({ title: 'Các lô đã có kết quả sẽ được đánh giá lại', text, yes: 'Vẫn lưu', no: 'Xem lại', danger: true })
}
