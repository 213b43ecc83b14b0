// Who may issue quantities: with the right, and for the indicators that are the person's own. Administrators may all.
import type { SvrFlag } from '#records/laboratory-samples'
import { INDICATOR_LABELS, indicatorOf } from '#chatluong/terms/core/indicators'
import { staffAssignments } from '#chatluong/frame/page'
import { ownAssignment } from '#chatluong/frame/rights'
import { today } from '#utils/dates'
import { me } from '#utils/me'
import { publish } from '#utils/modules'

/** Without an indicator: for any. */
export function mayEditSampleQuantity(indicator?: SvrFlag): boolean {
  // Both rights are needed once an indicator is named; without one the general right is enough.
  return me.may('laboratory.canEditSampleQty') && (!indicator || me.may(`laboratory.tests:${indicatorOf(indicator)}`))
}

/** Why not, for the person. */
export function whyNoSampleQuantity(indicator?: SvrFlag): string {
  // Meant for after mayEditSampleQuantity has refused; it does not test the right itself. An
  // assignment in force is explained first: if the right is ticked, the indicator must be what is
  // lacking.
  const own = ownAssignment()
  if (own)
    return own.permissions?.canEditSampleQty === true && indicator
      ? `Bạn không được phân công chỉ tiêu ${INDICATOR_LABELS[indicator]}.`
      : 'Phân công của bạn chưa được tick quyền "📊 Ban hành số mẫu".'
  const { id, email } = me.record ?? {}
  // The check for an empty userId matters: without a personal record id and email are undefined,
  // and a row without a user would match them.
  const others = staffAssignments.filter(({ userId, deleted }) => !deleted && !!userId && [id, email].includes(userId))
  // Asked before expiry, so one row that starts later outweighs any that have ended.
  if (others.some(({ validFrom }) => (validFrom ?? '') > today())) return 'Phân công của bạn chưa tới ngày hiệu lực.'
  if (others.length) return 'Phân công của bạn đã hết hiệu lực.'
  return 'Bạn chưa có dòng phân công trong "Phân công nhân sự" — nhờ admin tạo và tick "📊 Ban hành số mẫu".'
}

publish({ _canEditSampleQty: mayEditSampleQuantity, _sampleQtyDenyReason: whyNoSampleQuantity })
