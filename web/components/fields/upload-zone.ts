// A place to drop files on or to choose them; what does not fit is refused with a reason.
import { html, nothing } from 'lit-html'
import { showToast } from '#components/toast'

export interface UploadZone {
  /** Gets the files that fit, at least one. */
  pick: (files: File[]) => unknown
  id?: string
  text?: string
  /** Under the text: kinds and sizes. */
  note?: string
  /** As in a file field: `.pdf,image/*`. */
  accept?: string
  multiple?: boolean
  disabled?: boolean
}

export function uploadZone(zone: UploadZone) {
  const { id, accept, multiple = false, disabled, note } = zone
  const text = zone.text ?? (multiple ? '📎 Kéo thả hoặc chọn tệp' : '📎 Kéo thả hoặc chọn một tệp')
  const drag = (over: boolean) => (event: DragEvent) => {
    event.preventDefault()
    ;(event.currentTarget as HTMLElement).classList.toggle('k-over-drop', over && !disabled)
  }
  const drop = (event: DragEvent) => {
    drag(false)(event)
    if (!disabled) take([...(event.dataTransfer?.files ?? [])], zone)
  }
  const chosen = ({ target }: Event) => {
    const field = target as HTMLInputElement
    const files = [...(field.files ?? [])]
    field.value = '' // the same file can be chosen again
    take(files, zone)
  }
  return html`<label class="k-drop" @dragover=${drag(true)} @dragleave=${drag(false)} @drop=${drop}>
    <input
      type="file"
      class="visually-hidden"
      id=${id ?? nothing}
      accept=${accept ?? nothing}
      ?multiple=${multiple}
      ?disabled=${disabled}
      @change=${chosen}
    /><strong>${text}</strong>${note ? html`<span>${note}</span>` : nothing}
  </label>`
}

function take(files: File[], { pick, accept, multiple }: UploadZone) {
  const good = files.filter((file) => isAccepted(file, accept))
  const refused = files.filter((file) => !good.includes(file)).map(({ name }) => `${name}: không đúng loại tệp.`)
  if (!multiple && good.length > 1) refused.push('Chỉ nhận một tệp; đã lấy tệp đầu tiên.')
  if (refused.length) showToast(refused.join('\n'), 'warning')
  if (good.length) void pick(multiple ? good : good.slice(0, 1))
}

/** Dropped files pass by the field's own `accept`. */
export function isAccepted({ name, type }: Pick<File, 'name' | 'type'>, accept = '') {
  const kinds = accept
    .toLowerCase()
    .split(',')
    .map((kind) => kind.trim())
  return (
    !accept ||
    kinds.some((kind) =>
      kind.startsWith('.')
        ? name.toLowerCase().endsWith(kind)
        : kind.endsWith('/*')
          ? type.startsWith(kind.slice(0, -1))
          : type === kind,
    )
  )
}
