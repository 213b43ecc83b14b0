// Writes a record template: what is wrong with it, and what of it others have changed meanwhile.
import { allRecords, whenAllListed } from '#iso/page'
import type { FormSchemaField } from '#records/iso-documents'
import { ISO_RECORD_TEMPLATES, ISO_RECORDS, type IsoRecordTemplate } from '#records/iso-records'
import { inTransactions } from '#utils/documents/batches'
import { db, doc, runTransaction, serverTimestamp } from '#utils/db'
import { me } from '#utils/me'
import { changedFields, mergedRows } from '#utils/together/merged-members'

export interface TemplateForm {
  id: string
  name: string
  documentId: string
  description: string
  fields: FormSchemaField[]
  /** As the form first showed it; none for a new one. */
  shown?: IsoRecordTemplate
}

const keysOf = (fields: readonly FormSchemaField[]) => new Set(fields.map(({ name }) => name))

export function templateProblem({ name, documentId, fields }: Omit<TemplateForm, 'id'>): string {
  if (!name.trim()) return 'Nhập tên mẫu'
  if (!documentId) return 'Chọn tài liệu chủ'
  if (!fields.length) return 'Mẫu cần có ít nhất 1 trường'
  if (keysOf(fields).size < fields.length) return 'Khóa (key) các trường phải duy nhất'
  return fields.every((field) => /^[a-z][a-z0-9_]*$/i.test(field.name))
    ? ''
    : 'Khóa phải bắt đầu bằng chữ, chỉ dùng chữ/số/_'
}

function mergedFields(before: FormSchemaField[], mine: FormSchemaField[], stored: FormSchemaField[]) {
  const old = keysOf(before)
  const taken = stored.find((field) => !old.has(field.name) && keysOf(mine).has(field.name))
  if (taken) throw new Error(`Người khác vừa thêm một trường cùng khóa "${taken.name}" — đổi khóa của bạn rồi lưu lại.`)
  return mergedRows(before, mine, stored, ({ name }) => name)
}

/** The oldest records have no form of their own: before their template changes or goes, they get it as it was. */
export async function leaveForm({ id, fields }: IsoRecordTemplate) {
  if (!(await whenAllListed('records', 60))) throw new Error('Danh sách hồ sơ chưa tải xong, thử lại sau')
  const without = allRecords.filter((one) => one.formTemplateId === id && !one.formSchema?.length)
  await inTransactions(db, without, (batch, one) => batch.update(doc(db, ISO_RECORDS, one.id), { formSchema: fields }))
}

export async function storeTemplate({ id, shown, ...form }: TemplateForm) {
  if (shown) await leaveForm(shown)
  const place = doc(db, ISO_RECORD_TEMPLATES, id)
  const name = form.name.trim()
  const description = form.description.trim()
  const next = { name, documentId: form.documentId, description }
  const stamp = { updatedAt: serverTimestamp(), updatedBy: me.id }
  await runTransaction(db, async (transaction) => {
    const stored = (await transaction.get(place)).data() as IsoRecordTemplate | undefined
    if (!shown)
      // The id is the form's own: a second try writes the same template.
      return transaction.set(place, {
        ...next,
        fields: form.fields,
        createdAt: serverTimestamp(),
        createdBy: me.id,
        ...stamp,
      })
    if (!stored) throw new Error('Mẫu này vừa bị xóa.')
    const fields = mergedFields(shown.fields, form.fields, stored.fields)
    return transaction.update(place, { ...changedFields(next, { description: '', ...shown }), fields, ...stamp })
  })
}
