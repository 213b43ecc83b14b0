// Scenarios for the tapped gardens, weighed against each other before the year's doses are fixed: a card of the
// configuration.
import { html, nothing } from 'lit-html'
import { showAlert, showConfirm } from '#components/dialog'
import { settleNumber, typedNumber } from '#components/fields/number-field'
import type { LotPlan, YearConfig } from '#records/fertiliser'
import { round, showNumber } from '#utils/numbers'
import {
  amountsByKind,
  fertiliserPrices,
  chiPhi,
  isFertilised,
  addAmounts,
  tappedStructure,
  scaleAmounts,
} from './calculations'
import { QTKT_MD, FERTILISER_LETTERS } from './constants'
import { SanluongBonPhan, teamCodes, programme } from './programme'

/**
 * Dose lists go by kind. `vc` may have three or four entries, as its fourth is not offered for
 * editing and is set to zero when the scenario is applied.
 */
export interface Scenario {
  ten: string
  /** Percent of the tapped gardens' area. */
  pctDT: number
  /** Kilograms per hectare, where only inorganic kinds are applied, and where the organic one is as well. */
  vc: number[]
  hc: number[]
}
/**
 * The first four are hectares, `kg` is whole kilograms by kind, and `pctQT` is the inorganic dose
 * as a percentage of the reference dose.
 */
export interface ScenarioResult {
  dtKD: number
  dtHC: number
  dtTN: number
  vcDt: number
  kg: number[]
  chiPhi: number
  pctQT: number[]
}

export function tinhPA(config: YearConfig | null, plans: readonly LotPlan[], scenario: Scenario): ScenarioResult {
  let [dtKD, dtHC, dtTN] = [0, 0, 0]
  let trial = [0, 0, 0, 0]
  for (const plan of plans) {
    const cocau = tappedStructure(plan)
    // Only fertilised gardens of this class count, so they alone are the base of the scenario's
    // percentage.
    if (plan.vc !== 'KD' || !isFertilised({ cocau })) continue
    const area = Number(plan.dt) || 0
    dtKD += area
    // The mixed structure is tested first, so a lot falls into one group at most. A lot in neither
    // group still adds to `dtKD`.
    if (cocau.includes('HCVS') && cocau.includes('VC')) dtHC += area
    else if (cocau.toLowerCase().includes('thí nghiệm')) {
      dtTN += area
      // Trial lots keep the doses of the configuration, both rounds together, whatever the
      // scenario says. Without a matching row their area still counts, but no kilograms are added.
      const row = config?.dinhLuong?.find((one) => one.vc === 'KD' && one.cocau === cocau)
      if (row) trial = addAmounts(trial, scaleAmounts(addAmounts(amountsByKind(row.l1), amountsByKind(row.l2)), area))
    }
  }
  // The percentage covers all fertilised area, so mixed and trial lots are taken off first. With
  // 100 ha, 85 percent, 20 ha mixed and 5 ha trial, 60 ha are left; with 10 percent the result
  // would be below zero and becomes 0.
  const vcDt = Math.max(0, round((scenario.pctDT / 100) * dtKD - dtHC - dtTN, 4))
  const inorganic = amountsByKind(scenario.vc)
  const kg = addAmounts(
    addAmounts(scaleAmounts(inorganic, vcDt), scaleAmounts(amountsByKind(scenario.hc), dtHC)),
    trial,
  )
  // A reference list that is absent or not exactly three long is replaced by the default.
  const reference = config?.qtkt?.length === 3 ? config.qtkt : QTKT_MD
  // The cost is computed from the unrounded kilograms; rounding applies only to the amounts
  // returned. A reference dose of zero gives 0 percent instead of a division by zero, and a dose
  // of 120 against 100 gives 120.
  return {
    dtKD: round(dtKD, 4),
    dtHC: round(dtHC, 4),
    dtTN: round(dtTN, 4),
    vcDt,
    kg: kg.map((one) => Math.round(one)),
    chiPhi: chiPhi(kg, fertiliserPrices(config)),
    pctQT: reference.map((one, kind) => (one ? (inorganic[kind]! / one) * 100 : 0)),
  }
}

// ---- the card

type Edit = (change: (config: YearConfig) => unknown) => void
/**
 * Creates the list on the configuration when it is missing, so that a push or splice afterwards
 * changes the configuration itself and not a loose array.
 */
const listOf = (config: YearConfig) => (config.phuongAn ??= []) as Scenario[]
const billions = (amount: number) => showNumber(amount / 1e9, 2)

/** The copy that the configuration's screen edits, and the way to change it. */
let here: { config: YearConfig; edit: Edit } | undefined

