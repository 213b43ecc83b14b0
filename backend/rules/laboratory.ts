// The quality laboratory: its records are read by everybody who works here, and written by who uses its page.
import { isDeepStrictEqual } from 'node:util'
import type { Data } from '#backend/services'
import { sameFactory } from '#records/factories'
import type { MaterialSource } from '#records/material-sources'
import { FORM_TEMPLATES, TEMPLATES } from '#records/form-templates'
import { ACTIONS_HELD, AUDIT_LOG_COLLECTION, TRASH_COLLECTION, TRASH_HELD } from '#records/lab-trash'
import { CALIBRATION_ITEMS, CALIBRATION_LIST } from '#records/laboratory-calibration'
import { DEVICE_RECORDS, EQUIPMENT_RECORDS } from '#records/laboratory-devices'
import {
  LAB_ASSIGNMENTS,
  LAB_RIGHTS,
  type LabAssignment,
  type LabPermission,
  type LabRights,
  LATEX_RECEIVE_LOG,
  LATEX_SAMPLES,
  PRODUCTS,
  RECEIVE_LOG,
  SAMPLES,
  SAMPLING_TRACKING,
  SYNC_EPOCH,
  TESTS_LATEX,
  ASSIGNMENTS_HELD,
} from '#records/laboratory'
import {
  LATEX_RECEIPT_HELD,
  LATEX_SAMPLE_HELD,
  QTY_RULE_HELD,
  RECEIPT_OF_DAY_HELD,
  SAMPLE_HELD,
  SEASON_HELD,
  TRACKING_HELD,
} from '#records/laboratory-held'
import type { LatexSample, SvrFlag, SvrSample } from '#records/laboratory-samples'
import type { TestSheet } from '#records/laboratory-sheets'
import { productionNumber, RuleBook } from '#chatluong/sampling/core/quantity-rules'
import { getSampSizeTCVN } from '#chatluong/sampling/core/sampling-sizes'
import { lotOfTracking } from '#chatluong/sampling/core/sampling-chain'
import {
  getGradeIndicatorsAt,
  INTERNAL_QTY,
  isInternalGrade,
  SAMPLE_GRADE_OPTIONS,
  SVR10_ML_FIXED_QTY,
} from '#chatluong/terms/core/constants'
import { hasValue, INDICATOR_KEYS, quantityOf } from '#chatluong/terms/core/indicators'
import { lotKey, type Numbered, productionYear } from '#chatluong/terms/core/lot-identity'
import { CHANGES_HELD, TEST_CHANGES } from '#records/laboratory-audit'
import { ISSUED_JOBS, JOBS_HELD } from '#records/laboratory-jobs'
import {
  LAB_SETTINGS,
  LAB_STATS,
  QTY_RULES,
  type QtyRule,
  QTY_SETTINGS,
  SAMPLING_SEASONS,
  type Tracking,
  UNCERTAINTY_SETTINGS,
} from '#records/laboratory-plan'
import {
  ASSURANCE_PLANS,
  AUDIT_ROUNDS,
  AUDIT_ROUNDS_HELD,
  COMPANY_PROFILE,
  EVALUATIONS,
  EVALUATIONS_HELD,
  METHOD_VALIDATIONS,
  OLDER_PT,
  PLANS_HELD,
  PT_PROVIDERS,
  PT_ROUNDS,
  PT_ROUNDS_HELD,
  VALIDATIONS_HELD,
} from '#records/laboratory-assurance'
import { GRADE_LIMITS, UNCERTAINTIES } from '#records/laboratory-standards'
import {
  CHEMICALS,
  CHEMICALS_HELD,
  COMMITMENTS,
  COMMITMENTS_HELD,
  REVIEWS,
  REVIEWS_HELD,
  RISK_ROUNDS,
  RISK_ROUNDS_HELD,
  type RiskRound,
  SUPPLIERS,
  SUPPLIERS_HELD,
} from '#records/laboratory-registers'
import { OLDER_CORRECTIONS, OLDER_NONCONFORMING } from '#records/shared-register'
import { placeOfRound } from '#chatluong/registers/risks/core/risks-rules'
import { filedAs } from '#chatluong/sheets/core/latex'
import { holdsOn } from '#chatluong/frame/core/assignments'
import { evaluationLacks, isRightlyJudged } from '#chatluong/assurance/core/evaluation'
import { FIRST_VALIDATION, MV_2023_DATA } from '#chatluong/assurance/core/validation-data'
import { daysBetween, today } from '#utils/dates'
import { faultsOf } from '#utils/declared'
import { codeKey } from '#utils/text'
import { signs } from './authors'
import type { Ask, Rule, Rules } from './index'
import { sendsSample } from './latex-lots'
import { isTested, judgeLots } from './lot-verdicts'
import { ownTicks } from './next-steps'
import { areFew, type Asker, isAdmin, isJustNow, isLately, isLight, mayWrite, opens, staff } from './people'
import { insist, noted } from './refusal'
import { type NumberBook, runsOn } from './running-numbers'
import { latexSettled, sampleSettled } from '#chatluong/samples/core/settled'
import { keepsSettled } from './settled'

