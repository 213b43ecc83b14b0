// How far a package is: its documents, its open deadlines, and what comes next. Computed each time, never stored.
import type { ProcurementPackage } from '#records/procurement'
import { daysBetween } from '#utils/dates'
import { congNgay, dayFirst } from './dates'
import { type PackageDocument, vanBanCuaGoi } from './document-sets'
import { asNumber } from './numbers'

export interface Deadline {
  loai: string
  ngay: string
  /** Days left; negative once it has passed. */
  con: number
}
export interface Progress {
  /** The last document with a day, and the first one without a day after it; '' for none. */
  buoc: string
  buocSau: string
  /** Documents that count, and those that are done. */
  soBuoc: number
  daXong: number
  /** The nearest first. */
  han: Deadline[]
  hanGan: Deadline | null
  trangThai: 'moi' | 'dang_lam' | 'sap_han' | 'qua_han' | 'cho_tt' | 'xong'
  /** On the payment. */
  ghiChu: string
}

/** Until when the contract is to be fulfilled; an appendix gives its duration anew. */
export function contractDeadline({
  ngay,
  hd,
  pl,
}: Pick<ProcurementPackage, 'ngay' | 'hd' | 'pl'>): Omit<Deadline, 'con'> | null {
  if (!ngay.hd || !(asNumber(hd.tg) > 0)) return null
  return pl?.co && asNumber(pl.tg) > 0
    ? { loai: 'Hạn thực hiện HĐ (đã gia hạn)', ngay: congNgay(ngay.hd, asNumber(pl.tg)) }
    : { loai: 'Hạn giao hàng / thực hiện HĐ', ngay: congNgay(ngay.hd, asNumber(hd.tg)) }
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
  const documents = vanBanCuaGoi(pack).filter((paper) => paper.ngay && paper.ngay !== 'tu')
  const isDated = (paper: PackageDocument) => !!dates[paper.ngay!]
  const last = documents.map(isDated).lastIndexOf(true)
  const none = (...codes: string[]) => codes.every((code) => !dates[code])

  const deadlines: Deadline[] = []
  const add = (loai: string, day: string | undefined) => {
    if (day) deadlines.push({ loai, ngay: day, con: daysBetween(now, day) })
  }
  if (dates.tm && none('bb', 'ttdt', 'yc')) add('Hạn nhận báo giá', tm?.han)
  if (dates.yc && none('cg', 'bbtt'))
    add(pack.hinh_thuc === 'chi_dinh' ? 'Hạn nộp báo giá dự thầu' : 'Hạn phản hồi yêu cầu mua sắm', pack.yc_han)
  const accepted = dates.nt && dates.nt <= now ? dates.nt : '' // its minutes are often drawn up before the goods are there
  const contract = accepted ? null : contractDeadline(pack)
  if (contract) add(contract.loai, contract.ngay)
  const isPaid = !!thanh_toan?.xong
  const waits = !isPaid && !!accepted
  if (waits && asNumber(hd?.tt_han) > 0) add('Hạn thanh toán theo HĐ', congNgay(accepted, asNumber(hd.tt_han)))
  deadlines.sort((a, b) => a.con - b.con)

  const nearest = deadlines[0] ?? null
  const isPast = !!nearest && nearest.con < 0
  return {
    buoc: documents[last]?.ten ?? '',
    buocSau: documents.slice(last + 1).find((paper) => !isDated(paper))?.ten ?? '',
    soBuoc: documents.length,
    daXong: documents.filter((paper) => (pack.tap ? isDated(paper) : signed(pack, paper))).length,
    han: deadlines,
    hanGan: nearest,
    trangThai: state(),
    ghiChu: note(),
  }

  function state(): Progress['trangThai'] {
    if (isPaid) return 'xong'
    if (waits) return 'cho_tt'
    if (isPast) return 'qua_han'
    if (nearest && nearest.con <= NEAR_DAYS) return 'sap_han'
    return last >= 0 ? 'dang_lam' : 'moi'
  }
  function note() {
    if (isPaid) return `Đã thanh toán ${dayFirst(thanh_toan.ngay)}`.trim()
    if (!waits) return ''
    const days = daysBetween(accepted, now)
    return `Nghiệm thu ${dayFirst(accepted)} — chưa thanh toán (${days} ngày)${isPast ? ' — QUÁ hạn thanh toán' : ''}`
  }
}
