// From fresh to dry latex: the DRC factors of the teams with their history, beside the TSC factor and the buckets' tare.
// The weighing stations download all three, so nothing that could not be read is shown as missing or saved over.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { ask, openDialog, showConfirm } from '#components/dialog'
import { nameOfPerson } from '#records/personnel'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { numberField } from '#components/fields/number-field'
import { redraw } from '#components/screens'
import { bounds } from '#components/forms/stands'
import { AUDIT_LOG } from '#records/audit-log'
import { DRC_FACTOR_FIELDS, type DrcFactor } from '#records/coefficients'
import { COL } from '#records/garden'
import { latexNames } from '#records/weighings'
import { auditEntry } from '#sanluong/audit'
import {
  closingDayOf,
  FACTOR_KINDS,
  factorBefore,
  type FactorChange,
  type FactorPlan,
  type FactorKind,
  factorState,
  planFactors,
  shownFactors,
  type StoredFactor,
} from '#sanluong/settings/core/drc-periods'
import { teamName } from '#sanluong/core/names'
import { DOIS } from '#sanluong/page'
import { allPeople, loadPeople } from '#sanluong/people'
import { showDay, showDayTime, thisMoment, today } from '#utils/dates'
import { collection, db, doc, getDocsFromServer, runTransaction, writeBatch } from '#utils/db'
import { faultsOf } from '#utils/documents/declared'
import { askBeforeLeaving } from '#utils/page/leaving'
import { keepPresent } from '#utils/page/present'
import { publish } from '#utils/modules'
import { changed } from '#utils/news'
import { notify } from '#utils/notify'
import { readNumber, showNumber } from '#utils/numbers'
import { byText } from '#utils/text'
import { bucketCard, loadThung } from './buckets'
import { ADMINS_ONLY, loadTscFactor, tscCard } from './tsc-factor'

/**
 * Null is an empty field: no factor is stored, or somebody cleared it.
 */
type Fields = Record<FactorKind, number | null>
/**
 * The state that the view draws from. Shown answers which factor applies to a kind and a team as
 * of the last reading, and typed starts out equal to it; the difference between the two is what
 * there is to save.
 */
const page = {
  ready: false,
  factors: [] as StoredFactor[],
  shown: shownFactors([], ''),
  /** What stands in the fields, by team. */
  typed: new Map<string, Fields>(),
  from: '',
  /** Typed and not saved yet: a new reading leaves that alone. */
  drcTyped: false,
}

askBeforeLeaving(() => page.drcTyped)

const stamps = () => ({ updatedAt: thisMoment().toISOString(), updatedBy: me.id })
/**
 * Sorted as a copy, since DOIS belongs to the whole page. The table and hsApplyAll both use this
 * order, so that the first row on the screen is the one that gets copied.
 */
const teams = () => [...DOIS].sort(byText((team) => team.ten_doi))

/**
 * Asks the server, so that being offline rejects instead of giving an older list. The document's
 * id comes last and wins over a stored field of that name.
 */
async function readFactors(): Promise<StoredFactor[]> {
  const { docs } = await getDocsFromServer(collection(db, COL.heso))
  return docs.map((one) => ({ ...(one.data() as DrcFactor), id: one.id }))
}

/** What is typed and not saved yet stays; the other fields follow what is stored. */
function takeFactors(factors: StoredFactor[]) {
  // Has to come before the factors are replaced, because typedChanges compares the fields with
  // what was shown until now.
  const kept = page.drcTyped ? typedChanges() : []
  page.factors = factors
  page.shown = shownFactors(factors, today())
  // A team without a factor of its own gets whatever shown finds for it, so a common factor of 52
  // stands in its field as 52.
  const fields = (team: string) =>
    Object.fromEntries(FACTOR_KINDS.map((kind) => [kind, readNumber(page.shown(kind, team)?.heso_drc)])) as Fields
  page.typed = new Map(DOIS.map(({ idphongban }) => [idphongban, fields(idphongban)]))
  // Lays the typed values over the new ones. For a team that is no longer listed the value goes
  // into an empty object and is dropped.
  for (const { team, kind, value } of kept) Object.assign(page.typed.get(team) ?? {}, { [kind]: value })
  // Counted anew: if somebody else has stored the very value that was typed, nothing is left to
  // save.
  page.drcTyped = typedChanges().length > 0
}

