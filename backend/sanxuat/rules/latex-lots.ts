// Storage lots of the centrifuge. They hold what transfers brought and slips took, and are written with them; each part of a lot
// is asked for by itself.
import type { Data } from '#backend/services'
import { LATEX_SAMPLES } from '#records/laboratory'
import type { LatexSample } from '#records/laboratory-samples'
import {
  EXPORT_SLIPS,
  FAC,
  type Fill,
  STORAGE_LOTS,
  type StorageLot,
  type Text,
  WORKBOOK_DAYS,
  type WorkbookDay,
} from '#records/latex-workbook'
import { ADJUSTMENT_HELD, LOT_RESULT_HELD, STORAGE_LOT_HELD } from '#records/latex-workbook-held'
import { fillOf } from '#sanxuat/lytam/core/masses'
import { firstDayOf, openLot, tonLo } from '#sanxuat/lytam/core/stock'
import { latexSettled } from '#chatluong/samples/core/settled'
import {
  exportFault,
  finishedFault,
  isPassed,
  lotIdOf,
  resultHeld,
  statusFault,
  takenBy,
  takesKind,
} from '#sanxuat/lytam/lot-rules'
import { daysOfOrigin, originOf } from '#sanxuat/lytam/origin'
import { N_BON, tenLoai, TOLERANCE } from '#sanxuat/lytam/specification'
import { isDay, showDay, today } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { isRenamed, withCode } from '#backend/rules/codes'
import { isDocumentId } from '#utils/text'
import { isFactoryAdmin } from './factory-rights'
import { tankOf } from '#backend/chatluong/rules/tanks-of-samples'
import type { Ask, Rule, Rules } from '#backend/rules/index'
import { bearsItsResults, keepsFailures, RESULT, testsOf } from './latex-results'
import {
  areLight,
  areReal,
  areSigned,
  type Entries,
  isOwnName,
  may,
  mayRemove,
  worksHere,
  worksOn,
  lotAfter,
} from './latex-rows'
import { entryOf, tellsSame } from './latex-slips'
import { leavesOnce } from './left-once'
import { changed, staff } from '#backend/rules/people'
import { insist, noted } from '#backend/rules/refusal'

/** Where the latex of a storage lot came from, by the workbook as `read` finds it; null where there is no such lot. */
export function originIn(read: Ask['get'], id: string) {
  const stored = read(`${STORAGE_LOTS}/${id}`)
  const lot = stored && ({ ...stored, id } as StorageLot)
  if (!lot) return null
  const bookOf = (day: string) => [day, read(`${WORKBOOK_DAYS}/${FAC}_${day}`) as WorkbookDay | null] as const
  const days = Object.fromEntries(daysOfOrigin(lot).map(bookOf))
  return { lot, days, ...originOf(lot, days) }
}
export const alike = (fill: Fill | null | undefined, counted: Fill | null | undefined) =>
  (['kg', 'lit', 'n'] as const).every((field) => (fill?.[field] ?? 0) === (counted?.[field] ?? 0))

/** Nothing comes into a lot but by transfers, and nothing leaves it but by slips, never more than it holds. */
function followsBooks(ask: Ask) {
  const { id, after } = ask
  const [before, next] = [ask.doc ?? {}, ask.next ?? {}] as unknown as [Partial<StorageLot>, StorageLot]
  const [fills, exports] = [next.nhap ?? {}, next.xuat ?? {}]
  const filled = changed({ doc: before.nhap ?? {}, next: fills }).every((day) => {
    const [fill, counted] = [fills[day], fillOf(after(`${WORKBOOK_DAYS}/${FAC}_${day}`) ?? {}, { ...next, id })]
    const isTested = (['drc', 'tsc'] as const).every((name) => (fill?.[name] ?? null) === (counted?.[name] ?? null))
    // By the day of an empty fill the lot would be older than its latex.
    return !fill === !counted && alike(fill, counted) && isTested
  })
  const shipped = changed({ doc: before.xuat ?? {}, next: exports })
  const more = shipped.some((slip) => (exports[slip]?.kg ?? 0) > (before.xuat?.[slip]?.kg ?? 0))
  return (
    noted(filled, 'a fill that the day does not know') &&
    noted(
      shipped.every((slip) => tellsSame(exports[slip], entryOf(after(`${EXPORT_SLIPS}/${slip}`), id))),
      'an export that its slip does not know',
    ) &&
    (!more || tonLo(next).ton >= -2 * TOLERANCE) // both the slip and its entry are rounded
  )
}

