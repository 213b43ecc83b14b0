// The ovens as they work: each trolley at its place in the tunnel, now or while a past day is played.
import { html, nothing } from 'lit-html'
import { openMenu } from '#components/page/menu'
import { empty, failure, skeleton } from '#components/screens'
import { LINE_RECORDS, type LineRecord } from '#records/line-records'
import { dryingTrolleys, productionDay } from '#sanxuat/lines/core/line-days'
import {
  middleOfWork,
  type OvenRun,
  ovenRuns,
  type Placed,
  placesAt,
  poolDays,
  type TunnelTrolley,
} from '#sanxuat/drying/core/oven-tunnel'
import { SanxuatStages } from '#sanxuat/stages'
import { processing } from '#sanxuat/processing/processing-state'
import { absoluteMinutes, addDays, fromAbsoluteMinutes, minutesOf, showDay, timeNow, today } from '#utils/dates'
import { collection, db, query, where } from '#utils/db'
import { type LiveList, liveList } from '#utils/lists/live-list'
import { modules, publish } from '#utils/modules'
import { round, showNumber } from '#utils/numbers'
import { minuteTurned, modeButtons, newReplay, type Replay, replayBar, simulatorCard } from '#sanxuat/processing/replay'
import { openLineRecordTrace } from '#sanxuat/processing/forms'

/**
 * One object for both modes. Live mode reads the clock and ignores `day` and `minute`; replay
 * counts `minute` from midnight of `day`. `day` stays empty until `render` or `setMode` fills it.
 */
const state = { ...newReplay(), day: '', minute: 0 }
const dayInView = () => (state.mode === 'live' ? today() : state.day)
/**
 * Capped at 23:59, because the picture adds this to the midnight of the day in view and would
 * otherwise run into the next day.
 */
const minuteInView = () => (state.mode === 'live' ? minutesOf(timeNow())! : Math.min(1439, state.minute))

/**
 * The cast only satisfies the index type. A factory with no ovens set up gives an empty list,
 * which `ovens` answers with its own message.
 */
const ovensHere = () => ({
  ovens: SanxuatStages.OVEN_CONFIG[modules.currentFactory as 'A1'] ?? [],
  lines: SanxuatStages.getDCLinesForFactory(modules.currentFactory ?? ''),
})

// ---- the sheets around the day in view

interface Pool {
  /**
   * Factory and day as `factory|day`. `followSheets` compares it to tell whether the list at hand
   * still fits what is in view.
   */
  place: string
  /** Those of the day before stay in sight until these have come. */
  records: LineRecord[]
  list?: LiveList
  /**
   * Empty while all is well. Anything else makes `ovens` show the failure in place of the tunnel.
   */
  problem: string
}
let pool: Pool = { place: '', records: [], problem: '' }

/** They follow the store. Settles with the first answer, also when that is a failure. */
async function followSheets(): Promise<void> {
  const factory = modules.currentFactory ?? ''
  const day = dayInView()
  const place = `${factory}|${day}`
  // The clock calls this again and again. While factory and day stay the same and the list is
  // live, no new query is opened.
  if (pool.place === place && pool.list?.live) return pool.list.ready
  pool.list?.stop()
  const { before, after } = poolDays(ovensHere().lines.some(({ lineGroup }) => lineGroup === 'muTap'))
  const rows: LineRecord[] = []
  // The old sheets are carried over only within one factory: going from `A1|` one day to `A1|` the
  // next keeps them on screen, while going to `A2|` starts empty, so no trolley shows in a foreign
  // oven.
  const mine: Pool = { place, records: pool.place.startsWith(`${factory}|`) ? pool.records : [], problem: '' }
  // Put in place before the list is made, since the callbacks below compare `pool` with `mine` to
  // know whether they still count.
  pool = mine
  mine.list = liveList<LineRecord>(
    query(
      collection(db, LINE_RECORDS),
      where('factory', '==', factory),
      where('date', '>=', addDays(day, -before)),
      where('date', '<=', addDays(day, after)),
    ),
    {
      rows,
      keep: ({ deletedAt }) => !deletedAt,
      changed() {
        // `rows` belongs to the new list. It replaces the carried-over sheets only once loaded, so
        // the picture does not go blank in between.
        if (mine.list?.loaded) mine.records = rows
        // A list that was overtaken by another day or factory must not redraw the card.
        if (pool === mine) card.draw()
      },
      failed(error) {
        console.warn('[OvenSimulator] nạp phiếu lỗi:', error.message)
        // The fallback keeps this non-empty even for an error without a message, as `ovens` only
        // tests whether there is a text.
        mine.problem = error.message || 'lỗi tải'
      },
    },
  )
  return mine.list.ready
}

