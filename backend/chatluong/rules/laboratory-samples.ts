// The samples of block rubber: their numbers, their lots, and what these are tested for. What lot and sample keep of each other
// stands in `sampled-lots`.
import { isDeepStrictEqual } from 'node:util'
import type { Data } from '#backend/contract'
import type { SvrLot } from '#chatluong/verdicts/core/evaluate'
import { DEPARTMENTS } from '#records/departments'
import { type Container, CONTAINERS } from '#records/containers'
import { factoriesOf, gradeKey, sameFactory } from '#records/factories'
import { RECEIVE_LOG, SAMPLES, TESTS_SVR } from '#records/laboratory'
import { RECEIPT_OF_DAY_HELD, SAMPLE_HELD } from '#records/laboratory-held'
import { MATERIAL_SOURCES, type MaterialSource } from '#records/material-sources'
import type { SvrFlag, SvrSample } from '#records/laboratory-samples'
import type { TestSheet } from '#records/laboratory-sheets'
import { productionNumber, RuleBook } from '#chatluong/sampling/core/quantity-rules'
import { getSampSizeTCVN } from '#chatluong/sampling/core/sampling-sizes'
import {
  getGradeIndicatorsAt,
  INTERNAL_QTY,
  isInternalGrade,
  SAMPLE_GRADE_OPTIONS,
  SVR10_ML_FIXED_QTY,
} from '#chatluong/terms/core/constants'
import { hasValue, INDICATOR_KEYS, quantityOf } from '#chatluong/terms/core/indicators'
import { LotBook, lotKey, type Numbered, productionYear } from '#chatluong/terms/core/lot-identity'
import { LAB_STATS, QTY_RULES, type QtyRule } from '#records/laboratory-plan'
import { HEAVIEST_LOT } from '#chatluong/shipping/core/lot-weight'
import { leftBeside } from '#eudr/containers/core/beside'
import { hasLeft } from '#eudr/settled'
import { isOfGrade, lotCode, lotGrade } from '#sanxuat/lots/core/finished-lots'
import { lotOfSample, lotsOfSample } from '#sanxuat/lots/core/known-by'
import { daysBetween, showDay } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { codeKey } from '#utils/text'
import { signs } from '#backend/rules/authors'
import { binned, comesFromBin } from '#backend/rules/bin'
import type { Ask, Rule, Rules } from '#backend/rules/index'
import { hasLimits, isTested, judgeLots, testDays, testedOn } from './lot-verdicts'
import type { Reader } from '#backend/rules/reader'
import { lotsNumbered } from './sampled-lots'
import { isAdmin } from '#backend/rules/people'
import { perCommit } from '#backend/rules/per-commit'
import { insist, noted } from '#backend/rules/refusal'
import { type NumberBook, runsOn } from '#backend/rules/running-numbers'
import { sampleSettled } from '#chatluong/samples/core/settled'
import { filedAs } from '#chatluong/sheets/core/latex'
import { keepsSettled } from '#backend/rules/settled'
import { hidesAsHimself, intoTrash, record, WITH_LISTS, worksInLab } from './laboratory'

/** Where nothing else was agreed: no plan asks for fewer samples. */
function leastOf(flag: SvrFlag, grade: string | undefined) {
  if (isInternalGrade(grade)) return INTERNAL_QTY
  return grade === 'SVR 10' && flag === 'chkML' ? SVR10_ML_FIXED_QTY : getSampSizeTCVN(flag, 2, 'reduced')
}

/**
 * What a lot is tested for follows its grade, and how often the quantity table, or what was agreed before. Who may issue
 * quantities asks for less.
 */
