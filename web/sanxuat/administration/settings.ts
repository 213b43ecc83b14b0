// Settings of all factories: what a compartment may lose, the factors from total solids to DRC, the crews.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { repeat } from 'lit-html/directives/repeat.js'
import { busyButton } from '#components/busy-button'
import { numberField, readTyped, typedNumber } from '#components/fields/number-field'
import { withProgress } from '#components/page/progress'
import { saveForm } from '#components/forms/save-form'
import { failure, redraw, skeleton } from '#components/screens'
import { unlessTyped } from '#components/fields/unless-typed'
import type { MaterialSource } from '#records/material-sources'
import {
  COMPARTMENT_LOSS,
  type CrewList,
  CREWS,
  FACTORY_SETTINGS,
  HIGHEST_LOSS,
  TSC_FACTORS,
} from '#records/shift-schedules'
import { logChange } from '#sanxuat/audit'
import { loadSources, loadTscDrcFactors } from '#sanxuat/batches/material-sources'
import { type TscFactors, USUAL_TSC_FACTOR } from '#sanxuat/batches/core/batch-tanks'
import { onEudrBinsRendered, forgetCompartmentBalances } from '#sanxuat/compartments/compartment-balance'
import { takeCrews } from '#sanxuat/shifts/shift-plans'
import { db, doc, getDoc, runTransaction, serverTimestamp, type Transaction } from '#utils/db'
import { me } from '#utils/me'
import { merge } from '#utils/together/merge'
import { mergedRows } from '#utils/together/merged-members'
import { notify } from '#utils/notify'
import { readNumber, showNumber } from '#utils/numbers'
import { QCache } from '#sanxuat/qcache'
import { requireAdmin, tellFailed, mayAdminister } from './shared'
import { loadWarehouses, warehousesView } from './warehouses'

const refusal = 'Chỉ admin được sửa cấu hình'
/** Rubber is the most of the total solids. */
const factor = { decimals: 4, min: 0.1, max: 1.5, usual: [0.8, 1] } as const
function factorProblem(value: number | null, none: string) {
  if (value === null || value <= 0) return none
  return value < factor.min || value > factor.max ? 'Hệ số phải từ 0,1 đến 1,5' : ''
}

interface Settings {
  loss: number
  factors: { default: number; bySource: Record<string, number> }
  sources: readonly MaterialSource[]
}
let settings: Settings | undefined
let unread = false
let crewRows: { id: number; name: string }[] = []
/** As they were stored when the card showed them. */
let crewsShown: readonly string[] = []
let lastRow = 0

const place = (name: string) => doc(db, FACTORY_SETTINGS, name)
const read = async (name: string) => (await getDoc(place(name))).data()
const stamps = () => ({ updatedAt: serverTimestamp(), updatedBy: me.id })

/** Factors count only above 0. */
const positive = (value: unknown) => {
  const number = readNumber(value)
  return number !== null && number > 0 ? number : undefined
}

function factorsOf(stored: TscFactors | undefined): Settings['factors'] {
  const bySource = Object.entries(stored?.bySource ?? {}).flatMap(([id, value]) => {
    const factor = positive(value)
    return factor ? [[id, factor] as const] : []
  })
  return { default: positive(stored?.default) ?? USUAL_TSC_FACTOR, bySource: Object.fromEntries(bySource) }
}

const rowsOf = (names: readonly string[]) => (names.length ? names : ['']).map((name) => ({ id: ++lastRow, name }))

export async function loadSettings() {
  void loadWarehouses()
  try {
    const [loss, factors, crews, sources] = await Promise.all([
      read(COMPARTMENT_LOSS),
      read(TSC_FACTORS) as Promise<TscFactors | undefined>,
      read(CREWS) as Promise<CrewList | undefined>,
      loadSources(),
    ])
    settings = {
      loss: readNumber(loss?.haoHutMax) ?? HIGHEST_LOSS,
      factors: factorsOf(factors),
      sources,
    }
    crewsShown = Array.isArray(crews?.crews) ? crews.crews : []
    crewRows = rowsOf(crewsShown)
    unread = false
  } catch (error) {
    console.warn('[settings]', error)
    unread = true
  }
  redraw()
}

const textOf = (id: string) => (document.getElementById(id) as HTMLInputElement | null)?.value.trim() ?? ''
const card = (title: string, body: unknown) =>
  html`<section class="card">
    <div class="card-body d-grid gap-2">
      <h2 class="h6 m-0">${title}</h2>
      ${body}
    </div>
  </section>`

// ---- what a compartment may lose

