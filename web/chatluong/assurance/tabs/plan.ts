// The year's plan: how often each indicator is checked, and who sees to it.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { openDialog } from '#components/dialog'
import { numberField } from '#components/fields/number-field'
import { redraw } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import { type AssurancePlan, ASSURANCE_PLANS, type PlanItem } from '#records/laboratory-assurance'
import { assurancePlans } from '#chatluong/assurance/assurance-books'
import { offerAssurance } from '#chatluong/assurance/assurance-module'
import { type AssuredIndicator, indicatorLabel, INDICATORS } from '#chatluong/assurance/core/assured'
import { QlclBuocQC } from '#chatluong/assurance/control-frequency'
import { asStoredNow } from '#chatluong/frame/lists'
import { isAway, knowPeople, personChoices, personName } from '#chatluong/frame/organisation'
import { oldCopy } from '#chatluong/register-frame/register-list'
import { printRegister, printTable } from '#chatluong/register-frame/register-print'
import { collection, db, doc, runTransaction, serverTimestamp } from '#utils/db'
import { thisMoment, thisYear } from '#utils/dates'
import { me } from '#utils/me'
import { merge } from '#utils/together/merge'

/** Checks in a year where the plan says nothing else. */
const USUAL_CHECKS = 4

/** 0: this year, also on a page that stays open over New Year. */
let chosen = 0
/**
 * Lookups by year go through here and not through `chosen`, whose 0 would match no plan.
 */
const yearShown = () => chosen || thisYear()

/**
 * The stored year may be text or a number: '2025' and 2025 both match 2025. Gives undefined for a
 * year that nobody has planned yet, and its callers allow for that.
 */
const planOf = (of: number) => assurancePlans.rows.find((plan) => +plan.year === of)
/**
 * Looks in the year on the screen at the moment of the call. Code that has to hold on to one year
 * over a wait must keep that year itself, as `openPlanItem` does.
 */
const itemOf = (indicator: string) => planOf(yearShown())?.planItems?.find((item) => item.indicator === indicator)
/**
 * With `||` a stored 0 counts as no plan too: 12 stays 12, while 0 or a missing item becomes 4.
 */
const frequencyOf = (item: PlanItem | undefined) => item?.frequency || USUAL_CHECKS

/**
 * Either right is enough. It decides whether a row has its edit button, and `openPlanItem` asks
 * again because it is also offered outside this tab.
 */
const mayPlan = () => me.may('laboratory.canManageHR') || me.may('laboratory.canApprove')

function showYear(year: number | string) {
  // The select hands over text. '2026' becomes 2026; an empty or unreadable value becomes 0 or
  // NaN, and the earlier choice stands.
  chosen = +year || chosen
  redraw()
}

export function view() {
  const now = thisYear()
  const year = yearShown()
  // The year shown is always among the options, even one without a plan that was set through
  // `_setPlanYear`. The Set drops doubles, and a plan whose year cannot be read yields `[]`, which
  // flatMap leaves out. In 2025, with plans for 2023 and 2025, the list is 2026, 2025, 2023.
  const years = [...new Set([now + 1, now, year, ...assurancePlans.rows.flatMap((plan) => +plan.year || [])])].sort(
    (a, b) => b - a,
  )
  return html`<div class="k-bar align-items-center mb-2">
      <label for="qaPlanYear">Năm</label>
      <select
        class="form-select w-auto"
        id="qaPlanYear"
        @change=${({ target }: Event) => showYear((target as HTMLSelectElement).value)}
      >
        ${choices(years.map(String), String(year))}
      </select>
      <button type="button" class="btn btn-outline-secondary k-push" @click=${printPL1}>🖨 In kế hoạch</button>
    </div>
    ${oldCopy(assurancePlans)} ${QlclBuocQC()}
    <div class="card k-scroll">
      <table class="table table-hover k-table k-stack mb-0">
        <thead>
          <tr>
            <th>Chỉ tiêu</th>
            <th>Phương pháp</th>
            <th class="k-num">Tần suất (lần/năm)</th>
            <th>Người phụ trách</th>
            <th>Ghi chú</th>
            <th></th>
          </tr>
        </thead>
        <tbody>
          ${INDICATORS.map(row)}
        </tbody>
      </table>
    </div>`
}

function row({ key, method }: AssuredIndicator) {
  // Undefined when the indicator is not in the plan; the row is drawn all the same, with the usual
  // 4 checks. The warning about an absent person is kept to this year and later ones, since in a
  // past plan it no longer matters who has left.
  const item = itemOf(key)
  return html`<tr>
    <td><b>${indicatorLabel(key)}</b></td>
    <td>${method}</td>
    <td class="k-num" data-label="Tần suất (lần/năm)">${frequencyOf(item)}</td>
    <td>
      ${personName(item?.responsibleUserId)}
      ${
        isAway(item?.responsibleUserId) && yearShown() >= thisYear()
          ? html`<span class="k-st warn">hiện không làm ở phòng</span>`
          : nothing
      }
    </td>
    <td class="k-wrap">${item?.note}</td>
    <td>${mayPlan() ? button('Sửa', () => openPlanItem(key), { look: 'btn btn-link p-0' }) : nothing}</td>
  </tr>`
}

/**
 * Puts what was changed of an item since it was `shown` into the stored plan of the year: what others planned meanwhile
 * stays, and a year gets one plan only, whoever begins it.
 */