function asksEnough(ask: Ask) {
  const [old, sample] = [ask.doc, ask.next] as unknown as [SvrSample | null, SvrSample | null]
  if (!sample || ask.may('laboratory.canEditSampleQty')) return true
  const { grade, factory, materialSource, sampleDate = '', batchNM } = sample
  const byGrade = getGradeIndicatorsAt(grade, sampleDate)
  const before = getGradeIndicatorsAt(old?.grade, old?.sampleDate)
  return INDICATOR_KEYS.every((flag) => {
    const field = quantityOf(flag)
    const isSame = old?.grade === grade && before?.[flag] === byGrade?.[flag]
    if (isSame && old?.[flag] === sample[flag] && old?.[field] === sample[field]) return true
    if (!sample[flag]) return !byGrade?.[flag] || (isSame && !old?.[flag])
    const now = sample[field]
    if (now === undefined || now === null || now >= ((isSame && old?.[flag] && old[field]) || leastOf(flag, grade)))
      return true
    const table = new RuleBook(ask.earlier(QTY_RULES, 'indicator', '==', flag) as unknown as QtyRule[])
    const place = { day: sampleDate, number: productionNumber(batchNM) }
    return table.inForce(factory, grade, materialSource, flag, place)?.qty === now
  })
}

/** Who answers for it corrects samples that have results, and takes them out. */
export const mayCorrect = (ask: Ask) => ask.may('laboratory.canDelete') || ask.may('laboratory.canApprove')

/** By these the quantity table says how many samples a lot needs. */
const BY_TABLE = ['grade', 'factory', 'materialSource', 'sampleDate', 'batchNM'] as const
/**
 * Only so many results count as a lot needs samples: with fewer, set at once or by what the table asks of another grade,
 * source or day, one that failed would be forgotten.
 */
function countsFailures(ask: Ask) {
  const [old, sample] = [ask.doc, ask.next] as unknown as [SvrSample | null, SvrSample | null]
  if (!old || !sample || isAdmin(ask)) return true
  const isLess = (flag: SvrFlag) => (sample[quantityOf(flag)] ?? Infinity) < (old[quantityOf(flag)] ?? Infinity)
  const isSame = BY_TABLE.every((field) => (old[field] ?? '') === (sample[field] ?? ''))
  if ((isSame && !INDICATOR_KEYS.some(isLess)) || !isTested(ask, old)) return true
  const { id, get, earlier, find } = ask
  // The table as the commit leaves it: that looks at the lots as they were.
  const withThis: Reader['earlier'] = (name, ...where) =>
    (name === QTY_RULES ? find : earlier)(name, ...where).map((one) =>
      name === SAMPLES && one.id === id ? { ...sample, id } : one,
    )
  const key = lotKey(sample)
  const { allResults, judge, statusOfLot } = judgeLots({ get, earlier: withThis }, new Set([key]))
  const fails = (lot?: SvrLot) => !!lot && judge(lot, sample.grade ?? '').status === 'RH'
  return insist(
    !fails(allResults().get(key)) || fails(statusOfLot(key).lot),
    'Lô có kết quả không đạt sẽ không được tính với số mẫu này: giữ số mẫu của lô.',
  )
}

/** Is more asked of a sample that keeps its grade? */
const asksMore = (old: SvrSample, sample: SvrSample) =>
  old.grade === sample.grade &&
  INDICATOR_KEYS.some((flag) => {
    const [had, has] = [old, sample].map((one) => Number(one[quantityOf(flag)]) || 0) as [number, number]
    return !!sample[flag] && (!old[flag] || (had > 0 && has > had))
  })

/** Reports leave out what is hidden, and what waits for further results: buyers would read nothing of a lot that failed. */
function showsFailure(ask: Ask) {
  const [old, sample] = [ask.doc, ask.next] as unknown as [SvrSample | null, SvrSample | null]
  if (!old || old.deletedAt || !sample || !(sample.deletedAt || asksMore(old, sample)) || mayCorrect(ask)) return true
  const key = lotKey(old)
  const { judge, allResults } = judgeLots(ask, new Set([key]))
  const lot = allResults().get(key)
  const what = sample.deletedAt ? 'ẩn mẫu' : 'tăng số mẫu, thêm chỉ tiêu'
  return insist(
    !lot || judge(lot, old.grade ?? '').status !== 'RH',
    `Lô có kết quả không đạt: nhờ người có quyền xóa hoặc phê duyệt ${what}.`,
  )
}

