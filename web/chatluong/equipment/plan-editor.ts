// In the form of a device: how often it is calibrated, checked and maintained, and from which day on that is counted.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { numberField } from '#components/fields/number-field'
import { redraw, valueOf } from '#components/screens'
import { bounds } from '#components/forms/stands'
import {
  type ControlPlan,
  type DeviceRecord,
  DEVICE_FIELDS,
  type PlanEntry,
  type PlannedWork,
} from '#records/laboratory-devices'
import {
  monthText,
  milestoneDay,
  dueText,
  betweenCalibrations,
  latestOf,
  type MainWork,
  mainOf,
  TB_VIEC,
  TB_VIEC_PHU,
  type Work,
} from '#chatluong/equipment/core/control-plan'
import { thisYear } from '#utils/dates'
import { merge } from '#utils/together/merge'

/**
 * One line of the table while it is edited. The plan itself is `chuKy` and `moc`; the other fields
 * serve the form and are dropped by `enteredPlan`.
 */
interface Row extends PlanEntry {
  /** Month and year of the milestone, while one of them may still be missing. */
  thang?: string
  nam?: string
  /** The milestone was typed: the dossier does not change it. */
  typed?: boolean
  /**
   * Set by `milestonesFrom`, and read by `line` for the shading and the tooltip of the milestone
   * cell.
   */
  fromDossier?: boolean
}
/**
 * The fields and `milestonesFrom` change the rows in place, so the draft kept for comparison in
 * `mergedPlan` has to be a separate object.
 */
export interface PlanDraft {
  work: MainWork
  /** `chinh` is the main work, whichever it is. */
  rows: Record<'chinh' | 'kiemtra' | 'baotri', Row>
}

/**
 * Splits a milestone for the two selects: '2026-03-10' and '2026-03' both give year '2026' and
 * month '3'. The detour over a number drops the leading zero, since the options are '1' to '12'.
 * An empty milestone leaves both parts empty.
 */
const rowOf = ({ chuKy = 0, moc = '' }: Partial<PlanEntry> = {}): Row => ({
  chuKy,
  moc,
  nam: moc.slice(0, 4),
  thang: moc && String(+moc.slice(5, 7)),
})

/**
 * A plan without a main work opens as 'hieuchuan' with an empty row, which `enteredPlan` leaves
 * out again as long as nothing is filled in.
 */
export function planDraft(plan: ControlPlan): PlanDraft {
  const main = mainOf(plan)
  return {
    work: main?.ma ?? 'hieuchuan',
    rows: { chinh: rowOf(main), kiemtra: rowOf(plan.kiemtra), baotri: rowOf(plan.baotri) },
  }
}

/** The plan as entered; what has neither a cycle nor a milestone is not in it. */
export function enteredPlan({ work, rows }: PlanDraft): ControlPlan {
  // One of the two is enough: a cycle of 12 without a milestone stays as `{ chuKy: 12, moc: '' }`,
  // while a row with 0 and '' drops out, which is how work is taken off the plan.
  const given = Object.entries(rows).filter(([, { chuKy, moc }]) => chuKy > 0 || moc)
  // The row `chinh` gets the name of the chosen work here, so switching the main work carries its
  // cycle and milestone over to the other key.
  return Object.fromEntries(given.map(([key, { chuKy, moc }]) => [key === 'chinh' ? work : key, { chuKy, moc }]))
}

/**
 * What the form has made of the plan, on top of what is stored: certificates recorded meanwhile have changed it. A
 * milestone that the form took from the dossier says nothing new then.
 */