async function savePlanItem(of: number, shown: PlanItem, item: PlanItem) {
  const known = planOf(of)
  // A year without a known plan gets an id made from the year, such as `plan_2026`. Two people who
  // begin the same year thus write to the same document, and the later one finds the items of the
  // first.
  const place = doc(collection(db, ASSURANCE_PLANS), known?.id ?? `plan_${of}`)
  const by = me.id || null
  // The function may run again if the document changes before the commit. It therefore works on
  // its own copies and leaves the rows in memory alone until the transaction is through.
  const stored = await runTransaction(db, async (transaction) => {
    const before = (await transaction.get(place)).data() as AssurancePlan | undefined
    const planItems = [...(before?.planItems ?? [])]
    const at = planItems.findIndex(({ indicator }) => indicator === item.indicator)
    // An indicator not yet in the stored plan is added whole. Otherwise three states are merged:
    // if the dialog opened with 4 checks, the user made it 6 and a colleague meanwhile wrote a
    // note, the item ends with 6 checks and the colleague's note.
    if (at < 0) planItems.push(item)
    else planItems[at] = merge({ shown, mine: item, stored: planItems[at]! })
    // Year and creator are set only when there is no document yet; an existing plan keeps its own.
    // `planItems` comes last so that it replaces the old list from `before`.
    const whole = { ...(before ?? { year: of, createdAt: thisMoment().toISOString(), createdBy: by }), planItems }
    // `set` without a merge option replaces the document, so every field to be kept must be in
    // `whole`. The server's time is a marker filled in on writing, which is why it is not part of
    // what is returned to the page.
    transaction.set(place, { ...whole, updatedAt: serverTimestamp(), updatedBy: by })
    return whole
  })
  // Reached only after the commit; a failed save leaves the rows as they were. A known plan is
  // changed in place, and a new one is added with its id, so that the next save finds it through
  // `planOf`.
  if (known) Object.assign(known, stored)
  else assurancePlans.rows.push({ ...stored, id: place.id })
}

function openPlanItem(indicator: string) {
  if (!mayPlan()) return showToast('Cần quyền Quản lý NS hoặc Phê duyệt', 'error')
  // Fixed on opening: title and save keep to this year even if another one is chosen before the
  // user saves.
  const of = yearShown()
  const before = itemOf(indicator)
  // The fields write into this working copy, never into the stored item, so closing without saving
  // changes nothing. An unplanned indicator starts with 4 checks, nobody in charge and no note.
  const item: PlanItem = {
    indicator,
    frequency: frequencyOf(before),
    responsibleUserId: before?.responsibleUserId ?? '',
    note: before?.note ?? '',
  }
  // The state to compare with on saving, so it must be copied before any field changes `item`. The
  // values are plain, and a shallow copy is enough.
  const shown = { ...item }
  openDialog({
    id: 'qaPlanModal',
    title: `${indicatorLabel(indicator)} — năm ${of}`,
    // Clearing the frequency or typing 0 puts 4 in its place, so no item is saved without checks.
    body: () =>
      html`<div class="row g-3">
        <div class="col-sm-5">
          <label class="form-label" for="plFrequency">Tần suất</label>
          ${numberField({
            id: 'plFrequency',
            value: item.frequency,
            decimals: 0,
            unit: 'lần/năm',
            max: 366,
            usual: [1, 60],
            change: (value) => (item.frequency = value || USUAL_CHECKS),
          })}
        </div>
        ${selectField(
          'plResponsible',
          'Người phụ trách',
          choices(personChoices(item.responsibleUserId), item.responsibleUserId, '-- Chọn --'),
          (value) => (item.responsibleUserId = value),
          { look: 'col-sm-7' },
        )}
        <div class="col-12">
          <label class="form-label" for="plNote">Ghi chú</label>
          <input
            class="form-control"
            id="plNote"
            .defaultValue=${item.note}
            @input=${({ target }: Event) => (item.note = (target as HTMLInputElement).value.trim())}
          />
        </div>
      </div>`,
    save: {
      label: '💾 Lưu',
      async run() {
        // If this throws, neither the message of success nor the redraw is reached.
        await savePlanItem(of, shown, item)
        showToast('Đã lưu kế hoạch', 'success')
        redraw()
      },
    },
  })
}

async function printPL1() {
  await asStoredNow(assurancePlans)
  const year = yearShown()
  // Needed before printing, because the table asks `personName` for each name on the spot and
  // cannot wait for one.
  await knowPeople(...INDICATORS.map(({ key }) => itemOf(key)?.responsibleUserId))
  printRegister({
    title: 'Kế hoạch đảm bảo kết quả thử nghiệm',
    name: `Kế hoạch đảm bảo kết quả thử nghiệm năm ${year}`,
    subtitle: html`<b>NĂM ${year}</b>`,
    form: 'DB-KEHOACH',
    signs: ['NGƯỜI LẬP', 'TRƯỞNG PHÒNG QLCL'],
    body: printTable(INDICATORS, [
      { label: 'STT', show: (_one, at) => at + 1, centred: true },
      { label: 'Chỉ tiêu', show: ({ label }) => html`<b>${label}</b>` },
      { label: 'Phương pháp', show: ({ method }) => method },
      { label: 'Tần suất (lần/năm)', show: ({ key }) => frequencyOf(itemOf(key)), centred: true },
      { label: 'Người phụ trách', show: ({ key }) => personName(itemOf(key)?.responsibleUserId) },
      { label: 'Ghi chú', show: ({ key }) => itemOf(key)?.note },
    ]),
  })
}

const operations = { openPlanItem, _setPlanYear: showYear, printPL1 }
offerAssurance(operations)
declare module '#chatluong/assurance/assurance-module' {
  // These are listed one by one: a function added to `operations` has to be added here too before
  // callers can see its type.
  interface Assurance {
    openPlanItem: typeof openPlanItem
    _setPlanYear: typeof showYear
    printPL1: typeof printPL1
  }
}