/** By a grade that no table knows a lot would need no test and pass every limit. */
function hasGrade(ask: Ask) {
  const [old, sample] = [ask.doc, ask.next] as unknown as [SvrSample | null, SvrSample | null]
  const grade = sample?.grade
  if (!grade || grade === old?.grade || isAdmin(ask)) return true
  insist(SAMPLE_GRADE_OPTIONS.includes(grade), `Không có hạng "${grade}": chọn lại trong danh sách.`)
  if (!old || isInternalGrade(grade) || ask.may('laboratory.canApprove')) return true
  return insist(
    hasLimits(ask, grade) || !isTested(ask, old),
    `Hạng ${grade} chưa có giới hạn trong tiêu chuẩn: lô đã có kết quả, nhờ người có quyền phê duyệt đổi hạng.`,
  )
}

/** Buyers have what left under its label: held against a lower grade, a lot that fails would pass. */
function keepsSoldGrade(ask: Ask) {
  const [old, sample] = [ask.doc, ask.next] as unknown as [SvrSample | null, SvrSample | null]
  if (!old?.batchNM || !sample || gradeKey(old.grade) === gradeKey(sample.grade) || isAdmin(ask)) return true
  const samples = ask.earlier(SAMPLES, 'batchNM', '==', old.batchNM) as unknown as SvrSample[]
  const sold = lotsOfSample(old, lotsNumbered(ask.find, old.batchNM), samples).find(
    (lot) =>
      leftBeside(lot) > 0 ||
      (ask.find(CONTAINERS, 'lotIds', 'array-contains', lot.id) as unknown as Container[]).some(hasLeft),
  )
  return insist(!sold, `Lô ${lotCode(sold ?? {})} đã xuất với hạng ${old.grade}: kết quả phải theo hạng đó.`)
}

/**
 * Administrators put the book in order, and bring whole backups back. What they take out of the bin may have lost its number, or
 * its lot, to another sample, as with everybody else.
 */
const setsRight = (ask: Ask) => isAdmin(ask) && !comesFromBin(ask, SAMPLES)

/** Results, reports and certificates find a lot by its year and number: with two of them they would name the other one. */
function hasOwnNumber(ask: Ask) {
  const [old, sample] = [ask.doc, ask.next] as unknown as [SvrSample | null, SvrSample | null]
  const number = sample?.batchPKN
  if (!number || (old && lotKey(old) === lotKey(sample)) || setsRight(ask)) return true
  const others = ask.find(SAMPLES, 'batchPKN', '==', number) as unknown as SvrSample[]
  const isFree = typeof number === 'string' && !others.some((one) => lotKey(one) === lotKey(sample))
  const way = comesFromBin(ask, SAMPLES) ? ': đổi số P.KN của mẫu mới rồi khôi phục lại' : ''
  return (
    insist(isFree, `Số P.KN ${String(number)} đã có trong năm ${productionYear(sample)}${way}.`) &&
    (isAdmin(ask) || isNear(ask, sample!))
  )
}

