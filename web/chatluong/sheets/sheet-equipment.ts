// The dialog in which a tester says which instruments tested which lots, and when. It changes the sheet on the page; the
// sheet's own save stores it.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { type Dialog, openDialog } from '#components/dialog'
import { redraw } from '#components/screens'
import { timeField } from '#components/fields/time-cell'
import { showToast } from '#components/toast'
import type { EquipmentRun, TimeSlot } from '#records/laboratory-sheets'
import { publish } from '#utils/modules'
import type { SheetState } from '#chatluong/sheets/core/gathering'
import {
  chosenInstruments,
  endsFirst,
  INDICATOR_TIME_EQUIP_CONFIG,
  instrumentsFor,
  instrumentsOf,
  type MethodEquipment,
  modernRun,
  namedInstruments,
  instrumentsUsed,
  overlappingRuns,
  runsOfLot,
  whyUnfit,
} from '#chatluong/sheets/core/equipment-rules'
import { mergeRuns } from '#chatluong/sheets/core/sheet-merge'
import { definitionOf, type SheetKind } from '#chatluong/terms/core/indicators'
import { ensureCalibListLoaded, offeredInstruments } from '#chatluong/equipment/instruments'
import { equipment } from '#chatluong/frame/page'
import { openSheets } from './sheet-day'
import type { Versions } from '#utils/together/merge'
import { isEqual } from '#utils/together/merge'

/** Why an instrument should not be used; a test of an earlier day keeps what was known then. */
const warningOf = (name: string, day: string, { warnings }: EquipmentRun = {}) =>
  warnings?.[name] ?? whyUnfit(name, day, offeredInstruments(), equipment)

/**
 * The current choice comes first even when it is no longer among the offered names, since the
 * select could not show it otherwise. The set drops its second mention: with B chosen and A, B
 * offered, the list is B, A. An instrument with a warning stays selectable and carries the reason
 * in its label.
 */
const offer = (names: readonly string[], now: string, day: string, run: EquipmentRun) =>
  choices(
    [...new Set([...(now ? [now] : []), ...names])].map((value) => {
      const why = warningOf(value, day, run)
      return { value, label: why ? `⚠️ ${value} – ${why}` : value }
    }),
    now,
    '-- Chọn --',
  )

/**
 * Blank names, which stand for selects not yet filled, are skipped before any check. Without a
 * single warning it renders nothing, so no empty box appears.
 */
const caution = (names: readonly string[], day: string, run: EquipmentRun) => {
  const found = names.flatMap((name) => {
    const why = name && warningOf(name, day, run)
    return why ? `${name}: ${why}` : []
  })
  return found.length
    ? html`<div class="alert alert-warning py-1 px-2 m-0" role="alert">
        ⚠️ ${found.join(' · ')}. Phiếu sẽ ghi lại điều này.
      </div>`
    : nothing
}

/** What colleagues have saved while the dialog was open stays. */
const withOthers = (versions: Versions<EquipmentRun[]>) =>
  isEqual(versions.stored, versions.shown) ? versions.mine : mergeRuns(versions)

interface Sheet {
  kind: SheetKind
  indicator: string
  /** As it is by then: it is read again while the dialog is open. */
  state: () => SheetState
  /** Lots that have no row yet but are tested on this day. */
  lots: readonly string[]
  /** For times without a date. */
  date: string
  /**
   * When true, the fieldset is disabled and the dialog gets no save action.
   */
  readOnly: boolean
}

/**
 * Lots are ordered by their leading number, so 9 comes before 10, and equal numbers such as 91 and
 * 91A fall back to text order. A comparison with a lot that has no leading digits gives NaN, which
 * is falsy, so text order decides there too.
 */
const sorted = (lots: Iterable<string>) =>
  [...new Set(lots)].sort((a, b) => Number.parseInt(a, 10) - Number.parseInt(b, 10) || a.localeCompare(b))