/** A failure rejects: then the frame offers to try again. */
export async function loadHeso() {
  // The three are read together, and one failure keeps the factors from being taken over and, the
  // first time, the page from being ready.
  const [factors] = await Promise.all([readFactors(), loadTscFactor(), loadThung()])
  takeFactors(factors)
  // Filled only when empty, so a day that was chosen for the next factors outlasts a reading.
  page.from ||= today()
  page.ready = true
  redraw()
}

export const open = loadHeso
keepPresent(page, 'from', today, { unless: () => page.drcTyped })

// ---- DRC factors

export function hsApplyAll() {
  if (!me.may('garden.manage')) return notify(`${ADMINS_ONLY}.`, 'warning')
  const [first, ...others] = teams()
  const values = first && page.typed.get(first.idphongban)
  if (!values) return
  // Each team gets its own copy: saveHsDrc writes into these objects, and a shared one would
  // change every row at once.
  for (const { idphongban } of others) page.typed.set(idphongban, { ...values })
  page.drcTyped = true
  redraw()
}

/**
 * Compares the fields with the factors that apply. An emptied field is no change, so a factor
 * cannot be removed this way; a value where none applied is one. The small tolerance ignores
 * rounding: 58 over 58 gives nothing, 61 over 58 gives one change.
 */
function typedChanges() {
  const changes: FactorChange[] = []
  for (const [team, fields] of page.typed)
    for (const kind of FACTOR_KINDS) {
      const value = fields[kind]
      const shown = readNumber(page.shown(kind, team)?.heso_drc)
      if (value !== null && (shown === null || Math.abs(value - shown) >= 1e-9)) changes.push({ team, kind, value })
    }
  return changes
}

/**
 * One line of the question, such as 58% → 61%. With an end day the old value is left out, and the
 * line says that the factor planned for later takes over after that day.
 */
function changeLine({ team, kind, value, until }: FactorPlan['adds'][number]) {
  const old = until ? undefined : page.shown(kind, team)?.heso_drc
  const before = old === undefined ? '' : `${showNumber(old)}% → `
  const planned = until ? ` đến hết ${showDay(until)}, sau đó theo hệ số đã đặt trước` : ''
  return `${teamName(team)}, ${latexNames[kind].toLowerCase()}: ${before}${showNumber(value)}%${planned}`
}

/**
 * Settles day and changes first, asks with a plan made from a fresh reading, then plans again and
 * writes. Since both are held in constants, what is typed or chosen during the question does not
 * slip into this save. When writing fails, the fields keep what was typed.
 */
export async function saveHsDrc() {
  if (!me.may('garden.manage')) return notify(`${ADMINS_ONLY} (nguồn chuẩn).`, 'warning')
  const { from } = page
  if (!from) return notify('Chọn ngày hiệu lực', 'warning')
  const changes = typedChanges()
  if (!changes.length) return notify('Không có thay đổi nào.', 'info')
  // Values that are merely unlikely do not stop the save; the first real fault does, before
  // anything is read or asked.
  const fault = changes
    .flatMap(({ value }) => faultsOf(DRC_FACTOR_FIELDS, { heso_drc: value, ngay_hieuluc: from }))
    .find(({ unlikely }) => !unlikely)
  if (fault) return notify(fault.text, 'warning')
  const [day, closing] = [showDay(from), showDay(closingDayOf(from))]
  // Somebody else, or a station, may have written factors since they were read, also while the question stood.
  const plan = async () => planFactors(await readFactors(), changes, from)
  try {
    const asked = await plan()
    const question = `Lưu ${changes.length} thay đổi DRC, hiệu lực từ ${day}.
Hệ số cũ (đội-riêng) sẽ đóng đến ${closing} để giữ lịch sử.
Tiếp tục?

${[...asked.edits, ...asked.adds].map(changeLine).join('\n')}`
    if (!(await showConfirm(question))) return
    // Planned anew after the answer: the first plan could be as old as the question stood, and
    // would then edit or close factors that have changed.
    const { edits, closes, adds } = await plan()
    const { updatedAt, updatedBy } = stamps()
    // Laid over edited and new factors alike, so an edited one also ends up active and under the
    // name of whoever saves.
    const current = { active: true, updatedAt, updatedBy, source: 'app-sanluong' }
    const factors = collection(db, COL.heso)
    const batch = writeBatch(db)
    // These documents are written over in place; the merge keeps kind, team and first day as they
    // are.
    for (const { id, value, until } of edits)
      batch.set(doc(factors, id), { heso_drc: value, ngay_hethieuluc: until, ...current }, { merge: true })
    // Only the end and the time change. The updatedBy is left alone, so the history goes on naming
    // the person who set the value.
    for (const id of closes)
      batch.set(doc(factors, id), { ngay_hethieuluc: closingDayOf(from), updatedAt }, { merge: true })
    for (const { team, kind, value, until } of adds)
      batch.set(doc(factors), {
        loai_mu: kind,
        idphongban: team,
        heso_drc: value,
        ngay_hieuluc: from,
        ngay_hethieuluc: until,
        ...current,
      } satisfies DrcFactor)
    // All or nothing: otherwise a factor could be closed without the one that follows it, and the
    // days after would lack theirs.
    await batch.commit()
    changed('yield')
    // What was typed while they were being stored stays, and stays unsaved.
    for (const { team, kind, value } of changes) {
      const fields = page.typed.get(team)
      if (fields?.[kind] === value) fields[kind] = readNumber(page.shown(kind, team)?.heso_drc)
    }
    page.drcTyped = typedChanges().length > 0
    notify(
      `✅ Đã lưu ${changes.length} hệ số DRC (hiệu lực ${day}): ${edits.length} sửa, ${adds.length} mới, ${closes.length} đóng.
Trạm cân bấm "Đồng bộ tất cả" để nhận.`,
      'success',
    )
  } catch (error) {
    return notify(`❌ Lỗi lưu DRC: ${reasonOf(error)}\nHệ số CHƯA lên Firestore.`, 'error')
  }
  await loadHeso()
}

