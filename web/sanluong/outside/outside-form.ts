// The dialog of one outside garden: its codes, its lots, who taps it; and the switch that stops or resumes it.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { openDialog, showConfirm, type Dialog } from '#components/dialog'
import { nameOfPerson } from '#records/personnel'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { drawNow, redraw, typed } from '#components/screens'
import { showToast } from '#components/toast'
import { unlessTyped } from '#components/fields/unless-typed'
import type { Lot } from '#records/lots'
import { OUTSIDE_GARDENS, type OutsideGarden } from '#records/outside-gardens'
import {
  certificateOf,
  furtherCodes,
  gardenProblem,
  HELD_UNTIL,
  gardenHolding,
  isInUse,
  pastedLots,
  standardCode,
  type RegisteredGarden,
} from '#sanluong/outside/core/outside-codes'
import { DOIS, LOS, TOS } from '#sanluong/page'
import { showDay, thisMoment, today } from '#utils/dates'
import { db, doc, runTransaction } from '#utils/db'
import { round, showNumber } from '#utils/numbers'
import { pointLabel } from '#utils/map/reception-points'
import { byText, unaccented } from '#utils/text'
import { pointName } from '#sanluong/core/names'
import { gardenByCode, mayAddGarden, mayEditGardensOf, loadRegister, gardenRegister } from './outside-state'

/**
 * State of the one open dialog, shared by the functions below and refilled by moSua at each
 * opening. Only choices and ticks live here; the text fields stay in the page and are read with
 * typed() when they are needed.
 */
const form = {
  dialog: undefined as Dialog | undefined,
  /** What was saved of the garden; undefined for a new one. */
  garden: undefined as RegisteredGarden | undefined,
  team: '',
  point: '',
  chungChi: '100P' as OutsideGarden['chungChi'],
  ticked: new Set<string>(),
  pasted: '',
}

/**
 * The point comes before the name in the key, so that the lots of one point stand together;
 * drawLotChoice takes the order of its headings from this.
 */
const inNameOrder = byText<Lot>((lot) => `${lot.idbophan ?? ''}\n${lot.ten_lo || lot.idvc_danhmuc_lo}`)
/**
 * Without a chosen team there are no lots, not even those whose own team is empty. The filter
 * makes a new array, so sorting leaves LOS as it was.
 */
const teamLots = () => LOS.filter(({ idphongban }) => form.team && idphongban === form.team).sort(inNameOrder)
/**
 * Codes in form.ticked that the catalogue no longer has under this team are left out here, and so
 * out of the count and the area too.
 */
const tickedLots = () => teamLots().filter(({ idvc_danhmuc_lo: lot }) => form.ticked.has(lot))
/**
 * Hectares; a lot without an area counts as 0. Rounding to 4 decimals removes the noise of adding
 * fractions, as in 0.1 + 0.2.
 */
const areaOf = (lots: readonly Lot[]) =>
  round(
    lots.reduce((sum, { dienTich }) => sum + Number(dienTich ?? 0), 0),
    4,
  )

/**
 * Opens the form for a saved garden, or for a new one when the code is null. An unknown code or a
 * person without the right gets undefined, and the state of the form is left untouched.
 */
export function moSua(code: string | null): Dialog | undefined {
  const garden = code === null ? undefined : gardenByCode(code)
  if (code !== null && !garden) return undefined
  if (garden ? !mayEditGardensOf(garden.idphongban) : !mayAddGarden()) return undefined
  const offered = teams()
  // The set is a copy, so ticking does not alter the register's own list, and it is empty for a
  // new garden. The team is filled in beforehand only if the person has exactly one to choose
  // from.
  Object.assign(form, {
    garden,
    team: garden?.idphongban ?? (offered.length === 1 ? offered[0]!.value : ''),
    point: garden?.idbophan ?? '',
    chungChi: garden?.chungChi ?? '100P',
    ticked: new Set(garden?.lo),
    pasted: '',
  })
  form.dialog = openDialog({
    id: 'vnOv',
    title: garden ? `✎ Vườn ngoài ${garden.ma}` : '➕ Thêm vườn ngoài',
    size: 'lg',
    body,
    // A garden that has not been saved yet has no status to switch.
    buttons: () =>
      garden
        ? busyButton(isInUse(garden) ? '⏸ Ngừng dùng' : '▶ Dùng lại', () => doiTrangThai(), {
            look: 'btn btn-outline-secondary',
            busy: 'Đang lưu…',
          })
        : nothing,
    save: { id: 'vnLuu', label: '💾 Lưu vườn ngoài', busy: 'Đang lưu…', run: saveOutsideGarden },
  })
  return form.dialog
}