export function mergedPlan(before: PlanDraft, draft: PlanDraft, stored: ControlPlan): ControlPlan {
  // Three states meet below: what the form opened with, what it holds now and what is stored.
  const [shown, mine] = [enteredPlan(before), enteredPlan(draft)]
  for (const [key, { typed }] of Object.entries(draft.rows)) {
    const work = key === 'chinh' ? draft.work : (key as PlannedWork)
    // Say the form opened with 2025-03-10, took 2026-03-10 from the dossier, and 2026-04-02 has
    // been stored since. With the cycle untouched, `mine` goes back to 2025-03-10, so the form
    // counts as unchanged there and does not compete with the stored date. A typed milestone or an
    // altered cycle keeps the form's entry.
    const [was, now] = [shown[work], stored[work]]
    const isSame = now?.chuKy === was?.chuKy && now?.moc === was?.moc
    if (!typed && !isSame && was && mine[work]?.chuKy === was.chuKy) mine[work] = was
  }
  const merged = merge({ shown, mine, stored })
  // A plan has one main work. If the merge leaves both, the one chosen in the form stays.
  if (merged.hieuchuan && merged.kiemdinh) delete merged[draft.work === 'hieuchuan' ? 'kiemdinh' : 'hieuchuan']
  return merged
}

/**
 * Work that is not in the list counts as planned by day.
 */
const byMonth = (work: string) => !!TB_VIEC.find(({ ma }) => ma === work)?.theoThang

/** Milestones follow the latest certificates and sheets, but for those that somebody has typed, now or for a later day. */
export function milestonesFrom({ work, rows }: PlanDraft, records: readonly DeviceRecord[]) {
  for (const [key, row] of Object.entries(rows)) {
    const kind = key === 'chinh' ? work : key
    // Without a record of this kind the row keeps the milestone it has.
    const latest = latestOf(records, kind)
    if (!latest || row.typed) continue
    // Cut to the precision of the work: a sheet of 2026-03-10 becomes '2026-03' where months are
    // counted.
    const moc = byMonth(kind) ? latest.ngay.slice(0, 7) : latest.ngay
    // Year comes first in these strings, so comparing them as text compares the dates. An empty
    // milestone is smaller than any date and gets filled.
    if (row.moc > moc) continue
    // The cycle is handed through because `rowOf` would set it to 0; month and year are derived
    // anew so that the selects agree with the milestone.
    Object.assign(row, { ...rowOf({ chuKy: row.chuKy, moc }), fromDossier: true })
  }
}

/**
 * Within this function the parameter hides the function `byMonth` above.
 */
const description = ({ moc, chuKy }: PlanEntry, byMonth = false) => {
  const [when, more] = dueText(moc, chuKy, byMonth, thisYear())
  return html`${when}<span class="text-secondary">${more}</span>`
}

const fromDossier = 'Lấy từ lần ghi nhận gần nhất trong Hồ sơ thiết bị'

function monthChoice(row: Row, name: string) {
  const year = thisYear()
  // Nine years, from six back to two ahead: in 2026 that is 2020 to 2028.
  const years = Array.from({ length: 9 }, (_, at) => String(year - 6 + at))
  // A year outside that range is put in front, so that the select can still show what the plan
  // holds.
  if (row.nam && !years.includes(row.nam)) years.unshift(row.nam)
  const pick = (part: 'thang' | 'nam') => (event: Event) => {
    row[part] = valueOf(event)
    // The milestone exists once both parts are chosen: '3' and '2026' make '2026-03'. Until then
    // it is empty, while the part already chosen stays in the row.
    row.moc = row.thang && row.nam ? `${row.nam}-${row.thang.padStart(2, '0')}` : ''
    // From here on `milestonesFrom` passes the row over, even if only one part has been chosen.
    row.typed = true
    redraw()
  }
  return html`<div class="d-flex gap-1">
    <select class="form-select form-select-sm" aria-label="Tháng ${name}" @change=${pick('thang')}>
      ${choices(
        Array.from({ length: 12 }, (_, at) => ({ value: String(at + 1), label: `Tháng ${at + 1}` })),
        row.thang,
        'Tháng',
      )}
    </select>
    <select class="form-select form-select-sm" aria-label="Năm ${name}" @change=${pick('nam')}>
      ${choices(years, row.nam, 'Năm')}
    </select>
  </div>`
}