/** Letters of a record. Most of the laboratory's lists lie whole on its devices; some records hold lists of their own. */
const LARGEST = 20_000
export const WITH_LISTS = 600_000
/** Many see the laboratory's page; who has a task there writes in its books. */
export const worksInLab = (ask: Ask, largest = LARGEST) =>
  mayWrite(ask) &&
  noted(isLight(ask, largest), 'a record of this size') &&
  opens(ask, 'chatluong') &&
  noted(isAdmin(ask) || ask.may('laboratory.work'), 'no task in the laboratory') &&
  ownTicks(ask)

/** The assignments of who asks that hold today. */
function assignmentsOf(ask: Asker) {
  const { uid = '' } = ask.caller ?? {}
  const { assignments = [] } = (ask.get(`${LAB_RIGHTS}/${uid}`) ?? {}) as Partial<LabRights>
  return assignments.flatMap((id) => {
    const one = ask.get(`${LAB_ASSIGNMENTS}/${id}`) as LabAssignment | null
    const theirs = !!one?.userId && [uid, staff(ask)?.email].includes(one.userId)
    return theirs && holdsOn(today(), one) ? [one] : []
  })
}

/**
 * Does an assignment that holds today give this right? Administrators have all. The same is asked on pages by
 * `mayInLab`.
 */
export function mayInLaboratory(ask: Asker, right: LabPermission) {
  if (!mayWrite(ask)) return false
  if (isAdmin(ask)) return true
  const isGiven = assignmentsOf(ask).some(({ permissions }) => permissions?.[right] === true)
  return isGiven && (ask.may?.(`laboratory.${right}`) ?? true)
}

/** Each limit is a number that can be: by a text nothing would fail. */
function hasLimits({ id, next }: Ask) {
  const specs = id.startsWith('standardSpecs_') && id !== 'standardSpecs_latex' ? next?.specs : undefined
  for (const [grade, spec] of Object.entries((specs ?? {}) as Record<string, Data>)) {
    const [fault] = faultsOf(GRADE_LIMITS, spec)
    insist(!fault, `${grade}, ${fault?.text}`)
  }
  return true
}

const withdrawal: readonly string[] = ['archivedAt', 'archivedBy', 'archivedByName', '_syncAt']
/** Who may issue quantities does it for his own indicators. A version is never changed: only withdrawn. */
function issues(ask: Ask) {
  const { doc, next } = ask
  const indicator = String((next ?? doc)?.indicator ?? '').slice('chk'.length)
  const isOwn = () => assignmentsOf(ask).some(({ svrIndicators }) => !!svrIndicators?.[indicator])
  if (!next || !mayInLaboratory(ask, 'canEditSampleQty') || !(isAdmin(ask) || isOwn())) return false
  // The latest version is in force, and says who issued it.
  if (!doc) return signs(ask, next.createdBy, next.createdByName) && isLately(next.createdAt)
  const fields = Object.keys({ ...doc, ...next })
  return (
    signs(ask, next.archivedBy, next.archivedByName) &&
    fields.every((field) => withdrawal.includes(field) || isDeepStrictEqual(doc[field], next[field]))
  )
}

/** Without its source a lot has another name, and a partner's rubber would be the company's. */
export function keepsSources(ask: Ask): boolean {
  const [before, now] = [ask.doc, ask.next].map((one) => (one?.sources ?? []) as MaterialSource[])
  insist(now!.length > 0, 'Cần ít nhất 1 nguồn nguyên liệu.')
  const lost = before!.find(
    ({ id, partnerId }) => partnerId && now!.find((one) => one.id === id)?.partnerId !== partnerId,
  )
  return insist(!lost || isAdmin(ask), `Nguồn ${lost?.name} là của đối tác: nhờ quản trị viên đổi.`)
}

