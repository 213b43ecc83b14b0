// An evaluation as it is stored: beside what colleagues have changed of it meanwhile, and with its results in the analyst's
// profile.
import { redraw } from '#components/screens'
import { type Evaluation, EVALUATIONS } from '#records/laboratory-assurance'
import { assuredIndicator } from '#chatluong/assurance/core/assured'
import {
  contentOf,
  type EvaluationContent,
  isSameContent,
  judgeEvaluation,
  mergeContent,
} from '#chatluong/assurance/core/evaluation'
import { knowPeople, personName } from '#chatluong/frame/organisation'
import { collection, db, doc, runTransaction, serverTimestamp, Timestamp } from '#utils/db'
import { me } from '#utils/me'
import { changed } from '#utils/news'
import { showNumber } from '#utils/numbers'
import { evaluations } from './assurance-books'
import { reproducibilityLimit, activeValidationTable } from './validation'

/** The results of an analyst in his profile. */
const PROFILES = 'qlclPersonnelProfile'

export type StoredEvaluation = Evaluation & { id: string }

/** Into the list, as it is stored. */
function keep(one: StoredEvaluation) {
  // Changes the entry in place, so whoever holds it sees the new state; one not yet in the list
  // goes to its top.
  const entry = evaluations.byId(one.id)
  if (entry) Object.assign(entry, one)
  else evaluations.rows.unshift(one)
  redraw()
}

/** `opened`: as the person saw it; undefined for a new one. */
export async function storeEvaluation(
  typed: EvaluationContent,
  opened: StoredEvaluation | undefined,
  change: Partial<Evaluation>,
): Promise<StoredEvaluation> {
  const by = me.id || null
  // The id of a new evaluation is made here, outside the transaction, so a repeated attempt writes
  // the same document again and not a second one.
  const place = opened ? doc(db, EVALUATIONS, opened.id) : doc(collection(db, EVALUATIONS))
  // The names must be known beforehand, because `personName` is used inside the transaction
  // without waiting.
  await knowPeople(typed.performerId, typed.evaluatorId)
  let former = ''
  const whole = await runTransaction(db, async (transaction) => {
    const stored = opened && ((await transaction.get(place)).data() as Evaluation | undefined)
    if (opened && !stored) throw new Error('Phiên này đã bị xóa trên máy khác.')
    // Set again at each attempt of the transaction, so after it this holds the performer who was
    // really replaced.
    former = stored?.performerId ?? ''
    const isSigned = stored?.status === 'signed'
    // Nobody signs what he has not seen.
    if (stored && (isSigned || (change.status === 'signed' && !isSameContent(opened, stored)))) {
      // The list gets the server's state before the refusal, so that closing and reopening shows
      // it. The open form keeps its old `opened`, and signing from there is refused again.
      keep({ ...stored, id: place.id })
      throw new Error(
        isSigned
          ? 'Phiên này đã được ký trên máy khác. Đóng lại rồi mở để xem.'
          : 'Phiên này vừa được sửa trên máy khác. Bấm Lưu để giữ những gì bạn vừa nhập, rồi mở lại để xem trước khi ký.',
      )
    }
    // Merges what was typed with what is stored, seen from what was opened. If the person changes
    // a result from 0.31 to 0.9 while a colleague writes a conclusion, both are kept.
    const content = stored ? mergeContent(contentOf(opened), typed, contentOf(stored)) : typed
    // Judged on the merged content, which neither of the two may have seen as a whole, with
    // version and limit from the validation in force now. `change` comes last, so its status and
    // signature win.
    const written = {
      ...content,
      location: content.location.trim(),
      conclusion: content.conclusion.trim(),
      mvVersion: activeValidationTable().version,
      testMethod: assuredIndicator(content.indicator)?.method ?? '',
      performerName: personName(content.performerId),
      evaluatorName: personName(content.evaluatorId),
      ...judgeEvaluation(content.rows, reproducibilityLimit(content.indicator, content.grade)),
      updatedBy: by,
      ...(!opened && { createdBy: by }),
      ...change,
    }
    // An update leaves alone the fields not named here, such as a `correctiveActionId` that was
    // set meanwhile.
    if (opened) transaction.update(place, { ...written, updatedAt: serverTimestamp() })
    else transaction.set(place, { ...written, createdAt: serverTimestamp(), updatedAt: serverTimestamp() })
    // The server's time is not known yet, so a new evaluation gets the local one for the list; a
    // stored `createdAt` overrides it.
    return { createdAt: Timestamp.now(), ...stored, ...written, id: place.id } as StoredEvaluation
  })
  keep(whole)
  // The evaluation is stored by now, so a failure in the profiles is only logged and does not make
  // the save look failed.
  await linkToProfiles(whole, former).catch((error: Error) => console.warn('_linkEvalToProfile:', error.message))
  return evaluations.byId(whole.id)!
}

/** The results stand in the analyst's profile, and no longer in that of who was named by mistake. */
async function linkToProfiles(evaluation: StoredEvaluation, former: string) {
  const { id, performerId, evalDate, indicator, evaluatorId, rows } = evaluation
  const records = rows.map(({ lot, sampleNo, deviationR, pass }) => ({
    evalId: id,
    ngay: evalDate,
    chiTieu: indicator,
    maMau: `${lot}/${sampleNo}`,
    ketQua: `R=${showNumber(deviationR, 4) || '—'}`,
    nguoiKiemTra: personName(evaluatorId),
    dat: pass,
  }))
  // Replaces the records of this evaluation in one profile and keeps the others, so saving twice
  // doubles nothing. An empty `own` just removes them. A person without a profile gets none, and
  // the answer is false.
  const put = (person: string, own: typeof records) =>
    runTransaction(db, async (transaction) => {
      const place = doc(db, PROFILES, person)
      const profile = (await transaction.get(place)).data()
      if (!profile) return false
      const others = ((profile.accuracyTestRecords ?? []) as { evalId?: string }[]).filter((one) => one.evalId !== id)
      transaction.update(place, { accuracyTestRecords: [...others, ...own], updatedAt: serverTimestamp() })
      return true
    })
  // The former performer is cleared only if he is another one; otherwise both transactions would
  // write the same profile, and one would remove what the other adds.
  const found = await Promise.all([
    performerId && put(performerId, records),
    former && former !== performerId && put(former, []),
  ])
  // Told only if at least one profile was really written.
  if (found.some(Boolean)) changed('profiles')
}

declare module '#utils/news' {
  interface News {
    /** Personnel records of the laboratory were written outside their own screens. */
    profiles: void
  }
}
