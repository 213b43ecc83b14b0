// The lots to pick from in the container form: what is left of each, where the rest is, and which fit the delivery.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { guard } from 'lit-html/directives/guard.js'
import { live } from 'lit-html/directives/live.js'
import { type Choice, choices } from '#components/choices'
import { shortNameList } from '#components/print/paper'
import { drawNow, valueOf } from '#components/screens'
import { unroll } from '#components/tables/unroll'
import type { FinishedLot } from '#records/finished-lots'
import { leftBeside } from '#eudr/containers/core/beside'
import { linesOf, unitsOf } from '#eudr/containers/core/shipped'
import { lotById, materialSources } from '#eudr/lots/lot-store'
import { instructionBook } from '#eudr/delivery/instruction-store'
import { showDay } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { compareText, unaccented } from '#utils/text'
import { lotCompliance, whyNot } from './container-compliance'
import {
  form as state,
  freeUnits,
  heldByDrafts,
  instructionNow,
  isLatex,
  isRefused,
  packedElsewhere,
  packing as act,
  passesFilter,
  takenBySlips,
  takenByVouchers,
  packedTotals,
  unitWord,
} from './container-form'
import { containers } from './container-store'
import { failedMark } from './failed-lots'

const isPicked = (lot: FinishedLot) => (state!.open.entries.get(lot.id) ?? 0) > 0

/** The containers that hold the lot already, without the open one. */
function whoBadge(lot: FinishedLot) {
  const holding = containers.flatMap((one) => {
    if (one.id === state!.open.id) return []
    const line = linesOf(one, lotById).find(({ lotId }) => lotId === lot.id)
    return line ? [{ one, units: line.bales }] : []
  })
  const [first] = holding
  if (!first) return nothing
  const instructionOf = (id?: string) => instructionBook.byId(id)?.diCode
  const code = instructionOf(first.one.diId)
  const title = [
    'Lô này đã vào:',
    ...holding.map(({ one, units }) => {
      const instruction = instructionOf(one.diId)
      return `${one.containerCode || '(chưa đặt mã)'}${instruction ? ` · chỉ thị ${instruction}` : ''} — ${units} bành`
    }),
  ].join('\n')
  return html`<span class="badge bg-secondary-subtle text-secondary-emphasis" title=${title}
    >→ ${code ? `CT ${code}` : first.one.containerCode}${holding.length > 1 ? ` +${holding.length - 1}` : ''}</span
  >`
}

function pill(lot: FinishedLot) {
  const { ok, missing, total, blank } = lotCompliance(lot)
  if (ok)
    return html`<span
      class="text-success"
      title="Đủ điều kiện EUDR — mọi lô vườn nguồn đều có tọa độ và ở trạng thái tuân thủ"
      >✓</span
    >`
  if (total && blank)
    return html`<span class="badge text-bg-danger" title=${whyNot(lot)}>⚠ ${blank} hồ nguồn chưa rõ lô vườn</span>`
  return missing
    ? html`<span class="badge text-bg-danger" title=${whyNot(lot)}>⚠ ${missing} lô thiếu tọa độ</span>`
    : html`<span class="badge bg-warning-subtle text-warning-emphasis" title=${whyNot(lot)}>⚠ chưa tuân thủ</span>`
}

const byPapers = (lot: FinishedLot) => (lot.latexStorage ? 'phiếu xuất khác đã lấy' : 'phiếu kho đã xuất')

