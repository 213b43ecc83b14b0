// When a stage was done: the treatment and the coagulation by their times, the line stages by their shifts. It is stored
// in the stage's entry, beside its parameters.
import { html, nothing } from 'lit-html'
import type { ShiftName, StageEntry } from '#records/production-stages'
import { longStages } from '#sanxuat/core/stages'
import { knownShifts } from '#sanxuat/shifts/shift-plans'
import { minutesOf } from '#utils/dates'
import { publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { selectInput, stageParts, timeInput } from './form-fields'
import { setField, fieldText } from './form-state'
import { getStageLabel } from '#sanxuat/stages'
import { shiftsOfDrying } from '#sanxuat/drying/drying-shifts'

/**
 * Which of these are filled depends on the stage: two times, a shift in and out, or a single
 * shift.
 */
type When = Partial<Pick<StageEntry, 'stageTimeStart' | 'stageTimeEnd' | 'shift' | 'shiftIn' | 'shiftOut'>>

const isLong = (stage: string) => (longStages as readonly string[]).includes(stage)

/**
 * Null when nothing is chosen. A code that is not among the known shifts serves as its own name,
 * so the choice is still stored.
 */
function chosen(id: string): ShiftName | null {
  const code = fieldText(id)
  return code ? { code, name: knownShifts().find((shift) => shift.code === code)?.name ?? code } : null
}

/**
 * Stages with a rule of their own are asked first, then the long ones; what is left has one shift.
 * Times not typed come back as empty text, shifts not chosen as null.
 */
export function collectShiftData(stage: string): When {
  // Drying takes as long as its trolleys are in the oven.
  if (stage === 'say') return shiftsOfDrying()
  // Coagulation has no time fields here: its start and end are read from its parameters, and
  // `shiftSelector` draws nothing for it.
  if (stage === 'taodong')
    return { stageTimeStart: fieldText('paramTGBatDauMuong'), stageTimeEnd: fieldText('paramTGKetThucMuong') }
  if (stage === 'xulymu')
    return { stageTimeStart: fieldText('stageTimeStart'), stageTimeEnd: fieldText('stageTimeEnd') }
  if (isLong(stage)) return { shiftIn: chosen('shiftIn'), shiftOut: chosen('shiftOut') }
  return { shift: chosen('shiftCode') }
}

/**
 * An entry may hold the bare code or an object with code and name; both give the code, and a
 * missing shift gives undefined.
 */
export const shiftCodeOf = (shift: StageEntry['shift']) => (typeof shift === 'string' ? shift : shift?.code)

export function loadShiftData(entry: When | undefined, stage: string) {
  if (stage === 'xulymu') {
    // A start already in the form stays when the entry has none, whereas the end is set in either
    // case.
    if (entry?.stageTimeStart) setField('stageTimeStart', entry.stageTimeStart)
    setField('stageTimeEnd', entry?.stageTimeEnd)
    return
  }
  // All three are set whatever the stage, so no shift of an entry loaded before stays behind.
  setField('shiftCode', shiftCodeOf(entry?.shift))
  setField('shiftIn', shiftCodeOf(entry?.shiftIn))
  setField('shiftOut', shiftCodeOf(entry?.shiftOut))
}

// ---- the view

/** The treatment ends on its day. */
function checkTimes() {
  // Only warns: the typed times stay as they are.
  const [start, end] = [fieldText('stageTimeStart'), fieldText('stageTimeEnd')]
  if (endsEarly()) notify(`Giờ kết thúc (${end}) trước giờ bắt đầu (${start})`, 'warning')
}
/**
 * Equal times count as early, and so does an end past midnight: 22:00 to 02:00 compares 120 with
 * 1320. While either time is null there is nothing to tell.
 */
function endsEarly() {
  const [from, to] = [minutesOf(fieldText('stageTimeStart')), minutesOf(fieldText('stageTimeEnd'))]
  return from !== null && to !== null && to <= from
}

/**
 * `input` must carry the same `id`, or the label does not belong to it.
 */
const field = (id: string, label: string, input: unknown) =>
  html`<div class="col-6 col-md-3"><label class="form-label" for=${id}>${label}</label>${input}</div>`

function shiftField(id: string, label: string) {
  const offered = knownShifts().map(({ code, name }) => ({ value: code, label: name }))
  return field(id, label, selectInput(id, offered, '-- Chọn ca --'))
}

/**
 * Drying and coagulation do not get here, as `shiftSelector` deals with them first.
 */
function fields(stage: string) {
  if (stage === 'xulymu')
    return html`${field('stageTimeStart', `Bắt đầu ${getStageLabel(stage)}`, timeInput('stageTimeStart', checkTimes))}
    ${field('stageTimeEnd', 'Kết thúc', timeInput('stageTimeEnd', checkTimes, { mark: endsEarly() ? 'param-warning' : '' }))}`
  if (isLong(stage)) return [shiftField('shiftIn', 'Ca vào (bắt đầu)'), shiftField('shiftOut', 'Ca ra (kết thúc)')]
  return shiftField('shiftCode', 'Ca sản xuất')
}

export const shiftSelector = (stage: string) =>
  stage === 'taodong'
    ? nothing
    : html`<div class="row g-2" id="shiftSelectorContainer">
        ${
          stage === 'say'
            ? html`<p class="col-12 text-secondary m-0">
                ⚠ Ca sản xuất công đoạn Sấy được tự động xác định từ dữ liệu thùng sấy bên dưới.
              </p>`
            : fields(stage)
        }
      </div>`

// A function, so that each call draws from what the fields hold then, with the mark on an early
// end.
stageParts.xulymu = () => shiftSelector('xulymu')

publish({ collectShiftData, loadShiftData })