/** Days between lots with one number within which a sheet could be either's; their years differ. */
const MOST_APART = 183
/** Around New Year a sheet belongs to the nearest lot of its number: a new one nearer by would take the results of the other. */
function leavesOthersResults(ask: Ask) {
  const [old, sample] = [ask.doc, ask.next] as unknown as [SvrSample | null, SvrSample | null]
  if (!sample?.batchPKN || isAdmin(ask)) return true
  if (old && old.prepDate === sample.prepDate && old.sampleDate === sample.sampleDate) return true
  const dayOf = ({ prepDate, sampleDate }: SvrSample) => prepDate || sampleDate || ''
  const others = (ask.earlier(SAMPLES, 'batchPKN', '==', sample.batchPKN) as unknown as SvrSample[]).filter(
    (one) => one.id !== ask.id && Math.abs(daysBetween(dayOf(one), dayOf(sample))) <= MOST_APART,
  )
  const book = new LotBook([...others, sample])
  const robbed = others.find((one) =>
    testedOn(ask, one).some((day) => book.keyOfRow(day, sample.batchPKN) !== lotKey(one)),
  )
  return insist(
    !robbed,
    `Số P.KN ${sample.batchPKN} của năm ${robbed && productionYear(robbed)} có kết quả trên phiếu gần ngày này: dùng số khác.`,
  )
}

/** Numbers that a book may leave out. */
const MOST_SKIPPED = 1000
const sampleBook: NumberBook = {
  name: SAMPLES,
  placeOf: (one) => [productionYear(one as Numbered), productionNumber(one.batchPKN)],
  ofSeries: (year) => ['sampleDate', '>=', `${year}-`],
  skips: MOST_SKIPPED,
  begins: 999_999,
}
function isNear(ask: Ask, sample: SvrSample) {
  const { batchPKN: number } = sample
  insist(/^[1-9]\d{0,5}$/.test(number!), `Số P.KN "${number}": chỉ nhận số, từ 1.`)
  // Mostly the one before is there: the whole year need not be looked through.
  const before = ask.find(SAMPLES, 'batchPKN', '==', String(Number(number) - 1)) as Numbered[]
  return before.some((one) => productionYear(one) === productionYear(sample)) || runsOn(ask, sampleBook)
}

/** Days by which somebody may have been wrong; a sample further away has lost its results. */
export const MOST_MOVED = 31
/** Other results would be those of a lot that gets another's name, hidden for a while or not. */
function keepsItsLot(ask: Ask) {
  const [old, sample] = [ask.doc, ask.next] as unknown as [SvrSample | null, SvrSample | null]
  if (!old || !sample) return true
  const isMoved = (['sampleDate', 'prepDate'] as const).some(
    (field) =>
      !!old[field] &&
      old[field] !== sample[field] &&
      !(Math.abs(daysBetween(old[field]!, sample[field] ?? '')) <= MOST_MOVED),
  )
  const isOther =
    old.batchNM !== sample.batchNM ||
    !sameFactory(old.factory, sample.factory ?? '') ||
    (!!old.materialSource && old.materialSource !== sample.materialSource) ||
    (old.materialSuffix ?? '') !== (sample.materialSuffix ?? '') ||
    isMoved
  if (isDeepStrictEqual(nameOf(old), nameOf(sample)) || mayCorrect(ask) || !isTested(ask, old)) return true
  return insist(
    !isOther && !losesItsLot(ask, old, sample),
    'Lô đã có kết quả: nhờ người có quyền xóa hoặc phê duyệt sửa số lô, nhà máy, nguồn, ngày.',
  )
}
const NAME = [...BY_TABLE, 'materialSuffix', 'prepDate'] as const
const nameOf = (sample: SvrSample) => NAME.map((field) => sample[field] ?? '')
/** Dated before its lot was packed, or by another grade, a sample could become another lot's, or nobody's. */
function losesItsLot({ id, earlier, find }: Ask, old: SvrSample, sample: SvrSample) {
  const { batchNM } = old
  if (!batchNM) return false
  const samples = earlier(SAMPLES, 'batchNM', '==', batchNM) as unknown as SvrSample[]
  const lot = lotOfSample(old, lotsNumbered(earlier, batchNM), samples)
  const now = { ...sample, testedAs: [...(sample.testedAs ?? []), old.grade ?? ''] }
  const others = samples.filter((one) => one.id !== id)
  return !!lot && lotOfSample(now, lotsNumbered(find, batchNM), others)?.id !== lot.id
}

