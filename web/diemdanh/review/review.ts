// Check-ins that no face confirmed wait here for a manager. Each is decided once.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { ask, askReason } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { personalPhoto } from '#diemdanh/personal-photo'
import { failure, redraw, skeleton } from '#components/screens'
import { showToast } from '#components/toast'
import { asPerson, BY_ANOTHER, decisionsOf, isWordOf, MANUAL_REASONS } from '#diemdanh/checkin/core/record'
import { isFaceOf } from '#diemdanh/enrolment/core/roster'
import {
  isCompanyAdmin,
  isAuditor,
  addCard,
  mayDecide,
  hideLoading,
  myRecord,
  ofMyPeople,
  showLoading,
  whenOpened,
  isManager,
} from '#diemdanh/page'
import { type Checkin, CHECKINS, type CheckinState, type Lookalike } from '#records/checkins'
import { PERSONNEL, nameOfPerson } from '#records/personnel'
import { dayOf, instantOf, showDay, showDayTime, today } from '#utils/dates'
import {
  answered,
  collection,
  db,
  doc,
  getDoc,
  getDocs,
  limit,
  orderBy,
  query,
  runTransaction,
  serverTimestamp,
  where,
} from '#utils/db'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { changed } from '#utils/news'

/**
 * The queue holds the newest 20 by `createdAt`. Those behind them move up when a decision makes
 * the queue load again.
 */
const MAX_READ = 20
type Waiting = Checkin & { id: string }
/**
 * `rows` stays undefined until a first read succeeds. A later failure sets only `problem` and
 * leaves the old rows in place.
 */
const state = { rows: undefined as Waiting[] | undefined, approvedToday: 0, problem: '' }

/**
 * Reads the queue and today's count together, then redraws whatever happened. A failure is kept in
 * `problem` and not thrown, which decideCheckin relies on. For others than managers it only
 * redraws, and list() tells them whom the queue is for.
 */
export async function loadReviewQueue() {
  if (!isManager()) return redraw()
  try {
    const all = collection(db, CHECKINS)
    // Both queries must succeed before anything in the state changes. The second one starts at
    // midnight written with its offset of +07:00, so the time zone of the device does not move the
    // beginning of the day.
    const [waiting, approved] = await Promise.all([
      getDocs(
        query(
          all,
          ...ofMyPeople(),
          where('adminVerifiedStatus', '==', 'PENDING'),
          orderBy('createdAt', 'desc'),
          limit(MAX_READ),
        ),
      ),
      getDocs(query(all, ...ofMyPeople(), where('verifiedAt', '>=', new Date(`${today()}T00:00:00+07:00`)))),
    ])
    state.rows = answered(waiting).docs.map((one) => ({ ...(one.data() as Checkin), id: one.id }))
    // Counts by the state as it is now: a check-in approved today and taken back since no longer
    // counts, while an older one approved again today does, as `verifiedAt` is written anew with
    // each decision.
    state.approvedToday = approved.docs.filter((one) => one.get('adminVerifiedStatus') === 'APPROVED').length
    state.problem = ''
  } catch (error) {
    state.problem = reasonOf(error)
  }
  redraw()
}

/**
 * Completes the notice to a reviewer who came second.
 */
const words: Record<CheckinState, string> = { PENDING: 'chờ duyệt', APPROVED: 'được duyệt', REJECTED: 'bị từ chối' }

/**
 * All but `person` is written to the check-in as it stands. A missing `verifyNote` leaves the
 * stored note untouched, since an update changes only the fields it names.
 */
interface Decision {
  adminVerifiedStatus: CheckinState
  verifyNote?: string
  /** Whom the reviewer sees in the photo. */
  person?: Lookalike
}

