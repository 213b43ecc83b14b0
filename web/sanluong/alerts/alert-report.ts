// The dialog that reports a new alert.
import { html } from 'lit-html'
import { openDialog } from '#components/dialog'
import { redraw } from '#components/screens'
import { searchSelect } from '#components/select'
import { SanluongAlerts } from './alerts'
import { _loKeyOf } from '#sanluong/core/lot-key'
import { doiName, doiPrefix } from '#sanluong/core/names'
import { plantingYear } from '#sanluong/lots/core/lot-entries'
import { LOS } from '#sanluong/page'
import { publish } from '#utils/modules'
import { byText } from '#utils/text'
import { switchTab } from '#sanluong/frame'
import { photoIn } from './alert-parts'

const codeOf = ({ idvc_danhmuc_lo, id }: (typeof LOS)[number]) => idvc_danhmuc_lo || id

const field = (id: string) => document.getElementById(id) as HTMLInputElement | HTMLTextAreaElement

export function openAlertForm(lotCode = '') {
  const key = _loKeyOf(lotCode)
  const found = key ? LOS.find((lot) => _loKeyOf(codeOf(lot)) === key) : undefined
  let lot = found ? codeOf(found) : ''
  let type = ''
  const lots = [...LOS].sort(byText(codeOf)).map((one) => {
    const text = `${codeOf(one)} — ${one.ten_lo ?? ''}`
    // As the map and the statements write it: "VA-1.1-2014".
    const onMap = [doiPrefix(one.idphongban), one.ten_lo, plantingYear(one)].join('-')
    return { value: codeOf(one), text, searchText: `${text} ${onMap}` }
  })

  async function saveAlert() {
    if (!lot) throw new Error('Chọn lô')
    if (!type) throw new Error('Chọn loại cảnh báo')
    const known = LOS.find((one) => codeOf(one) === lot)
    try {
      await SanluongAlerts.create({
        lotId: lot,
        lotName: known?.ten_lo || lot,
        team: doiName(known?.idphongban),
        doiId: known?.idphongban ?? '',
        toId: known?.idbophan ?? '',
        type,
        note: field('al_note').value.trim(),
        file: photoIn('al_img'),
      })
    } catch (error) {
      throw new Error(`Lỗi gửi cảnh báo: ${(error as Error).message}`, { cause: error })
    }
    void switchTab('alert')
  }

  openDialog({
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
            value: lot,
            choose: (value: string) => {
              lot = value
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
                  class=${k === type ? 'btn btn-primary al-type-btn sel' : 'btn btn-outline-secondary al-type-btn'}
                  aria-pressed=${k === type}
                  @click=${() => {
                    type = k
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
          <textarea class="form-control" id="al_note" rows="3"></textarea>
        </div>
        <div>
          <label class="form-label" for="al_img">Ảnh</label>
          <input class="form-control" type="file" accept="image/*" id="al_img" />
        </div>
      </div>`,
  })
}

publish({ openAlertForm })
