// What was decided, or counted at once by face, on one day: whoever decides may take a check-in back, or approve it after all.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { dateField } from '#components/fields/date-field'
import { askReason } from '#components/dialog'
import { personalPhoto } from '#diemdanh/personal-photo'
import { failure, redraw, skeleton } from '#components/screens'
import { searchField } from '#components/fields/search-field'
import { readerOf } from '#components/tables/reading'
import { isAuditor, addCard, mayDecide, ofMyPeople, whenOpened, isManager } from '#diemdanh/page'
import { type Checkin, CHECKINS, type CheckinState, type Lookalike } from '#records/checkins'
import { instantOf, showDayTime, today } from '#utils/dates'
import { answered, collection, db, getDocs, query, where } from '#utils/db'
import { changed, onChanged } from '#utils/news'
import { keepPresent } from '#utils/page/present'
import { unaccented } from '#utils/text'
import { byAnother, decideCheckin, isMine, personsOf } from './review'

/** Rows that are drawn; a name or a code brings the others. */
const MAX_SHOWN = 30
/**
 * The document's own id joins the stored fields, because every decision is written back through
 * it.
 */
type Row = Checkin & { id: string }
/**
 * All that the card shows comes from here. While `rows` is undefined the list draws a skeleton,
 * and an empty array means that the day was read and held nothing.
 */
const state = {
  open: false,
  day: '',
  words: '',
  loading: false,
  problem: '',
  rows: undefined as Row[] | undefined,
}

const read = readerOf(state)
/**
 * Toggling, picking a day, news of check-ins and opening the page all end here, so the guard
 * stands inside: a closed card and a viewer who is no manager cost no read.
 */
async function load() {
  if (!state.open || !isManager()) return
  // The first read stores today in the state, so the field and later reads go on with the same
  // day.
  const day = (state.day ||= today())
  await read(async () => {
    // Only the day is asked for here. Waiting check-ins come along and are dropped below, so just
    // the two decided states reach `rows`.
    const found = await getDocs(query(collection(db, CHECKINS), ...ofMyPeople(), where('checkinDate', '==', day)))
    // A check-in without a readable time counts as 0 and therefore ends up last, since the latest
    // come first.
    const time = ({ checkinTime }: Row) => instantOf(checkinTime)?.getTime() ?? 0
    const rows = answered(found)
      .docs.map((one) => ({ ...(one.data() as Checkin), id: one.id }))
      .filter(({ adminVerifiedStatus }) => adminVerifiedStatus === 'APPROVED' || adminVerifiedStatus === 'REJECTED')
      .sort((a, b) => time(b) - time(a))
    return { rows }
  })
}

/**
 * `from` is the state that the row showed. decideCheckin compares it with the stored one, so a
 * decision made meanwhile by somebody else is not overwritten. `person` is given only when
 * approving again.
 */
async function change({ id, employeeName }: Row, from: CheckinState, person?: Lookalike) {
  // The new state is the opposite of the old one: APPROVED becomes REJECTED, and REJECTED becomes
  // APPROVED.
  const [title, adminVerifiedStatus] =
    from === 'APPROVED' ? (['Thu hồi điểm danh', 'REJECTED'] as const) : (['Duyệt lại điểm danh', 'APPROVED'] as const)
  let verifyNote: string | null = ''
  // Only `false`, a failed write, asks again. `true` and `undefined` both leave the loop. An empty
  // or cancelled reason returns before anything is written, so no decision is turned round without
  // a note.
  do {
    verifyNote = await askReason(`${title}: ${person?.name || employeeName || 'Chưa rõ người'}`, { value: verifyNote })
    if (!verifyNote) return
  } while ((await decideCheckin(id, { adminVerifiedStatus, verifyNote, person }, from)) === false) // what was typed comes back
  // Also told when somebody else was first, because the row on the screen is out of date then too.
  // This card listens to the same news and reads the day again.
  changed('checkins')
}

/** Hours after which somebody may ask where it had been. */
const LATE_HOURS = 3
/**
 * Compares when the check-in was taken with when it was stored. Taken at 08:00 and stored at 11:00
 * is exactly three hours and not late; one minute more is. If either time is missing, nothing is
 * claimed.
 */
function arrivedLate({ checkinTime, createdAt }: Checkin) {
  const [taken, sent] = [instantOf(checkinTime), instantOf(createdAt)]
  return !!taken && !!sent && +sent - +taken > LATE_HOURS * 3_600_000
}

/**
 * The button for this stands only on rejected rows, hence the fixed 'REJECTED'. Choosing nobody
 * changes nothing.
 */
async function nameAnother(row: Row) {
  const { choosePerson } = await import('#diemdanh/checkin/choose-person')
  const person = await choosePerson(row)
  if (person) await change(row, 'REJECTED', person)
}