/**
 * Worked out anew at each call from the pool and the day in view, so there is no cached run to
 * reset when either changes.
 */
const runs = () => ovenRuns(dayInView(), pool.records, ovensHere())

// ---- the picture

/** Trolleys of neighbouring troughs differ. */
const colours = ['--k-ca1-soft', '--k-ca2-soft', '--k-ca3-soft', '--k-ca4-soft', '--k-ok-soft']
/**
 * The first trough picks the colour, modulo the five in the list: trough 7 gives index 2, trough 8
 * index 3, trough 12 again 2. A trolley without troughs counts as 0.
 */
const colourOf = ({ muongNos: [trough = 0] }: TunnelTrolley) => `var(${colours[Number(trough) % colours.length]})`

function cell({ trolley, overdue }: Placed, newest: string, waits = false) {
  const { trolleyNo, recordId, muongNos, timeIn, timeOut, taodongDate, date } = trolley
  const troughs = muongNos.length ? `M${muongNos.join(',M')}` : ''
  // Days are compared as text. A trolley whose latex day is unknown is not marked as overnight.
  const overnight = !!taodongDate && taodongDate < newest
  const title = [
    `Thùng #${trolleyNo}`,
    troughs,
    timeIn && `vào ${timeIn}`,
    timeOut ? `ra ${timeOut}` : 'CHƯA có giờ ra (nằm lại lò)',
    taodongDate && `đông ${showDay(taodongDate)}`,
    overnight && 'MỦ QUA ĐÊM (mẻ trước)',
  ]
  // Waiting wins over overdue in the choice of class. The click handler may name `OvenSimulator`,
  // declared further down, because it runs only when pressed.
  return html`<button
    type="button"
    class=${waits ? 'k-slot k-slot-next' : overdue ? 'k-slot k-slot-late' : 'k-slot'}
    style="background:${colourOf(trolley)}"
    title="${title.filter(Boolean).join(' · ')} — bấm để truy xuất"
    @click=${(event: MouseEvent) => OvenSimulator.pickAction(recordId, trolleyNo, event, date)}
  >
    <b class="d-block">#${trolleyNo}</b>${muongNos.map((trough, at) => html`${at ? ',' : ''}<wbr />M${trough}`)}
    ${
      overnight
        ? html`<span
            class="k-slot-mark d-block m-0 px-0"
            style="background:#7c3aed;font-size:.875rem"
            title="Mủ qua đêm — mẻ đánh đông trước"
            >◀ H.qua</span
          >`
        : nothing
    }
  </button>`
}
const free = html`<span class="k-slot"></span>`

function ovenRow(run: OvenRun, minute: number) {
  const { slots, waiting, exited } = placesAt(run, minute)
  const inside = slots.filter(Boolean).length
  // Fills the waiting lane up to its usual length: with `run.waiting` 6 and 2 trolleys there, 4
  // free places are drawn. They go to the left and the trolleys are reversed, so the first of
  // `waiting` stands next to the entrance.
  const before = Array.from({ length: Math.max(0, run.waiting - waiting.length) }, () => free)
  return html`<section>
    <h4 class="h6 mb-1">
      ${run.oven.name}
      <span class="fw-normal text-secondary"
        >${inside}/${run.capacity} thùng · chu kỳ ${showNumber(round(run.exitInterval, 1))} phút · ra: ${exited}</span
      >
    </h4>
    <div class="k-lane">
      <div class="k-lane-part" style="flex-grow:${run.waiting}" title="Thùng chờ vào lò">
        ${before} ${waiting.map((trolley) => cell({ trolley, overdue: false }, run.newestLatex, true)).reverse()}
      </div>
      <span title="Cửa vào">⬅</span>
      <div class="k-lane-part" style="flex-grow:${run.capacity}">
        ${slots.map((placed) => (placed ? cell(placed, run.newestLatex) : free))}
      </div>
      <span title="Cửa ra">➡</span>
    </div>
  </section>`
}

