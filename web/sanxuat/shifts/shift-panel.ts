// The panel "Quản Lý Ca" of the processing tab: the shifts that work the latex of a day, or of a production day at the
// coagulum factory. It draws itself into the element `dailyShiftSchedule`.
import { html, nothing } from 'lit-html'
import { keyed } from 'lit-html/directives/keyed.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { askOnce } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { withProgress } from '#components/page/progress'
import { failure, redraw, show, skeleton } from '#components/screens'
import { timeField } from '#components/fields/time-cell'
import {
  byCoagulation,
  byProduction,
  endsNextDay,
  type ForeignShift,
  foreignShifts,
  isComplete,
  otherDay,
  type PlanKind,
  type PlanRow,
  planRows,
  overlappingShifts,
  retimed,
} from '#sanxuat/shifts/core/shift-plan'
import { UNTIL_USED_UP } from '#sanxuat/shifts/core/shifts'
import { SxPerm } from '#sanxuat/perm'
import {
  crewOptions,
  forgetPlans,
  lineGroupsOf,
  loadCrews,
  planPair,
  saveShiftPlan,
  shiftDefinitions,
} from './shift-plans'
import type { LineSchedules } from '#records/shift-schedules'
import { minutesOf, showDay, showShortDay } from '#utils/dates'
import { askBeforeLeaving } from '#utils/page/leaving'
import { modules, publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { beginLookBack, lookBack } from './shift-look-back'
import { worksCoagulum } from '#sanxuat/page'

const DRUM = '🛢️'
const factory = () => modules.currentFactory ?? ''
/**
 * Asked anew for each load. `panel.kind` keeps the kind that the rows on screen were read with,
 * and the drawing and the save go by that one.
 */
const kindHere = () => (worksCoagulum() ? byProduction : byCoagulation)

/**
 * Found by the `tag` of the plan's kind. Of `days`, the first name stands for offset 0 and the
 * second for the kind's `other` offset, so their order must not be changed.
 */
const texts = {
  coagDate: {
    title: 'Lịch ca — Mẻ đánh đông ngày',
    about: "Lịch ca của MẺ đánh đông ngày này. Mỗi ca chọn bắt đầu 'Ngày đánh đông' hay 'Hôm sau'.",
    days: ['Ngày đánh đông', 'Hôm sau'],
    start: 'Ngày ca này bắt đầu (so với ngày đánh đông)',
    saved: 'Đã lưu lịch ca cho mẻ đánh đông ',
  },
  prodDate: {
    title: 'Lịch ca — Ngày sản xuất',
    about:
      "Lịch ca theo ngày sản xuất, là ngày ca kết thúc. Mỗi ca chọn bắt đầu 'Hôm trước' (đêm trước) hay 'Trong ngày'.",
    days: ['Trong ngày', 'Hôm trước'],
    start: 'Ngày ca này bắt đầu (so với ngày sản xuất)',
    saved: 'Đã lưu lịch ca cho ngày sản xuất ',
  },
}

/**
 * `load` fills it, `change` edits its rows, and `view` and `save` read it. `kind` and `factory`
 * tell what the rows were read for, which need not be what is chosen now.
 */
const panel = {
  /** The day that is planned, and the day of the processing tab that it was last taken from; '' hides the panel. */
  day: '',
  taken: '',
  kind: byCoagulation as PlanKind,
  factory: '',
  rows: [] as PlanRow[],
  /** The rows as they were read. */
  opened: [] as PlanRow[],
  others: [] as ForeignShift[],
  problem: '',
  loading: false,
  /** Something was changed here and not saved. */
  changed: false,
  /** Counts the fillings, so that the fields of an earlier one are not taken over. */
  filled: 0,
}

/** What was changed and not saved, by factory and day: it comes back with its day. */
const unsaved = new Map<string, Pick<typeof panel, 'rows' | 'opened'>>()
/**
 * The factory is part of the key, since the same day has a plan of its own in each factory.
 */
const placeOf = (code: string, day: string) => `${code}|${day}`
// Days that were left with changes count as well, also when the day on screen has none.
askBeforeLeaving(() => panel.changed || unsaved.size > 0)

/** Reads the day's plan into the panel. A later call wins. */
async function load(kind: PlanKind, day: string) {
  // With calls 4 and 5 under way, `filled` is 5: call 4 finds another number after its reading and
  // gives up its result, whichever of the two is answered first.
  const turn = ++panel.filled
  const code = factory()
  // Put aside before the panel is overwritten, under the factory and day that the rows belong to
  // and not under those asked for now.
  if (panel.changed) unsaved.set(placeOf(panel.factory, panel.day), { rows: panel.rows, opened: panel.opened })
  beginLookBack(code, day)
  // `changed` goes back to false together with the emptied rows. Left true, a second call during
  // the reading would put the empty rows aside in place of the real changes.
  Object.assign(panel, { day, kind, factory: code, loading: true, problem: '', changed: false, rows: [], others: [] })
  redraw()
  try {
    // What other devices saved meanwhile counts here.
    for (const one of [day, otherDay(kind, day)]) forgetPlans(`${code}_${one}`)
    // The crews are not used here, but `crewOptions` needs them when the rows are drawn.
    const [definitions, plans] = await Promise.all([shiftDefinitions(), planPair(kind, day), loadCrews()])
    if (turn !== panel.filled) return
    panel.rows = lineGroupsOf(code).flatMap(({ id }) => planRows(kind, day, id, definitions, plans))
    // Copies, because `change` writes into the rows themselves. With shared objects `opened` would
    // follow each edit, and the save could not tell what the person changed.
    panel.opened = panel.rows.map((row) => ({ ...row }))
    panel.others = [
      ...foreignShifts(plans.own?.lineSchedules, day, kind, day),
      ...foreignShifts(plans.other?.lineSchedules, otherDay(kind, day), kind, day),
    ]
    // Rows that were put aside replace the fresh ones together with their own `opened`, so the
    // save still compares with what the person first saw. From then on `changed` stands for them
    // and the entry can go. After a failed reading this is not reached, and they stay in the map
    // for the next try.
    const mine = unsaved.get(placeOf(code, day))
    if (mine) Object.assign(panel, mine, { changed: true })
    unsaved.delete(placeOf(code, day))
  } catch (error) {
    // The error of an overtaken call must not cover the day that was asked for after it.
    if (turn === panel.filled) panel.problem = reasonOf(error)
  }
  if (turn === panel.filled) panel.loading = false
  redraw()
}

/** Shows the panel for the day of the processing tab; what somebody is entering for the same day stays. */
export async function renderDailyShiftSchedule(day: string) {
  if (!day) {
    panel.day = panel.taken = ''
    return redraw()
  }
  // The panel has a date field of its own. If the tab gave 6 March and somebody picked 8 March
  // here, another call with 6 March stays at 8 March, while a call with 7 March moves the panel to
  // 7 March.
  const wanted = day === panel.taken && panel.day ? panel.day : day
  panel.taken = day
  // The same day in another factory is another plan and has to be read.
  const same = wanted === panel.day && factory() === panel.factory
  // Reading again would replace the rows under somebody's hands. Without changes the day is read
  // anew, which also brings in what others saved.
  if (same && panel.changed) return redraw()
  await load(kindHere(), wanted)
}

async function save() {
  // Taken before the waiting, since the panel may show another day or factory when the save is
  // done.
  const { day, kind, rows, opened, factory: code } = panel
  // While a plan is being read, or after that has failed, `rows` is empty and there is nothing to
  // save.
  if (!day || panel.loading || panel.problem) return
  if (!SxPerm.guard('quanlyca', 'edit')) return
  // One incomplete row holds back the whole plan; nothing is stored in part.
  if (!rows.every(isComplete)) return notify('Vui lòng nhập đầy đủ giờ cho các ca đang hoạt động', 'warning')
  // Without a yes the save ends here, and the changes stay in the panel, still marked.
  if (!(await askOnce(overlappingShifts(rows), opened))) return
  try {
    // Then it is read anew: what was typed meanwhile would be gone.
    await withProgress('Đang lưu…', () => saveShiftPlan(kind, day, rows, opened))
  } catch (error) {
    // `changed` is left as it is, so the same rows can be saved once more.
    console.error('[lịch ca]', error)
    return notify(`Lỗi lưu lịch ca: ${reasonOf(error)}`, 'error')
  }
  notify(`${texts[kind.tag].saved}${showDay(day)}!`, 'success')
  // Whoever went to another day during the save had these rows put aside. They are stored now and
  // must not come back as unsaved.
  unsaved.delete(placeOf(code, day))
  // The panel shows something else by now, which this save must leave alone.
  if (panel.day !== day || panel.factory !== code) return
  // Has to come before `load`, which would otherwise put the saved rows aside and bring them back
  // marked as unsaved.
  panel.changed = false
  await load(kind, day)
}

/**
 * An id is the group and the index, such as `muNuoc_0`. An unknown one gives undefined, which
 * `change` passes over.
 */
const rowOf = (id: string) => panel.rows.find((row) => row.id === id)

/**
 * The way for every edit of a row on this screen. It writes into the row itself and marks the plan
 * as changed, also when the new value equals the old one.
 */
function change(row: PlanRow | undefined, values: Partial<PlanRow>) {
  if (!row) return
  Object.assign(row, values)
  panel.changed = true
  redraw()
}

/**
 * Two times that cannot be read are both null and so equal; the null check keeps them from
 * counting as an empty shift. 06:00 to 06:00 is one, unless the shift is open-ended.
 */
const isEmptyShift = ({ startTime, endTime, openEnded }: PlanRow) =>
  !openEnded && minutesOf(startTime) !== null && minutesOf(startTime) === minutesOf(endTime)

/** Also for a field that was just left. */
function checkTimes(id: string) {
  // Only a warning: the times stay as typed, and the drawing puts an outline around the end time.
  const row = rowOf(id)
  if (row && isEmptyShift(row)) notify('Giờ kết thúc trùng giờ bắt đầu — ca rỗng', 'warning')
  redraw()
}

function toggleOpenEnded(id: string) {
  const row = rowOf(id)
  // Writes into `row`, so the next line already sees the new value.
  change(row, { openEnded: !row?.openEnded })
  // The field for the end time exists only once the row is drawn with a fixed end, so the focus
  // waits for the next frame.
  if (row && !row.openEnded) requestAnimationFrame(() => document.getElementById(`schedEnd_${id}`)?.focus())
}

// ---- screens

function line(row: PlanRow, mayEdit: boolean) {
  const { id, active, openEnded } = row
  const text = texts[panel.kind.tag]
  // Locks the start day, the times, the open end and the crew. The tick box goes by the permission
  // alone, or a shift that was switched off could not be switched on again.
  const off = !active || !mayEdit
  const time = (field: 'startTime' | 'endTime', name: string, label: string) =>
    timeField({
      id: name,
      label: `${label} ${row.name}`,
      value: row[field],
      disabled: off,
      change(value) {
        // `retimed` can give more than the typed time: on a production day, a shift from 22:00
        // that gets the end 06:00 also moves its start to the evening before.
        change(row, retimed(panel.kind, row, { [field]: value }))
        // After `change`, because it looks at the row and not at the typed value.
        checkTimes(id)
      },
    })
  return html`<tr class=${active ? nothing : 'text-secondary'}>
    <td>
      <label class="form-check m-0 d-flex align-items-center gap-2"
        ><input
          type="checkbox"
          class="form-check-input mt-0"
          id="schedActive_${id}"
          .checked=${active}
          ?disabled=${!mayEdit}
          @change=${({ target }: Event) => change(row, { active: (target as HTMLInputElement).checked })}
        />
        <span>${row.name}</span></label
      >
    </td>
    <td class=${active ? 'k-two' : 'k-off'} data-label="Ngày bắt đầu">
      <select
        class="form-select form-select-sm"
        style="min-width:7.5rem"
        id="schedDay_${id}"
        title=${text.start}
        aria-label="${text.start}: ${row.name}"
        ?disabled=${off}
        @change=${({ target }: Event) => {
          change(row, { dayOffset: Number((target as HTMLSelectElement).value) as PlanRow['dayOffset'] })
        }}
      >
        ${choices(
          [
            { value: '0', label: text.days[0]! },
            { value: String(panel.kind.other), label: text.days[1]! },
          ],
          String(row.dayOffset),
        )}
      </select>
    </td>
    <td class=${active ? nothing : 'invisible k-off'} data-label="Từ">
      <div style="width:4.5rem">${time('startTime', `schedStart_${id}`, 'Giờ bắt đầu')}</div>
    </td>
    <td class=${active ? 'k-two' : 'invisible k-off'} data-label="Đến">
      <div class="d-flex align-items-center gap-2">
        ${
          openEnded
            ? html`<span title="Ca sản xuất đến khi hết mủ trong ngày">${DRUM} ${UNTIL_USED_UP}</span>`
            : html`<span
                  style="width:4.5rem;flex:none;border-radius:var(--bs-border-radius);${
                    isEmptyShift(row) ? 'outline:2px solid var(--k-warn)' : ''
                  }"
                  >${time('endTime', `schedEnd_${id}`, 'Giờ kết thúc')}</span
                >
                ${
                  endsNextDay(row)
                    ? html`<span
                        class="k-st info"
                        title="Ca xuyên đêm — kết thúc NGÀY HÔM SAU (ca thuộc về ngày bắt đầu)"
                        >+1 ngày</span
                      >`
                    : nothing
                }`
        }
        <button
          type="button"
          class=${openEnded ? 'btn btn-sm btn-outline-secondary active' : 'btn btn-sm btn-outline-secondary'}
          title="Chuyển giữa giờ cố định và chế độ hết mủ"
          aria-label="Chuyển giữa giờ cố định và chế độ hết mủ: ${row.name}"
          aria-pressed=${openEnded}
          ?disabled=${off}
          @click=${() => toggleOpenEnded(id)}
        >
          ${DRUM}
        </button>
      </div>
    </td>
    <td class=${active ? nothing : 'k-off'} data-label="Kíp">
      <select
        class="form-select form-select-sm"
        style="min-width:6rem"
        id="schedCrew_${id}"
        title="Ca thực hiện — kíp làm"
        aria-label="Ca thực hiện — kíp làm: ${row.name}"
        ?disabled=${off}
        @change=${({ target }: Event) => change(row, { crew: (target as HTMLSelectElement).value })}
      >
        ${crewOptions(row.crew)}
      </select>
    </td>
  </tr>`
}

