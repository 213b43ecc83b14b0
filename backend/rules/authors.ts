// Whose name a record bears, and who may judge a team's work.
import { type Department, DEPARTMENTS } from '#records/departments'
import { COL } from '#records/garden'
import { PERSONNEL } from '#records/personnel'
import type { Unit } from '#records/units'
import { isSameUnit } from '#diemdanh/enrolment/core/roster'
import { userName } from '#utils/current-user'
import { inCharge } from './garden'
import type { Ask } from './index'
import { isAdmin, staff } from './people'

/**
 * One's own account, and nobody else's name. A name that nobody has may be one's own of before it was corrected: what
 * waited on a telephone since then is not lost.
 */
export function signs(ask: Ask, uid: unknown, name?: unknown): boolean {
  if (!ask.caller || uid !== ask.caller.uid) return false
  if (!name || name === userName(staff(ask))) return true
  return !['hoTen', 'name'].some((field) =>
    ask.earlier(PERSONNEL, field, '==', name).some(({ id }) => id !== ask.caller!.uid),
  )
}

interface Place {
  idphongban?: unknown
  idbophan?: unknown
}

/** Of the caller's own team: whoever leads it or belongs to it accepts none of its work. */
export function isOwnWork(ask: Ask, { idphongban, idbophan }: Place): boolean {
  if (isAdmin(ask)) return false
  if (inCharge(ask, { idphongban, idbophan })) return true
  const department = ask.get(`${DEPARTMENTS}/${staff(ask)?.department || '-'}`) as Department | null
  const team = idphongban ? (ask.get(`${COL.doi}/${idphongban as string}`) as Unit | null) : null
  return isSameUnit(team?.ten_doi, department?.name || department?.tenPhongBan || '')
}

export const NOT_OWN_WORK = 'Đội không tự nghiệm thu việc của mình: nhờ tổ giám sát lập biên bản.'
