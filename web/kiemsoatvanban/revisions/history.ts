// The corrected versions in the tab of the history: marked-up text, Word files again, plain text.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { type Dialog, openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw, show } from '#components/screens'
import { showToast } from '#components/toast'
import { reading } from '#components/tables/reading'
import { apDungSua } from '#kiemsoatvanban/corrections/core/apply'
import { wordFileName, baseName } from '#kiemsoatvanban/corrections/core/notes'
import type { Segment } from '#kiemsoatvanban/corrections/core/segments'
import { download, makeWordFile, WORD_TYPE } from '#kiemsoatvanban/corrections/word-file'
import { showCustomConfirm } from '#kiemsoatvanban/ui'
import { DOCUMENT_REVISIONS, REVISION_CONTENT } from '#records/document-revisions'
import { showDayTime } from '#utils/dates'
import { db, doc, writeBatch } from '#utils/db'
import { fileAt, getBytes } from '#utils/server/files'
import { revisionCache, readRevision, MOST_SHOWN, readRevisions, type Revision } from './read'

/**
 * Ties the loader to the words put before its error. The list takes its data and its view from
 * this one object, so a reload reaches both the count and the cards.
 */
const revisions = reading('Lỗi tải bản chỉnh sửa:', readRevisions)

/** At every opening of the tab, and after a deletion. */
export function loadRevisionHistory() {
  // The list is put on the screen before loading starts. It must therefore cope with data that
  // isn't there yet, which is why the count below may be undefined.
  show('revisionHistory', list)
  return revisions.load()
}

function list() {
  const count = revisions.data?.length
  // A full list means that the query has reached its limit and older versions may exist. With 30
  // found the heading says "(30 bản mới nhất)", with 12 just "(12)", and with none it has no
  // brackets.
  const newest = count === MOST_SHOWN ? ' bản mới nhất' : ''
  return html`<h2 class="h6">✍️ Bản chỉnh sửa theo rà soát${count ? ` (${count}${newest})` : nothing}</h2>
    ${revisions.view((found) =>
      found.length
        ? html`<ul class="list-group">
            ${found.map(card)}
          </ul>`
        : html`<p class="text-secondary">
            Chưa có bản chỉnh sửa nào. Tạo bằng nút “✍️ Tự chỉnh & xuất Word” ở tab Kết quả — mỗi lần xuất Word hoặc bấm
            “Lưu” sẽ ghi lại toàn văn sau sửa ở đây.
          </p>`,
    )}`
}

/**
 * A missing time or name is dropped together with its separator, so no loose dot remains.
 */
const madeBy = ({ createdAt, createdByName }: Revision) =>
  [showDayTime(createdAt), createdByName].filter(Boolean).join(' · ')

/**
 * Works from the record of the revision alone, without its full texts; these are read only when
 * one of the buttons is pressed. The counts fall back to 0 where the record lacks them, and the
 * score shows only if it is a number. Without luuXong a warning tells that the full text or the
 * original file may be missing. Deleting is offered to admins only.
 */
function card(revision: Revision) {
  const { id, fileName, soChoSua, soDiem, kieuGoc, analysisScore, luuXong, trichSauSua } = revision
  const link = (label: string, run: () => unknown) => button(label, run, { look: 'btn btn-link' })
  return html`<li class="list-group-item" data-id=${id}>
    <strong class="text-break">${fileName || 'Không tên'}</strong>
    <small class="text-secondary d-block">${madeBy(revision)}</small>
    <div class="d-flex flex-wrap gap-2 my-1">
      <span class="k-st info">${soChoSua ?? 0} chỗ sửa / ${soDiem ?? 0} điểm</span>
      <span class="k-st">${kieuGoc === 'docx' ? 'Word gốc — giữ định dạng' : 'Word dựng từ chữ'}</span>
      ${typeof analysisScore === 'number' ? html`<span class="k-st">điểm rà soát ${analysisScore}/100</span>` : nothing}
      ${luuXong ? nothing : html`<span class="k-st warn">⚠ lưu dở — thiếu toàn văn/tệp gốc</span>`}
    </div>
    <div class="text-truncate">${(trichSauSua ?? '').replace(/\s+/g, ' ')}</div>
    <div class="d-flex flex-wrap">
      ${link('👁 Xem toàn văn', () => xemBanSua(id))} ${link('📄 Word đánh dấu', () => wordBanSua(id, true))}
      ${link('📄 Word bản sạch', () => wordBanSua(id, false))} ${link('⬇ .txt', () => txtBanSua(id))}
      ${
        me.isAdmin
          ? button('🗑', () => xoaBanSua(id), { look: 'btn btn-link text-danger', title: 'Xoá (admin)' })
          : nothing
      }
    </div>
  </li>`
}

// ---- one of them

let viewer: Dialog | undefined

/**
 * Opens the dialog first, with a notice of loading, and fills it when the texts have arrived. A
 * revision already opened before the window is closed again, so there is one viewer at a time.
 */
export async function xemBanSua(id: string) {
  viewer?.close()
  let body: unknown = html`<p class="text-secondary" role="status">Đang tải…</p>`
  const mine = openDialog({
    id: 'banSuaModal',
    title: '📄 Toàn văn sau chỉnh sửa',
    size: 'xl',
    leaveOutside: true,
    cancel: '✕ Đóng',
    // Given as a function, not as a value: `body` is replaced further down, and the redraw after
    // loading has to pick up the new one.
    body: () => body,
    closed: () => {
      // An older dialog may report its closing after a newer one has taken its place; the
      // comparison keeps it from clearing the newer one.
      if (viewer === mine) viewer = undefined
    },
  })
  viewer = mine
  try {
    const revision = await readRevision(id)
    // The marked-up text isn't stored. It is made again from the original text, the edits and the
    // choices kept with the revision, by the same function that was used when saving.
    const { doan, daAp } = apDungSua(revision._nd.originalText, revision.edits, revision.chon)
    body = markedUp(revision, doan, daAp.length)
  } catch (error) {
    console.error('[ban-sua]', error)
    body = html`<div class="alert alert-danger m-0" role="alert">Không mở được: ${reasonOf(error)}</div>`
  }
  // Stands after the try block, because the text and the error message both need it to replace the
  // notice of loading.
  redraw()
}

