// How a new row of the fertiliser diary is stored: from its form, or later, also from the portal.
import { type DiaryRow, FERTILISER_DIARY } from '#records/fertiliser'
import { showDay } from '#utils/dates'
import { collection, db } from '#utils/db'
import { notify } from '#utils/notify'
import { createOnce, entryOf } from '#utils/offline/outbox'
import { readMany } from '#utils/lists/whole-collection'

/** `unseen`: made while nobody could tell what colleagues have written of the lot. */
type NewRow = DiaryRow & { unseen?: true }

/** Two who lead one team may both have written the same application. */
async function tellOfTwin(id: string, { nam, loKey, loCode, ngay, lan, createdBy }: Omit<DiaryRow, 'id'>) {
  const ofLot = await readMany<DiaryRow>(collection(db, FERTILISER_DIARY), [
    ['nam', '==', nam],
    ['loKey', '==', loKey],
  ])
  const twin = ofLot.find((one) => one.id !== id && one.data.ngay === ngay && Number(one.data.lan) === Number(lan))
  if (!twin) return
  const what = `Lô ${loCode} có hai dòng bón lần ${lan} ngày ${showDay(ngay)}`
  const whose = twin.data.createdBy === createdBy ? 'đều do bạn ghi' : `của bạn và của ${twin.data.createdByName}`
  notify(`${what}: ${whose}. Nếu chỉ bón một lần, xoá một dòng.`, 'warning')
}

export const diaryEntry = entryOf<NewRow>('bonphan', async ({ id, unseen, ...row }) => {
  await createOnce(FERTILISER_DIARY, id, row)
  if (unseen) void tellOfTwin(id, row).catch((error: unknown) => console.warn('[diary]', error))
})