/** A tank has its lots one after the other, each from its first latex on: by their numbers the next one is found. */
function isNextOfTank(ask: Ask) {
  const lot = { ...ask.next, id: ask.id } as unknown as StorageLot
  const { bon, nam, lan, nhap = {} } = lot
  const first = String(ask.next?.ngayBatDau)
  const others = lotsOfTank(ask, bon)
  const next = lotIdOf(bon, first, others)
  const isTank = Number.isInteger(bon) && bon >= 1 && bon <= N_BON
  const isNamed = lot.code === `${bon}.${lan}` // the next one may be corrected, as the tank's own
  const begins = isNamed && lot.status === 'nap' && !!lot.loai && !!nhap[first] && isOwnName(ask, lot.taoBoi)
  return (
    noted(isTank && next.id === lot.id && next.nam === nam && next.lan === lan, 'not the next lot of its tank') &&
    noted(begins, 'a lot without its first latex') &&
    noted(!openLot(others, bon), 'a second lot in a tank')
  )
}
const lotsOfTank = ({ id, find }: Ask, tank: number) =>
  (find(STORAGE_LOTS, 'bon', '==', tank) as unknown as StorageLot[]).filter((one) => one.id !== id)

/** Samples of the quality laboratory that name a lot of this year by its code. */
const samplesNaming = ({ earlier }: Ask, { code, nam }: StorageLot) =>
  (code ? (earlier(LATEX_SAMPLES, 'batchNM', '==', code) as unknown as LatexSample[]) : []).filter(
    ({ sampleDate = '', deletedAt }) => !deletedAt && [nam, nam + 1].includes(Number(sampleDate.slice(0, 4))),
  )

/** Those that were taken from it: next year's tank has its code, too. */
const samplesOf = (ask: Ask, lot: StorageLot) =>
  samplesNaming(ask, lot).filter((one) => tankOf(ask, one)?.id === ask.id)

/** By code and kind buyers find the latex that a certificate names. Who must correct these has the certificate taken back first. */
function keepsCertified(ask: Ask) {
  const [was, is] = [ask.doc, ask.next] as unknown as [StorageLot | null, StorageLot | null]
  const printed = [
    ['code', 'batchNM', 'mã lô'],
    ['loai', 'grade', 'loại mủ'],
  ] as const
  const touched = was ? printed.filter(([name]) => was[name] !== is?.[name]) : []
  const papers = touched.length ? samplesOf(ask, was!).map((one) => latexSettled(one, ask.earlier)) : []
  return touched.every(([, field, words]) => {
    const by = papers.find((one) => one?.fields.includes(field))?.by
    return insist(
      !by,
      `Lô ${was!.code} đã có ${by}: giữ nguyên ${words}. Ghi sai thì nhờ Phòng QLCL thu hồi giấy trước.`,
    )
  })
}

/** By its code the laboratory's own samples find a lot: nobody takes that of other latex, or leaves his own behind. */
function keepsCode(ask: Ask) {
  const [was, is] = [ask.doc, ask.next] as unknown as [StorageLot, StorageLot]
  if (is.code === was.code) return true
  const own = samplesOf(ask, was).find(({ lyTamLoId }) => !lyTamLoId) // those that the factory sent follow
  insist(!own, `Lô ${was.code} đã lấy mẫu (P.KN ${own?.batchPKN}): nhờ Phòng QLCL sửa số lô NM ở sổ mẫu trước.`)
  const isTaken =
    isRenamed(ask, 'code') && withCode(ask, STORAGE_LOTS, 'code', is.code, true).some(({ nam }) => nam === is.nam)
  insist(is.code && !isTaken, `Mã lô ${is.code} đã dùng trong năm`)
  const [, tank] = /^0*(\d{1,2})[.,]\d+$/.exec(is.code ?? '') ?? []
  insist(!tank || Number(tank) === is.bon || Number(tank) > N_BON, `Mã lô ${is.code} là của bồn ${tank}.`)
  const other = samplesNaming(ask, is).find(({ lyTamLoId }) => !!lyTamLoId && lyTamLoId !== ask.id)
  return insist(!other, `Mã lô ${is.code} đứng trên mẫu ${other?.batchPKN} của lô khác.`)
}

/** Finished when it is empty, opened again while its tank is free, and with a code that no other lot of the year has. */
function staysLot(ask: Ask) {
  const [was, is] = [ask.doc, ask.next] as unknown as [StorageLot, StorageLot]
  if (is.status !== was.status) {
    const fault = statusFault({ ...is, id: ask.id, status: was.status }, is.status, lotsOfTank(ask, is.bon))
    insist(!fault, fault)
  }
  return keepsCode(ask)
}

