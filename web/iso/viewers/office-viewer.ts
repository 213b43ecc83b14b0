// Office files without leaving the page: spreadsheets and texts to read, others through a viewer outside the company.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { tabBar } from '#components/page/frame'
import { openDialog } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { empty, redraw, skeleton } from '#components/screens'
import { showToast } from '#components/toast'
import { OFFICE_VIEWERS } from '#iso/constants'
import { docxText } from '#iso/core/docx-text'
import type { ReadSheet } from '#utils/papers/excel'
import { safeUrl } from '#utils/html'
import { publish } from '#utils/modules'
import { saveFile } from '#utils/papers/save-file'
import { extensionOf } from '#utils/text'
import { fetchStored, type StoredAt } from './stored-file'

/**
 * These are read here by the spreadsheet reader, whatever their address; the outside viewers do
 * not get them.
 */
const _isExcelFile = (name: string) => ['xlsx', 'xls'].includes(extensionOf(name))
export const isOfficeFile = (name: string) => ['docx', 'xlsx', 'xls', 'doc', 'pptx', 'ppt'].includes(extensionOf(name))

/** Rows and columns that are drawn; the download has all. */
const MAX_ROWS = 500
const MAX_COLUMNS = 60

function sheetTable({ rows }: ReadSheet) {
  // The widest row decides, up to the limit: rows of 3 and 80 cells give 60 columns. The 0 covers
  // a sheet without rows, where the maximum of nothing would be minus infinity.
  const width = Math.min(MAX_COLUMNS, Math.max(0, ...rows.map((row) => row.length)))
  // Short rows are filled up with empty cells so that the borders meet; null and undefined become
  // empty too, while 0 stays '0'.
  const cells = (row: unknown[]) => Array.from({ length: width }, (_, at) => String(row[at] ?? ''))
  return html`<div class="k-scroll border" style="max-height:65vh">
    <table class="table table-bordered mb-0 align-top">
      ${rows.slice(0, MAX_ROWS).map(
        (row, at) =>
          html`<tr class=${at ? nothing : 'table-light fw-bold'}>
            ${cells(row).map((cell) => html`<td>${cell}</td>`)}
          </tr>`,
      )}
    </table>
    ${rows.length > MAX_ROWS ? html`<p class="p-2 mb-0">… và ${rows.length - MAX_ROWS} dòng nữa, tải về để xem đủ.</p>` : nothing}
  </div>`
}

/** Viewers outside the company reach only files on the hosted store, and never get a confidential one. */
const reachable = (url: string, confidential: boolean) => !confidential && url.startsWith('https://')

/**
 * The state lives in the variables of this call: `read` fills one of `sheets`, `words` and
 * `problem`, `content` draws whichever is there, and each change is followed by `redraw`. A
 * `place` given as a plain string has no path, so `fetchStored` has just that address to go by.
 */
