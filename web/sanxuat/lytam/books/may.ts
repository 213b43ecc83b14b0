// The centrifuges of the day: start and end of every cycle, typed where they stand.
import { button } from '#components/button'
import { usageNote } from '#components/page/narrow'
import { html, nothing } from 'lit-html'
import { unlessTyped } from '#components/fields/unless-typed'
import { ask } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { onDrawn } from '#components/page/drawing'
import { redraw } from '#components/screens'
import { enterField } from '#components/fields/sheet-keys'
import { showToast } from '#components/toast'
import type { MachineRun, MachineDay } from '#records/latex-workbook'
import { beginsTooEarly, cycleLength, gioTuPhut, isCycleSlip, tongMay } from '#sanxuat/lytam/core/times'
import { printButton, noRows, bookHeading, timeCell } from '#sanxuat/lytam/cells'
import { workOf } from '#sanxuat/late-work'
import { N_MAY } from '#sanxuat/lytam/specification'
import { saveRow, enteredByBoth, rowWrite } from '#sanxuat/lytam/rows'
import {
  readDay,
  addToWorkbook,
  mayOrRefuse,
  chooseDay,
  mayDo,
  refNgay,
  TabLyTam,
  isDayUnread,
} from '#sanxuat/lytam/workbook'
import { addDays, timeNow, today, showDay } from '#utils/dates'
import { sum } from '#utils/numbers'

const machines = Array.from({ length: N_MAY }, (_, at) => String(at + 1))
const entry = (machine: string): MachineDay => TabLyTam._doc.may?.[machine] ?? {}
const cyclesOf = (machine: string) => entry(machine).cyc ?? []
/** Who may only add starts a machine's list, and no more. */
const rightOf = (machine: string) => (cyclesOf(machine).length ? 'edit' : 'create')

// ---- what the night before left running

let still: { day: string; machines: string[] } | undefined

/** Past midnight a machine runs on in the book of the day before: its end belongs there. */
export async function open() {
  const day = TabLyTam._ngay
  if (day !== today()) return
  const before = addDays(day, -1)
  const book = await readDay(before).catch(() => null) // only a hint
  const runs = (machine: string) => {
    const last = book?.may?.[machine]?.cyc?.at(-1)
    return !!last?.bd && !last.kt
  }
  still = { day: before, machines: machines.filter(runs) }
  redraw()
}

const running = () =>
  still?.machines.length && addDays(TabLyTam._ngay, -1) === still.day
    ? html`<div class="alert alert-warning k-bar align-items-center m-0" role="status">
        <span class="flex-fill"
          >Máy ${still.machines.join(', ')}: chu kỳ ngày ${showDay(still.day)} chưa ghi giờ kết thúc.</span
        >
        ${button(`Ghi ở ngày ${showDay(still.day)}`, () => chooseDay(still!.day))}
      </div>`
    : nothing

// ---- the book

/** Cycles last 2 to 4 hours: a longer one is shown with its length, which tells the slip. */
const USUAL_MINUTES = 6 * 60
function length(cycle: MachineRun, above?: MachineRun) {
  const minutes = cycleLength(cycle) ?? 0
  if (minutes > USUAL_MINUTES)
    return html`<span class=${isCycleSlip(cycle) ? 'k-st bad text-wrap' : 'k-st warn text-wrap'} role="alert"
      >${gioTuPhut(minutes)} — xem lại giờ${isCycleSlip(cycle) ? ', chưa tính vào tổng' : ''}</span
    >`
  return beginsTooEarly(cycle, above)
    ? html`<span class="k-st warn text-wrap" role="alert">Chu kỳ trước chưa kết thúc — xem lại giờ</span>`
    : nothing
}

const startOf = (machine: string, at: number) => `may${machine}-${at}-bd`

/** Enter goes on to the next time of the machine, and at last to the button that adds a cycle. */
function keys(event: KeyboardEvent) {
  const [field, card] = [event.target as HTMLElement, event.currentTarget as HTMLElement]
  if (event.key !== 'Enter' || event.isComposing || !field.matches('input')) return
  const stops = [...card.querySelectorAll<HTMLInputElement | HTMLButtonElement>('input, [data-add]')]
  const next = stops[stops.indexOf(field as HTMLInputElement) + 1]
  if (!next) return
  event.preventDefault()
  if (next instanceof HTMLInputElement) enterField(next)
  else next.focus()
}

