// The production seasons of each factory: with a new one the sampling plan begins anew in its first phase.
import { html } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { ask, type Dialog, openDialog } from '#components/dialog'
import { table } from '#components/tables/plain-table'
import { drawNow, redraw } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { passesDeclaration } from '#components/forms/stands'
import { showToast } from '#components/toast'
import { SEASON_FIELDS } from '#records/laboratory-fields'
import { SAMPLING_SEASONS, type SamplingSeason } from '#records/laboratory-plan'
import { factoryFullName, factoryChoices } from '#chatluong/frame/organisation'
import { db, doc, setDoc } from '#utils/db'
import { showDay, thisMoment } from '#utils/dates'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { compareText } from '#utils/text'
import { planLoaded } from './sampling-loaded'
import { loadSamplingSeasons, samplingSeasons, sampTrackingData, seasonList } from './sampling-plan'
import { updateAfterSeasonChange } from './sampling-repair'

/**
 * An empty `id` marks a season that isn't stored yet: the save button takes its label from it, and
 * no row of the list is highlighted.
 */
const blank = () => ({ id: '', factory: '', startDate: '', seasonLabel: '', note: '' })
/**
 * One form serves the whole module. `edit` replaces the object instead of changing it, so the
 * handlers below read `form` when they run and must not keep a reference to an earlier one.
 */
let form = blank()
/** As the form first showed it. */
let opened: SamplingSeason | undefined
/**
 * Fills the form from the listed season with that id, or empties it when there is none. Saving and
 * deleting call it without an id to get back to a blank form.
 */
const edit = (id?: string) => {
  const season = seasonList.byId(id)
  // A copy, so that a later change to the listed object leaves the state at opening as it was.
  opened = season && { ...season }
  // Label and note are stored as null when empty. They become '' here because the inputs need text
  // and saving calls `trim()` on both, which would throw on null.
  form = season ? { ...blank(), ...season, seasonLabel: season.seasonLabel ?? '', note: season.note ?? '' } : blank()
}

/**
 * Five characters from base 36. Short fractions are filled up with zeros: 0.5 is written "0.i",
 * which leaves "i" and gives "i0000".
 */
const random = () => Math.random().toString(36).slice(2, 7).padEnd(5, '0')
/**
 * An empty name becomes null, not '', so that the `??` in the migration can put its own word in
 * place.
 */
const by = () => me.name || null

/**
 * The list takes the season only after the write has succeeded; if `setDoc` throws, the list stays
 * as it was.
 */
async function store(season: SamplingSeason) {
  await setDoc(doc(db, SAMPLING_SEASONS, season.id), season)
  seasonList.put(season.id, season)
}

/**
 * Checks the form, stores it as a new or a changed season, empties the form and then recalculates
 * the factories concerned. Failed checks throw or return false before anything is written.
 */
async function saveSeasonRecord(dialog: Dialog) {
  const { id, factory, startDate } = form
  if (!factory || !startDate) throw new Error('Vui lòng nhập đủ Nhà máy & Ngày bắt đầu')
  // One factory can't have two seasons starting on the same day. The season's own id is left out,
  // or saving nothing but a new note would collide with itself.
  if (samplingSeasons.some((one) => one.id !== id && one.factory === factory && one.startDate === startDate))
    throw new Error(`Đã có mùa vụ cho NM này ngày ${showDay(startDate)}`)
  // This is the season as the list has it now, while `opened` holds it as it was when the form was
  // filled.
  const stored = seasonList.byId(id)
  // The date is checked against its declaration only if it differs from the stored one. A new
  // season has no stored date and so is checked; an old one that only gets another note is not.
  if (
    stored?.startDate !== startDate &&
    !(await passesDeclaration(dialog, SEASON_FIELDS, { startDate }, () => 'seasonStartDate'))
  )
    return false
  // Taken before the save, since afterwards the list may already show the new factory.
  const before = stored?.factory
  // Text of nothing but spaces is trimmed to '' and stored as null.
  const record = {
    factory,
    startDate,
    seasonLabel: form.seasonLabel.trim() || null,
    note: form.note.trim() || null,
  }
  // A season that was opened for editing is saved together with its opening state and keeps its
  // id. A new one gets an id from the clock plus the random tail, so two made in the same
  // millisecond still differ, and only here are its creator and creation time set.
  if (opened) await seasonList.save(record, id, undefined, opened)
  else
    await store({
      id: `season_${Date.now()}_${random()}`,
      ...record,
      createdBy: by(),
      createdAt: thisMoment().toISOString(),
    })
  // From here on `form` is blank; the recalculation below works with `factory` and `before`, which
  // were taken from the old state.
  edit()
  dialog.changed = false
  redraw()
  showToast(`Đã lưu mùa vụ. Đang cascade recompute cho ${factory}...`, 'success')
  // A season moved from one factory to another changes the plan of both. The set keeps an
  // unchanged factory from being recalculated twice, and the `if` passes over the missing `before`
  // of a new season.
  for (const one of new Set([factory, before])) if (one) await updateAfterSeasonChange(one)
  return false
}

