// The table of jobs around the assignments: what it lacks, its view by support jobs, and its issued versions.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { dateField } from '#components/fields/date-field'
import { ask, type Dialog, openDialog } from '#components/dialog'
import { whenSent } from '#utils/network'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import type { LabAssignment } from '#records/laboratory'
import { EVALUATIONS } from '#records/laboratory-assurance'
import { ISSUED_JOBS, type IssuedJobTable, JOBS_FIELDS } from '#records/laboratory-jobs'
import { LAB_PROFILES } from '#records/laboratory-people'
import { LAB_SETTINGS } from '#records/laboratory-plan'
import { isDay, showDay, today } from '#utils/dates'
import {
  collection,
  db,
  doc,
  documentId,
  getDocsFromServer,
  orderBy,
  query,
  serverTimestamp,
  setDoc,
  where,
} from '#utils/db'
import { faultOf } from '#utils/documents/declared'
import { deviceText, keepOnDevice } from '#utils/device-store'
import { publish } from '#utils/modules'
import { whenSaved } from '#utils/documents/when-saved'
import {
  latestFirst,
  jobRows,
  jobs,
  type Mastered,
  masteredTests,
  nextTableNumber,
  onePerPerson,
  type PersonOf,
  shortfalls,
  testKeyOf,
  versionOn,
} from '#chatluong/people/core/job-table'
import {
  latexTasks,
  levelOf,
  jobLevels,
  otherJobs,
  positionLabel,
  supportJobs,
  svrTasks,
} from '#chatluong/frame/core/levels'
import { staffAssignments } from '#chatluong/frame/page'
import { findPerson, worksHere } from '#chatluong/people/people-books'
import { assignments, loadStaff } from '#chatluong/people/staff'
import { buttonCell, buttonHead, buttons, levelSign, validityText } from './staff-cells'
import { printJobTable } from './staff-jobs-print'
import { isEqual } from '#utils/together/merge'

const FORM = 'TT-QLCL-20/02 PL2'
/**
 * Added wherever a number is shown, but not stored with it: 01/26 is kept in so and appears as
 * 01/26/PCCV-QLCL. Comparing numbers therefore works without it.
 */
const SUFFIX = '/PCCV-QLCL'
const MODE = 'qlclPcChe'

/**
 * Takes the id of the person found, else the stored user id, else the id of the assignment. The
 * last step keeps assignments without any person apart, where a shared empty key would make them
 * one person.
 */
const personOf: PersonOf = ({ userId = '', id }) => findPerson(userId)?.id || userId || id
/** Who has left keeps his assignment until somebody ends it, but does none of its tests. */
export const holderWorksHere = (one: LabAssignment) => worksHere(personOf(one))
/** Those of today; in a table that holds from a later day on, of that one: in December next year's are issued. */
function inForce(from = today(), list: readonly LabAssignment[] = staffAssignments) {
  const now = today()
  // Takes the later of the two days. On 10 December a table from 1 January is judged by 1 January,
  // while one dated 1 December is judged by the 10th, so assignments that have ended since do not
  // return. People who have left are taken out before the list is reduced to one assignment per
  // person.
  return onePerPerson(from > now ? from : now, list.filter(holderWorksHere), personOf)
}

// ---- what it rests on

/** Undefined until it has been read, and when it could not be: then nothing is said about competence. */
let mastered: Mastered | undefined

/**
 * Reads evaluations and profiles together, as competence is worked out from both. If either fails,
 * neither is used.
 */
async function napNangLuc() {
  try {
    const [evaluations, profiles] = await Promise.all(
      [EVALUATIONS, LAB_PROFILES].map(async (name) => {
        const found = await getDocsFromServer(collection(db, name))
        // The id is spread last, so a field of that name inside the document cannot replace it.
        return found.docs.map((one) => ({ ...one.data(), id: one.id }))
      }),
    )
    mastered = masteredTests(evaluations!, profiles!)
  } catch (error) {
    // Drops an earlier result as well, so that the warnings do not rest on outdated competence
    // after a failed reading.
    mastered = undefined
    console.warn('[QlclPC]', reasonOf(error))
  }
  redraw()
}