const card = (machine: string) => {
  const cycles = cyclesOf(machine)
  const { hd, vs, n } = tongMay(cycles)
  const may = mayDo(rightOf(machine))
  const cell = (at: number, field: keyof MachineRun, label: string) =>
    timeCell({
      id: field === 'bd' ? startOf(machine, at) : `may${machine}-${at}-${field}`,
      label: `Máy ${machine}, chu kỳ ${at + 1}, ${label}`,
      value: cycles[at]![field],
      disabled: !may,
      change: (time) => void changeTime(machine, at, field, time),
    })
  return html`<section class="card">
    <div class="card-header k-bar align-items-center">
      <h3 class="h6 m-0">Máy ${machine}</h3>
      <span class=${n ? 'k-push' : 'k-push text-secondary'}
        >${n ? `HĐ ${gioTuPhut(hd)} · VS ${gioTuPhut(vs)}` : 'chưa chạy'}</span
      >
    </div>
    <div
      class="card-body d-grid gap-2"
      style="align-content:start"
      @keydown=${keys}
      @focusin=${() => (begun = { machine, day: TabLyTam._ngay, cycles: cyclesOf(machine) })}
    >
      ${cycles.map(
        (_, at) =>
          html`<div class="d-flex align-items-center gap-2">
              <span class="flex-shrink-0">CK${at + 1}</span>
              ${cell(at, 'bd', 'bắt đầu')} – ${cell(at, 'kt', 'kết thúc')}
              ${
                may
                  ? html`<button
                      type="button"
                      class="btn btn-link px-2"
                      title="Xoá chu kỳ"
                      aria-label="Xoá chu kỳ ${at + 1} của máy ${machine}"
                      data-write
                      @click=${() => removeCycle(machine, at)}
                    >
                      ×
                    </button>`
                  : nothing
              }
            </div>
            ${length(cycles[at]!, cycles[at - 1])}`,
      )}
      ${
        may
          ? html`<button
              type="button"
              class="btn btn-outline-secondary"
              style="justify-self:start"
              data-write
              data-add
              @click=${() => addCycle(machine)}
            >
              + chu kỳ
            </button>`
          : nothing
      }
      <input
        class="form-control"
        aria-label="Ghi chú của máy ${machine}"
        placeholder="Ghi chú (vít skim, sự cố…)"
        autocomplete="off"
        ?disabled=${!may}
        .value=${unlessTyped(entry(machine).ghiChu)}
        @change=${({ target }: Event) => saveNote(machine, (target as HTMLInputElement).value)}
      />
    </div>
  </section>`
}

export function view() {
  const head = bookHeading('⚙️ Sổ theo dõi vận hành máy ly tâm', 'Phụ lục 3d', printButton('inMay'))
  if (!TabLyTam._docOk && !isDayUnread()) return [head, noRows('Chưa đọc được ngày này.')] // machines that ran would seem to stand
  const ran = machines.map((machine) => tongMay(cyclesOf(machine))).filter(({ n }) => n)
  return html`${head}
    ${usageNote(
      html`<p class="text-secondary m-0">
        Ghi giờ bắt đầu – kết thúc từng chu kỳ của mỗi máy (thường 2 / 2,5 / 3 / 3,5 / 4 giờ, theo Phiếu triển khai sản
        xuất). Thời gian ngừng vệ sinh = khoảng giữa 2 chu kỳ liên tiếp. Ca trưởng giám sát.
      </p>`,
    )}
    ${running()}
    <p class="m-0">
      <b>${ran.length}/${N_MAY}</b> máy chạy · Tổng hoạt động <b>${gioTuPhut(sum(ran.map(({ hd }) => hd)))}</b> · Tổng
      ngừng vệ sinh <b>${gioTuPhut(sum(ran.map(({ vs }) => vs)))}</b>
    </p>
    <div class="d-grid gap-3" style="grid-template-columns:repeat(auto-fill,minmax(min(100%,19rem),1fr))">
      ${machines.map(card)}
    </div>`
}

// ---- writing

const alike = (a: MachineRun | undefined, b: MachineRun | undefined) =>
  (a?.bd ?? null) === (b?.bd ?? null) && (a?.kt ?? null) === (b?.kt ?? null)

/**
 * The place of a cycle in the stored list, for a change of the one that stands at `at` in the list that somebody sees.
 * -1 when it is another list by now.
 */
export function placeOf(stored: readonly MachineRun[], seen: readonly MachineRun[], at: number): number {
  const { bd, kt } = seen[at]!
  const isIt = (cycle: MachineRun) => alike(cycle, seen[at])
  if (stored[at] && isIt(stored[at])) return at
  if (stored.some(isIt)) return stored.findIndex(isIt)
  // One of its times was typed meanwhile; of an empty one, any.
  const others = stored.map((cycle) => !seen.some((one) => alike(one, cycle)))
  if (!bd && !kt) return stored.length === seen.length && others[at] ? at : -1
  return stored.findIndex((cycle, place) => others[place] && ((bd && cycle.bd === bd) || (kt && cycle.kt === kt)))
}

/** A machine runs one cycle at a time: which of the cycles that others have written since is this one, too. */
function meanwhile(stored: readonly MachineRun[], seen: readonly MachineRun[], mine: MachineRun) {
  const span = ({ bd, kt }: MachineRun) => [bd, kt && bd && kt > bd ? kt : '24:00'] as const
  const [from, to] = span(mine)
  return stored.find((cycle) => {
    const [start, end] = span(cycle)
    return !seen.some((one) => alike(one, cycle)) && from && start && from < end && start < to
  })
}

const replaced = (cycles: readonly MachineRun[], at: number, times: MachineRun | null) => [
  ...cycles.slice(0, at),
  ...(times ? [{ ...cycles[at], ...times }] : []),
  ...cycles.slice(at + 1),
]

