// Prints a form of the workbook on the paper that it replaces, or makes a spreadsheet of the very same form.
import { html, nothing, render } from 'lit-html'
import { reasonOf } from '#utils/reason'
import { printInWindow } from '#components/print/print-window'
import { showToast } from '#components/toast'
import { DONG_CTY, DONG_NM, MA_TT } from '#sanxuat/lytam/specification'
import { addToWorkbook } from '#sanxuat/lytam/workbook'
import { newWorkbook, saveWorkbook } from '#utils/papers/excel'
import { escapeHtml } from '#utils/html'
import { PRINT_STYLES } from '#utils/papers/printed-sheets'
import { addForm, formFileName, linesOf } from './spreadsheet'

/**
 * Shared by all forms: nextIntoSpreadsheet sets it, and printForm or the timer sets it back.
 */
let mode: 'in' | 'excel' = 'in'
let lapse: ReturnType<typeof setTimeout> | undefined

/** The next form that is printed becomes a spreadsheet, unless none comes. */
export function nextIntoSpreadsheet() {
  mode = 'excel'
  // Each call starts the three seconds anew. Otherwise a second call after two seconds would lose
  // its mode one second later, when the first timer fires.
  clearTimeout(lapse)
  // A form may be refused before it gets to printForm, for instance while the day is still
  // loading; without the lapse a much later print would turn into a spreadsheet.
  lapse = setTimeout(() => (mode = 'in'), 3000)
}

/**
 * The classes r, c and b are those that printTable puts on its cells and last row, so a change of
 * name concerns both places.
 */
const style = (portrait: boolean) => `
  @page { size: A4 ${portrait ? 'portrait' : 'landscape'}; margin: 10mm; } ${PRINT_STYLES}
  body { margin: 0; font: 12px "Times New Roman", "Liberation Serif", serif; color: #000; }
  header, footer { display: flex; justify-content: space-between; gap: 8px; }
  header > :last-child { text-align: right; }
  h1 { margin: 10px 0 2px; font-size: 16px; text-align: center; }
  .sub { margin: 0 0 8px; text-align: center; }
  table { width: 100%; margin: 0 0 8px; border-collapse: collapse; }
  th, td { padding: 2px 4px; border: 1px solid #000; font-size: 11.5px; }
  th { text-align: center; }
  .r { text-align: right; } .c { text-align: center; } .b, .b td { font-weight: bold; }
  .text { margin: 0 0 8px; line-height: 1.5; } .line { margin: 6px 0 3px; break-after: avoid; }
  .sides { display: flex; justify-content: space-between; } .write td { height: 20px; }
  .box { min-height: 44px; margin: 0 0 8px; padding: 3px 5px; border: 1px solid #000; } .note { margin: 4px 0; font-size: 11px; }
  footer { margin-top: 14px; }
  footer > * { flex: 1; height: 26mm; font-weight: bold; text-align: center; }`

/**
 * A form: subtitle and body are templates; the body's parts are tables (`printTable`) and blocks of text. Each caption is
 * a place for a signature, an empty one stays blank. Lying paper unless `portrait`.
 */
export async function printForm(
  form: string,
  title: string,
  subtitle: unknown,
  body: unknown,
  captions: readonly string[] | null = null,
  portrait = false,
) {
  // Stays outside the document; it is filled at once by render, and both outputs are taken from
  // it, which keeps paper and spreadsheet alike.
  const page = document.createElement('div')
  render(
    html`<header>
        <div>${DONG_CTY}<br /><b>${DONG_NM}</b></div>
        <div>${form}<br />${MA_TT}</div>
      </header>
      <h1>${title}</h1>
      <p class="sub">${subtitle}</p>
      <main>${body}</main>
      ${captions ? html`<footer>${captions.map((caption) => html`<div>${caption}</div>`)}</footer>` : nothing}`,
    page,
  )
  if (mode === 'excel') {
    // Reset before the first await, so that a form printed while the spreadsheet is still being
    // made goes to the printer.
    mode = 'in'
    clearTimeout(lapse)
    const under = linesOf(page.querySelector('.sub')!).join(' ')
    await saveSpreadsheet(form, title, under, page.querySelector('main')!, captions ?? [])
    return
  }
  // lit-html leaves comments as markers in what it renders; the printed page has no use for them.
  const markup = page.innerHTML.replace(/<!--.*?-->/g, '')
  // The title goes into this text as a plain string and must be escaped here, whereas innerHTML
  // already returns its texts escaped.
  const opened = printInWindow(`<!doctype html><html lang="vi"><head><meta charset="utf-8">
<title>${escapeHtml(title)}</title><style>${style(portrait)}</style></head><body>${markup}</body></html>`)
  if (!opened) showToast('Trình duyệt chặn cửa sổ in — cho phép popup rồi thử lại', 'error')
}

async function saveSpreadsheet(
  form: string,
  title: string,
  subtitle: string,
  body: Element,
  captions: readonly string[],
) {
  // A failed load is logged and leaves book undefined, so it gets its own message, apart from
  // errors while the form is being written.
  const book = await newWorkbook().catch((error: unknown) => console.error('[LyTam] Excel', error))
  if (!book) return showToast('Chưa nạp xong thư viện Excel — thử lại sau vài giây', 'error')
  try {
    const file = formFileName(title, subtitle)
    addForm(book, { form, title, subtitle, captions }, body)
    await saveWorkbook(book, file)
    // Said after saveWorkbook has resolved; an error in naming, filling or saving ends in the
    // catch instead.
    showToast(`Đã tải ${file}`, 'success')
  } catch (error) {
    console.error('[LyTam] Excel', error)
    showToast(`Lỗi xuất Excel: ${reasonOf(error)}`, 'error')
  }
}

addToWorkbook({ _in: printForm, _cheDoExcel: nextIntoSpreadsheet })
