// The blending tanks of the day's latex at a glance. They are filled on the tank board.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { repeat } from 'lit-html/directives/repeat.js'
import { failure, redraw } from '#components/screens'
import { EudrBlending } from '#eudr/blending/blending'
import { excessNote } from '#eudr/blending/excess-note'
import { isHeld } from '#eudr/blending/tank-list'
import { isCompartment, ofFactory, statusLabel } from '#eudr/blending/core/tanks'
import { SxPerm } from '#sanxuat/perm'
import { showDay } from '#utils/dates'
import { modules } from '#utils/modules'
import { showNumber, sum } from '#utils/numbers'
import { reception } from './reception-day'
import { factoryKind } from '#sanxuat/reception/core/receipts'
import { getFactoryProducts } from '#sanxuat/page'

/**
 * `name` heads the cards and the form button, `short` goes before a number or into a sentence, in
 * lower case there.
 */
const words = {
  latex: { icon: '🛢️', name: 'Bồn Nạp Liệu', short: 'Bồn' },
  munuoc: { icon: '🫙', name: 'Hồ Phối Liệu', short: 'Hồ' },
}
/**
 * Asked anew at each call, since the chosen factory can change while the page is open.
 */
export const kindHere = () => factoryKind(getFactoryProducts())
/**
 * Every kind other than latex gets the words of `munuoc`, so the result is never undefined.
 */
export const vesselWords = () => words[kindHere() === 'latex' ? 'latex' : 'munuoc']

/**
 * The numbers that have a card, used or not. A tank with another number is still listed in the
 * table, but no card counts its weight.
 */
const VESSELS = [1, 2, 3, 4]
/**
 * True when the last load failed. `vesselsPanel` then offers a retry, and `none` does not claim
 * that the day is empty.
 */
let unread = false

export async function loadVessels() {
  // Cleared before the wait, so a retry does not keep showing the old failure if the page is drawn
  // meanwhile.
  unread = false
  try {
    await EudrBlending.ensureDay(reception.day)
  } catch {
    // The error ends here: callers get a promise that resolves, and the flag alone tells what
    // happened.
    unread = true
  }
  // Needed after success and failure alike, as the panel reads the tanks and the flag only while
  // it draws.
  redraw()
}

/** The form opens for the day that is shown here. */
function create() {
  // Set before the form opens, because `openModal` is not given the day.
  EudrBlending.setWorkDate(reception.day)
  return EudrBlending.openModal()
}

/**
 * The order matters: a failed load is told first, then a day that is held and truly has no tank,
 * and whatever is left is still being read. Testing `isHeld` first could call a day empty although
 * its last load failed.
 */
const none = (vessel: string) =>
  unread ? `Chưa đọc được ${vessel} nào` : isHeld(reception.day) ? `Chưa có ${vessel} nào` : `Đang đọc các ${vessel}`

/**
 * Cards and table draw from the same filtered tanks, so they agree. A card adds up the runs of one
 * tank number: two runs of 5000 and 4200 kg in tank 1 give 9200 kg and "2 lượt". With no weight it
 * shows a dash, and the run count appears only from two runs on.
 */
export function vesselsPanel() {
  const { name, short } = vesselWords()
  // Decides whether the code in a row is a button that opens the tank for editing or plain text.
  // Creating is a permission of its own, asked for further down.
  const corrects = SxPerm.can('mes', 'edit', 'xulymu')
  // `getItems` can also hold compartments, other days and other factories, so all three are sifted
  // out here. The day is compared as text and must have the same form as `reception.day`.
  const tanks = EudrBlending.getItems().filter(
    (tank) => !isCompartment(tank) && tank.date === reception.day && ofFactory(tank, modules.currentFactory ?? ''),
  )
  return html`<div class="k-bar align-items-center">
      <strong>${showDay(reception.day)}</strong>
      ${
        SxPerm.can('mes', 'create', 'xulymu')
          ? html`<button
              type="button"
              class="btn btn-primary k-push"
              id="btnCreateBlending"
              data-write
              data-action="EudrBlending.openModal"
              @click=${create}
            >
              + Tạo ${name}
            </button>`
          : nothing
      }
    </div>
    ${unread ? failure('Không tải được danh sách.', 'Kiểm tra mạng rồi thử lại.', loadVessels) : nothing}
    <section class="k-kpis" aria-label=${name}>
      ${VESSELS.map((number) => {
        const runs = tanks.filter(({ tankNo }) => Number(tankNo) === number)
        const weight = sum(runs.map(({ totalWeight }) => totalWeight ?? 0))
        return html`<div class="k-kpi">
          <span id="tankName${number}">${short} ${number}</span
          ><b>${weight ? showNumber(weight, 0) : '–'}${weight ? html`<small> kg</small>` : nothing}</b
          >${runs.length > 1 ? `${runs.length} lượt` : nothing}
        </div>`
      })}
    </section>
    <div class="card">
      <div class="k-scroll">
        <table class="table table-hover k-table k-stack k-led">
          <thead>
            <tr>
              <th id="thBlendingVessel">${name}</th>
              <th id="thBlendingHo">${short}</th>
              <th>Hạng</th>
              <th class="k-num">Số xe</th>
              <th class="k-num">KL tươi (kg)</th>
              <th class="k-num">DRC %</th>
              <th class="k-num">Quy khô (kg)</th>
              <th>Tình trạng</th>
            </tr>
          </thead>
          <tbody>
            ${
              tanks.length
                ? repeat(
                    tanks,
                    ({ id }) => id,
                    (tank) => {
                      const { code, tankNo, grade, vehicleRefs = [], totalWeight, drc, inputDryKg } = tank
                      return html`<tr>
                        <td>
                          ${
                            corrects
                              ? button(code, () => EudrBlending.openModal(tank.id), {
                                  look: 'btn btn-link fw-bold',
                                  title: `Sửa ${name.toLowerCase()}`,
                                  writes: true,
                                })
                              : html`<strong>${code}</strong>`
                          }
                          ${excessNote(tank)}
                        </td>
                        <td data-label=${short}>${tankNo}</td>
                        <td>${grade}</td>
                        <td class="k-num" data-label="Số xe">${vehicleRefs.length || ''}</td>
                        <td class="k-num k-lead" data-label=${totalWeight ? 'kg' : ''}>
                          ${totalWeight ? showNumber(totalWeight, 0) : ''}
                        </td>
                        <td class="k-num" data-label=${drc ? 'DRC %' : ''}>${drc ? showNumber(drc, 1) : ''}</td>
                        <td class="k-num" data-label=${inputDryKg ? 'Quy khô (kg)' : ''}>
                          ${inputDryKg ? showNumber(inputDryKg, 0) : ''}
                        </td>
                        <td>${statusLabel(tank, kindHere() === 'latex')}</td>
                      </tr>`
                    },
                  )
                : html`<tr>
                    <td colspan="8" class="text-center text-secondary">
                      ${none(short.toLowerCase())} ngày ${showDay(reception.day)}
                    </td>
                  </tr>`
            }
          </tbody>
        </table>
      </div>
    </div>`
}