/** Results count for their lot on the days after it was made: good ones could follow those that its new dates leave behind. */
function keepsItsSheets(ask: Ask) {
  const [old, sample] = [ask.doc, ask.next] as unknown as [SvrSample | null, SvrSample | null]
  const isDated = !old || !sample || (old.sampleDate === sample.sampleDate && old.prepDate === sample.prepDate)
  if (isDated || isAdmin(ask)) return true
  const days = new Set(testDays([sample]))
  const stays = (day: string) => [...resultsOn(ask, day, 'find')].some((one) => one.startsWith(`${old.batchPKN} `))
  const left = testedOn(ask, old).find((day) => !days.has(day) && stays(day))
  return insist(!left, `Lô đã có kết quả ở phiếu ngày ${showDay(left)}: ngày mới của mẫu không khớp với phiếu đó.`)
}

const resultsKnown = perCommit<ReadonlySet<string>>()
/** Everything measured on the sheets of a day, before the commit or as it leaves them. */
function resultsOn(ask: Ask, day: string, when: 'earlier' | 'find') {
  const known = resultsKnown(ask)
  const place = `${when} ${day}`
  const results =
    known.get(place) ??
    new Set(
      (ask[when](TESTS_SVR, 'testDate', '==', day) as unknown as TestSheet[]).flatMap(
        ({ indicator, deletedAt, rows = [] }) =>
          rows.flatMap(({ lot, sampleNo, result, generated }) =>
            deletedAt || generated || !hasValue(result) ? [] : `${lot} ${indicator} ${sampleNo} ${result}`,
          ),
      ),
    )
  known.set(place, results)
  return results
}
/** Under another number a failed lot would have the results of whichever had that: its own go along in the same commit. */
function renumbersResults(ask: Ask) {
  const [old, sample] = [ask.doc, ask.next] as unknown as [SvrSample | null, SvrSample | null]
  if (!old?.batchPKN || !sample || old.batchPKN === sample.batchPKN || isAdmin(ask)) return true
  const [from, to] = [`${old.batchPKN} `, `${sample.batchPKN} `]
  // Prepared on another day, it has them on the sheets of that one.
  const { day: filed } = filedAs(sample)
  const there = resultsOn(ask, filed, 'earlier')
  const isLeft = testedOn(ask, old).some((day) => {
    const now = resultsOn(ask, day, 'find')
    return [...resultsOn(ask, day, 'earlier')].some((one) => {
      const moved = to + one.slice(from.length)
      return one.startsWith(from) && !now.has(moved) && (there.has(moved) || !resultsOn(ask, filed, 'find').has(moved))
    })
  })
  return insist(!isLeft, `Lô P.KN ${old.batchPKN} đã có kết quả: đổi số bằng "Mã hóa lại số P.KN", kết quả đi cùng.`)
}