// ---- the form

/** Teams that the person may edit. */
const teams = () =>
  DOIS.filter(({ idphongban }) => mayEditGardensOf(idphongban))
    .map(({ idphongban, ten_doi }) => ({ value: idphongban, label: ten_doi || idphongban }))
    .sort(byText(({ label }) => label))

/** Another team: its points, and none of the former team's lots. */
export function changeGardenTeam(team: string) {
  // The team has to be set before teamLots() is called, since that reads it from the form.
  form.team = team
  form.point = ''
  form.pasted = ''
  const own = new Set(teamLots().map((lot) => lot.idvc_danhmuc_lo))
  // A ticked lot survives only if the catalogue lists it under the new team.
  form.ticked = new Set([...form.ticked].filter((lot) => own.has(lot)))
  redraw()
}

export function tickLot(lot: string, on: boolean) {
  if (on) form.ticked.add(lot)
  else form.ticked.delete(lot)
  redraw()
}

export function pickPastedLots() {
  if (!form.team) form.pasted = 'Chọn đội trước.'
  else {
    // Only lots of the chosen team are searched, so a name that belongs to another team is
    // reported as missing.
    const { found, missing, double } = pastedLots(typed('vnDan'), teamLots())
    // Lots ticked before are not counted again: pasting 12.1 and 12.2 with 12.1 already ticked
    // reports 1 lot added.
    const fresh = [...found].filter((lot) => !form.ticked.has(lot))
    for (const lot of fresh) form.ticked.add(lot)
    // These ticks come from no checkbox event, so the dialog is told of the change here.
    if (fresh.length && form.dialog) form.dialog.changed = true
    form.pasted = [
      `Tick thêm ${fresh.length} lô.`,
      missing.length && `Không thấy trong đội: ${missing.join(', ')}`,
      double.length && `Tên trùng nhiều lô (đã tick hết, bỏ bớt nếu sai): ${double.join(', ')}`,
    ]
      .filter(Boolean)
      .join(' ')
  }
  redraw()
}

function lotRow(lot: Lot) {
  const { idvc_danhmuc_lo: id, ten_lo, dienTich, loaiVuon } = lot
  // A new garden passes '' as its own code, so any garden in use can be the holder. Until the
  // register is loaded no holder is shown. The badge only warns: the box can still be ticked, and
  // gardenProblem refuses the lot on saving.
  const holder = gardenHolding(id, form.garden?.ma ?? '', gardenRegister.gardens ?? [])
  // live() compares with the box as it stands in the page, not with the value drawn last, so a box
  // that was clicked still comes to agree with form.ticked.
  return html`<label class="form-check m-0">
    <input
      class="form-check-input"
      type="checkbox"
      .checked=${live(form.ticked.has(id))}
      @change=${({ target }: Event) => tickLot(id, (target as HTMLInputElement).checked)}
    />
    <span class="form-check-label"
      ><strong>${ten_lo || id}</strong>
      <small class="text-secondary">${showNumber(dienTich ?? 0)} ha · ${certificateOf(lot) || '?'}</small>
      ${loaiVuon === 'TL' ? html`<span class="badge text-bg-secondary">TL</span>` : nothing}
      ${
        holder
          ? html`<span class="badge text-bg-danger" title="Lô đang thuộc vườn ${holder}">đã thuộc ${holder}</span>`
          : nothing
      }</span
    >
  </label>`
}

