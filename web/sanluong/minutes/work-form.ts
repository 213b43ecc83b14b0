// The form of farm-work minutes: a lot, the amounts of one kind of work, what the party concludes.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { showAlert, showConfirm } from '#components/dialog'
import { whenSent } from '#utils/network'
import { reasonOf } from '#utils/reason'
import { keptForm, takenBackNote } from '#components/forms/field-form'
import { typedNumber } from '#components/fields/number-field'
import { drawNow, redraw } from '#components/screens'
import { showToast } from '#components/toast'
import type { WorkKind, WorkMinutes, WorkValues } from '#records/field-minutes'
import { GARDEN_VISITS } from '#records/lot-visits'
import { evidenceForm, type HeldEvidence } from '#sanluong/evidence-form'
import { isDay, showDay, thisMoment, today } from '#utils/dates'
import { deleteDoc, doc } from '#utils/db'
import { readAmount, readNumber, showNumber } from '#utils/numbers'
import { byText, unaccented } from '#utils/text'
import { kindOfWork, beyondLotInMonth, isWholeAmount, checkWork, moTa, withRates } from './core/work-kinds'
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
import { lockedMonths } from './locked-months'
import { workFilter, workData, type WorkLot } from './work-state'
import { merge } from '#utils/together/merge'

/**
 * Keeps one form in module state and carries it from typing through checks to storing, correcting
 * and deleting. The fields write into `form`, and each redraw derives the offered lots, computed
 * figures and warnings from it anew. Saving reads that state, stops at errors, asks about doubts,
 * then hands the record to `storeMinutes`. `form.first` decides between new minutes and a
 * correction, and `saving` keeps other minutes from taking the form's place meanwhile. The kind of
 * work lives outside the form, in `workFilter.kind`, so the two must be changed together.
 */
const blank = () => ({
  /** As the form first showed them; none: new minutes. */
  first: undefined as WorkMinutes | undefined,
  team: '',
  point: '',
  lot: '',
  ngay: undefined as string | undefined,
  begun: undefined as string | undefined,
  /** As typed, by the fields of the kind. */
  so: {} as Record<string, string>,
  ketLuan: 'dat',
  thanhVien: '',
  ghiChu: '',
})
let form = blank()
/**
 * True from the start of `sendWorkMinutes` to its end, however it ends. Meanwhile the fieldset is
 * disabled, and neither another kind nor other minutes can be opened.
 */
let saving = false

/**
 * Without a team nothing is offered; without a point, the lots of all points of the team. The
 * filter makes a new array, so sorting leaves `workData.lots` in its own order.
 */
const offered = () =>
  workData.lots
    .filter(
      ({ idphongban, idbophan }) => form.team && idphongban === form.team && (!form.point || idbophan === form.point),
    )
    .sort(byText(({ loCode }) => loCode))
/**
 * Searched among the offered lots, so a key left over from another team or point counts as no lot
 * although `form.lot` still holds it.
 */
const chosenLot = () => offered().find(({ loKey }) => loKey === form.lot)
const kindName = () => kindOfWork(workFilter.kind).name.toLowerCase()

export const proof = evidenceForm({
  folder: 'sanluong/giamsat',
  prefix: 'nv_',
  lot: () => chosenLot()?.loCode,
  // Asked through a function because `joinHost` may bring the storage after this module has
  // loaded.
  ready: () => !!hostPage.storage,
  keeps: true,
  ids: ['nvgsAnh', 'nvgsGpsT'],
})

/** Android drops the page while the camera is open. */
const kept = keptForm({
  name: 'giamsat/nongvu',
  // `form` is replaced as a whole on clearing and editing, so it is read at the time of keeping,
  // not captured once.
  read: () => ({ kind: workFilter.kind, form, proof: proof.held }),
  restore(state: { kind: WorkKind; form: typeof form; proof: HeldEvidence }) {
    // The kind comes back with the form because the keys in `so` are fields of that kind.
    // `blank()` underneath fills whatever the kept state lacks.
    workFilter.kind = state.kind
    form = { ...blank(), ...state.form }
    proof.begin(state.proof)
  },
})
/**
 * Day, lot, members and conclusion are not in here, so they neither mark the form as begun nor
 * cause a question before it is replaced.
 */
const typed = () => [...Object.values(form.so), form.ghiChu]
/** Lot and members stay for the next minutes: they alone are nothing typed. */
const isBegun = () => !!form.first || typed().some((text) => text.trim())
/**
 * What `takeBack` answered, shown as a note above the fields until `formCard` finds nothing begun
 * any more.
 */