/**
 * Kept in the order of latestFirst: the history takes the first entry as the newest, and the next
 * number is derived from it.
 */
let issued: IssuedJobTable[] = []
/**
 * An empty list has three possible reasons, and the history says something different for each: not
 * read yet, read and none issued, or not readable.
 */
let versions: 'unread' | 'read' | 'failed' = 'unread'

/** False when they could not be read: the list stays as it was. */
async function napBanHanh() {
  try {
    // The collection also holds other settings, so the versions are picked by the start of their
    // id. The upper bound adds a very high character, which takes in the ids that continue the
    // prefix with ordinary characters.
    const found = await getDocsFromServer(
      query(
        collection(db, LAB_SETTINGS),
        where(documentId(), '>=', ISSUED_JOBS),
        where(documentId(), '<=', `${ISSUED_JOBS}\uF8FF`),
        orderBy(documentId()),
      ),
    )
    // The prefix alone does not decide: documents of another loai and those marked as deleted are
    // dropped before sorting.
    issued = found.docs
      .map((one) => ({ ...(one.data() as IssuedJobTable), id: one.id }))
      .filter(({ loai, deleted }) => loai === 'pccv' && !deleted)
      .sort(latestFirst)
    versions = 'read'
  } catch (error) {
    versions = 'failed'
    console.warn('[QlclPC]', reasonOf(error))
  }
  redraw()
  return versions === 'read'
}

/**
 * Set before the readings start, not after. canhBao calls loadOnce on every drawing and both
 * readings end with a redraw, so without it each would start the next, without end. A failed
 * reading is repeated by the retry button or by issuing, not by drawing again.
 */
let asked = false
function loadOnce() {
  if (asked) return
  asked = true
  void napNangLuc()
  void napBanHanh()
}

// ---- above the table

function history() {
  // Newest by order, which may be a version whose first day is still to come.
  const [current] = issued
  if (!current) {
    if (versions === 'unread') return nothing
    if (versions === 'failed')
      return html`<span class="text-danger">Không đọc được các bản đã ban hành.</span>
        <button type="button" class="btn btn-link p-0" data-again @click=${napBanHanh}>↻ Thử lại</button>`
    return html`<span class="text-warning-emphasis">⚠ Chưa ban hành bảng phân công nào từ app</span>
      ${me.may('laboratory.canManageHR') ? '— bấm “📜 Ban hành” để cấp số và lưu bản chính thức.' : nothing}`
  }
  // In December, with 01/26 in force and 01/27 issued for 1 January, this names 01/26 as current
  // and 01/27 as coming. Once the newest is in force itself, the second part is left out.
  const now = versionOn(today(), issued)
  const named = (label: string, { so, ngayApDung }: IssuedJobTable) =>
    html`<span>${label}: <b>Số ${so}${SUFFIX}</b> từ ${showDay(ngayApDung)}</span>`
  // The select works as a menu: after printing it goes back to the empty option. Left on the
  // version, choosing the same one again would fire no change event.
  return html`${now ? named('Đang áp dụng', now) : nothing} ${now === current ? nothing : named('Sắp áp dụng', current)}
    <select
      class="form-select form-select-sm w-auto mw-100"
      aria-label="In lại bản đã ban hành"
      @change=${({ target }: Event) => {
        const choice = target as HTMLSelectElement
        inBan(choice.value)
        choice.value = ''
      }}
    >
      <option value="">🖨 In lại bản đã ban hành…</option>
      ${repeat(
        issued,
        ({ id }) => id,
        ({ id, so, ngayApDung, rows }) =>
          html`<option value=${id}>Số ${so}${SUFFIX} — áp dụng ${showDay(ngayApDung)} (${rows.length} người)</option>`,
      )}
    </select>`
}