export function drawLotChoice() {
  if (!form.team) return html`<p class="m-0 text-secondary">Chọn đội trước để hiện các lô của đội.</p>`
  const lots = teamLots()
  if (!lots.length)
    return html`<p class="m-0 text-secondary">
      Đội này chưa có lô nào trong danh mục lô — khai lô ở tab Danh mục lô trước.
    </p>`
  const search = typed('vnLoTim')
  const wanted = search.toLowerCase()
  // Ticked lots stay in the list whatever is searched for, so that they can be seen and unticked.
  const shown = lots.filter(
    ({ idvc_danhmuc_lo: id, ten_lo }) => form.ticked.has(id) || (ten_lo || id).toLowerCase().includes(wanted),
  )
  if (!shown.length) return html`<p class="m-0 text-secondary">Không có lô khớp "${search}".</p>`
  // Taken from the lots shown, so a point without a match gets no heading. Lots without a point
  // share the group ''.
  const points = [...new Set(shown.map(({ idbophan }) => idbophan ?? ''))]
  return points.map(
    (point) =>
      html`<fieldset class="mb-2">
        <legend class="fs-6 fw-semibold mb-1">${pointName(point) || '(chưa gán điểm tiếp nhận)'}</legend>
        <div class="row row-cols-1 row-cols-sm-2 g-1">
          ${repeat(
            shown.filter(({ idbophan }) => (idbophan ?? '') === point),
            (lot) => lot.idvc_danhmuc_lo,
            (lot) => html`<div class="col">${lotRow(lot)}</div>`,
          )}
        </div>
      </fieldset>`,
  )
}

interface Field {
  id: string
  label: string
  value?: string
  required?: boolean
  hint?: string
  type?: string
}
const field = ({ id, label, value, required, hint, type = 'text' }: Field) =>
  html`<div class="col">
    <label class=${required ? 'form-label k-req' : 'form-label'} for=${id}>${label}</label>
    <input class="form-control" type=${type} id=${id} autocomplete="off" .value=${unlessTyped(value)} />
    ${hint ? html`<div class="form-text">${hint}</div>` : nothing}
  </div>`