/**
 * An approved row offers only taking back. A rejected one offers a button for each person who has
 * an id, so an unknown person leaves just the choice of somebody else. What byAnother returns, if
 * anything, takes the place of all of these.
 */
const entry = (row: Row) => {
  const { employeeName, employeeCode, checkinTime, adminVerifiedStatus: from = 'APPROVED', verifyNote } = row
  const persons = personsOf(row)
  return html`<li class="list-group-item">
    <div class="d-flex gap-2">
      <span class="flex-fill">
        <b>${employeeName || 'Chưa rõ người'}</b><br />
        ${employeeCode || '--'} • ${checkinTime ? showDayTime(checkinTime) : '--'}
        ${row.teamLeaderName ? html`• ${row.teamLeaderName}` : nothing}
        ${arrivedLate(row) ? html`<br />Máy gửi lên lúc ${showDayTime(row.createdAt)}` : nothing}
        ${verifyNote ? html`<br />Lý do: ${verifyNote}` : nothing}
      </span>
      <span class=${from === 'APPROVED' ? 'k-st ok align-self-start' : 'k-st bad align-self-start'}>
        ${from === 'REJECTED' ? 'Không tính' : row.verifiedBy ? 'Đã duyệt' : 'Được tính'}
      </span>
    </div>
    ${
      row.evidencePhotoUrl
        ? html`<img
            class="rounded mt-2"
            style="max-height:8rem;max-width:100%"
            src=${personalPhoto(row.evidencePhotoUrl)}
            alt="Ảnh chụp"
            loading="lazy"
          />`
        : nothing
    }
    ${
      isAuditor() || !mayDecide() || isMine(row)
        ? nothing
        : html`<div class="d-flex flex-wrap gap-2 mt-2">
            ${
              from === 'APPROVED'
                ? button('↩ Thu hồi', () => change(row, from))
                : byAnother(row) ||
                  html`${persons.map(
                    (one) =>
                      one.id &&
                      button(persons.length > 1 ? `✓ Duyệt lại: ${one.name}` : '✓ Duyệt lại', () =>
                        change(row, from, one),
                      ),
                  )}
                  ${button('👤 Là người khác', () => nameAnother(row))}`
            }
          </div>`
    }
  </li>`
}

function list() {
  // A problem goes before the rows, so after a failed read the retry is shown and not an older
  // list.
  const { rows, problem, words } = state
  if (problem) return failure('Chưa tải được các lượt của ngày này.', problem, () => void load())
  if (!rows) return skeleton()
  // The search runs over the whole day before the list is cut, so it also finds rows beyond the
  // first 30. Both sides lose their accents first, so a name typed without them still matches.
  const found = rows.filter(({ employeeName, employeeCode }) =>
    unaccented(`${employeeName ?? ''} ${employeeCode ?? ''}`).includes(unaccented(words)),
  )
  if (!found.length) return html`<p class="mt-3">Không có lượt nào.</p>`
  // With 42 rows found, 30 are drawn and the line below speaks of 12 more.
  return html`<ul class="list-group mt-3">
      ${found.slice(0, MAX_SHOWN).map(entry)}
    </ul>
    ${found.length > MAX_SHOWN ? html`<p class="mt-2">… và ${found.length - MAX_SHOWN} lượt nữa: tìm theo tên hoặc mã.</p>` : nothing}`
}

// The browser fires `toggle` also when a redraw sets `open`, so an event that matches the state is
// ignored and causes no second read. A new day clears `rows` before the redraw: otherwise the old
// day's check-ins would stand under the new date until the answer comes.
addCard('review', 20, 'decidedCard', () =>
  isManager()
    ? html`<details
        class="card mt-3"
        ?open=${state.open}
        @toggle=${(event: Event) => {
          const now = (event.target as HTMLDetailsElement).open
          if (now === state.open) return
          state.open = now
          void load()
        }}
      >
        <summary class="card-body">
          ${isAuditor() ? 'Lượt đã duyệt hoặc đã từ chối' : '↩ Sửa lượt đã duyệt hoặc đã từ chối'}
        </summary>
        <div class="card-body pt-0">
          <label class="form-label" for="decidedDay">Ngày</label>
          ${dateField({
            id: 'decidedDay',
            value: state.day || today(),
            past: true,
            change(day) {
              Object.assign(state, { day, rows: undefined })
              redraw()
              void load()
            },
          })}
          <div class="mt-2">
            ${searchField('decidedSearch', 'Tên hoặc mã NV', state.words, (text) => (state.words = text))}
          </div>
          ${state.open ? list() : nothing}
        </div>
      </details>`
    : nothing,
)
// Decisions made in this card and approvals in the queue both arrive here, so a check-in approved
// there turns up in this list.
onChanged('checkins', load)
whenOpened(['review'], load) // somebody else may have been checked in meanwhile, by mistake
keepPresent(state, 'day', today, { read: load })
