// The yearly plans of yield and of latex purchases: the card `khSlCard` of the settings, for administrators of the page.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { button } from '#components/button'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { numberField } from '#components/fields/number-field'
import { askOnce } from '#components/dialog'
import { withProgress } from '#components/page/progress'
import { redraw, show } from '#components/screens'
import { bounds } from '#components/forms/stands'
import { PLAN_FIGURES_FIELDS, YEAR_PLANS, type PurchasePlan, type YearPlan } from '#records/plans'
import { showDayTime, thisMoment, thisYear } from '#utils/dates'
import { db, doc, getDocFromServer, runTransaction, type Transaction } from '#utils/db'
import { publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { round, showNumber, sum } from '#utils/numbers'
import { keepPresent } from '#utils/page/present'
import { byText } from '#utils/text'
import { teamName } from '#sanluong/core/names'
import { DOIS } from '#sanluong/page'
import {
  yearCardBody,
  yearCard,
  writableFields,
  yearCardHead,
  loadYearCard,
  refuseNonAdmin,
  MONTHS,
  writeButton,
  yearSelect,
} from './year-card'
import { merge, type Versions } from '#utils/together/merge'

/**
 * Keeps two plans of a year, yield and purchases, which share one stored document but have a year
 * and a state of their own on the card. Loading fills the state twice: `shown` as it was read, and
 * the values that the fields write to. Saving merges both with the document as it is stored at
 * that moment, inside a transaction, and then loads again. Each save names only its own top-level
 * fields, so saving one plan leaves the other alone. Typing sets `changed`, which keeps the card
 * from being read over.
 */
const kilograms = { amount: true, decimals: 0 }
const tonnes = { amount: true, decimals: 2 }
const stamps = () => ({ updatedAt: thisMoment().toISOString(), updatedBy: me.id })

/**
 * A year without a document gives an empty plan and not an error, so its card becomes ready with
 * empty fields.
 */
const planOf = async (year: number) =>
  ((await getDocFromServer(doc(db, YEAR_PLANS, String(year)))).data() ?? {}) as Partial<YearPlan>

/**
 * The field is in tonnes while the teams' plans are in kilograms: 12.5 gives 12500 kg. Empty, zero
 * and negative values show nothing.
 */
const inKg = (value: number | null) => (value && value > 0 ? `= ${showNumber(value * 1000)} kg` : nothing)

type Figures = Record<string, number | null | undefined>

/** The stored figures with those that this person has changed since the form showed them; what was emptied goes. */
function merged({ shown = {}, mine = {}, stored = {} }: Partial<Versions<Figures>>) {
  const all = merge({ shown, mine, stored })
  // Drops null and undefined alike but keeps 0, which is a figure: { khNam: null, khThang: 0 }
  // leaves { khThang: 0 }.
  return Object.fromEntries(Object.entries(all).filter(([, value]) => value != null)) as Record<string, number>
}

/**
 * Writes fields made of the year's plan as it is stored by now: several people keep it. Then it is read anew: what was typed
 * meanwhile would be gone.
 */
async function savePlan(year: number, make: (stored: Partial<YearPlan>) => Partial<YearPlan>) {
  const place = doc(db, YEAR_PLANS, String(year))
  // Firestore runs this again when the document changes before the commit. So `make` has to work
  // from the `stored` it is given, and must do nothing that may not happen twice.
  const store = async (transaction: Transaction) => {
    const plan = { year, ...make(((await transaction.get(place)).data() ?? {}) as Partial<YearPlan>) }
    // Replaces each named top-level field whole and leaves the others untouched. With `merge:
    // true` a team missing from `doi` would stay stored, and an emptied plan could never be
    // removed.
    transaction.set(place, plan, { mergeFields: Object.keys(plan) })
  }
  // Errors pass through to the two callers, which tell them in their own way.
  await withProgress('Đang lưu…', () => runTransaction(db, store))
}

// ---- yield plan

type TeamPlan = { khNam?: number | null; khThang?: number | null }
/**
 * `group` is in tonnes, the figures in `teams` in kilograms. `teams` and `group` are what the
 * fields write to; `shown` must stay as it was read, since a person's changes are found by
 * comparing with it.
 */
const yieldPlan = yearCard({
  group: null as number | null,
  teams: {} as Record<string, TeamPlan>,
  /** As it was read. */
  shown: {} as Partial<YearPlan>,
})

export const loadYieldPlan = () =>
  loadYearCard(yieldPlan, planOf, (plan) => {
    const { doi = {}, khTapDoan = null } = plan
    yieldPlan.shown = plan
    yieldPlan.group = khTapDoan
    // The figures of each team are copied, because the fields write into them. If they were shared
    // with `shown`, typing would alter both and the merge would find nothing changed.
    yieldPlan.teams = Object.fromEntries(Object.entries(doi).map(([team, figures]) => [team, { ...figures }]))
  })

export async function saveYieldPlan() {
  if (refuseNonAdmin()) return
  // The year is taken before anything is awaited, so plan and message belong to the same year even
  // if the card moves on during the save.
  const { year, group, teams, shown } = yieldPlan
  try {
    await savePlan(year, (stored) => {
      const doi: YearPlan['doi'] = {}
      // Goes through the stored teams and the form's together: one may have been added by somebody
      // else since the reading, another only typed here.
      for (const team of Object.keys({ ...stored.doi, ...teams })) {
        const figures = merged({ shown: shown.doi?.[team], mine: teams[team], stored: stored.doi?.[team] })
        // A team without a figure left is not written, and since `doi` is replaced whole, it
        // disappears from the plan.
        if (Object.keys(figures).length) doi[team] = figures
      }
      // The single group figure is merged as a record with one field. When it was emptied it comes
      // back missing, and the default stores it as null.
      const { khTapDoan = null } = merged({
        shown: { khTapDoan: shown.khTapDoan },
        mine: { khTapDoan: group },
        stored: { khTapDoan: stored.khTapDoan },
      })
      return { doi, khTapDoan, ...stamps() }
    })
  } catch (error) {
    // Leaves without loading, so what was typed stays in the form, still marked as changed, and
    // can be saved again.
    return notify(`Lỗi lưu: ${reasonOf(error)}`, 'error')
  }
  notify(`✅ Đã lưu kế hoạch sản lượng năm ${year}.`, 'success')
  // Brings in what others have stored as well and, once read, clears `changed`.
  await loadYieldPlan()
}

/** A team that was closed since keeps its row: its plan goes on counting for the company until somebody takes it out. */
const plannedTeams = (): { idphongban: string; ten_doi?: string }[] => [
  ...[...DOIS].sort(byText((team) => team.ten_doi)),
  ...Object.keys(yieldPlan.shown.doi ?? {})
    .filter((team) => !DOIS.some(({ idphongban }) => idphongban === team))
    .map((idphongban) => ({ idphongban, ten_doi: `${teamName(idphongban)} (đã xóa)` })),
]

function yieldForm() {
  const { year, group, teams } = yieldPlan
  // Makes the field for one figure of one team. The label names the team, since the column's
  // heading alone would not tell two rows apart.
  const field = (team: string, name: string | undefined, key: 'khNam' | 'khThang', what: string) =>
    numberField({
      ...kilograms,
      ...bounds(PLAN_FIGURES_FIELDS, key),
      value: teams[team]?.[key],
      label: `${what} của ${name ?? team}`,
      // A team without a plan gets its entry with the first figure typed. No redraw is needed,
      // because nothing else in the form is worked out from these figures, unlike the group's
      // figure with its kilograms beside it.
      change: (value) => {
        ;(teams[team] ??= {})[key] = value
        yieldPlan.changed = true
      },
    })
  // The rows are keyed by year and team, so a change of year builds new fields and does not carry
  // an old year's fields over.
  return html`<div class="card-body k-bar align-items-end">
      <div>
        <label class="form-label" for="khTapDoan">Kế hoạch Tập đoàn giao cả năm</label>
        ${numberField({
          ...tonnes,
          ...bounds(PLAN_FIGURES_FIELDS, 'khTapDoan'),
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
            <table class="table k-table k-edit k-stack k-fields">
              <thead>
                <tr>
                  <th>Đội</th>
                  <th class="k-num">Kế hoạch năm (kg quy khô)</th>
                  <th class="k-num">Kế hoạch tháng (kg quy khô)</th>
                </tr>
              </thead>
              <tbody>
                ${repeat(
                  plannedTeams(),
                  (team) => `${year} ${team.idphongban}`,
                  ({ idphongban, ten_doi }) =>
                    html`<tr>
                      <td>${ten_doi || idphongban}</td>
                      <td data-label="Năm">${field(idphongban, ten_doi, 'khNam', 'Kế hoạch năm')}</td>
                      <td data-label="Tháng">${field(idphongban, ten_doi, 'khThang', 'Kế hoạch tháng')}</td>
                    </tr>`,
                )}
              </tbody>
            </table>
          </div>`
        : html`<p class="card-body m-0">
            Chưa có đội. Thêm ở Danh mục vườn cây → Thiết lập chung → Đơn vị & điểm tiếp nhận.
          </p>`
    }
    <div class="card-footer bg-white">${writeButton(`💾 Lưu kế hoạch sản lượng ${year}`, saveYieldPlan)}</div>`
}

// ---- purchase plan

const purchase = yearCard({
  total: null as number | null,
  byMonth: {} as Record<string, number | null>,
  savedAt: '',
  /** As it was read. */
  shown: {} as PurchasePlan,
})

export const loadPurchasePlan = () =>
  loadYearCard(purchase, planOf, ({ thuMua = {} }) => {
    // `shown` is the object as it was read, so the months are copied two lines on before the
    // fields may write to them. A plan that was never saved gives an empty copy, a null total and
    // an empty `savedAt`, which the footer tells as not entered yet.
    purchase.shown = thuMua
    purchase.total = thuMua.khNamTan ?? null
    purchase.byMonth = { ...thuMua.khThangTan }
    purchase.savedAt = thuMua.updatedAt ?? ''
  })

/** Twelve amounts with two decimals that add up to the total; the last takes the rest. */
export function splitEvenly(total: number): number[] {
  // Cuts to whole hundredths, so eleven parts never exceed the total. The inner rounding removes
  // floating-point dust first: 0.29 * 100 gives 28.999999999999996, and cutting that would lose a
  // hundredth.
  const part = Math.floor(round((total / 12) * 100, 6)) / 100
  // For 100 the part is 8.33 and the last 100 - 91.63 = 8.37. For 0.05 the part is 0 and December
  // gets everything.
  return MONTHS.map((_, at) => (at < 11 ? part : round(total - 11 * part, 2)))
}

export function splitPurchasePlan() {
  const { total } = purchase
  if (!total || total <= 0) return notify('Nhập KH thu mua NĂM trước.', 'warning')
  // Replaces all twelve months, those already typed included, but only in the form; nothing is
  // stored before the save.
  splitEvenly(total).forEach((part, at) => (purchase.byMonth[MONTHS[at]!] = part))
  purchase.changed = true
  redraw()
}

export async function savePurchasePlan() {
  if (refuseNonAdmin()) return
  const { year, total, byMonth } = purchase
  // An empty total counts as 0 and passes, so a plan can be cleared. The months are held to the
  // same rule next.
  if ((total ?? 0) < 0) return notify('KH không được âm.', 'warning')
  if (MONTHS.some((month) => (byMonth[month] ?? 0) < 0)) return notify('KH tháng không được âm.', 'warning')
  const off = offPlan()
  // Asked before the transaction starts, since a question inside it would keep it waiting and
  // could come again when it is repeated. A no leaves the form as it is.
  if (off && !(await askOnce([off], purchase))) return
  const { shown } = purchase
  try {
    await savePlan(year, ({ thuMua: stored = {} }) => {
      const { khNamTan = null } = merged({
        shown: { khNamTan: shown.khNamTan },
        mine: { khNamTan: total },
        stored: { khNamTan: stored.khNamTan },
      })
      // Months are merged one at a time, so a month that somebody else stored meanwhile stays
      // unless it was changed here too.
      const khThangTan = merged({ shown: shown.khThangTan, mine: byMonth, stored: stored.khThangTan })
      // `thuMua` is replaced as a whole, so all it should keep has to be named here. Its stamps
      // lie inside it, which gives the purchases a time of saving apart from the yield plan's.
      return { thuMua: { khNamTan, khThangTan, ...stamps() } }
    })
    notify(`✅ Đã lưu kế hoạch thu mua năm ${year}.`, 'success')
    await loadPurchasePlan()
  } catch (error) {
    notify(`Lỗi lưu: ${reasonOf(error)}`, 'error')
  }
}

function yearOfMonths() {
  const { total, byMonth } = purchase
  // An empty month is left out, but a typed 0 counts as given; `offPlan` relies on that count.
  const given = MONTHS.map((month) => byMonth[month]).filter((value) => value != null)
  const all = sum(given)
  // Positive when the months exceed the year. With a total of 100 and two months of 8.33 it is
  // 16.66 - 100 = -83.34. Rounding keeps floating-point dust from showing as a difference, and
  // without a total there is nothing to compare.
  const off = total && total > 0 ? round(all - total, 2) : 0
  const tail = off ? ` — ${off > 0 ? 'vượt' : 'thiếu'} ${tonnesText(Math.abs(off))} tấn so với KH năm` : ''
  return { count: given.length, off, text: `Cộng 12 tháng: ${tonnesText(all)} tấn${tail}` }
}

/** Months may be left out; what all of them miss the year by, or some exceed it by, is mostly a digit too many. */
function offPlan() {
  // Gives a text only when the months are off by more than a tenth of the year. For 100, months
  // adding up to 111 are asked about and 110 are not. A sum of 89 is asked about only if all
  // twelve are filled in, since until then the rest may simply be missing.
  const { count, off, text } = yearOfMonths()
  const isFar = Math.abs(off) > (purchase.total ?? 0) / 10
  return isFar && (off > 0 || count === MONTHS.length) ? text : ''
}

function monthSum() {
  const { count, off, text } = yearOfMonths()
  return count
    ? html`<span class=${off ? 'text-danger' : 'text-success'}>${text}</span>`
    : html`<span class="text-secondary">(không bắt buộc)</span>`
}
/**
 * Stands below its users, which works because they call it only while drawing or saving, after the
 * module has loaded.
 */
const tonnesText = (value: number) => showNumber(round(value, 2))

/**
 * Each field here redraws after a change, because the kilograms and the sum of the months depend
 * on it. The months are keyed with the year, as the teams' rows are.
 */
const purchaseForm = () =>
  html`<div class="card-body">
      <div class="k-bar align-items-end mb-3">
        <div>
          <label class="form-label" for="khTmNam">Kế hoạch thu mua cả năm</label>
          ${numberField({
            ...tonnes,
            ...bounds(PLAN_FIGURES_FIELDS, 'khNamTan'),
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
        ${me.writes ? button('➗ Chia đều 12 tháng', splitPurchasePlan) : nothing}
      </div>
      <div class="row row-cols-2 row-cols-sm-3 row-cols-lg-6 g-2">
        ${repeat(
          MONTHS,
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
      ${writeButton(`💾 Lưu kế hoạch thu mua ${purchase.year}`, savePurchasePlan)}
      <span class="text-secondary"
        >${
          purchase.savedAt
            ? `Lưu lần cuối ${showDayTime(purchase.savedAt)}`
            : `Chưa nhập kế hoạch thu mua năm ${purchase.year}.`
        }</span
      >
    </div>`

// ---- the cards

const planCard = () =>
  html`${yearCardHead('🎯 Kế hoạch sản lượng', yearSelect(yieldPlan, 'khSlNam', loadYieldPlan))}
    <div id="khSlForm">${yearCardBody(yieldPlan, loadYieldPlan, () => writableFields(yieldForm()))}</div>
    ${yearCardHead('🛒 Kế hoạch thu mua mủ', yearSelect(purchase, 'khTmYear', loadPurchasePlan), true)}
    <div id="khTmForm">${yearCardBody(purchase, loadPurchasePlan, () => writableFields(purchaseForm()))}</div>`

// The condition is a function, so `changed` is looked at when it is asked and not once at loading.
// The two plans are registered apart: something typed in one does not hold the other back.
keepPresent(yieldPlan, 'year', thisYear, { unless: () => yieldPlan.changed, read: loadYieldPlan })
keepPresent(purchase, 'year', thisYear, { unless: () => purchase.changed, read: loadPurchasePlan })
export async function initKhSl() {
  // Shown before the load starts, so the card can draw its loading state. With unsaved typing the
  // load is skipped, as it would put the stored figures over it.
  show('khSlCard', planCard)
  return yieldPlan.changed ? undefined : loadYieldPlan()
}

export async function initKhTm() {
  // The same card as in `initKhSl`, so either may be called first or both together; each loads
  // only its own plan.
  show('khSlCard', planCard)
  return purchase.changed ? undefined : loadPurchasePlan()
}

// Callers elsewhere know these functions by the keys, which therefore have to stay even when a
// function here is renamed.
publish({ initKhSl, loadKhSl: loadYieldPlan, renderKhSlForm: redraw, saveKhSl: saveYieldPlan })
publish({
  initKhTm,
  loadKhTm: loadPurchasePlan,
  khTmCapNhatTong: redraw,
  khTmChiaDeu: splitPurchasePlan,
  saveKhTm: savePurchasePlan,
})