interface CycleChange {
  machine: string
  day: string
  /** The list that the person sees, and the place in it; behind its end for a new cycle. */
  seen: MachineRun[]
  at: number
  /** What was typed; null takes the cycle out. */
  times: MachineRun | null
}
/** On the list as it is stored at that moment: several shifts may type at once. */
const changeCycle = workOf('chuKy', async (transaction, change: CycleChange, { late, stamps, both }) => {
  const { machine, day, seen, at, times } = change
  const stored = (await transaction.get(refNgay(day))).data()?.may?.[machine]?.cyc ?? []
  const isNew = at === seen.length
  if (late && isNew && stored.some((cycle) => alike(cycle, times!))) return // it has arrived before
  const twin = isNew && meanwhile(stored, seen, times!)
  const said = `chu kỳ bắt đầu ${twin && twin.bd} (bạn nhập ${times?.bd})`
  if (twin && !late) throw new Error(`người khác vừa ghi ${said}.`)
  if (twin) both([said])
  const place = isNew ? stored.length : placeOf(stored, seen, at)
  if (place < 0) throw new Error('chu kỳ này vừa được người khác sửa, xem lại rồi ghi lần nữa.')
  if (!isNew && times) both(enteredByBoth(stored[place]!, seen[at]!, times))
  transaction.set(...rowWrite('may', machine, { cyc: replaced(stored, place, times) }, day, stamps))
})

/** This person's last change: the list as the page showed it then, and as it is with the change. */
let last: { shown: readonly MachineRun[]; left: Promise<MachineRun[]> } | undefined
/** Who types start and end in one go is faster than the line: the page still shows the list from before the start. */
async function seenBy(shown: MachineRun[], before: typeof last) {
  const left = before?.shown === shown ? await before.left.catch(() => shown) : shown
  return left.length < shown.length ? shown : left
}

async function change(machine: string, at: number, times: MachineRun | null) {
  if (!mayOrRefuse(rightOf(machine))) {
    redraw()
    return false
  }
  const [day, shown, before] = [TabLyTam._ngay, cyclesOf(machine), last]
  const said = times ? Object.values(times).join(' – ') || 'trống' : 'xoá'
  const write = async () => {
    const seen = await seenBy(shown, before)
    const place = at === shown.length ? seen.length : at
    const title = `Máy ${machine}, chu kỳ ${at + 1} ngày ${showDay(day)}: ${said}`
    await changeCycle({ machine, day, seen, at: place, times }, title)
    return replaced(seen, place, times)
  }
  last = { shown, left: write() }
  try {
    await last.left
    return true
  } catch (error) {
    console.error('[LyTam]', error)
    showToast(`Lỗi lưu máy ${machine}: ${reasonOf(error)}`, 'error')
    return false
  }
}

/** On the day itself a new cycle begins now; who writes the day down afterwards types over it. */
async function addCycle(machine: string) {
  const at = cyclesOf(machine).length
  added = startOf(machine, at)
  if (!(await change(machine, at, { bd: TabLyTam._ngay === today() ? timeNow() : null, kt: null }))) added = ''
}
let added = ''
onDrawn(() => {
  const start = added && document.getElementById(added)
  if (!start) return
  added = ''
  enterField(start as HTMLInputElement)
})

/** The cycles that somebody saw when he went into a cell: with one that a colleague takes out meanwhile, others move up. */
let begun: { machine: string; day: string; cycles: readonly MachineRun[] } | undefined

function changeTime(machine: string, at: number, field: keyof MachineRun, time: string) {
  const now = cyclesOf(machine)
  const isFewer = begun?.machine === machine && begun.day === TabLyTam._ngay && now.length < begun.cycles.length
  const place = isFewer ? placeOf(now, begun!.cycles, at) : at
  if (now[place]) return change(machine, place, { [field]: time || null })
  showToast(`Chu kỳ ${at + 1} của máy ${machine} vừa được người khác xoá: chưa ghi ${time}.`, 'error')
  return redraw()
}

async function removeCycle(machine: string, at: number) {
  const { bd, kt } = cyclesOf(machine)[at] ?? {}
  const question = `Xoá chu kỳ ${at + 1} (${bd ?? '…'} – ${kt ?? '…'}) của máy ${machine}?`
  if ((bd || kt) && !(await ask({ title: question, yes: 'Xoá', no: 'Giữ lại', danger: true }))) return
  await change(machine, at, null)
}

async function saveNote(machine: string, text: string) {
  if (!mayOrRefuse(rightOf(machine))) return redraw()
  try {
    const note = text.trim() || null
    await saveRow(
      'may',
      machine,
      { ghiChu: note },
      TabLyTam._ngay,
      entry(machine),
      `Máy ${machine}: ${note ?? 'xoá ghi chú'}`,
    )
  } catch (error) {
    console.error('[LyTam]', error)
    showToast(`Lỗi lưu máy ${machine}: ${reasonOf(error)}`, 'error')
  }
}

addToWorkbook({ _mayThemCK: addCycle, _mayDoi: changeTime, _mayXoaCK: removeCycle, _mayGhi: saveNote })