function ovens() {
  if (!ovensHere().ovens.length) return empty('Nhà máy này chưa cấu hình lò sấy.', nothing, '🔥')
  const { list, problem, records } = pool
  const again = () => void followSheets()
  if (problem) return failure('Không đọc được phiếu sấy.', 'Kiểm tra mạng rồi thử lại.', again)
  // The skeleton is only for when there is nothing at all to show; carried-over sheets are drawn
  // while the new ones load.
  if (!list?.loaded && !records.length) return skeleton()
  // Minutes on one scale across days, so that trolleys from the day before can be placed too:
  // 07:30 is the midnight of the day plus 450.
  const minute = absoluteMinutes(dayInView(), '00:00')! + minuteInView()
  return html`${runs().map((run) => ovenRow(run, minute))}
    <p class="text-secondary m-0">
      Bấm vào thùng để xem truy xuất đầy đủ · ⬅ Cửa vào · Cửa ra ➡
      <span class="k-slot-key k-slot-next ms-3"></span> chờ vào lò <span class="k-slot-key k-slot-late ms-3"></span> quá
      một lượt lò
    </p>`
}

function view() {
  const time = fromAbsoluteMinutes(minuteInView()).time
  const { mode, day, minute } = state
  return html`<section class="card">
    <div class="card-header k-bar align-items-center">
      <h3 class="h6 m-0">🔥 Mô phỏng lò sấy</h3>
      <span class="text-secondary">${mode === 'live' ? '⏱' : '🕓'} ${time} · ${showDay(dayInView())}</span>
      <div class="k-push">${modeButtons(mode, (chosen) => void OvenSimulator.setMode(chosen))}</div>
    </div>
    <div class="card-body vstack gap-3">
      ${
        mode === 'replay'
          ? replayBar({
              id: 'ovenSim',
              state,
              dayLabel: 'Ngày xem lại',
              day,
              chooseDay: (chosen) => void OvenSimulator.onDateChange(chosen),
              togglePlay: () => OvenSimulator.togglePlay(),
              minute,
              last: 1439,
              slide: (chosen) => OvenSimulator.onSlider(chosen),
              time,
              setSpeed: (speed) => OvenSimulator.setSpeed(speed),
            })
          : nothing
      }
      ${ovens()}
    </div>
  </section>`
}

// ---- its clock

const turned = minuteTurned()
/**
 * Moves the state on by one tick and returns true when there is something new to draw, false when
 * live time has not turned or the replay is paused.
 */
const card = simulatorCard(view, () => {
  if (state.mode === 'live') {
    if (!turned()) return false
    void followSheets() // it may be another day
    return true
  }
  if (!state.playing) return false
  state.minute += state.speed
  // Past midnight the surplus is kept: minute 1438 at speed 5 becomes 1443, which is minute 3 of
  // the next day. If that day is still to come, play stops at 1439 instead.
  if (state.minute < 1440) return true
  const next = addDays(state.day, 1)
  if (next > today()) Object.assign(state, { minute: 1439, playing: false })
  else {
    Object.assign(state, { day: next, minute: state.minute - 1440 })
    void followSheets()
  }
  return true
})

/** To where the ovens were at work. */
async function toTheMiddle() {
  // Remembered across the wait: if another day is chosen while the sheets load, this call must not
  // set the minute for it. Without a middle of work the present time of day is used.
  const day = state.day
  card.draw()
  await followSheets()
  if (state.day === day) state.minute = middleOfWork(runs(), day) ?? minutesOf(timeNow())!
  card.draw()
}

// ---- the menu of a trolley

let picked: { recordId: string; trolleyNo: number | string; day?: string } | undefined

