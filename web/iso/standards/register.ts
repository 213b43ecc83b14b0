// The register of outside standards, which everybody looks things up in.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { openDialog } from '#components/dialog'
import { table } from '#components/tables/plain-table'
import { empty, failure, redraw, skeleton } from '#components/screens'
import { filterSearch } from '#components/fields/search-field'
import { subscribeExternalStandards } from '#iso/mirrors'
import { allExternalStandards, failed, loaded, isIsoAdmin } from '#iso/page'
import { safeUrl } from '#utils/html'
import { publish } from '#utils/modules'
import { matchesQuery } from '#utils/text'
import { deleteExternalStandard, mayKeepStandards, openExternalStandardForm } from './form'

/**
 * Shared by the search field, which sets it, and the list, which filters by it. It outlives the
 * dialog, so opening has to reset it.
 */
let q = ''

/**
 * The order of the checks matters. Failure and loading show only while there are no entries, so a
 * list that is already there stays visible when a later load fails. The register is called empty
 * only after it has loaded.
 */
function renderExternalStandardsList() {
  if (failed.has('standards') && !allExternalStandards.length)
    return failure(
      'Không tải được danh mục tiêu chuẩn ngoài.',
      'Kiểm tra mạng rồi thử lại.',
      subscribeExternalStandards,
    )
  if (!loaded.has('standards') && !allExternalStandards.length) return skeleton()
  if (!allExternalStandards.length)
    return empty(
      'Chưa có tiêu chuẩn ngoài nào',
      mayKeepStandards() ? 'Bấm "+ Thêm tiêu chuẩn ngoài" để nhập TCVN/ISO/ASTM bạn dùng.' : nothing,
      '📖',
    )
  const admin = isIsoAdmin()
  // Searches code, title and issuer. A word that occurs only in the description finds nothing.
  const rows = allExternalStandards.filter(({ code, title, org }) => matchesQuery(q, code, title, org))
  // Told apart from the empty register above: here there are entries, but the search leaves none.
  if (!rows.length) return empty('Không có tiêu chuẩn nào khớp', nothing, '🔍')
  return table({
    columns: [
      { label: 'Mã', show: ({ code }) => html`<b>${code}</b>` },
      {
        label: 'Tên',
        show: ({ title, description }) =>
          html`${title}${description ? html`<small class="d-block text-secondary">${description}</small>` : nothing}`,
        long: true,
      },
      { label: 'Năm', show: ({ year }) => year },
      { label: 'Tổ chức', show: ({ org }) => org },
      {
        label: 'File',
        show: ({ pdfUrl }) =>
          pdfUrl
            ? html`<a class="btn btn-link" href=${safeUrl(pdfUrl)} target="_blank" rel="noopener">📄 Xem</a>`
            : '—',
      },
      admin && {
        label: 'Hành động',
        // The buttons pass only the id. Form and deletion look the entry up themselves and check
        // the rights again. For everyone but administrators `admin &&` leaves false in place of
        // this column.
        show: ({ id, code }) =>
          html`<button
              type="button"
              class="btn btn-link"
              title="Sửa"
              aria-label="Sửa ${code}"
              @click=${() => openExternalStandardForm(id)}
            >
              ✏️</button
            ><button
              type="button"
              class="btn btn-link"
              title="Xoá"
              aria-label="Xoá ${code}"
              @click=${() => deleteExternalStandard(id)}
            >
              🗑️
            </button>`,
      },
    ],
    rows,
    stack: true,
  })
}

export function openExternalStandards() {
  // Has to come before the dialog draws, or the last search would still filter the list while the
  // new search field starts empty.
  q = ''
  openDialog({
    id: 'modalExternalStandards',
    title: '📖 Tiêu chuẩn ngoài',
    size: 'xl',
    guard: false,
    // Builds the list anew at each drawing, so a changed `q` takes effect with the next one.
    body: () =>
      html`<div class="k-bar mb-3">
          ${filterSearch('', 'Tìm tiêu chuẩn ngoài', '🔍 Tìm mã, tên…', undefined, (value) => (q = value))}
          ${
            mayKeepStandards()
              ? button('+ Thêm tiêu chuẩn ngoài', () => openExternalStandardForm(), { look: 'btn btn-primary k-push' })
              : nothing
          }
        </div>
        ${renderExternalStandardsList()}`,
  })
}

// Under the name `renderExternalStandardsList` other modules get `redraw`, not the function above:
// calling it refreshes what is on the screen and returns no list.
publish({ openExternalStandards, renderExternalStandardsList: redraw })
