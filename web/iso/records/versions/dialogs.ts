// The dialogs for the files of a record: a newer one, and all that there were.
import { html, nothing } from 'lit-html'
import { openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { failure, redraw, skeleton } from '#components/screens'
import { showToast } from '#components/toast'
import { uploadZone } from '#components/fields/upload-zone'
import { ANNEX_KINDS, formatFileSize, isAccepted, uploadProgress } from '#iso/documents/files'
import { getPersonName } from '#iso/names'
import { recordOf, isIsoAdmin } from '#iso/page'
import { ownsRecord } from '#iso/records/core/rights'
import type { IsoRecordVersion } from '#records/iso-records'
import { showDay } from '#utils/dates'
import { safeUrl } from '#utils/html'
import { publish } from '#utils/modules'
import { earlierFiles, fileNumber, replaceRecordFile } from './replace'

const updated = (versionCount: number | undefined) =>
  versionCount ? html`<br />Đã cập nhật ${versionCount - 1} lần` : nothing

export function openUpdateRecordFileModal(id: string) {
  const shown = recordOf(id)
  if (!shown) return showToast('Không tìm thấy hồ sơ', 'error')
  if (!me.writes || !(isIsoAdmin() || ownsRecord(shown, me.id)))
    return showToast('Không có quyền cập nhật hồ sơ này', 'error')
  if (shown.mode === 'online')
    return showToast('Hồ sơ điền online — chỉnh sửa trực tiếp, không cập nhật file', 'warning')
  let reason = ''
  let file: File | undefined
  const refuse = (text: string) => {
    showToast(text, 'error')
    return false
  }
  openDialog({
    id: 'modalUpdateRecord',
    title: '📝 Cập nhật tệp hồ sơ',
    body: (dialog) => {
      const record = recordOf(id) ?? shown
      return html`<div class="border rounded p-2 mb-3">
          <b>${record.recordCode || id}</b> — ${record.title}<br />
          File hiện tại: <b>${record.fileName || '—'}</b> (${formatFileSize(record.fileSize) || '0 KB'})
          ${updated(record.versionCount)}
        </div>
        <label class="w-100 mb-3"
          ><span class="form-label k-req">Lý do cập nhật</span
          ><textarea
            class="form-control"
            rows="2"
            @input=${({ target }: Event) => (reason = (target as HTMLTextAreaElement).value.trim())}
          ></textarea>
        </label>
        <div id="zoneUpdateRecord">
          ${uploadZone({
            id: 'inputUpdateRecord',
            text: file ? `📎 ${file.name} (${formatFileSize(file.size)})` : '📎 Kéo thả hoặc chọn file mới',
            note: file ? 'Bấm để chọn file khác' : 'PDF, Word, Excel hoặc ảnh, đến 20 MB',
            pick: ([picked]) => {
              if (!isAccepted(picked!, ANNEX_KINDS, 'Chỉ chấp nhận:')) return
              file = picked
              dialog.changed = true
              redraw()
            },
          })}
        </div>`
    },
    save: {
      label: '💾 Cập nhật',
      get busy() {
        return `Đang lưu... ${uploadProgress()}`
      },
      run: async () => {
        if (!reason) return refuse('Vui lòng ghi rõ lý do cập nhật')
        if (!file) return refuse('Vui lòng chọn file mới')
        const record = recordOf(id)
        if (!record) return refuse('Hồ sơ này vừa bị xoá.')
        const number = await replaceRecordFile(record, file, reason)
        showToast(`✅ Đã cập nhật file (v${number})`, 'success')
      },
    },
  })
}

const link = (url: string | null | undefined) =>
  url ? html`<a class="btn btn-link" href=${safeUrl(url)} target="_blank" rel="noopener">⤓ Tải</a>` : '—'

const row = (look: string | typeof nothing, cells: unknown[], file: [name?: string, size?: number]) => {
  const [number, who, when, why, open] = cells
  return html`<tr class=${look}>
    <td>${number}</td>
    <td class="k-wrap">
      <div>${file[0] || '—'}<small class="d-block text-secondary">${formatFileSize(file[1])}</small></div>
    </td>
    <td>${who}</td>
    <td>${when}</td>
    <td class="k-wrap">${why}</td>
    <td>${open}</td>
  </tr>`
}

export function openRecordVersionsHistory(id: string) {
  const shown = recordOf(id)
  if (!shown) return showToast('Không tìm thấy hồ sơ', 'error')
  let earlier: IsoRecordVersion[] | undefined
  let readFor = 0
  let problem = ''
  const read = async () => {
    problem = ''
    readFor = fileNumber(recordOf(id) ?? shown)
    try {
      earlier = await earlierFiles(id)
    } catch (error) {
      console.error('[versions]', error)
      problem = reasonOf(error)
    }
    redraw()
  }
  const table = () => {
    const record = recordOf(id) ?? shown
    if (fileNumber(record) !== readFor) void read() // somebody has just replaced the file
    return html`<p class="text-secondary">
        💡 Mỗi lần cập nhật, file cũ tự lưu vào danh sách này. File hiện hành luôn là phiên bản mới nhất ở record chính.
      </p>
      <div class="k-scroll">
        <table class="table k-table k-stack tbl">
          <thead>
            <tr>
              ${['Phiên bản', 'File', 'Người cập nhật', 'Thời gian', 'Lý do', 'Hành động'].map((head) => html`<th>${head}</th>`)}
            </tr>
          </thead>
          <tbody>
            ${row(
              'table-success',
              [
                html`<b>v${fileNumber(record)} (hiện hành)</b>`,
                getPersonName(record.lastUpdatedBy || record.filledBy || record.createdBy),
                showDay(record.lastUpdatedAt || record.createdAt),
                record.lastUpdatedNote || '(bản đầu tiên)',
                link(record.fileUrl),
              ],
              [record.fileName, record.fileSize],
            )}
            ${
              earlier!.length
                ? earlier!.map((one) =>
                    row(
                      nothing,
                      [
                        `v${one.version || '?'}`,
                        getPersonName(one.archivedBy),
                        showDay(one.archivedAt),
                        one.archiveReason || '—',
                        link(one.pdfUrl),
                      ],
                      [one.fileName, one.fileSize],
                    ),
                  )
                : html`<tr>
                    <td colspan="6" class="text-secondary">Chưa có phiên bản cũ — đây là lần đầu</td>
                  </tr>`
            }
          </tbody>
        </table>
      </div>`
  }
  openDialog({
    id: 'modalRecordVersions',
    title: `🕒 Lịch sử cập nhật: ${shown.recordCode || id}`,
    size: 'xl',
    guard: false,
    body: () =>
      problem ? failure('Lỗi tải lịch sử:', problem, () => void read()) : earlier ? table() : skeleton('Đang tải...'),
  })
  void read()
}

publish({ openUpdateRecordFileModal, openRecordVersionsHistory })
