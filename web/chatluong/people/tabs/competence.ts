// What each position asks of who holds it.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { openDialog } from '#components/dialog'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import type { PositionRequirements, Requirements } from '#records/laboratory-people'
import { REQUIREMENTS } from '#chatluong/people/core/competence'
import { myId, orTell, requirements } from '#chatluong/people/people-books'
import { offerPeople, QlclHR } from '#chatluong/people/people-module'
import { copyOf } from '#chatluong/register-frame/register-book'
import { formDraft, registerFields } from '#chatluong/register-frame/register-form'
import { oldCopy } from '#chatluong/register-frame/register-list'
import { me } from '#utils/me'

/**
 * A record without `requirements` still gets its row: `texts?.[key]` is then undefined and the
 * cell stays empty. `nothing` makes lit leave out `data-label`, so an empty cell carries no label.
 * The edit button is drawn only for who may approve.
 */
const row = ({ positionKey, positionLabel, order, requirements: texts }: PositionRequirements) =>
  html`<tr>
    <td>${order}</td>
    <td><b>${positionLabel}</b></td>
    ${REQUIREMENTS.map(([key, label]) => html`<td class="k-wrap" data-label=${texts?.[key] ? label : nothing}><div class="k-lines">${texts?.[key]}</div></td>`)}
    <td>
      ${
        me.may('laboratory.canApprove')
          ? html`<button
              type="button"
              class="btn btn-link p-1"
              aria-label="Sửa yêu cầu: ${positionLabel}"
              title="Sửa"
              @click=${() => openCompetenceReq(positionKey)}
            >
              ✏️
            </button>`
          : ''
      }
    </td>
  </tr>`

/**
 * The rows are spread into a new array before sorting, because `sort` would otherwise reorder the
 * book's own list. A missing `order` counts as 0: orders 2, none, 1 are drawn as none, 1, 2.
 */
export const view = () =>
  html`<div class="k-bar align-items-center mb-2">
      <h2 class="h5 m-0">📑 YÊU CẦU VỀ NĂNG LỰC (Phụ lục 4 - TT-QLCL-20/01/1)</h2>
      <div class="k-push d-flex gap-2">
        <button type="button" class="btn btn-outline-secondary" @click=${() => QlclHR.printPL4()}>🖨 In PL4</button>
        ${busyButton('📥 Excel', () => QlclHR.exportPL4Excel(), { look: 'btn btn-outline-secondary', busy: 'Đang xuất…' })}
      </div>
    </div>
    ${oldCopy(requirements)}
    <div class="card k-scroll">
      <table class="table k-table k-stack mb-0">
        <thead>
          <tr>
            <th>STT</th>
            <th>Chức danh</th>
            ${REQUIREMENTS.map(([, label]) => html`<th>${label}</th>`)}
            <th>Sửa</th>
          </tr>
        </thead>
        <tbody>
          ${
            requirements.rows.length
              ? [...requirements.rows].sort((a, b) => (a.order || 0) - (b.order || 0)).map(row)
              : html`<tr>
                  <td colspan="8" class="p-3">Chưa có dữ liệu</td>
                </tr>`
          }
        </tbody>
      </table>
    </div>
    <p class="small text-secondary mt-2">
      ℹ️
      ${
        me.may('laboratory.canApprove')
          ? 'Bạn có quyền chỉnh sửa yêu cầu (canApprove).'
          : 'Chỉ user có quyền Phê Duyệt mới chỉnh sửa được.'
      }
    </p>`

function openCompetenceReq(positionKey: string) {
  // The right is asked for here as well as in `row`, since `offerPeople` hands this function to
  // callers that never saw the button.
  if (!me.may('laboratory.canApprove')) return showToast('Cần quyền Phê Duyệt để sửa yêu cầu năng lực', 'error')
  const stored = requirements.rows.find((one) => one.positionKey === positionKey)
  if (!stored) return
  // `before` stays as it was read. The form works on `texts`, and the save needs both the old and
  // the new state.
  const before = copyOf(stored)
  // Each key starts as '' and a stored text then replaces it, so a requirement the record lacks
  // can still be typed and trimmed. The order of the two spreads matters: reversed, the blanks
  // would wipe the stored texts.
  const texts = {
    ...(Object.fromEntries(REQUIREMENTS.map(([key]) => [key, ''])) as unknown as Requirements),
    ...before.requirements,
  }
  // The save reads `texts` again, so the draft must hold this very object and not a copy.
  const fields = formDraft('hrReq', texts)
  openDialog({
    id: 'competenceReqModal',
    title: stored.positionLabel,
    size: 'lg',
    // Field names are the keys of `REQUIREMENTS`, the same ones that `texts` was filled with.
    body: () =>
      registerFields(
        fields,
        REQUIREMENTS.map(([name, label]) => ({ name, label, kind: 'area', width: 'full' })),
      ),
    save: {
      label: '💾 Lưu',
      run: orTell(async () => {
        // Goes over all of `texts`, so a stored key outside `REQUIREMENTS` is kept too. A text of
        // blanks alone becomes ''.
        const trimmed = Object.fromEntries(Object.entries(texts).map(([key, text]) => [key, text.trim()]))
        // Spreading `before` carries along the fields this dialog doesn't show, such as the order
        // and the label.
        const next = { ...before, requirements: trimmed as unknown as Requirements, updatedBy: myId() }
        // If this rejects, neither the success toast nor the redraw below is reached.
        await requirements.save(next, before)
        showToast('Đã cập nhật yêu cầu năng lực', 'success')
        redraw()
      }),
    },
  })
}

offerPeople({ openCompetenceReq })
/**
 * Adds the function to the `People` interface for the type checker only; the call above is what
 * offers it at run time.
 */
declare module '#chatluong/people/people-module' {
  interface People {
    openCompetenceReq: typeof openCompetenceReq
  }
}