/**
 * A typed value makes a new set of fields for the team, with nulls under the others where it had
 * none, and marks the page as unsaved even if the old value is typed again; the next count
 * corrects that.
 */
function teamRow({ idphongban: team, ten_doi }: (typeof DOIS)[number], may: boolean) {
  const name = ten_doi || team
  const fields = page.typed.get(team)
  // One day stands for all kinds in the row: that of the first kind, in the order of FACTOR_KINDS,
  // whose factor has one. The others may have begun on different days, which the history shows.
  const since = FACTOR_KINDS.map((kind) => page.shown(kind, team)?.ngay_hieuluc).find(Boolean)
  return html`<tr>
    <td>${name}</td>
    ${FACTOR_KINDS.map(
      (kind) =>
        html`<td data-label=${latexNames[kind].replace('Mủ ', '')}>
          ${numberField({
            value: fields?.[kind],
            label: `DRC ${latexNames[kind].toLowerCase()} của ${name}`,
            ...bounds(DRC_FACTOR_FIELDS, 'heso_drc'),
            disabled: !may,
            change(value) {
              page.typed.set(team, { chen: null, dong: null, day: null, ...page.typed.get(team), [kind]: value })
              page.drcTyped = true
              redraw()
            },
          })}
        </td>`,
    )}
    <td data-label=${since ? 'Hiệu lực từ' : nothing}>${showDay(since)}</td>
    <td class="text-end">
      <button
        type="button"
        class="btn btn-link"
        title="Xem đủ các mốc thay đổi kèm người sửa"
        ?hidden=${!me.sees('garden.manage')}
        aria-label="Lịch sử hệ số của ${name}"
        @click=${() => showHsHistory(team)}
      >
        📜
      </button>
    </td>
  </tr>`
}

/**
 * Both the button that copies the first row and the footer with the save are hidden without the
 * right, and the functions behind them check it again. The row for an empty list spans six
 * columns: the team, three kinds, the day and the history.
 */
