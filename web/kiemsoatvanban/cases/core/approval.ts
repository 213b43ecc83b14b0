// Who says that a document meets the standard: whoever heads a department, of what others have filed.
import { HEADS } from '#nhansu/core/rights'
import { ALL, type Right } from '#utils/account/rights'

export const mayApproveCase = (may: (right: Right) => boolean, isOwn: boolean) =>
  may(ALL) || (!isOwn && may(`rank.${HEADS}`))
