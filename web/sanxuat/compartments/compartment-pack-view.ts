// The trolleys of a storage compartment that have left the oven, and the form that packs their bales into finished lots.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { reasonOf } from '#utils/reason'
import { unlessTyped } from '#components/fields/unless-typed'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import type { LineRecord } from '#records/line-records'
import { wholeNumber } from '#sanxuat/bales/core/bales'
import type { CompartmentTrolley } from '#sanxuat/compartments/core/compartment-trolleys'
import { lotCode } from '#sanxuat/lots/core/finished-lots'
import type { PlannedLots } from '#sanxuat/lots/core/lot-planner'
import { catalogs } from '#sanxuat/lots/lot-book'
import { addedPackages, catalogOptions, firstLotField, trolleySpan, unfinishedName } from '#sanxuat/lots/lot-plan'
import { mayPack, packButton } from '#sanxuat/bales/packing-groups'
import { balanceSettings } from '#sanxuat/bales/day-tanks'
import { getLots, sourceName } from '#sanxuat/lots/factory-lots'
import { yearIfOlder, showShortDay, today } from '#utils/dates'
import { db, doc, getDocFromServer } from '#utils/db'
import { notify } from '#utils/notify'
import { showNumber } from '#utils/numbers'
import { enterField } from '#components/fields/sheet-keys'
import { drawNow } from '#components/screens'
import {
  changeExtra,
  changePack,
  chosenTrolleys,
  isChosen,
  lateBales,
  type LineHere,
  linesOf,
  type PackChoice,
  packIntoLots,
  packOf,
  pickTo,
  productOf,
  sourceOfCompartment,
  surplusOf,
  type TrolleysHere,
} from './compartment-pack'
import { gradeOptions } from './compartment-counts-view'

const kg = (weight: number) => showNumber(weight, 0)

/**
 * The suffix stands in the label because it becomes part of the lot code; the value is the id of
 * the source.
 */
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

/**
 * A missing weight is mentioned only for a trolley that is not packed yet, where it can still be
 * filled in before the bales are weighed against it.
 */
function trolleyTitle({ stt, trolleyNo, date, timeOut, dry, thieu }: CompartmentTrolley, packed: boolean) {
  const weight = dry ? ` · quy khô ${kg(dry)} kg` : thieu && !packed ? ' · thiếu DRC/kg-hộc' : ''
  return `STT ${stt} · Thùng #${trolleyNo} · ngày ${showShortDay(date)} · ra lò ${timeOut}${weight}`
}

/**
 * A press does not switch this one trolley on or off but moves the range through pickTo, so chips
 * beside it may change as well. A trolley without a dry weight can be chosen all the same and
 * shows "? kg".
 */