/** Who manages the assignments changes those of others: nobody gives rights to himself. */
function assigns(ask: Ask) {
  const { uid } = ask.caller ?? {}
  const { email, username } = staff(ask) ?? {}
  const own = [uid, email, email?.split('@')[0], username].filter(Boolean)
  const isOwn = (one: Data | null) => own.includes(one?.userId as string | undefined)
  return isAdmin(ask) || (mayInLaboratory(ask, 'canManageHR') && !isOwn(ask.doc) && !isOwn(ask.next))
}

/** Who manages people issues the table of jobs; what is issued stays, and the latest is in force. */
const issuesJobs = (ask: Ask) =>
  ask.id.startsWith(ISSUED_JOBS) &&
  !ask.doc &&
  !!ask.next &&
  mayInLaboratory(ask, 'canManageHR') &&
  isLight(ask, WITH_LISTS) &&
  !faultsOf(JOBS_HELD, ask.next).some(({ unlikely }) => !unlikely)

/** The grades that are made, how they are packed, and the like: kept by administrators. */
export const catalog: Rule = { read: (ask) => !!staff(ask), write: isAdmin }

const record: Rule = { read: (ask) => !!staff(ask), write: worksInLab }

/** Deleted only together with its copy in the trash; that is as it stands now, `isCopy` sees to it. */
export const intoTrash = (name: string, { write, ...rest }: Rule): Rule => ({
  ...rest,
  write: (ask) => write(ask) && (!!ask.next || isAdmin(ask) || isInTrash(name, ask)),
})
export const isInTrash = (name: string, { id, stored }: Ask) =>
  stored(TRASH_COLLECTION).some(
    ({ originalCollection, originalId }) => originalCollection === name && originalId === id,
  )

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
  if (!sample || mayInLaboratory(ask, 'canEditSampleQty')) return true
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

/** By a grade that no table knows a lot would need no test and pass every limit. */
function hasGrade(ask: Ask) {
  const grade = ask.next?.grade
  const isKnown = !grade || grade === ask.doc?.grade || SAMPLE_GRADE_OPTIONS.includes(grade as string)
  return insist(isKnown || isAdmin(ask), `Không có hạng "${String(grade)}": chọn lại trong danh sách.`)
}

