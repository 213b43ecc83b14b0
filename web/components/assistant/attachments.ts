// Files that go with a question: photos made small, documents, long pasted text. They wait in `chat.pendingFiles`.
import { html, nothing } from 'lit-html'
import type { SentFile } from '#utils/assistant/protocol'
import { fileToBase64 } from '#utils/server/base64'
import { notify } from '#utils/notify'
import { panel, chat } from './state'

const MOST_FILES = 5
const MOST_BYTES = 8 << 20
/** Of a photo's longer side: writing on a paper form can still be read. */
const MAX_PIXELS = 1568
/** Characters of the input box that a paste may fill. */
const MAX_TYPED = 1000
const pictures = ['image/png', 'image/jpeg', 'image/webp', 'image/gif']
const DOCUMENTS = /\.(pdf|docx|xlsx|csv|txt)$/i

async function smaller(picture: File): Promise<Blob> {
  try {
    const { shrinkPicture } = await import('#utils/offline/evidence')
    return await shrinkPicture(picture, { longest: MAX_PIXELS, quality: 0.88 })
  } catch {
    return picture
  }
}

/** The file as it is sent; undefined, and a message, for one that is not taken. */
async function prepared(file: File): Promise<SentFile | undefined> {
  const isPicture = pictures.includes(file.type)
  const name = file.name || `anh-dan-${Date.now()}.jpg`
  const refuse = (why: string) => {
    notify(why, 'warning')
    return undefined
  }
  if (chat.pendingFiles.length >= MOST_FILES) return refuse(`Mỗi câu hỏi chèn tối đa ${MOST_FILES} tệp.`)
  if (!isPicture && !DOCUMENTS.test(name))
    return refuse(`Chưa đọc được "${name}". Trợ lý nhận ảnh, PDF, Word (.docx), Excel (.xlsx), CSV, TXT.`)
  const content = isPicture ? await smaller(file) : file
  if (chat.pendingFiles.reduce((sum, { co }) => sum + co, content.size) > MOST_BYTES)
    return refuse(`Tổng dung lượng tệp vượt 8 MB. "${name}" chưa được chèn.`)
  return { ten: name, b64: await fileToBase64(content), co: content.size }
}

async function addAll(files: File[]) {
  const { access } = chat
  try {
    for (const file of files) {
      const ready = await prepared(file)
      if (chat.access !== access) return // another person sits here now
      if (!ready) continue
      chat.pendingFiles = [...chat.pendingFiles, ready]
      panel.draw()
    }
  } catch {
    notify('Không đọc được tệp này trên máy — thử lại.', 'error')
  }
}

let before: Promise<void> = Promise.resolve()
/** One after another, also when two batches come at once: each file counts those before it. */
export const themTep = (files: File[]) => (before = before.then(() => addAll(files)))

function choose() {
  const input = document.createElement('input')
  Object.assign(input, { type: 'file', multiple: true, accept: [...pictures, '.pdf,.docx,.xlsx,.csv,.txt'].join() })
  input.addEventListener('change', () => void themTep([...input.files!]))
  input.click()
}

/** The control beside the input box that attaches files. */
export const attachButton = (): unknown =>
  html`<button
    type="button"
    class="btn btn-outline-secondary"
    title="Chèn ảnh, PDF, Word, Excel, CSV, TXT"
    aria-label="Chèn tệp"
    @click=${choose}
  >
    📎
  </button>`

function remove(file: SentFile) {
  chat.pendingFiles = chat.pendingFiles.filter((one) => one !== file)
  panel.draw()
}

/** The waiting files, under the input box. */
export const fileRow = (): unknown =>
  chat.pendingFiles.length
    ? html`<div class="hoiai-tep">
        ${chat.pendingFiles.map(
          (file) =>
            html`<span title=${file.ten}>
              <span>📎 ${file.ten}</span>
              <button type="button" aria-label="Bỏ tệp ${file.ten}" @click=${() => remove(file)}>✕</button>
            </span>`,
        )}
      </div>`
    : nothing

/** Of the input box: long text and pictures become files. */
export function takePasted(event: ClipboardEvent) {
  const { clipboardData, currentTarget } = event
  const text = clipboardData?.getData('text/plain') ?? ''
  const files = [...(clipboardData?.files ?? [])]
  if (text.trim()) {
    if ((currentTarget as HTMLTextAreaElement).value.length + text.length <= MAX_TYPED) return
    event.preventDefault()
    void themTep([new File([text], 'du-lieu-dan.txt', { type: 'text/plain' })])
    notify('Nội dung dán dài nên đã chèn thành tệp.')
  } else if (files.length) {
    event.preventDefault()
    void themTep(files)
  }
}
