// Storage lots of the centrifuge. What they received and gave out is written with the books of the days and the slips; here stands
// who may change which part of a lot, and why a lot is refused.
import type { Data } from '#backend/services'
import { LATEX_SAMPLES } from '#records/laboratory'
import type { LatexSample } from '#records/laboratory-samples'
import {
  EXPORT_SLIPS,
  FAC,
  STORAGE_LOTS,
  type StorageLot,
  WORKBOOK_DAYS,
  type WorkbookDay,
} from '#records/latex-workbook'
import { ADJUSTMENT_FIELDS, LOT_RESULT_FIELDS, STORAGE_LOT_FIELDS } from '#records/latex-workbook-fields'
import { latexSettled } from '#chatluong/samples/core/settled'
import { kiemBo, nonRubber } from '#sanxuat/lytam/core/limits'
import { fillOf } from '#sanxuat/lytam/core/masses'
import { openLot } from '#sanxuat/lytam/core/stock'
import { exportFault, lotIdOf, resultHeld, statusFault, takenBy, takesKind } from '#sanxuat/lytam/lot-rules'
import { tenLoai } from '#sanxuat/lytam/specification'
import { today } from '#utils/dates'
import { twins } from '#backend/rules/codes'
import type { Ask, Rules } from '#backend/rules/index'
import { changed, colleagues } from '#backend/rules/people'
import { holdsAll, insist, noFault } from '#backend/rules/refusal'
import { tankOf } from '#backend/chatluong/rules/tanks-of-samples'
import { isFactoryAdmin } from './factory-rights'
import { limitsOf, testsOf } from './latex-results'
import { areSound, type Entries, mayInLatex, mayChangeRow, worksHere, worksOn } from './latex-rows'
import { tellsOfSlip } from './latex-slips'
import { leavesOnce } from './left-once'

// ---- who may

/** Tests, treatments and samples, entry by entry. The factory's laboratory has one result of its own for each day. */
function changesEntries(ask: Ask, map: 'kn' | 'xuLy' | 'mauQLCL') {
  // A missing map counts as an empty one, so the first entry and the removal of the whole map are
  // compared entry by entry too. An entry passes in one of three ways: by the row rights of
  // mayChangeRow, by the edit right on 'bon' as long as the entry still stands afterwards, or by a
  // key that begins with 'ptn_' for whoever works on 'ptn'. A map that did not change passes for
  // everybody.
  const [before, after] = [(ask.doc?.[map] ?? {}) as Data, (ask.next?.[map] ?? {}) as Data]
  return changed({ doc: before, next: after }).every(
    (entry) =>
      mayChangeRow(ask, 'bon', before[entry] as Data | undefined, after[entry] as Data | undefined) ||
      (mayInLatex(ask, 'edit', 'bon') && !!after[entry]) ||
      (entry.startsWith('ptn_') && worksOn(ask, 'ptn')),
  )
}
const keepsLots = (ask: Ask) => mayInLatex(ask, 'edit', 'bon')
/** Who pumps into a tank finishes what stood empty in it since last year; the first slip takes a full lot out of the tanks' hands. */
const movesOn = (ask: Ask) =>
  keepsLots(ask) || worksOn(ask, ...(ask.next?.status === 'het' ? ['tc'] : ask.next?.status === 'xuat' ? ['xuat'] : []))

/** Who brings what into a lot. What no line names is settled when the lot is made. */
const PARTS: Record<string, (ask: Ask) => boolean> = {
  // The right alone does not let a fill through: fitsBooks also compares each changed day with the
  // workbook of that day.
  nhap: (ask) => worksOn(ask, 'tc', 'cl', 'ptn'),
  loai: (ask) => worksOn(ask, 'tc'),
  ngayBatDau: (ask) => worksOn(ask, 'tc'),
  // Here too a second rule follows: every changed entry must say what its slip says, see
  // fitsBooks.
  xuat: (ask) => worksOn(ask, 'xuat'),
  status: movesOn,
  ngayKetThuc: movesOn,
  kn: (ask) => changesEntries(ask, 'kn'),
  xuLy: (ask) => changesEntries(ask, 'xuLy'),
  mauQLCL: (ask) => changesEntries(ask, 'mauQLCL'),
  // Free, because it is written along with other parts; worksHere in mayWrite still has to hold.
  capNhatLuc: () => true,
  code: keepsLots,
  ngayDay: keepsLots,
  ghiChu: keepsLots,
}
/**
 * Only a factory admin can delete a lot or change a field that PARTS does not name, such as bon or
 * nam. For the others one forbidden field refuses the whole write. Object.hasOwn keeps a field
 * named like something every object inherits, such as toString, from being taken for a part. A new
 * lot skips the table, but the entries it arrives with are judged like later ones.
 */