export function openOfficeViewer(place: StoredAt | string, name = '', confidential = false) {
  const at = typeof place === 'string' ? { url: place } : place
  const { url } = at
  if (!url) return showToast('Không có URL file', 'error')
  const kind = extensionOf(name)
  // Undefined means not read yet; an empty list means a file without sheets.
  let sheets: ReadSheet[] | undefined
  let chosen = 0
  let words: string | undefined
  let problem = ''
  // A .docx at an https address starts in the Google viewer; the same file marked confidential
  // leaves this undefined and is read on this page.
  let outside: keyof typeof OFFICE_VIEWERS | undefined =
    !_isExcelFile(name) && reachable(url, confidential) ? 'google' : undefined

  // Nobody waits for its result, so it must not reject: every failure ends in `problem`, which
  // `content` shows with a download button.
  async function read() {
    try {
      const file = await fetchStored(at)
      // The spreadsheet reader is loaded when the first such file is opened, not with the page.
      if (_isExcelFile(name)) sheets = await (await import('#utils/papers/excel')).readSheets(file, { shown: true })
      else if (kind === 'docx') words = docxText(new Uint8Array(await file.arrayBuffer()))
      else problem = 'Loại tệp này chỉ xem được sau khi tải về.'
    } catch (error) {
      problem = `${_isExcelFile(name) ? 'Lỗi đọc file Excel' : 'Lỗi đọc file'}: ${reasonOf(error)}`
    }
    redraw()
  }
  // Fetches the file itself rather than using what is drawn, so it also works beside an outside
  // viewer and has the rows that the table cuts off.
  const download = async () => {
    try {
      saveFile(name || 'file', await fetchStored(at))
    } catch (error) {
      showToast(`Lỗi tải: ${reasonOf(error)}`, 'error')
    }
  }
  const content = () => {
    if (outside) {
      // The address can have its own ? and &, which unencoded would be taken for parameters of the
      // viewer.
      const address = encodeURIComponent(url)
      const query = outside === 'google' ? `url=${address}&embedded=true` : `src=${address}`
      return html`<iframe
        title=${name}
        class="w-100 border"
        style="height:68vh"
        src="${OFFICE_VIEWERS[outside]}?${query}"
      ></iframe>`
    }
    if (problem) return empty(problem, button('⤓ Tải về máy', download, { look: 'btn btn-primary' }), '⚠️')
    // Compared with undefined because a document without text gives '', which is a result and not
    // a reason to go on showing the skeleton.
    if (words !== undefined)
      return html`<div class="border p-3 k-lines k-scroll" style="max-height:65vh">${words}</div>`
    if (!sheets) return skeleton(_isExcelFile(name) ? 'Đang tải Excel...' : 'Đang tải…')
    const tabs = sheets.map((sheet, i) => ({ key: String(i), label: sheet.name }))
    return html`${
      sheets.length > 1
        ? tabBar(tabs, String(chosen), (key) => {
            chosen = Number(key)
            redraw()
          })
        : nothing
    }${sheets[chosen] ? sheetTable(sheets[chosen]!) : empty('Tệp không có trang tính nào')}`
  }
  // Called from a button that is drawn while `outside` is set, so a file kept from the outside
  // viewers cannot reach them by switching.
  const other = () => (outside === 'google' ? 'microsoft' : 'google')
  openDialog({
    id: 'modalOfficeViewer',
    title: name ? `📄 ${name}` : 'Xem tài liệu',
    size: 'xl',
    guard: false,
    body: () =>
      html`<p class="text-secondary">
          ${
            outside
              ? '💡 Xem tài liệu trong app — nếu không hiện, bấm nút bên cạnh để đổi viewer hoặc tải về máy.'
              : '💡 Xem nhanh (chỉ đọc) — định dạng có thể đơn giản hoá. Tải về để xem đầy đủ.'
          }
          ${
            outside
              ? html`<button
                  type="button"
                  class="btn btn-sm btn-outline-secondary"
                  @click=${() => {
                    outside = other()
                    showToast(`Đang tải bằng ${outside === 'google' ? 'Google' : 'Microsoft'} Viewer...`, 'info')
                    redraw()
                  }}
                >
                  Đổi viewer
                </button>`
              : nothing
          }
        </p>
        ${content()}`,
    buttons: () => html`<button type="button" class="btn btn-outline-secondary" @click=${download}>⤓ Tải về</button>`,
  })
  // With an outside viewer nothing is fetched here until somebody downloads. Otherwise the dialog
  // opens first and shows the skeleton while the file is read.
  if (!outside) void read()
}

/** A stored file as its kind is best seen: PDFs and pictures in a tab of their own, office files in the viewer. */
export function openStoredFile(place: StoredAt, name: string, confidential = false) {
  // With noopener the new tab gets no handle on this page.
  if (!isOfficeFile(name)) return void window.open(safeUrl(place.url), '_blank', 'noopener')
  openOfficeViewer(place, name, confidential)
}

publish({ openOfficeViewer })