const markedUp = (revision: Revision, segments: Segment[], count: number) => {
  const { id, fileName } = revision
  return html`<p>${fileName} · ${madeBy(revision)} · ${count} chỗ sửa</p>
    <div class="k-bar mb-2">
      ${button('📄 Word có đánh dấu sửa', () => wordBanSua(id, true))}
      ${button('📄 Word bản sạch', () => wordBanSua(id, false))} ${button('⬇ Toàn văn .txt', () => txtBanSua(id))}
    </div>
    <p class="text-secondary mb-1">Đỏ gạch = xoá, xanh = thêm</p>
    <pre
      class="border rounded p-3 overflow-auto"
      style="max-height:60vh;white-space:pre-wrap;overflow-wrap:anywhere;font:inherit;font-family:'Times New Roman',serif"
    >
${segmentsView(segments)}</pre>`
}

/**
 * Gives deletions and insertions their own elements and leaves unchanged text bare. The segments
 * are joined without anything between them, so the spacing is that of the text itself.
 */
export const segmentsView = (segments: readonly Segment[]) =>
  segments.map(({ loai, text }) =>
    loai === 'xoa'
      ? html`<del class="text-danger">${text}</del>`
      : loai === 'them'
        ? html`<ins class="text-success">${text}</ins>`
        : text,
  )

/**
 * Builds the Word file anew at each call from the stored original text, edits and choices.
 * `danhDau` decides between the version with marked changes and the clean one, and also goes into
 * the file name.
 */
export async function wordBanSua(id: string, danhDau: boolean) {
  showToast('Đang tạo file Word…', 'info')
  try {
    const { _nd, edits, chon, kieuGoc, originalPath, fileName, diemRef } = await readRevision(id)
    let original: Uint8Array | undefined
    if (kieuGoc === 'docx' && originalPath) {
      // A failure to fetch the original file must not stop the export, so it is caught here and
      // not by the outer block. `original` then stays undefined, and after a warning the file is
      // built from the text alone.
      try {
        original = new Uint8Array(await getBytes(fileAt(originalPath)))
      } catch (error) {
        console.error('[ban-sua]', error)
        showToast(`Không tải được tệp Word gốc (${reasonOf(error)}) — xuất bản dựng từ chữ`, 'warning')
      }
    }
    // Looks up what was recorded about a finding under its number when the revision was saved, so
    // the analysis itself isn't needed here. Without diemRef it gives undefined.
    const find = (number: number) => diemRef?.[number]
    const { u8, daAp, loi } = await makeWordFile({ text: _nd.originalText, edits, chon, danhDau, original, find })
    // With no edit applied there would be nothing corrected in the file, so no download starts. If
    // only some fail, the file is still made and the message tells how many.
    if (!daAp.length) return showToast('Không có chỗ sửa nào áp được', 'warning')
    const name = wordFileName(fileName, danhDau)
    download(u8, name, WORD_TYPE)
    showToast(`Đã xuất ${name}${loi.length ? ` — ${loi.length} chỗ không áp được` : ''}`, 'success')
  } catch (error) {
    console.error('[ban-sua]', error)
    showToast(`Lỗi xuất Word: ${reasonOf(error)}`, 'error')
  }
}

export async function txtBanSua(id: string) {
  try {
    const { _nd, fileName } = await readRevision(id)
    // The leading byte order mark lets programs recognise the file as UTF-8, which the Vietnamese
    // letters need. The text is the one stored at saving; unlike the Word file it isn't computed
    // again from the edits.
    download(`\uFEFF${_nd.revisedText}`, `${baseName(fileName)}_sau-sua.txt`, 'text/plain;charset=utf-8')
  } catch (error) {
    console.error('[ban-sua]', error)
    showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  }
}

/**
 * Asks first and does nothing if refused. The name in the question comes from the cache that the
 * list has filled, and is empty if the entry isn't there.
 */
export async function xoaBanSua(id: string) {
  const sure = await showCustomConfirm({
    title: 'Xoá bản chỉnh sửa',
    icon: '🗑',
    message: `Xoá bản chỉnh sửa "${revisionCache.get(id)?.fileName ?? ''}" khỏi Lịch sử?\nTệp gốc đã lưu trên máy chủ vẫn được giữ lại.`,
    confirmText: 'Xoá',
    cancelText: 'Huỷ',
    danger: true,
  })
  if (!sure) return
  const revision = doc(db, DOCUMENT_REVISIONS, id)
  try {
    // Deleting a document in Firestore leaves its subcollections in place, so the full text has to
    // be named separately. One batch removes both or neither. Where the texts lie in the file
    // store there is no such document, and deleting it changes nothing.
    await writeBatch(db)
      .delete(doc(revision, REVISION_CONTENT, 'toan_van'))
      .delete(revision)
      .commit()
    showToast('Đã xoá', 'success')
    // Reading the list again also empties the cache, so the deleted revision can't be opened from
    // there.
    await loadRevisionHistory()
  } catch (error) {
    console.error('[ban-sua]', error)
    showToast(`Lỗi xoá: ${reasonOf(error)}`, 'error')
  }
}