/**
 * Without a day it judges today's table, as the yellow strip does; issuing passes the first day of
 * the new one. While mastered is undefined, nothing about competence is reported.
 */
const lacks = (from?: string) => shortfalls(inForce(from), personOf, mastered)

function warnings() {
  const found = lacks()
  return found.length
    ? html`<details class="alert alert-warning py-2 px-3 mx-3 mb-2">
        <summary><b>⚠ Bảng còn ${found.length} mục chưa đạt ghi chú 1–2</b></summary>
        <ul class="mb-0 mt-2">
          ${found.map((text) => html`<li>${text}</li>`)}
        </ul>
      </details>`
    : nothing
}

const modeNames = { chitieu: '🧪 Chỉ tiêu & quyền', congviec: '🧰 Công việc hỗ trợ' }
/**
 * Whatever else the device has stored, or nothing at all, leads to the view of tests and rights.
 */
let chosen = deviceText(MODE) === 'congviec' ? 'congviec' : 'chitieu'
const mode = () => chosen
function setMode(next: string) {
  chosen = next
  keepOnDevice(MODE, next)
  redraw()
}

/** The first drawing also reads what it shows. */
function canhBao() {
  // Comes before the markup, but does not wait: the first drawing shows what is known so far, and
  // the readings redraw when they are done.
  loadOnce()
  return html`<div class="k-bar align-items-center px-3 py-2">
      <div class="btn-group btn-group-sm" role="group" aria-label="Bảng hiển thị">
        ${Object.entries(modeNames).map(
          ([key, name]) =>
            html`<button
              type="button"
              class=${key === chosen ? 'btn btn-primary' : 'btn btn-outline-secondary'}
              aria-pressed=${key === chosen}
              data-pc-che=${key}
              @click=${() => setMode(key)}
            >
              ${name}
            </button>`,
        )}
      </div>
      <div id="staffPcHistory" class="k-push mw-100 d-flex flex-wrap align-items-center gap-2 small">${history()}</div>
    </div>
    <div id="staffPcWarn">${warnings()}</div>`
}

// ---- the view by support jobs

const jobLine = (one: LabAssignment) =>
  html`<tr>
    <td class="k-fix"><b>${one.name}</b></td>
    <td>${positionLabel(one.position)}</td>
    ${jobs.map(([key]) => html`<td class="text-center">${levelSign(one.congViec?.[key])}</td>`)}
    <td>${validityText(one)}</td>
    ${me.may('laboratory.canManageHR') ? html`<td class=${buttonCell()}>${buttons(one)}</td>` : nothing}
  </tr>`

/**
 * The two group headings span supportJobs and then otherJobs, while the row beneath them runs over
 * jobs. These have to agree in order and number, or jobs end up under the wrong group. The 4 in
 * the empty row stands for name, position, validity and buttons.
 */
const renderCongViec = (list: readonly LabAssignment[]) =>
  html`<div class="k-scroll" style="max-height:70vh">
    <table class="k-sheet">
      <thead>
        <tr>
          <th rowspan="2" class="k-fix text-start">Họ Tên</th>
          <th rowspan="2">Chức Vụ</th>
          <th colspan=${supportJobs.length}>3. Công việc hỗ trợ thử nghiệm</th>
          <th colspan=${otherJobs.length}>4. Nghiệm thu mủ nguyên liệu & công việc khác</th>
          <th rowspan="2">Hiệu Lực</th>
          ${me.may('laboratory.canManageHR') ? html`<th rowspan="2" class=${buttonHead()}>Thao Tác</th>` : nothing}
        </tr>
        <tr>
          ${jobs.map(([, label]) => html`<th class="text-wrap" style="min-width:4.5rem">${label}</th>`)}
        </tr>
      </thead>
      <tbody id="staffTableBody">
        ${
          list.length
            ? repeat(list, ({ id }) => id, jobLine)
            : html`<tr>
                <td colspan=${4 + jobs.length} class="text-wrap p-3">⚠ Chưa có phân công nhân sự nào.</td>
              </tr>`
        }
      </tbody>
    </table>
  </div>`