function body() {
  const { garden, team, point, chungChi } = form
  const lots = tickedLots()
  // Empty until a team is chosen.
  const points = TOS.filter(({ idphongban }) => team && idphongban === team)
    .map(({ idbophan, ten_to }) => ({ value: idbophan, label: pointLabel(ten_to) || idbophan }))
    .sort(byText(({ label }) => label))
  const select = (event: Event) => (event.target as HTMLSelectElement).value
  // The code can be typed only for a new garden: it is the id of the stored document, so another
  // code would be another garden.
  return html`<div class="row row-cols-1 row-cols-md-2 g-3">
      ${
        garden
          ? html`<div class="col">
              <span class="form-label d-block">Mã vườn</span><strong class="fs-5">${garden.ma}</strong>
              <div class="form-text">Mã đã khai thì không đổi được.</div>
            </div>`
          : field({ id: 'vnMa', label: 'Mã vườn', required: true, hint: 'Trùng đuôi số xe WEX: TLL trong 1-9A-2-TLL.' })
      }
      ${field({ id: 'vnTen', label: 'Tên vườn', value: garden?.ten, required: true })}
      <div class="col">
        <label class="form-label k-req" for="vnDoi">Đội</label>
        <select class="form-select" id="vnDoi" @change=${(event: Event) => changeGardenTeam(select(event))}>
          ${choices(teams(), team, '— chọn đội —')}
        </select>
      </div>
      <div class="col">
        <label class="form-label k-req" for="vnTo">Điểm tiếp nhận</label>
        <select
          class="form-select"
          id="vnTo"
          @change=${(event: Event) => {
            form.point = select(event)
            redraw()
          }}
        >
          ${choices(points, point, '— chọn điểm tiếp nhận —')}
        </select>
      </div>
    </div>
    <section class="border rounded p-2 my-3" aria-label="Lô của vườn">
      <div class="k-bar mb-2">
        <div class="flex-fill">
          <label class="form-label k-req" for="vnLoTim">Lô của vườn</label>
          <input class="form-control" type="search" id="vnLoTim" placeholder="🔍 Tên lô" @input=${redraw} />
        </div>
        <span class="pb-2" role="status"
          >Đã tick <strong>${lots.length}</strong> lô · ${showNumber(areaOf(lots))} ha</span
        >
      </div>
      <div id="vnLo" style="max-height:16rem;overflow:auto">${drawLotChoice()}</div>
      <div class="k-bar mt-2">
        <div class="flex-fill">
          <label class="form-label" for="vnDan">Dán danh sách tên lô</label>
          <textarea class="form-control" id="vnDan" rows="2" placeholder="12.1, 12.2, lô 13"></textarea>
        </div>
        <button type="button" class="btn btn-outline-secondary" @click=${pickPastedLots}>Tick các lô này</button>
      </div>
      <div class="form-text" id="vnDanKq" role="status">${form.pasted}</div>
    </section>
    <div class="row row-cols-1 row-cols-md-2 g-3">
      <div class="col">
        <label class="form-label" for="vnCC">Chứng chỉ</label>
        <select
          class="form-select"
          id="vnCC"
          @change=${(event: Event) => {
            form.chungChi = select(event) as OutsideGarden['chungChi']
            redraw()
          }}
        >
          ${choices(['100P', 'CS'], chungChi)}
        </select>
      </div>
      ${field({
        id: 'vnWex',
        label: 'Mã WEX khác',
        value: garden?.maWexKhac?.join(', '),
        hint: 'Các đuôi khác mà WEX có thể ghi, cách nhau bằng dấu phẩy.',
      })}
      ${field({ id: 'vnNguoi', label: 'Người nhận khoán', value: garden?.nguoiNhanKhoan })}
      ${field({ id: 'vnDT', label: 'Điện thoại', value: garden?.dienThoai, type: 'tel' })}
      ${field({ id: 'vnGhiChu', label: 'Ghi chú', value: garden?.ghiChu })}
    </div>`
}

// ---- saving

function stamps() {
  const user = me.record
  return {
    updatedAt: thisMoment().toISOString(),
    updatedBy: user?.uid ?? user?.id ?? '',
    updatedByName: nameOfPerson(user),
  }
}

/** The lots that the garden has by now, but for those that were ticked or unticked in this form. */
const isOfGarden =
  (shown: RegisteredGarden, now: RegisteredGarden) =>
  ({ idvc_danhmuc_lo: lot }: Lot) => {
    // A lot whose tick is as the form first showed it follows the garden as it is by now; a
    // changed tick wins. Shown A, B and by now A, B, D: if this person unticks B and ticks C, the
    // result is A, C, D.
    const ticked = form.ticked.has(lot)
    return ticked === shown.lo.includes(lot) ? now.lo.includes(lot) : ticked
  }

/**
 * A month is paid after its end, by the garden's code: without a word all of it would go to the new contractor. Undefined:
 * somebody wants to look at the form again.
 */
const isHandedOn = (former: string, next: string) =>
  new Promise<boolean | undefined>((answer) => {
    // Stays undefined when the dialog is closed without either answer, which tells the caller to
    // stop saving.
    let handedOn: boolean | undefined
    const text = `Ghi chú của vườn sẽ ghi ${former} nhận khoán đến hôm nay, để trả đúng tiền những ngày trước. Nếu đổi từ ngày khác, sửa lại trong ghi chú.`
    // The answer is set before closing, because the closed callback passes on whatever it holds at
    // that moment.
    const onlyRenamed = (dialog: Dialog) => {
      handedOn = false
      dialog.close()
    }
    openDialog({
      title: next ? `${next} nhận khoán thay ${former}?` : `${former} thôi nhận khoán?`,
      guard: false,
      body: () => text,
      cancel: 'Xem lại',
      buttons: (dialog) => button('Không, chỉ sửa tên', () => onlyRenamed(dialog)),
      save: {
        label: 'Đúng, đổi người',
        run() {
          handedOn = true
        },
      },
      // The one place where the promise is settled, so each way of closing the dialog gives the
      // caller an answer.
      closed: () => answer(handedOn),
    })
  })

