// How far a package is: its documents, its open deadlines, and what comes next. Computed each time, never stored.
import type { ProcurementPackage } from '#records/procurement'
import { daysBetween } from '#utils/dates'
import { congNgay, dayFirst } from './dates'
import { type PackageDocument, vanBanCuaGoi } from './document-sets'
import { asNumber } from './numbers'

export interface Deadline {
  name: string
  day: string
  /** Days left; negative once it has passed. */
  daysLeft: number
}
export interface Progress {
  /** The last document with a day, and the first one without a day after it; '' for none. */
  lastDocument: string
  nextDocument: string
  /** Documents that count, and those that are done. */
  documentCount: number
  doneCount: number
  /** The nearest first. */
  deadlines: Deadline[]
  nextDeadline: Deadline | null
  state: 'moi' | 'dang_lam' | 'sap_han' | 'qua_han' | 'cho_tt' | 'xong'
  /** On the payment. */
  note: string
}

/** Until when the contract is to be fulfilled; an appendix gives its duration anew. */
export function contractDeadline({
  ngay,
  hd,
  pl,
}: Pick<ProcurementPackage, 'ngay' | 'hd' | 'pl'>): Omit<Deadline, 'daysLeft'> | null {
  if (!ngay.hd || !(asNumber(hd.tg) > 0)) return null
  return pl?.co && asNumber(pl.tg) > 0
    ? { name: 'Hạn thực hiện HĐ (đã gia hạn)', day: congNgay(ngay.hd, asNumber(pl.tg)) }
    : { name: 'Hạn giao hàng / thực hiện HĐ', day: congNgay(ngay.hd, asNumber(hd.tg)) }
}

/** Days before a deadline from which it is near. */
const NEAR_DAYS = 3

/** `signed`: the document's signed copy is there and valid. Practice packages go by the days alone. */
export function tienDoGoi(
  pack: ProcurementPackage,
  now: string,
  signed: (pack: ProcurementPackage, paper: PackageDocument) => boolean = () => false,
): Progress {
  const { tm, hd, thanh_toan } = pack
  const dates = pack.ngay ?? {} // older packages in the list
  const documents = vanBanCuaGoi(pack).filter((paper) => paper.dayCode && paper.dayCode !== 'tu')
  const isDated = (paper: PackageDocument) => !!dates[paper.dayCode!]
  const last = documents.map(isDated).lastIndexOf(true)
  const none = (...codes: string[]) => codes.every((code) => !dates[code])

  const deadlines: Deadline[] = []
  const add = (name: string, day: string | undefined) => {
    if (day) deadlines.push({ name, day, daysLeft: daysBetween(now, day) })
  }
  if (dates.tm && none('bb', 'ttdt', 'yc')) add('Hạn nhận báo giá', tm?.han)
  if (dates.yc && none('cg', 'bbtt'))
    add(pack.hinh_thuc === 'chi_dinh' ? 'Hạn nộp báo giá dự thầu' : 'Hạn phản hồi yêu cầu mua sắm', pack.yc_han)
  const accepted = dates.nt && dates.nt <= now ? dates.nt : '' // its minutes are often drawn up before the goods are there
  const contract = accepted ? null : contractDeadline(pack)
  if (contract) add(contract.name, contract.day)
  const isPaid = !!thanh_toan?.xong
  const waits = !isPaid && !!accepted
  if (waits && asNumber(hd?.tt_han) > 0) add('Hạn thanh toán theo HĐ', congNgay(accepted, asNumber(hd.tt_han)))
  deadlines.sort((a, b) => a.daysLeft - b.daysLeft)

  const nearest = deadlines[0] ?? null
  const isPast = !!nearest && nearest.daysLeft < 0
  return {
    lastDocument: documents[last]?.name ?? '',
    nextDocument: documents.slice(last + 1).find((paper) => !isDated(paper))?.name ?? '',
    documentCount: documents.length,
    doneCount: documents.filter((paper) => (pack.tap ? isDated(paper) : signed(pack, paper))).length,
    deadlines,
    nextDeadline: nearest,
    state: state(),
    note: note(),
  }

  function state(): Progress['state'] {
    if (isPaid) return 'xong'
    if (waits) return 'cho_tt'
    if (isPast) return 'qua_han'
    if (nearest && nearest.daysLeft <= NEAR_DAYS) return 'sap_han'
    return last >= 0 ? 'dang_lam' : 'moi'
  }
  function note() {
    if (isPaid) return `Đã thanh toán ${dayFirst(thanh_toan.ngay)}`.trim()
    if (!waits) return ''
    const days = daysBetween(accepted, now)
    return `Nghiệm thu ${dayFirst(accepted)} — chưa thanh toán (${days} ngày)${isPast ? ' — QUÁ hạn thanh toán' : ''}`
  }
}
