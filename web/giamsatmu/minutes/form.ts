// The minutes as a form: where they are about, how they stand, and their blocks on a sheet that can be printed.
import { button } from '#components/button'
import './minutes.css'
import { drawLater } from '#components/tables/behind'
import { selectField } from '#components/fields/select-field'
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { takenBackNote } from '#components/forms/field-form'
import { failure, redraw, skeleton } from '#components/screens'
import { pointLabel } from '#utils/map/reception-points'
import { dates, doiName, toNameHT } from '#giamsatmu/page'
import { teamsByName } from '#giamsatmu/who-was-where'
import { showDay, today } from '#utils/dates'
import { me } from '#utils/me'
import { unaccented } from '#utils/text'
import { BB_KHOI, BB_TO_GS, COMMENT_FIELD, PRINTED_HEAD, PRODUCTION } from './core/blocks'
import { bbDanhSachKy, bbLaToTruong, bbTenVai, bbTrangThai, type Minutes } from './core/rights'
import { showStamp } from './core/values'
import { blockFields } from './fields'
import { productionTables } from './production-table'
import {
  bbLoad,
  bbMoi,
  choosePlace,
  currentMinutes,
  entryHere,
  form,
  isTyped,
  mayEditField,
  mayFill,
  placeChosen,
  pointChoices,
  typedSince,
  storedBlock,
} from './minutes'
import type { MinutesEntry } from './minutes-entry'
import { bbGiao } from './people'
import { bbSave, bbSaveBlock } from './saving'
import { bbKhoiKy } from './signing-table'
import { bbThanhTrangThai } from './states'
import { refusedHere } from './refused'

// ---- day, group, team, point

/** The choice of points follows the team by itself. */
export function bbFillTo() {
  // After a change of team the old point is usually not among the new team's choices, and keeping
  // it would pair a team with a point of another. A point that is still offered stays chosen.
  if (!pointChoices(form.team, dates.bbNgay).some(({ value }) => value === form.point)) form.point = ''
  // Needed even when the point stays, because the choices themselves depend on the team.
  redraw()
}

/**
 * The choices go through choosePlace and are not written to the form here. A new team clears the
 * point in the same call, so the two never change separately. When a new day is not accepted, the
 * date input still shows what was picked and is set back by hand to the day in force. An emptied
 * date counts as today.
 */
function placeBar() {
  const offered = pointChoices(form.team, dates.bbNgay, form.point)
  // The empty choice also explains why nothing can be picked: no team yet, or a team without
  // points.
  const first = !form.team
    ? '— Chọn đội trước —'
    : offered.length
      ? '— Chọn điểm tiếp nhận —'
      : '(đội này chưa có điểm tiếp nhận)'
  // A new record is offered only while a stored one is open, and only to an account that may
  // write.
  return html`<div class="k-bar align-items-end no-print">
    <div>
      <label class="form-label" for="bbNgay">Ngày giám sát</label>
      ${dateField({
        id: 'bbNgay',
        value: dates.bbNgay,
        max: today(),
        async change(day) {
          if (await choosePlace({ day: day || today() })) return
          ;(document.getElementById('bbNgay') as HTMLInputElement).value = dates.bbNgay
        },
      })}
    </div>
    ${selectField(
      'bbToGS',
      'Tổ giám sát',
      choices(
        BB_TO_GS.map(({ id, ten }) => ({ value: id, label: ten })),
        form.group,
        '— Chọn tổ giám sát —',
      ),
      (group) => choosePlace({ group }),
    )}
    ${selectField(
      'bbDoi',
      'Đội sản xuất',
      choices(
        teamsByName(dates.bbNgay).map(({ idphongban, ten_doi }) => ({ value: idphongban, label: ten_doi })),
        form.team,
        '— Chọn đội —',
      ),
      (team) => choosePlace({ team, point: '' }),
    )}
    ${selectField('bbDiem', 'Điểm tiếp nhận', choices(form.team ? offered : [], form.point, first), (point) =>
      choosePlace({ point }),
    )}
    ${form.id && me.writes ? button('➕ Biên bản mới', bbMoi, { look: 'btn btn-outline-secondary k-push' }) : nothing}
  </div>`
}

// ---- the sheet

/** Whose block it is; '' for the leader's, also when its member has left the group. */
const enteredBy = (block: string) =>
  (currentMinutes().thanhVien ?? []).find(({ uid }) => uid === currentMinutes().phanCong?.[block])?.ten ?? ''

