// The blending tanks of the processing date as cards, by the number of the tank.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import type { TankView } from '#sanxuat/batches/batch-processor'
import { batches, mesTankData } from './processing-state'
import { modules } from '#utils/modules'
import { drcText } from '#sanxuat/batches/core/batch-tanks'
import { showNumber } from '#utils/numbers'
import { mayAt } from './card-items'
import { createBatchFromTank } from './forms'

export const tankStatus: Record<string, [text: string, look: string]> = {
  empty: ['Trống', 'k-st'],
  filling: ['Đang nạp', 'k-st info'],
  full: ['Đầy', 'k-st warn'],
  processing: ['Đang xử lý', 'k-st info'],
  done: ['Hoàn thành', 'k-st ok'],
}
/**
 * While one of these is found under a number, used-up tanks of the same number stay hidden.
 */
const AT_WORK = ['filling', 'full', 'processing']
/** A factory has at least so many. */
const LEAST_TANKS = 4

/** Each number with the tanks that are at work under it, else the first one that was used up. */
function tanksByNumber(tanks: readonly TankView[]) {
  // The row grows with the highest number: tanks 2 and 6 give max(4, 2, 6) = 6 cards, no tanks at
  // all give 4. Numbers without a tank in between get an empty card.
  const last = Math.max(LEAST_TANKS, ...tanks.map(({ tankNo }) => tankNo))
  return Array.from({ length: last }, (_, at) => {
    const ofNumber = tanks.filter(({ tankNo }) => tankNo === at + 1)
    const active = ofNumber.filter(({ status }) => AT_WORK.includes(status))
    // With a full and a done tank under number 2, only the full one is shown; with two full ones,
    // both are. Two done ones give the first in list order. A tank of any other status is left
    // out, and its number appears as an empty card.
    return {
      number: at + 1,
      tanks: active.length ? active : ofNumber.filter(({ status }) => status === 'done').slice(0, 1),
    }
  })
}

/**
 * Without a tank it draws the empty card of that number: zero weight, no details and no buttons.
 */
function card(number: number, tank?: TankView) {
  const status = tank?.status ?? 'empty'
  // A status missing from the table is shown as its raw text in the plain look.
  const [text, look] = tankStatus[status] ?? [status, 'k-st']
  const may = mayAt('xulymu')
  // A deleted batch does not count. A full tank whose batch was deleted therefore offers to make
  // one again, while a live batch shows its number in place of that button.
  const batch = tank && batches.find(({ sourceTankId, deletedAt }) => sourceTankId === tank.id && !deletedAt)
  return html`<article class="k-kpi ${status}" data-tank=${tank?.id ?? nothing}>
    Hồ ${number} <span class=${look}>${text}</span>
    <b>${showNumber(tank?.totalWeight ?? 0, 0)} <small>kg</small></b>
    ${
      tank
        ? html`<div>
              ${tank.product ? `${tank.product} · ` : ''}${drcText(tank.avgDRC)} · Q.Khô
              ${showNumber(tank.totalDryWeight, 0)} kg
            </div>
            ${tank.batchCode ? html`<div class="text-secondary">${tank.batchCode}</div>` : nothing}
            ${batch ? html`<div>Lô <b>${batch.batchNo}</b></div>` : nothing}
            <div class="k-bar mt-2" data-write>
              ${
                modules.EudrBlending && may('edit')
                  ? button('✏️ Sửa', () => modules.EudrBlending!.openModal(tank.id), {
                      look: 'btn btn-sm btn-outline-secondary',
                    })
                  : nothing
              }
              ${
                status === 'full' && !batch && may('create')
                  ? button('Tạo lô từ hồ', () => createBatchFromTank(tank.id), { look: 'btn btn-sm btn-primary' })
                  : nothing
              }
            </div>`
        : nothing
    }
  </article>`
}

/** Compartments of coagulum have numbers of their own. */
export const renderStepTankCards = () =>
  html`<h3 class="h6">Hồ phối liệu ngày chế biến:</h3>
    <div class="k-kpis">
      ${tanksByNumber(mesTankData.filter(({ materialType }) => materialType !== 'coagulum')).map(({ number, tanks }) =>
        tanks.length ? tanks.map((tank) => card(number, tank)) : card(number),
      )}
    </div>`