function freeChip(key: string, trolley: CompartmentTrolley, state: PackChoice) {
  const { stt, trolleyNo, date, dateOut, timeOut, dry } = trolley
  const chosen = isChosen(state, trolley)
  // Compares the trolley's own day, not the day it left the oven: one from yesterday that came out
  // this morning is marked too.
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

/**
 * Expects at least one trolley. The lot must carry the code and also hold the first trolley of the
 * group, so another lot with the same code is not taken for it. If none is found, the button to
 * check it is left out.
 */
export function packedGroup(code: string, trolleys: readonly CompartmentTrolley[]) {
  const id = getLots().find((lot) => lotCode(lot) === code && holds(lot, trolleys[0]!))?.id
  // Gives first and last in the order received, not an unbroken run: places 3, 4 and 9 read "3
  // thùng (STT 3–9)".
  const places = trolleys.map(({ stt }) => stt)
  // The button sits inside the summary, where a click would also fold the details open or shut;
  // preventDefault stops that.
  return html`<details>
    <summary>
      🔒 Lô ${code} — ${trolleys.length} thùng (STT ${[places[0], places.at(-1)].join('–')})
      ${
        id
          ? button(
              '🔎 Kiểm lô',
              (event: Event) => {
                event.preventDefault()
                void checkLot(id, code)
              },
              { look: 'btn btn-link btn-sm px-0 py-md-0', title: 'Đọc thẳng trên máy chủ xem lô này còn hay đã xoá' },
            )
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

/**
 * Numbers are compared as text, because one side may hold 7 and the other '7'. A lot without a
 * list of trolleys holds none.
 */
const holds = ({ packedTrolleys }: FinishedLot, { recId, trolleyNo }: CompartmentTrolley) =>
  !!packedTrolleys?.some((one) => one.recId === recId && String(one.trolleyNo) === String(trolleyNo))

/**
 * Only reads and reports; the card changes when the user loads the lots again. Needs a network,
 * since the cache could still hold a lot that was deleted elsewhere.
 */
export async function checkLot(id: string, code: string) {
  if (!id) return notify('Không xác định được lô', 'warning')
  try {
    const stored = (await getDocFromServer(doc(db, FINISHED_LOTS, id))).data() as FinishedLot | undefined
    // A document that is gone and one marked as deleted both mean that the card is behind, hence a
    // plain notice. A lot that still exists is shown as an error, as it keeps its trolleys until
    // it is deleted.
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

// ---- packing

function planText({ topUps, newLots, perPkg, pkgPerLot, suffix }: PlannedLots) {
  // Takes the bales already in the lot and those added, because packages fill up across the whole
  // lot: 10 bales added to 20 lie in other packages than 10 added to an empty one.
  const packages = (before: number, added: number) => html`[${addedPackages(before, added, perPkg, pkgPerLot, true)}]`
  const filled = topUps.map(
    ({ lot, cur, add, newBales }) =>
      html`<b>${lotCode(lot)}${yearIfOlder(lot.year)}</b> ${cur}→${newBales}
        [+${addedPackages(cur, add, perPkg, pkgPerLot, true)}]`,
  )
  // A new lot starts at 0 bales, so its packages are reckoned from the first.
  const fresh = newLots.map(
    ({ nm, bales, year }) => html`<b>${nm}${suffix}${yearIfOlder(year)}</b> ${bales} ${packages(0, bales)}`,
  )
  // Puts a comma before every item but the first by nesting arrays, which lit renders one after
  // the other; join would turn the templates into text.
  const list = (items: readonly unknown[]) => items.map((item, at) => (at ? [', ', item] : item))
  if (!filled.length && !fresh.length) return 'chưa đủ 1 lô'
  return html`${filled.length ? html`<b>Lấp lô dở:</b> ${list(filled)}` : nothing}${
    filled.length && fresh.length ? ' · ' : nothing
  }${fresh.length ? html`<b>Lô mới:</b> ${list(fresh)}` : nothing}`
}

/**
 * With an empty title the attribute is left off altogether, so no blank hint appears.
 */
const field = (label: string, input: unknown, title = '') =>
  html`<label class="d-inline-flex align-items-center gap-1" title=${title || nothing}>${label} ${input}</label>`

/**
 * A 0 is shown as an empty field. The change is reported when the field is left or confirmed, not
 * at each key. The data-next mark is what onward looks for, so a field without it is passed over
 * by Enter.
 */
const numberInput = (id: string, label: string, value: unknown, change: (typed: string) => void) =>
  html`<input
    class="form-control form-control-sm text-end"
    style="width:4.5rem"
    id=${id}
    inputmode="numeric"
    autocomplete="off"
    data-next
    aria-label=${label}
    .value=${unlessTyped(value || '')}
    @change=${({ target }: Event) => change((target as HTMLInputElement).value)}
  />`

/** Enter leads from the range of trolleys to the bales, and then to the button. */
function onward(event: KeyboardEvent) {
  // Listens on the whole form, so target is the field and currentTarget the form. Fields are
  // collected at the key press, in the order of the page, which takes in lines added since.
  const field = event.target as HTMLInputElement
  const fields = [...(event.currentTarget as Element).querySelectorAll<HTMLInputElement>('input[data-next]')]
  if (event.key !== 'Enter' || !fields.includes(field)) return
  event.preventDefault()
  // From the last field there is no next one, and the way goes on to the button.
  const next = fields[fields.indexOf(field) + 1]
  if (next) return enterField(next)
  // Leaving the field makes the browser report the change, which stores the number. The drawing
  // must come after it and before the focus: a button that is still disabled cannot take the
  // focus.
  field.blur()
  drawNow() // the button waited for this value
  ;(event.currentTarget as Element).querySelector<HTMLButtonElement>('.btn-primary')?.focus()
}

/**
 * The id must be unique on the page, so callers build it from the compartment's key and, for
 * further lines, the place in the list.
 */
const dropdown = (id: string, label: string, options: unknown, change: (value: string) => void) =>
  html`<select
    class="form-select form-select-sm w-auto"
    id=${id}
    aria-label=${label}
    @change=${({ target }: Event) => change((target as HTMLSelectElement).value)}
  >
    ${options}
  </select>`

/**
 * Without bales there is nothing to plan. Bales without a plan ask for the grade or the bale type.
 * With a plan, red shows that it meets lot numbers already taken, which also blocks the button
 * while the line has bales.
 */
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

/**
 * The first line, which packs the compartment's own grade. Grade and bale type are shown as
 * linesOf settled them and not as chosen, so a default appears although nobody picked it; wrap and
 * pallet come straight from the choice.
 */
function mainLine(key: string, state: PackChoice, line: LineHere, campaigns: readonly LineRecord[]) {
  // Passed to the grades as the usual one, so it is offered even if the list of grades lacks it.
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

/**
 * A further line for bales of another grade or source. The place counts within state.extras, while
 * the line handed in is one further along in linesOf, because the main line comes first there.
 */
function extraLine(key: string, state: PackChoice, line: LineHere, at: number) {
  // Held so that the ✕ below can drop this very object from the list. Two lines with the same
  // contents therefore stay apart.
  const extra = state.extras[at]!
  const id = (name: string) => `${name}_${key}_${at}`
  // Unfinished lots come with the plan. Without a plan, or without such lots, the choice of what
  // to top up is not drawn.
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
                    ...open.map((lot) => ({ value: lot.id, label: `Lấp ${unfinishedName(lot, line.plan!.cap)}` })),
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
      ${button('✕', () => changePack(key, { extras: state.extras.filter((one) => one !== extra) }), {
        look: 'btn btn-link btn-sm',
        title: 'Xoá dòng này',
      })}
    </div>
    ${planLine(line)}
  </div>`
}

/** The dry rubber of the trolleys against what the bales weigh. */
function weights(chosen: readonly CompartmentTrolley[], lines: readonly LineHere[]) {
  // Without an expected weight there is nothing to compare with, and the division below would be
  // by 0.
  const { expected, finished } = surplusOf(chosen, lines)
  if (!expected) return nothing
  const difference = finished - expected
  // Rounded to one decimal: 3,000 kg expected and 2,950 kg finished give -50 kg, -16.7 in
  // thousandths, rounded to -17, so -1.7 %.
  const percent = Math.round((difference / expected) * 1000) / 10
  const { haoHutMax: most } = balanceSettings
  const colour = difference < 0 ? 'var(--k-bad)' : difference > 0 ? 'var(--k-c4)' : 'inherit'
  // The limit itself is still within, and the rounded percentage is what counts: at a limit of 1.7
  // the -1.7 % above passes, even if the exact value were -1.74 %. Loss and surplus share the one
  // limit.
  const within = Math.abs(percent) <= most
  // Worked out always but shown only once there is a finished weight, since with no bales typed
  // the loss would read -100 %.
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

/**
 * Draws the trolleys that wait for a lot and, for those who may pack, the form under them. Each
 * change in the form goes into the stored choice through changePack or changeExtra, and the plan
 * is worked out again from it at the next drawing.
 */
export function packingView(key: string, campaigns: readonly LineRecord[], { all }: TrolleysHere) {
  const free = all.filter(({ lot }) => !lot)
  // Bales can be left over after the trolleys are in lots. The form then stays, with a note in
  // place of the range and without the comparison of weights.
  const late = lateBales(key).length > 0
  if (!free.length && !late) return html`<span class="text-secondary">Chưa có thùng nào ra lò chờ đóng lô.</span>`
  const state = packOf(key)
  // Holds the main line first and then one line for each entry of state.extras in the same order;
  // the drawing below counts on that.
  const lines = linesOf(key)
  const chosen = chosenTrolleys(key)
  const bales = lines.reduce((sum, { banh }) => sum + banh, 0)
  // A field that is emptied or unreadable goes through wholeNumber before it is stored, so the
  // range is kept in numbers.
  const end = (name: 'from' | 'to', label: string) =>
    numberInput(name === 'from' ? `npFrom_${key}` : `npTo_${key}`, label, state[name], (text) =>
      changePack(key, { [name]: wholeNumber(text) }),
    )
  // The key ties each chip to its trolley, so when some leave for a lot the others keep their
  // elements. The button stays disabled without trolleys, without bales, or while a line with
  // bales meets a lot number already taken; a line with 0 bales does not hold it back.
  return html`<div class="d-grid gap-1" style="grid-template-columns:repeat(auto-fill,minmax(9.5rem,1fr))">
      ${repeat(
        free,
        (trolley) => trolley.key,
        (trolley) => freeChip(key, trolley, state),
      )}
    </div>
    ${
      mayPack()
        ? html`<div class="d-grid gap-2 border rounded p-2" data-write @keydown=${onward}>
            ${
              late
                ? html`<span class="text-secondary"
                    >Các thùng đã vào lô hết: số bành còn lại tính cho${trolleySpan(chosen, showShortDay)}.</span
                  >`
                : html`<div class="d-flex flex-wrap gap-2 align-items-center">
                    <b>Chọn dải:</b> từ ${end('from', 'Từ thùng (STT)')} đến ${end('to', 'Đến thùng (STT)')}
                    <span>${chosen.length} thùng${trolleySpan(chosen, showShortDay)}</span>
                  </div>`
            }
            ${mainLine(key, state, lines[0]!, campaigns)}
            ${state.extras.map((_, at) => extraLine(key, state, lines[at + 1]!, at))}
            <div>
              ${button('+ Thêm dòng hạng khác', () => changePack(key, { extras: [...state.extras, { banh: '' }] }), {
                look: 'btn btn-link btn-sm px-0 py-md-0',
              })}
            </div>
            ${late ? nothing : weights(chosen, lines)}
            <div>
              ${packButton(
                key,
                `📦 Đóng ${showNumber(bales)} bành từ ${chosen.length} thùng vào lô`,
                (tell) => packIntoLots(key, tell),
                !chosen.length || !bales || lines.some(({ taken, banh }) => banh > 0 && taken.length > 0),
              )}
              ${chosen.length && bales ? nothing : html`<span class="text-secondary">${late ? 'Nhập số bành.' : 'Chọn thùng và nhập số bành.'}</span>`}
            </div>
          </div>`
        : nothing
    }`
}