function table() {
  const mayEdit = SxPerm.can('quanlyca', 'edit')
  // The groups of the factory that the rows were read for. With those of another one, rows whose
  // group is missing there would not be drawn.
  const groups = lineGroupsOf(panel.factory)
  return html`<div class="k-scroll">
    <table class="table table-sm k-table k-edit k-stack k-fields m-0">
      <thead>
        <tr>
          <th>Ca</th>
          <th>Ngày bắt đầu</th>
          <th>Từ</th>
          <th>Đến</th>
          <th>Kíp làm</th>
        </tr>
      </thead>
      ${groups.map(
        ({ id, name, desc }) =>
          html`<tbody>
            <tr>
              <th colspan="5" class="text-start">${name} <span class="fw-normal">(${desc})</span></th>
            </tr>
            ${repeat(
              panel.rows.filter(({ group }) => group === id),
              (row) => row.id,
              (row) => line(row, mayEdit),
            )}
          </tbody>`,
      )}
    </table>
  </div>`
}

/** "Ca 1 06:00–14:00 (20/12, mẻ 19/12)": what the same days hold for others. */
const foreign = ({ entry, day }: ForeignShift) => {
  // An open-ended shift has no fixed end to show, so the words take its place.
  const end = entry.openEnded ? UNTIL_USED_UP : entry.endTime
  // An entry with a coagulation day is named by its batch, any other by its production day.
  const of = entry.coagDate ? `mẻ ${showShortDay(entry.coagDate)}` : `ngày SX ${showShortDay(entry.prodDate)}`
  return `${entry.name} ${entry.startTime}–${end} (${showShortDay(day)}, ${of})`
}

