// The pieces of the screens that pack bales into lots: what a plan makes, and the fields that steer it.
import { html, type TemplateResult } from 'lit-html'
import type { DryingTrolley } from '#records/line-records'
import { choices } from '#components/choices'
import { markupOf } from '#components/print/markup'
import { unlessTyped } from '#components/fields/unless-typed'
import { yearIfOlder } from '#utils/dates'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { PACKAGE_LETTERS, packageShares } from '#sanxuat/bales/core/bales'
import type { UnfinishedLot } from './core/lot-planner'

/**
 * `lotPlanTable` shows `topUps` before `newLots`. The numbers in both stand without the suffix,
 * which is added only when they are shown.
 */
export interface LotPlan {
  /** Unfinished lots that are filled up: bales inside, added, and both. */
  topUps: readonly { lot: { batchNM?: string | number; year?: number }; cur: number; add: number; newBales: number }[]
  /**
   * The first entry also supplies the number that `firstLotField` shows while nothing is typed.
   */
  newLots: readonly { nm: string | number; bales: number; year?: number }[]
  /** Bales in a lot and in a package, packages in a lot, kg in a bale. */
  cap: number
  perPkg: number
  pkgPerLot: number
  bw: number
  /** Behind each lot number: it tells the material source. */
  suffix?: string
}

/** An unfinished lot in a list to choose from. */
export const unfinishedName = ({ code, year, cur }: Pick<UnfinishedLot, 'code' | 'year' | 'cur'>, capacity: number) =>
  `${code}${yearIfOlder(year)} (${cur}/${capacity})`

/** "B10 C15": into which packages the added bales fall; with `markup` full packages are green. */
export function addedPackages(
  present: number,
  added: number,
  perPackage: number,
  packages: number,
  markup = false,
): TemplateResult | string {
  // With no package size there is nothing to divide, so the bare count is shown: 25 added bales
  // give "25".
  if (!perPackage || !packages) return String(added)
  // The bales already present decide where the added ones start. With 18 to a package and 26
  // present, A is full and B holds 8, so 25 more fall as "B10 C15".
  const shares = packageShares(present, added, perPackage, packages)
  if (!shares.length) return '·'
  if (!markup) return shares.map(({ letter, count }) => letter + count).join(' ')
  // Same text as above, but each share is coloured and titled by whether its package is full. The
  // space goes before every share except the first.
  return html`${shares.map(({ letter, count, full }, at) => {
    const title = full ? 'Kiện đầy' : 'Kiện chưa đầy'
    const colour = full ? 'color:var(--k-ok)' : 'color:var(--k-warn)'
    return html`${at ? ' ' : ''}<span class="fw-semibold" style=${colour} title=${title}>${letter}${count}</span>`
  })}`
}

export function lotPlanTable(plan: LotPlan): TemplateResult {
  const { topUps, newLots, cap, perPkg, pkgPerLot, bw, suffix = '' } = plan
  if (!topUps.length && !newLots.length)
    return html`<div class="text-secondary">Chưa có lô nào (kiểm tra loại bành / số bành).</div>`
  // Head and rows are both built from these letters, so their columns stay aligned; four packages
  // to a lot give four columns.
  const letters = PACKAGE_LETTERS.slice(0, pkgPerLot).split('')
  const row = (number: unknown, bales: number, added: string, badge: TemplateResult, year = '', tint = '') => {
    // Counted from 0, because a row shows the whole lot. For one that is filled up these are the
    // bales after filling, not just the added ones.
    const shares = packageShares(0, bales, perPkg, pkgPerLot)
    return html`<tr style=${tint}>
      <td>${number}${suffix}${year}</td>
      <td class="k-num k-lead" data-label="bành">${bales}${added}</td>
      ${letters.map((letter) => {
        const count = shares.find((share) => share.letter === letter)?.count
        const shown = count ?? html`<span class="text-secondary">·</span>`
        return html`<td class=${count ? 'k-num' : 'k-num k-off'} data-label=${letter}>${shown}</td>`
      })}
      <td class="k-num" data-label="KL (kg)">${showNumber(bales * bw, 0)}</td>
      <td>${badge}</td>
    </tr>`
  }
  const filled = html`<span class="k-st info" data-fills>lấp đầy</span>`
  const fresh = html`<span class="k-st ok">mới</span>`
  // A lot with 40 bales that gets 32 more reads "72 (+32)" and is tinted; a new lot shows its
  // count alone. The weight is the whole count times the weight of one bale, so it includes the
  // bales that were there before.
  return html`<section class="card">
    <h3 class="card-header h6 m-0">
      📊 Kế hoạch tạo lô
      <span class="fw-normal text-secondary">— 1 lô = ${pkgPerLot} kiện × ${perPkg} = ${cap} bành</span>
    </h3>
    <div class="k-scroll">
      <table class="table table-sm k-table k-stack k-led m-0">
        <thead>
          <tr>
            <th>Số lô</th>
            <th class="k-num">Bành</th>
            ${letters.map((letter) => html`<th class="k-num">${letter}</th>`)}
            <th class="k-num">KL (kg)</th>
            <th></th>
          </tr>
        </thead>
        <tbody>
          ${topUps.map(({ lot, add, newBales }) =>
            row(lot.batchNM ?? '', newBales, ` (+${add})`, filled, yearIfOlder(lot.year), '--bs-table-bg:#f3eaf8'),
          )}
          ${newLots.map(({ nm, bales, year }) => row(nm, bales, '', fresh, yearIfOlder(year)))}
        </tbody>
      </table>
    </div>
  </section>`
}

