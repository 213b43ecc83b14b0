// The tank in the batch form: which are offered for its day, and what a new batch takes from it.
import { html, nothing } from 'lit-html'
import { redraw } from '#components/screens'
import { batchesOfDay, BatchProcessor, type TankView } from './batch-processor'
import { batchCode, drcText, freeTanks, runOf, tankProducts } from '#sanxuat/batches/core/batch-tanks'
import { form, positive, put, text } from '#sanxuat/processing/form-state'
import { gradeChoices, proposeAnew } from '#sanxuat/processing/stage-parameters'
import { batches, mes, mesTankData } from '#sanxuat/processing/processing-state'
import { showDay, today } from '#utils/dates'
import { getDocsFromServer } from '#utils/db'
import { modules } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { calcDilution } from './batch-treatment'
import { sourceOfTankType, tankSourceInfo } from './material-sources'

const factory = () => modules.currentFactory ?? ''

/** All tanks of the form's day. */
let tanks: readonly TankView[] = []
export const tankList = { loading: false, unread: false }

export const needsTank = () => tankProducts.includes(text('batchProduct'))
export const isNew = () => !text('batchId')
/** The tank of a saved batch stays. */
export const tankIsFixed = () => !isNew() && !!text('savedTank')
export const chosenTank = () => tanks.find(({ id }) => id === text('batchHoSelect'))

export async function loadTanks() {
  const day = text('batchDate')
  tanks = []
  if (!day) return redraw()
  Object.assign(tankList, { loading: true, unread: false })
  redraw()
  const found = await BatchProcessor.loadBlendingTanks(day, factory())
  if (day !== text('batchDate')) return // another day was chosen meanwhile
  const { tanksUnread } = BatchProcessor
  tanks = tanksUnread && day === mes.date ? [...mesTankData] : found
  Object.assign(tankList, { loading: false, unread: tanksUnread && !tanks.length })
  put('tankSource', sourceOfTankType(chosenTank()?.sourceType))
  redraw()
}

const number = (value: number, decimals = 0) => showNumber(value, decimals)

function offered(statuses: readonly string[]) {
  const chosen = text('batchHoSelect')
  const free = freeTanks(tanks, batches, { day: text('batchDate'), batch: text('batchId'), chosen })
  return free.filter(({ id, status }) => id === chosen || statuses.includes(status))
}

/** The saved tank of a batch is shown even where the day's list has it no more. */
function withSaved(items: { value: string; label: string }[]) {
  const saved = text('savedTank')
  if (!saved || items.some(({ value }) => value === saved)) return items
  return [{ value: saved, label: text('savedTankCode') || saved }, ...items]
}

/** Full tanks, for the head of the form. */
export const fullTanks = () =>
  withSaved(
    offered(['full']).map(({ id, batchCode: code, product, totalWeight, avgDRC }) => ({
      value: id,
      label: `${code} · ${product ? `${product} · ` : ''}${number(totalWeight)} kg · ${drcText(avgDRC)}`,
    })),
  )

/** Also those that the board has put to work or closed already. */
export const sourceTanks = () =>
  withSaved(
    offered(['full', 'processing', 'done']).map(
      ({ id, tankNo, batchCode: code, totalWeight, avgDRC, totalDryWeight }) => ({
        value: id,
        label: `Hồ ${tankNo} — ${code} | ${number(totalWeight)} kg | ${drcText(avgDRC)} | Q.Khô ${number(totalDryWeight)} kg`,
      }),
    ),
  )

export function firstChoice(found: number, some: string, none: string) {
  if (!text('batchDate')) return '-- Chọn ngày trước --'
  if (tankList.loading) return 'Đang tải hồ...'
  return found ? some : `-- ${none} ngày ${showDay(text('batchDate'))} --`
}

/** The how-manieth batch of this tank; nothing where the earlier ones cannot be read. */
const countedRun = (tankNo: number, day: string) =>
  batchesOfDay(factory(), day, getDocsFromServer).then(
    (all) => all.filter(({ sourceTankNo }) => sourceTankNo === tankNo).length + 1,
    (error: unknown) => console.warn('[batch number]', error),
  )

/** What the tank gave stays in a field only as long as nobody typed there. Beside it, as text: no name of a parameter. */
function take(id: string, value: number, decimals = 0) {
  if (text(id) && text(id) !== text(`tank ${id}`)) return
  put(id, value ? Number(value.toFixed(decimals)) : '')
  put(`tank ${id}`, text(id))
}

/** After a choice in one of the two selects; '' for none. */
export async function chooseTank(id: string) {
  put('batchHoSelect', id)
  const tank = chosenTank()
  put('tankSource', sourceOfTankType(tank?.sourceType))
  if (tank && isNew() && gradeChoices().includes(tank.product)) {
    put('batchProduct', tank.product)
    proposeAnew()
  }
  put('batchInputWeight', tank ? tank.totalWeight : '')
  take('paramKLHoThucTe', tank?.totalWeight ?? 0)
  take('paramDRCTruoc', tank?.avgDRC ?? 0, 1)
  calcDilution('truoc')
  form.hints.klHoHint = tank ? `Mặc định: ${number(tank.totalWeight)} kg (KL xe)` : 'Cân thực tế tại hồ'
  redraw()
  if (!isNew()) return
  const day = text('batchDate') || today()
  const run = tank ? (runOf(tank.batchCode) ?? (await countedRun(tank.tankNo, day))) : 1
  if (text('batchHoSelect') !== id) return
  put('batchNo', run ? batchCode(day, tank?.tankNo, run) : '')
  redraw()
}

export function tankInfo() {
  const tank = chosenTank()
  if (!tank) return nothing
  const { batchCode: code, tankNo, totalWeight, avgDRC, totalDryWeight, sourceReceipts } = tank
  const { label, style } = tankSourceInfo(tank)
  return html`<div class="alert alert-info py-2 m-0" id="sourceTankInfo">
    <div id="sourceTankDetail">
      <div><b>${code}</b> · Hồ ${tankNo} ${label && html`<span class=${style}>${label}</span>`}</div>
      <div>Tổng TL: ${number(totalWeight)} kg · ${drcText(avgDRC)} · Q.Khô: ${number(totalDryWeight)} kg</div>
      <div>Xe nạp: ${sourceReceipts.length} xe</div>
    </div>
  </div>`
}

export const tankWeightIsFixed = () => !!chosenTank() && positive('batchInputWeight') > 0