let since = ''
export const takeBack = async () => (since = await kept.takeBack(isBegun))

/** Another kind has other fields; lot, day and people stay. */
export function chonLoai(kind: WorkKind) {
  if (workFilter.kind === kind) return
  if (saving) return void showAlert(STILL_SAVING)
  workFilter.kind = kindOfWork(kind).key
  if (form.first) return xoaForm(true) // its photos and remarks belong to the minutes that were open
  // The figures are keyed by the fields of the old kind and would mean nothing, or something else,
  // under the new one.
  form.so = {}
  redraw()
}

// ---- saving

const lines = (all: readonly string[]) => all.map((one) => `• ${one}`).join('\n')

/**
 * Computed and empty fields are left out instead of being stored as 0. It runs before `checkWork`,
 * so its figures may reach a record only after that check has found no errors.
 */
const storedValues = (): WorkValues =>
  Object.fromEntries(
    kindOfWork(workFilter.kind).fields.flatMap((field) => {
      const { key, type, computed: reckoned } = field
      const text = (form.so[key] ?? '').trim()
      return reckoned || !text
        ? []
        : [[key, type === 'chu' ? text : (isWholeAmount(field) ? readAmount : readNumber)(text)!]]
    }),
  )

/**
 * Figures "A" with the remark "B" give "A. B"; without a remark just "A", with no stray full stop.
 */
const withRemarks = (kind: string, values: WorkValues, note: string) => `${moTa(kind, values)}${note && `. ${note}`}`

export async function sendWorkMinutes(): Promise<void> {
  // Set before the redraw, so the fields are disabled before the first wait. The `finally` also
  // covers the early returns of `save`, which would otherwise leave the form locked.
  saving = true
  redraw()
  try {
    await save()
  } finally {
    saving = false
    redraw()
  }
}