/**
 * The defaults are spread into new arrays, so scenarios share no list with each other or with the
 * constant. Before the card has been drawn `here` is undefined and nothing happens.
 */
const _paThem = () =>
  here?.edit((config) =>
    listOf(config).push({
      ten: `Phương án ${listOf(config).length + 1}`,
      pctDT: 85,
      vc: [...QTKT_MD, 0],
      hc: [...QTKT_MD, 300],
    }),
  )
const _paXoa = (at: number) => here?.edit((config) => listOf(config).splice(at, 1))

async function _paApDung(at: number) {
  const scenario = here && listOf(here.config)[at]
  if (!here || !scenario) return
  const { ten, pctDT } = scenario
  // Taken before the question, so the doses written afterwards are those the person was shown.
  const [vc, hc] = [amountsByKind(scenario.vc), amountsByKind(scenario.hc)]
  const question = `Áp dụng ${ten} vào bảng định lượng?

• Vô cơ (VC) KD: ${vc.slice(0, 3).join(' / ')} kg/ha
• Vô cơ+HCVS KD: ${hc.join(' / ')} kg/ha
• % DT được bón vườn KD của MỌI đội = ${showNumber(pctDT)}%

Chỉ chép vào bảng; kiểm lại rồi bấm 💾 Lưu.`
  if (!(await showConfirm(question))) return
  here.edit((config) => {
    // The fourth amount of the inorganic row is forced to zero, matching the question, which names
    // only three doses.
    for (const [cocau, l1] of [
      ['VC', [...vc.slice(0, 3), 0]],
      ['VC+HCVS', hc],
    ] as const) {
      // The whole dose goes into `l1` and `l2` is cleared, so an earlier split does not add to it.
      // Copies keep the dose table apart from the scenario's own lists.
      const doses = { l1: [...l1], l2: [0, 0, 0, 0] }
      const row = config.dinhLuong.find((one) => one.vc === 'KD' && one.cocau === cocau)
      if (row) Object.assign(row, doses)
      else config.dinhLuong.push({ vc: 'KD', cocau, namTrong: '', ...doses })
    }
    // Spreading the team's entry first keeps its percentages for other classes; only `KD` is
    // overwritten.
    for (const team of teamCodes()) config.duyet[team] = { ...config.duyet[team], KD: pctDT }
  })
  await showAlert(`Đã chép ${ten} vào bảng định lượng và cột % DT KD. Bấm 💾 Lưu để ghi.`)
}

const DOSES = { vc: 'VC', hc: 'VC+HCVS' }

/**
 * The handler reads `here` when the value changes, so the edit goes through the function of the
 * latest drawing. An emptied field counts as zero.
 */
const field = (value: unknown, set: (value: number) => unknown, label: string) =>
  html`<input
    class="form-control form-control-sm text-end"
    style="min-width:4rem"
    inputmode="decimal"
    aria-label=${label}
    .value=${typedNumber(value)}
    @change=${({ target }: Event) => {
      const typed = settleNumber(target as HTMLInputElement)
      here?.edit(() => set(typed ?? 0))
    }}
  />`

function budgetGap(budget: number, cost: number) {
  // A budget of zero means that none was entered, and no comparison is shown. A cost equal to the
  // budget counts as within it.
  if (!budget) return '—'
  return cost <= budget
    ? html`<span class="text-success">dư ${billions(budget - cost)} tỷ</span>`
    : html`<span class="text-danger">⛔ vượt ${billions(cost - budget)} tỷ</span>`
}