/** As the sample book writes them: with a blank or a 0 more the same lot would be another one. */
function isNamedPlainly(ask: Ask) {
  const [old, sample] = [ask.doc, ask.next] as unknown as [SvrSample | null, SvrSample | null]
  if (!sample || isAdmin(ask)) return true
  const { batchNM, factory = '' } = sample
  // Its results would do for any lot that a certificate names.
  if (!batchNM) return insist(!!old && !old.batchNM, 'Nhập số lô NM của mẫu.')
  const isNumber = batchNM === old?.batchNM || /^[1-9]\d{0,6}$/.test(batchNM)
  const isPlace = () =>
    factoriesOf(factory).length > 0 || (!!factory && ask.find(DEPARTMENTS, 'code', '==', factory).length > 0)
  const { sources } = (ask.get(`${MATERIAL_SOURCES}/default`) ?? {}) as { sources?: MaterialSource[] }
  const source = sources?.find(({ id }) => id === sample.materialSource)
  const isOld = (['materialSource', 'materialSuffix'] as const).every(
    (field) => !!old && (old[field] ?? '') === (sample[field] ?? ''),
  )
  const isSuffix =
    !sources ||
    isOld ||
    ((!!source || !sample.materialSource) && (sample.materialSuffix ?? '') === (source?.suffix ?? ''))
  // Without one it could be another lot's, too, and its results would be nobody's.
  const isSourced = !!sample.materialSource || (old ? !old.materialSource : !sources || putBack(ask).length > 0)
  return (
    insist(isNumber, `Số lô NM "${batchNM}": chỉ nhận số, từ 1.`) &&
    insist(isSourced, 'Mẫu phải ghi nguồn nguyên liệu: chọn nguồn của lô.') &&
    insist(isSuffix, 'Ký hiệu nguồn nguyên liệu không đúng: chọn lại nguồn.') &&
    insist(
      (!!old && factory === (old.factory ?? '')) || isPlace(),
      `Không có nhà máy "${factory}": chọn lại trong danh sách.`,
    )
  )
}

/** The bin also has copies of what only changed: beside a sample that stands they count for who puts one back whole. */
const putBack = (ask: Ask) => binned(ask, SAMPLES).filter((one) => !ask.doc || isDeepStrictEqual(one, ask.next))

/** What no form writes: the server says it, or a backup brings it. */
const keepsOwnFields = (ask: Ask) =>
  isAdmin(ask) ||
  ['lotWeightTon', 'testedAs'].every((name) =>
    [ask.doc, ...putBack(ask)].some((one) => isDeepStrictEqual(one?.[name], ask.next?.[name])),
  )

/** Reports for the company count their tonnes by the packing. */
function isPackedPossibly({ doc, next }: Ask) {
  const tonsOf = (one: Data | null) =>
    ['baleWeight', 'balesPerPackage', 'packagesPerLot'].reduce(
      (product, name) => product * Number(one?.[name] ?? 0),
      1,
    ) / 1000
  const tons = tonsOf(next)
  return insist(
    tons <= HEAVIEST_LOT || tons === tonsOf(doc),
    `Quy cách đóng gói cho một lô ${showNumber(tons, 0)} tấn: xem lại số bành và số kiện.`,
  )
}

/** Who lowered the number of samples afterwards, and why, stays told, each time in one's own name. */
function tellsAdjustments(ask: Ask) {
  const logOf = (one: Data | null | undefined) => (one?.qtyAdjustLog ?? []) as Data[]
  const now = logOf(ask.next)
  const goesOn = (before: readonly Data[]) =>
    isDeepStrictEqual(now.slice(0, before.length), before) &&
    now.slice(before.length).every(({ uid, by }) => signs(ask, uid, by))
  return (
    isAdmin(ask) ||
    noted(goesOn(logOf(ask.doc)) || putBack(ask).some((one) => goesOn(logOf(one))), 'adjustments by another')
  )
}

