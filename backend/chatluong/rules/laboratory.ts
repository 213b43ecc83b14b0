// What the rules of all laboratory records share: who writes in its books, what goes into the trash, and how a signed paper stays as
// it is. Each subject has its own file: `lab-registers`, `lab-devices`, `lab-assurance`, `lab-settings`, `laboratory-people` …
import { isDeepStrictEqual } from 'node:util'
import { TRASH_COLLECTION } from '#records/lab-trash'
import type { LabPermission } from '#records/laboratory'
import { isCaller, signsNow } from '#backend/rules/authors'
import { binnedRecords } from '#backend/rules/bin'
import type { Ask, Rule } from '#backend/rules/index'
import { changed, colleagues, isAdmin } from '#backend/rules/people'
import { insist, noteUnless } from '#backend/rules/refusal'
import { ownTicks } from './next-steps'

export const opensLab = (ask: Ask) => ask.may('open.chatluong')

/** Many see the laboratory's page; who has a task there writes in its books. */
export const worksInLab = (ask: Ask) =>
  opensLab(ask) && noteUnless(ask.may('laboratory.work'), 'no task in the laboratory') && ownTicks(ask)

/** Read by everybody who works in the company, written by everybody who works in the laboratory. */
export const labRecord: Rule = { read: colleagues, write: worksInLab }

/** That a step after a record is done may be said by everybody who works in the laboratory. */
export const onlyTicks = (ask: Ask) =>
  !!ask.doc && !!ask.next && changed(ask).every((field) => ['buocTiep', 'updatedAt'].includes(field))

/** A register: one of the rights is needed to write, and then all conditions hold; each says itself why it refuses. */
export const labRegister = (rights: readonly LabPermission[], ...conditions: ((ask: Ask) => boolean)[]): Rule => ({
  read: labRecord.read,
  write: (ask) =>
    worksInLab(ask) &&
    (onlyTicks(ask) ||
      (rights.some((right) => ask.may(`laboratory.${right}`)) && conditions.every((holds) => holds(ask)))),
})
/** What people of the laboratory keep day by day, and what its head does. */
export const DAILY: readonly LabPermission[] = ['canInput', 'canApprove', 'canManageHR']
export const LEADING: readonly LabPermission[] = ['canApprove', 'canManageHR']

// ---- signed papers

/** What comes after the signature, and is no part of what was signed. */
const AFTERWARDS = ['buocTiep', 'updatedAt', 'updatedBy', 'correctiveActionId']

interface Signed {
  /** Whom the paper judges: he does not sign it. */
  of: unknown
  by: unknown
  name: unknown
  day: unknown
}
/** Who approves signs in his own name, on that day. Signed it stays, until somebody who approves takes the signature back. */
export const signable = <Paper>(rule: Rule, signatureOf: (paper: Paper) => Signed): Rule => ({
  ...rule,
  write(ask) {
    const { doc, next } = ask
    const [was, is] = [doc, next].map((one) => one?.status === 'signed')
    if (!rule.write(ask)) return false
    if (was && (is || !next))
      return insist(
        next && changed(ask).every((field) => AFTERWARDS.includes(field)),
        'Phiếu đã ký: người phê duyệt hủy ký rồi mới sửa, xóa được.',
      )
    if (next && !is && !was) return true
    if (!ask.may('laboratory.canApprove')) return false
    if (!is) return true
    const { of, by, name, day } = signatureOf(next as Paper)
    insist(!isCaller(ask, of), 'Phiếu đánh giá của chính mình: nhờ người khác có quyền phê duyệt ký.')
    return signsNow(ask, by, name, day)
  },
})

/** With its signed copy among the files of this field a record is closed, until the copy is taken out. */
export const closedBy =
  (field: string, ...free: string[]) =>
  (ask: Ask) => {
    const files = ask.doc?.[field]
    const isClosed = Array.isArray(files) && files.length > 0
    const stays = !!ask.next && changed(ask).every((one) => [field, ...AFTERWARDS, ...free].includes(one))
    return insist(!isClosed || stays, 'Hồ sơ đã khóa bằng bản ký: gỡ bản ký ra rồi mới sửa, xóa được.')
  }

// ---- the trash

/** Deleted only together with its copy in the trash, from which everybody may bring it back. */
export const intoTrash = (name: string, { write, ...rest }: Rule): Rule => ({
  ...rest,
  write: (ask) => write(ask) && (!!ask.next || isAdmin(ask) || isInTrash(name, ask)),
})
export const isInTrash = (name: string, { id, stored }: Ask) =>
  stored(TRASH_COLLECTION).some(
    ({ originalCollection, originalId }) => originalCollection === name && originalId === id,
  )
/** Does the record come back as it went in? */
export const comesBack = (name: string, ask: Ask) =>
  binnedRecords(ask, name).some((one) => isDeepStrictEqual(one, ask.next))