/** False: it failed, and may be tried again; nothing: somebody else was first, who is named. `from`: what the reviewer saw. */
export async function decideCheckin(
  id: string,
  { person: seen, ...decision }: Decision,
  from: CheckinState = 'PENDING',
) {
  showLoading('Đang xử lý...')
  try {
    // The state is read and written in one transaction. If two reviewers press at once, the
    // callback runs again for the slower one, finds a state other than `from` and writes nothing.
    // As it may run more than once, it must do nothing but read and write through the transaction.
    const place = doc(db, CHECKINS, id)
    const other = await runTransaction(db, async (transaction) => {
      const stored = (await transaction.get(place)).data() as Checkin | undefined
      // An object handed back means that nothing was written. A deleted check-in gives an empty
      // object, which is still truthy and is later told as deleted.
      if (stored?.adminVerifiedStatus !== from) return stored ?? {}
      // The fields of another person are added only when the one seen is not the one stored. When
      // an earlier decision is changed, decisionsOf takes over what was stored before this update
      // replaces it. The time is the server's, so a wrong clock on the device does no harm.
      transaction.update(place, {
        ...decision,
        ...(seen?.id && seen.id !== stored.employeeId && asPerson(stored, seen)),
        ...(from !== 'PENDING' && { formerDecisions: decisionsOf(stored) }),
        verifiedBy: me.id,
        verifiedAt: serverTimestamp(),
      })
      return undefined
    })
    // The name of the other reviewer is a courtesy: if his record cannot be read, his id is shown,
    // and without an id the notice names nobody.
    if (other) {
      const by = other.verifiedBy
      const person = by ? await getDoc(doc(db, PERSONNEL, by)).catch(() => undefined) : undefined
      const what = other.adminVerifiedStatus ? words[other.adminVerifiedStatus] : 'bị xóa'
      showToast(`Mục này đã ${what}${by ? ` bởi ${nameOfPerson(person?.data()) || by}` : ''}.`, 'warning')
    }
    // Loaded again after a decision and after a lost race alike, since the row shown is stale in
    // both cases. A failed read here does not turn a saved decision into `false`.
    await loadReviewQueue()
    return other ? undefined : true
  } catch (error) {
    showToast(`Lỗi: ${reasonOf(error)}`, 'error')
    return false
  } finally {
    hideLoading()
  }
}

/** `employeeId`: whom the reviewer sees in the photo, where two people look alike. Who is unknown, he names. */
export async function approveCheckin(id: string, employeeId?: string) {
  // Of two persons the one with the given id is taken, and without a match the first. A row whose
  // person has no id goes to the picker. An id that is not in the loaded queue is approved without
  // naming anybody, so the stored person stays.
  const row = state.rows?.find((one) => one.id === id)
  const persons = row ? personsOf(row) : []
  const person = persons.find((one) => one.id === employeeId) ?? persons[0]
  if (row && !person?.id) await approveAnother(row)
  else await approve(id, person)
}

/** Who is unknown, or waits under a colleague's name. */
async function approveAnother(row: Waiting) {
  // The picker is loaded only when it is needed. Leaving it without a choice decides nothing.
  const { choosePerson } = await import('#diemdanh/checkin/choose-person')
  const person = await choosePerson(row)
  if (person) await approve(row.id, person)
}

/**
 * Asks before it writes. The news goes out only after a real success, not when the write failed or
 * somebody else was first.
 */
async function approve(id: string, person?: Lookalike) {
  const title = person?.name ? `Duyệt điểm danh: ${person.name}` : 'Duyệt điểm danh'
  if (!(await ask({ title, text: 'Xác nhận duyệt điểm danh này?', yes: 'Duyệt' }))) return
  if (await decideCheckin(id, { adminVerifiedStatus: 'APPROVED', person })) changed('checkins')
}

/**
 * The reason is optional here, so an empty text still rejects. Only null and undefined, which
 * stand for no answer, stop it; a plain test for truth would swallow the empty one.
 */
export async function rejectCheckin(id: string) {
  const verifyNote = await askReason('Nhập lý do từ chối:', { optional: true })
  if (verifyNote !== null && verifyNote !== undefined)
    await decideCheckin(id, { adminVerifiedStatus: 'REJECTED', verifyNote })
}

/** Whom it may be approved for: one person, or two who look alike. */
export const personsOf = ({
  employeeId = '',
  employeeName = '',
  employeeCode = '',
  lookalike,
}: Checkin): Lookalike[] => [{ id: employeeId, name: employeeName, employeeCode }, ...(lookalike ? [lookalike] : [])]

/** Nobody vouches for himself. */
export const isMine = (row: Checkin) =>
  !isCompanyAdmin() && personsOf(row).some(({ id }) => isFaceOf(id, me.id, myRecord() ?? {}))

/** Said in place of the button that approves, to who wrote it down himself; he may take it back. */
export const byAnother = (row: Checkin) =>
  !isCompanyAdmin() && isWordOf(me.id, row) && html`<p class="text-secondary m-0">${BY_ANOTHER}</p>`

const noPhoto = html`<div class="border rounded p-4 text-center text-secondary">No Photo</div>`

/** Of the check-in, in words. */
function reasonFor({ exceptionReason, offlineSyncNote, lookalike, confidence }: Checkin) {
  // Two people who look alike outweigh the figure of likeness. Without either there is no doubt to
  // tell, and a confidence of 0 is passed over too.
  const doubt = lookalike
    ? 'Hai người có khuôn mặt rất giống nhau'
    : confidence && `Khuôn mặt chỉ giống ${showNumber(confidence, 0)}%`
  // A stored reason goes first, then the note of an offline check-in, and only then the doubt
  // worked out above.
  const stored = exceptionReason || offlineSyncNote || doubt || ''
  // What is stored may be a key of the table or free text. `hasOwn` keeps a text such as
  // "constructor" from finding something that every object inherits.
  return Object.hasOwn(MANUAL_REASONS, stored) ? MANUAL_REASONS[stored] : stored
}