const dayChoice = (row: Row, label: string, change: () => void) =>
  dateField({
    label,
    value: row.moc && milestoneDay(row.moc),
    ...bounds(DEVICE_FIELDS, 'calibDate'),
    change: (moc) => {
      // The row is changed rather than replaced, because the draft holds this very object.
      // `change` runs before the redraw, so what it updates is already in the new picture.
      Object.assign(row, rowOf({ chuKy: row.chuKy, moc }), { typed: true })
      change()
      redraw()
    },
  })

/**
 * `theoThang` decides between month selects and a date field. A cycle of 0 shows as an empty
 * field, and an emptied field is stored as 0, which `enteredPlan` reads as no cycle.
 */
function line(row: Row, title: unknown, { ten, theoThang }: Pick<Work, 'ten' | 'theoThang'>, change: () => void) {
  return html`<tr>
    <td>${title}</td>
    <td data-label="Chu kỳ (tháng)">
      ${numberField({
        label: `Chu kỳ ${ten.toLowerCase()}, tháng`,
        value: row.chuKy || null,
        ...bounds(DEVICE_FIELDS, 'cycleMonths'),
        change: (months) => {
          row.chuKy = months ?? 0
          change()
          redraw()
        },
      })}
    </td>
    <td
      class=${row.fromDossier && !row.typed ? 'bg-body-secondary' : ''}
      title=${row.fromDossier ? fromDossier : nothing}
      data-label="Mốc tính"
    >
      ${theoThang ? monthChoice(row, ten.toLowerCase()) : dayChoice(row, `Mốc ${ten.toLowerCase()}`, change)}
    </td>
    <td class="k-wrap k-whole">${description(row, theoThang)}</td>
  </tr>`
}

/** `changed` hears of changes of the main work, from which the device's due date follows. */
export function planEditor(plan: PlanDraft, changed: () => void) {
  // Worked out from the draft at each drawing, so the derived row follows entries that are not
  // saved yet.
  const between = betweenCalibrations(enteredPlan(plan))
  // Relies on the list holding both main works; a code that is not in it would fail at `.ten`.
  const nameOf = (work: string) => TB_VIEC.find(({ ma }) => ma === work)!
  const choice = html`<select
    class="form-select form-select-sm"
    aria-label="Việc chính"
    @change=${(event: Event) => {
      plan.work = valueOf(event) as MainWork
      changed()
      redraw()
    }}
  >
    ${choices(
      (['hieuchuan', 'kiemdinh'] as const).map((value) => ({ value, label: nameOf(value).ten })),
      plan.work,
    )}
  </select>`
  // Tooltip of the derived row, which has no fields of its own; without a result its cells show
  // dashes. The other secondary rows get an empty `change`, as the due date follows from the main
  // work.
  const why = between ? 'Tự tính từ chu kỳ hiệu chuẩn ÷ 2' : 'Cần chu kỳ và mốc hiệu chuẩn ở dòng trên'
  return html`<div class="k-scroll">
    <table class="table k-table k-edit k-stack m-0">
      <thead>
        <tr>
          <th>Việc</th>
          <th style="width:8rem">Chu kỳ (tháng)</th>
          <th style="width:16rem">Mốc tính</th>
          <th>Đến hạn</th>
        </tr>
      </thead>
      <tbody>
        ${line(plan.rows.chinh, choice, nameOf(plan.work), changed)}
        ${TB_VIEC_PHU.map((work) =>
          work.tuTinh
            ? html`<tr class="text-secondary" title=${why}>
                <td>${work.ten}</td>
                <td data-label="Chu kỳ">${between ? `${between.half} tháng` : '—'}</td>
                <td data-label="Mốc tính">${between ? monthText(between.moc) : '—'}</td>
                <td class="k-wrap">${between ? description(between, true) : '—'}</td>
              </tr>`
            : line(plan.rows[work.ma as Exclude<PlannedWork, MainWork>], work.ten, work, () => {}),
        )}
      </tbody>
    </table>
  </div>`
}
