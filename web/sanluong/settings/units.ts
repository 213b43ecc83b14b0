// Production teams and departments with their reception points.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { button } from '#components/button'
import { redraw } from '#components/screens'
import { ALLDOIS, isUnread, TOS, WORKERS } from '#sanluong/page'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { pointLabel } from '#utils/map/reception-points'
import { byText } from '#utils/text'
import { isProductionTeam } from '#records/units'
import { deleteDoi, deleteTo } from './unit-deleting'
import { openDoiForm, openToForm } from './unit-forms'

/**
 * Draws the settings table of units with their reception points and ties its buttons to the forms
 * and deletions. `view` joins the shared arrays ALLDOIS, TOS and WORKERS afresh at every call, so
 * a redraw shows whatever they hold by then. Each unit becomes a block of table rows, one per
 * point, or a single row when it has none. The edit and delete buttons come from one helper, which
 * yields nothing for users without the `garden.edit` right.
 */
const actions = (code: string, name: string, edit: (code: string) => unknown, remove: typeof edit, title: string) =>
  me.may('garden.edit')
    ? html`<button type="button" class="btn btn-link" title="Sửa" aria-label="Sửa ${name}" @click=${() => edit(code)}>
          ✎</button
        ><button
          type="button"
          class="btn btn-link"
          title=${title}
          aria-label="${title} ${name}"
          @click=${() => remove(code)}
        >
          🗑
        </button>`
    : nothing

export function view() {
  // Workers per point id. Those without an `idbophan` are counted under the key undefined.
  const workers = new Map<string | undefined, number>()
  for (const { idbophan } of WORKERS) workers.set(idbophan, (workers.get(idbophan) ?? 0) + 1)
  // The spread copies the shared array first, because `sort` works in place and would reorder
  // ALLDOIS for its other readers. `filter` already returns a new array, so the points need no
  // copy.
  const units = [...ALLDOIS].sort(byText((unit) => unit.ten_doi)).map((unit) => ({
    unit,
    points: TOS.filter(({ idphongban }) => idphongban === unit.idphongban).sort(byText((point) => point.ten_to)),
  }))
  const count = units.reduce((sum, { points }) => sum + points.length, 0)
  // Keeps a list that could not be read apart from one that is really empty, so that neither the
  // count nor the rows claim there are no points.
  const noPoints = isUnread('to', TOS)

  const block = ({ unit, points }: (typeof units)[number]) => {
    const { idphongban: code, ten_doi: name } = unit
    const tag = isProductionTeam(unit) ? nothing : html` <span class="badge text-bg-light border">Phòng ban</span>`
    const change = actions(code, name || code, openDoiForm, deleteDoi, 'Xóa đơn vị')
    // Without this branch a unit that has no points would map to no rows and vanish from the
    // table.
    if (!points.length)
      return html`<tr>
        <td class="k-off">${code}</td>
        <td class="k-whole"><b>${name}</b>${tag}</td>
        <td colspan="2" class="text-secondary">
          ${noPoints ? '— chưa đọc được điểm tiếp nhận —' : isProductionTeam(unit) ? '— chưa có điểm tiếp nhận —' : '— không dùng điểm tiếp nhận —'}
        </td>
        <td></td>
        <td class="text-end">${change}</td>
      </tr>`
    // Only row 0 draws the code and name cells, and their rowspan covers the rest: with 3 points
    // it spans 3, and rows 1 and 2 must leave these cells out or the columns shift.
    return points.map(({ idbophan, ten_to }, row) => {
      const shown = pointLabel(ten_to)
      return html`<tr>
        ${
          row
            ? nothing
            : html`<td rowspan=${points.length} class="align-top k-off">${code}</td>
                <td rowspan=${points.length} class="align-top k-whole"><b>${name}</b>${tag} ${change}</td>`
        }
        <td class="k-off" style="padding-left:.6rem">${idbophan}</td>
        <td>${shown}</td>
        <td class="k-num" data-label=${workers.has(idbophan) ? 'CN' : nothing}>${workers.get(idbophan) ?? nothing}</td>
        <td class="text-end">${actions(idbophan, shown || idbophan, openToForm, deleteTo, 'Xóa điểm tiếp nhận')}</td>
      </tr>`
    })
  }

  return html`<div class="k-bar align-items-center">
      <span id="donviCount" role="status"
        >${!isUnread('doi', ALLDOIS) ? `${units.length} đơn vị · ${noPoints ? '–' : count} điểm tiếp nhận` : nothing}</span
      >
      <div class="k-push d-flex flex-wrap gap-2" ?hidden=${!me.may('garden.edit')}>
        <button type="button" class="btn btn-primary" id="doiAddBtn" @click=${() => openDoiForm(undefined, 'sanxuat')}>
          ➕ Thêm đội sản xuất
        </button>
        ${button('➕ Thêm phòng ban', () => openDoiForm(undefined, 'phongban'))}
        ${button('➕ Thêm điểm tiếp nhận', () => openToForm(), { id: 'toAddBtn' })}
      </div>
    </div>
    <div class="card">
      <div class="k-scroll">
        <table class="table k-table k-stack m-0">
          <thead>
            <tr>
              <th>Mã đơn vị</th>
              <th>Đơn vị</th>
              <th>Mã điểm</th>
              <th>Điểm tiếp nhận</th>
              <th class="k-num">Công nhân</th>
              <th></th>
            </tr>
          </thead>
          <tbody id="donviRows">
            ${
              units.length
                ? repeat(units, ({ unit }) => unit.id, block)
                : html`<tr>
                    <td colspan="6">
                      ${isUnread('doi', ALLDOIS) ? 'Chưa đọc được danh mục đơn vị.' : 'Chưa có đơn vị.'}
                    </td>
                  </tr>`
            }
          </tbody>
        </table>
      </div>
    </div>`
}

publish({ renderDonvi: redraw })
