// The register of outside standards, which everybody looks things up in.
import { html, nothing } from 'lit-html'
import { openDialog } from '#components/dialog'
import { empty, failure, redraw, skeleton } from '#components/screens'
import { filterSearch } from '#components/search-field'
import { subscribeExternalStandards } from '#iso/mirrors'
import { allExternalStandards, failed, loaded, readOnly } from '#iso/page'
import { safeUrl } from '#utils/html'
import { modules, publish } from '#utils/modules'
import { matches } from '#utils/text'
import { deleteExternalStandard, mayKeepStandards, openExternalStandardForm } from './form'

let q = ''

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
  const admin = !!modules.isAdmin && !readOnly()
  const rows = allExternalStandards.filter(({ code, title, org }) => matches(q, code, title, org))
  if (!rows.length) return empty('Không có tiêu chuẩn nào khớp', nothing, '🔍')
  return html`<div class="k-scroll">
    <table class="table k-table tbl k-stack">
      <thead>
        <tr>
          ${['Mã', 'Tên', 'Năm', 'Tổ chức', 'File'].map((head) => html`<th>${head}</th>`)}
          ${admin ? html`<th>Hành động</th>` : nothing}
        </tr>
      </thead>
      <tbody>
        ${rows.map(
          ({ id, code, title, year, org, description, pdfUrl }) =>
            html`<tr>
              <td><b>${code}</b></td>
              <td class="k-wrap">
                ${title}${description ? html`<small class="d-block text-secondary">${description}</small>` : nothing}
              </td>
              <td>${year}</td>
              <td>${org}</td>
              <td>
                ${
                  pdfUrl
                    ? html`<a class="btn btn-link" href=${safeUrl(pdfUrl)} target="_blank" rel="noopener">📄 Xem</a>`
                    : '—'
                }
              </td>
              ${
                admin
                  ? html`<td>
                      <button
                        type="button"
                        class="btn btn-link"
                        aria-label="Sửa ${code}"
                        @click=${() => openExternalStandardForm(id)}
                      >
                        ✏️</button
                      ><button
                        type="button"
                        class="btn btn-link"
                        aria-label="Xoá ${code}"
                        @click=${() => deleteExternalStandard(id)}
                      >
                        🗑️
                      </button>
                    </td>`
                  : nothing
              }
            </tr>`,
        )}
      </tbody>
    </table>
  </div>`
}

export function openExternalStandards() {
  q = ''
  openDialog({
    id: 'modalExternalStandards',
    title: '📖 Tiêu chuẩn ngoài',
    size: 'xl',
    guard: false,
    body: () =>
      html`<div class="k-bar mb-3">
          ${filterSearch('', 'Tìm tiêu chuẩn ngoài', '🔍 Tìm mã, tên…', undefined, (value) => (q = value))}
          ${
            mayKeepStandards()
              ? html`<button type="button" class="btn btn-primary k-push" @click=${() => openExternalStandardForm()}>
                  + Thêm tiêu chuẩn ngoài
                </button>`
              : nothing
          }
        </div>
        ${renderExternalStandardsList()}`,
  })
}

publish({ openExternalStandards, renderExternalStandardsList: redraw })
declare module '#utils/modules' {
  interface Modules {
    openExternalStandards: typeof openExternalStandards
  }
}