/** Tests and treatments say when they were, a treatment takes no more than there is, and results by which latex left stay. */
function keepsEvents({ doc, next }: Ask) {
  const [was, is] = [doc, next] as unknown as [StorageLot, StorageLot]
  const fresh = <Entry extends object>(before: Record<string, Entry> = {}, after: Record<string, Entry> = {}) =>
    changed({ doc: before, next: after }).map((id) => [before[id], after[id]] as const)
  const said = [...fresh(was.kn, is.kn), ...fresh(was.xuLy, is.xuLy)].every(([, event]) => !event || isDay(event.ngay))
  const [before, after] = [tonLo(was), tonLo(is)]
  const held = fresh(was.kn, is.kn).flatMap(([old, now]) =>
    old && RESULT.some((name) => (old[name] ?? null) !== (now?.[name] ?? null)) ? resultHeld(was, old, today()) : '',
  )
  const words = held.find((one) => one) || finishedFault(was, is)
  return (
    noted(said, 'a test or a treatment without its day') &&
    insist(
      after.dieuChinh >= before.dieuChinh || after.ton >= -TOLERANCE,
      `KL giảm vượt tồn của lô (${showNumber(before.ton, 0)} kg)`,
    ) &&
    insist(!words, words)
  )
}

/** Latex leaves a lot that is closed and has not failed its tests. */
function mayLeave(ask: Ask): boolean {
  const { doc, next } = ask
  const [before, lot] = [doc ?? {}, next ?? {}] as unknown as [Partial<StorageLot>, StorageLot]
  const exports = lot.xuat ?? {}
  if (!Object.keys(exports).some((slip) => exports[slip]!.kg > takenBy(before, slip))) return true
  const fault = exportFault(lot, testsOf(ask, lot))
  return insist(!fault, fault)
}

const ofStock = ['nhap', 'xuat', 'xuLy']
/** The factory's administrators put in order what was written wrong in several books. */
const keepsWhatLeft = (ask: Ask) =>
  !ask.next || isFactoryAdmin(ask) || !changed(ask).some((name) => ofStock.includes(name)) || leavesOnce(ask, ask.id)

/** The entries of a map of the storage book, each asked for by what happens to it. */
const mayChangeEntries = (ask: Ask, field: string, otherwise: (entry: string) => boolean = () => false) => {
  const [before, after] = [(ask.doc?.[field] ?? {}) as Data, (ask.next?.[field] ?? {}) as Data]
  return changed({ doc: before, next: after }).every((entry) => {
    const isGiven = !after[entry]
      ? mayRemove(ask, 'bon', before[entry] as Data)
      : may(ask, 'edit', 'bon') || (!before[entry] && may(ask, 'create', 'bon'))
    return isGiven || otherwise(entry)
  })
}
const keepsLots = (ask: Ask) => may(ask, 'edit', 'bon')

/** The first filling of a lot names its kind, also when that is corrected. */
function followsFilling({ id, doc, next, after }: Ask) {
  const lot = next as unknown as StorageLot
  const rows = Object.keys(lot.nhap ?? {}).flatMap((day) =>
    Object.values((after(`${WORKBOOK_DAYS}/${FAC}_${day}`) as WorkbookDay | null)?.tc ?? {}),
  )
  const isSame = rows.every(({ loId, loai }) => loId !== id || loai === lot.loai)
  return noted(takesKind(doc as unknown as StorageLot, true) && isSame, 'a kind that its latex has not')
}

/** Who pumps into the tank finishes what stood empty in it since last year. */
const leavesEmpty = (ask: Ask) => {
  const [was, is] = [ask.doc, ask.next] as unknown as [StorageLot, StorageLot]
  return worksOn(ask, 'tc') && is.status === 'het' && isPassed(was, String(is.ngayKetThuc))
}

/** An emptied lot is as old as its next latex. */
const beginsAnew = ({ doc, next }: Ask) => {
  const [was, is] = [doc, next] as unknown as [StorageLot, StorageLot]
  return noted(takesKind(was, false) && !!is.nhap?.[is.ngayBatDau], 'a first day without latex')
}

