// A new draft that is saved without a network: it waits on the device with its files, and is stored when this page has a network.
import { annexProblem } from '#iso/documents/core/annexes'
import { codeOf } from '#iso/documents/core/codes'
import { whenSent } from '#utils/network'
import { entryOf, type TypedForm } from '#utils/offline/outbox'
import type { DocForm } from './form'

const draftEntry = entryOf<DocForm & { form: TypedForm }>('tailieuiso', async (draft) =>
  (await import('./save')).saveDocument(draft),
)

/** `typed` comes back into the editor where the server refuses the draft. Answers what has become of it. */
export async function keepDraft(draft: DocForm, typed: TypedForm): Promise<string> {
  const problem = annexProblem(draft.annexes)
  if (problem) throw new Error(problem)
  const how = { title: `Tài liệu ${codeOf(draft.docCode)}`, says: [draft.title], place: '/app-isohoso?tab=active' }
  return (await draftEntry.save({ ...draft, form: typed }, how))
    ? '✅ Đã lưu nháp'
    : `📴 Bản nháp đã giữ trên máy, tự gửi ${whenSent()}.`
}
