// Reads a document's PDF for what it cites, and offers that for the form.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { openDialog } from '#components/dialog'
import { showToast } from '#components/toast'
import { citedIn, type Cited } from '#iso/core/standards'
import { citableDocuments } from '#iso/documents/core/revision'
import { quickAddExternalStandard } from '#iso/operations'
import { allExternalStandards, allDocs, docOf, isOwner } from '#iso/page'
import { pageTexts } from '#utils/papers/pdf-reading'

export interface Citing {
  relatedDocs: string[]
  clauses: string[]
}

/** What the PDF cites beyond what the form holds; outside standards only for who can enter them into their register. */
export async function readCited(pdf: Blob, own: string, { relatedDocs, clauses }: Citing): Promise<Cited> {
  const others = citableDocuments(allDocs, own).filter(({ status }) => status === 'active')
  const found = citedIn((await pageTexts(pdf)).join('\n'), others)
  const known = new Set(allExternalStandards.map(({ code }) => code))
  return {
    documents: found.documents.filter((id) => !relatedDocs.includes(id)),
    clauses: found.clauses.filter((clause) => !clauses.includes(clause)),
    standards: isOwner() ? found.standards.filter((code) => !known.has(code)) : [],
  }
}

/** Everything is ticked at first; what stays ticked goes to `apply`. */
export function offerCited({ documents, clauses, standards }: Cited, apply: (chosen: Citing) => void) {
  const left = new Set([...documents, ...clauses])
  const row = (value: string, text: string, look: string) =>
    html`<label class="form-check">
      <input
        class="form-check-input ${look}"
        type="checkbox"
        checked
        data-id=${look === 'autoExtractDoc' ? value : nothing}
        data-clause=${look === 'autoExtractClause' ? value : nothing}
        @change=${({ target }: Event) => ((target as HTMLInputElement).checked ? left.add(value) : left.delete(value))}
      />
      <span class="form-check-label">${text}</span>
    </label>`
  const dialog = openDialog({
    id: 'modalAutoExtract',
    title: '🔍 Tìm thấy trong PDF',
    guard: false,
    body: () =>
      html`${
        documents.length
          ? html`<h3 class="h6">Tài liệu được trích dẫn</h3>
              ${documents.map((id) => row(id, `${docOf(id)?.docCode} — ${docOf(id)?.title}`, 'autoExtractDoc'))}`
          : nothing
      }
      ${
        clauses.length
          ? html`<h3 class="h6 mt-3">Điều khoản ISO</h3>
              ${clauses.map((clause) => row(clause, clause, 'autoExtractClause'))}`
          : nothing
      }
      ${
        standards.length
          ? html`<h3 class="h6 mt-3">Tiêu chuẩn bên ngoài chưa đăng ký</h3>
              ${standards.map((code) =>
                button(
                  html`➕ ${code}`,
                  () => {
                    dialog.close()
                    void quickAddExternalStandard(code)
                  },
                  { look: 'btn btn-outline-secondary btn-sm me-1 mb-1' },
                ),
              )}`
          : nothing
      }`,
    save: {
      label: 'Áp dụng',
      run: () => {
        const chosen = {
          relatedDocs: documents.filter((id) => left.has(id)),
          clauses: clauses.filter((clause) => left.has(clause)),
        }
        apply(chosen)
        showToast(
          `✅ Đã áp dụng: ${chosen.relatedDocs.length} liên kết, ${chosen.clauses.length} điều khoản`,
          'success',
        )
      },
    },
  })
}
