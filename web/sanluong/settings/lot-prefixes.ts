// The letters with which the codes of a team's lots begin.
import { html } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { ask } from '#components/dialog'
import { unitPrefix } from '#records/units'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { markField } from '#components/fields/field-marks'
import { redraw } from '#components/screens'
import { unlessTyped } from '#components/fields/unless-typed'
import { COL } from '#records/garden'
import { doiPrefix } from '#sanluong/core/names'
import { ALLDOIS, DOIS, LOS } from '#sanluong/page'
import { guardEdit } from '#sanluong/rights'
import { thisMoment } from '#utils/dates'
import { db, doc, setDoc } from '#utils/db'
import { publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { unitFault } from './core/unit-rules'

/** `field`: where it was typed; it shows the stored letters again when they stay. */
export async function savePrefix(id: string, typed: string, field?: HTMLInputElement) {
  // Without the right to edit, the call ends here, before anything is asked or written.
  if (!guardEdit()) return
  // An id that is not in DOIS leaves `team` undefined: the id then serves as the name, and there
  // is no object in memory to update after the write.
  const team = DOIS.find((one) => one.id === id)
  // Trimmed and upper-cased before the comparison below, so " va " typed over a stored "VA" is no
  // change and ends without a question or a write.
  const change = { prefix: typed.trim().toUpperCase(), updatedAt: thisMoment().toISOString() }
  const [before, name] = [unitPrefix(team ?? {}), team?.ten_doi || team?.idphongban || id]
  if (change.prefix === before) return
  // The team itself is taken out of the teams handed over for comparison; its former letters go in
  // separately as the third argument.
  const fault = unitFault(
    { prefix: change.prefix },
    ALLDOIS.filter((one) => one.id !== id),
    { prefix: before },
  )
  if (fault) return field ? markField(field, { text: fault }) : notify(fault, 'warning')
  const lots = LOS.filter(({ idphongban }) => idphongban === team?.idphongban).length
  const text = `${lots} lô của đội đang mang mã ${before || '(chưa có)'}…: bản đồ và truy xuất tìm lô của đội theo tiền tố này.`
  const title = `Đổi tiền tố của ${name}: ${before || '—'} → ${change.prefix || '—'}?`
  // A team without lots is saved without a question. On a refusal the stored letters must be put
  // back by hand, because nothing is redrawn on that path and the typed ones would stay in the
  // field.
  if (lots && !(await ask({ title, text, yes: 'Đổi tiền tố', no: 'Giữ như cũ' }))) {
    if (field) field.value = before
    return
  }
  try {
    // With `merge` the other fields of the team's document stay as they are; the prefix and its
    // time are what is written.
    await setDoc(doc(db, COL.doi, id), change, { merge: true })
  } catch (error) {
    return notify(`Lỗi lưu tiền tố: ${reasonOf(error)}`, 'error')
  }
  // Changed in memory after the write has succeeded, so a failed save leaves the old letters there
  // for the next comparison.
  if (team) Object.assign(team, change)
  notify(`Đã lưu tiền tố của ${name}: ${change.prefix || '(trống)'}`, 'success')
  redraw()
}

export function view() {
  const lots = new Map<string | undefined, number>()
  // One pass counts the lots by `idphongban`: three lots of A and one of B give A 3 and B 1. A
  // team without lots has no entry, so its row falls back to 0.
  for (const { idphongban } of LOS) lots.set(idphongban, (lots.get(idphongban) ?? 0) + 1)
  // There is no save button: the `change` event, which comes when the edited field is left, starts
  // the saving. The element goes along so that `savePrefix` can mark a fault in it or restore its
  // text.
  const field = (id: string, name: string, prefix: string) =>
    html`<input
      class="form-control form-control-sm text-uppercase"
      style="max-width:8rem"
      placeholder="vd VA"
      autocomplete="off"
      aria-label="Tiền tố mã lô của ${name}"
      .value=${unlessTyped(prefix)}
      @change=${({ target }: Event) => savePrefix(id, (target as HTMLInputElement).value, target as HTMLInputElement)}
    />`
  return html`<div class="card">
    <div class="k-scroll">
      <table class="table table-hover k-table k-stack m-0">
        <thead>
          <tr>
            <th>Mã đội</th>
            <th>Đội</th>
            <th>Tiền tố mã lô</th>
            <th class="k-num">Số lô</th>
          </tr>
        </thead>
        <tbody id="prefixRows">
          ${
            DOIS.length
              ? repeat(
                  DOIS,
                  ({ id }) => id,
                  ({ id, idphongban, ten_doi }) =>
                    html`<tr>
                      <td class="k-off">${idphongban}</td>
                      <td class="k-whole">${ten_doi}</td>
                      <td data-label="Tiền tố">
                        ${
                          me.may('garden.edit')
                            ? field(id, ten_doi || idphongban, doiPrefix(idphongban))
                            : doiPrefix(idphongban) || '—'
                        }
                      </td>
                      <td class="k-num" data-label="Số lô">${lots.get(idphongban) ?? 0}</td>
                    </tr>`,
                )
              : html`<tr>
                  <td colspan="4">Chưa nạp được danh mục Đội (cansanluong_doi).</td>
                </tr>`
          }
        </tbody>
      </table>
    </div>
  </div>`
}

publish({ renderPrefixRows: redraw, savePrefix })
