// The quality laboratory: its records are read by everybody who works here, and written by who uses its page.
import { isDeepStrictEqual } from 'node:util'
import type { Data } from '#backend/services'
import { isCompanys, type MaterialSource } from '#records/material-sources'
import { FORM_TEMPLATES, type FormTemplate, TEMPLATES } from '#records/form-templates'
import {
  ACTIONS_HELD,
  AUDIT_LOG_COLLECTION,
  TRASH_COLLECTION,
  TRASH_HELD,
  TRASH_RETENTION_DAYS,
} from '#records/lab-trash'
import { CALIBRATION_ITEMS, CALIBRATION_LIST, type CalibrationItem } from '#records/laboratory-calibration'
import {
  LAB_ASSIGNMENTS,
  LAB_RIGHTS,
  type LabPermission,
  PRODUCTS,
  SYNC_EPOCH,
  ASSIGNMENTS_HELD,
  TESTS_LATEX,
  TESTS_SVR,
} from '#records/laboratory'
import { CHANGES_HELD, TEST_CHANGES } from '#records/laboratory-audit'
import { ISSUED_JOBS, JOBS_HELD } from '#records/laboratory-jobs'
import { LAB_SETTINGS, UNCERTAINTY_SETTINGS } from '#records/laboratory-plan'
import {
  ASSURANCE_PLANS,
  AUDIT_ROUNDS,
  AUDIT_ROUNDS_HELD,
  COMPANY_PROFILE,
  type Evaluation,
  EVALUATIONS,
  EVALUATIONS_HELD,
  METHOD_VALIDATIONS,
  type MethodValidation,
  OLDER_PT,
  PLANS_HELD,
  PT_PROVIDERS,
  PT_ROUNDS,
  PT_ROUNDS_HELD,
  type PtRow,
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
import { PERSONNEL } from '#records/personnel'
import { type Moved, OLDER_CORRECTIONS, OLDER_NONCONFORMING } from '#records/shared-register'
import { placeOfRound } from '#chatluong/registers/risks/core/risks-rules'
import { evaluationLacks, judgeEvaluation } from '#chatluong/assurance/core/evaluation'
import { isReckoned } from '#chatluong/assurance/core/proficiency'
import { figuresOf, FIRST_VALIDATION, MV_2023_DATA, tableInForce } from '#chatluong/assurance/core/validation-data'
import { calcKetLuan } from '#chatluong/equipment/core/device-list'
import { faultsOf } from '#utils/documents/declared'
import { approvesHimself, isCaller, signs, signsNow } from '#backend/rules/authors'
import { binned, moved } from '#backend/rules/bin'
import { isRenamed, withCode } from '#backend/rules/codes'
import type { Ask, Rule, Rules } from '#backend/rules/index'
import { ownTicks } from './next-steps'
import { changed, isAdmin, isJustNow, isLately, isLight, mayWrite, opens, staff } from '#backend/rules/people'
import { perCommit } from '#backend/rules/per-commit'
import { insist, noted } from '#backend/rules/refusal'
import { type NumberBook, runsOn } from '#backend/rules/running-numbers'

/** Letters of a record. Most of the laboratory's lists lie whole on its devices; some records hold lists of their own. */
const LARGEST = 20_000
export const WITH_LISTS = 600_000
/** What pages write for nobody: the page itself, or somebody without a name. */
const NOBODY = ['', '_auto', 'migration', 'Unknown']
/** Registers name who made a record by his account, some by his name. One from the bin, or an older register, brings its own. */
function isMadeByCaller(ask: Ask) {
  const { id, doc, next, caller, get, earlier } = ask
  const by = next?.createdBy
  if (!by || by === doc?.createdBy || [...NOBODY, caller?.uid, caller?.email].includes(by as string)) return true
  if (isAdmin(ask) || (!get(`${PERSONNEL}/${String(by)}`) && signs(ask, caller?.uid, by))) return true
  const binned = earlier(TRASH_COLLECTION, 'originalId', '==', id).map(({ originalData }) => originalData as Data)
  return [...binned, ...moved(ask)].some((one) => one.createdBy === by)
}

/** Readers leave out what bears this mark, and no page sets it: a failed check would be gone, and nothing would tell of it. */
const isHidden = ({ doc, next }: Ask) => !!next?.deleted && !doc?.deleted

/** Many see the laboratory's page; who has a task there writes in its books. */
export const worksInLab = (ask: Ask, largest = LARGEST) =>
  mayWrite(ask) &&
  noted(isLight(ask, largest), 'a record of this size') &&
  opens(ask, 'chatluong') &&
  noted(isAdmin(ask) || ask.may('laboratory.work'), 'no task in the laboratory') &&
  noted(isAdmin(ask) || !isHidden(ask), 'marked as deleted') &&
  noted(isMadeByCaller(ask), 'made in the name of somebody else') &&
  ownTicks(ask)

/** Each limit is a number that can be: by a text nothing would fail. */
function hasLimits({ id, next }: Ask) {
  const specs = id.startsWith('standardSpecs_') && id !== 'standardSpecs_latex' ? next?.specs : undefined
  for (const [grade, spec] of Object.entries((specs ?? {}) as Record<string, Data>)) {
    const [fault] = faultsOf(GRADE_LIMITS, spec)
    insist(!fault, `${grade}, ${fault?.text}`)
  }
  return true
}

/** Without its source a lot has another name, and a partner's rubber would be the company's. */
export function keepsSources(ask: Ask): boolean {
  const [before, now] = [ask.doc, ask.next].map((one) => (one?.sources ?? []) as MaterialSource[])
  insist(now!.length > 0, 'Cần ít nhất 1 nguồn nguyên liệu.')
  const lost = before!.find(
    ({ id, partnerId }) => partnerId && now!.find((one) => one.id === id)?.partnerId !== partnerId,
  )
  const taken = now!.find(
    (one) => one.partnerId && isCompanys(one) && before!.some(({ id, partnerId }) => id === one.id && !partnerId),
  )
  return (
    insist(!lost || isAdmin(ask), `Nguồn ${lost?.name} là của đối tác: nhờ quản trị viên đổi.`) &&
    insist(!taken, `Nguồn "${taken?.name}" là của công ty: thêm một nguồn riêng, có hậu tố, cho đối tác.`)
  )
}

/** Who manages the assignments changes those of others: nobody gives rights to himself. */
const assigns = (ask: Ask) =>
  isAdmin(ask) || (ask.may('laboratory.canManageHR') && ![ask.doc, ask.next].some((one) => isCaller(ask, one?.userId)))

const isIssuedByCaller = (ask: Ask) => {
  const { createdBy, createdByName, ngayLap } = ask.next!
  return (!createdBy && !createdByName) || signsNow(ask, createdBy, createdByName, ngayLap)
}
/** Who manages people issues the table of jobs; what is issued stays, and the latest is in force. */
const issuesJobs = (ask: Ask) =>
  ask.id.startsWith(ISSUED_JOBS) &&
  !ask.doc &&
  !!ask.next &&
  ask.may('laboratory.canManageHR') &&
  isIssuedByCaller(ask) &&
  isLight(ask, WITH_LISTS) &&
  !faultsOf(JOBS_HELD, ask.next).some(({ unlikely }) => !unlikely)

/** Two heads issue at the same moment: only one of the tables gets the number. */
function isOnlyTable({ id, doc, next, find }: Ask) {
  if (doc || !next || !id.startsWith(ISSUED_JOBS)) return true
  const isTaken = find(LAB_SETTINGS, 'so', '==', next.so).some(({ deleted }) => !deleted)
  return insist(!isTaken, `Bảng phân công số ${String(next.so)} vừa có người ban hành. Xem lại rồi lấy số tiếp theo.`)
}

/** The grades that are made, how they are packed, and the like: kept by administrators. */
export const catalog: Rule = { read: (ask) => !!staff(ask), write: isAdmin }

/** Of two in force, prints would take either; one may come back from the trash beside its successor. */
function isAloneInForce(ask: Ask) {
  const { code, status } = (ask.next ?? {}) as Partial<FormTemplate>
  if (status !== 'active' || (ask.doc?.status === 'active' && !isRenamed(ask, 'code'))) return true
  return insist(
    !withCode(ask, FORM_TEMPLATES, 'code', code, true).some((one) => one.status === 'active'),
    `Biểu mẫu ${code} đang có bản khác còn hiệu lực: cho bản đó hết hiệu lực hoặc xóa nó trước.`,
  )
}

export const record: Rule = { read: (ask) => !!staff(ask), write: worksInLab }

/** Deleted only together with its copy in the trash; that is as it stands now, `isCopy` sees to it. */
export const intoTrash = (name: string, { write, ...rest }: Rule): Rule => ({
  ...rest,
  write: (ask) => write(ask) && (!!ask.next || isAdmin(ask) || isInTrash(name, ask)),
})
export const isInTrash = (name: string, { id, stored }: Ask) =>
  stored(TRASH_COLLECTION).some(
    ({ originalCollection, originalId }) => originalCollection === name && originalId === id,
  )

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
/** An administrator clears away what has expired: the copy of a record that was deleted now has its time before it. */
const LEAST_KEPT = (TRASH_RETENTION_DAYS - 2) * 86_400_000 // by the device's clock
const staysAWhile = ({ next }: Ask) =>
  noted(isJustNow(next?.deletedAt), 'deleted at another time') &&
  insist(
    next?.expiresAt instanceof Date && +next.expiresAt > Date.now() + LEAST_KEPT,
    'Ngày giờ trên máy này không đúng: chỉnh lại đồng hồ rồi thử lại.',
  )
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
  write: (ask) =>
    worksInLab(ask, WITH_LISTS) &&
    (ask.doc ? !ask.next && (isAdmin(ask) || isBack(ask)) : isCopy(ask) && staysAWhile(ask)),
}