/**
 * Asks, removes the season, then recalculates its factory. The recalculation comes last so that it
 * meets the list without this season.
 */
async function deleteSeasonRecord(id: string) {
  const season = seasonList.byId(id)
  if (!season) return
  const text = 'Phase của các lô từ ngày này sẽ tính lại theo season trước đó (hoặc đầu năm).'
  if (!(await ask({ title: 'Xóa mùa vụ này?', text, yes: 'Xóa mùa vụ', no: 'Giữ lại', danger: true }))) return
  const label = `Mùa vụ ${factoryFullName(season.factory)} từ ${showDay(season.startDate)}`
  await seasonList.remove(id, label, 'Đã xóa mùa vụ.')
  // If the form was showing the deleted season it is emptied, or the next save would aim at an id
  // that is gone.
  if (form.id === id) edit()
  if (season.factory) await updateAfterSeasonChange(season.factory)
}

/**
 * Gives a first season to factories that have records but no season, starting on the day of their
 * earliest record.
 */
async function migrateOldDataToSeasons() {
  const text = 'Sẽ SKIP các NM đã có season. Sau đó cascade recompute toàn bộ.'
  const title = 'Tự tạo mùa vụ cho mỗi NM dựa trên record sớm nhất trong sampTrackingData?'
  if (!(await ask({ title, text, yes: 'Tạo mùa vụ' }))) return
  // With only part of the records read, the earliest date found could be too late, so nothing is
  // created then.
  if (!(await planLoaded())) throw new Error('Chưa đọc được đủ số liệu từ máy chủ. Kiểm tra mạng rồi thử lại.')
  // Dates are compared as text. '9' stands in for "none yet", as it sorts after a date such as
  // '2026-03-02'. With 2026-03-02, 2026-01-15 and 2026-02-01 the entry ends at 2026-01-15.
  const earliest = new Map<string, string>()
  for (const { factory, date } of sampTrackingData)
    if (factory && date && date < (earliest.get(factory) ?? '9')) earliest.set(factory, date)
  const without = [...earliest].filter(([factory]) => !samplingSeasons.some((one) => one.factory === factory))
  // Stored one after another; if one fails, those before it remain, and another run passes over
  // factories that have a season by then. The factory in the id keeps two made in the same
  // millisecond apart.
  for (const [factory, startDate] of without)
    await store({
      id: `season_migrated_${factory}_${Date.now()}`,
      factory,
      startDate,
      seasonLabel: `Vụ migrated ${startDate.slice(0, 4)}`,
      note: 'Tự tạo từ record sớm nhất khi migration. Vui lòng chỉnh ngày cho khớp thực tế vụ.',
      createdBy: by() ?? 'migration',
      createdAt: thisMoment().toISOString(),
    })
  if (!without.length) return showToast('Không tạo season mới — các NM đều đã có season.', 'info')
  showToast(`Đã tạo ${without.length} season. Đang cascade recompute...`, 'success')
  // Runs over the factories with a dated record, including those that already had a season, not
  // just the ones in `without`.
  for (const factory of earliest.keys()) await updateAfterSeasonChange(factory)
}

