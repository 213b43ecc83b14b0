// The documents in force as a table, grouped by folder or by the first letters of their codes.
import { html, nothing } from 'lit-html'
import { unroll } from '#components/tables/unroll'
import { renderLevelBadge, statusBadge } from '#iso/badges'
import { TYPE_LABELS } from '#iso/constants'
import { openEditDoc } from '#iso/editor/editor'
import { getDeptName, getDocLevel } from '#iso/names'
import { isIsoAdmin } from '#iso/page'
import type { IsoDocument } from '#records/iso-documents'
import { openDocDetail } from '#iso/operations'
import { showDay } from '#utils/dates'
import { safeUrl } from '#utils/html'
import { byText } from '#utils/text'
import { codePrefix, prefixName } from './core/folders'
import { folderOf, pathOf } from './folders'

const more = unroll()

/**
 * The first letter of the key tells the kind of group, and the sorting in `grouped` reads it. A
 * folder wins over the code: the letters of the code count only where `folderOf` finds no folder
 * for the id.
 */
export function documentGroupLabel({ folderId, docCode }: IsoDocument) {
  const folder = folderOf(folderId)
  if (folder) return { key: `f:${folder.id}`, label: pathOf(folder.id), icon: '📂' }
  const prefix = codePrefix(docCode)
  if (prefix) return { key: `p:${prefix}`, label: prefixName(prefix), icon: '🗂️' }
  return { key: 'x', label: 'Khác', icon: '📄' }
}

type Group = ReturnType<typeof documentGroupLabel> & { docs: IsoDocument[] }
/** Of documents in the order of their codes. Folders first, then the letters of the codes, what has neither last. */
export function grouped(docs: readonly IsoDocument[]): Group[] {
  const groups = new Map<string, Group>()
  for (const doc of docs) {
    const group = documentGroupLabel(doc)
    // The first document of a key starts its group and later ones are added to it, so the
    // documents of a group keep the order in which they came.
    const known = groups.get(group.key)
    if (known) known.docs.push(doc)
    else groups.set(group.key, { ...group, docs: [doc] })
  }
  // The place of the key's first letter in 'fpx' stands before the label, so the texts compared
  // begin with 0 for folders, 1 for code letters and 2 for the rest. A folder labelled "Z" ("0 Z")
  // thus still comes before a prefix labelled "A" ("1 A").
  return [...groups.values()].sort(byText(({ key, label }) => `${'fpx'.indexOf(key[0]!)} ${label}`))
}

/**
 * Without an address it is a grey badge that cannot be clicked. The space at the end keeps two
 * neighbouring pills apart.
 */
const pill = (text: string, url: string | null | undefined) =>
  url
    ? html`<a class="badge text-bg-light border" href=${safeUrl(url)} target="_blank" rel="noopener">${text}</a> `
    : html`<span class="badge text-secondary">${text}</span> `

function row(doc: IsoDocument, showLevel: boolean) {
  const { id, docCode, title, department, type = '', currentVersion, pdfUrl, softUrl, softFileType } = doc
  const open = (event: Event) => {
    // The whole row opens the document, but links and the cells marked `data-apart` have work of
    // their own. Without this test the edit button would open the details as well as the editor.
    if ((event.target as Element).closest('a, [data-apart]')) return
    void openDocDetail(id)
  }
  // Enter counts only while the row itself has the focus. The key event also rises from links and
  // buttons inside the row, where Enter already does something else.
  return html`<tr
    style="cursor:pointer"
    tabindex="0"
    @click=${open}
    @keydown=${(event: KeyboardEvent) => event.key === 'Enter' && event.target === event.currentTarget && open(event)}
  >
    ${showLevel ? html`<td>${renderLevelBadge(getDocLevel(doc))}</td>` : nothing}
    <td><b>${docCode}</b></td>
    <td class="k-wrap" data-label="">
      <div class="w-100">${title}<br /><small class="text-secondary">${getDeptName(department)}</small></div>
    </td>
    <td>${TYPE_LABELS[type] ?? type}</td>
    <td>${currentVersion || '0'}</td>
    <td>${showDay(doc.effectiveDate)}</td>
    <td>${statusBadge(doc.status)}</td>
    <td data-apart>
      ${pill(pdfUrl ? '📄 PDF' : '📄 —', pdfUrl)}${pill(softUrl ? `📝 ${(softFileType || 'soft').toUpperCase()}` : '📝 —', softUrl)}
    </td>
    ${
      isIsoAdmin()
        ? html`<td data-apart data-label="">
            <button
              type="button"
              class="btn btn-link"
              title="Sửa tài liệu"
              aria-label="Sửa ${docCode}"
              @click=${() => openEditDoc(id)}
            >
              ✏️
            </button>
          </td>`
        : nothing
    }
  </tr>`
}

/**
 * The heads must follow the same conditions as the cells in `row`: one more for the level, one
 * more for administrators. Their number is also the width of the group lines, from 7 up to 9
 * columns.
 */
export function tableView(docs: readonly IsoDocument[], showLevel: boolean) {
  const heads = ['Mã', 'Tên tài liệu', 'Loại', 'Lần SX', 'Ban hành', 'Trạng thái', 'Tệp']
  if (showLevel) heads.unshift('Cấp')
  if (isIsoAdmin()) heads.push('')
  // One flat list, each group followed by its documents, so that `more` gets the lines of all
  // groups as one run. `line` tells the two kinds apart by the `docs` field, which it looks for
  // only on groups.
  const lines = grouped(docs).flatMap((group): (Group | IsoDocument)[] => [group, ...group.docs])
  const line = (one: Group | IsoDocument) =>
    'docs' in one
      ? html`<tr class="table-light">
          <th class="flex-fill border-0" colspan=${heads.length} scope="rowgroup">
            ${one.icon} ${one.label} (${one.docs.length})
          </th>
        </tr>`
      : row(one, showLevel)
  return html`<div class="k-scroll">
    <table class="table table-hover k-table k-stack tbl">
      <thead>
        <tr>
          ${heads.map((head) => html`<th>${head}</th>`)}
        </tr>
      </thead>
      <tbody>
        ${more(lines, heads.length, line)}
      </tbody>
    </table>
  </div>`
}