/**
 * Loads the register anew, merges this person's changes into the garden as it is by now, checks
 * the result, asks about a change of contractor and writes in a transaction. Returns false with
 * the reason in dialog.problem when refused, and undefined once saved.
 */
export async function saveOutsideGarden(dialog: Dialog) {
  const refuse = (problem: string) => {
    dialog.problem = problem
    return false
  }
  const { garden, team: idphongban } = form
  // A saved garden keeps its code; a typed one is brought to its stored form first, such as "vđ4"
  // to "VĐ4".
  const code = garden?.ma ?? standardCode(typed('vnMa'))
  let lots = tickedLots()
  try {
    // Somebody else may have taken a lot or the code meanwhile, or changed this garden.
    const gardens = await loadRegister()
    // Has to come after loadRegister(). From here on garden is what the form showed and now is
    // what the register holds; now is undefined for a new garden.
    const now = garden && gardenByCode(code)
    // The lots are merged within one team, so a garden that has moved to another team meanwhile
    // cannot be merged with this form.
    if (now && now.idphongban !== garden.idphongban)
      return refuse('Người khác vừa chuyển vườn này sang đội khác — đóng và mở lại để sửa.')
    // Only with the team unchanged. After a change of team the ticks in the form are taken as they
    // stand.
    if (now && idphongban === garden.idphongban) lots = teamLots().filter(isOfGarden(garden, now))
    const isKnown = (code: string) => LOS.some(({ idvc_danhmuc_lo }) => idvc_danhmuc_lo === code)
    // True when no lot is left to save and the catalogue knows none of the garden's saved lots.
    // The record then keeps its old lots and area, and gardenProblem does not ask for a tick.
    const lotsGone = !lots.length && !!now && !now.lo.some(isKnown)
    /** What this person has left as the form showed it stays as it is by now. */
    const own = <Name extends 'ten' | 'idbophan' | 'chungChi' | 'nguoiNhanKhoan' | 'dienThoai' | 'ghiChu'>(
      name: Name,
      value: OutsideGarden[Name],
    ) => (now && value === (garden[name] ?? '') ? (now[name] ?? value) : value)
    const codes = furtherCodes(typed('vnWex'), code)
    // Fields passed through own() take the current value if this person left them alone: shown
    // "A", by now "B", still "A" in the form saves "B", while a typed "C" saves "C". The further
    // codes are compared as joined text, so a new order counts as a change.
    const record = {
      ma: code,
      ten: own('ten', typed('vnTen')),
      idphongban,
      idbophan: own('idbophan', form.point),
      // What it delivered came from them.
      lo: lotsGone ? now.lo : lots.map((lot) => lot.idvc_danhmuc_lo),
      dienTich: lotsGone ? now.dienTich : areaOf(lots),
      chungChi: own('chungChi', form.chungChi),
      nguoiNhanKhoan: own('nguoiNhanKhoan', typed('vnNguoi')),
      dienThoai: own('dienThoai', typed('vnDT')),
      maWexKhac: now && codes.join() === garden.maWexKhac.join() ? now.maWexKhac : codes,
      ghiChu: own('ghiChu', typed('vnGhiChu')),
    }
    // The status comes from the register as just loaded: for a stopped garden, lots that another
    // garden holds are no obstacle.
    const problem = gardenProblem(
      { ...record, active: now?.active, isNew: !garden, lots, lotsGone },
      gardens,
      mayEditGardensOf,
    )
    if (problem) return refuse(problem)
    const former = now?.nguoiNhanKhoan
    // Compared without accents, so that correcting only the accents of a name asks nothing.
    // Emptying the field does ask, since the former contractor then stops.
    if (former && unaccented(former) !== unaccented(record.nguoiNhanKhoan)) {
      const handedOn = await isHandedOn(former, record.nguoiNhanKhoan)
      if (handedOn === undefined) return false
      // The note gains a part such as "Lê An nhận khoán đến 14/12/2026". It is joined with "; "
      // because formerHolders splits the note at semicolons and looks for HELD_UNTIL.
      if (handedOn)
        record.ghiChu = [record.ghiChu, `${former} ${HELD_UNTIL} ${showDay(today())}`].filter(Boolean).join('; ')
    }
    // The time is taken out by itself because a new garden uses the same moment as createdAt.
    const { updatedAt, ...by } = stamps()
    const place = doc(db, OUTSIDE_GARDENS, code)
    // Firestore may run this function more than once when the document changes under it, so it
    // does nothing but read, check and set.
    await runTransaction(db, async (transaction) => {
      const stored = (await transaction.get(place)).data() as OutsideGarden | undefined
      // gardenProblem looked for the code in the register as loaded; this catches a garden saved
      // under it since then.
      if (stored && !garden) throw new Error(`Mã ${code} đã có — mở dòng đó để sửa.`)
      // Catches a save made after the register was loaded, for instance while the question about
      // the contractor stood open. Saving again loads the register anew and merges with that save.
      // For a new garden both sides are undefined.
      if (stored?.updatedAt !== now?.updatedAt) throw new Error('Người khác vừa lưu vườn này — bấm lưu lần nữa.')
      // The status is taken from the stored document, so saving the form neither stops nor resumes
      // a garden; a new one starts in use.
      const active = stored?.active ?? true
      const made = stored ? {} : { createdAt: updatedAt }
      // Merging keeps stored fields that are not named here, such as createdAt.
      transaction.set(place, { ...record, active, updatedAt, ...by, ...made }, { merge: true })
    })
  } catch (error) {
    // The errors thrown inside the transaction end here too and are shown in the dialog, which
    // keeps what was typed.
    return refuse(`Lỗi lưu: ${reasonOf(error)}`)
  }
  showToast(`Đã lưu vườn ngoài ${code} (${lots.length} lô)`, 'success')
  // Not awaited: the garden is saved by now, and a failed reload only leads to a redraw.
  void loadRegister().catch(() => redraw())
}