/** Entries are added in one's own name, and never changed. */
const log: Rule = {
  read: inLab,
  write: (ask) =>
    worksInLab(ask, WITH_LISTS) && !ask.doc && !!ask.next && signs(ask, ask.next.userId, ask.next.userName),
}
const changedSheets = perCommit<Data | null>()
/** The log is read by the days of the sheets: an entry of another day, or one with which nothing changes, would hide what others did. */
function tellsOfItsSheet(ask: Ask) {
  const { collection, docId, indicator, testDate } = ask.next!
  const path = `${String(collection)}/${String(docId)}`
  const known = changedSheets(ask)
  if (!known.has(path)) {
    const [before, now] = [ask.get(path), ask.after(path)]
    known.set(path, isDeepStrictEqual(before, now) ? null : (before ?? now))
  }
  const sheet = known.get(path)
  const isSheet = collection === TESTS_SVR || collection === TESTS_LATEX
  return isSheet && !!sheet && sheet.indicator === indicator && sheet.testDate === testDate
}
/** People are shown the newest: entries of another time would hide the others, or be hidden. */
const changes: Rule = {
  ...log,
  write(ask) {
    if (!log.write(ask) || !isJustNow(ask.next!.timestamp)) return false
    const { userEmail, timestampLocal } = ask.next!
    const own = [ask.caller?.email, staff(ask)?.email]
    return (
      noted(!userEmail || own.includes(userEmail as string), 'an entry with the address of another') &&
      noted(tellsOfItsSheet(ask), 'an entry of no change') &&
      (!timestampLocal || isLately(timestampLocal))
    )
  },
}

