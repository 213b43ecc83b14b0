// The form of fertiliser minutes: what the party counted on a lot, beside what the team wrote of the same application.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { showAlert, showConfirm } from '#components/dialog'
import { whenSent } from '#utils/network'
import { reasonOf } from '#utils/reason'
import { keptForm, takenBackNote } from '#components/forms/field-form'
import { readTyped, typedNumber } from '#components/fields/number-field'
import { drawNow, redraw } from '#components/screens'
import { showToast } from '#components/toast'
import type { FertiliserMinutes } from '#records/field-minutes'
import { evidenceForm, type HeldEvidence } from '#sanluong/evidence-form'
import { amountsByKind, dtBon, applicationNumber } from '#sanluong/fertiliser/calculations'
import { APPLICATIONS, TEN } from '#sanluong/fertiliser/constants'
import { showDay, thisMoment, today, thisYear } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { byText, compareText } from '#utils/text'
import { bagsOf, minutesFault, minutesSummary, DIARY_VERDICTS, withoutSign } from './core/fertiliser-form'
import { fertiliserFilter, fertiliserYear, loadFertiliserYear, reconciliationOf } from './fertiliser-state'
import { doubtOfDay } from '#sanluong/core/old-year'
import {
  closingFields,
  dayField,
  dayOfWork,
  keepDay,
  mayReplaceForm,
  selectField,
  STILL_SAVING,
  textField,
} from './form-parts'
import { hostPage, isOwnWork, mayChangeMinutes, ownWorkNote, pointName, storeMinutes, teamName } from './host'

/**
 * Holds, draws and sends the one form in which the party enters the bags it counted on a lot. The
 * entries live in `form`, pictures and position in `proof`; the fields write into them, and each
 * drawing by `formCard` compares the counts with the team's diary and keeps a draft. Sending
 * checks the entries, asks about doubts, stores the minutes and only then begins a blank form.
 * Plans, diary and list come from `fertiliserYear`, which has to be of the year of the form's day,
 * so changes of the day go through `followDay`.
 */
const blank = () => ({
  /** As the form first showed them; none: new minutes. */
  first: undefined as FertiliserMinutes | undefined,
  team: '',
  point: '',
  lot: '',
  lan: '' as '' | '1' | '2',
  ngay: undefined as string | undefined,
  begun: undefined as string | undefined,
  bao: ['', '', '', ''],
  dt: '',
  ketLuan: 'dat',
  thanhVien: '',
  ghiChu: '',
})
/**
 * Replaced as a whole, never emptied field by field. `blank` is a function because the fields
 * write into `bao`: a shared array would carry old counts into the next form.
 */
let form = blank()
/**
 * True while minutes are being stored: the fields are disabled and no other minutes can be opened.
 */
let sending = false
/** Minutes are being written, for a lot of the year that is shown. */
export const isBegun = () => !!(form.lot || form.first)
/**
 * What would be lost if the form were replaced; choices such as team and lot are quickly made
 * again and do not count.
 */
const typed = () => [...form.bao, form.dt, form.ghiChu]

export const proof = evidenceForm({
  folder: 'sanluong/giamsat',
  prefix: 'bp_',
  // A function, as the lot is chosen long after this object is made, and `chosenPlan` is only
  // defined further down.
  lot: () => chosenPlan()?.loCode,
  ready: () => !!hostPage.storage,
  keeps: true,
  ids: ['bpgsAnh', 'bpgsGpsT'],
})

/** Android drops the page while the camera is open. */
const kept = keptForm({
  name: 'giamsat/bonphan',
  // Reads the variables at the time of the call, since `form` is another object after each reset.
  read: () => ({ form, proof: proof.held }),
  restore(state: { form: typeof form; proof: HeldEvidence }) {
    // Laid over a blank form, so that a draft lacking some field still gets its default.
    form = { ...blank(), ...state.form }
    proof.begin(state.proof)
  },
})
/**
 * Handed to `takenBackNote`; cleared by `formCard` once nothing is begun any more.
 */