const drcCard = (may: boolean) =>
  html`<section class="card">
    <div class="card-header k-bar align-items-center">
      <h2 class="h5 m-0">Hệ số DRC theo đội (%)</h2>
      <button
        type="button"
        class="btn btn-outline-secondary k-push"
        ?hidden=${!may}
        title="Chép ba hệ số của dòng đầu xuống các dòng dưới, chưa lưu"
        @click=${hsApplyAll}
      >
        ⤵ Áp dòng đầu cho mọi đội
      </button>
    </div>
    <div class="k-scroll">
      <table class="table k-table k-edit k-stack k-fields m-0">
        <thead>
          <tr>
            <th>Đội</th>
            ${FACTOR_KINDS.map((kind) => html`<th class="k-num">${latexNames[kind]}</th>`)}
            <th>Hiệu lực từ</th>
            <th></th>
          </tr>
        </thead>
        <tbody id="hsRows">
          ${
            DOIS.length
              ? repeat(
                  teams(),
                  ({ id }) => id,
                  (team) => teamRow(team, may),
                )
              : html`<tr>
                  <td colspan="6">Chưa có đội. Đồng bộ danh mục trước.</td>
                </tr>`
          }
        </tbody>
      </table>
    </div>
    <div class="card-footer bg-white k-bar" ?hidden=${!may}>
      <div>
        <label class="form-label" for="hsNgay">Ngày hiệu lực của hệ số mới</label>
        ${dateField({ id: 'hsNgay', value: page.from, disabled: !may, ...bounds(DRC_FACTOR_FIELDS, 'ngay_hieuluc'), change: (day) => (page.from = day) })}
      </div>
      ${busyButton('💾 Lưu hệ số DRC', saveHsDrc)}
    </div>
  </section>`

// ---- history

const states = {
  off: { label: 'Đã tắt', look: 'k-st' },
  planned: { label: 'Hiệu lực sau', look: 'k-st info' },
  valid: { label: 'Đang áp dụng', look: 'k-st ok' },
  closed: { label: 'Đã đóng', look: 'k-st' },
}

/**
 * Without a person the source decides: one that begins with machine_ is a weighing station, any
 * other stands as it is. An id that is not among the people read so far is shown raw.
 */
function editorOf({ updatedBy, source = '' }: DrcFactor) {
  if (!updatedBy) return source.startsWith('machine_') ? 'Zid Oze (máy trạm)' : source || '—'
  const user = allPeople.find(({ id }) => id === updatedBy)
  return user ? nameOfPerson(user) : updatedBy
}

/** For a slip, such as a day in another century: nothing is deleted, and the log says who did it. */
async function switchOff(gone: StoredFactor) {
  if (!me.may('garden.manage')) return notify(`${ADMINS_ONLY}.`, 'warning')
  // The factor that takes over these days again; there may be none, and then the text of the
  // question says so.
  const before = factorBefore(page.factors, gone)
  const until = gone.ngay_hethieuluc ? `đến ${showDay(gone.ngay_hethieuluc)}` : 'đến khi có mốc mới'
  const text = before
    ? `Hệ số trước (${showNumber(before.heso_drc)}%) lại áp dụng ${until}. Quy khô của những ngày đó tính lại theo nó.`
    : `Trước mốc này không có hệ số riêng: đội dùng hệ số chung, nếu có, ${until}.`
  const title = `Tắt hệ số ${showNumber(gone.heso_drc)}% từ ${showDay(gone.ngay_hieuluc)}?`
  if (!(await ask({ title, text, yes: 'Tắt mốc này', no: 'Giữ lại', danger: true }))) return
  const factors = collection(db, COL.heso)
  const { updatedAt, updatedBy } = stamps()
  try {
    // Compares, switches off, extends the factor before and logs in one transaction, so that
    // neither a gap in the days nor a change without its log entry can remain. The reads come
    // before the writes, as Firestore demands.
    await runTransaction(db, async (transaction) => {
      for (const shown of [gone, before]) {
        if (!shown) continue
        const stored = (await transaction.get(doc(factors, shown.id))).data() as DrcFactor | undefined
        // The question described these two as they were shown. If the time of change or the end
        // differs by now, its text no longer holds and nothing is written.
        if (stored?.updatedAt !== shown.updatedAt || stored?.ngay_hethieuluc !== shown.ngay_hethieuluc)
          throw new Error('Hệ số vừa được người khác sửa. Mở lại rồi thử lại.')
      }
      transaction.update(doc(factors, gone.id), { active: false, updatedAt, updatedBy })
      // The factor before inherits the end of the one switched off. With 52 until 30 June and 58
      // from 1 July without an end, switching off 58 leaves 52 without an end, stored as null.
      if (before)
        transaction.update(doc(factors, before.id), { ngay_hethieuluc: gone.ngay_hethieuluc ?? null, updatedAt })
      // The log keeps the values as they stood, and again names the factor that was extended, ''
      // where there was none.
      const { loai_mu, idphongban = '', heso_drc, ngay_hieuluc, ngay_hethieuluc = null } = gone
      const detail = {
        id: gone.id,
        loai_mu,
        idphongban,
        heso_drc,
        ngay_hieuluc,
        ngay_hethieuluc,
        again: before?.id ?? '',
      }
      transaction.set(doc(collection(db, AUDIT_LOG)), auditEntry('drc_off', detail))
    })
    changed('yield')
  } catch (error) {
    notify(`Chưa tắt được: ${reasonOf(error)}`, 'error')
  }
  // Read again after a failure too, so that a refusal because of somebody else's change is
  // followed by what is stored now.
  await loadHeso()
}