export async function doiTrangThai() {
  // Taken out before the first await, because the form is shared and may be filled for another
  // garden while the question is open.
  const { garden, dialog } = form
  if (!garden) return
  const { ma } = garden
  if (!mayEditGardensOf(garden.idphongban))
    return showToast('Chỉ đội trưởng đội này hoặc quản trị được đổi tình trạng.', 'error')
  // Decided from the garden as the form showed it, so what is written matches the question asked,
  // even if somebody has switched the status meanwhile.
  const stop = isInUse(garden)
  const question = stop
    ? `Ngừng dùng vườn ${ma}? Zid Oze sẽ không cho nhập mủ vườn này nữa (phiếu cũ giữ nguyên).`
    : `Dùng lại vườn ${ma}?`
  if (!(await showConfirm(question))) return
  try {
    const place = doc(db, OUTSIDE_GARDENS, ma)
    // A transaction fails without a network, so that nobody is told of a change that has not happened.
    await runTransaction(db, async (transaction) => {
      await transaction.get(place)
      // Only the status and the stamps are written. The new updatedAt also makes a save of this
      // garden that loaded the register earlier fail its check and ask for another try.
      transaction.set(place, { active: !stop, ...stamps() }, { merge: true })
    })
  } catch (error) {
    return showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  }
  showToast(stop ? `Đã ngừng dùng ${ma}` : `Đã dùng lại ${ma}`, 'success')
  // Closed only after success; on an error the dialog stays open. Text typed in it is not saved by
  // this switch.
  dialog?.close()
  drawNow()
  void loadRegister().catch(() => redraw())
}