let since = ''
export async function takeBack() {
  since = await kept.takeBack(isBegun)
  // The draft may be of another year than the one loaded, so its lots and diary may have to be
  // fetched.
  return followDay()
}

/** In January the last days of December are still written down and corrected: lots, diary and list are of the day's year. */
export const yearOfDay = () => thisYear() - (dayOfWork(form).startsWith(String(thisYear() - 1)) ? 1 : 0)
/**
 * With 2026 as this year, 2025-12-30 asks for 2025 and all other years' days for 2026. Loads only
 * if that differs from what is there.
 */
const followDay = () => (yearOfDay() === fertiliserYear.nam ? redraw() : loadFertiliserYear(yearOfDay()))

// ---- what can be chosen

const teamPlans = () => fertiliserYear.plans.filter(({ idphongban }) => idphongban === form.team)
/**
 * Without a point, the lots of the whole team are offered.
 */
const offered = () => teamPlans().filter(({ idbophan }) => !form.point || idbophan === form.point)
/**
 * Sought among the offered lots only: undefined while the plans are missing or when the lot does
 * not belong to the chosen team and point, even though `form.lot` is set. Hence display and
 * sending ask for the plan and not for `form.lot`.
 */
const chosenPlan = () => offered().find(({ loKey }) => loKey === form.lot)

/**
 * Only teams that have a plan in the loaded year, without those whose work is the user's own.
 */
const teams = () => {
  const planned = new Set(fertiliserYear.plans.map(({ idphongban }) => idphongban))
  return hostPage
    .getDois()
    .filter(({ idphongban }) => planned.has(idphongban) && !isOwnWork(idphongban))
    .map(({ idphongban = '', ten_doi = '' }) => ({ value: idphongban, label: ten_doi || idphongban }))
    .sort(byText(({ label }) => label))
}
const points = () => {
  const planned = new Set(teamPlans().map(({ idbophan }) => idbophan))
  return hostPage
    .getTos()
    .filter(({ idbophan, idphongban }) => form.team && idphongban === form.team && planned.has(idbophan))
    .map(({ idbophan = '' }) => ({ value: idbophan, label: pointName(idbophan) }))
}
const lots = () =>
  [...offered()]
    .sort((a, b) => compareText(a.loCode, b.loCode))
    .map((plan) => ({
      value: plan.loKey,
      label: `${plan.loCode}${plan.tenLo ? ` (lô ${plan.tenLo})` : ''} · ${showNumber(dtBon(plan), 2)} ha · ${plan.cocau}`,
    }))

// ---- beside the team's diary