/** The text of the sheet's equipment field. */
export function equipmentLabel(runs: readonly EquipmentRun[] = []) {
  // The sign relies on the warnings recorded in the runs, not on a new check. Runs that name no
  // instrument still give the placeholder; two runs using A and B read "2 lần - A, B".
  const names = instrumentsUsed(runs)
  const sign = runs.some(({ warnings }) => Object.keys(warnings ?? {}).length) ? '⚠️ ' : ''
  return names.length ? `${sign}${runs.length} lần - ${names.join(', ')}` : 'Chọn thiết bị...'
}
/**
 * A sheet that is not open counts as one without runs. Leaving out the lot asks for the runs of
 * the whole sheet.
 */
export const instrumentNames = (state: Partial<SheetState> | undefined, lot?: string) =>
  namedInstruments(runsOfLot(state?.equipAssignments ?? [], lot)).join(', ')

/** The instruments that a printed sheet names, of one lot or of all. */
const getEquipNamesForPDF = (type: SheetKind, indicator: string, lot?: string) =>
  instrumentNames(openSheets[type]?.[indicator], lot)

/**
 * Edits go to a private copy of the runs, and confirming merges that copy into the sheet as it
 * stands at that moment. Three versions therefore matter: what was shown at opening, what the
 * tester made of it, and what the sheet holds by then.
 */
export function openEquipment({ kind, indicator, state, lots: more, date, readOnly }: Sheet) {
  // Only an SVR indicator with an entry in the configuration gets the form with time slots and
  // fixed categories; everything else gets the free list of instruments.
  const method = kind === 'SVR' ? INDICATOR_TIME_EQUIP_CONFIG[indicator] : undefined
  // The runs as first shown are kept untouched as the base of the later merge. Editing them in
  // place would make the tester's changes look as if they had been there from the start.
  const { rows, equipAssignments: before = [] } = state()
  const lots = sorted([...more, ...rows.map(({ lot }) => String(lot ?? '')).filter(Boolean)])
  // Only what is confirmed reaches the sheet.
  let runs = (JSON.parse(JSON.stringify(before)) as EquipmentRun[]).map(modernRun)
  // The single blank name makes the free form open with one empty select instead of none.
  const fresh = (of: string[]): EquipmentRun => ({ lots: of, equipNames: [''] })
  // A sheet with no runs starts with one that covers all its lots. Without lots there is nothing
  // to assign, and the body shows only a hint.
  if (!runs.length && lots.length) runs = [fresh(lots)]
  const label = definitionOf(kind, indicator)?.label ?? indicator
  // The dialog opens without waiting for the instrument list; the redraw brings in the choices and
  // warnings once it has arrived.
  void ensureCalibListLoaded().then(redraw)

  // Every edit must pass through here, because the runs are plain objects changed in place and the
  // screen does not follow them by itself. The work comes first so that the redraw shows its
  // outcome.
  const change = (dialog: Dialog, work: () => void) => {
    work()
    dialog.changed = true
    redraw()
  }
  openDialog({
    id: 'equipAssignModal',
    size: 'lg',
    title: html`<span id="equipAssignTitle"
      >${method ? 'TG thực hiện & Thiết bị' : 'Thiết bị sử dụng'} - ${label}</span
    >`,
    body: (dialog) =>
      html`<fieldset id="equipAssignModalBody" class="d-grid gap-3" ?disabled=${readOnly}>
        ${lots.length ? nothing : html`<p class="m-0">Chưa có lô nào. Vui lòng nhập liệu trước.</p>`}
        ${
          lots.length
            ? runs.map((run, at) =>
                runView({
                  run,
                  at,
                  lots,
                  method,
                  indicator,
                  day: date,
                  change: (work) => change(dialog, work),
                  remove,
                }),
              )
            : nothing
        }
        ${
          lots.length && !readOnly
            ? button('➕ Thêm lần', () => change(dialog, () => runs.push(fresh(untested()))), {
                look: 'btn btn-outline-secondary w-auto',
              })
            : nothing
        }
      </fieldset>`,
    save:
      readOnly || !lots.length
        ? undefined
        : {
            label: '✔ Xong',
            run() {
              // Warnings are settled before the merge so that they travel with the runs. A warning
              // already recorded for a name is kept as it was, a name no longer used loses its
              // warning, and a run left with none loses the whole field.
              for (const run of runs) {
                const why = instrumentsUsed([run]).map((name) => [name, warningOf(name, date, run)])
                const warnings = Object.fromEntries(why.filter(([, text]) => text)) as Record<string, string>
                if (Object.keys(warnings).length) run.warnings = warnings
                else delete run.warnings
              }
              // The sheet is read again here, since it may have been replaced while the dialog was
              // open. If its runs still equal those first shown, the tester's version is taken
              // whole, so removed runs really go; otherwise the two are merged.
              const now = state()
              now.equipAssignments = withOthers({ shown: before, mine: runs, stored: now.equipAssignments ?? [] })
              // Overlapping times are only reported: the runs are already on the sheet by now, and
              // the toast does not hold them back.
              const warnings = overlappingRuns(indicator, runs)
              if (warnings.length) showToast(`⚠️ ${warnings.join(' · ')}`, 'warning')
              redraw()
            },
          },
  })

  /** A further run is for the lots that no run has yet. */
  function untested() {
    // Lots are compared as text because a stored run may hold them as numbers. With lots 91, 92
    // and 93 and a run on 91 and 92, the next run starts with 93; once all are taken it starts
    // with no lot ticked.
    const taken = new Set(runs.flatMap((run) => run.lots ?? []).map(String))
    return lots.filter((lot) => !taken.has(lot))
  }
  function remove(at: number) {
    // The position comes from the last drawing, so the redraw after each change is what keeps the
    // buttons pointing at the right runs.
    runs.splice(at, 1)
  }
}

