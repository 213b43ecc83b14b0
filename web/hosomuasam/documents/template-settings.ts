// The part of the settings in which an administrator puts files in the place of our Word templates.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { filterSelect } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import { TENDER_DOCUMENTS, APPOINTMENT_DOCUMENTS } from '#hosomuasam/core/document-sets'
import { dayFirst } from '#hosomuasam/core/dates'
import { saveFile } from '#utils/papers/save-file'
import { readOwnTemplates, layKhuon, type OwnTemplate, replaceTemplate, restoreTemplate } from './templates'

/**
 * Appointment documents are listed only if their template key starts with `cd`; the same prefix
 * adds "(chỉ định thầu)" to the label below.
 */
const all = [...TENDER_DOCUMENTS, ...APPOINTMENT_DOCUMENTS.filter(({ template }) => template.startsWith('cd'))]
const names = all.map(({ template, name }) => ({
  value: template,
  label: `${name}${template.startsWith('cd') ? ' (chỉ định thầu)' : ''}`,
}))

/**
 * The key in the select. The buttons read it when they are pressed, not when they were drawn.
 */
let chosen = all[0]!.template
/**
 * A copy for display, empty until the first load; a key without an entry counts as using the
 * built-in template.
 */
let own: Record<string, OwnTemplate> = {}

/**
 * Reads the record again after the work, so the screen shows what is stored. A failure becomes a
 * toast and leaves `own` as it was; it is not thrown on, so callers can't tell. An empty `done`
 * means no toast on success.
 */
async function told(work: () => Promise<unknown>, done: string) {
  try {
    await work()
    own = await readOwnTemplates()
    if (done) showToast(done, 'info')
  } catch (error) {
    console.error(error)
    showToast(`Không đổi được mẫu: ${reasonOf(error)}`, 'error')
  }
  redraw()
}

export const loadTemplateSettings = () => told(readOwnTemplates, '')

/**
 * The key is kept before the first wait, because another document may be chosen during the upload.
 */
async function take(field: HTMLInputElement) {
  const file = field.files?.[0]
  const key = chosen
  // Emptied so that picking the same file again still fires `change`. The file has to be taken out
  // first, since this clears `field.files` too.
  field.value = ''
  if (!file) return
  // Stays empty if the replacement fails, so the warning below comes only after a file was
  // accepted.
  let unknown: string[] = []
  await told(async () => (unknown = await replaceTemplate(key, file)), `Từ nay văn bản này in theo file ${file.name}`)
  if (unknown.length)
    showToast(
      `Gói thầu không có ô ${unknown.map((name) => `[[${name}]]`).join(', ')}: in ra “……” — sửa tên ô trong file`,
      'warning',
    )
}

const outline = 'btn btn-outline-secondary'

/**
 * Downloading goes through `layKhuon`, so it gives the company's file where there is one and the
 * built-in template otherwise. The button to go back is drawn only for a replaced template.
 */
export function templateSettings() {
  const file = own[chosen]
  return html`<h3 class="h5 mt-4">Mẫu văn bản Word</h3>
    <p>
      Muốn đổi lời văn, trình bày của một văn bản: tải mẫu về, sửa bằng Word (giữ các ô [[…]]), rồi thay bằng file đã
      sửa.
    </p>
    <div class="k-bar">
      ${filterSelect('', 'Mẫu văn bản', choices(names, chosen), (value) => (chosen = value))}
      <span>${file ? `Đang dùng file ${file.ten} (${file.boi}, ${dayFirst(file.luc)})` : 'Đang dùng mẫu có sẵn'}</span>
    </div>
    <div class="k-bar mt-2">
      ${busyButton('⬇ Tải mẫu', async () => saveFile(`${chosen}.docx`, await layKhuon(chosen)), { look: outline, busy: 'Đang tải…' })}
      <label class=${outline}
        >Thay bằng file…<input
          type="file"
          class="visually-hidden"
          accept=".docx"
          @change=${(event: Event) => take(event.target as HTMLInputElement)}
      /></label>
      ${
        file
          ? busyButton('Trả về mẫu có sẵn', () => told(() => restoreTemplate(chosen), 'Đã trả về mẫu có sẵn'), {
              look: outline,
            })
          : nothing
      }
    </div>`
}
