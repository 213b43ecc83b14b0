// The personnel records of the laboratory: only for those who work in it. What proves that somebody can do his work, a colleague
// writes; an assessment that is signed stays as it is.
import { isDeepStrictEqual } from 'node:util'
import {
  ASSESSMENTS_FIELDS,
  type Assessment,
  LAB_ASSESSMENTS,
  LAB_PROFILES,
  LAB_REQUIREMENTS,
  LAB_TRAININGS,
  type LabProfile,
  PROFILES_FIELDS,
  type Training,
  TRAININGS_FIELDS,
} from '#records/laboratory-people'
import { isCaller } from '#backend/rules/authors'
import type { Ask, Rule, Rules } from '#backend/rules/index'
import { isOwn } from '#backend/rules/people'
import { insist } from '#backend/rules/refusal'
import { opensLab, onlyTicks, signable, worksInLab } from './laboratory'

/** Where colleagues come from, and what they were punished for, the factories do not read, though they see the page. */
const kept = (write: (ask: Ask) => boolean): Rule => ({
  read: (ask) => opensLab(ask) && (ask.may('laboratory.work') || isOwn(ask)),
  write: (ask) => worksInLab(ask) && (onlyTicks(ask) || write(ask)),
})

const managesPeople = (ask: Ask) => ask.may('laboratory.canManageHR')
const keepsPeople = (ask: Ask) =>
  ask.next
    ? managesPeople(ask) || ask.may('laboratory.canInput') || ask.may('laboratory.canApprove')
    : managesPeople(ask)

/** What is said there; older records lack what was left empty. */
const said = (value: unknown) => Object.values(Object(value ?? {})).filter(Boolean)
/** Does the caller write this of himself, or give himself what was said of another? */
function writesOfHimself(ask: Ask, ...fields: string[]) {
  const [before, now] = [ask.doc, ask.next].map((one) =>
    one && [ask.id, one.userId].some((name) => isCaller(ask, name)) ? one : null,
  )
  return fields.some((field) => !isDeepStrictEqual(said(before?.[field]), said(now?.[field])))
}

const PROOF = ['accuracyTestRecords', 'supervisedFrom', 'supervisedUntil'] satisfies (keyof LabProfile)[]
const JUDGED = 'danhGiaHieuQua' satisfies keyof Training

export const rules: Rules = {
  [LAB_PROFILES]: {
    holds: PROFILES_FIELDS,
    ...kept(
      (ask) =>
        keepsPeople(ask) &&
        (!ask.next?.heSoLuong || managesPeople(ask)) &&
        insist(!writesOfHimself(ask, ...PROOF), 'Tay nghề và thời gian giám sát của chính mình: nhờ người khác ghi.'),
    ),
  },
  /** Salaries: personal data, closed to auditors. */
  [`${LAB_PROFILES}/{uid}/private`]: {
    read: (ask) => ask.may('laboratory.canManageHR.private') || ask.above.uid === ask.caller?.uid,
    write: managesPeople,
  },
  // Whoever comes first fills the empty form with its usual texts.
  [LAB_REQUIREMENTS]: kept((ask) => !ask.doc || ask.may('laboratory.canApprove')),
  [LAB_TRAININGS]: {
    holds: TRAININGS_FIELDS,
    ...kept(
      (ask) =>
        keepsPeople(ask) &&
        insist(!writesOfHimself(ask, JUDGED), 'Hiệu quả đào tạo của chính mình: nhờ người khác đánh giá.'),
    ),
  },
  [LAB_ASSESSMENTS]: {
    holds: ASSESSMENTS_FIELDS,
    ...signable<Assessment>(
      kept((ask) => !!ask.next || ask.may('laboratory.canApprove')),
      ({ userId, kyTPQLCL }) => ({
        of: userId,
        by: kyTPQLCL?.userId,
        name: kyTPQLCL?.ten,
        day: kyTPQLCL?.ngayKy,
      }),
    ),
  },
}
