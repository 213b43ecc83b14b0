// Documents attached to a record: listed, added and opened in a box that any form can give.
import { html, nothing } from 'lit-html'
import { rowButton } from '#eudr/row-button'
import { busyButton } from '#components/busy-button'
import { showConfirm } from '#components/dialog'
import { failure, redraw, show } from '#components/screens'
import { showToast } from '#components/toast'
import { EUDR_DOCUMENTS, EUDR_FILES, type EudrDocument } from '#records/eudr-documents'
import { attachFile, chooseFiles, removeFile } from '#utils/offline/attachments'
import { showDay } from '#utils/dates'
import { FirestoreService } from '#utils/documents/firestore-service'
import { safeUrl } from '#utils/html'
import { me } from '#utils/me'
import { modules, publish } from '#utils/modules'
import { byText } from '#utils/text'
import { reasonOf } from '#utils/reason'

interface Box {
  kind: string
  id: string
  /** The partner whose record it is, or ''. */
  partner: string
  documents?: EudrDocument[]
  problem?: string
}

async function listFor(kind: string, id: string): Promise<EudrDocument[]> {
  const found = await FirestoreService.getDocs(EUDR_DOCUMENTS, { where: [['refId', '==', id]] })
  return (found as unknown as EudrDocument[]).filter(({ refType }) => refType === kind).sort(byText(({ name }) => name))
}

async function read(box: Box) {
  try {
    box.documents = await listFor(box.kind, box.id)
    box.problem = ''
  } catch (error) {
    box.problem = reasonOf(error)
  }
  redraw()
}

async function add(box: Box) {
  const { kind, id, partner } = box
  for (const file of await chooseFiles('application/pdf,image/*,.doc,.docx,.xls,.xlsx,.geojson', { multiple: true })) {
    const { ten, url, duong } = await attachFile(`${EUDR_FILES}/${kind}/${id}`, file)
    const record: Omit<EudrDocument, 'id'> = {
      refType: kind,
      refId: id,
      name: ten,
      url,
      path: duong,
      tollPartnerId: partner,
    }
    try {
      await FirestoreService.createDoc(EUDR_DOCUMENTS, record)
    } catch (error) {
      void removeFile(duong) // no record lists it
      throw error
    }
    showToast(`Đã thêm tài liệu ${ten}`, 'success')
  }
  await read(box)
}

async function remove(box: Box, { id, name, path }: EudrDocument) {
  if (!(await showConfirm(`Xóa tài liệu “${name}”?`))) return
  try {
    await FirestoreService.deleteDoc(EUDR_DOCUMENTS, id)
    void removeFile(path)
  } catch (error) {
    showToast(`Lỗi xóa: ${(error as Error).message}`, 'error')
  }
  await read(box)
}

function view(box: Box) {
  const { documents, problem } = box
  // Partners read what the company attaches; their accounts store no files.
  const mayAdd = me.writes && !modules.eudrIsPartner
  return html`<h3 class="h6">📎 Tài liệu đính kèm</h3>
    ${problem ? failure('Không tải được tài liệu.', problem, () => void read(box)) : nothing}
    ${documents?.map(
      (one) =>
        html`<div class="d-flex align-items-center gap-2">
          <a href=${safeUrl(one.url)} target="_blank" rel="noopener noreferrer">${one.name}</a>
          <small class="text-secondary">${showDay(one.createdAt)}</small>
          ${mayAdd ? rowButton('🗑', 'Xóa', one.name, () => remove(box, one)) : nothing}
        </div>`,
    )}
    ${documents && !documents.length ? html`<p class="text-secondary mb-2">Chưa có tài liệu.</p>` : nothing}
    ${mayAdd ? busyButton('+ Thêm tài liệu', () => add(box), { look: 'btn btn-outline-secondary', busy: 'Đang tải lên…' }) : nothing}`
}

export const EudrDocuments = {
  listFor,
  /** Into the element with this id: the documents of a record, with the way to add one. `partner`: whose record it is. */
  renderWidget(element: string, kind: string, id: string, partner = '') {
    const box: Box = { kind, id, partner }
    show(element, () => view(box))
    return read(box)
  },
}

publish({ EudrDocuments })