export async function saveNganCfg() {
  if (!requireAdmin(refusal)) return
  const haoHutMax = readTyped(textOf('nganHaoHutMax'))
  if (haoHutMax === null || haoHutMax < 0) return notify('Nhập định mức hao hụt hợp lệ (%)', 'error')
  try {
    await saveForm<{ haoHutMax: number }>({
      at: place(COMPARTMENT_LOSS),
      settings: true,
      shown: { haoHutMax: settings!.loss },
      mine: { haoHutMax },
      stamps: stamps(),
      idOf: () => 'nganHaoHutMax',
      done: `Đã lưu định mức hao hụt ${showNumber(haoHutMax)}%`,
    })
  } catch (error) {
    return void tellFailed('Lỗi lưu: ', error)
  }
  QCache.drop('sx:nganBalance')
  settings!.loss = haoHutMax
  void logChange('update', FACTORY_SETTINGS, COMPARTMENT_LOSS, null, { haoHutMax })
  forgetCompartmentBalances()
  void onEudrBinsRendered()
  redraw()
}

const compartmentCard = () =>
  card(
    '⚖️ Định mức hao hụt ngăn lưu trữ (mủ tạp)',
    html`<div class="k-bar align-items-center">
        <label for="nganHaoHutMax">Cảnh báo khi hao hụt vượt</label>
        <div style="flex:0 0 7rem">
          ${numberField({ id: 'nganHaoHutMax', value: settings!.loss, unit: '%', usual: [0, 15], readonly: !mayAdminister() })}
        </div>
        <span data-write>${busyButton('💾 Lưu', saveNganCfg)}</span>
      </div>
      <div class="form-text">
        Áp cho cân bằng vật chất ngăn: nếu (đã ra lô + đang chế biến) VƯỢT quy khô dự kiến, hoặc hao hụt khi đóng ngăn
        vượt định mức này → hiện cảnh báo đỏ trên card ngăn. Cũng theo định mức này: số bành và lô nặng hơn quy khô của
        hồ thì trang hỏi lại, phiếu kho được lệch so với sổ lô.
      </div>`,
  )

// ---- from total solids to DRC

const factorId = (source: string) => `tscDrc-${source}`

export async function saveTscDrcCfg() {
  if (!requireAdmin(refusal)) return
  const usual = readTyped(textOf('tscDrcDefault'))
  const wrong = factorProblem(usual, 'Nhập hệ số mặc định hợp lệ (> 0)')
  if (wrong) return notify(wrong, 'error')
  const { sources, factors } = settings!
  const bySource = { ...factors.bySource }
  for (const { id } of sources) {
    const text = textOf(factorId(id))
    const own = text ? readTyped(text) : undefined
    const problem = own !== undefined && factorProblem(own, 'Hệ số nguồn không hợp lệ (> 0)')
    if (problem) {
      document.getElementById(factorId(id))?.focus()
      return notify(problem, 'error')
    }
    if (own) bySource[id] = own
    else delete bySource[id]
  }
  let next: Settings['factors']
  try {
    next = await runTransaction(db, async (transaction) => {
      const stored = factorsOf((await transaction.get(place(TSC_FACTORS))).data() as TscFactors | undefined)
      const merged = merge({ shown: factors, mine: { default: usual!, bySource }, stored })
      const mergeFields = ['default', 'bySource', 'updatedAt', 'updatedBy']
      transaction.set(place(TSC_FACTORS), { ...merged, ...stamps() }, { mergeFields })
      return merged
    })
    notify('Đã lưu hệ số quy đổi TSC → DRC', 'success')
  } catch (error) {
    return void tellFailed('Lỗi lưu: ', error)
  }
  settings!.factors = next
  void logChange('update', FACTORY_SETTINGS, TSC_FACTORS, null, next)
  void loadTscDrcFactors()
  redraw()
}