const mayWrite = (ask: Ask) =>
  isFactoryAdmin(ask) ||
  (!!ask.next &&
    worksHere(ask) &&
    (ask.doc
      ? changed(ask).every((field) => Object.hasOwn(PARTS, field) && PARTS[field]!(ask))
      : worksOn(ask, 'tc') && (['kn', 'xuLy', 'mauQLCL'] as const).every((map) => changesEntries(ask, map))))
/**
 * Joined to mayWrite with "and", so a factory admin has to sign his entries as well. Entries that
 * did not change are not looked at, and rows signed by others do not stand in the way.
 */
const areEntriesSound = (ask: Ask<StorageLot>) =>
  areSound(ask, LOT_RESULT_FIELDS, ask.doc?.kn as Entries, ask.next?.kn as Entries) &&
  areSound(ask, ADJUSTMENT_FIELDS, ask.doc?.xuLy as Entries, ask.next?.xuLy as Entries)

// ---- why not

const lotsOf = ({ id, doc, next }: Ask<StorageLot>) => ({ was: doc && { ...doc, id }, is: next && { ...next, id } })
/**
 * Gives the changed entries only: `old` is undefined for an added one, `now` for a removed one.
 */
const entriesOf = <Entry>(before: Record<string, Entry> = {}, after: Record<string, Entry> = {}) =>
  changed({ doc: before, next: after }).map((id) => ({ id, old: before[id], now: after[id] }))

/**
 * The lot being written is left out, or it would block itself when its tank is checked.
 */
const lotsOfTank = ({ id, find }: Ask, tank: number) =>
  (find(STORAGE_LOTS, 'bon', '==', tank) as unknown as StorageLot[]).filter((one) => one.id !== id)

/** Papers that name the lot: certificates and orders of samples that were taken from it. */
const papersOf = (ask: Ask, { id, code }: StorageLot) =>
  (ask.earlier(LATEX_SAMPLES, 'batchNM', '==', code) as unknown as LatexSample[])
    .filter((one) => !one.deletedAt && tankOf(ask, one)?.id === id)
    .flatMap((one) => latexSettled(one, ask.earlier) ?? [])

/** Does the lot hold what the day's transfers brought into it? */
export function holdsFill(lot: StorageLot, day: string, book: WorkbookDay): boolean {
  // Null and missing count as the same, so a day without a fill agrees with a book that counts
  // none. The comparison is exact: with a transfer of 900 kg and 957 litres, a fill of 901 kg is
  // refused. The drc that a fill may carry is not compared.
  const [held, counted] = [lot.nhap?.[day], fillOf(book, lot)]
  return (['kg', 'lit', 'n'] as const).every((name) => (held?.[name] ?? null) === (counted?.[name] ?? null))
}

/**
 * A change in one of these makes a result another measurement for keepsResults. A new signature
 * alone does not.
 */
const READINGS = ['ngay', 'drc', 'tsc', 'nh3', 'ph', 'vfa', 'mg', 'koh', 'mst', 'nhot', 'cuaLoKhac'] as const

/** By code and kind buyers find the latex that a certificate names. */
function keepsNamed(ask: Ask<StorageLot>) {
  // Papers are looked up by the old code, which is the one they bear. A changed code, and also the
  // removal of the lot, asks for papers that settle 'batchNM'; a change of kind alone asks for
  // those that settle 'grade'.
  const { was, is } = lotsOf(ask)
  if (!was || (was.code === is?.code && was.loai === is.loai)) return true
  const field = was.code === is?.code ? 'grade' : 'batchNM'
  const paper = papersOf(ask, was).find(({ fields }) => fields.includes(field))
  const words = `Lô ${was.code} đã có ${paper?.by}: giữ nguyên mã lô và loại mủ. Ghi sai thì nhờ Phòng QLCL thu hồi giấy trước.`
  return insist(!paper, words)
}

/**
 * Tests are asked for only when a slip takes more than before. Corrected from 300 to 250 kg it
 * passes without them, from 300 to 310 kg the lot has to pass again.
 */
function mayLeave(ask: Ask<StorageLot>) {
  const { was, is } = lotsOf(ask)
  const isMore = entriesOf(was?.xuat, is?.xuat).some(({ id, now }) => (now?.kg ?? 0) > takenBy(was ?? {}, id))
  return noFault(is && isMore ? exportFault(is, testsOf(ask, is)) : '')
}

/**
 * Concerns new lots only. The id must be the one that lotIdOf works out from the tank, the first
 * day and the tank's other lots, so of two people who begin a lot at once the second is told to
 * reload.
 */
