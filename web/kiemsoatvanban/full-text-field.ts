// The full text in a document's form: typed, pasted or taken from a file.
import { html, nothing } from 'lit-html'
import { fieldById } from './form-fields'

interface FullText {
  /** Begins the ids of the fields. */
  prefix: 'int' | 'ld'
  stored: string | undefined
  /** The stored text could not be read. */
  unread: boolean
  /** What has become of the chosen file. */
  status: string
  take: (input: HTMLInputElement) => unknown
  count: () => unknown
  /** Beside the file. */
  more?: unknown
}

export const fullTextField = ({ prefix, stored = '', unread, status, take, count, more = nothing }: FullText) =>
  html`<h3 class="h6 mt-4">Nội dung toàn văn</h3>
    ${
      unread
        ? html`<div class="alert alert-warning" role="alert">
            ⚠️ Không tải được nội dung đang lưu. Nếu để trống ô dưới đây, nội dung đó được giữ nguyên.
          </div>`
        : nothing
    }
    <div class="k-bar align-items-center mb-2">
      <input
        class="form-control"
        style="flex:1 1 14rem;width:auto"
        type="file"
        id="${prefix}FileUpload"
        aria-label="Lấy nội dung từ tệp"
        accept=".txt,.doc,.docx,.pdf"
        @change=${({ target }: Event) => take(target as HTMLInputElement)}
      />
      ${more}
    </div>
    <div class="form-text mb-2" id="${prefix}FileStatus" role="status">${status}</div>
    <textarea
      class="form-control"
      id="${prefix}FullText"
      rows="8"
      aria-label="Nội dung toàn văn"
      .defaultValue=${stored}
      @input=${count}
    ></textarea>
    <div class="form-text text-end" id="${prefix}CharCount">
      ${(fieldById(`${prefix}FullText`)?.value ?? stored).length.toLocaleString('vi-VN')} ký tự
    </div>`