function view() {
  if (!panel.day) return nothing
  const { title, about } = texts[panel.kind.tag]
  // The save button and the line about other shifts wait for this. A problem is shown before
  // anything else, with a retry that loads the same kind and day.
  const ready = !panel.loading && !panel.problem
  return html`<section class="card">
      <div class="card-header k-bar align-items-center">
        <label class="h6 m-0" for="scheduleDate" title=${about}>${title}</label>
        <span style="width:10rem"
          >${dateField({ id: 'scheduleDate', value: panel.day, change: (day) => void pick(day) })}</span
        >
        ${
          ready && SxPerm.can('quanlyca', 'edit')
            ? html`<span class="k-push" data-write data-action="saveDailyShiftSchedule"
                >${panel.changed ? html`<span class="k-st info">chưa lưu</span> ` : nothing}${busyButton('💾 Lưu lịch ca', saveDailyShiftSchedule)}</span
              >`
            : nothing
        }
      </div>
      ${
        panel.problem
          ? failure('Chưa đọc được lịch ca.', panel.problem, () => void load(panel.kind, panel.day))
          : panel.loading
            ? skeleton()
            : keyed(panel.filled, table())
      }
      ${
        ready && panel.others.length
          ? html`<div class="card-footer small text-secondary">
              Cùng những ngày này còn có: ${panel.others.map(foreign).join(' · ')}
            </div>`
          : nothing
      }
    </section>
    ${lookBack()}`
}