function comparison() {
  const plan = chosenPlan()
  // An empty list means "no plan" only after a reading that succeeded; while loading or after a
  // failure it means nothing.
  if (fertiliserYear.loaded && !fertiliserYear.plans.length && !fertiliserYear.problem)
    return html`<p class="text-warning-emphasis m-0">
      ⚠ Chưa có kế hoạch bón phân năm ${fertiliserYear.nam} — chưa có lô để giám sát.
    </p>`
  if (!plan) return nothing
  if (!form.lan) return 'Chọn lần bón để đối chiếu với nhật ký đội.'
  // For display only: text that is no number counts as 0 here, '12a' for instance. Sending reads
  // the texts again, and `minutesFault` refuses them.
  const bags = bagsOf(form.bao).map((count) => count || 0)
  // No diary is not the same as an empty one: without this the team would be said to have written
  // nothing when its diary could not be read.
  const against = fertiliserYear.noDiary
    ? undefined
    : reconciliationOf({ loKey: plan.loKey, lan: applicationNumber(form.lan), ngay: dayOfWork(form), bao: bags })
  const verdict = against && DIARY_VERDICTS[against.kq]
  const byTeam = () => (against?.kq === 'khacngay' ? `Đội ghi (${showDay(against.ngayDoi)})` : 'Đội ghi cùng ngày')
  const facts = [teamName(form.team), plan.cocau, plan.pp].filter(Boolean).join(' · ')
  // Cells turn red only under 'lech'. With 'khacngay' the second row is of another day, so it is
  // shown with its date and no cell is marked.
  return html`<p class="mb-2"><b>${plan.loCode}</b> · ${facts} · <b>DT bón KH ${showNumber(dtBon(plan), 2)} ha</b></p>
    <div class="k-scroll">
      <table class="table k-table k-stack mb-2">
        <thead>
          <tr>
            <th>Số bao</th>
            ${TEN.map((name) => html`<th class="k-num">${name}</th>`)}
          </tr>
        </thead>
        <tbody>
          <tr>
            <td>Giám sát đang ghi</td>
            ${bags.map((count, kind) => html`<td class="k-num fw-bold" data-label=${TEN[kind]}>${showNumber(count)}</td>`)}
          </tr>
          ${
            against?.doi
              ? html`<tr>
                  <td>${byTeam()}</td>
                  ${against.doi.map((count, kind) => {
                    const wrong = against.kq === 'lech' && count !== bags[kind]
                    return html`<td class=${wrong ? 'k-num fw-bold text-danger' : 'k-num'} data-label=${TEN[kind]}>
                      ${showNumber(count)}
                    </td>`
                  })}
                </tr>`
              : nothing
          }
        </tbody>
      </table>
    </div>
    ${
      verdict
        ? html`<span class=${verdict.look}>${withoutSign(verdict.label)}</span> ${
              against.kq === 'chuaghi' ? `Đội chưa ghi nhật ký lần ${form.lan} cho lô này.` : nothing
            }
            ${against.kq === 'lech' ? html`<span class="text-danger">${against.lech?.join(' · ')}</span>` : nothing}`
        : 'Chưa đọc được nhật ký đội nên chưa đối chiếu được.'
    }`
}

// ---- sending

