// The yearly plans of yield and of latex purchases, and the dry rubber returned to teams outside the weighings: the cards
// `khSlCard` and `qtSlCard` of the settings, for administrators of the page.
import { html, nothing, type TemplateResult } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { busyButton, reasonOf, showConfirm } from '#components/dialog'
import { misread, numberField } from '#components/number-field'
import { table } from '#components/plain-table'
import { failure, redraw, show, skeleton } from '#components/screens'
import { selectField } from '#components/select-field'
import { PLANS, RETURNED, type PurchasePlan, type ReturnedRubber, type YearPlan } from '#records/plans'
import { today, showDayTime } from '#utils/dates'
import {
  addDoc,
  collection,
  db,
  deleteDoc,
  doc,
  getDocFromServer,
  getDocsFromServer,
  query,
  runTransaction,
  where,
} from '#utils/db'
import { modules, publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { round, showNumber, sum } from '#utils/numbers'
import { keepPresent } from '#utils/present'
import { byText } from '#utils/text'
import { doiName } from '#sanluong/core/names'
import { DOIS } from '#sanluong/page'
import { _isSlAdmin, mayWrite } from '#sanluong/rights'

const kilograms = { amount: true, decimals: 0 }
const tonnes = { amount: true, decimals: 2 }
const months = Array.from({ length: 12 }, (_, at) => String(at + 1))

/** A card's year, and how far its data are. What could not be read is neither shown as empty nor saved over. */
interface Card {
  year: number
  state: 'loading' | 'failed' | 'ready'
  /** Something was typed that is not saved. */
  changed: boolean
}
const yearNow = () => Number(today().slice(0, 4))
const monthNow = () => today().slice(5, 7)
const card = (): Card => ({ year: yearNow(), state: 'loading', changed: false })
const stamps = () => ({ updatedAt: new Date().toISOString(), updatedBy: modules.currentUser?.id ?? '' })

/** Reads for the card's year; an answer for a year that was left meanwhile is dropped. */
async function load<Data>(of: Card, read: (year: number) => Promise<Data>, take: (data: Data) => void) {
  const { year } = of
  of.state = 'loading'
  redraw()
  try {
    const data = await read(year)
    if (of.year !== year) return
    take(data)
    of.state = 'ready'
    of.changed = false
  } catch (error) {
    console.error('[kế hoạch]', error)
    if (of.year === year) of.state = 'failed'
  }
  redraw()
}

const planOf = async (year: number) =>
  ((await getDocFromServer(doc(db, PLANS, String(year)))).data() ?? {}) as Partial<YearPlan>

function mayNot() {
  if (_isSlAdmin()) return false
  notify('Chỉ admin.', 'warning')
  return true
}

/** An auditor reads the cards and gets no buttons that write. */
const writes = (label: string, run: () => unknown) => (mayWrite() ? busyButton(label, run) : nothing)
const fields = (content: TemplateResult) => html`<fieldset ?disabled=${!mayWrite()}>${content}</fieldset>`

const yearSelect = (of: Card, id: string, again: () => unknown) =>
  html`<select
    class="form-select w-auto"
    id=${id}
    aria-label="Năm"
    @change=${async ({ target }: Event) => {
      const year = Number((target as HTMLSelectElement).value)
      if (
        !of.changed ||
        (await showConfirm(`Số liệu năm ${of.year} vừa nhập chưa lưu. Bỏ và chuyển sang năm ${year}?`))
      ) {
        of.year = year
        await again()
      } else redraw()
    }}
  >
    ${choices(
      Array.from({ length: 5 }, (_, back) => String(yearNow() + 1 - back)),
      String(of.year),
    )}
  </select>`

function body(of: Card, again: () => unknown, content: () => unknown) {
  if (of.state === 'ready') return content()
  return of.state === 'loading'
    ? skeleton()
    : html`<div class="card-body">
        ${failure('Không tải được số liệu.', 'Kiểm tra mạng rồi thử lại.', () => void again())}
      </div>`
}

const inKg = (value: number | null) => (value && value > 0 ? `= ${showNumber(value * 1000)} kg` : nothing)

type Figures = Record<string, number | null | undefined>

/** The stored figures with those that this person has changed since the form showed them; what was emptied goes. */
function merged(stored: Figures = {}, shown: Figures = {}, typed: Figures = {}) {
  const all = { ...stored }
  for (const name of Object.keys({ ...shown, ...typed }))
    if ((typed[name] ?? null) !== (shown[name] ?? null)) all[name] = typed[name]
  return Object.fromEntries(Object.entries(all).filter(([, value]) => value != null)) as Record<string, number>
}

/** Writes fields made of the year's plan as it is stored by now: several people keep it. */
async function savePlan(year: number, make: (stored: Partial<YearPlan>) => Partial<YearPlan>) {
  const place = doc(db, PLANS, String(year))
  await runTransaction(db, async (transaction) => {
    const plan = { year, ...make(((await transaction.get(place)).data() ?? {}) as Partial<YearPlan>) }
    transaction.set(place, plan, { mergeFields: Object.keys(plan) })
  })
}

// ---- yield plan

type TeamPlan = { khNam?: number | null; khThang?: number | null }
const yieldPlan = {
  ...card(),
  group: null as number | null,
  teams: {} as Record<string, TeamPlan>,
  /** As it was read. */
  shown: {} as Partial<YearPlan>,
}

export const loadKhSl = () =>
  load(yieldPlan, planOf, (plan) => {
    const { doi = {}, khTapDoan = null } = plan
    yieldPlan.shown = plan
    yieldPlan.group = khTapDoan
    yieldPlan.teams = Object.fromEntries(Object.entries(doi).map(([team, figures]) => [team, { ...figures }]))
  })

export async function saveKhSl() {
  if (mayNot() || misread('khSlForm')) return
  const { year, group, teams, shown } = yieldPlan
  try {
    await savePlan(year, (stored) => {
      const doi: YearPlan['doi'] = {}
      for (const team of Object.keys({ ...stored.doi, ...teams })) {
        const figures = merged(stored.doi?.[team], shown.doi?.[team], teams[team])
        if (Object.keys(figures).length) doi[team] = figures
      }
      const { khTapDoan = null } = merged(
        { khTapDoan: stored.khTapDoan },
        { khTapDoan: shown.khTapDoan },
        { khTapDoan: group },
      )
      return { doi, khTapDoan, ...stamps() }
    })
  } catch (error) {
    return notify(`Lỗi lưu: ${reasonOf(error)}`, 'error')
  }
  notify(`✅ Đã lưu kế hoạch sản lượng năm ${year}.`, 'success')
  await loadKhSl()
}

function yieldForm() {
  const { year, group, teams } = yieldPlan
  const field = (team: string, name: string | undefined, key: 'khNam' | 'khThang', what: string) =>
    numberField({
      ...kilograms,
      value: teams[team]?.[key],
      label: `${what} của ${name ?? team}`,
      change: (value) => {
        ;(teams[team] ??= {})[key] = value
        yieldPlan.changed = true
      },
    })
  return html`<div class="card-body k-bar align-items-end">
      <div>
        <label class="form-label" for="khTapDoan">Kế hoạch Tập đoàn giao cả năm</label>
        ${numberField({
          ...tonnes,
          id: 'khTapDoan',
          value: group,
          unit: 'tấn',
          change: (value) => {
            yieldPlan.group = value
            yieldPlan.changed = true
            redraw()
          },
        })}
      </div>
      <span class="text-secondary pb-2">${inKg(group)}</span>
    </div>
    ${
      DOIS.length
        ? html`<div class="k-scroll">
            <table class="table k-table k-edit">
              <thead>
                <tr>
                  <th>Đội</th>
                  <th class="k-num">Kế hoạch năm (kg quy khô)</th>
                  <th class="k-num">Kế hoạch tháng (kg quy khô)</th>
                </tr>
              </thead>
              <tbody>
                ${repeat(
                  [...DOIS].sort(byText((team) => team.ten_doi)),
                  (team) => `${year} ${team.idphongban}`,
                  ({ idphongban, ten_doi }) =>
                    html`<tr>
                      <td>${ten_doi || idphongban}</td>
                      <td>${field(idphongban, ten_doi, 'khNam', 'Kế hoạch năm')}</td>
                      <td>${field(idphongban, ten_doi, 'khThang', 'Kế hoạch tháng')}</td>
                    </tr>`,
                )}
              </tbody>
            </table>
          </div>`
        : html`<p class="card-body m-0">Chưa có đội. Thêm đội ở tab Đội & Điểm tiếp nhận.</p>`
    }
    <div class="card-footer bg-white">${writes('💾 Lưu kế hoạch sản lượng', saveKhSl)}</div>`
}

// ---- purchase plan

const purchase = {
  ...card(),
  total: null as number | null,
  byMonth: {} as Record<string, number | null>,
  savedAt: '',
  /** As it was read. */
  shown: {} as PurchasePlan,
}

export const loadKhTm = () =>
  load(purchase, planOf, ({ thuMua = {} }) => {
    purchase.shown = thuMua
    purchase.total = thuMua.khNamTan ?? null
    purchase.byMonth = { ...thuMua.khThangTan }
    purchase.savedAt = thuMua.updatedAt ?? ''
  })

/** Twelve amounts with two decimals that add up to the total; the last takes the rest. */
export function splitEvenly(total: number): number[] {
  const part = Math.floor(round((total / 12) * 100, 6)) / 100
  return months.map((_, at) => (at < 11 ? part : round(total - 11 * part, 2)))
}

export function khTmChiaDeu() {
  const { total } = purchase
  if (!total || total <= 0) return notify('Nhập KH thu mua NĂM trước.', 'warning')
  splitEvenly(total).forEach((part, at) => (purchase.byMonth[months[at]!] = part))
  purchase.changed = true
  redraw()
}

export async function saveKhTm() {
  if (mayNot() || misread('khTmForm')) return
  const { year, total, byMonth } = purchase
  if ((total ?? 0) < 0) return notify('KH không được âm.', 'warning')
  if (months.some((month) => (byMonth[month] ?? 0) < 0)) return notify('KH tháng không được âm.', 'warning')
  const { shown } = purchase
  try {
    await savePlan(year, ({ thuMua: stored = {} }) => {
      const { khNamTan = null } = merged(
        { khNamTan: stored.khNamTan },
        { khNamTan: shown.khNamTan },
        { khNamTan: total },
      )
      const khThangTan = merged(stored.khThangTan, shown.khThangTan, byMonth)
      return { thuMua: { khNamTan, khThangTan, ...stamps() } }
    })
    notify(`✅ Đã lưu kế hoạch thu mua năm ${year}.`, 'success')
    await loadKhTm()
  } catch (error) {
    notify(`Lỗi lưu: ${reasonOf(error)}`, 'error')
  }
}

function monthSum() {
  const { total, byMonth } = purchase
  const given = months.map((month) => byMonth[month]).filter((value) => value != null)
  if (!given.length) return html`<span class="text-secondary">(không bắt buộc)</span>`
  const all = sum(given)
  const off = total && total > 0 ? round(all - total, 2) : 0
  const tail = off ? ` — ${off > 0 ? 'vượt' : 'thiếu'} ${tonnesText(Math.abs(off))} tấn so với KH năm` : ''
  return html`<span class=${off ? 'text-danger' : 'text-success'}>Cộng 12 tháng: ${tonnesText(all)} tấn${tail}</span>`
}
const tonnesText = (value: number) => showNumber(round(value, 2))

const purchaseForm = () =>
  html`<div class="card-body">
      <div class="k-bar align-items-end mb-3">
        <div>
          <label class="form-label" for="khTmNam">Kế hoạch thu mua cả năm</label>
          ${numberField({
            ...tonnes,
            id: 'khTmNam',
            value: purchase.total,
            unit: 'tấn',
            change: (value) => {
              purchase.total = value
              purchase.changed = true
              redraw()
            },
          })}
        </div>
        <span class="text-secondary pb-2">${inKg(purchase.total)}</span>
        ${
          mayWrite()
            ? html`<button type="button" class="btn btn-outline-secondary" @click=${khTmChiaDeu}>
                ➗ Chia đều 12 tháng
              </button>`
            : nothing
        }
      </div>
      <div class="row row-cols-2 row-cols-sm-3 row-cols-lg-6 g-2">
        ${repeat(
          months,
          (month) => `${purchase.year} ${month}`,
          (month) =>
            html`<div class="col">
              <label class="form-label" for="khTm${month}">Tháng ${month}</label>
              ${numberField({
                ...tonnes,
                id: `khTm${month}`,
                value: purchase.byMonth[month],
                change: (value) => {
                  purchase.byMonth[month] = value
                  purchase.changed = true
                  redraw()
                },
              })}
            </div>`,
        )}
      </div>
      <p class="mt-2 mb-0" role="status">${monthSum()}</p>
    </div>
    <div class="card-footer bg-white k-bar align-items-center">
      ${writes('💾 Lưu kế hoạch thu mua', saveKhTm)}
      <span class="text-secondary"
        >${
          purchase.savedAt
            ? `Lưu lần cuối ${showDayTime(purchase.savedAt)}`
            : `Chưa nhập kế hoạch thu mua năm ${purchase.year}.`
        }</span
      >
    </div>`

// ---- returned dry rubber

type Returned = ReturnedRubber & { id: string }
const returned = { ...card(), rows: [] as Returned[], amount: null as number | null, note: '', team: '', month: '' }

export const loadQuiTraList = () =>
  load(
    returned,
    async (year) => (await getDocsFromServer(query(collection(db, RETURNED), where('year', '==', year)))).docs,
    (docs) => {
      const rows = docs.map((found) => ({ ...(found.data() as ReturnedRubber), id: found.id }))
      returned.rows = rows.sort(byText((row) => `${row.month} ${row.tenDoi}`))
    },
  )

export async function addQuiTra() {
  if (mayNot() || misread('qtSlForm')) return
  const { year, month, team, amount, note } = returned
  if (!team) return notify('Chọn đội.', 'warning')
  if (amount === null) return notify('Nhập số lượng (kg).', 'warning')
  const entry: ReturnedRubber = {
    year,
    month,
    idphongban: team,
    tenDoi: doiName(team),
    amount,
    note: note.trim(),
    createdAt: new Date().toISOString(),
    createdBy: modules.currentUser?.id ?? '',
  }
  try {
    await addDoc(collection(db, RETURNED), entry)
  } catch (error) {
    return notify(`Lỗi lưu qui trả: ${reasonOf(error)}`, 'error')
  }
  returned.amount = null
  returned.note = ''
  await loadQuiTraList()
}

export async function delQuiTra(id: string) {
  if (mayNot() || !(await showConfirm('Xóa dòng qui trả này?'))) return
  try {
    await deleteDoc(doc(db, RETURNED, id))
  } catch (error) {
    return notify(`Lỗi xóa: ${reasonOf(error)}`, 'error')
  }
  await loadQuiTraList()
}

const returnedRows = () =>
  table({
    columns: [
      { label: 'Tháng', show: ({ month, year }) => html`${month}/${year}` },
      { label: 'Đội', show: ({ tenDoi, idphongban }) => tenDoi || doiName(idphongban) || idphongban },
      { label: 'Quy khô (kg)', show: ({ amount }) => showNumber(amount, 2), number: true },
      { label: 'Ghi chú', show: ({ note }) => note, long: true },
      {
        label: '',
        show: ({ id }) =>
          mayWrite()
            ? html`<button type="button" class="btn btn-link text-danger" @click=${() => delQuiTra(id)}>Xóa</button>`
            : nothing,
      },
    ],
    rows: returned.rows,
    none: html`<p class="card-body m-0">Chưa có qui trả bổ sung năm ${returned.year}.</p>`,
    key: ({ id }) => id,
  })

const returnedForm = () =>
  html`<div class="card-body k-bar align-items-end" id="qtSlForm">
    ${selectField(
      'qtThang',
      'Tháng',
      choices(
        months.map((month) => ({ value: month.padStart(2, '0'), label: `Tháng ${month}` })),
        returned.month,
      ),
      (value) => (returned.month = value),
    )}
    ${selectField(
      'qtDoi',
      'Đội',
      choices(
        [...DOIS]
          .sort(byText((team) => team.ten_doi))
          .map(({ idphongban, ten_doi }) => ({ value: idphongban, label: ten_doi || idphongban })),
        returned.team,
        '— Chọn đội —',
      ),
      (value) => (returned.team = value),
    )}
    <div>
      <label class="form-label" for="qtKg">Số lượng</label>
      ${numberField({
        amount: true,
        decimals: 2,
        id: 'qtKg',
        value: returned.amount,
        unit: 'kg',
        change: (value) => (returned.amount = value),
      })}
    </div>
    <div class="flex-fill">
      <label class="form-label" for="qtGhiChu">Ghi chú</label>
      <input
        class="form-control"
        id="qtGhiChu"
        .value=${returned.note}
        @input=${({ target }: Event) => (returned.note = (target as HTMLInputElement).value)}
      />
    </div>
    ${busyButton('➕ Thêm qui trả', addQuiTra)}
  </div>`

// ---- the cards

const head = (title: string, select: TemplateResult, below = false) =>
  html`<div class=${below ? 'card-header k-bar align-items-center border-top' : 'card-header k-bar align-items-center'}>
    <h2 class="h5 m-0">${title}</h2>
    <span class="k-push">${select}</span>
  </div>`

const planCard = () =>
  html`${head('🎯 Kế hoạch sản lượng', yearSelect(yieldPlan, 'khSlNam', loadKhSl))}
    <div id="khSlForm">${body(yieldPlan, loadKhSl, () => fields(yieldForm()))}</div>
    ${head('🛒 Kế hoạch thu mua mủ', yearSelect(purchase, 'khTmYear', loadKhTm), true)}
    <div id="khTmForm">${body(purchase, loadKhTm, () => fields(purchaseForm()))}</div>`

keepPresent(yieldPlan, 'year', yearNow, { unless: () => yieldPlan.changed, read: loadKhSl })
keepPresent(purchase, 'year', yearNow, { unless: () => purchase.changed, read: loadKhTm })
/** The month goes with its year: December of the old one is not that of the new one. */
const isEntering = () => returned.amount !== null
keepPresent(returned, 'year', yearNow, {
  unless: () => isEntering() || !['', '12'].includes(returned.month),
  read: loadQuiTraList,
})
keepPresent(returned, 'month', monthNow, { unless: isEntering, read: redraw })

export async function initKhSl() {
  show('khSlCard', planCard)
  return yieldPlan.changed ? undefined : loadKhSl()
}

export async function initKhTm() {
  show('khSlCard', planCard)
  return purchase.changed ? undefined : loadKhTm()
}

export function initQuiTra() {
  returned.month ||= monthNow()
  show(
    'qtSlCard',
    () =>
      html`${head('➕ Qui trả quy khô bổ sung', yearSelect(returned, 'qtNam', loadQuiTraList))}
      ${mayWrite() ? returnedForm() : nothing} ${body(returned, loadQuiTraList, returnedRows)}`,
  )
  return loadQuiTraList()
}

publish({ initKhSl, loadKhSl, renderKhSlForm: redraw, saveKhSl })
publish({ initKhTm, loadKhTm, khTmCapNhatTong: redraw, khTmChiaDeu, saveKhTm })
publish({ initQuiTra, loadQuiTraList, addQuiTra, delQuiTra })
