// The documents that one cites: a choice that adds them, and a chip for each.
import { html } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { redraw } from '#components/screens'
import { searchSelect, type SelectItem } from '#components/fields/select'
import { showToast } from '#components/toast'
import { citableDocuments } from '#iso/documents/core/revision'
import { allDocs, docOf } from '#iso/page'
import { byText } from '#utils/text'

const offered = new Set(['active', 'review', 'approved', 'draft'])
const nameOf = ({ docCode = '', title = '' }) => `${docCode} — ${title}`

let kept: { key: string; items: SelectItem[] } | undefined
/** The same list again while nothing has changed: a new one is folded anew for the search. */
function items(chosen: readonly string[], own: string) {
  const key = [own, allDocs.length, ...chosen].join()
  if (kept?.key !== key) kept = { key, items: relatedItems(chosen, own) }
  return kept.items
}

function relatedItems(chosen: readonly string[], own: string): SelectItem[] {
  return citableDocuments(allDocs, own)
    .filter(({ id, status = '' }) => !chosen.includes(id) && offered.has(status))
    .sort(byText(({ docCode = '' }) => docCode))
    .map((doc) => ({ value: doc.id, text: nameOf(doc) }))
}

/** `chosen` is the form's own list; `own` the document itself, which does not cite itself. */
export function relatedDocuments(chosen: string[], own: string, changed: () => void) {
  const add = (id: string) => {
    if (!id) return
    if (chosen.includes(id)) showToast('Tài liệu này đã có trong danh sách', 'info')
    else chosen.push(id)
    changed()
    redraw()
  }
  const remove = (id: string) => {
    chosen.splice(chosen.indexOf(id), 1)
    changed()
    redraw()
  }
  return html`${searchSelect({
      id: 'relatedDocsPicker',
      items: items(chosen, own),
      value: '',
      choose: add,
      placeholder: '— Chọn tài liệu để thêm —',
    })}
    <div class="d-flex flex-wrap gap-1 mt-2" id="relatedDocsChips">
      ${
        chosen.length
          ? repeat(
              chosen,
              (id) => id,
              (id) =>
                html`<span class="badge text-bg-light border d-inline-flex align-items-center text-wrap text-start">
                  ${docOf(id) ? nameOf(docOf(id)!) : id}
                  <button
                    type="button"
                    class="btn-close ms-1"
                    title="Xoá"
                    aria-label="Xoá ${docOf(id)?.docCode ?? id}"
                    @click=${() => remove(id)}
                  ></button>
                </span>`,
            )
          : html`<span class="text-secondary">Chưa thêm tài liệu nào</span>`
      }
    </div>`
}