async function save(): Promise<void> {
  // `xoaForm` puts a new object into `form`; this one still tells at the end whether a correction
  // was saved.
  const mine = form
  const lot = chosenLot()
  const day = dayOfWork(mine)
  if (!mine.team) return showAlert('Chọn đội sản xuất.')
  if (!lot) return showAlert('Chọn lô.')
  if (!isDay(day)) return showAlert('Nhập ngày.')
  // Days are compared as text, which works only for well-formed ones, hence the check of the
  // format first.
  if (day > today()) return showAlert('Ngày không được sau hôm nay.')
  // `den` is the last day on which the lot counts for this team: with `den` on the 10th, work of
  // the 10th passes and work of the 11th is refused.
  if (lot.den && day > lot.den)
    return showAlert(
      `${teamName(lot.idphongban)} có lô ${lot.loCode} đến hết ${showDay(lot.den)}. Sau ngày đó hãy chọn đội hiện nay.`,
    )
  const kind = workFilter.kind
  const figures = storedValues()
  // Minutes written under an earlier key of the lot must still count towards twins and the month's
  // amounts.
  const keys = [lot.loKey, ...(lot.formerKeys ?? [])]
  // Minutes being corrected are taken out, otherwise they would be their own twin and their area
  // would count twice.
  const others = workData.minutes.filter((one) => one.id !== mine.first?.id && keys.includes(one.loKey))
  // Same kind and day are enough for a twin, except with `benh`: there `so.benh`, compared without
  // accents, and `so.lan` must agree too.
  const twin = others.find(
    (one) =>
      one.loaiNV === kind &&
      one.ngay === day &&
      (kind !== 'benh' || (unaccented(one.so.benh) === unaccented(figures.benh) && one.so.lan === figures.lan)),
  )
  const { loi, canh } = checkWork(kind, mine.so, lot.dienTich)
  const beyond = beyondLotInMonth({ loaiNV: kind, ngay: day, so: figures }, others, lot.dienTich)
  // Errors in `loi` end the saving; doubts in `canh` are gathered and asked about in one question
  // further down.
  if (beyond?.impossible) loi.push(beyond.text)
  else if (beyond) canh.push(beyond.text)
  if (loi.length) return showAlert(`Chưa lưu được:\n\n${lines(loi)}`)
  if (!mine.first && doubtOfDay(day)) canh.push(doubtOfDay(day))
  // The lot as it stands today was chosen, but the day falls in the time of an earlier team. With
  // that team's `den` on the 10th, work of the 8th brings the warning.
  const before = workData.lots.find(({ loKey, den }) => !lot.den && loKey === lot.loKey && den && day <= den)
  if (before && !mine.first)
    canh.push(
      `Đến ${showDay(before.den)} lô ${lot.loCode} còn ở ${teamName(before.idphongban)}, biên bản này sẽ tính cho ${teamName(lot.idphongban)}.`,
    )
  const now = { ngay: day, idphongban: lot.idphongban }
  // A correction can move work to another month or team, so both the old and the new place are
  // looked up.
  canh.push(...(await lockedMonths(mine.first ? [mine.first, now] : [now])))
  const { loCode, loKey } = lot
  if (twin) canh.push(`Đã có biên bản ${kindName()} lô ${loCode} ngày ${showDay(day)} (${twin.createdByName}).`)
  if (canh.length && !(await showConfirm(`Kiểm lại:\n\n${lines(canh)}\n\nVẫn lưu?`))) return

  const updatedAt = thisMoment().toISOString()
  const ghiChu = mine.ghiChu.trim()
  // The lot's name, area and other facts are copied into the record, so `editWorkMinutes` can
  // rebuild the lot when the list no longer has it.
  const entries = {
    loai: 'nongvu' as const,
    loaiNV: kind,
    topics: [kindOfWork(kind).topic],
    nam: Number(day.slice(0, 4)),
    thang: day.slice(0, 7),
    ngay: day,
    loCode,
    loKey,
    tenLo: lot.ten_lo,
    idphongban: lot.idphongban,
    idbophan: lot.idbophan,
    doi: teamName(lot.idphongban),
    namTrong: lot.namTrong,
    giong: lot.giong,
    dtLo: lot.dienTich,
    loaiVuon: lot.loaiVuon,
    so: figures,
    thanhVien: mine.thanhVien.trim(),
    ketLuan: mine.ketLuan || 'dat',
    noiDung: withRemarks(kind, figures, ghiChu),
    ghiChu,
    deXuat: '',
    source: 'giamsat-nongvu',
    updatedAt,
  }
  let sent = true
  try {
    const { first } = mine
    // Corrections are written at once and do not go through the waiting queue, so their photos
    // must be sent before `taken` is put into the record.
    if (first) await proof.sendWaiting()
    const record = { ...entries, ...(await proof.taken()) }
    sent = await storeMinutes<WorkMinutes>(
      workData,
      first,
      record,
      (merged, stored) => {
        // Runs for corrections alone, hence `first!`. The words are made from the merged figures
        // and the merged remarks; those from this form alone would miss what was changed
        // elsewhere.
        const values = merge({ shown: first!.so, mine: figures, stored: stored.so })
        return { so: values, noiDung: withRemarks(kind, values, merged.ghiChu) }
      },
      {
        title: `Biên bản ${kindName()} lô ${loCode} · ${showDay(day)}`,
        says: [record.noiDung],
        photos: [...proof.pictures],
      },
    )
  } catch (error) {
    console.error(error)
    // Returns before the form is cleared, so everything typed is still there for another try.
    return showAlert(`Lỗi lưu: ${reasonOf(error)}`)
  }
  // Only after storing succeeded, since it also drops the copy kept on the device.
  xoaForm(true)
  workFilter.month = day.slice(0, 7) // minutes of an earlier month show at once
  redraw()
  if (sent) showToast(`✅ Đã ${mine.first ? 'lưu sửa' : 'lưu'} biên bản ${kindName()} lô ${loCode}.`, 'success')
  else showToast(`Biên bản đang ở trên máy, sẽ tự gửi ${whenSent()}.`, 'warning')
}

/** `keep`: team, lot, members and day stay. */
export function xoaForm(keep = false) {
  // Read before `form` is replaced. `begun` is not carried over, so a day nobody chose falls back
  // to today.
  const { team, point, lot, thanhVien, ngay } = form
  form = { ...blank(), ...(keep && { team, point, lot, thanhVien, ngay }) }
  proof.begin()
  kept.drop()
  redraw()
}