// ---- issuing

function inBan(id: string) {
  // An id that is not in the list, such as the empty value of the menu's first option, prints
  // nothing.
  const version = issued.find((one) => one.id === id)
  if (version) printJobTable(version, SUFFIX)
}

const refusal = 'Chỉ admin hoặc người có quyền Quản lý NS mới ban hành được bảng phân công'

/**
 * Reads everything afresh before the dialog opens, since number, rows and warnings all depend on
 * it. Assignments or versions that cannot be read stop it here; missing competence does not, it
 * just leaves those warnings out.
 */
async function banHanh() {
  if (!me.may('laboratory.canManageHR')) return showToast(refusal, 'error')
  const [known] = await Promise.all([napBanHanh(), napNangLuc(), loadStaff()])
  // Asked before the check for an empty list, or a failed reading could be reported as there being
  // no assignments.
  if (assignments.problem) return showToast('Không đọc được phân công hiện tại. Kiểm tra mạng rồi thử lại.', 'error')
  if (!assignments.rows.length) return showToast('Chưa có phân công nào còn hiệu lực', 'warning')
  // Without them the new number could be taken already, and the version that it replaces would stay unnamed.
  if (!known) return showToast('Không đọc được các bản đã ban hành. Kiểm tra mạng rồi thử lại.', 'error')
  const draft = { number: nextTableNumber(issued[0]?.so), day: today() }
  // A copy of each assignment as it stands when the dialog opens. issue compares it with the live
  // list, which a shared reference would make pointless.
  const shown = staffAssignments.map((one) => ({ ...one }))
  openDialog({
    title: 'Ban hành bảng phân công',
    body: () =>
      html`<label class="form-label k-req" for="staffPcNumber"
          >Số bảng phân công (phần trước “${SUFFIX}”), vd 01/26:</label
        >
        <div class="input-group mb-3">
          <input
            class="form-control"
            id="staffPcNumber"
            autocomplete="off"
            value=${draft.number}
            @input=${({ target }: Event) => (draft.number = (target as HTMLInputElement).value)}
          />
          <span class="input-group-text">${SUFFIX}</span>
        </div>
        <label class="form-label k-req" for="staffPcDay">Áp dụng từ ngày:</label>
        ${dateField({ id: 'staffPcDay', value: draft.day, change: (day) => (draft.day = day) })}`,
    save: {
      label: 'Ban hành',
      busy: 'Đang ban hành…',
      // Number and day are read from the draft when the button is pressed, so the last edits
      // count.
      run: (dialog) => issue(dialog, draft.number.trim(), draft.day, shown),
    },
  })
}

/**
 * Checks number and day, builds the rows, asks, checks again, and then stores and prints. Refusals
 * return false and leave the dialog open; after storing, it closes the dialog itself.
 */