/**
 * A register: one of the rights is needed to write. That a step after a record is done may be said by everybody who
 * works in the laboratory.
 */
const register = (...rights: readonly LabPermission[]): Rule => ({
  read: record.read,
  write: (ask) =>
    worksInLab(ask, WITH_LISTS) && (rights.some((right) => ask.may(`laboratory.${right}`)) || onlyTicks(ask)),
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

const MARKS: readonly string[] = ['migratedToIsoNCRs', 'migratedAt', 'deletedFromIsoNCRs'] satisfies (keyof Moved)[]
/** Its records are only marked as moved: the shared register takes over what they say. */
const olderRegister: Rule = {
  read: keeps.read,
  write: (ask) =>
    keeps.write(ask) && (isAdmin(ask) || (!!ask.next && changed(ask).every((name) => MARKS.includes(name)))),
}

const isSigned = (evaluation: Data | null) => evaluation?.status === 'signed'
/** What follows a signed evaluation, its corrective action and next steps, is no part of it. */
const evaluated = ({ correctiveActionId: _sheet, buocTiep: _ticks, updatedAt: _at, updatedBy: _by, ...rest }: Data) =>
  rest
const unsigned = ({ status: _1, signedAt: _2, signedByUserId: _3, signedByName: _4, ...rest }: Data) => evaluated(rest)
/** Rows and verdict follow from the results, and from the limit of the method that is in force. */
function isRightlyJudged({ next, find }: Ask) {
  const { indicator, grade, mvVersion, rows, overallResult } = next as unknown as Evaluation
  const table = tableInForce(find(METHOD_VALIDATIONS, 'status', '==', 'active') as unknown as MethodValidation[])
  const judged = judgeEvaluation(rows, figuresOf(table, indicator, grade)?.R ?? null)
  return insist(
    mvVersion === table.version && isDeepStrictEqual(judged, { rows, overallResult }),
    'Kết quả không theo giới hạn đang áp dụng của phương pháp: tải lại trang, mở lại phiên rồi ký.',
  )
}
/**
 * Who approves signs evaluations in his own name, and takes a signature back without other changes. Signed they prove
 * what an analyst can do: nobody signs his own.
 */
function evaluates(ask: Ask) {
  const { doc, next } = ask
  if (!keeps.write(ask)) return false
  if (!isSigned(doc)) {
    if (!next) return isAdmin(ask) // one that failed leads to a corrective action
    if (!isSigned(next)) return true
    const lacks = evaluationLacks(next)
    insist(!lacks.length, `Chưa ký được. Còn thiếu: ${lacks.join(', ')}.`)
    return (
      approves(ask) &&
      signsNow(ask, next.signedByUserId, next.signedByName, next.signedAt) &&
      insist(
        !isCaller(ask, next.performerId),
        'Không ai tự ký phiên đánh giá tay nghề của mình: nhờ người phê duyệt khác ký.',
      ) &&
      isRightlyJudged(ask)
    )
  }
  if (!next) return false
  if (isSigned(next)) return isDeepStrictEqual(evaluated(doc!), evaluated(next))
  return approves(ask) && isDeepStrictEqual(unsigned(doc!), unsigned(next))
}
const approves = (ask: Ask) => ask.may('laboratory.canApprove')

const resultsOf = (round: Data | null) => (Array.isArray(round?.chiTieu) ? (round.chiTieu as PtRow[]) : [])
/** Not the indicator: it is corrected, also of rows whose older scores have more decimals. */
const figuresIn = ({ kqPhong, giaTriGan, sd, z, kyHieu }: PtRow) =>
  JSON.stringify([kqPhong, giaTriGan, sd, z, kyHieu].map((one) => one ?? null))
/** A result that failed does not say "Đạt", unless it is marked as the provider's word. */
function keepsScores(ask: Ask) {
  const { doc, next } = ask
  if (!doc && isAdmin(ask)) return true // a backup
  const known = new Set(resultsOf(doc).map(figuresIn))
  const fresh = resultsOf(next).filter((row) => !known.has(figuresIn(row)))
  return noted(fresh.every(isReckoned), 'a score that does not follow from its figures')
}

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
export const evidence: Rule = { ...record, write: (ask) => worksInLab(ask) && tellsWho(ask) }

/** Test sheets warn of instruments that are unfit: where uncertainty and requirement tell it, nobody says otherwise. */
function isRightlyConcluded(ask: Ask) {
  const { kdbdd = '', yeuCauSuDung = '', ketLuan } = (ask.next ?? {}) as Partial<CalibrationItem>
  const isTouched = changed(ask).some((name) => ['kdbdd', 'yeuCauSuDung', 'ketLuan'].includes(name))
  const isOld = isAdmin(ask) || binned(ask, CALIBRATION_LIST).some((one) => isDeepStrictEqual(one, ask.next))
  const follows = isTouched && ketLuan && !isOld ? calcKetLuan(kdbdd, yeuCauSuDung) : ''
  return insist(!follows || follows === ketLuan, `Theo độ không đảm bảo đo và yêu cầu, kết luận là ${follows}.`)
}

/** Changes that one commit may bring. */
const MOST_CHANGES = 1000
/** Devices read a list again when its count has risen: from a text, or the largest number, it never would. */
const countsOn = ({ doc, next }: Ask) => {
  const [before, now] = [Number(doc?.n) || 0, next?.n]
  return Number.isInteger(now) && (now as number) >= before && (now as number) <= before + MOST_CHANGES
}

export const rules: Rules = {
  [OLDER_CORRECTIONS]: olderRegister,
  [OLDER_NONCONFORMING]: olderRegister,
  [COMMITMENTS]: { holds: COMMITMENTS_HELD, ...register('canApprove', 'canManageHR') },
  [RISK_ROUNDS]: {
    holds: RISK_ROUNDS_HELD,
    read: record.read,
    write: (ask) =>
      register('canApprove', 'canManageHR').write(ask) &&
      runsOn(ask, roundBook) &&
      approvesHimself(ask, RISK_ROUNDS, 'nguoiPheDuyet'),
  },
  [REVIEWS]: { holds: REVIEWS_HELD, ...signedBy('tepBienBan', register('canApprove', 'canManageHR')) },
  [SUPPLIERS]: {
    holds: SUPPLIERS_HELD,
    read: record.read,
    write: (ask) =>
      register('canApprove', 'canManageHR').write(ask) && approvesHimself(ask, SUPPLIERS, 'nguoiPheDuyet'),
  },
  [CHEMICALS]: { holds: CHEMICALS_HELD, ...register('canInput', 'canApprove', 'canManageHR') },
  [PT_ROUNDS]: { holds: PT_ROUNDS_HELD, ...keeps, write: (ask) => keeps.write(ask) && keepsScores(ask) },
  [OLDER_PT]: keeps,
  [PT_PROVIDERS]: keeps,
  [ASSURANCE_PLANS]: { holds: PLANS_HELD, ...register('canApprove', 'canManageHR') },
  [EVALUATIONS]: { holds: EVALUATIONS_HELD, read: record.read, write: evaluates },
  [METHOD_VALIDATIONS]: { holds: VALIDATIONS_HELD, ...validation },
  [AUDIT_ROUNDS]: { holds: AUDIT_ROUNDS_HELD, ...signedBy('tepBanKy', keeps, withoutLinks) },
  [COMPANY_PROFILE.split('/')[0]!]: { read: (ask) => !!staff(ask), write: isAdmin },
  [TRASH_COLLECTION]: { holds: TRASH_HELD, ...trash },
  [AUDIT_LOG_COLLECTION]: {
    holds: ACTIONS_HELD,
    ...log,
    // What stood in a record that was deleted, assessments of colleagues too: the factories see the page, and not these.
    closed: {
      fields: ['metadata', 'snapshot'],
      to: (ask) => isAdmin(ask) || !!ask.may?.('laboratory.work') || (() => false),
    },
  },
  [TEST_CHANGES]: { holds: CHANGES_HELD, ...changes },
  [CALIBRATION_LIST]: {
    holds: CALIBRATION_ITEMS,
    ...intoTrash(CALIBRATION_LIST, { ...evidence, write: (ask) => evidence.write(ask) && isRightlyConcluded(ask) }),
  },
  [PRODUCTS]: catalog,
  // What stands on controlled forms is the administrators' to say.
  [FORM_TEMPLATES]: { ...catalog, holds: TEMPLATES, write: (ask) => isAdmin(ask) && isAloneInForce(ask) },
  // Standards and the rules of judgement decide every verdict.
  [LAB_SETTINGS]: {
    read: (ask) => !!staff(ask),
    write: (ask) => (isAdmin(ask) || issuesJobs(ask)) && hasLimits(ask) && isOnlyTable(ask),
  },
  [UNCERTAINTY_SETTINGS.split('/')[0]!]: { holds: UNCERTAINTIES, read: (ask) => !!staff(ask), write: isAdmin },
  [SYNC_EPOCH.split('/')[0]!]: { read: record.read, write: (ask) => worksInLab(ask) && countsOn(ask) },
  [LAB_ASSIGNMENTS]: {
    holds: ASSIGNMENTS_HELD,
    ...intoTrash(LAB_ASSIGNMENTS, { read: (ask) => !!staff(ask), write: assigns }),
  },
  [LAB_RIGHTS]: { read: (ask) => !!staff(ask), write: () => false },
}