/**
 * Which of the four states a row shows depends on today, not on a stored field alone. The button
 * is absent from a factor that is already off.
 */
function historyRow(factor: StoredFactor) {
  const { updatedAt = '' } = factor
  const state = factorState(factor, today())
  // Where showDayTime gives nothing, the first 16 characters serve: 2026-01-01T08:30 of a longer
  // stamp.
  const at = showDayTime(updatedAt) || updatedAt.slice(0, 16)
  return html`<tr class=${state === 'valid' ? 'table-active' : ''}>
    <td class="k-num">${showNumber(factor.heso_drc)}%</td>
    <td data-label="Từ">${showDay(factor.ngay_hieuluc) || '—'}</td>
    <td data-label="đến">${showDay(factor.ngay_hethieuluc) || '—'}</td>
    <td class="k-lead"><span class=${states[state].look}>${states[state].label}</span></td>
    <td>${editorOf(factor)}${at && ` · ${at}`}</td>
    <td class="text-end">
      ${
        state !== 'off' && me.may('garden.manage')
          ? busyButton('Tắt', () => switchOff(factor), {
              look: 'btn btn-link text-danger',
              title: 'Tắt mốc nhập nhầm; hệ số trước áp dụng lại',
              busy: 'Đang tắt…',
            })
          : nothing
      }
    </td>
  </tr>`
}

export function showHsHistory(team: string) {
  // Sorts by first day, then by time of change, newest on top. A factor without a first day counts
  // as the oldest.
  const newest = (one: StoredFactor) => `${one.ngay_hieuluc || '0000-00-00'} ${one.updatedAt ?? ''}`
  // Taken from page.factors at every drawing, so that an open dialog shows the new state once
  // switchOff has read again.
  const own = () =>
    page.factors.filter(({ idphongban }) => idphongban === team).sort((a, b) => (newest(a) < newest(b) ? 1 : -1))
  let ready = false
  const section = (kind: FactorKind) => {
    const rows = own().filter(({ loai_mu }) => loai_mu === kind)
    return html`<h3 class="h6 mt-3">${latexNames[kind]}</h3>
      ${
        rows.length
          ? html`<div class="k-scroll">
              <table class="table k-table k-stack k-led">
                <thead>
                  <tr>
                    <th class="k-num">Hệ số</th>
                    <th>Từ ngày</th>
                    <th>Đến ngày</th>
                    <th>Trạng thái</th>
                    <th>Người sửa · lúc</th>
                    <th></th>
                  </tr>
                </thead>
                <tbody>
                  ${rows.map(historyRow)}
                </tbody>
              </table>
            </div>`
          : html`<p class="text-secondary">Chưa có mốc nào.</p>`
      }`
  }
  openDialog({
    id: 'hsLsOv',
    title: html`<span id="hsLsTitle">📜 Lịch sử hệ số DRC — ${teamName(team)}</span>`,
    size: 'lg',
    // A function and not a finished template: redraw can then replace the waiting text, and later
    // the rows.
    body: () => html`<div id="hsLsBody">${ready ? FACTOR_KINDS.map(section) : 'Đang tải…'}</div>`,
  })
  // The people are needed just for the names of editors, so the history also opens when they
  // cannot be read.
  void loadPeople({ again: false })
    .catch((error: unknown) => console.warn('[personnel]', error)) // then the accounts' ids are shown
    .then(() => {
      ready = true
      redraw()
    })
}

/**
 * Draws nothing before the first complete reading, so that factors not read yet do not look like
 * missing ones. The one right asked for here goes down to the three cards and disables or hides
 * what would change them.
 */
export function view() {
  if (!page.ready) return nothing
  const may = me.may('garden.manage')
  return html`<p class="alert alert-info m-0" id="hsAdminNote" ?hidden=${may}>
      Bạn đang xem. ${ADMINS_ONLY} và danh mục thùng.
    </p>
    ${drcCard(may)} ${tscCard(may)} ${bucketCard(may)}`
}

publish({ loadHeso, renderHeso: redraw, hsApplyAll, saveHsDrc, showHsHistory })
