// The personnel records of the laboratory: only for those who open its page. An assessment that is signed stays as it is.
import { isDeepStrictEqual } from 'node:util'
import type { Data } from '#backend/services'
import { type Evaluation, EVALUATIONS } from '#records/laboratory-assurance'
import {
  type AccuracyRow,
  type Assessment,
  ASSESSMENTS_HELD,
  LAB_ASSESSMENTS,
  LAB_PROFILES,
  LAB_REQUIREMENTS,
  LAB_TRAININGS,
  PROFILES_HELD,
  type Training,
  TRAININGS_HELD,
} from '#records/laboratory-people'
import { assessmentLacks, seededPositions } from '#chatluong/people/core/competence'
import { isCaller, isOwnWord, signsNow } from '#backend/rules/authors'
import type { Ask, Rule, Rules } from '#backend/rules/index'
import { changed, isAdmin, isOwn, staff } from '#backend/rules/people'
import { inLab, onlyTicks, WITH_LISTS, worksInLab } from './laboratory'
import { insist } from '#backend/rules/refusal'

/** Where colleagues come from, and what they were punished for, the factories do not read, though they see the page. */
const read = (ask: Ask) => inLab(ask) && (isAdmin(ask) || ask.may('laboratory.work') || isOwn(ask))
const kept = (write: (ask: Ask) => boolean): Rule => ({
  read,
  write: (ask) => worksInLab(ask, WITH_LISTS) && (onlyTicks(ask) || write(ask)),
})

/** Whoever comes first fills the empty form with its usual texts. */
const isSeed = ({ doc, next }: Ask) =>
  !doc &&
  !!next &&
  seededPositions.some((one) => Object.entries(one).every(([field, value]) => isDeepStrictEqual(next[field], value)))

const keepsPeople = (ask: Ask) => ask.may('laboratory.canManageHR') || ask.may('laboratory.canInput')

const isSigned = (one: Data | null) => one?.status === 'signed'
const content = ({ status: _status, kyTPQLCL: _by, updatedAt: _at, buocTiep: _ticks, ...rest }: Data) => rest
/** A person has one assessment a year: its name tells whose it is. */
const isOfPerson = ({ id, next }: Ask) => id === `${String(next?.userId)}_${String(next?.nam)}`
/**
 * Drafts are everybody's work. Who approves signs in his own name, and takes a signature back without other changes; his
 * own assessment is signed by somebody else.
 */
function assesses(ask: Ask) {
  const { doc, next } = ask
  // The page finds it by its name alone: one that names nobody would still be that person's.
  const isNamed = !doc || changed(ask).some((name) => ['userId', 'nam'].includes(name))
  if (next && isNamed && !isOfPerson(ask)) return false
  if (!next) return !isSigned(doc) && ask.may('laboratory.canApprove')
  if (!isSigned(doc) && !isSigned(next)) return !next.kyTPQLCL
  if (!ask.may('laboratory.canApprove')) return false
  if (isSigned(doc)) return !isSigned(next) && isDeepStrictEqual(content(doc!), content(next))
  const lacks = assessmentLacks(next as unknown as Assessment)
  insist(!lacks.length, `Chưa ký được. Còn thiếu: ${lacks.join(', ')}.`)
  insist(!isCaller(ask, next.userId), 'Phiếu đánh giá của chính mình: nhờ người khác có quyền phê duyệt ký.')
  const { userId, ten, ngayKy } = (next.kyTPQLCL ?? {}) as Partial<NonNullable<Assessment['kyTPQLCL']>>
  return signsNow(ask, userId, ten, ngayKy)
}

const someRows = (rows: unknown) => Array.isArray(rows) && rows.length > 0
const testsIn = (profile: Data | null) =>
  Array.isArray(profile?.accuracyTestRecords) ? (profile.accuracyTestRecords as AccuracyRow[]) : []
const without = (rows: readonly AccuracyRow[], others: readonly AccuracyRow[]) =>
  rows.filter((one) => !others.some((other) => isDeepStrictEqual(one, other)))
/**
 * Nobody writes the proof of his own competence, takes out a test that he has failed, or makes the proof of others his: a
 * profile is also found by its `userId`.
 */
function provesHimself(ask: Ask) {
  const isOwn = isCaller(ask, ask.id)
  if (!isOwn && !isCaller(ask, ask.next?.userId)) return false
  const [before, now] = [testsIn(ask.doc), testsIn(ask.next)]
  if (!isOwn && now.length && changed(ask).includes('userId')) return true
  // Of an evaluation that was entered for him by mistake.
  const isOthers = ({ evalId }: AccuracyRow) =>
    !!evalId && !isCaller(ask, ask.get(`${EVALUATIONS}/${evalId}`)?.performerId)
  return without(now, before).length > 0 || !without(before, now).every(isOthers)
}
/** Also what is only made his own, or a colleague's, by this write: by way of another name he would judge himself. */
const isAboutCaller = (ask: Ask) => [ask.doc, ask.next].some((one) => isCaller(ask, one?.userId))
const isMoved = ({ doc, next }: Ask) => !!doc?.userId && doc.userId !== next?.userId

/**
 * A new colleague works under supervision until somebody else ends it: who answers for the laboratory's people. Pages read a
 * second profile in place of an older one, and none of somebody who is no longer named.
 */
