// Who changed a record of the registers, when, and what stood there before.
import { html, nothing } from 'lit-html'
import { failure, redraw } from '#components/screens'
import type { InternalDocument } from '#records/internal-documents'
import type { LegalDocument } from '#records/legal-documents'
import { EARLIER_VALUES, type EarlierValues } from '#records/register-changes'
import { showDayTime } from '#utils/dates'
import { collection, db, doc, getDocFromServer } from '#utils/db'
import { readNewest } from '#utils/lists/whole-collection'
import { formatDateVN } from './core/format'

/**
 * Reads the changes of one record when changesOf is called and hands back a function that draws
 * whatever has arrived by then. The rows, the long texts and the failure flag live in the closure
 * of that call, and both readers end in redraw so that the returned function runs again with the
 * new state. A caller therefore keeps that function while the record is shown: calling changesOf
 * on every draw would start a new read each time, and each read asks for another draw.
 */
const MAX_READ = 30

const LABELS: Partial<Record<keyof LegalDocument | keyof InternalDocument, string>> = {
  type: 'Loại',
  number: 'Số hiệu',
  title: 'Tên văn bản',
  department: 'Đơn vị',
  scope: 'Phạm vi',
  issuedBy: 'Ban hành',
  approvedBy: 'Người phê duyệt',
  issuedDate: 'Ngày ban hành',
  effectiveDate: 'Ngày hiệu lực',
  expiredDate: 'Ngày hết hiệu lực',
  expiryDate: 'Ngày hết hiệu lực',
  version: 'Phiên bản',
  status: 'Tình trạng',
  summary: 'Tóm tắt',
  keywords: 'Từ khóa',
  fullTextUrl: 'Địa chỉ',
  relatedDocs: 'Văn bản liên quan',
  relatedInternalDocs: 'Văn bản nội bộ liên quan',
  referencedLaws: 'Văn bản tham chiếu',
  replacedBy: 'Thay thế bởi',
  amendedBy: 'Sửa đổi bởi',
}

/** The changes of one record, as a dialog shows them; they come when they have been read. `states`: names of its status. */
export function changesOf(register: string, id: string, states: Readonly<Record<string, string>>) {
  const all = collection(db, `${register}/${id}/${EARLIER_VALUES}`)
  // By the id of the change. Filled one at a time as buttons are pressed, because the list is read
  // with byName, was and letters but without fullText.
  const texts = new Map<string, string>()
  let rows: { id: string; data: EarlierValues }[] = []
  let failed = false

  async function load() {
    // Cleared before the read, so that a retry from the failure notice starts without it.
    failed = false
    try {
      rows = await readNewest<EarlierValues>(all, 'at', MAX_READ, ['byName', 'was', 'letters'])
    } catch (error) {
      console.error(`[${register}]`, error)
      failed = true
    }
    redraw()
  }
  void load()

  async function showText(entry: string) {
    try {
      // A change that is gone or holds no text is kept as '', which still counts for texts.has:
      // the button gives way instead of offering the same read again.
      texts.set(entry, ((await getDocFromServer(doc(all, entry))).data() as EarlierValues | undefined)?.fullText ?? '')
    } catch (error) {
      console.error(`[${register}]`, error)
      // The flag is shared with load: one text that fails puts the failure notice in place of the
      // whole list, and its retry reads the list again. Texts already fetched stay in the map.
      failed = true
    }
    redraw()
  }

  const valueOf = (name: string, value: unknown) => {
    if (Array.isArray(value))
      return value
        .map((one: { number?: string; title?: string }) => one?.number || one?.title || String(one))
        .join(', ')
    const text = typeof value === 'string' ? value : ''
    return name === 'status' ? (states[text] ?? text) : formatDateVN(text)
  }
  const lines = ({ was }: EarlierValues) =>
    Object.entries(was).flatMap(([name, value]) => {
      // A field without a label yields an empty array, which flatMap drops.
      const label = LABELS[name as keyof typeof LABELS]
      return label ? html`<div>${label} trước đó: ${valueOf(name, value) || '—'}</div>` : []
    })
  const textOf = (entry: string, letters: number) =>
    texts.has(entry)
      ? html`<div class="k-lines border rounded p-3">${texts.get(entry)}</div>`
      : html`<button type="button" class="btn btn-link p-0" @click=${() => showText(entry)}>
          Xem toàn văn trước đó (${letters.toLocaleString('vi-VN')} ký tự)
        </button>`

  // Until the first read ends, rows is empty and nothing is drawn, just as for a record without
  // changes.
  return () =>
    failed
      ? failure('Không tải được các lần sửa.', 'Kiểm tra mạng rồi thử lại.', () => void load())
      : rows.length
        ? html`<h3 class="h6 mt-3">Các lần sửa</h3>
            <ul class="list-group" data-list="changes">
              ${rows.map(
                ({ id: entry, data }) =>
                  html`<li class="list-group-item py-1">
                    <strong>${showDayTime(data.at)} – ${data.byName}</strong>
                    ${lines(data)} ${data.letters === 0 ? html`<div>Trước đó chưa có toàn văn.</div>` : nothing}
                    ${data.letters ? textOf(entry, data.letters) : nothing}
                  </li>`,
              )}
            </ul>`
        : nothing
}