export async function sendFertiliserMinutes(): Promise<void> {
  const mine = form
  const ngay = dayOfWork(mine)
  // The lot is taken from the plan, so one that is no longer offered is refused as not chosen. The
  // `!` on the plan below relies on this.
  const refused = minutesFault({ ...mine, ngay, lot: chosenPlan()?.loKey ?? '' }, fertiliserYear.nam, today())
  if (refused) return showAlert(refused)
  const plan = chosenPlan()!
  // After the check above these are whole numbers from 0 upwards, at least one of them above 0.
  const [lan, bao] = [applicationNumber(mine.lan), bagsOf(mine.bao)]
  const { loKey, loCode } = plan
  const against = fertiliserYear.noDiary ? undefined : reconciliationOf({ loKey, lan, ngay, bao })
  // Minutes of the same lot, application and day; when correcting, the ones being corrected are
  // not their own twin.
  const twin = fertiliserYear.minutes.find(
    (one) =>
      one.id !== mine.first?.id && one.loKey === loKey && applicationNumber(one.lan) === lan && one.ngay === ngay,
  )
  // Doubts ask but do not forbid. A mismatch is questioned only if the conclusion is still 'dat',
  // since the two contradict each other; the day only for new minutes.
  const doubts = [
    !mine.first && doubtOfDay(ngay),
    against?.kq === 'lech' &&
      mine.ketLuan === 'dat' &&
      `Số bao giám sát LỆCH nhật ký đội (${against.lech?.join('; ')}) mà kết luận đang là "Đạt".`,
    twin && `Đã có biên bản giám sát lô ${loCode} lần ${lan} ngày ${showDay(ngay)} (${twin.createdByName}).`,
  ].filter(Boolean)
  // Nothing has been stored or locked yet: whoever declines finds the form as it was.
  if (doubts.length && !(await showConfirm(`${doubts.join('\n\n')}\n\nVẫn gửi?`))) return

  const updatedAt = thisMoment().toISOString()
  const ghiChu = mine.ghiChu.trim()
  // `doiChieu` is left out when there is no diary, so that no verdict is stored that nobody could
  // reach.
  const entries = {
    loai: 'bonphan' as const,
    topics: ['phanbon'],
    nam: fertiliserYear.nam,
    loCode,
    loKey,
    idphongban: plan.idphongban ?? '',
    idbophan: plan.idbophan ?? '',
    doi: plan.doi ?? '',
    cocau: plan.cocau ?? '',
    pp: plan.pp ?? '',
    lan,
    ngay,
    bao,
    dtBon: readTyped(mine.dt, { decimals: 2 }) ?? 0,
    thanhVien: mine.thanhVien.trim(),
    ketLuan: mine.ketLuan || 'dat',
    ghiChu,
    noiDung: minutesSummary(lan, bao, ghiChu),
    deXuat: '',
    ...(against && { doiChieu: against.kq }),
    source: 'giamsat-bonphan',
    updatedAt,
  }
  let sent = true
  // Set and drawn before the first wait, so that the entries cannot change while pictures and
  // minutes are on their way.
  sending = true
  redraw()
  try {
    if (mine.first) await proof.sendWaiting()
    const record = { ...entries, ...(await proof.taken()) }
    // False means that the minutes wait on the device, which the toast at the end tells. Summary
    // and verdict derive from the bags, so they are formed again from the merged record; those of
    // this form could contradict counts that came from elsewhere.
    sent = await storeMinutes<FertiliserMinutes>(
      fertiliserYear,
      mine.first,
      record,
      (merged) => ({
        noiDung: minutesSummary(merged.lan, merged.bao, merged.ghiChu),
        ...(!fertiliserYear.noDiary && { doiChieu: reconciliationOf(merged).kq }),
      }),
      {
        title: `Giám sát bón phân lô ${loCode} · ${showDay(ngay)}`,
        says: [record.noiDung],
        photos: [...proof.pictures],
      },
    )
  } catch (error) {
    console.error(error)
    // Leaves before the reset below: entries, pictures and draft stay for another try. `finally`
    // runs without waiting for the dialog to be closed, so the form is already unlocked behind it.
    return showAlert(`Lỗi gửi: ${reasonOf(error)}`)
  } finally {
    sending = false
    redraw()
  }
  // The party goes on to its next lot.
  const { team, point, thanhVien } = mine
  // Team, point, members and day stay; lot, application, counts and remarks go. The form must be
  // blank before the redraw, or `formCard` would keep the sent entries as a new draft.
  form = { ...blank(), team, point, thanhVien, ngay: mine.ngay }
  proof.begin()
  // Otherwise the minutes just sent could come back as a draft when the page is opened again.
  kept.drop()
  redraw()
  const label = against ? ` — ${DIARY_VERDICTS[against.kq].label}` : ''
  if (sent) showToast(`✅ Đã gửi biên bản giám sát lô ${loCode}${label}.`, 'success')
  else showToast(`Biên bản đang ở trên máy, sẽ tự gửi ${whenSent()}.`, 'warning')
}

/** `keep`: team and members stay. */
export function xoaForm(keep = false) {
  const { team, point, lot, thanhVien } = form
  // With `keep` point and lot stay too, but never the day, so the year may change and `followDay`
  // ends the reset. The button calls this through an arrow function, as its click event would
  // otherwise count as `keep`.
  form = { ...blank(), ...(keep && { team, point, lot, thanhVien }) }
  proof.begin()
  kept.drop()
  void followDay()
}
export const isOpen = (id: string) => form.first?.id === id

export async function editFertiliserMinutes(id: string) {
  const one = fertiliserYear.minutes.find((minutes) => minutes.id === id)
  if (!one) return
  if (!mayChangeMinutes(one)) return showAlert('Chỉ người lập hoặc admin mới sửa được biên bản này.')
  // A sending that ends replaces the form with a blank one and would wipe out the minutes opened
  // meanwhile.
  if (sending) return showAlert(STILL_SAVING)
  if (!form.first && !(await mayReplaceForm(typed()))) return
  // The point stays empty so that all lots of the team are offered and the stored one is found
  // among them. Any application number but 2 is shown as 1, and the bags become text, as the
  // fields hold what is typed.
  form = {
    first: one,
    team: one.idphongban,
    point: '',
    lot: one.loKey,
    lan: applicationNumber(one.lan) === 2 ? '2' : '1',
    ngay: one.ngay,
    begun: undefined,
    bao: amountsByKind(one.bao).map(String),
    dt: one.dtBon ? typedNumber(one.dtBon, { decimals: 2 }) : '',
    ketLuan: one.ketLuan || 'dat',
    thanhVien: one.thanhVien ?? '',
    ghiChu: one.ghiChu ?? '',
  }
  proof.begin(one)
  // Drawn at once and not through `redraw`, since the next line scrolls to what must already stand
  // there.
  drawNow()
  document.getElementById('bpgsDoi')?.scrollIntoView({ behavior: 'smooth', block: 'center' })
}

