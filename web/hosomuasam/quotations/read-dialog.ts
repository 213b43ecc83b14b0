// "🤖 Đọc báo giá": the AI reads quotation files, or they are kept as proofs alone.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices as options } from '#components/choices'
import { ask, openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { uploadZone } from '#components/fields/upload-zone'
import { showToast } from '#components/toast'
import { QUOTATION_COLUMNS } from '#hosomuasam/constants'
import { QUOTATION_PROMPT } from '#hosomuasam/core/ai-instructions'
import { asNumber } from '#hosomuasam/core/numbers'
import {
  batchFiles,
  isNamedLikeInvoice,
  type QuotationOfFiles,
  tachBaoGia,
  filesOfQuotation,
  MOST_PER_REQUEST,
} from '#hosomuasam/core/quotation-reading'
import { isLocked, page } from '#hosomuasam/page'
import { askAi, fileForAi, jsonOf } from '#utils/server/ai-gateway'
import { showSize } from '#utils/offline/attachments'
import { dinhKemTep } from './files'
import { accept, offer, type Reader, veKetQuaBaoGia } from './read-review'

/**
 * A package without goods counts as lacking prices. Otherwise each line needs a price above zero
 * in all three columns: g of [500, 520, 0] still lacks one.
 */
const hasAllPrices = () =>
  !!page.package?.items.length &&
  page.package.items.every(({ g }) => [0, 1, 2].every((column) => asNumber(g?.[column]) > 0))

/** Those of a paid package stay: its files are kept as proofs, and not read. */
const lacksPrices = () => !isLocked() && !hasAllPrices()

/**
 * Opens for chosenColumn, where “gop” stands for all three. Files handed in are read at once when
 * prices are lacking; with a locked or fully priced package they wait for the person to press a
 * button.
 */
export function moDocBaoGia(chosenColumn = 'gop', given: File[] = []) {
  if (!page.package || !me.writes) return
  const reader: Reader = {
    dialog: undefined as never, // right below
    packageId: page.packageId,
    cot: chosenColumn,
    files: given,
    state: 'choosing',
    problem: '',
    batches: 1,
    targets: [],
    choices: [],
    stop: new AbortController(),
  }
  // The dialog calls this on each draw, and it reads the one reader object that the handlers
  // change. So a handler sets fields on reader and redraws, and must not replace the object.
  const view = () => body(reader)
  reader.dialog = openDialog({
    title: '🤖 Đọc báo giá',
    size: 'xl',
    body: view,
    cancel: 'Đóng',
    buttons: () => buttons(reader),
    // Closing ends a request that is still running. docBaoGiaAI looks at the same signal and then
    // leaves the reader as it is.
    closed: () => reader.stop.abort(),
  })
  if (given.length && lacksPrices()) void docBaoGiaAI(reader)
}

/**
 * “Áp dụng” appears once at least one quotation was found, and takes over the primary look from
 * the read button. While reading, the other two buttons are disabled, so files can't be stored or
 * read a second time in between.
 */
const buttons = (reader: Reader) => {
  const reading = reader.state === 'reading'
  const read = reader.state === 'read' && reader.choices.length > 0
  return html`${button('📁 Chỉ lưu file, không đọc', () => keepOnly(reader), { disabled: reading })}
    <button
      type="button"
      class=${read ? 'btn btn-outline-secondary' : 'btn btn-primary'}
      ?hidden=${isLocked()}
      ?disabled=${reading}
      @click=${() => docBaoGiaAI(reader)}
    >
      Đọc báo giá
    </button>
    ${read ? button('Áp dụng', () => accept(reader), { look: 'btn btn-primary' }) : nothing}`
}

function about() {
  if (isLocked()) return html`<p>Gói đã thanh toán xong: file được lưu làm chứng cứ, giá giữ nguyên.</p>`
  return html`<p>
      Chọn file báo giá (PDF, ảnh chụp — chọn bao nhiêu file cũng được, app đọc lần lượt).
      <b>Một file gộp cả 3 báo giá cũng được</b>: app tách từng báo giá và điền lần lượt cột 1, 2, 3. AI đọc tên hàng,
      số lượng, đơn giá và <b>thuế suất từng dòng</b>; app tự kiểm lại bằng số (cộng tiền hàng, ghép dòng vào các dòng
      thuế cuối bảng) trước khi điền.
    </p>
    ${
      hasAllPrices()
        ? html`<p>
            Gói đã có đủ giá 3 báo giá. Nếu chỉ cần lưu file làm chứng cứ: chọn file rồi bấm 📁 Chỉ lưu file, không đọc
            (app không đọc lại, không đổi giá).
          </p>`
        : nothing
    }`
}

function body(reader: Reader) {
  const reading = reader.state === 'reading'
  const columns = QUOTATION_COLUMNS.map(([value, label]) => {
    // “nt” is no place in bao_gia or g, so it must leave before Number(value) is used as an index.
    if (value === 'nt') return { value, label }
    const name = page.package?.bao_gia?.[Number(value)]?.ten?.trim()
    // One priced line is enough for the warning that the column will be overwritten.
    const priced = page.package?.items.some(({ g }) => asNumber(g?.[Number(value)]) > 0)
    return { value, label: `${label}${name ? ` — ${name}` : ''}${priced ? ' (đã có giá — sẽ ghi đè)' : ''}` }
  })
  const all = 'Cả 3 báo giá — 1 file gộp (đọc: tách ra cột 1, 2, 3 · lưu: gắn cho cả 3 báo giá)'
  // Changing the column after a reading proposes anew from the quotations already read, without
  // asking the AI again. Picking other files drops the earlier choices, because they point to
  // files by their place in the list; reading then starts by itself if prices are lacking.
  return html`${about()}
    ${selectField(
      'cotBaoGia',
      'File này là',
      options([{ value: 'gop', label: all }, ...columns], reader.cot),
      (value) => {
        reader.cot = value
        if (reader.state === 'read') offer(reader)
      },
      { look: 'mb-3', disabled: reading },
    )}
    ${uploadZone({
      id: 'tepBaoGia',
      text: '📎 File báo giá',
      note: 'PDF, ảnh chụp — kéo thả hoặc bấm để chọn',
      accept: '.pdf,application/pdf,image/*',
      multiple: true,
      disabled: reading,
      pick(files) {
        Object.assign(reader, { files, state: 'choosing', choices: [] })
        redraw()
        if (lacksPrices()) return docBaoGiaAI(reader)
      },
    })}
    ${
      reader.files.length
        ? html`<p class="mt-2 mb-0 text-break">
            ${reader.files.map(({ name, size }) => `${name} (${showSize(size)})`).join(' · ')}
          </p>`
        : nothing
    }
    <div class="mt-3" aria-live="polite">${outcome(reader)}</div>`
}

/**
 * Draws one thing per state; “choosing” shows nothing. The waiting text names the number of
 * requests when the files were split into more than one batch.
 */
function outcome(reader: Reader) {
  const { state, batches, problem } = reader
  if (state === 'reading')
    return html`<p>
      <span class="spinner-border spinner-border-sm" aria-hidden="true"></span> AI đang đọc báo giá… (15 giây – 1
      phút${batches > 1 ? ` mỗi lượt, ${batches} lượt` : '; file gộp nhiều báo giá lâu hơn'})
    </p>`
  if (state === 'failed')
    return html`<p role="alert"><span class="k-st bad">Lỗi</span> Không đọc được báo giá: ${problem}</p>`
  return state === 'read' ? veKetQuaBaoGia(reader) : nothing
}

// ---- reading

const columnsOf = (column: string) => (column === 'gop' ? ['0', '1', '2'] : [column])

/**
 * Stores the files without a reading. With “gop” each file is attached to columns 0, 1 and 2,
 * otherwise to the one chosen.
 */
function keepOnly({ dialog, files, cot }: Reader) {
  if (!files.length) return showToast('Chưa chọn file', 'error')
  dialog.close()
  return dinhKemTep(files, columnsOf(cot))
}

/**
 * Gives true at once when no name looks like an invoice, else the person's answer, so the caller
 * has to await it. Up to three names are listed; a fourth turns into “…”.
 */
function confirmInvoices(files: File[]) {
  const names = files.map(({ name }) => name).filter(isNamedLikeInvoice)
  if (!names.length) return true
  const list = names.slice(0, 3).join(', ') + (names.length > 3 ? '…' : '')
  return ask({
    title: 'Đọc báo giá',
    text:
      `${names.length} file có tên giống HOÁ ĐƠN / BIÊN NHẬN (${list}).\n\n` +
      'Hoá đơn thanh toán chi phí định kỳ (AI, Google Cloud…) đọc ở nút 🧾 Bảng kê trên thanh đầu trang — không phải ở Đọc báo giá.\n\n' +
      'Vẫn đọc như BÁO GIÁ?',
    yes: 'Vẫn đọc',
  })
}

/**
 * Reads the files batch by batch and leaves the result in reader for the review; the package
 * itself is not touched. The checks on files come before the state changes, so a refusal leaves
 * the dialog as it was.
 */
export async function docBaoGiaAI(reader: Reader) {
  const { files, stop } = reader
  if (reader.state === 'reading') return
  if (!files.length) return showToast('Chưa chọn file báo giá', 'error')
  // Batches are made of whole files, so one file above the limit for a request could not be sent
  // in any of them.
  const large = files.find(({ size }) => size > MOST_PER_REQUEST)
  if (large) return showToast(`File ${large.name} quá 18 MB — chụp/quét nhẹ hơn hoặc tách trang`, 'error')
  if (!(await confirmInvoices(files))) return
  const batches = batchFiles(files)
  Object.assign(reader, { state: 'reading', batches: batches.length, choices: [] })
  redraw()
  try {
    const found: QuotationOfFiles[] = []
    for (const batch of batches) {
      // Files are numbered from 1 within their batch, while batch holds places in files. With
      // batch [2, 3], “Tệp 1” is files[2]; filesOfQuotation is given the batch to turn the
      // answer's numbers back into such places.
      const names = batch.map((file, at) => `Tệp ${at + 1}: ${files[file]!.name}`)
      const answer = await askAi(
        {
          app: 'hosomuasam',
          system: QUOTATION_PROMPT,
          text: ['Đọc báo giá trong tệp đính kèm.', ...names].join('\n'),
          files: await Promise.all(batch.map((file) => fileForAi(files[file]!))),
          json: true,
          maxOutputTokens: 32768,
          thinkingBudget: 1024,
        },
        stop.signal,
      )
      // Results gather in found and reach the reader after the last batch. If a later batch fails,
      // none of the earlier ones are offered.
      found.push(...tachBaoGia(jsonOf(answer)).map((one) => ({ ...one, tep: filesOfQuotation(one, batch) })))
    }
    // The dialog may have been closed while the last answer came in.
    if (stop.signal.aborted) return
    // The choices must be in place before the state becomes “read”, since the review and the “Áp
    // dụng” button draw from them.
    offer(reader, found)
    reader.state = 'read'
    reader.dialog.changed = true // leaving asks first: reading took its time
  } catch (error) {
    // An abort also ends up here as an error. It is the result of closing the dialog, so it is not
    // reported as a failure.
    if (stop.signal.aborted) return
    console.error(error)
    Object.assign(reader, { state: 'failed', problem: reasonOf(error) })
  }
  redraw()
}
