// How a new row of the fertiliser diary is stored: from its form, or later, also from the portal.
import { type DiaryRow, FERTILISER_DIARY } from '#records/fertiliser'
import { create, entryOf } from '#utils/outbox'

export const diaryEntry = entryOf<DiaryRow>('bonphan', ({ id, ...row }) => create(FERTILISER_DIARY, id, row))