function isNextOfTank(ask: Ask<StorageLot>) {
  const { was, is } = lotsOf(ask)
  if (was || !is) return true
  const others = lotsOfTank(ask, is.bon)
  const open = openLot(others, is.bon)
  const isNext = lotIdOf(is.bon, is.ngayBatDau, others).id === is.id
  return insist(!open && isNext, `Bồn ${is.bon} ${open ? `đang có lô ${open.code}` : 'vừa có lô khác'}: tải lại trang.`)
}

/**
 * The lot is judged with its old status but its new contents, so what the same write adds or takes
 * out already counts for the change.
 */
function mayGetStatus(ask: Ask<StorageLot>) {
  const { was, is } = lotsOf(ask)
  if (!was || !is || was.status === is.status) return true
  return noFault(statusFault({ ...is, status: was.status }, is.status, lotsOfTank(ask, is.bon)))
}

/**
 * Codes come back each year: 6.1 of 2026 and 6.1 of 2027 may stand side by side, and only a twin
 * with the same nam is refused.
 */
function hasOwnCode(ask: Ask<StorageLot>) {
  const { doc: was, next: is } = ask
  const isTaken = was && twins(ask, STORAGE_LOTS, 'code', true).some(({ nam }) => nam === is!.nam)
  return insist(!isTaken, `Mã lô ${is?.code} đã dùng trong năm`)
}

/**
 * takesKind is asked of the lot as it was, so a write cannot clear the obstacle and change the
 * kind in one go.
 */
function keepsKind({ doc: was, next: is }: Ask<StorageLot>) {
  const isFree = !was || !is || was.loai === is.loai || takesKind(was, true)
  return insist(isFree, `Lô ${was?.code} đã có mủ ${was && tenLoai(was.loai)}: giữ loại.`)
}

/** What is measured anew is a result of its own. */
function keepsResults(ask: Ask<StorageLot>) {
  // A removed result counts as changed, since its readings are then all missing. One with a pkn
  // that failed stays for good; for the others resultHeld decides. The limits are those of the old
  // kind, so that changing the kind in the same write does not turn the verdict.
  const { was, is } = lotsOf(ask)
  return entriesOf(was?.kn, is?.kn).every(({ old, now }) => {
    if (!old || READINGS.every((name) => (old[name] ?? null) === (now?.[name] ?? null))) return true
    const hasFailed = old.pkn && kiemBo({ ...old, non: nonRubber(old) }, limitsOf(ask.get, was!)).dat === false
    return noFault(
      hasFailed
        ? `Kết quả ${old.pkn} của Phòng QLCL không đạt: giữ nguyên. Xử lý tại bồn rồi ghi kết quả kiểm lại thành mục mới.`
        : resultHeld(was!, old, today()),
    )
  })
}

/**
 * Books and slips are read as the commit leaves them, so a lot has to be written in one batch with
 * the day or slip it tells of. A day without a book counts as an empty one. Only changed entries
 * are compared.
 */
function fitsBooks(ask: Ask<StorageLot>) {
  const { was, is } = lotsOf(ask)
  if (!is) return true
  const bookOf = (day: string) => (ask.after(`${WORKBOOK_DAYS}/${FAC}_${day}`) ?? {}) as WorkbookDay
  const isSame =
    entriesOf(was?.nhap, is.nhap).every(({ id: day }) => holdsFill(is, day, bookOf(day))) &&
    entriesOf(was?.xuat, is.xuat).every(({ id, now }) => tellsOfSlip(now, ask.after(`${EXPORT_SLIPS}/${id}`), is.id))
  return insist(isSame, `Lô ${is.code} không khớp sổ ngày hoặc phiếu xuất: tải lại trang rồi ghi lại.`)
}

/** Why a lot is refused. */
const keepsLot = holdsAll<Ask<StorageLot>>({
  'whoever works on a part of it writes that, in his own name': (ask) => mayWrite(ask) && areEntriesSound(ask),
  'what papers name keeps its code and kind': keepsNamed,
  'latex leaves a lot that is closed and has passed its tests': mayLeave,
  'a tank has its lots one after the other, numbered through the year': isNextOfTank,
  'it is finished when empty, filled on while nothing has left, opened again while its tank is free': mayGetStatus,
  'its code is given once a year': hasOwnCode,
  'its kind is corrected while it holds one filling and nothing is said of it': keepsKind,
  'results by which latex has left, or must not leave, stay': keepsResults,
  'it holds what the days brought and the slips left': fitsBooks,
  'its latex leaves once': (ask) => !ask.next || leavesOnce(ask, ask.id),
})

export const rules: Rules = {
  [STORAGE_LOTS]: { holds: STORAGE_LOT_FIELDS, read: colleagues, write: keepsLot },
}