interface RunView {
  /**
   * This is the dialog's own working copy, and the controls write straight into it; each such
   * write has to be wrapped in change.
   */
  run: EquipmentRun
  at: number
  lots: readonly string[]
  method?: MethodEquipment
  indicator: string
  day: string
  change: (work: () => void) => void
  remove: (at: number) => void
}

/**
 * Ticking a lot first takes it out of the list and then appends it, so it can never stand there
 * twice, whether it was stored as text or as a number. Unticking 91 in a run on 91 and 92 leaves
 * 92.
 */
const runView = ({ run, at, lots, method, indicator, day, change, remove }: RunView) =>
  html`<section class="card card-body gap-3" aria-label="Lần ${at + 1}">
    <div class="k-bar align-items-center">
      <h3 class="h6 m-0">Lần ${at + 1}</h3>
      <button
        type="button"
        class="btn btn-outline-secondary btn-sm k-push"
        aria-label="Xóa lần ${at + 1}"
        @click=${() => change(() => remove(at))}
      >
        ✕ Xóa lần
      </button>
    </div>
    <div class="k-bar" role="group" aria-label="Lô của lần ${at + 1}">
      ${lots.map(
        (lot) =>
          html`<label class="form-check m-0 me-2">
            <input
              type="checkbox"
              class="form-check-input"
              .checked=${!!run.lots?.some((one) => String(one) === lot)}
              @change=${({ target }: Event) =>
                change(() => {
                  const others = (run.lots ?? []).filter((one) => String(one) !== lot)
                  run.lots = (target as HTMLInputElement).checked ? [...others, lot] : others
                })}
            />
            ${lot}
          </label>`,
      )}
    </div>
    ${method ? timed(run, method, indicator, day, change) : free(run, indicator, day, change)}
    ${caution(instrumentsUsed([run]), day, run)}
  </section>`