/** The list shows what is known of the form's lot. */
export function searchFormLot() {
  // Changes the shared filter in place, as the list reads that same object. Without a chosen lot
  // the text is empty and only the team narrows the list.
  Object.assign(fertiliserFilter, { text: chosenPlan()?.loCode ?? '', team: form.team })
  drawNow()
  document.getElementById('bpgsDs')?.scrollIntoView({ behavior: 'smooth', block: 'start' })
}

// ---- the form

export function formCard() {
  keepDay(form, typed())
  // Each drawing of a begun form renews the draft, so the handlers need not save by themselves. A
  // blank form is not kept, and the note about a draft goes.
  if (isBegun()) kept.keepSoon()
  else since = ''
  const plan = chosenPlan()
  // Each choice clears those that depend on it: a new team drops point and lot, a new point drops
  // the lot. A lot that is not offered shows as the prompt.
  const first = [
    selectField('bpgsDoi', 'Đội sản xuất', [teams(), form.team, '--Chọn đội--'], (team) =>
      Object.assign(form, { team, point: '', lot: '' }),
    ),
    selectField('bpgsTo', 'Điểm tiếp nhận', [points(), form.point, '--Mọi điểm tiếp nhận--'], (point) =>
      Object.assign(form, { point, lot: '' }),
    ),
    selectField('bpgsLo', 'Tên lô', [lots(), plan ? form.lot : '', '--Chọn lô--'], (lot) => (form.lot = lot)),
  ]
  return html`<section class="card mb-3" data-entry-form>
    <h2 class="card-header h5 m-0">
      ${form.first ? `✎ Sửa biên bản lô ${form.first.loCode} · ${showDay(form.first.ngay)}` : '📝 Lập biên bản giám sát bón phân'}
    </h2>
    <fieldset class="card-body" ?disabled=${sending}>
      ${takenBackNote(since)} ${ownWorkNote()}
      <div class="row g-2 mb-3">
        ${first}
        ${selectField('bpgsLan', 'Lần bón', [APPLICATIONS, form.lan, '--Chọn lần--'], (lan) => (form.lan = lan as typeof form.lan))}
        ${dayField('bpgsNgay', 'Ngày bón', form, undefined, followDay)}
        ${textField({
          id: 'bpgsDt',
          label: 'DT thấy đã bón (ha)',
          value: form.dt,
          change: (area) => (form.dt = area),
          number: { decimals: 2 },
          hint: plan && `KH ${showNumber(dtBon(plan), 2)} ha`,
        })}
        ${TEN.map((name, kind) =>
          textField({
            id: `bpgsB${kind}`,
            label: `${name} (bao)`,
            value: form.bao[kind]!,
            change: (count) => (form.bao[kind] = count),
            whole: true,
            look: 'col-6 col-lg-3',
          }),
        )}
      </div>
      <div id="bpgsKiem" class="mb-3">${comparison()}</div>
      ${closingFields('bpgs', form, 'Nhận xét')} ${proof.view()}
      <div class="k-bar mt-3">
        ${busyButton(form.first ? 'Lưu sửa' : 'Gửi', sendFertiliserMinutes, { id: 'bpgsGui', busy: 'Đang gửi…' })}
        <button type="button" class="btn btn-outline-secondary" @click=${() => xoaForm()}>Xoá trắng</button>
        <button type="button" class="btn btn-outline-secondary" @click=${searchFormLot}>🔍 Tìm biên bản của lô</button>
      </div>
    </fieldset>
  </section>`
}