export async function editWorkMinutes(id: string): Promise<void> {
  const one = workData.minutes.find((minutes) => minutes.id === id)
  if (!one) return
  if (!mayChangeMinutes(one)) return showAlert('Chỉ người lập hoặc admin mới sửa được biên bản này.')
  if (saving) return showAlert(STILL_SAVING)
  // The question is asked only when the form holds new minutes.
  if (!form.first && !(await mayReplaceForm(typed()))) return
  workFilter.kind = kindOfWork(one.loaiNV).key
  const amounts = new Set(kindOfWork(one.loaiNV).fields.flatMap((field) => (isWholeAmount(field) ? field.key : [])))
  const { loKey, loCode, idphongban, idbophan } = one
  // The lot may have left the list, or its time with this team may have ended before the day of
  // the minutes. `chosenLot` would then find nothing, so an entry is made from the copied facts.
  // It has no `den`, so opening the minutes again finds it and adds no second one.
  if (
    !workData.lots.some(
      (lot) => lot.loKey === loKey && lot.idphongban === idphongban && !(lot.den && lot.den < one.ngay),
    )
  ) {
    const { tenLo: ten_lo, dtLo: dienTich, namTrong, giong, loaiVuon } = one
    workData.lots.push({ loKey, loCode, ten_lo, idphongban, idbophan, dienTich, namTrong, giong, loaiVuon, gone: true })
  }
  // `point` stays empty because the lot may belong to another point by now and would be filtered
  // out.
  form = {
    first: one,
    team: idphongban,
    point: '',
    lot: loKey,
    ngay: one.ngay,
    begun: undefined,
    so: Object.fromEntries(
      Object.entries(one.so).map(([key, value]) => [
        key,
        typeof value === 'number' ? typedNumber(value, { amount: amounts.has(key) }) : value,
      ]),
    ),
    ketLuan: one.ketLuan || 'dat',
    thanhVien: one.thanhVien ?? '',
    ghiChu: one.ghiChu ?? '',
  }
  proof.begin(one)
  // The form must be on the page with its new content before it is scrolled to.
  drawNow()
  document.getElementById('nvgsForm')?.scrollIntoView({ behavior: 'smooth', block: 'start' })
}

export async function deleteWorkMinutes(id: string): Promise<void> {
  const one = workData.minutes.find((minutes) => minutes.id === id)
  if (!one) return
  if (!mayChangeMinutes(one)) return showAlert('Chỉ người lập hoặc admin mới xoá được.')
  const name = kindOfWork(one.loaiNV).name.toLowerCase()
  // A locked month does not prevent deleting; its warning becomes part of the question.
  const locked = (await lockedMonths([one])).map((text) => `\n\n⚠ ${text}`).join('')
  if (!(await showConfirm(`Xoá biên bản ${name} lô ${one.loCode} ngày ${showDay(one.ngay)}?${locked}`))) return
  try {
    await deleteDoc(doc(hostPage.db, GARDEN_VISITS, id))
  } catch (error) {
    return showAlert(`Lỗi xoá: ${reasonOf(error)}`)
  }
  // The list changes only once the server has deleted the document.
  workData.minutes = workData.minutes.filter((minutes) => minutes.id !== id)
  // Left open, a correction of deleted minutes could not be stored: `storeCorrection` throws when
  // the document is gone.
  if (form.first?.id === id) xoaForm(true)
  redraw()
}

// ---- the form

const lotLabel = ({ loCode, ten_lo, dienTich, namTrong, loaiVuon, gone, den, left }: WorkLot) =>
  gone
    ? `${loCode} (không còn trong danh mục)`
    : [
        `${loCode}${ten_lo && ten_lo !== loCode ? ` (lô ${ten_lo})` : ''}`,
        `${showNumber(dienTich, 2)} ha`,
        namTrong,
        loaiVuon,
        den && `${left ? 'đã ra khỏi danh mục' : 'đã chuyển đội'}, nghiệm thu việc đến ${showDay(den)}`,
      ]
        .filter(Boolean)
        .join(' · ')

function lotFacts({ loCode, idphongban, idbophan, dienTich, namTrong, giong, loaiVuon }: WorkLot) {
  const rest = [namTrong && `trồng ${namTrong}`, giong, loaiVuon].filter(Boolean)
  return html`<b>${loCode}</b> · ${[teamName(idphongban), pointName(idbophan)].filter(Boolean).join(' · ')} ·
    <b>DT ${showNumber(dienTich, 2)} ha</b>${rest.map((fact) => ` · ${fact}`)}`
}

/**
 * Silent until a figure is typed, so an empty form does not open with errors. Without a lot the
 * area counts as 0. Twins, month totals and locked months are looked at only on saving.
 */
