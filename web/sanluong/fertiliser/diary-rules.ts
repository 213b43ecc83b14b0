// What speaks against an application of fertiliser as it was entered, and what hardly is so.
import type { DiaryRow, LotPlan } from '#records/fertiliser'
import { beyondLotArea } from '#sanluong/lots/core/worked-area'
import { isDay, showDay } from '#utils/dates'
import { round, showNumber } from '#utils/numbers'
import { amountsByKind, type Applied, applicationNumber, dtBon, hasAmount, overdose } from './calculations'
import { BAG_KG, TEN } from './constants'
import { kindsText, showHectares } from './texts'

/** Bags are not a number where something else was typed. */
type Application = Pick<DiaryRow, 'ngay' | 'lan' | 'bao' | 'dtBon'>

/** Said before the rest is typed: in January the page shows the new year. */
export const otherYear = (day: string, year: number) =>
  isDay(day) && !day.startsWith(String(year))
    ? `Ngày bón ${showDay(day)} không thuộc năm kế hoạch ${year}. Đổi năm ở ô "Năm" nếu ghi cho năm khác.`
    : ''

/** Why it cannot be stored; '' when it can. `lotArea`: hectares by the catalogue. */
export function problemOf({ ngay, bao, dtBon }: Application, year: number, today: string, lotArea: unknown): string {
  if (!isDay(ngay)) return 'Nhập ngày bón.'
  if (ngay > today) return 'Ngày bón không được sau hôm nay.'
  if (otherYear(ngay, year)) return otherYear(ngay, year)
  if (bao.some((count) => !Number.isInteger(count) || count < 0)) return 'Số bao phải là số nguyên ≥ 0.'
  if (!bao.some((count) => count > 0)) return 'Nhập số bao phân đã bón.'
  if (!(dtBon > 0)) return 'Nhập diện tích đã bón (ha).'
  const beyond = beyondLotArea(dtBon, lotArea)
  return beyond?.impossible ? beyond.text : overdose({ bao, dtBon })
}

/** What counts for an application: of the organic kind all that the year has. */
export const amountsFor = (lan: 1 | 2, { l1, l2, ofYear }: Pick<Applied, 'l1' | 'l2' | 'ofYear'>) =>
  ofYear.map((kg, kind) => (kind === 3 ? kg : (lan === 2 ? l2 : l1)[kind]!))

/** What it would exceed of the kilograms and hectares planned. `applied`: what the diary has of the lot besides. */
export function excessOf({ lan, bao, dtBon: area }: Application, plan: LotPlan, planned: number[], applied: Applied) {
  const done = amountsFor(lan, applied)
  const found = TEN.flatMap((name, kind) => {
    const [count, left] = [bao[kind]!, Math.max(0, planned[kind]! - done[kind]!) / BAG_KG]
    const when = kind === 3 ? 'cả năm' : `lần ${lan}`
    return count > left ? [`${name}: ghi ${showNumber(count)} bao, kế hoạch ${when} còn ${showNumber(left)} bao`] : []
  })
  const item = hasAmount(bao, [3]) && !hasAmount(bao, [0, 1, 2]) ? 'hcvs' : lan === 2 ? 'vc2' : 'vc1'
  const sum = round(applied.ha[item] + area, 4)
  if (area > 0 && sum > dtBon(plan) + 0.005)
    found.push(`DT bón cộng dồn ${showHectares(sum)} ha > DT bón kế hoạch ${showHectares(dtBon(plan))} ha`)
  return found
}

/** What can be, but hardly is. `others`: further rows of the lot; `away`: metres from it, where that is news. */
export function doubtsOf({ ngay, lan }: Application, lot: string, excess: string[], others: DiaryRow[], away: number) {
  const twin = others.find((one) => one.ngay === ngay && applicationNumber(one.lan) === lan)
  const kinds = kindsText(amountsByKind(twin?.bao))
  return [
    twin && `Lô ${lot} đã có một dòng bón lần ${lan} ngày ${showDay(ngay)} (${kinds}).`,
    excess.length && `Lần bón này VƯỢT kế hoạch:${excess.map((one) => `\n• ${one}`).join('')}`,
    away && `Toạ độ lúc ghi cách ranh lô ${lot} ${showNumber(away)} m — dòng này sẽ bị gắn cờ "ghi ngoài lô".`,
  ].filter((doubt) => typeof doubt === 'string')
}
