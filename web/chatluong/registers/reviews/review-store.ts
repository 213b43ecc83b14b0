// The reviews by the management.
import { type ManagementReview, REVIEWS } from '#records/laboratory-registers'
import { mergedRows } from '#utils/together/merged-members'
import { recordBook } from '#chatluong/register-frame/register-book'
import { mergedInputs } from './core/reviews-rules'

/**
 * Fields listed here are combined when several people save the same review.
 */
export const reviews = recordBook<ManagementReview>(REVIEWS, {
  merge: {
    // A record may lack the list before or in the store, which then counts as empty.
    thanhPhan: (before, mine, stored) => mergedRows(before ?? [], mine, stored ?? []),
    quyetDinh: (before, mine, stored) => mergedRows(before ?? [], mine, stored ?? []),
    dauVao: mergedInputs,
  },
})