/** The heading line of a block: who enters it, who has, and the buttons for it. */
export function blockHeading(block: string) {
  // A block that BB_KHOI does not know is headed by its own key and counts as optional.
  const [label, required] = BB_KHOI[block] ?? [block, false]
  // Taken from the stored block, not from what is being typed, so the tag tells what was last
  // saved and by whom.
  const { _luc, _ten, _boi } = storedBlock(block)
  const member = enteredBy(block)
  // The comment field is the one with the widest right: somebody from the production side may
  // write only that in a draft, and still needs the button to save it.
  const saves = mayEditField(block, COMMENT_FIELD)
  // The leader may still edit while signatures are awaited, but hands out blocks only in a draft.
  // Before the first save there is no data, which counts as a draft led by whoever fills it in.
  const isLeader = mayFill() && bbLaToTruong(form.data, me.id) && bbTrangThai(form.data) === 'nhap'
  // The fallback to {} is needed because `in` throws on undefined, which is what comes back when
  // no entry is waiting here.
  const waits = block in ((entryHere()?.data as MinutesEntry | undefined)?.blocks ?? {})
  // A waiting entry outranks the stored state: a block that was saved earlier and changed since
  // shows as waiting, not as entered.
  return html`<div class="d-flex flex-wrap align-items-center gap-2 mb-2">
    <h3 class="h6 m-0">${label}${required ? ' (*)' : ' (nếu có)'}</h3>
    <span class="no-print d-flex flex-wrap align-items-center gap-2 ms-auto">
      ${member ? html`<span class="k-st info text-wrap">Giao: ${member}</span>` : nothing}
      ${
        waits
          ? html`<span class="k-st warn text-wrap">Chờ gửi · ${showStamp(_luc)}</span>`
          : _luc
            ? html`<span class="k-st ok text-wrap">Đã nhập · ${_ten || _boi} · ${showStamp(_luc)}</span>`
            : html`<span class="k-st">Chưa nhập</span>`
      }
      ${
        saves
          ? busyButton('💾 Lưu mục', () => bbSaveBlock(block), { look: 'btn btn-sm btn-outline-primary' })
          : html`<span class="k-st">Chỉ đọc</span>`
      }
      ${isLeader ? button('👤 Giao', () => bbGiao(block), { look: 'btn btn-sm btn-outline-secondary' }) : nothing}
    </span>
  </div>`
}

/** Many names begin with what they name. */
const named = (kind: string, name: string) =>
  unaccented(name).startsWith(unaccented(kind))
    ? html`<strong>${name}</strong>`
    : html`${kind} <strong>${name || '…'}</strong>`

/**
 * Names stored in the record come first, and the present lists only fill in where the record has
 * none yet.
 */
function head() {
  // Names as they were: teams and points get others, which what is signed does not.
  const { maBienBan, soBienBan, toGiamSatTen, doiTen, toTen } = form.data ?? {}
  // Already sorted by role, the leader first. Somebody who is listed in two roles appears twice,
  // once with each.
  const rows = bbDanhSachKy(currentMinutes() as Minutes)
  // The stored name wins over the present one of the chosen group; '' makes the sentence below say
  // that no group is chosen.
  const group = toGiamSatTen ?? BB_TO_GS.find(({ id }) => id === form.group)?.ten ?? ''
  // Stays '' while no point is chosen, which named() prints as "…". The sentence uses only what
  // stands before the first underscore: "A_B" is printed as "A".
  const point = toTen ? pointLabel(toTen) : form.point && toNameHT(form.point)
  // The number line appears once the record has its code, and shows the first that is filled of
  // the form's number, the stored number and the code.
  return html`<div class="text-center mb-3">
      <div class="fw-bold">${PRINTED_HEAD.company}</div>
      <h2 class="h4 fw-bold mt-3 mb-1">${PRINTED_HEAD.title}</h2>
      ${maBienBan ? html`<div id="bbMa">Số: ${form.number || soBienBan || maBienBan}</div>` : nothing}
    </div>
    <p class="mb-1">
      Ngày ${showDay(dates.bbNgay)}, <strong>${group || '(chưa chọn tổ giám sát)'}</strong> giám sát việc khai thác và
      thu mủ tại ${named('điểm tiếp nhận', point.split('_')[0]!)},
      ${named('đội', doiTen || (form.team && (doiName[form.team] || form.team)))}.
    </p>
    ${
      rows.length
        ? html`<p class="mb-1">
            Thành phần: ${rows.map(({ ten, vai }) => `${ten} (${bbTenVai(vai).toLowerCase()})`).join('; ')}.
          </p>`
        : nothing
    }`
}

/** The sheet with all blocks. */
const sheet = () =>
  html`<article class="card" id="bbSheet">
    ${head()}
    ${Object.keys(BB_KHOI).map(
      (block) =>
        html`<section class="bb-block" id="bbKhoi_${block}">
          ${drawLater(
            () => [blockHeading(block), block === PRODUCTION ? productionTables() : nothing, blockFields(block)],
            !!form.id, // what is stored is whole at any moment: its picture may be signed
          )}
        </section>`,
    )}
    ${bbKhoiKy()}
  </article>`

export const bbRender = redraw

/**
 * The skeleton stands only for a first reading: when data are already there, a new reading leaves
 * the sheet in place. The save bar appears for new minutes, or when at least one block can still
 * be edited, if only for its comment; with everything locked it would have nothing to save. Its
 * text puts unsaved blocks before a missing place.
 */
export const minutesForm = () =>
  html`${placeBar()}
  ${form.error ? failure('Chưa tra được biên bản của ngày và điểm này.', form.error, () => void bbLoad()) : nothing}
  ${takenBackNote(typedSince)} ${bbThanhTrangThai()} ${refusedHere()}
  ${form.loading && !form.data ? skeleton() : sheet()}
  ${
    mayFill() && (!form.id || Object.keys(BB_KHOI).some((block) => mayEditField(block, COMMENT_FIELD)))
      ? html`<div class="k-save no-print">
          <span
            >${isTyped() ? 'Có mục chưa lưu.' : placeChosen() ? '' : 'Chọn tổ giám sát, đội và điểm tiếp nhận để lưu.'}</span
          >
          ${busyButton('💾 Lưu tất cả', bbSave, { id: 'bbLuu' })}
        </div>`
      : nothing
  }`
