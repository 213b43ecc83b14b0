// The tab "entry": what a supervisor saw in the field, and the latest findings of all.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { askBeforeLeaving } from '#utils/page/leaving'
import { whenSent } from '#utils/network'
import { me } from '#utils/me'
import { table } from '#components/tables/plain-table'
import { redraw } from '#components/screens'
import { readerOf } from '#components/tables/reading'
import { showToast } from '#components/toast'
import { pointLabel } from '#utils/map/reception-points'
import { dates, showFigure, saveFailed } from '#giamsatmu/page'
import { unitChoice } from '#giamsatmu/unit-choice'
import { SUPERVISION_ENTRY_FIELDS, type ViolationEntry } from '#records/supervision-entries'
import { faultsOf } from '#utils/documents/declared'
import { showDay, today } from '#utils/dates'
import { onChanged } from '#utils/news'
import { readAmount } from '#utils/numbers'
import { VIOLATIONS } from './core/kinds'
import { keptFinding } from './kept-finding'
import { addEntry, findingBase, isDayMeant, newestEntries, type ShownEntry } from './save'

/**
 * `soCay` stays the text as typed until saving. `kept` and the inputs hold on to this very object,
 * so it is emptied in place and never replaced.
 */
const form = { lo: '', soCay: '', ghiChu: '', viPham: new Set<string>() }
/** Meanwhile nothing is typed: the form is emptied afterwards. */
let saving = false
/**
 * Day, team, point and worker do not count as typed: they stay chosen after a save.
 */
const isFindingTyped = () => !!(form.lo || form.soCay || form.ghiChu || form.viPham.size)
/**
 * The day is asked for through a function, so the choices follow the date field: for a day in
 * December they offer who was there then.
 */
const units = unitChoice({ team: 'eDoi', point: 'eTo', worker: 'eCN' }, { day: () => dates.eNgay })
type Shown = ViolationEntry & Pick<ShownEntry, 'waits'>
const list = { loading: false, problem: '', rows: undefined as Shown[] | undefined }

const kept = keptFinding('vipham', form, units, 'eNgay', isFindingTyped)
askBeforeLeaving(isFindingTyped)

/**
 * What is certainly wrong ends the saving with a message, what is only doubtful is asked about,
 * and nothing is locked or stored before the answer. On each of these early ends the form keeps
 * what was typed.
 */
export async function saveEntry() {
  const { team, point, worker } = units
  if (!team) return showToast('Chọn đội', 'error')
  if (dates.eNgay > today()) return showToast('Ngày giám sát chưa đến', 'error')
  const { lo, soCay, ghiChu, viPham } = form
  // An empty field means 0 trees, whereas text that is no number gives null and is refused.
  const trees = soCay.trim() ? readAmount(soCay) : 0
  if (trees === null || trees < 0) return showToast('Số cây đã xem không phải là số', 'error')
  // Pressed once more after a save, the emptied form would praise the same worker again.
  const nothingSeen = 'Chưa ghi lô, số cây, vi phạm hay ghi chú. Lần kiểm tra này sẽ được ghi là "Đạt".'
  // Faults come in two kinds: those not marked `unlikely` refuse the finding, the others become
  // part of the question.
  const faults = faultsOf(SUPERVISION_ENTRY_FIELDS, { soCay: trees })
  const wrong = faults.find(({ unlikely }) => !unlikely)
  if (wrong) return showToast(wrong.text, 'error')
  // With nothing typed the only doubt is the finding without any remark, which would count as
  // passed.
  const doubts = isFindingTyped() ? faults.map(({ text }) => text) : [nothingSeen]
  if (!(await isDayMeant(dates.eNgay, doubts))) return
  let stored
  // Set only after the question is answered; the redraw makes the form inert, so nothing typed
  // during the save is lost when it is emptied.
  saving = true
  redraw()
  try {
    // Filtering `VIOLATIONS` stores the kinds in the order of the catalog, whatever the order of
    // ticking.
    stored = await addEntry({
      ...findingBase({ day: dates.eNgay, team, point, worker }),
      lo: lo.trim(),
      soCay: trees,
      ghiChu: ghiChu.trim(),
      viPham: VIOLATIONS.filter((kind) => viPham.has(kind)),
    })
  } catch (error) {
    // The form stays filled for another try, and `finally` still unlocks it.
    return saveFailed(error)
  } finally {
    saving = false
    redraw()
  }
  // False is no failure: the finding is on the device, so the form is emptied in both cases.
  // Keeping it would invite saving the same finding twice.
  if (stored) showToast('Đã lưu giám sát', 'success')
  else showToast(`Chưa gửi được: đã giữ trên máy, sẽ tự gửi ${whenSent()}.`, 'info')
  Object.assign(form, { lo: '', soCay: '', ghiChu: '', viPham: new Set() })
  // Also releases the day the finding was begun on. After a save past midnight the date field
  // moves on to the new day.
  kept.drop()
  redraw()
  await loadEntries()
}

/**
 * What was typed comes back first, so it does not have to wait for the list.
 */
export async function open() {
  await kept.takeBack()
  await loadEntries()
}

const read = readerOf(list)
/**
 * The callback may run again when a late answer comes, and each time replaces the whole list.
 * Inspections are taken out only after the newest 50 were read: with 20 of them among these, 30
 * rows remain.
 */