function supervises(ask: Ask) {
  const { id, doc, next, find } = ask
  const before = doc ?? find(LAB_PROFILES, 'userId', '==', next?.userId || id).find((one) => one.supervisedFrom)
  const isOther = (name: string) => (before?.[name] || '') !== (next?.[name] || '')
  return !!before?.supervisedFrom && (isMoved(ask) || ['supervisedFrom', 'supervisedUntil'].some(isOther))
}
const freesHimself = (ask: Ask) => (isCaller(ask, ask.id) || isAboutCaller(ask)) && supervises(ask)

/** Older records lack what was left empty. */
const said = (effect: unknown) => Object.values((effect as object | null) ?? {}).filter(Boolean)
/** Whether a course has helped, somebody else judges. */
function judgesOwnCourse(ask: Ask) {
  // One that was judged while it was nobody's is moved to him, too.
  const judged = [ask.doc, ask.next].map((one) => {
    const effect = said(one?.danhGiaHieuQua)
    return effect.length ? [one!.userId || '', effect] : null
  })
  return isAboutCaller(ask) && !isDeepStrictEqual(judged[0], judged[1])
}
/** What he has learned in a course that was judged, he does not write anew below that judgement. */
const rewritesOwnCourse = (ask: Ask) =>
  isAboutCaller(ask) &&
  said(ask.doc?.danhGiaHieuQua).length > 0 &&
  changed(ask).some((name) => ['noiDung', 'coSoDaoTao', 'ketQua'].includes(name))
/** Who manages people files what others have judged on paper; a colleague judges in his own name. */
function judgesAsHimself(ask: Ask) {
  const [before, now] = [ask.doc, ask.next].map((one) => (one as Partial<Training> | null)?.danhGiaHieuQua)
  const isSame = isDeepStrictEqual(said(before), said(now)) && !isMoved(ask) // what was judged of one says nothing of another
  return isSame || managesPeople(ask) || isOwnWord(ask, now?.nguoiDanhGia)
}
const coursesOf = (ask: Ask) =>
  ask.next
    ? keepsPeople(ask) &&
      insist(!judgesOwnCourse(ask), 'Hiệu quả đào tạo của chính mình: nhờ người khác đánh giá.') &&
      insist(!rewritesOwnCourse(ask), 'Khóa đào tạo của chính mình đã được đánh giá: nhờ người khác sửa.') &&
      judgesAsHimself(ask)
    : managesPeople(ask)

const managesPeople = (ask: Ask) => ask.may('laboratory.canManageHR')
/** Older pages write salary rows into the profile, from where the server moves them to their own place. */
const writesSalary = (ask: Ask) => changed(ask).includes('heSoLuong') && someRows(ask.next?.heSoLuong)

/** Rows that this person's evaluation brings name whoever was chosen there, and have passed where its own have. */
function checksAsHimself(ask: Ask) {
  if (!changed(ask).includes('accuracyTestRecords') || managesPeople(ask)) return true
  const isEvaluated = ({ evalId, chiTieu, maMau, dat }: AccuracyRow) => {
    const evaluation = (evalId ? ask.get(`${EVALUATIONS}/${evalId}`) : null) as Partial<Evaluation> | null
    if (evaluation?.performerId !== ask.id) return false
    const passed = (evaluation.rows ?? []).filter(({ pass }) => pass).map(({ lot, sampleNo }) => `${lot}/${sampleNo}`)
    return !dat || (evaluation.indicator === chiTieu && passed.includes(maMau))
  }
  const fresh = without(testsIn(ask.next), testsIn(ask.doc)).filter((one) => !isEvaluated(one))
  return fresh.every(({ nguoiKiemTra }) => isOwnWord(ask, nguoiKiemTra))
}

function keepsProfile(ask: Ask) {
  if (!ask.next) return managesPeople(ask)
  const leads = managesPeople(ask) || ask.may('laboratory.canApprove')
  const may = leads || keepsPeople(ask)
  return (
    may &&
    insist(!provesHimself(ask), 'Kiểm tra tay nghề của chính mình: nhờ người khác ghi.') &&
    checksAsHimself(ask) &&
    (!writesSalary(ask) || managesPeople(ask)) &&
    insist(!freesHimself(ask), 'Thời gian giám sát của chính mình: nhờ người khác sửa.') &&
    insist(leads || !supervises(ask), 'Thời gian giám sát: nhờ người quản lý nhân sự của phòng sửa.')
  )
}

export const rules: Rules = {
  [LAB_PROFILES]: { holds: PROFILES_HELD, ...kept(keepsProfile) },
  /** Salaries: personal data, closed to auditors. */
  [`${LAB_PROFILES}/{uid}/private`]: {
    read: (ask) => ask.may('laboratory.canManageHR.private') || (!!staff(ask) && ask.above.uid === ask.caller?.uid),
    write: managesPeople,
  },
  [LAB_REQUIREMENTS]: kept((ask) => isSeed(ask) || ask.may('laboratory.canApprove')),
  [LAB_TRAININGS]: {
    holds: TRAININGS_HELD,
    ...kept(coursesOf),
  },
  [LAB_ASSESSMENTS]: { holds: ASSESSMENTS_HELD, ...kept(assesses) },
}