/**
 * By factory, then the latest start first: 2026-02-01 stands above 2025-02-01. The list sorts a
 * copy, so `samplingSeasons` keeps its own order.
 */
const order = (one: SamplingSeason, other: SamplingSeason) =>
  compareText(one.factory, other.factory) || other.startDate.localeCompare(one.startDate)

const list = () =>
  samplingSeasons.length
    ? table({
        columns: [
          { label: 'NM', show: ({ factory }) => factoryFullName(factory) },
          { label: 'Ngày bắt đầu', show: ({ startDate }) => showDay(startDate) },
          { label: 'Nhãn vụ', show: ({ seasonLabel }) => seasonLabel || '—' },
          { label: 'Ghi chú', show: ({ note }) => note, long: true },
          {
            label: 'Hành động',
            // The form is filled and drawn before the focus goes to its first field.
            show: ({ id }) =>
              html`<button
                  type="button"
                  class="btn btn-link"
                  @click=${() => {
                    edit(id)
                    drawNow()
                    document.getElementById('seasonFactory')?.focus()
                  }}
                >
                  Sửa
                </button>
                ${busyButton('Xóa', () => deleteSeasonRecord(id), { look: 'btn btn-link text-danger', busy: 'Đang xóa…' })}`,
          },
        ],
        rows: [...samplingSeasons].sort(order),
        rowClass: ({ id }) => (id === form.id ? 'table-active' : ''),
      })
    : html`<p class="text-secondary">Chưa có mùa vụ — dùng nút "Migration tự động" hoặc nhập thủ công.</p>`

/**
 * Typing changes `form` without a redraw, so `live` has to compare with what the input really
 * holds. Otherwise, after typing into a blank form and saving, the new '' would equal the last
 * drawn '' and the typed text would stay.
 */
const text = (id: string, label: string, field: 'seasonLabel' | 'note') =>
  html`<div class="col-12 col-md-6">
    <label class="form-label" for=${id}>${label}</label>
    <input
      class="form-control"
      id=${id}
      autocomplete="off"
      .value=${live(form[field])}
      @input=${({ target }: Event) => (form[field] = (target as HTMLInputElement).value)}
    />
  </div>`

/**
 * Opens the dialog for a new season, or for the one given. The form is set before the dialog
 * opens, because its body and button label read from it.
 */
export async function openSeasonModal(id?: string) {
  if (!me.may('laboratory.canApprove'))
    return showToast('Chỉ user có quyền "Phê duyệt kết quả" mới được quản lý mùa vụ', 'error')
  if (!seasonList.fresh) await loadSamplingSeasons()
  edit(id)
  openDialog({
    id: 'seasonModal',
    title: '🌾 Mùa vụ lấy mẫu',
    size: 'lg',
    cancel: 'Đóng',
    // A function, so that each draw reads the form and the seasons as they are then.
    body: () =>
      html`<div class="row g-2 mb-3">
          ${selectField(
            'seasonFactory',
            'Nhà máy',
            choices(factoryChoices(), form.factory, '-- Chọn --'),
            (value) => (form.factory = value),
            { look: 'col-12 col-md-6', required: true },
          )}
          <div class="col-12 col-md-6">
            <label class="form-label k-req" for="seasonStartDate">Ngày bắt đầu</label>
            ${dateField({
              id: 'seasonStartDate',
              value: form.startDate,
              change(value) {
                form.startDate = value
                redraw()
              },
            })}
          </div>
          ${text('seasonLabel', 'Nhãn vụ', 'seasonLabel')} ${text('seasonNote', 'Ghi chú', 'note')}
        </div>
        <div id="seasonListBody">${list()}</div>`,
    buttons: () =>
      busyButton('Migration tự động', migrateOldDataToSeasons, {
        look: 'btn btn-outline-secondary',
        busy: 'Đang tạo…',
      }),
    save: {
      // A getter, so the label follows `form.id` when a season is picked from the list or the form
      // is emptied.
      get label() {
        return form.id ? '💾 Lưu thay đổi' : '💾 Lưu mùa vụ'
      },
      run: saveSeasonRecord,
    },
  })
}

publish({ openSeasonModal })