/** Who brings what into a lot. What no line names is settled when the lot is made. */
const lotParts: Record<string, (ask: Ask) => boolean> = {
  loai: (ask) => worksOn(ask, 'tc') && followsFilling(ask),
  nhap: (ask) => worksOn(ask, 'tc', 'cl', 'ptn'),
  xuat: (ask) => worksOn(ask, 'xuat'),
  // The first slip takes a full lot out of the tanks' hands.
  status: (ask) =>
    keepsLots(ask) ||
    leavesEmpty(ask) ||
    (ask.doc?.status === 'day' && ask.next?.status === 'xuat' && worksOn(ask, 'xuat')),
  // The factory's laboratory has one result of its own for each day.
  kn: (ask) => mayChangeEntries(ask, 'kn', (entry) => entry.startsWith('ptn_') && worksOn(ask, 'ptn')),
  xuLy: (ask) => mayChangeEntries(ask, 'xuLy'),
  mauQLCL: (ask) => mayChangeEntries(ask, 'mauQLCL') && noted(linksSamples(ask), 'a sample that was not sent with it'),
  ngayBatDau: (ask) => worksOn(ask, 'tc') && beginsAnew(ask),
  ngayKetThuc: (ask) => keepsLots(ask) || leavesEmpty(ask),
  ...Object.fromEntries(['code', 'ngayDay', 'ghiChu'].map((field) => [field, keepsLots])),
}
/** A lot says when each sample was taken from it, once, as that is sent: by this its results are told from later latex. */
function linksSamples({ id: lot, doc, next, get, after }: Ask) {
  const [was, is] = [doc, next].map((one) => (one?.mauQLCL ?? {}) as NonNullable<StorageLot['mauQLCL']>)
  return changed({ doc: was!, next: is! }).every((id) => {
    const path = `${LATEX_SAMPLES}/${id}`
    const sample = after(path) as LatexSample | null
    return !was![id] && !get(path) && sample?.lyTamLoId === lot && isLinked(sample, is![id])
  })
}
const isLinked = ({ batchPKN, sampleDate }: Partial<LatexSample>, link: { pkn?: Text; ngay?: Text } | undefined) =>
  !!link && link.pkn === batchPKN && link.ngay === sampleDate

/**
 * Who may send a lot's sample to the quality laboratory: only as a new one that waits for its results, and names its lot as it
 * is.
 */
export function sendsSample(ask: Ask) {
  const { id, doc, next } = ask
  const isNew = !doc && next?.nguon === 'lytam' && next.status === 'pending' && !next.result && next.batchPKN === id
  if (!isNew || !may(ask, 'create', 'bon')) return false
  const lot = isDocumentId(String(next.lyTamLoId)) ? lotAfter(ask, String(next.lyTamLoId)) : null
  return noted(
    !!lot && next.batchNM === lot.code && next.grade === tenLoai(lot.loai) && isLinked(next, lot.mauQLCL?.[id]),
    'a sample that names its lot otherwise',
  )
}

/** Readings by their days tell what a lot is like, and movements what it held: none is older than the lot. */
function followsFirstLatex({ doc, next }: Ask) {
  const lot = next as unknown as StorageLot | null
  const first = lot ? firstDayOf(lot) : ''
  return (['kn', 'xuLy', 'xuat'] as const).every((map) => {
    const [before, after] = [doc?.[map], lot?.[map]].map((one) => (one ?? {}) as Record<string, { ngay?: string }>)
    const early = Object.keys(after!).some((id) => {
      const day = after![id]?.ngay
      return !!day && day < first && day !== before![id]?.ngay
    })
    return insist(!early, `Ngày trước khi lô bắt đầu nạp (${showDay(first)})`)
  })
}

function mayWriteLot(ask: Ask) {
  if (!keepsCertified(ask)) return false
  if (isFactoryAdmin(ask)) return true
  if (!ask.next || !worksHere(ask) || !followsBooks(ask)) return false
  if (!ask.doc)
    return (
      (may(ask, 'create', 'tc') || may(ask, 'edit', 'tc')) &&
      ['kn', 'xuLy', 'mauQLCL', 'tested', 'lowered'].every(
        (field) => !Object.keys((ask.next![field] ?? {}) as Data).length,
      ) &&
      isNextOfTank(ask)
    )
  return (
    changed(ask).every(
      (field) => field === 'capNhatLuc' || (Object.hasOwn(lotParts, field) && lotParts[field]!(ask)),
    ) &&
    staysLot(ask) &&
    keepsEvents(ask) &&
    keepsFailures(ask)
  )
}

const read: Rule['read'] = (ask) => !!staff(ask)
/** What stands in a lot itself, beside its maps. */
const partsOf = (lot: Data | null): Entries =>
  Object.fromEntries(
    Object.entries(lot ?? {}).map(([name, part]) => [
      name,
      typeof part === 'string' || name === 'eudr' ? { part } : {},
    ]),
  )

export const rules: Rules = {
  [STORAGE_LOTS]: {
    holds: STORAGE_LOT_HELD,
    read,
    write: (ask) =>
      mayWriteLot(ask) &&
      followsFirstLatex(ask) &&
      areLight(partsOf(ask.doc), partsOf(ask.next)) &&
      areLight(ask.doc?.mauQLCL as Entries, ask.next?.mauQLCL as Entries) &&
      (['kn', 'xuLy'] as const).every((map) => {
        const entries = [ask.doc?.[map], ask.next?.[map]] as [Entries, Entries]
        const declaration = map === 'kn' ? LOT_RESULT_HELD : ADJUSTMENT_HELD
        return areSigned(ask, ...entries) && areLight(...entries) && areReal(declaration, ...entries)
      }) &&
      bearsItsResults(ask) &&
      mayLeave(ask) &&
      keepsWhatLeft(ask),
  },
}
