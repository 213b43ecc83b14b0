// The company's own terms: everybody reads them, administrators keep them.
import { FunctionError, sentText } from '#backend/functions/registry'
import { newId } from '#backend/documents/admin'
import { ASSISTANT_TERMS, type StoredTerm } from './records'
import type { Dictionary } from '#utils/assistant/protocol'
import { byText, unaccented } from '#utils/text'
import type { AssistantUser } from './access'

const readTerms = ({ backend, admin }: AssistantUser): Dictionary => ({
  muc: backend.documents
    .list<StoredTerm>(ASSISTANT_TERMS)
    .map(({ id, data: { tu, giaiThich } }) => ({ id, tu, giaiThich }))
    .sort(byText(({ tu }) => tu)),
  suaDuoc: admin,
})

export function changeTerms(who: AssistantUser, sent: Record<string, unknown>): Dictionary {
  if (sent.lenh !== 'luu' && sent.lenh !== 'xoa') return readTerms(who)
  if (!who.admin) throw new FunctionError('PERMISSION_DENIED', 'Chỉ quản trị viên được sửa từ điển.')
  const { documents } = who.backend
  const id = sentText(sent.id, 100)
  const known = id && !id.includes('/') ? documents.get<StoredTerm>(`${ASSISTANT_TERMS}/${id}`) : null
  if (id && !known) throw new FunctionError('NOT_FOUND', 'Mục này không còn trong từ điển.')
  if (sent.lenh === 'xoa') {
    if (id) documents.delete(`${ASSISTANT_TERMS}/${id}`)
    return readTerms(who)
  }
  const [word, giaiThich] = [sentText(sent.tu, 100), sentText(sent.giaiThich, 1000)]
  if (!word || !giaiThich) throw new FunctionError('INVALID_ARGUMENT', 'Nhập cả từ và phần giải thích.')
  if (readTerms(who).muc.some((one) => one.id !== id && unaccented(one.tu) === unaccented(word)))
    throw new FunctionError('ALREADY_EXISTS', `Từ điển đã có "${word}".`)
  if (known && typeof sent.truoc === 'string' && known.giaiThich !== sent.truoc && known.giaiThich !== giaiThich)
    throw new FunctionError(
      'ABORTED',
      `${known.boi || 'Người khác'} vừa sửa mục này thành: "${known.giaiThich}". Mở lại từ điển rồi sửa tiếp.`,
    )
  const term: StoredTerm = { tu: word, giaiThich, boi: who.ten, luc: new Date() }
  documents.set(`${ASSISTANT_TERMS}/${id || newId()}`, term)
  return readTerms(who)
}