export const OvenSimulator = {
  async render(box?: string) {
    // Set only when empty, so drawing the card again keeps the day that was chosen. A processing
    // day that is not in the past gives today.
    state.day ||= processing.date && processing.date < today() ? processing.date : today()
    card.place(box)
    await followSheets()
    card.draw()
  },
  async setMode(mode: Replay['mode']) {
    if (mode === state.mode) return
    // Play stops at each change of mode, while the speed and the chosen day stay.
    Object.assign(state, { mode, playing: false })
    if (mode === 'replay') {
      state.day ||= processing.date && processing.date < today() ? processing.date : today()
      return toTheMiddle()
    }
    await followSheets()
    card.draw()
  },
  async onDateChange(day: string) {
    // A cleared date field sends an empty day, which would leave nothing to query by.
    if (!day) return
    state.day = day
    await toTheMiddle()
  },
  togglePlay() {
    state.playing = !state.playing
    card.draw()
  },
  // Stays within the day, so the sheets at hand suffice and only the picture is redrawn.
  onSlider(minute: number) {
    state.minute = Number(minute)
    card.draw()
  },
  setSpeed(speed: number) {
    state.speed = Number(speed)
  },
  /** `day` tells the trolleys of a campaign apart, whose numbers begin again each day. */
  pickAction(recordId: string, trolleyNo: number | string, event: MouseEvent, day?: string) {
    // The menu entries take no arguments and read the trolley from here, so the last one pressed
    // counts.
    picked = { recordId, trolleyNo, day }
    openMenu(
      event,
      [
        { label: '🌡 Biểu đồ nhiệt thùng này', run: () => OvenSimulator.menuTemp() },
        { label: '🔍 Truy xuất mương→hồ→xe', run: () => OvenSimulator.menuTrace() },
      ],
      {
        id: 'ovenSimMenu',
        head: html`<h6 class="dropdown-header">Thùng #${trolleyNo}</h6>`,
        // By keyboard the press has no place: the menu opens at the trolley.
        ...(event.detail && { at: { x: event.clientX, y: event.clientY } }),
      },
    )
  },
  async menuTemp() {
    // Looked up when the entry is chosen, not when the menu opened. If the sheet has left the pool
    // by then, nothing happens.
    const record = pool.records.find(({ id }) => id === picked?.recordId)
    if (!record) return
    const { openTrolleyChart } = await import('./trolley-charts')
    await openTrolleyChart(record, picked!.trolleyNo, picked!.day)
  },
  menuTrace: () => picked && OvenSimulator.openTrace(picked.recordId, picked.trolleyNo),
  openTrace(recordId: string, trolleyNo: number | string) {
    void openLineRecordTrace(recordId, trolleyNo)
  },
  _version: '1',
  /** For the console: what the picture is made from. */
  async _debug(day?: string) {
    // Only mode and day are put back at the end; the minute is not touched here.
    const before = { mode: state.mode, day: state.day }
    if (day && day !== dayInView()) Object.assign(state, { mode: 'replay', day })
    pool.list?.stop()
    await followSheets()
    const shown = dayInView()
    const lines = [`NGÀY XEM ${shown} · NM ${modules.currentFactory} · pool ${pool.records.length} phiếu`]
    for (const record of pool.records) {
      const trolleys = dryingTrolleys(record)
      const { id, productionLine, date, taodongDate, stageData } = record
      if (trolleys.length)
        lines.push(
          `…${id.slice(-6)} DC=${productionLine} lò=${stageData?.say?.ovenId ?? ''} | ngàySX=${productionDay(record)} date=${date} đông=${taodongDate} ${trolleys.length} thùng #${trolleys[0]!.trolleyNo}–#${trolleys.at(-1)!.trolleyNo}`,
        )
    }
    lines.push(`── TRONG LÒ lúc ${fromAbsoluteMinutes(minuteInView()).time} ──`)
    for (const run of runs()) {
      const { slots, waiting, exited } = placesAt(run, absoluteMinutes(shown, '00:00')! + minuteInView())
      // Empty places drop out, so the count is of trolleys and not of slots.
      const inside = slots.flatMap((placed) => placed?.trolley ?? [])
      lines.push(
        `${run.oven.name}: ${inside.length}/${run.capacity} · ra ${exited} · chờ ${waiting.length} · tổng ${run.trolleys.length}`,
        inside.map(({ trolleyNo, timeIn, timeOut }) => `#${trolleyNo} ${timeIn}→${timeOut || '⏳'}`).join('  '),
      )
    }
    // The listing is already built by now, so the pool can go back to the day in view without
    // being waited for.
    Object.assign(state, before)
    void followSheets()
    const listing = lines.join('\n')
    console.warn(listing) // less is not printed
    alert(listing)
    return listing
  },
}

publish({ OvenSimulator })
console.log(`[OvenSimulator] loaded ${OvenSimulator._version}`)