function timed(run: EquipmentRun, method: MethodEquipment, indicator: string, day: string, change: RunView['change']) {
  // Stored parts override the defaults: a slot holding only a start of 08:00 comes back with an
  // empty end and the sheet's day as its date.
  const slot = (key: string): TimeSlot => ({ start: '', end: '', date: day, ...run.times?.[key] })
  // The whole slot is written, not just the edited part, so the default date is stored along with
  // the first time entered. Other slots of the run are carried over.
  const set = (key: string, part: keyof TimeSlot, value: string) =>
    change(() => (run.times = { ...run.times, [key]: { ...slot(key), [part]: value } }))
  // An end before its start only shows a notice and blocks nothing, as work may run past midnight.
  // Choosing an instrument rewrites three fields together: the choice by category, a separate copy
  // of it in equipTRO, and equipNames as a flat list without blanks or repeats, so A, A and an
  // empty choice give just A. The resolution displays 0.1 while unset, but is stored only once
  // somebody picks a value.
  return html`${method.times.map(({ key, label }) => {
      const { start, end, date } = slot(key)
      return html`<div class="d-flex flex-wrap align-items-center gap-2">
        <span class="col-12 col-md-4">${label}</span>
        <div style="width:5.5rem">
          ${timeField({ value: start, label: `${label}, bắt đầu`, change: (time) => set(key, 'start', time) })}
        </div>
        –
        <div style="width:5.5rem">
          ${timeField({ value: end, label: `${label}, kết thúc`, change: (time) => set(key, 'end', time) })}
        </div>
        <div style="width:9rem">
          ${dateField({ value: date, label: `${label}, ngày`, change: (value) => set(key, 'date', value) })}
        </div>
        ${
          endsFirst(key, { start, end, date })
            ? html`<span class="text-danger" role="status">Kết thúc trước giờ bắt đầu: qua đêm?</span>`
            : nothing
        }
      </div>`
    })}
    <div class="row g-2">
      ${method.equip.map((category) => {
        const { key, label } = category
        const now = chosenInstruments(run)[key] ?? ''
        const offered = instrumentsOf(offeredInstruments(), indicator, category)
        return html`<label class="col-md-4">
          <span class="form-label">${label}</span>
          <select
            class="form-select"
            @change=${({ target }: Event) =>
              change(() => {
                const fixed = { ...chosenInstruments(run), [key]: (target as HTMLSelectElement).value }
                run.equipFixed = fixed
                run.equipTRO = { ...fixed }
                run.equipNames = [
                  ...new Set(method.equip.map((one) => fixed[one.key]).filter((name) => !!name)),
                ] as string[]
              })}
          >
            ${offer(offered, now, day, run)}
          </select>
        </label>`
      })}
      ${
        method.resolutionOptions &&
        html`<label class="col-md-4">
          <span class="form-label">Độ phân giải</span>
          <select
            class="form-select"
            @change=${({ target }: Event) =>
              change(() => (run.resolution = Number((target as HTMLSelectElement).value)))}
          >
            ${choices(
              method.resolutionOptions.map(({ value, label }) => ({ value: String(value), label })),
              String(run.resolution ?? 0.1),
            )}
          </select>
        </label>`
      }
    </div>`
}

function free(run: EquipmentRun, indicator: string, day: string, change: RunView['change']) {
  const names = run.equipNames ?? []
  const offered = instrumentsFor(offeredInstruments(), indicator)
  return html`<div class="d-grid gap-2">
    ${names.map(
      (name, at) =>
        html`<div class="input-group">
          <select
            class="form-select"
            aria-label="Thiết bị ${at + 1}"
            @change=${({ target }: Event) => change(() => (names[at] = (target as HTMLSelectElement).value))}
          >
            ${offer(offered, name, day, run)}
          </select>
          <button
            type="button"
            class="btn btn-outline-secondary"
            aria-label="Bỏ thiết bị ${at + 1}"
            @click=${() => change(() => names.splice(at, 1))}
          >
            ✕
          </button>
        </div>`,
    )}
    ${button('➕ Thêm thiết bị', () => change(() => (run.equipNames = [...names, ''])), {
      look: 'btn btn-outline-secondary btn-sm w-auto',
    })}
  </div>`
}

// Both lookups are offered by name through the module registry: the first takes a sheet state, the
// second finds the open sheet by kind and indicator.
publish({ _getEquipNamesFromState: instrumentNames, getEquipNamesForPDF })