/** Results, reports and certificates find a lot by its year and number: with two of them they would name the other one. */
function hasOwnNumber(ask: Ask) {
  const [old, sample] = [ask.doc, ask.next] as unknown as [SvrSample | null, SvrSample | null]
  const number = sample?.batchPKN
  if (!number || (old && lotKey(old) === lotKey(sample)) || isAdmin(ask)) return true
  const others = ask.find(SAMPLES, 'batchPKN', '==', number) as unknown as SvrSample[]
  const isFree = typeof number === 'string' && !others.some((one) => lotKey(one) === lotKey(sample))
  return insist(isFree, `Số P.KN ${String(number)} đã có trong năm ${productionYear(sample)}.`) && isNear(ask, sample!)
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
const MOST_MOVED = 31
/** Other results would be those of a lot that gets another's name, hidden for a while or not. */
function keepsItsLot(ask: Ask) {
  const [old, sample] = [ask.doc, ask.next] as unknown as [SvrSample | null, SvrSample | null]
  if (!old || !sample) return true
  const isMoved = (['sampleDate', 'prepDate'] as const).some(
    (field) => !!old[field] && !(Math.abs(daysBetween(old[field]!, sample[field] ?? '')) <= MOST_MOVED),
  )
  const isOther =
    old.batchNM !== sample.batchNM ||
    !sameFactory(old.factory, sample.factory ?? '') ||
    (old.materialSuffix ?? '') !== (sample.materialSuffix ?? '') ||
    isMoved
  const mayMove = () => (['canDelete', 'canApprove'] as const).some((right) => mayInLaboratory(ask, right))
  return (
    !isOther ||
    mayMove() ||
    insist(
      !isTested(ask, old),
      'Lô đã có kết quả: nhờ người có quyền xóa hoặc phê duyệt sửa số lô, nhà máy, nguồn, ngày.',
    )
  )
}

/** Buyers find the results of a lot by its factory and number: a second sample's would take their place. */
function hasOwnLot(ask: Ask) {
  const [old, sample] = [ask.doc, ask.next] as unknown as [SvrSample | null, SvrSample | null]
  if (!sample?.batchNM || sample.deletedAt || isAdmin(ask)) return true
  const isSame = (one: SvrSample) =>
    one.batchNM === sample.batchNM &&
    one.grade === sample.grade &&
    productionYear(one) === productionYear(sample) &&
    sameFactory(one.factory, sample.factory ?? '') &&
    ((one.materialSuffix ?? '') === (sample.materialSuffix ?? '') ||
      (one.materialSource ?? '') === (sample.materialSource ?? ''))
  if (old && !old.deletedAt && isSame(old)) return true
  const others = (ask.find(SAMPLES, 'batchNM', '==', sample.batchNM) as unknown as SvrSample[]).filter(isSame)
  const name = `Lô NM ${sample.batchNM} hạng ${sample.grade}`
  const other = others.find(({ deletedAt }) => !deletedAt)
  insist(!other, `${name} đã có mẫu số P.KN ${other?.batchPKN}.`)
  // Hidden, a sample would leave its results behind for better ones.
  const hidden = !mayInLaboratory(ask, 'canDelete') && others.find((one) => isTested(ask, one))
  return insist(!hidden, `${name} đã có kết quả ở mẫu số P.KN ${hidden && hidden.batchPKN} đã ẩn: hiện lại mẫu đó.`)
}

/** A sample keeps its laboratory number, and stays in the book, unless somebody may delete. */
const sample: Rule = {
  holds: SAMPLE_HELD,
  read: record.read,
  write: (ask) =>
    worksInLab(ask) &&
    (!ask.doc || ask.next?.batchPKN === ask.doc.batchPKN || mayInLaboratory(ask, 'canDelete')) &&
    hasGrade(ask) &&
    hasOwnNumber(ask) &&
    keepsItsLot(ask) &&
    hasOwnLot(ask) &&
    asksEnough(ask) &&
    keepsSettled(ask, sampleSettled),
}

/** "LTX261224-179". A day begins where all days before have ended, in the laboratory's own book. */
const latexBook: NumberBook = {
  name: LATEX_SAMPLES,
  placeOf(one) {
    const [, day, number] = /^(LTX\d{6}-)(\d+)/.exec(String(one.batchPKN)) ?? []
    return day ? [day, Number(number)] : undefined
  },
  ofSeries: (day) => ['batchPKN', '>=', day],
  skips: 10_000,
}

/** With another number or day a sample would leave its results behind, for better ones: they go along in the same commit. */
function takesResultsAlong({ doc, next, find }: Ask) {
  const [from, to] = [doc, next].map((one) => one && filedAs(one as unknown as LatexSample))
  if (!from?.lot || !to || (from.lot === to.lot && from.day === to.day)) return true
  const left = (find(TESTS_LATEX, 'testDate', '==', from.day) as unknown as TestSheet[]).some(
    ({ deletedAt, rows = [] }) =>
      rows.some(({ lot, result }) => !deletedAt && String(lot) === from.lot && hasValue(result)),
  )
  return insist(!left, 'Mẫu đã có kết quả thử nghiệm: đổi ngày hoặc số P.KN cùng với kết quả.')
}

/** Results of centrifuged latex are filed by the sample's number: no other sample gets it. */
const latexSample: Rule = {
  holds: LATEX_SAMPLE_HELD,
  read: record.read,
  write: (ask) => {
    const { doc, next, find } = ask
    const number = next?.batchPKN
    // "ltx261224-179" and "LTX 261224-179" are the same number: a new one is written in one way only.
    const same = [...new Set([number, codeKey(number)])]
    const isFree = () =>
      !number || number === doc?.batchPKN || !same.some((one) => find(LATEX_SAMPLES, 'batchPKN', '==', one).length)
    const isPlain = !number || number === doc?.batchPKN || number === codeKey(number)
    return (
      (worksInLab(ask) || sendsSample(ask)) &&
      insist(isFree(), `Số P.KN ${String(number)} đã có mẫu khác.`) &&
      insist(isPlain, `Số P.KN viết liền, bằng chữ hoa: ${codeKey(number)}.`) &&
      runsOn(ask, latexBook) &&
      takesResultsAlong(ask) &&
      keepsSettled(ask, latexSettled)
    )
  },
}

/** Pages write them one by one; each is held against the results of its lot. */
const MOST_TOLD = 5
/** Ten lots that passed let the next ones be sampled less: the results say which did, as far as they say anything yet. */
function tellsVerdict(ask: Ask) {
  const { doc, next, earlier } = ask
  if (!next || mayInLaboratory(ask, 'canDelete')) return true
  // Under a grade that the lot has not any verdict would pass, and come back with the record.
  const [was, is] = [doc, next].map((one) => one && lotOfTracking(one as unknown as Tracking))
  if (doc && !noted(was === is, 'the verdict of another lot')) return false
  if (doc?.result === next.result) return true
  const number = String(next.lotPKN ?? '')
  const year = productionYear({ sampleDate: String(next.sampleDate ?? ''), prepDate: String(next.date ?? '') })
  const samples = (earlier(SAMPLES, 'batchPKN', '==', number) as unknown as SvrSample[]).filter(
    (one) => productionYear(one) === year,
  )
  if (!samples.length) return true
  // One that is hidden for a while, or has another grade for a while, would have no results against it.
  const sample = samples.find((one) => !one.deletedAt && one.grade === next.grade)
  if (!sample) return noted(false, 'the verdict of a hidden sample, or of another grade')
  if (!noted(areFew(ask, SAMPLING_TRACKING, MOST_TOLD), 'verdicts of so many lots')) return false
  const { status } = judgeLots(ask, new Set([lotKey(sample)])).statusOfLot(lotKey(sample))
  const isRight = status === 'pending' || (status === 'A') === (next.result === 'A')
  return noted(isRight, `the results of the lot say ${status}`)
}

/** Who may delete gives lots other numbers, and their records other names. */
const tracking: Rule = {
  read: record.read,
  write: (ask) =>
    worksInLab(ask) &&
    (!!ask.next || mayInLaboratory(ask, 'canDelete') || isInTrash(SAMPLING_TRACKING, ask)) &&
    tellsVerdict(ask),
}

export const inLab = (ask: Ask) => opens(ask, 'chatluong')

/**
 * An entry of the trash holds a record as it stands, which leaves or changes with it: nobody can lay a made-up one there for
 * others to restore, nor keep a copy to bring back what will have been deleted.
 */
function isCopy(ask: Ask) {
  const { next, get, after } = ask
  const { originalCollection, originalId, originalData } = next ?? {}
  const path = `${String(originalCollection)}/${String(originalId)}`
  const record = get(path)
  return (
    !!record &&
    isDeepStrictEqual(record, originalData) &&
    !isDeepStrictEqual(after(path), record) &&
    signs(ask, next?.deletedBy, next?.deletedByName)
  )
}
/** Writing it anew gave it other stamps. */
const content = ({ _syncAt: _time, trimReason: _why, ...rest }: Data) => rest
/** An entry goes when its record stands again as it was: another one under that name is no reason. */
function isBack({ doc, after }: Ask) {
  const record = after(`${String(doc?.originalCollection)}/${String(doc?.originalId)}`)
  return !!record && isDeepStrictEqual(content(record), content((doc?.originalData ?? {}) as Data))
}

const trash: Rule = {
  read: inLab,
  // Restoring is for everybody who may write the record, ending it for administrators.
  write: (ask) => worksInLab(ask, WITH_LISTS) && (ask.doc ? !ask.next && (isAdmin(ask) || isBack(ask)) : isCopy(ask)),
}

/** Entries are added in one's own name, and never changed. */
const log: Rule = {
  read: inLab,
  write: (ask) =>
    worksInLab(ask, WITH_LISTS) && !ask.doc && !!ask.next && signs(ask, ask.next.userId, ask.next.userName),
}
/** People are shown the newest: entries of another time would hide the others, or be hidden. */
const changes: Rule = { ...log, write: (ask) => log.write(ask) && isJustNow(ask.next!.timestamp) }

/**
 * A register: one of the rights is needed to write. That a step after a record is done may be said by everybody who
 * works in the laboratory.
 */
const register = (...rights: readonly LabPermission[]): Rule => ({
  read: record.read,
  write: (ask) =>
    worksInLab(ask, WITH_LISTS) && (rights.some((right) => mayInLaboratory(ask, right)) || onlyTicks(ask)),
})
const withoutTicks = ({ buocTiep: _ticks, ...rest }: Data) => rest
export const onlyTicks = ({ doc, next }: Ask) =>
  !!doc && !!next && isDeepStrictEqual(withoutTicks(doc), withoutTicks(next))

/** A record with its signed copy is closed: nothing else changes, and it stays, until the copy is taken out. */
function signedBy(field: string, rule: Rule, whole = (record: Data) => record): Rule {
  const signed = (record: Data | null) => Array.isArray(record?.[field]) && record[field].length > 0
  const content = ({ [field]: _files, buocTiep: _ticks, updatedAt: _time, ...rest }: Data) => rest
  return {
    read: rule.read,
    write: (ask) =>
      rule.write(ask) &&
      (!ask.doc ||
        !signed(ask.doc) ||
        (!!ask.next && isDeepStrictEqual(whole(content(ask.doc)), whole(content(ask.next))))),
  }
}

/** Corrective actions are raised for the findings of a signed round as well: their links are no part of it. */
const withoutLinks = ({ updatedBy: _person, phatHien, ...rest }: Data) => ({
  ...rest,
  phatHien: Array.isArray(phatHien) ? phatHien.map(({ id: _id, carId: _sheet, ...finding }: Data) => finding) : [],
})

/** Who approves says what methods can do; the first version, which comes with the system, is stored by who comes first. */
const validation: Rule = {
  read: record.read,
  write: (ask) =>
    register('canApprove').write(ask) ||
    (ask.id === FIRST_VALIDATION &&
      !ask.doc &&
      worksInLab(ask, WITH_LISTS) &&
      isDeepStrictEqual(ask.next?.data, MV_2023_DATA)),
}

/** Corrective actions, nonconforming work, complaints and proficiency tests. */
export const keeps = register('canInput', 'canApprove', 'canManageHR')

const isSigned = (evaluation: Data | null) => evaluation?.status === 'signed'
/** What follows a signed evaluation, its corrective action and next steps, is no part of it. */
const evaluated = ({ correctiveActionId: _sheet, buocTiep: _ticks, updatedAt: _at, updatedBy: _by, ...rest }: Data) =>
  rest
const unsigned = ({ status: _1, signedAt: _2, signedByUserId: _3, signedByName: _4, ...rest }: Data) => evaluated(rest)
/**
 * Who approves signs evaluations in his own name, and takes a signature back without other changes. Signed they prove
 * what an analyst can do: nobody signs his own.
 */
function evaluates(ask: Ask) {
  const { doc, next } = ask
  if (!keeps.write(ask)) return false
  const { uid } = ask.caller!
  if (!isSigned(doc)) {
    if (!isSigned(next)) return true
    const lacks = evaluationLacks(next!)
    insist(!lacks.length, `Chưa ký được. Còn thiếu: ${lacks.join(', ')}.`)
    return (
      approves(ask) &&
      signs(ask, next!.signedByUserId, next!.signedByName) &&
      next!.performerId !== uid &&
      noted(isRightlyJudged(next!), 'the verdict is not that of the rows')
    )
  }
  if (!next) return false
  if (isSigned(next)) return isDeepStrictEqual(evaluated(doc!), evaluated(next))
  return approves(ask) && isDeepStrictEqual(unsigned(doc!), unsigned(next))
}
const approves = (ask: Ask) => mayInLaboratory(ask, 'canApprove')

const roundBook: NumberBook = {
  name: RISK_ROUNDS,
  placeOf: (one) => placeOfRound(one as unknown as RiskRound),
  ofSeries: (year) => ['nam', '==', Number(year)],
}

/** By whom evidence was changed, the log takes from the record: account, or address if he has one. */
export function tellsWho(ask: Ask) {
  const { doc, next, caller } = ask
  const by = next?.updatedBy as string | undefined
  const own = [caller?.uid, caller?.email, staff(ask)?.email || '']
  return !doc || !next || onlyTicks(ask) || own.includes(by) || (!by && isAdmin(ask))
}
const evidence: Rule = { ...record, write: (ask) => worksInLab(ask) && tellsWho(ask) }

/** Devices read a list again when its count has risen: from a text, or the largest number, it never would. */
const countsOn = ({ doc, next }: Ask) => {
  const [before, now] = [Number(doc?.n) || 0, next?.n]
  return Number.isInteger(now) && (now as number) >= before && (now as number) <= before + MOST_SKIPPED
}

export const rules: Rules = {
  [OLDER_CORRECTIONS]: keeps,
  [OLDER_NONCONFORMING]: keeps,
  [COMMITMENTS]: { holds: COMMITMENTS_HELD, ...register('canApprove', 'canManageHR') },
  [RISK_ROUNDS]: {
    holds: RISK_ROUNDS_HELD,
    read: record.read,
    write: (ask) => register('canApprove', 'canManageHR').write(ask) && runsOn(ask, roundBook),
  },
  [REVIEWS]: { holds: REVIEWS_HELD, ...signedBy('tepBienBan', register('canApprove', 'canManageHR')) },
  [SUPPLIERS]: { holds: SUPPLIERS_HELD, ...register('canApprove', 'canManageHR') },
  [CHEMICALS]: { holds: CHEMICALS_HELD, ...register('canInput', 'canApprove', 'canManageHR') },
  [PT_ROUNDS]: { holds: PT_ROUNDS_HELD, ...keeps },
  [OLDER_PT]: keeps,
  [PT_PROVIDERS]: keeps,
  [ASSURANCE_PLANS]: { holds: PLANS_HELD, ...register('canApprove', 'canManageHR') },
  [EVALUATIONS]: { holds: EVALUATIONS_HELD, read: record.read, write: evaluates },
  [METHOD_VALIDATIONS]: { holds: VALIDATIONS_HELD, ...validation },
  [AUDIT_ROUNDS]: { holds: AUDIT_ROUNDS_HELD, ...signedBy('tepBanKy', keeps, withoutLinks) },
  [COMPANY_PROFILE.split('/')[0]!]: { read: (ask) => !!staff(ask), write: isAdmin },
  [TRASH_COLLECTION]: { holds: TRASH_HELD, ...trash },
  [AUDIT_LOG_COLLECTION]: { holds: ACTIONS_HELD, ...log },
  [TEST_CHANGES]: { holds: CHANGES_HELD, ...changes },
  [SAMPLES]: intoTrash(SAMPLES, sample),
  [RECEIVE_LOG]: intoTrash(RECEIVE_LOG, { ...record, holds: RECEIPT_OF_DAY_HELD }),
  [LATEX_SAMPLES]: intoTrash(LATEX_SAMPLES, latexSample),
  [LATEX_RECEIVE_LOG]: intoTrash(LATEX_RECEIVE_LOG, { ...record, holds: LATEX_RECEIPT_HELD }),
  [SAMPLING_TRACKING]: { holds: TRACKING_HELD, ...tracking },
  [EQUIPMENT_RECORDS]: { holds: DEVICE_RECORDS, ...intoTrash(EQUIPMENT_RECORDS, evidence) },
  [CALIBRATION_LIST]: { holds: CALIBRATION_ITEMS, ...intoTrash(CALIBRATION_LIST, evidence) },
  [PRODUCTS]: catalog,
  // What stands on controlled forms is the administrators' to say.
  [FORM_TEMPLATES]: { ...catalog, holds: TEMPLATES },
  [QTY_RULES]: { holds: QTY_RULE_HELD, read: (ask) => !!staff(ask), write: issues },
  [QTY_SETTINGS.split('/')[0]!]: { read: (ask) => !!staff(ask), write: isAdmin },
  // The server counts the samples itself; who works here tells which lots wait.
  [LAB_STATS]: { read: record.read, write: (ask) => worksInLab(ask, WITH_LISTS) && !!ask.next && ask.id !== 'summary' },
  [SAMPLING_SEASONS]: {
    holds: SEASON_HELD,
    read: (ask) => !!staff(ask),
    write: (ask) => mayInLaboratory(ask, 'canApprove'),
  },
  // Standards and the rules of judgement decide every verdict.
  [LAB_SETTINGS]: { read: (ask) => !!staff(ask), write: (ask) => (isAdmin(ask) || issuesJobs(ask)) && hasLimits(ask) },
  [UNCERTAINTY_SETTINGS.split('/')[0]!]: { holds: UNCERTAINTIES, read: (ask) => !!staff(ask), write: isAdmin },
  [SYNC_EPOCH.split('/')[0]!]: { read: record.read, write: (ask) => worksInLab(ask) && countsOn(ask) },
  [LAB_ASSIGNMENTS]: {
    holds: ASSIGNMENTS_HELD,
    ...intoTrash(LAB_ASSIGNMENTS, { read: (ask) => !!staff(ask), write: assigns }),
  },
  [LAB_RIGHTS]: { read: (ask) => !!staff(ask), write: () => false },
}