/**
 * An emptied date field changes nothing. `panel.taken` is left alone, so that the tab's next call
 * with its old day keeps the day picked here.
 */
async function pick(day: string) {
  if (day) await load(kindHere(), day)
}

/**
 * A failed write is told in a message and not thrown on to the caller.
 */
export const saveDailyShiftSchedule = () => save()

show('dailyShiftSchedule', view)

/**
 * Null while the field is not drawn; the callers below allow for that.
 */
const fieldOf = (id: string) => document.getElementById(id) as HTMLInputElement | null

publish({
  renderDailyShiftSchedule,
  saveDailyShiftSchedule,
  // Takes the day from the field itself; a missing field gives '' and `pick` then does nothing.
  onScheduleDateChange: () => pick(fieldOf('scheduleDate')?.value ?? ''),
  // For ('muNuoc', 0) it reads the box `schedActive_muNuoc_0` and changes the row `muNuoc_0`. A
  // box that is not in the page counts as not ticked.
  onScheduleShiftToggle: (group: string, index: number) =>
    change(rowOf(`${group}_${index}`), { active: !!fieldOf(`schedActive_${group}_${index}`)?.checked }),
  toggleShiftOpenEnded: toggleOpenEnded,
  validateSchedTimeRange: checkTimes,
  /** The badge follows from the row. */
  _updateSchedNextDayBadge: (_row: string) => redraw(),
  // This one and the next fix the kind themselves, whatever the factory works.
  _loadScheduleForDate: (day: string) => load(byCoagulation, day),
  _loadMuTapSchedule: (day: string) => load(byProduction, day),
  _saveMuTapSchedule: saveDailyShiftSchedule,
  // Judged against the kind and day on screen; `start` is the day of the document that the
  // schedules come from.
  _collectForeign: (schedules: LineSchedules | null, start: string) =>
    foreignShifts(schedules, start, panel.kind, panel.day),
})