/**
 * Only the status 'inactive' takes an entry out of use; one without a status can be chosen.
 */
export interface CatalogEntry {
  id: string
  code?: string
  name?: string
  status?: string
}

/** Options of a select; an entry that is no longer in use stays where it is chosen. */
export const catalogOptions = (entries: readonly CatalogEntry[], placeholder: string, selected?: string | null) =>
  choices(
    entries
      .filter(({ id, status }) => status !== 'inactive' || id === selected)
      .map(({ id, code, name = '' }) => ({ value: id, label: code ? `${code} · ${name}` : name })),
    selected ?? '',
    placeholder,
  )

/** The number of the first new lot; `taken` are numbers of the plan that the lot book already has. */
export function firstLotField(
  id: string,
  typed: string | null | undefined,
  { newLots, suffix = '' }: Pick<LotPlan, 'newLots' | 'suffix'>,
  taken: readonly (string | number)[],
  change: (typed: string) => unknown,
): TemplateResult | '' {
  // A plan that only fills up lots needs no number, so there is no field.
  if (!newLots.length) return ''
  // Left empty is fine, since the number then comes from the plan. Anything but digits is marked:
  // "121" passes, "12a" and "-5" do not. A number that is already taken marks the field even when
  // nobody typed it.
  const bad = taken.length > 0 || (!!typed && !/^\d+$/.test(typed))
  // `change` gets the trimmed text when the field is committed, not at each key. Clearing the
  // field passes '', which brings back the number of the plan.
  return html`<div class="d-flex flex-wrap align-items-center gap-2">
    <label for=${id}>Lô mới từ số:</label>
    <input
      id=${id}
      class=${bad ? 'form-control form-control-sm w-auto is-invalid' : 'form-control form-control-sm w-auto'}
      size="6"
      inputmode="numeric"
      autocomplete="off"
      aria-invalid=${bad ? 'true' : 'false'}
      title="Số lô mới bắt đầu. Để trống = phần mềm tự lấy số kế tiếp trong sổ lô. Gõ 121 thì các lô mới lần lượt 121, 122, 123…"
      .value=${unlessTyped(typed || newLots[0]?.nm)}
      @change=${({ target }: Event) => change((target as HTMLInputElement).value.trim())}
    />
    ${suffix ? html`<small class="text-secondary">${suffix}</small>` : ''}
    ${
      taken.length
        ? html`<span class="text-danger"
            >⚠ lô ${taken.map((number) => `${number}${suffix}`).join(', ')} đã có trong sổ — đổi số khác</span
          >`
        : ''
    }
  </div>`
}

/** "#3 (10/03) → #9 (11/03)": the chosen trolleys with their days. */
export function trolleySpan(
  trolleys: readonly Pick<DryingTrolley, 'trolleyNo' | 'dateOut' | 'date'>[],
  showDay: (day: string) => string,
): TemplateResult | '' {
  // An empty list gives undefined for both ends, and one trolley is first and last at once.
  const [first, last] = [trolleys[0], trolleys.at(-1)]
  if (!first || !last) return ''
  // The day a trolley came out goes before its `date`; with neither, `showDay` is given ''.
  const name = ({ trolleyNo, dateOut, date }: typeof first) => `#${trolleyNo} (${showDay(dateOut || date || '')})`
  // A single trolley reads "thùng #3 (10/03)" instead of a span from itself to itself.
  const text = trolleys.length > 1 ? `${name(first)} → ${name(last)}` : `thùng ${name(first)}`
  return html` <span class="text-secondary">${text}</span>`
}

// Callers reach these by name, so renaming a key breaks them without a type error there. They get
// markup instead of templates, and the parameter types follow the functions above.
publish({
  _hoLotKienAdd: (...bales: Parameters<typeof addedPackages>) => markupOf(addedPackages(...bales)),
  _cratePlanHtml: (plan: LotPlan) => markupOf(lotPlanTable(plan)),
  _nganCatOpt: (...list: Parameters<typeof catalogOptions>) => markupOf(catalogOptions(...list)),
  /** A template, because it listens to the field. */
  _nganStartInput: firstLotField,
  _nganDaiTxt: (...span: Parameters<typeof trolleySpan>) => markupOf(trolleySpan(...span)),
})