const row = (lot: FinishedLot, free: number) => {
  const out = leftBeside(lot, instructionNow()?.diCode)
  const { open } = state!
  const units = open.entries.get(lot.id) ?? 0
  const text = open.typed.get(lot.id) ?? (units ? String(units) : '')
  const refused = isRefused(open, lot.id)
  return guard(
    [lot, units, text, free, out, refused, containers.length, open.id],
    () =>
      html`<div
        class="d-flex flex-wrap align-items-center justify-content-end gap-2 px-2 py-1 border-bottom ${units ? 'fw-bold bg-success-subtle' : ''}"
        style=${units ? 'box-shadow:inset 4px 0 var(--k-ok)' : ''}
        data-lot=${lot.id}
      >
        <span class="flex-grow-1" style="flex-basis:14rem">
          ${lot.code} ${pill(lot)} ${whoBadge(lot)} ${failedMark([lot])}
          <small class="text-secondary fw-normal">
            ${[
              lot.product,
              lot.latexStorage ? '' : `${String(lot.baleWeight ?? '').replace('.', ',')} kg`,
              showDay(lot.productionDate),
            ]
              .filter(Boolean)
              .join(' · ')}
          </small>
        </span>
        ${out > 0 ? html`<span class="k-st warn">${byPapers(lot)} ${showNumber(out)} ${unitWord()}</span>` : nothing}
        <small class="text-secondary fw-normal">còn ${showNumber(free)}/${showNumber(unitsOf(lot))}</small>
        <button
          type="button"
          class="btn btn-sm btn-outline-secondary"
          ?disabled=${!free}
          title="Lấy hết phần còn lại"
          aria-label="Lấy hết lô ${lot.code}"
          @click=${() => act.takeRest(lot)}
        >
          Lấy hết
        </button>
        <input
          class="form-control form-control-sm text-end ${refused ? 'is-invalid' : ''}"
          aria-invalid=${refused}
          title=${refused ? `Số ${unitWord()} phải là số nguyên` : ''}
          style="width:6rem"
          inputmode="numeric"
          autocomplete="off"
          aria-label="Số ${unitWord()} của lô ${lot.code}"
          .value=${live(text)}
          @input=${(event: Event) => act.setUnits(lot, valueOf(event))}
          @change=${({ target }: Event) => act.settleUnits(lot, target as HTMLInputElement)}
          @keydown=${(event: KeyboardEvent) => event.key === 'Enter' && event.preventDefault()}
        />
      </div>`,
  )
}

/** Distinct values with how many lots have each. */
function values(of: (lot: FinishedLot) => string, label: (value: string) => string = (value) => value): Choice[] {
  const counts = new Map<string, number>()
  for (const lot of state!.lots) counts.set(of(lot), (counts.get(of(lot)) ?? 0) + 1)
  return [...counts]
    .filter(([value]) => value)
    .sort(([one], [other]) => compareText(one, other))
    .map(([value, count]) => ({ value, label: `${label(value)} (${count})` }))
}

const filterSelect = (key: 'product' | 'bale' | 'source', any: string, list: Choice[]) =>
  html`<select
    class="form-select form-select-sm w-auto"
    aria-label=${any}
    @change=${(event: Event) => act.set({ [key]: valueOf(event) })}
  >
    ${choices(list, state![key], any)}
  </select>`

let more = unroll()
/** Another container is opened: its list begins at the top. */
export const beginList = () => void (more = unroll())
/**
 * What is picked, or waits for a number, stays whatever is searched. The lot of the very number comes first: numbers begin
 * again each year, and "1" stands in a hundred older ones.
 */
const shownLots = () => {
  const { lots, open, search } = state!
  const shown = lots.filter((lot) => isPicked(lot) || (!open.settled && (isRefused(open, lot.id) || passesFilter(lot))))
  const isMeant = ({ code }: FinishedLot) => Number(unaccented(code) === unaccented(search))
  return search ? shown.sort((a, b) => isMeant(b) - isMeant(a)) : shown
}