/** What is approved is this day, whatever the time says. */
function countsFor({ checkinDate = '', checkinTime }: Checkin) {
  // The red line appears when the time falls on another day than `checkinDate`, for example
  // shortly after midnight, and also when there is no readable time.
  const at = instantOf(checkinTime)
  return at && dayOf(at) === checkinDate
    ? nothing
    : html`<br /><b class="text-danger">Tính cho ngày ${showDay(checkinDate) || checkinDate || '--'}</b>`
}

/**
 * personsOf gives at least one person, so `persons[0]` exists even when nobody is known. Then its
 * id is empty, the button that approves already leads to the picker, and the second button for
 * that is left out. Rejecting stays possible where byAnother replaces the approval.
 */
const entry = (row: Waiting) => {
  const { id, checkinTime, evidencePhotoUrl } = row
  const persons = personsOf(row)
  const reason = reasonFor(row)
  return html`<li class="card mb-2">
    <div class="card-body">
      <div class="d-flex gap-2">
        <span class="flex-fill">
          <b>${persons.map(({ name }) => name || 'Chưa rõ người').join(' hay ')}</b><br />
          ${persons.map(({ employeeCode }) => employeeCode || '--').join(' / ')} •
          ${checkinTime ? showDayTime(checkinTime) : '--'} ${countsFor(row)}
        </span>
        <span class="k-st warn align-self-start">Chờ duyệt</span>
      </div>
      <p class="my-2">Lý do: ${reason || 'Không có'}</p>
      ${
        evidencePhotoUrl
          ? html`<figure class="m-0">
              <img
                class="w-100 rounded"
                style="max-height:40vh;object-fit:contain"
                src=${personalPhoto(evidencePhotoUrl)}
                alt="Ảnh chụp"
                loading="lazy"
              />
              <figcaption>Ảnh chụp</figcaption>
            </figure>`
          : noPhoto
      }
      ${
        isAuditor() || !mayDecide()
          ? nothing
          : isMine(row)
            ? html`<p class="text-secondary mt-2 mb-0">Lượt của chính bạn: quản lý khác duyệt.</p>`
            : html`<div class="d-flex flex-wrap gap-2 mt-2">
                ${
                  byAnother(row) || [
                    persons.map((one) =>
                      button(`✓ Duyệt${persons.length > 1 ? `: ${one.name}` : ''}`, () => approveCheckin(id, one.id), {
                        look: 'btn btn-primary flex-fill',
                      }),
                    ),
                    persons[0]!.id
                      ? button('👤 Là người khác', () => approveAnother(row), {
                          look: 'btn btn-outline-secondary flex-fill',
                        })
                      : nothing,
                  ]
                }
                ${button('✗ Từ chối', () => rejectCheckin(id), { look: 'btn btn-outline-secondary flex-fill' })}
              </div>`
      }
    </div>
  </li>`
}

/**
 * After a failed reload the failure stands above the rows read before. The skeleton appears only
 * while nothing was read and nothing failed.
 */
function list() {
  if (!isManager()) return 'Mục duyệt điểm danh dành cho quản lý'
  return html`${
    state.problem ? failure('Chưa tải được danh sách chờ duyệt.', state.problem, () => void loadReviewQueue()) : nothing
  }
  ${
    state.rows?.length
      ? html`<ul class="list-unstyled">
          ${state.rows.map(entry)}
        </ul>`
      : state.problem
        ? nothing
        : state.rows
          ? 'Không có mục nào cần duyệt'
          : skeleton()
  }`
}

// Until the first answer a manager sees "…" and not a 0 that could be taken for an empty queue.
// Others get 0, as nothing is read for them.
addCard(
  'review',
  10,
  'reviewCard',
  () =>
    html`<section class="k-kpis">
        <div class="k-kpi">Chờ duyệt<b id="pendingCount">${state.rows?.length ?? (isManager() ? '…' : 0)}</b></div>
        <div class="k-kpi">Đã duyệt hôm nay<b id="approvedTodayCount">${state.approvedToday}</b></div>
      </section>
      <h2 class="h5 mt-3">📋 Danh sách chờ duyệt</h2>
      <div id="reviewQueue">${list()}</div>`,
)
whenOpened(['review'], loadReviewQueue)
publish({ loadReviewQueue, approveCheckin, rejectCheckin })
/**
 * Merges the key into the shared interface, so that `changed` and `onChanged` accept 'checkins'
 * with no payload.
 */
declare module '#utils/news' {
  interface News {
    /** Check-ins were approved or deleted. */
    checkins: void
  }
}