/** Buyers find the results of a lot by its factory and number: a second sample's would take their place. */
function hasOwnLot(ask: Ask) {
  const [old, sample] = [ask.doc, ask.next] as unknown as [SvrSample | null, SvrSample | null]
  if (!sample?.batchNM || sample.deletedAt || setsRight(ask)) return true
  const suffixOf = ({ materialSuffix }: SvrSample) => codeKey(materialSuffix)
  const isSameNumber = (one: SvrSample) =>
    one.batchNM === sample.batchNM &&
    productionYear(one) === productionYear(sample) &&
    sameFactory(one.factory, sample.factory ?? '') &&
    (suffixOf(one) === suffixOf(sample) || (one.materialSource ?? '') === (sample.materialSource ?? ''))
  const isSame = (one: SvrSample) => one.grade === sample.grade && isSameNumber(one)
  if (old && !old.deletedAt && isSame(old)) return true
  const others = (ask.find(SAMPLES, 'batchNM', '==', sample.batchNM) as unknown as SvrSample[]).filter(isSame)
  const name = `Lô NM ${sample.batchNM} hạng ${sample.grade}`
  const other = others.find(({ deletedAt }) => !deletedAt)
  insist(!other, `${name} đã có mẫu số P.KN ${other?.batchPKN}.`)
  if (ask.may('laboratory.canDelete')) return true
  // Hidden, or where lot or sample have another grade now, it would leave its results behind for better ones.
  const before = (ask.earlier(SAMPLES, 'batchNM', '==', sample.batchNM) as unknown as SvrSample[]).filter(
    (one) => one.id !== ask.id && isSameNumber(one),
  )
  const lot = before.length ? lotOfSample(sample, lotsNumbered(ask.find, sample.batchNM), before) : undefined
  const isOfLot = (grade: string | undefined) =>
    !!lot && [grade, sample.grade].every((one) => isOfGrade({ ...lot, product: lotGrade(lot) }, one))
  const isOfOneLot = (one: SvrSample) =>
    [one.grade, ...(one.testedAs ?? [])].some((grade) => grade === sample.grade || isOfLot(grade))
  const beside = before.find((one) => !one.deletedAt && isOfLot(one.grade))
  insist(
    !beside || isTested(ask, beside),
    `${name} đã có mẫu số P.KN ${beside?.batchPKN} hạng ${beside?.grade}: sửa hạng của mẫu đó.`,
  )
  const tested = before.find((one) => isOfOneLot(one) && isTested(ask, one))
  const hidden = old ? 'đã ẩn: nhờ người có quyền xóa mẫu sửa hạng' : 'đã ẩn: hiện lại mẫu đó'
  const now = tested?.deletedAt ? hidden : 'nay có hạng khác: nhờ người có quyền xóa mẫu'
  return insist(!tested, `${name} đã có kết quả ở mẫu số P.KN ${tested?.batchPKN} ${now}.`)
}

/** Numbers begin again each production year: whoever corrects that gives the lot one of the other year, while it has no results. */
const changesYear = (ask: Ask) =>
  !!ask.doc &&
  !!ask.next &&
  productionYear(ask.doc as Numbered) !== productionYear(ask.next as Numbered) &&
  !isTested(ask, ask.doc as unknown as SvrSample)

/** A sample keeps its laboratory number, and stays in the book, unless somebody may delete. */
const sample: Rule = {
  holds: SAMPLE_HELD,
  read: record.read,
  write: (ask) =>
    worksInLab(ask) &&
    (!ask.doc || ask.next?.batchPKN === ask.doc.batchPKN || ask.may('laboratory.canDelete') || changesYear(ask)) &&
    noted(!ask.next || keepsOwnFields(ask), 'a weight, or former grades') &&
    (!ask.next || tellsAdjustments(ask)) &&
    hasGrade(ask) &&
    keepsSoldGrade(ask) &&
    hasOwnNumber(ask) &&
    leavesOthersResults(ask) &&
    isNamedPlainly(ask) &&
    isPackedPossibly(ask) &&
    keepsItsSheets(ask) &&
    renumbersResults(ask) &&
    hidesAsHimself(ask, SAMPLES) &&
    hasOwnLot(ask) &&
    asksEnough(ask) &&
    countsFailures(ask) &&
    showsFailure(ask) &&
    keepsItsLot(ask) &&
    keepsSettled(ask, sampleSettled),
}

export const rules: Rules = {
  [SAMPLES]: intoTrash(SAMPLES, sample),
  [RECEIVE_LOG]: intoTrash(RECEIVE_LOG, { ...record, holds: RECEIPT_OF_DAY_HELD }),
  // The server counts the samples itself; who works here tells which lots wait.
  [LAB_STATS]: { read: record.read, write: (ask) => worksInLab(ask, WITH_LISTS) && !!ask.next && ask.id !== 'summary' },
}