function tscDrcCard() {
  const { factors, sources } = settings!
  const readonly = !mayAdminister()
  return card(
    '🧪 Hệ số quy đổi TSC → DRC (hồ phối liệu) theo nguồn nguyên liệu',
    html`<div class="form-text m-0">
        DRC của hồ trước pha loãng = TSC × hệ số. Mỗi nguồn nguyên liệu có thể có hệ số riêng; để trống thì dùng hệ số
        mặc định. DRC vẫn nhập tay được khi đã đo trực tiếp. Dùng chung cho mọi nhà máy.
      </div>
      <div class="k-bar align-items-center">
        <label for="tscDrcDefault">Hệ số mặc định</label>
        <div style="flex:0 0 7rem">
          ${numberField({ id: 'tscDrcDefault', value: factors.default, readonly, ...factor })}
        </div>
      </div>
      <div class="k-scroll">
        <table class="table k-table k-edit">
          <thead>
            <tr>
              <th>Nguồn nguyên liệu</th>
              <th>Hệ số riêng</th>
            </tr>
          </thead>
          <tbody>
            ${
              sources.length
                ? repeat(
                    sources,
                    ({ id }) => id,
                    ({ id, name, suffix }) =>
                      html`<tr>
                        <td>${name || id}${suffix ? ` (${suffix})` : nothing}</td>
                        <td style="width:9rem">
                          ${numberField({
                            id: factorId(id),
                            value: factors.bySource[id],
                            ...factor,
                            placeholder: typedNumber(factors.default, { decimals: 4 }),
                            label: `Hệ số riêng: ${name || id}`,
                            readonly,
                          })}
                        </td>
                      </tr>`,
                  )
                : html`<tr>
                    <td colspan="2">Chưa có nguồn NL — cấu hình ở app Chất lượng (Nguồn nguyên liệu).</td>
                  </tr>`
            }
          </tbody>
        </table>
      </div>
      <div data-write>${busyButton('💾 Lưu hệ số quy đổi', saveTscDrcCfg)}</div>`,
  )
}

// ---- crews

const crewId = (row: number) => `crewRow-${row}`

export function addCrewRow() {
  const [row] = rowsOf([''])
  crewRows = [...crewRows, row!]
  redraw()
  requestAnimationFrame(() => document.getElementById(crewId(row!.id))?.focus())
}

export function removeCrewRow(row: number) {
  crewRows = crewRows.filter(({ id }) => id !== row)
  if (!crewRows.length) crewRows = rowsOf([])
  redraw()
}

export async function saveCrews() {
  if (!requireAdmin(refusal)) return
  const typed = [...new Set(crewRows.map(({ id }) => textOf(crewId(id))).filter(Boolean))]
  let crews: string[]
  try {
    const store = async (transaction: Transaction) => {
      const { crews: stored = [] } = ((await transaction.get(place(CREWS))).data() ?? {}) as Partial<CrewList>
      const [before, mine, now] = [crewsShown, typed, stored].map((names) => names.map((name) => ({ name })))
      const next = mergedRows(before!, mine!, now!, ({ name }) => name).map(({ name }) => name)
      transaction.set(place(CREWS), { crews: next, ...stamps() }, { merge: true })
      return next
    }
    // What is stored takes the place of the list: nobody types into it meanwhile.
    crews = await withProgress('Đang lưu…', () => runTransaction(db, store))
    notify(`Đã lưu danh mục Ca sản xuất (${crews.length} ca)`, 'success')
  } catch (error) {
    return void tellFailed('Lỗi lưu: ', error)
  }
  crewsShown = crews
  takeCrews(crews)
  crewRows = rowsOf(crews)
  void logChange('update', FACTORY_SETTINGS, CREWS, null, { crews })
  redraw()
}

const crewCard = () =>
  card(
    '👷 Danh mục Ca sản xuất (kíp thực hiện)',
    html`<div class="form-text m-0">
        Các ca để chọn khi phân ca. Ca 1, 2, 3 chỉ là thứ tự trong ngày; đây là tên ca (kíp) thực sự làm việc. Dùng
        chung cho mọi nhà máy.
      </div>
      ${repeat(
        crewRows,
        ({ id }) => id,
        ({ id, name }) =>
          html`<div class="input-group" style="max-width:28rem">
            <input
              class="form-control"
              id=${crewId(id)}
              placeholder="Tên ca thực hiện (VD: Ca Hùng)"
              aria-label="Tên ca thực hiện"
              ?readonly=${!mayAdminister()}
              .value=${unlessTyped(name)}
            />
            ${button('✕', () => removeCrewRow(id), { look: 'btn btn-outline-danger', title: 'Xóa', writes: true })}
          </div>`,
      )}
      <div class="k-bar" data-write>
        <button type="button" class="btn btn-outline-secondary" @click=${addCrewRow}>+ Thêm ca</button>
        ${busyButton('💾 Lưu danh mục ca', saveCrews)}
      </div>`,
  )

export const settingsView = () =>
  html`<div class="d-grid gap-3" style="grid-template-columns:minmax(0,1fr)">
    ${unread ? failure('Không tải được cấu hình.', 'Kiểm tra mạng rồi thử lại.', () => void loadSettings()) : nothing}
    ${
      settings
        ? html`${compartmentCard()} ${tscDrcCard()} ${crewCard()}`
        : unread
          ? nothing
          : html`<div class="card">${skeleton()}</div>`
    }
    <div>${warehousesView()}</div>
  </div>`
