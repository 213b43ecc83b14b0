// The tank in the batch form: which are offered for its day, and what a new batch takes from it.
import { html, nothing } from 'lit-html'
import { redraw } from '#components/screens'
import { batchesOfDay, BatchProcessor, type TankView } from './batch-processor'
import { batchCode, drcText, freeTanks, runOfTankCode, tankProducts } from '#sanxuat/batches/core/batch-tanks'
import { formState, fieldAmount, setField, fieldText } from '#sanxuat/processing/form-state'
import { gradeChoices, proposeAnew } from '#sanxuat/processing/stage-parameters'
import { batches, processing, mesTankData } from '#sanxuat/processing/processing-state'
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

export const needsTank = () => tankProducts.includes(fieldText('batchProduct'))
export const isNew = () => !fieldText('batchId')
/** The tank of a saved batch stays. */
export const tankIsFixed = () => !isNew() && !!fieldText('savedTank')
export const chosenTank = () => tanks.find(({ id }) => id === fieldText('batchHoSelect'))

export async function loadTankChoices() {
  const day = fieldText('batchDate')
  tanks = []
  if (!day) return redraw()
  Object.assign(tankList, { loading: true, unread: false })
  redraw()
  const found = await BatchProcessor.loadBlendingTanks(day, factory())
  if (day !== fieldText('batchDate')) return // another day was chosen meanwhile
  const { tanksUnread } = BatchProcessor
  tanks = tanksUnread && day === processing.date ? [...mesTankData] : found
  Object.assign(tankList, { loading: false, unread: tanksUnread && !tanks.length })
  setField('tankSource', sourceOfTankType(chosenTank()?.sourceType))
  redraw()
}

const number = (value: number, decimals = 0) => showNumber(value, decimals)

function offered(statuses: readonly string[]) {
  const chosen = fieldText('batchHoSelect')
  const free = freeTanks(tanks, batches, { day: fieldText('batchDate'), batch: fieldText('batchId'), chosen })
  return free.filter(({ id, status }) => id === chosen || statuses.includes(status))
}

/** The saved tank of a batch is shown even where the day's list has it no more. */
function withSaved(items: { value: string; label: string }[]) {
  const saved = fieldText('savedTank')
  if (!saved || items.some(({ value }) => value === saved)) return items
  return [{ value: saved, label: fieldText('savedTankCode') || saved }, ...items]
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
  if (!fieldText('batchDate')) return '-- Chọn ngày trước --'
  if (tankList.loading) return 'Đang tải hồ...'
  return found ? some : `-- ${none} ngày ${showDay(fieldText('batchDate'))} --`
}

/** The how-manieth batch of this tank; nothing where the earlier ones cannot be read. */
const countedRun = (tankNo: number, day: string) =>
  batchesOfDay(factory(), day, getDocsFromServer).then(
    (all) => all.filter(({ sourceTankNo }) => sourceTankNo === tankNo).length + 1,
    (error: unknown) => console.warn('[batch number]', error),
  )

/** What the tank gave stays in a field only as long as nobody typed there. Beside it, as text: no name of a parameter. */
function take(id: string, value: number, decimals = 0) {
  if (fieldText(id) && fieldText(id) !== fieldText(`tank ${id}`)) return
  setField(id, value ? Number(value.toFixed(decimals)) : '')
  setField(`tank ${id}`, fieldText(id))
}

/** After a choice in one of the two selects; '' for none. */
export async function chooseTank(id: string) {
  setField('batchHoSelect', id)
  const tank = chosenTank()
  setField('tankSource', sourceOfTankType(tank?.sourceType))
  if (tank && isNew() && gradeChoices().includes(tank.product)) {
    setField('batchProduct', tank.product)
    proposeAnew()
  }
  setField('batchInputWeight', tank ? tank.totalWeight : '')
  take('paramKLHoThucTe', tank?.totalWeight ?? 0)
  take('paramDRCTruoc', tank?.avgDRC ?? 0, 1)
  calcDilution('truoc')
  formState.hints.klHoHint = tank ? `Mặc định: ${number(tank.totalWeight)} kg (KL xe)` : 'Cân thực tế tại hồ'
  redraw()
  if (!isNew()) return
  const day = fieldText('batchDate') || today()
  const run = tank ? (runOfTankCode(tank.batchCode) ?? (await countedRun(tank.tankNo, day))) : 1
  if (fieldText('batchHoSelect') !== id) return
  setField('batchNo', run ? batchCode(day, tank?.tankNo, run) : '')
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

export const tankWeightIsFixed = () => !!chosenTank() && fieldAmount('batchInputWeight') > 0
