// The dialog that reports a new alert.
import { html, nothing } from 'lit-html'
import { openFieldForm } from '#components/forms/field-form'
import { redraw } from '#components/screens'
import { searchSelect } from '#components/fields/select'
import { alertPhoto, SanluongAlerts } from './alerts'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { doiName, doiPrefix } from '#sanluong/core/names'
import { plantingYear } from '#sanluong/lots/core/lot-entries'
import { LOS } from '#sanluong/page'
import { scopeTest } from '#sanluong/rights'
import { publish } from '#utils/modules'
import type { Picture } from '#utils/offline/outbox'
import { byText } from '#utils/text'
import { switchTab } from '#sanluong/frame'

/**
 * An empty code falls back to the id as well, not just a missing one. The preselected lot, the
 * options and the lookup at saving all go through this, so their values can be compared directly.
 */
const codeOf = ({ idvc_danhmuc_lo, id }: (typeof LOS)[number]) => idvc_danhmuc_lo || id

export function openAlertForm(lotCode = '') {
  const key = lotKeyOf(lotCode)
  // Both sides are compared as keys, not as written. An empty key matches no lot, and an unknown
  // code leaves the field open for the person to choose.
  const found = key ? LOS.find((lot) => lotKeyOf(codeOf(lot)) === key) : undefined
  const form = { lot: found ? codeOf(found) : '', type: '', note: '', photo: undefined as Picture | undefined }
  /** A picture is made small before it is kept. */
  let shrinking: Promise<unknown> | undefined
  // "1.3" is a lot in each team: the person's own comes first.
  const isOwn = scopeTest()
  const byCode = byText(codeOf)
  // Sorts a copy, since LOS is shared with other modules. If other is an own lot and one is not,
  // the difference is 1 - 0 = 1 and other comes first; if both are alike it is 0 and the code
  // decides.
  const sorted = [...LOS].sort((one, other) => Number(isOwn(other)) - Number(isOwn(one)) || byCode(one, other))
  const lots = sorted.map((one) => {
    const text = `${codeOf(one)} — ${one.ten_lo ?? ''}`
    // As the map and the statements write it: "VA-1.1-2014".
    const onMap = [doiPrefix(one.idphongban), one.ten_lo, plantingYear(one)].join('-')
    return { value: codeOf(one), text, searchText: `${text} ${onMap}` }
  })

  function choose({ target }: Event) {
    const file = (target as HTMLInputElement).files?.[0]
    // The earlier photo goes at once, so it cannot be sent in place of the new one while that is
    // still being made small.
    form.photo = undefined
    // Choosing no file leaves shrinking undefined, and the alert goes without a photo. The promise
    // is kept because saveAlert() waits for it; if the picture cannot be prepared, saving fails
    // there.
    shrinking = file && alertPhoto(form.lot, file).then((photo) => (form.photo = photo))
    // Draws the line that says the photo is ready, which body shows only once form.photo is set.
    void shrinking?.then(redraw)
  }

  async function saveAlert() {
    const { lot, type, note } = form
    if (!lot) throw new Error('Chọn lô')
    if (!type) throw new Error('Chọn loại cảnh báo')
    // form.photo is filled only when this is done. Without the wait, somebody who saves quickly
    // would send the alert without the chosen picture.
    await shrinking
    // Looked up again because the lot may have been changed since the form opened. Name, team and
    // the ids of those in charge are taken from this record, with fallbacks if it is not found.
    const known = LOS.find((one) => codeOf(one) === lot)
    try {
      await SanluongAlerts.create({
        lotId: lot,
        lotName: known?.ten_lo || lot,
        team: doiName(known?.idphongban),
        doiId: known?.idphongban ?? '',
        toId: known?.idbophan ?? '',
        type,
        note: note.trim(),
        photo: form.photo,
      })
    } catch (error) {
      // Thrown on, with the cause kept, so that the switch to the alert tab happens only after the
      // alert has been accepted.
      throw new Error(`Lỗi gửi cảnh báo: ${(error as Error).message}`, { cause: error })
    }
    void switchTab('alert')
  }

  // The name is fixed when the form opens and keeps the lot it was opened for, even if another is
  // chosen later: opened without a lot it is "canhbao/".
  const typed = {
    name: `canhbao/${form.lot}`,
    // Hands out a copy, so later typing does not alter a state that was read earlier. restore
    // writes into the same form object, because body and saveAlert() hold on to that one.
    read: () => ({ ...form }),
    restore: (state: typeof form) => Object.assign(form, state),
  }
  openFieldForm(typed, {
    id: 'alertOv',
    title: '⚠️ Báo cảnh báo vườn cây',
    save: { id: 'alSaveBtn', label: '📤 Gửi cảnh báo', busy: 'Đang gửi…', run: saveAlert },
    body: (dialog) =>
      html`<div class="d-grid gap-3">
        <div>
          <label class="form-label k-req" for="al_lo">Lô</label>
          ${searchSelect({
            id: 'al_lo',
            placeholder: '— Chọn lô —',
            items: lots,
            value: form.lot,
            choose: (value: string) => {
              form.lot = value
              dialog.changed = true
            },
          })}
        </div>
        <fieldset>
          <legend class="form-label fs-6 k-req">Loại cảnh báo</legend>
          <div class="d-flex flex-wrap gap-2" id="al_types">
            ${SanluongAlerts.types().map(
              ({ k, i, n }) =>
                html`<button
                  type="button"
                  class=${k === form.type ? 'btn btn-primary al-type-btn sel' : 'btn btn-outline-secondary al-type-btn'}
                  aria-pressed=${k === form.type}
                  @click=${() => {
                    form.type = k
                    dialog.changed = true
                    redraw()
                  }}
                >
                  ${i} ${n}
                </button>`,
            )}
          </div>
        </fieldset>
        <div>
          <label class="form-label" for="al_note">Mô tả</label>
          <textarea
            class="form-control"
            id="al_note"
            rows="3"
            .value=${form.note}
            @input=${({ target }: Event) => (form.note = (target as HTMLTextAreaElement).value)}
          ></textarea>
        </div>
        <div>
          <label class="form-label" for="al_img">Ảnh</label>
          <input class="form-control" type="file" accept="image/*" id="al_img" @change=${choose} />
          ${form.photo ? html`<small class="text-success">✓ Đã có ảnh, sẽ gửi cùng cảnh báo.</small>` : nothing}
        </div>
      </div>`,
  })
}

publish({ openAlertForm })