export function scenarioCard(config: YearConfig, edit: Edit) {
  // Set at each drawing, since the button handlers and number fields work on this copy and not on
  // arguments of their own.
  here = { config, edit }
  const list = listOf(config)
  // Reference doses come from the copy being edited, as do prices when it has them. The rest,
  // trial doses included, comes from the loaded configuration where there is one, so unsaved edits
  // to the dose table do not move these results.
  const results = list.map((one) =>
    tinhPA(
      { ...(programme.cfg ?? config), qtkt: config.qtkt, donGia: config.donGia ?? programme.cfg?.donGia },
      programme.plans,
      one,
    ),
  )
  // On equal costs the earlier scenario stays. An empty list gives 0, which is never used as an
  // index because no row is drawn.
  const cheapest = results.reduce((best, { chiPhi: cost }, at) => (cost < results[best]!.chiPhi ? at : best), 0)
  // An edit replaces the whole list with one in which a single position has changed, after
  // amountsByKind has brought it to its usual form.
  const doses = (scenario: Scenario, name: 'vc' | 'hc', count: number) =>
    Array.from(
      { length: count },
      (_, kind) =>
        html`<td data-label=${`${DOSES[name]} ${FERTILISER_LETTERS[kind]!}`}>
          ${field(
            scenario[name][kind],
            (value) => (scenario[name] = amountsByKind(scenario[name]).map((old, at) => (at === kind ? value : old))),
            `${DOSES[name]} ${FERTILISER_LETTERS[kind]!}`,
          )}
        </td>`,
    )
  return html`<section class="card">
    <div class="card-header k-bar align-items-center">
      <b>Phương án phân bón vườn Kinh doanh</b>
      <label class="d-flex align-items-center gap-2 fw-normal"
        >QTKT U/L/K (kg/ha)
        <input
          class="form-control form-control-sm"
          style="width:9rem"
          .value=${(config.qtkt ?? QTKT_MD).join('/')}
          @change=${({ target }: Event) => {
            const typed = (target as HTMLInputElement).value.split('/').map((one) => Number(one.replace(',', '.')))
            edit((one) => (one.qtkt = typed.length === 3 && typed.every((dose) => dose > 0) ? typed : [...QTKT_MD]))
          }}
        />
      </label>
      <label class="d-flex align-items-center gap-2 fw-normal"
        >Ngân sách KD (đ)
        <input
          class="form-control form-control-sm text-end"
          style="width:11rem"
          inputmode="numeric"
          .value=${typedNumber(config.nganSachKD || null, { decimals: 0 })}
          @change=${({ target }: Event) => {
            const typed = settleNumber(target as HTMLInputElement, { decimals: 0, amount: true })
            edit((one) => (one.nganSachKD = typed ?? 0))
          }}
        />
      </label>
      <button type="button" class="btn btn-sm btn-outline-secondary k-push" @click=${_paThem}>+ Thêm phương án</button>
    </div>
    <div class="k-scroll">
      <table class="table k-table k-edit k-stack k-fields mb-0">
        <thead>
          <tr>
            <th>Phương án</th>
            <th class="k-num">% DT</th>
            <th colspan="3" class="text-center">Vô cơ: U / L / K</th>
            <th colspan="4" class="text-center">Vô cơ + HCVS: U / L / K / H</th>
            <th class="k-num">Chi phí (tỷ)</th>
            <th>So ngân sách</th>
            <th></th>
            <th class="k-num">DT vô cơ (ha)</th>
            <th>% so QTKT</th>
            <th>Tấn U / L / K / H</th>
          </tr>
        </thead>
        <tbody>
          ${
            list.length
              ? list.map((scenario, at) => {
                  const { chiPhi: cost, vcDt, pctQT, kg } = results[at]!
                  return html`<tr>
                    <td>
                      <input
                        class="form-control form-control-sm"
                        style="min-width:9rem"
                        aria-label="Tên phương án"
                        .value=${scenario.ten}
                        @change=${({ target }: Event) => edit(() => (scenario.ten = (target as HTMLInputElement).value))}
                      />
                    </td>
                    <td data-label="% DT">
                      ${field(scenario.pctDT, (value) => (scenario.pctDT = value), '% diện tích')}
                    </td>
                    ${doses(scenario, 'vc', 3)} ${doses(scenario, 'hc', 4)}
                    <td class="k-num" data-label="Chi phí (tỷ)">
                      ${billions(cost)}
                      ${list.length > 1 && at === cheapest ? html`<span class="k-st ok">rẻ nhất</span>` : nothing}
                    </td>
                    <td class="k-two" data-label="So ngân sách">${budgetGap(config.nganSachKD ?? 0, cost)}</td>
                    <td class="text-nowrap">
                      <button type="button" class="btn btn-link" @click=${() => void _paApDung(at)}>Áp dụng</button>
                      <button
                        type="button"
                        class="btn btn-link text-danger"
                        aria-label="Xóa phương án"
                        @click=${() => _paXoa(at)}
                      >
                        🗑
                      </button>
                    </td>
                    <td class="k-num" data-label="DT vô cơ (ha)">${showNumber(vcDt, 2)}</td>
                    <td class="k-two" data-label="% so QTKT">${pctQT.map((one) => showNumber(one, 0)).join(' / ')}</td>
                    <td class="k-whole" data-label="Tấn U / L / K / H">
                      ${kg.map((one) => showNumber(one / 1000, 1)).join(' / ')}
                    </td>
                  </tr>`
                })
              : html`<tr>
                  <td colspan="15" class="text-secondary">Chưa có phương án nào để so.</td>
                </tr>`
          }
        </tbody>
      </table>
    </div>
  </section>`
}

// The card calls these handlers directly; they are also put on the shared object, next to the
// calculation below.
Object.assign(SanluongBonPhan, { _paThem, _paXoa, _paApDung })
Object.assign(SanluongBonPhan._calc, { tinhPA })