async function issue(dialog: Dialog, number: string, validFrom: string, shown: readonly LabAssignment[]) {
  const stop = (message: string) => {
    dialog.problem = `✕ ${message}`
    showToast(message, 'error')
    return false
  }
  if (!number) return stop('Chưa nhập số')
  // Compares the exact text against the versions loaded, so 1/27 and 01/27 count as different
  // numbers.
  if (issued.some((one) => one.so === number)) return stop(`Số ${number}${SUFFIX} đã ban hành rồi`)
  if (!isDay(validFrom)) return stop('Ngày phải dạng yyyy-mm-dd')
  const fault = faultOf(JOBS_FIELDS, 'ngayApDung', validFrom)
  if (fault) return stop(fault.text)
  // Built from the copies for the chosen first day, so somebody whose assignment begins that day
  // is in and somebody who ends the day before is not.
  const rows = jobRows(inForce(validFrom, shown))
  if (!rows.length) return stop(`Không có phân công nào còn hiệu lực ngày ${showDay(validFrom)}`)
  // The assignments follow what colleagues store while the dialog and the question are open.
  const isRead = () => isEqual(jobRows(inForce(validFrom)), rows)
  const unread = 'Bảng phân công vừa được sửa trên máy khác. Đóng hộp này, xem lại rồi ban hành.'
  // Compares the finished rows and not the assignments, so an edit that leaves the table of that
  // day unchanged does not stop the issue.
  if (!isRead()) return stop(unread)
  // The version that would hold on the new first day, which need not be the newest. Its number and
  // day go into the new one as what it replaces, or null if there is none.
  const previous = versionOn(validFrom, issued)
  const open = lacks(validFrom).length
  // Without a previous version, or with nothing lacking, an entry is undefined or 0, and
  // filter(Boolean) takes it out before the paragraphs are joined.
  const text = [
    `Ban hành Bảng phân công số ${number}${SUFFIX}, áp dụng từ ${showDay(validFrom)} cho ${rows.length} người?`,
    previous && `Bảng số ${previous.so}${SUFFIX} sẽ thành bản cũ (vẫn lưu làm hồ sơ).`,
    open && `⚠ Bảng còn ${open} mục chưa đạt ghi chú 1–2 (xem dải vàng). Vẫn ban hành?`,
  ]
  if (!(await ask({ title: 'Ban hành bảng phân công', text: text.filter(Boolean).join('\n\n'), yes: 'Ban hành' })))
    return false
  // The question can stay open for a while, so the comparison is made once more right before
  // storing.
  if (!isRead()) return stop(unread)

  // Carries its own rows, form code and the number it replaces, so it can be printed later without
  // looking at assignments or older versions.
  const version = {
    loai: 'pccv' as const,
    mauBieu: FORM,
    so: number,
    ngayApDung: validFrom,
    ngayLap: today(),
    rows,
    thayTheSo: previous?.so ?? null,
    thayTheNgay: previous?.ngayApDung ?? null,
    createdBy: me.id,
    createdByName: me.name,
  }
  // For 1 January 2027 the prefix is followed by 20270101, an underscore and the current
  // milliseconds. The prefix brings it into the range that napBanHanh reads, and the milliseconds
  // keep two versions for the same day apart.
  const id = `${ISSUED_JOBS}${validFrom.replaceAll('-', '')}_${Date.now()}`
  let saved: boolean
  try {
    // False means that it is kept on this device and still has to be sent, which is no failure:
    // the steps after it run either way, with another message.
    saved = await whenSaved(setDoc.later(doc(db, LAB_SETTINGS, id), { ...version, createdAt: serverTimestamp() }))
  } catch (error) {
    void napBanHanh() // a colleague may have issued one
    return stop(`Không lưu được: ${reasonOf(error)}`)
  }
  if (saved) showToast(`Đã ban hành bảng phân công số ${number}${SUFFIX}`, 'success')
  else showToast(`Bảng phân công số ${number}${SUFFIX} đang lưu trên máy này, sẽ gửi ${whenSent()}`, 'warning')
  // Added by hand at once, as inBan below looks the version up in this list and the check for used
  // numbers needs it too, even before it has been sent.
  issued = [{ ...version, id }, ...issued].sort(latestFirst)
  // Read again only once the server has it. Before that, the server's list would lack the new
  // version and replace the one that was just completed.
  if (saved) void napBanHanh()
  dialog.close()
  inBan(id)
}

/**
 * What other modules reach under one name. mode is handed out as a function because the chosen
 * view changes later; a plain value would stay at the one from loading. KY_HIEU maps each level to
 * its sign alone.
 */
export const QlclPC = {
  muc: levelOf,
  sym: levelSign,
  KY_HIEU: Object.fromEntries(Object.entries(jobLevels).map(([level, { sign }]) => [level, sign])),
  SVR: svrTasks,
  LTX: latexTasks,
  CV3: supportJobs,
  CV4: otherJobs,
  khoaTuChu: testKeyOf,
  mode,
  setMode,
  renderCongViec,
  canhBao,
  banHanh,
  inBan,
}
publish({ QlclPC })