export const loadEntries = () =>
  read(() =>
    newestEntries(50, (found) => {
      list.rows = found.filter((entry): entry is Shown => entry.loai !== 'kiemtra')
      redraw()
    }),
  )

// Without this a finding would keep its waiting mark after it was sent. Nothing is read when no
// shown row waits.
onChanged('outbox', ({ arrived }) => {
  if (arrived && list.rows?.some(({ waits }) => waits)) void loadEntries()
})

export const renderViPham = () =>
  VIOLATIONS.map((kind) => {
    const on = form.viPham.has(kind)
    return html`<label class=${on ? 'chk on' : 'chk'}
      ><input
        class="form-check-input"
        type="checkbox"
        value=${kind}
        .checked=${live(on)}
        @change=${({ target }: Event) => {
          if ((target as HTMLInputElement).checked) form.viPham.add(kind)
          else form.viPham.delete(kind)
          redraw()
        }}
      />
      ${kind}</label
    >`
  })

/**
 * Typing changes `form` without a redraw, so lit-html still remembers the value it last drew,
 * often ''. Without `live`, emptying the form after a save would look like no change, and the
 * typed text would stay in the field.
 */
const text = (key: 'lo' | 'soCay' | 'ghiChu', id: string, label: string, numeric = false) =>
  html`<div class=${key === 'ghiChu' ? 'flex-fill' : ''}>
    <label class="form-label" for=${id}>${label}</label>
    <input
      class="form-control"
      id=${id}
      inputmode=${numeric ? 'numeric' : nothing}
      autocomplete="off"
      .value=${live(form[key])}
      @input=${({ target }: Event) => (form[key] = (target as HTMLInputElement).value)}
    />
  </div>`

/**
 * The listeners on the section hear events bubbling up from the fields. The fields' own listeners
 * run first, so `kept.changed` finds `form` and the day already updated.
 */
const entryForm = () =>
  html`<section class="card mb-3" data-entry-form @input=${kept.changed} @change=${kept.changed}>
    <h2 class="card-header h5 m-0">Ghi nhận tại hiện trường</h2>
    <div class="card-body" ?inert=${saving}>
      ${kept.note()}
      <div class="k-bar align-items-end mb-3">
        <div>
          <label class="form-label" for="eNgay">Ngày</label>
          ${dateField({
            id: 'eNgay',
            value: dates.eNgay,
            max: today(),
            change: (day) => {
              dates.eNgay = day
              redraw()
            },
          })}
        </div>
        ${units.select('team', { required: true })} ${units.select('point')} ${units.select('worker')}
        ${text('lo', 'eLo', 'Lô')} ${text('soCay', 'eSoCay', 'Số cây đã xem', true)}
      </div>
      <fieldset class="mb-3">
        <legend class="form-label h6">Vi phạm <small class="text-secondary">(không đánh dấu: đạt)</small></legend>
        <div id="eViPham">${renderViPham()}</div>
      </fieldset>
      <div class="k-bar align-items-end">
        ${text('ghiChu', 'eGhiChu', 'Ghi chú')} ${busyButton('💾 Lưu giám sát', saveEntry)}
      </div>
    </div>
  </section>`

const rows = (found: readonly Shown[]) =>
  table({
    columns: [
      {
        label: 'Ngày',
        show: (entry) =>
          html`${showDay(entry.ngay)} ${entry.waits ? html`<span class="k-st warn">Chờ gửi</span>` : nothing}`,
      },
      { label: 'Đội', show: (entry) => entry.doiTen || entry.doiId },
      { label: 'Điểm tiếp nhận', show: (entry) => pointLabel(entry.toTen) },
      { label: 'Công nhân', show: (entry) => entry.congNhan },
      { label: 'Lô', show: (entry) => entry.lo },
      { label: 'Cây', show: (entry) => showFigure(entry.soCay), number: true },
      {
        label: 'Vi phạm',
        // An entry without a list of violations shows as passed, just like one with an empty list.
        show: (entry) =>
          entry.viPham?.length
            ? html`<span class="k-st bad">${entry.viPham.length} loại</span> ${entry.viPham.join(', ')}`
            : html`<span class="k-st ok">Đạt</span>`,
        long: true,
      },
      { label: 'Ghi chú', show: (entry) => entry.ghiChu, long: true },
      { label: 'Người nhập', show: (entry) => entry.nguoiNhap },
    ],
    rows: found,
    stack: true,
    none: html`<p class="card-body m-0">Chưa có bản ghi.</p>`,
  })

/**
 * Who may not write sees the list alone. A failed reading is shown above the rows already there,
 * and the loading text appears only while there are none yet.
 */
export const view = () =>
  html`${me.writes ? entryForm() : nothing}
    <section class="card">
      <h2 class="card-header h5 m-0">Ghi nhận mới nhất</h2>
      <div id="entryList">
        ${list.problem ? html`<p class="card-body m-0 text-danger">Lỗi tải: ${list.problem} <button type="button" class="btn btn-link" data-again @click=${loadEntries}>↻ Thử lại</button></p>` : nothing}
        ${list.rows ? rows(list.rows) : list.loading ? html`<p class="card-body m-0">Đang tải…</p>` : nothing}
      </div>
    </section>`