function check(lot: WorkLot | undefined) {
  if (!Object.values(form.so).some((text) => text.trim())) return nothing
  const { loi, canh } = checkWork(workFilter.kind, form.so, lot?.dienTich ?? 0)
  return html`${loi.map((one) => html`<div class="text-danger">${one}</div>`)}
  ${canh.map((one) => html`<div class="text-warning-emphasis">⚠ ${one}</div>`)}`
}

function kindFields() {
  // Computed figures are worked out anew at each draw and never written into `form.so`.
  const values = withRates(workFilter.kind, form.so)
  return kindOfWork(workFilter.kind).fields.map((field) => {
    const id = `nvgsF_${field.key}`
    if (field.computed)
      return html`<div class="col-6 col-lg-3">
        <label class="form-label" for=${id}>${field.label}</label>
        <input class="form-control text-end" id=${id} readonly .value=${showNumber(values[field.key], 2)} />
      </div>`
    return textField({
      id,
      label: field.label,
      value: form.so[field.key] ?? '',
      change: (text) => (form.so[field.key] = text),
      number: field.type === 'so2' ? { amount: field.isAmount, max: field.max } : undefined,
      whole: field.type === 'so',
      required: field.required,
      suggested: field.suggestions,
      look: field.type === 'chu' ? 'col-12 col-sm-6' : 'col-6 col-lg-3',
    })
  })
}

/**
 * Drawing also does work: it fixes the day on which typing began, before `dayField` reads it, and
 * has a begun form kept on the device.
 */
export function formCard() {
  keepDay(form, typed())
  if (isBegun()) kept.keepSoon()
  else since = ''
  const lots = offered()
  const lot = chosenLot()
  const teams = hostPage
    .getDois()
    .filter(({ idphongban }) => !isOwnWork(idphongban))
    .map(({ idphongban = '', ten_doi = '' }) => ({ value: idphongban, label: ten_doi || idphongban }))
    .sort(byText(({ label }) => label))
  const points = hostPage
    .getTos()
    .filter(({ idphongban }) => form.team && idphongban === form.team)
    .map(({ idbophan = '' }) => ({ value: idbophan, label: pointName(idbophan) }))
  // Tells why the select is empty: no team yet, a list that could not be read, or a team or point
  // without lots.
  const firstLot = !form.team
    ? '--Chọn đội trước--'
    : lots.length
      ? '--Chọn lô--'
      : workData.noLots
        ? '(chưa đọc được danh mục lô — bấm ↻)'
        : '(đội/điểm tiếp nhận này chưa có lô trong danh mục)'
  // Choosing a team clears the point, which belongs to the old team. The old lot key may stay, but
  // the select shows it only while `chosenLot` finds it.
  return html`<section class="card mb-3" id="nvgsForm" data-entry-form>
    <h2 class="card-header h5 m-0">
      ${form.first ? `✎ Sửa biên bản ${kindName()} lô ${form.first.loCode} · ${showDay(form.first.ngay)}` : `📝 Lập biên bản ${kindName()}`}
    </h2>
    <fieldset class="card-body" ?disabled=${saving}>
      ${takenBackNote(since)} ${ownWorkNote()}
      <div class="row g-2 mb-2">
        ${selectField('nvgsDoi', 'Đội sản xuất', [teams, form.team, '--Chọn đội--'], (team) => Object.assign(form, { team, point: '' }))}
        ${selectField('nvgsTo', 'Điểm tiếp nhận', [points, form.point, '--Mọi điểm tiếp nhận--'], (point) => (form.point = point))}
        ${selectField(
          'nvgsLo',
          'Lô',
          [lots.map((one) => ({ value: one.loKey, label: lotLabel(one) })), lot ? form.lot : '', firstLot],
          (chosen) => (form.lot = chosen),
        )}
      </div>
      <p id="nvgsLoInfo" class="mb-2">${lot ? lotFacts(lot) : nothing}</p>
      <div class="row g-2 mb-2">${dayField('nvgsNgay', 'Ngày', form, 'col-12 col-sm-6 col-lg-3')} ${kindFields()}</div>
      <div id="nvgsKiem" class="mb-2" role="status">${check(lot)}</div>
      ${closingFields('nvgs', form, 'Nhận xét, kiến nghị')} ${proof.view()}
      <div class="k-bar mt-3">
        ${busyButton(form.first ? 'Lưu sửa' : 'Lưu biên bản', sendWorkMinutes, { id: 'nvgsGui', busy: 'Đang lưu…' })}
        <button type="button" class="btn btn-outline-secondary" @click=${() => xoaForm()}>Xoá trắng</button>
      </div>
    </fieldset>
  </section>`
}