export function lotList() {
  const { search, eligible, open } = state!
  const lots = open.settled ? state!.lots.filter(isPicked) : state!.lots
  const held = heldByDrafts()
  const picked = lots.filter(isPicked)
  const shown = shownLots()
  const odd = picked.filter((lot) => !passesFilter(lot)).length
  const { units, kg } = packedTotals()
  return html`<div class="sticky-top bg-body border rounded p-2 mb-2" id="containerPicked" style="top:-1rem">
      ${
        picked.length
          ? html`<strong
                >✅ Đã chọn ${picked.length} lô ·
                ${showNumber(units)}${isLatex() ? ' kg' : ` bành · ${showNumber(Math.round(kg))} kg`}</strong
              >
              <div class="d-flex flex-wrap gap-1 mt-1">
                ${picked.map(({ id, code }) =>
                  button(html`${code} · ${showNumber(state!.open.entries.get(id) ?? 0)}`, () => jumpToLot(id), {
                    look: 'btn btn-sm btn-outline-success',
                    title: 'Bấm để nhảy tới lô này trong danh sách',
                  }),
                )}
              </div>`
          : 'Chưa chọn lô nào cho container này.'
      }
    </div>
    <div class="k-bar mb-2" id="containerLotFilters" ?hidden=${!!open.settled}>
      <input
        class="form-control form-control-sm w-auto"
        type="search"
        aria-label="Tìm mã lô"
        placeholder="Tìm mã lô"
        .value=${live(search)}
        @input=${(event: Event) => act.set({ search: valueOf(event) })}
      />
      ${filterSelect(
        'product',
        'Cấp hạng',
        values(({ product }) => product ?? ''),
      )}
      ${
        isLatex()
          ? nothing
          : filterSelect(
              'bale',
              'Loại bành',
              values(
                ({ baleWeight }) => String(baleWeight ?? ''),
                (value) => `${value.replace('.', ',')} kg`,
              ),
            )
      }
      ${filterSelect(
        'source',
        'Nguồn nguyên liệu',
        values(
          ({ materialSource }) => materialSource ?? '',
          (value) => materialSources().find(({ id }) => id === value)?.name ?? value,
        ),
      )}
      <label class="form-check mb-0">
        <input
          class="form-check-input"
          type="checkbox"
          .checked=${live(eligible)}
          @change=${(event: Event) => act.set({ eligible: (event.target as HTMLInputElement).checked })}
        />
        Chỉ lô đủ điều kiện
      </label>
      <span class="text-secondary">
        Hiện ${shown.length}/${lots.length}
        lô${picked.length ? ` · đang chọn ${picked.length}` : ''}${
          odd ? ` (${odd} lô đang chọn không khớp bộ lọc, vẫn giữ hiện)` : ''
        }
      </span>
    </div>
    <div class="border rounded" id="containerLots">
      ${
        lots.length
          ? more(shown, 0, (lot) => row(lot, freeUnits(lot, held)), 'lô')
          : html`<div class="p-3 text-secondary">Không còn lô nào trong kho của nhà máy này.</div>`
      }
    </div>
    ${open.settled ? nothing : isLatex() ? goneBySlips() : goneByVouchers()}`
}

const MAX_NAMED = 5
/** Latex whose slip names no delivery, or another one: the slip is corrected, and the lot can be packed. */
function goneBySlips() {
  const gone = takenBySlips()
  if (!gone.length) return nothing
  const { diCode } = instructionNow() ?? {}
  const codes = gone.slice(0, MAX_NAMED).map(({ code }) => code)
  // Neither book can follow the other: the lot would have left twice meanwhile.
  const { saved } = state!.open
  const isMoved = !!saved?.diId && saved.diId !== state!.diId && gone.some(({ id }) => saved.lotIds?.includes(id))
  return html`<p class="text-secondary mt-2 mb-0">
    Phiếu xuất của nhà máy không theo chỉ thị này đã lấy mủ của lô
    ${codes.join(', ')}${gone.length > MAX_NAMED ? '…' : ''}. Nếu là hàng của container này,
    ${isMoved ? 'gỡ lô ra và lưu container theo chỉ thị cũ trước; rồi ' : ''}nhà máy ghi số ${diCode} và đúng tên khách
    vào phiếu xuất${isMoved ? ', và xếp lô lại' : ''}.
  </p>`
}

/** Mostly the store wrote down the loading of this very container. */
function goneByVouchers() {
  const [gone, packed] = [takenByVouchers(), packedElsewhere()]
  if (packed.length)
    return html`<p class="text-secondary mt-2 mb-0">Lô ${packed.join(', ')}. Nếu xếp nhầm thì gỡ khỏi đó trước.</p>`
  return gone.length
    ? html`<p class="text-secondary mt-2 mb-0">
        Phiếu kho đã xuất lô
        ${shortNameList(
          gone.map(({ id, code = id }) => code),
          MAX_NAMED,
        )}.
        Nếu là hàng của container này, nhờ kho xóa phiếu xuất đó rồi xếp lô vào đây: container tự trừ tồn kho.
      </p>`
    : nothing
}

/** Scrolls to a lot, lights it up and puts the cursor into its number. */
export function jumpToLot(id: string) {
  more.reach(shownLots().findIndex((lot) => lot.id === id))
  drawNow()
  const found = [...document.querySelectorAll<HTMLElement>('#containerLots [data-lot]')].find(
    ({ dataset }) => dataset.lot === id,
  )
  if (!found) return
  found.scrollIntoView({ block: 'center' })
  found.animate([{ backgroundColor: '#fde68a' }, {}], 900)
  found.querySelector('input')?.focus({ preventScroll: true })
}
