// One card for each storage compartment of the coagulum line: the bales of each shift, the trolleys that have left the oven,
// and their way into finished lots.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { busyButton, reasonOf } from '#components/dialog'
import { openMenu } from '#components/menu'
import { empty, failure, redraw, skeleton } from '#components/screens'
import { unlessTyped } from '#components/unless-typed'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import type { LineRecord } from '#records/line-records'
import { compartmentBales, wholeNumber } from '#sanxuat/bales/core/bales'
import type { CountedShift } from '#sanxuat/campaigns/core/campaign-clock'
import type { CompartmentTrolley } from '#sanxuat/compartments/core/compartment-trolleys'
import { balesByGrade, type GradeBales } from '#sanxuat/compartments/core/coagulum-balance'
import { lotCode } from '#sanxuat/lots/core/finished-lots'
import type { PlannedLots } from '#sanxuat/lots/core/lot-planner'
import { campaignLabel, campaignSpan, compartmentKey } from '#sanxuat/lines/core/line-days'
import { shiftKey, splitKey } from '#sanxuat/bales/core/tank-balance'
import { bookRead, catalogs } from '#sanxuat/lots/lot-book'
import { addedPackages, catalogOptions, firstLotField, trolleySpan } from '#sanxuat/lots/lot-plan'
import { plansFailed, readPlansAgain } from '#sanxuat/shifts/shift-plans'
import { countField, select } from '#sanxuat/bales/bale-fields'
import { isTaken, mayPack } from '#sanxuat/bales/packing-groups'
import { _hoBalCfg, _hoGoToDay, _loadHoBalCfg } from '#sanxuat/bales/day-tanks'
import { _hoBalLoadWide, weekFailed } from '#sanxuat/bales/week-sheets'
import { shiftInfo } from '#sanxuat/processing/shift-windows'
import { openSheets, sheetsProblem, sheetsRead, takeOthers } from '#sanxuat/processing/day-sheets'
import { book, getLots, loadFinishedLots, productLabel, sourceName } from '#sanxuat/lots/factory-lots'
import { mes } from '#sanxuat/processing/processing-state'
import { lists } from '#sanxuat/processing/processing-state'
import { mayAt } from '#sanxuat/processing/card-items'
import { showShortDay, today } from '#utils/dates'
import { db, doc, getDocFromServer } from '#utils/db'
import { modules, publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { showNumber } from '#utils/numbers'
import { balanceLine, openBalances } from './compartment-rest'
import { closeCompartment, deleteCampaigns, reopenCompartment } from './compartment-close'
import {
  addExtra,
  campaignsHere,
  campaignsOfCompartment,
  dropExtra,
  saveBaleType,
  saveCount,
  setExtra,
  shiftsOfDay,
} from './compartment-counts'
import {
  changeExtra,
  changePack,
  isChosen,
  type LineHere,
  linesOf,
  type Pack,
  pack,
  packedHere,
  packOf,
  pickTo,
  productOf,
  sourceOfCompartment,
  trolleysOf,
  type TrolleysHere,
  weightOf,
} from './compartment-pack'

const mayCount = () => mayAt('epbanh')('edit')
const kg = (weight: number) => showNumber(weight, 0)

// ---- bales by shift

const inShift =
  ({ a, b }: CountedShift) =>
  ({ abs }: CompartmentTrolley) =>
    a <= abs && abs < b

function countCell(key: string, shift: CountedShift, trolleys: number, bales: number | undefined) {
  const { code, name, crew, start, end } = shift
  const { color } = shiftInfo(code)
  const who = crew || name
  return html`<div class="border rounded px-2 py-1" style="border-top:3px solid ${color}!important">
    <div class="d-flex gap-2 align-items-baseline">
      <b style="color:${color}">${who}</b>
      <small class="text-secondary">${[start, end].filter(Boolean).join('–')}</small>
    </div>
    <div class="d-flex gap-1 align-items-center text-nowrap">
      ${trolleys} thùng ·
      ${countField({
        value: bales,
        label: `Số bành ${who} ép ra`,
        disabled: !mayCount(),
        save: (text) => saveCount(key, shiftKey(mes.date, code), text),
      })}
      bành
    </div>
  </div>`
}

function counts(key: string, campaigns: readonly LineRecord[], { all }: TrolleysHere) {
  const { ca, extra, bt } = compartmentBales(campaigns)
  const day = mes.date
  const planned = shiftsOfDay(day)
  const known = planned ?? []
  const codes = new Set(known.map(({ code }) => code))
  const others = Object.keys(ca)
    .map(splitKey)
    .filter((one) => one.day === day && !codes.has(one.code))
    .map(({ code }): CountedShift => ({ code, name: shiftInfo(code).name, crew: '', start: '', end: '', a: 0, b: 0 }))
  const out = all.filter(({ dateOut }) => dateOut === day)
  const total = Object.values(ca).reduce((sum, count) => sum + wholeNumber(count), 0)
  return html`<div class="d-grid gap-2">
    <div class="d-flex flex-wrap gap-2 align-items-center">
      <b>⚖️ Bành ép ngày ${showShortDay(day)}</b>
      <span class="text-secondary">${out.length} thùng ra lò · cả ngăn ${showNumber(total)} bành</span>
      ${select(
        'Loại bành của ngăn',
        catalogOptions(_hoBalCfg.baleTypes, '-- loại bành --', bt),
        (type) => saveBaleType(key, type),
        !mayCount(),
      )}
    </div>
    <div class="d-flex flex-wrap gap-2">
      ${repeat(
        [...known, ...others],
        ({ code }) => code,
        (shift) => countCell(key, shift, out.filter(inShift(shift)).length, ca[shiftKey(day, shift.code)]),
      )}
      ${
        !planned && !plansFailed()
          ? html`<span class="text-secondary">Đang đọc lịch ca…</span>`
          : planned && !known.length
            ? html`<span class="text-danger"
                >Chưa có lịch phân ca ngày ${showShortDay(day)}: xếp ca ở Quản Lý Ca rồi mới nhập được số bành.</span
              >`
            : nothing
      }
    </div>
    ${otherDays(ca, all)} ${extraLines(key, extra, known)}
  </div>`
}

/** Shifts of other days that pressed bales, or should have; a press leads there. */
function otherDays(ca: Record<string, number>, all: readonly CompartmentTrolley[]) {
  const days = [...new Set([...all.map(({ dateOut }) => dateOut), ...Object.keys(ca).map((one) => splitKey(one).day)])]
    .filter((day) => day && day !== mes.date)
    .sort()
  if (!days.length) return nothing
  return html`<div class="d-flex flex-wrap gap-2 align-items-center small">
    <span class="text-secondary">Ngày khác:</span>
    ${days.map((day) => {
      const own = Object.entries(ca).filter(([key]) => splitKey(key).day === day)
      const bales = own.reduce((sum, [, count]) => sum + wholeNumber(count), 0)
      const out = all.filter(({ dateOut }) => dateOut === day)
      const missing = (shiftsOfDay(day) ?? []).filter(
        (shift) => out.some(inShift(shift)) && !(shiftKey(day, shift.code) in ca),
      )
      return html`<button
        type="button"
        class=${missing.length ? 'btn btn-sm btn-outline-danger' : 'btn btn-sm btn-outline-secondary'}
        title=${missing.length ? `Chưa ghi số bành: ${missing.map(({ crew, name }) => crew || name).join(', ')}` : 'Mở ngày này'}
        @click=${() => _hoGoToDay(day)}
      >
        ${showShortDay(day)}: ${showNumber(bales)} bành${missing.length ? ` · thiếu ${missing.length} ca` : ''}
      </button>`
    })}
  </div>`
}

function extraLines(key: string, lines: ReturnType<typeof compartmentBales>['extra'], shifts: readonly CountedShift[]) {
  const locked = !mayCount()
  const shiftChoices = (chosen: string) => {
    const offered = shifts.map(({ code, crew, name, start, end }) => ({
      value: shiftKey(mes.date, code),
      label: `${crew || name} ${start}–${end}`,
    }))
    if (chosen && !offered.some(({ value }) => value === chosen)) {
      const { day, code } = splitKey(chosen)
      offered.push({ value: chosen, label: code ? `${showShortDay(day)} · ${code}` : chosen })
    }
    return choices(offered, chosen, '— ca —')
  }
  return html`<div class="d-grid gap-1">
    ${lines.length ? html`<span class="text-secondary">Cấp hạng khác:</span>` : nothing}
    ${lines.map((line, at) => {
      const save = (field: 'key' | 'grade' | 'baleTypeId' | 'count') => (value: string) =>
        setExtra(key, at, field, value)
      return html`<div class="d-flex flex-wrap gap-1 align-items-center">
        ${select('Ca ép ra số bành này', shiftChoices(line.key), save('key'), locked, !line.key)}
        ${select('Cấp hạng', gradeOptions(line.grade ?? ''), save('grade'), locked)}
        ${select('Loại bành (KL)', catalogOptions(_hoBalCfg.baleTypes, '-- loại --', line.baleTypeId), save('baleTypeId'), locked)}
        ${countField({
          value: line.count,
          label: 'Số bành cấp hạng khác',
          disabled: locked,
          save: async (typed) => (await save('count')(typed)) || (line.key ? false : null),
        })}
        bành
        ${
          locked
            ? nothing
            : html`<button
                type="button"
                class="btn btn-link btn-sm"
                data-write
                aria-label="Xóa dòng cấp hạng khác"
                @click=${() => dropExtra(key, at)}
              >
                ×
              </button>`
        }
      </div>`
    })}
    ${
      locked
        ? nothing
        : html`<div>
            <button type="button" class="btn btn-link btn-sm px-0 py-md-0" data-write @click=${() => addExtra(key)}>
              + Thêm cấp hạng
            </button>
          </div>`
    }
  </div>`
}

// ---- choices

/** The grades, with those in front that are chosen or usual and not in the list. */
function gradeOptions(chosen: string, usual = '') {
  const offered = _hoBalCfg.grades.map(({ code, name }) => ({ value: code, label: name || code }))
  for (const code of new Set([usual, chosen]))
    if (code && !offered.some(({ value }) => value === code))
      offered.unshift({ value: code, label: productLabel(code) })
  return choices(offered, chosen, '— Hạng —')
}

const sourceOptions = (chosen: string) =>
  choices(
    catalogs.sources.map(({ id, name, suffix }) => ({
      value: id,
      label: `${name || id}${suffix ? ` (${suffix})` : ''}`,
    })),
    chosen,
    '— Nguồn NL —',
  )

// ---- trolleys

const CHIP = 'btn btn-sm text-start text-nowrap lh-sm fw-normal'

function trolleyTitle({ stt, trolleyNo, date, timeOut, dry, thieu }: CompartmentTrolley, packed: boolean) {
  const weight = dry ? ` · quy khô ${kg(dry)} kg` : thieu && !packed ? ' · thiếu DRC/kg-hộc' : ''
  return `STT ${stt} · Thùng #${trolleyNo} · ngày ${showShortDay(date)} · ra lò ${timeOut}${weight}`
}

function freeChip(key: string, trolley: CompartmentTrolley, state: Pack) {
  const { stt, trolleyNo, date, dateOut, timeOut, dry } = trolley
  const chosen = isChosen(state, trolley)
  const old = date < today()
  return html`<button
    type="button"
    class=${chosen ? `${CHIP} btn-primary` : `${CHIP} btn-outline-secondary`}
    style=${old ? 'border-left:4px solid var(--k-warn)' : ''}
    aria-pressed=${chosen}
    title="${trolleyTitle(trolley, false)} — bấm chọn đến đây"
    ?disabled=${!mayPack()}
    @click=${() => pickTo(key, stt)}
  >
    <small title="STT chung của ngăn (dùng cho ô Chọn dải)">${stt}.</small> ${chosen ? '✓ ' : ''}<b>#${trolleyNo}</b>
    ${old ? html`<span title="Thùng ngày trước">⏮</span>` : nothing}<br />
    <small>${showShortDay(dateOut || date)} ${timeOut.slice(0, 5)}</small>
    ${dry ? html`<small>${kg(dry)} kg</small>` : html`<small class="text-danger">? kg</small>`}
  </button>`
}

function packedGroup(code: string, trolleys: readonly CompartmentTrolley[]) {
  const id = getLots().find((lot) => lotCode(lot) === code && holds(lot, trolleys[0]!))?.id
  const places = trolleys.map(({ stt }) => stt)
  return html`<details>
    <summary>
      🔒 Lô ${code} — ${trolleys.length} thùng (STT ${[places[0], places.at(-1)].join('–')})
      ${
        id
          ? html`<button
              type="button"
              class="btn btn-link btn-sm px-0 py-md-0"
              title="Đọc thẳng trên máy chủ xem lô này còn hay đã xoá"
              @click=${(event: Event) => {
                event.preventDefault()
                void checkLot(id, code)
              }}
            >
              🔎 Kiểm lô
            </button>`
          : nothing
      }
    </summary>
    <div class="d-flex flex-wrap gap-1 py-1 text-secondary">
      ${trolleys.map(
        (trolley) =>
          html`<span class="border rounded px-2" title="${trolleyTitle(trolley, true)} · đã vào lô ${code}"
            >🔒 ${trolley.stt} · #${trolley.trolleyNo}</span
          >`,
      )}
    </div>
  </details>`
}

const holds = ({ packedTrolleys }: FinishedLot, { recId, trolleyNo }: CompartmentTrolley) =>
  !!packedTrolleys?.some((one) => one.recId === recId && String(one.trolleyNo) === String(trolleyNo))

async function checkLot(id: string, code: string) {
  if (!id) return notify('Không xác định được lô', 'warning')
  try {
    const stored = (await getDocFromServer(doc(db, FINISHED_LOTS, id))).data() as FinishedLot | undefined
    if (!stored) return notify(`Lô ${code}: KHÔNG còn trên máy chủ — bấm ↻ Nạp lại lô để thẻ cập nhật.`, 'info')
    if (stored.deletedAt) return notify(`Lô ${code}: ĐÃ XOÁ trên máy chủ — bấm ↻ Nạp lại lô để thẻ cập nhật.`, 'info')
    notify(
      `Lô ${code} VẪN CÒN trên máy chủ (chưa xoá) — vào tab Đóng Gói & Kho xoá lô này trước, rồi quay lại bấm ↻ Nạp lại lô.`,
      'error',
    )
  } catch (error) {
    notify(`Không đọc được lô: ${reasonOf(error)}`, 'error')
  }
}

async function reloadLots() {
  // A failure is told by the lot book itself.
  if (!(await loadFinishedLots())) return
  notify('Đã nạp lại Sổ Lô', 'success')
  void openBalances()
}

/** Its bales by grade, in lots and as the shifts have counted them. */
export const gradesOf = (compartment: string) =>
  balesByGrade(compartment, campaignsOfCompartment(compartment), compartment ? getLots() : [])

/** Grades that are in lots already. */
const gradesInLots = (compartment: string) =>
  gradesOf(compartment).flatMap(({ grade, lots, banh }) => (lots ? { grade, lots, banh } : []))

// ---- packing

function planText({ topUps, newLots, perPkg, pkgPerLot, suffix }: PlannedLots) {
  const packages = (before: number, added: number) => html`[${addedPackages(before, added, perPkg, pkgPerLot, true)}]`
  const filled = topUps.map(
    ({ lot, cur, add, newBales }) =>
      html`<b>${lotCode(lot)}</b> ${cur}→${newBales} [+${addedPackages(cur, add, perPkg, pkgPerLot, true)}]`,
  )
  const fresh = newLots.map(({ nm, bales }) => html`<b>${nm}${suffix}</b> ${bales} ${packages(0, bales)}`)
  const list = (items: readonly unknown[]) => items.map((item, at) => (at ? [', ', item] : item))
  if (!filled.length && !fresh.length) return 'chưa đủ 1 lô'
  return html`${filled.length ? html`<b>Lấp lô dở:</b> ${list(filled)}` : nothing}${
    filled.length && fresh.length ? ' · ' : nothing
  }${fresh.length ? html`<b>Lô mới:</b> ${list(fresh)}` : nothing}`
}

const field = (label: string, input: unknown, title = '') =>
  html`<label class="d-inline-flex align-items-center gap-1" title=${title || nothing}>${label} ${input}</label>`

const numberInput = (id: string, label: string, value: unknown, change: (typed: string) => void) =>
  html`<input
    class="form-control form-control-sm text-end"
    style="width:4.5rem"
    id=${id}
    inputmode="numeric"
    autocomplete="off"
    aria-label=${label}
    .value=${unlessTyped(value || '')}
    @change=${({ target }: Event) => change((target as HTMLInputElement).value)}
  />`

const dropdown = (id: string, label: string, options: unknown, change: (value: string) => void) =>
  html`<select
    class="form-select form-select-sm w-auto"
    id=${id}
    aria-label=${label}
    @change=${({ target }: Event) => change((target as HTMLSelectElement).value)}
  >
    ${options}
  </select>`

function planLine({ plan, banh, taken }: LineHere) {
  if (!banh) return nothing
  if (!plan)
    return html`<div style="color:var(--k-warn)">
      → chưa lên được kế hoạch lô — thiếu <b>Hạng</b> hoặc <b>Loại bành</b>.
    </div>`
  return html`<div class=${taken.length ? 'text-danger' : ''}>
    → ${planText(plan)}${plan.cap ? ` · sức chứa ${plan.cap} bành/lô` : ''}
  </div>`
}

function mainLine(key: string, state: Pack, line: LineHere, campaigns: readonly LineRecord[]) {
  const product = productOf(campaigns)
  const source = sourceOfCompartment(key)
  return html`<div class="d-grid gap-1">
    <div class="d-flex flex-wrap gap-2 align-items-center">
      ${field(
        'Số bành:',
        numberInput(`npBanh_${key}`, 'Số bành', state.banh, (text) => changePack(key, { banh: wholeNumber(text) })),
      )}
      ${dropdown(`npGrade_${key}`, 'Hạng', gradeOptions(line.grade, product), (grade) => changePack(key, { grade }))}
      ${dropdown(`npBt_${key}`, 'Loại bành', catalogOptions(catalogs.baleTypes, '— Loại —', line.bt), (bt) => changePack(key, { bt }))}
      ${source ? html`<span class="text-secondary">${sourceName(source)}</span>` : nothing}
      ${line.plan ? firstLotField(`npStart_${key}`, state.startNum, line.plan, line.taken, (startNum) => changePack(key, { startNum })) : nothing}
      ${dropdown(`npWrap_${key}`, 'Bọc', catalogOptions(catalogs.wrapTypes, '— Bọc —', state.wrap), (wrap) => changePack(key, { wrap }))}
      ${dropdown(`npPal_${key}`, 'Palet', catalogOptions(catalogs.palletTypes, '— Palet —', state.pal), (pal) => changePack(key, { pal }))}
    </div>
    ${planLine(line)}
  </div>`
}

function extraLine(key: string, state: Pack, line: LineHere, at: number) {
  const extra = state.extras[at]!
  const id = (name: string) => `${name}_${key}_${at}`
  const open = line.plan?.incompletesAll ?? []
  const change = (value: Parameters<typeof changeExtra>[2]) => changeExtra(key, at, value)
  return html`<div class="d-grid gap-1">
    <div class="d-flex flex-wrap gap-2 align-items-center">
      ${field(
        'Hạng:',
        dropdown(id('npXG'), 'Hạng', gradeOptions(line.grade), (grade) => change({ grade })),
      )}
      ${field(
        'Loại bành:',
        dropdown(id('npXB'), 'Loại bành', catalogOptions(catalogs.baleTypes, '— Loại —', line.bt), (bt) =>
          change({ bt }),
        ),
      )}
      ${field(
        'Nguồn NL:',
        dropdown(id('npXS'), 'Nguồn NL', sourceOptions(extra.src ?? ''), (src) => change({ src })),
        'HẬU TỐ mã lô (T, K, m…) lấy từ đây. Mủ rớt hạng → chọn Tạp (T) để ra đúng SVR 20*T.',
      )}
      ${field(
        'Số bành:',
        numberInput(id('npXN'), 'Số bành', extra.banh, (text) => change({ banh: wholeNumber(text) })),
      )}
      ${
        open.length
          ? field(
              'Lấp vào:',
              dropdown(
                id('npXT'),
                'Lấp vào',
                choices(
                  [
                    { value: 'auto', label: 'Tự động' },
                    ...open.map((lot) => ({ value: lot.id, label: `Lấp ${lot.code} (${lot.cur}/${line.plan!.cap})` })),
                    { value: 'none', label: 'Chỉ lô mới' },
                  ],
                  extra.topUp ?? 'auto',
                ),
                (topUp) => change({ topUp }),
              ),
              'Lấp bành vào lô còn dở của CHÍNH cấp hạng + nguồn NL này, hay chỉ mở lô mới',
            )
          : nothing
      }
      ${line.plan ? firstLotField(id('npXStart'), extra.startNum, line.plan, line.taken, (startNum) => change({ startNum })) : nothing}
      <button
        type="button"
        class="btn btn-link btn-sm"
        title="Xoá dòng này"
        aria-label="Xoá dòng này"
        @click=${() => changePack(key, { extras: state.extras.filter((one) => one !== extra) })}
      >
        ✕
      </button>
    </div>
    ${planLine(line)}
  </div>`
}

/** The dry rubber of the trolleys against what the bales weigh. */
function weights(chosen: readonly CompartmentTrolley[], lines: readonly LineHere[]) {
  const expected = chosen.reduce((sum, { dry }) => sum + dry, 0)
  if (!expected) return nothing
  const finished = weightOf(lines)
  const difference = finished - expected
  const percent = Math.round((difference / expected) * 1000) / 10
  const { haoHutMax: most } = _hoBalCfg
  const colour = difference < 0 ? 'var(--k-bad)' : difference > 0 ? 'var(--k-c4)' : 'inherit'
  const within = Math.abs(percent) <= most
  const verdict = within
    ? html`<span class="text-success">✅ trong định mức</span>`
    : difference < 0
      ? html`<span class="text-danger"
          >🔻 HAO HỤT vượt định mức ${showNumber(most)}% (thành phẩm thiếu so quy khô — DRC thấp?)</span
        >`
      : html`<span style="color:var(--k-c4)"
          >🔺 DÔI vượt định mức ${showNumber(most)}% (thành phẩm nhiều hơn quy khô — kiểm tra DRC/kg-hộc/số bành)</span
        >`
  return html`<div>
    📐 Quy khô dự kiến <b>${kg(expected)} kg</b> → thành phẩm <b>${kg(finished)} kg</b> · chênh
    <b style="color:${colour}">${difference >= 0 ? '+' : ''}${kg(difference)} kg (${showNumber(percent, 1)}%)</b>
    ${finished ? verdict : nothing}
  </div>`
}

function packing(key: string, campaigns: readonly LineRecord[], { all }: TrolleysHere) {
  const free = all.filter(({ lot }) => !lot)
  if (!free.length) return html`<span class="text-secondary">Chưa có thùng nào ra lò chờ đóng lô.</span>`
  const state = packOf(key)
  const lines = linesOf(key)
  const chosen = free.filter((trolley) => isChosen(state, trolley))
  const bales = lines.reduce((sum, { banh }) => sum + banh, 0)
  const end = (name: 'from' | 'to', label: string) =>
    numberInput(name === 'from' ? `npFrom_${key}` : `npTo_${key}`, label, state[name], (text) =>
      changePack(key, { [name]: wholeNumber(text) }),
    )
  return html`<div class="d-grid gap-1" style="grid-template-columns:repeat(auto-fill,minmax(9.5rem,1fr))">
      ${repeat(
        free,
        (trolley) => trolley.key,
        (trolley) => freeChip(key, trolley, state),
      )}
    </div>
    ${
      mayPack()
        ? html`<div class="d-grid gap-2 border rounded p-2" data-write>
            <div class="d-flex flex-wrap gap-2 align-items-center">
              <b>Chọn dải:</b> từ ${end('from', 'Từ thùng (STT)')} đến ${end('to', 'Đến thùng (STT)')}
              <span>${chosen.length} thùng${trolleySpan(chosen, showShortDay)}</span>
            </div>
            ${mainLine(key, state, lines[0]!, campaigns)}
            ${state.extras.map((_, at) => extraLine(key, state, lines[at + 1]!, at))}
            <div>
              <button
                type="button"
                class="btn btn-link btn-sm px-0 py-md-0"
                @click=${() => changePack(key, { extras: [...state.extras, { banh: '' }] })}
              >
                + Thêm dòng hạng khác
              </button>
            </div>
            ${weights(chosen, lines)}
            <div>
              ${busyButton(`📦 Đóng ${showNumber(bales)} bành từ ${chosen.length} thùng vào lô`, () => pack(key), {
                disabled: !chosen.length || !bales || lines.some(({ taken, banh }) => banh > 0 && taken.length > 0),
                busy: 'Đang tạo lô…',
              })}
              ${chosen.length && bales ? nothing : html`<span class="text-secondary">Chọn thùng và nhập số bành.</span>`}
            </div>
          </div>`
        : nothing
    }`
}

// ---- a card

function more(key: string, closed: boolean) {
  const bin = key.startsWith('?') ? '' : key
  const edit = mayAt('say')('edit')
  const remove = mayAt('say')('delete')
  const items = [
    !!bin && edit && !closed && { label: '✓ Đóng ngăn', run: () => closeCompartment(bin) },
    !!bin && edit && closed && { label: '↩ Mở lại ngăn', run: () => reopenCompartment(bin) },
    { label: '↻ Nạp lại lô', run: reloadLots },
    !!bin &&
      remove && { label: '🗑 Xóa các phiếu của ngăn', run: () => deleteCampaigns(bin), danger: true, apart: true },
  ]
  return html`<button
    type="button"
    class="btn btn-sm btn-outline-secondary"
    aria-label="Việc khác với ngăn này"
    aria-haspopup="menu"
    @click=${(event: Event) => openMenu(event, items)}
  >
    ⋯
  </button>`
}

/** What was pressed and lies in no lot yet. */
function unpacked({ grade, banh, counted }: GradeBales) {
  const left = counted - banh
  if (!left) return nothing
  return left > 0
    ? html`<span>${productLabel(grade)}: còn <b>${showNumber(left)}</b> bành chưa xếp</span>`
    : html`<span class="k-st warn" title="Các ca ghi ${showNumber(counted)} bành, trong lô có ${showNumber(banh)}"
        >${productLabel(grade)}: trong lô nhiều hơn số ca đã ghi ${showNumber(-left)} bành</span
      >`
}

function cardView(key: string, campaigns: readonly LineRecord[], lotOf: ReadonlyMap<string, string>) {
  const [first] = campaigns
  const closed = campaigns.every(({ nganClosed }) => nganClosed)
  const here = trolleysOf(key, lotOf)
  const grades = gradesOf(key)
  return html`<section class="card" data-ngan=${key}>
    <div class="card-header k-bar align-items-center py-2">
      <b>📦 ${campaignLabel(first!)}</b>
      <span class="text-secondary"
        >${productLabel(productOf(campaigns))} · ${campaigns.map(campaignSpan).join('; ')}</span
      >
      <span class=${closed ? 'k-st' : 'k-st info'}>${closed ? 'đã đóng' : 'đang sản xuất'}</span>
      <span class="k-push">${more(key, closed)}</span>
    </div>
    <div class="card-body d-grid gap-3 py-2">
      <div>${balanceLine(key)}</div>
      ${counts(key, campaigns, here)}
      <div class="d-grid gap-2">
        <div class="d-flex flex-wrap gap-2 align-items-center">
          <b>📦 Đóng lô</b>
          ${grades.map(({ grade, lots: count, banh }) =>
            count
              ? html`<span class="k-st ok">${productLabel(grade)}: ${count} lô · ${showNumber(banh)} bành</span>`
              : nothing,
          )}
          ${grades.map(unpacked)}
        </div>
        ${[...here.packed].map(([code, trolleys]) => packedGroup(code, trolleys))} ${packing(key, campaigns, here)}
      </div>
    </div>
  </section>`
}

// ---- the area

/** Closed compartments whose card somebody has opened. */
const opened = new Set<string>()

function cards() {
  const groups = new Map<string, LineRecord[]>()
  for (const record of campaignsHere()) {
    const key = compartmentKey(record)
    groups.set(key, [...(groups.get(key) ?? []), record])
  }
  const all = [...groups].sort(([, [one]], [, [other]]) =>
    campaignLabel(one!).localeCompare(campaignLabel(other!), 'vi', { numeric: true }),
  )
  if (!all.length) return empty('Chưa có ngăn nào vào sản xuất.', 'Bấm "+ Đợt mới" ở Phiếu sấy.')
  const lotOf = packedHere()
  // A compartment is closed when it is empty: its last trolleys leave the oven later, and their bales are to be counted.
  const isClosed = ([key, campaigns]: (typeof all)[number]) =>
    campaigns.every(({ nganClosed }) => nganClosed) &&
    !trolleysOf(key, lotOf).all.some(({ dateOut }) => dateOut === mes.date)
  const closed = all.filter(isClosed)
  const toggle = (key: string) => () => {
    if (!opened.delete(key)) opened.add(key)
    redraw()
  }
  return html`${repeat(
    all.filter((one) => !closed.includes(one)),
    ([key]) => key,
    ([key, campaigns]) => cardView(key, campaigns, lotOf),
  )}
  ${
    closed.length
      ? html`<div class="d-flex flex-wrap gap-2 align-items-center">
          <span class="text-secondary">Ngăn đã đóng:</span>
          ${closed.map(
            ([key, campaigns]) =>
              html`<button
                type="button"
                class=${opened.has(key) ? 'btn btn-sm btn-outline-secondary active' : 'btn btn-sm btn-outline-secondary'}
                aria-expanded=${opened.has(key)}
                @click=${toggle(key)}
              >
                ${campaignLabel(campaigns[0]!)}
              </button>`,
          )}
        </div>`
      : nothing
  }
  ${repeat(
    closed.filter(([key]) => opened.has(key)),
    ([key]) => key,
    ([key, campaigns]) => cardView(key, campaigns, lotOf),
  )}`
}

export function view() {
  if (!mes.date) return nothing
  if (!lists.records?.loaded || (!sheetsRead() && !sheetsProblem())) return skeleton()
  return html`<div class="d-grid gap-3">
    <div id="banhChotStrip"></div>
    ${
      weekFailed() || sheetsProblem()
        ? failure('Chưa đọc được các đợt của những ngày trước.', 'Có thể thiếu ngăn và thùng.', () => void open())
        : nothing
    }
    ${plansFailed() ? failure('Chưa đọc được lịch ca.', 'Chưa biết thùng thuộc ca nào.', readPlansAgain) : nothing}
    ${
      !bookRead && book.failed
        ? failure('Không tải được sổ lô thành phẩm.', 'Chưa biết thùng nào đã vào lô.', () => void loadFinishedLots())
        : nothing
    }
    <div class="d-grid gap-3 k-counts" id="nganLotCards">
      ${bookRead ? cards() : book.failed ? nothing : skeleton()}
    </div>
  </div>`
}

export async function open() {
  takeOthers()
  void openBalances()
  void modules.EudrBlending?.ensureDay(mes.date).then(redraw, () => {})
  await Promise.all([openSheets(), _hoBalLoadWide(), _loadHoBalCfg(), bookRead ? undefined : loadFinishedLots()])
}

const names = {
  renderNganLotCards: redraw,
  _nganGradesFromLots: gradesInLots,
  _nganNumTaken: (grade: string, source: string, number: string | number) => isTaken({ grade, source }, number),
  _nganPickTo: pickTo,
  _nganChonNgay: _hoGoToDay,
  _nganTaiLaiLo: reloadLots,
  _nganKiemLo: checkLot,
}
publish(names)
type Names = typeof names
declare module '#utils/modules' {
  interface Modules extends Names {}
}
