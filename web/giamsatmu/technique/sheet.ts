// The sheet on which a supervisor scores a tapper in the field: readings and faults of ten trees; below it the earlier ones.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { keptFinding } from '#giamsatmu/entries/kept-finding'
import { addEntry, findingBase, isDayMeant } from '#giamsatmu/entries/save'
import { dates, showFigure, figureTile, figureTiles, saveFailed } from '#giamsatmu/page'
import { unitChoice } from '#giamsatmu/unit-choice'
import type { InspectedTree } from '#records/supervision-entries'
import { today } from '#utils/dates'
import { askBeforeLeaving } from '#utils/page/leaving'
import { me } from '#utils/me'
import { whenSent } from '#utils/network'
import { numberOf, readingOf } from './core/reading'
import {
  isFaceDown,
  KT_CAY,
  KT_LOI,
  KT_MIENG_TEN,
  KT_SAU,
  ktDiem,
  ktHaoDam,
  NOTICE,
  PANELS,
  RHYTHMS,
  shortLabel,
} from './core/scale'
import { byCount, isInspected, scoreSheet } from './core/score'
import { inspections, ktLoadList } from './list'

/**
 * Readings stay here as the text that was typed, so an untouched field ('') can be told from a
 * typed 0; stored() turns them into numbers.
 */
interface Tree {
  depths: [string, string, string]
  bark: string
  /**
   * Codes ticked by hand. The checkboxes add and delete in place, so each tree needs a Set of its
   * own.
   */
  faults: Set<string>
}
/**
 * A function, since ktReset needs new rows each time: typing and ticking change the arrays and
 * Sets in place, and a shared set of rows would carry one tapper's marks over to the next.
 */
const trees = () => Array.from({ length: KT_CAY }, (): Tree => ({ depths: ['', '', ''], bark: '', faults: new Set() }))

/**
 * The selects write strings here, hence bang is '1' and goes through Number() before it is stored
 * or looked up. The object is changed in place and never replaced, because keptFinding below holds
 * a reference to it.
 */
const sheet = {
  phanCao: '',
  lo: '',
  ghiChu: '',
  mieng: 'ngua_ns',
  tuoi: '12' as keyof typeof KT_SAU,
  nhip: 'd3',
  bang: '1',
  bo2: false,
  cay: trees(),
}
/** Ids of readings with too many digits. */
const wrong = new Set<string>()
/** Meanwhile nothing is typed: the sheet is emptied afterwards. */
let saving = false
/**
 * The day is passed as a function, so the workers and points on offer follow the date picked later
 * on the form.
 */
const units = unitChoice({ team: 'ktDoi', point: 'ktTo', worker: 'ktCN' }, { day: () => dates.ktNgay })

/**
 * Trees are numbered from 1 by their position. Fault codes come out in the order of KT_LOI,
 * whatever the order of ticking.
 */
const stored = (): InspectedTree[] =>
  sheet.cay.map(({ depths, bark, faults }, at) => ({
    stt: at + 1,
    doSau: depths.map(numberOf),
    haoDamCm: numberOf(bark),
    loi: KT_LOI.filter(({ code }) => faults.has(code)).map(({ code }) => code),
  }))

/**
 * Settings of the cut, the day and the units do not count as typed, so a sheet just emptied by
 * ktReset is no longer typed although its settings stay. A typed "0" does count, being a non-empty
 * string.
 */
const isSheetTyped = () =>
  sheet.cay.some(({ depths, bark, faults }) => depths.some(Boolean) || bark || faults.size) ||
  !!(sheet.phanCao || sheet.lo || sheet.ghiChu)

/**
 * The form reports its events to kept.changed, open() takes back what was kept, and ktReset()
 * drops it.
 */
const kept = keptFinding('kythuat', sheet, units, 'ktNgay', isSheetTyped)
askBeforeLeaving(isSheetTyped)

/** What the cut type decides by itself. */
export function ktKhoaTheoMieng() {
  // For other cut types the checkbox is disabled; without this line an earlier tick would still be
  // saved and would still raise the limit in standard().
  if (sheet.mieng !== 'ngua_ns') sheet.bo2 = false
  // The select for the tapping age is locked for these types, so the value has to be set here.
  // Changing back to a face-up type leaves it at '3' until somebody chooses again.
  if (isFaceDown(sheet.mieng)) sheet.tuoi = '3'
  redraw()
}

/** Points, grade and counts of the sheet as it stands. */
export const ktCalc = () => scoreSheet(stored(), sheet.mieng, sheet.tuoi)

/** For the next tapper of the same team: the settings of the cut stay. */
export function ktReset() {
  // Assigning into the same object keeps the reference that keptFinding holds valid.
  Object.assign(sheet, { phanCao: '', lo: '', ghiChu: '', cay: trees() })
  // Field ids such as ktS_1_1 are the same on the next sheet: an id left here would mark an empty
  // field red and block saving, and a text left in `shown` would pass for what was typed before.
  wrong.clear()
  shown.clear()
  kept.drop()
  // Team and point stay. set() also redraws, so it comes last, when everything else is already
  // emptied.
  units.set({ worker: '' })
}

export async function ktSave() {
  // These are getters: a worker or point that is no longer offered, for instance after another day
  // was picked, reads as '' here. The check for a worker below therefore also catches an outdated
  // choice.
  const { team, point, worker } = units
  if (!team) return showToast('Chọn đội', 'error')
  if (!worker) return showToast('Chọn công nhân được kiểm tra', 'error')
  if (wrong.size) return showToast('Có ô số gõ quá số chữ số (ô viền đỏ) — sửa lại trước khi lưu', 'error')
  const { total, grade, counts } = ktCalc()
  const cay = stored()
  if (!isInspected(cay)) return showToast('Chưa nhập số đo hay lỗi nào', 'error')
  // Dates are compared as text, which works because year, month and day stand in this order with
  // leading zeros.
  if (dates.ktNgay > today()) return showToast('Ngày kiểm tra chưa đến', 'error')
  if (!(await isDayMeant(dates.ktNgay))) return
  const { phanCao, lo, ghiChu, mieng, tuoi, nhip, bang, bo2 } = sheet
  let sent
  // The flag is read only while drawing, so it takes the redraw to make the card inert. Otherwise
  // something typed during the sending would be lost in ktReset().
  saving = true
  redraw()
  try {
    // Points, grade and counts are stored beside the readings they were computed from. A face-down
    // cut stores null as its panel; for the others a panel that does not give a number other than
    // 0 becomes 1.
    sent = await addEntry({
      ...findingBase({ day: dates.ktNgay, team, point, worker }),
      loai: 'kiemtra',
      phanCao: phanCao.trim(),
      lo: lo.trim(),
      ghiChu: ghiChu.trim(),
      mieng,
      tuoiCao: tuoi,
      nhip,
      bangCao: isFaceDown(mieng) ? null : Number(bang) || 1,
      bo2,
      soCay: KT_CAY,
      cay,
      diemTru: total,
      xepLoai: grade,
      demLoi: counts,
      vanBan: NOTICE,
    })
  } catch (error) {
    // Returning here skips ktReset(), so the sheet stays filled for another try; `finally` still
    // runs and unlocks the form.
    return saveFailed(error)
  } finally {
    saving = false
    redraw()
  }
  // One decimal only where there is a fraction: 7 is shown with none, 7.5 with one.
  const result = `${grade} (${showFigure(total, total % 1 ? 1 : 0)}đ trừ)`
  // Not sent is no failure: the entry is kept on the device and goes out later. The sheet is
  // therefore emptied in both cases, and entering it again would make a second entry.
  if (sent) showToast(`Đã lưu phiếu — ${result}`, 'success')
  else showToast(`Chưa gửi được: phiếu ${result} đã giữ trên máy, sẽ tự gửi ${whenSent()}.`, 'info')
  // Emptied before the list is loaded, so the next tapper need not wait for the network.
  ktReset()
  await ktLoadList()
}

// ---- readings

const hints = {
  2: 'Tối đa 2 chữ số (1 số nguyên + 1 số lẻ, vd 12 = 1,2 mm)',
  3: 'Tối đa 3 chữ số (2 số nguyên + 1 số lẻ, vd 123 = 12,3 cm)',
}

/**
 * Puts a text where its field id says: ktS_3_2 is the second depth of tree 3, cay[2].depths[1],
 * and ktD_10 is the bark of tree 10, cay[9].bark. The ids built in tree() must keep this pattern.
 */
function keep(id: string, text: string) {
  const [, kind, tree, reading] = /^kt([SD])_(\d+)(?:_(\d))?$/.exec(id) ?? []
  const row = sheet.cay[Number(tree) - 1]
  // An id that does not match leaves `tree` undefined, its number is NaN, and no row is found; a
  // tree number out of range ends here too.
  if (!row) return
  if (kind === 'S') row.depths[Number(reading) - 1] = text
  else row.bark = text
}

/** While somebody types. */
export function ktGoSo(field: HTMLInputElement, most: 2 | 3) {
  // readingOf also gets the text that stood in the field before this keystroke, or undefined at
  // the first one.
  const { text, wrong: tooLong } = readingOf(field.value, most, shown.get(field.id))
  field.value = text
  shown.set(field.id, text)
  // Removing the id as soon as the text fits lifts the red border and lets ktSave() pass again.
  if (tooLong) wrong.add(field.id)
  else wrong.delete(field.id)
  // Must come before the redraw, which writes the sheet's value back into the field and would
  // otherwise undo the keystroke.
  keep(field.id, text)
  redraw()
}
/**
 * The last text of each field by its id, as readingOf returned it. Functions further up use it
 * too, but they run only after the module has loaded.
 */
const shown = new Map<string, string>()

/**
 * live() compares with what really stands in the field, not with the last value drawn, so the
 * field is corrected even when the sheet's value has not changed. `most` sets both the digit limit
 * and the hint: 2 for depths, 3 for bark.
 */
const reading = (id: string, value: string, placeholder: string, most: 2 | 3, label: string) =>
  html`<input
    class=${wrong.has(id) ? 'form-control text-center is-invalid' : 'form-control text-center'}
    style="width:4.2rem;padding-inline:.3rem;background-image:none"
    id=${id}
    inputmode="numeric"
    autocomplete="off"
    placeholder=${placeholder}
    aria-label=${label}
    aria-invalid=${wrong.has(id)}
    title=${wrong.has(id) ? hints[most] : nothing}
    .value=${live(value)}
    @input=${({ target }: Event) => ktGoSo(target as HTMLInputElement, most)}
  />`

/**
 * Computed faults get no checkbox, so they cannot be ticked by hand.
 */
const tickable = KT_LOI.filter(({ computed }) => !computed)
const points = (value: number) => showFigure(value, value % 1 ? 1 : 0)

/**
 * `faults` must be the row's own Set, not a copy, because the checkboxes change it directly.
 * `scored.faults` is what the scoring counted for this tree and is only shown. The points in a
 * checkbox's title depend on the cut type, so they change with that select.
 */
function tree({ depths, bark, faults }: Tree, at: number, scored: { points: number; faults: string[] }) {
  const number = at + 1
  return html`<div class="card card-body p-2 mb-2" role="group" aria-label="Cây ${number}">
    <div class="d-flex flex-wrap align-items-center gap-2">
      <strong style="min-width:2.2rem">#${number}</strong>
      ${depths.map((value, place) =>
        reading(`ktS_${number}_${place + 1}`, value, String(place + 1), 2, `Cây ${number}, đót ${place + 1} (mm)`),
      )}
      ${reading(`ktD_${number}`, bark, 'cm', 3, `Cây ${number}, hao dăm (cm)`)}
      <span class="k-push text-end" id="ktP_${number}"
        ><strong class=${scored.points ? 'text-danger' : ''}>${points(scored.points)}</strong>
        ${scored.faults.length ? html`<br /><small>${scored.faults.map(shortLabel).join(', ')}</small>` : nothing}</span
      >
    </div>
    <div class="mt-2">
      ${tickable.map(({ code, label }) => {
        const on = faults.has(code)
        return html`<label class=${on ? 'chk on' : 'chk'} title="${label} — trừ ${points(ktDiem(code, sheet.mieng))}đ"
          ><input
            class="form-check-input"
            type="checkbox"
            id="ktL_${number}_${code}"
            .checked=${live(on)}
            @change=${({ target }: Event) => {
              if ((target as HTMLInputElement).checked) faults.add(code)
              else faults.delete(code)
              redraw()
            }}
          />${shortLabel(code)}</label
        >`
      })}
    </div>
  </div>`
}

// ---- the standard in force, and the result

const one = (value: number) => showFigure(value, 1)

function standard() {
  const { dungMin, dungMax, nheMin, nheMax } = KT_SAU[sheet.tuoi]
  const { min, max, nangTu, hv } = ktHaoDam(sheet.mieng, sheet.nhip, Number(sheet.bang))
  // BO-2 moves the upper limit, and with it the start of the slight excess: a max of 1.5 becomes
  // 1.6 and the slight excess starts at 1.7. The limit of the severe one, nangTu, is not moved.
  // Where min is 0, only the upper limit is shown.
  const most = max + (sheet.bo2 ? 0.1 : 0)
  return html`Chuẩn đang áp dụng: độ sâu cạo đúng <strong>${one(dungMin)} – ${one(dungMax)} mm</strong> (sát khi
    &lt;${one(dungMin)}; cạn nhẹ ${one(nheMin)}–${one(nheMax)}; cạn nặng &gt;${one(nheMax)})<br />
    Hao dăm 1 lát (để tick mỏng/dày dăm):
    <strong>${min ? `${one(min)} – ${one(most)}` : `≤ ${one(most)}`}</strong>
    mm${sheet.bo2 ? ' (đã cộng 0,1 mm cho BO-2)' : ''} · dày dăm nhẹ ${one(most + 0.1)}–${one(nangTu)} · dày dăm nặng
    &gt;${one(nangTu)} · hao vỏ tối đa <strong>${hv}</strong><br />
    <small
      >Gõ số không cần dấu phẩy: đót <strong>12</strong> = 1,2 mm, <strong>08</strong> = 0,8 mm · hao dăm
      <strong>123</strong> = 12,3 cm (đo từ vị trí xả tới miệng cạo hiện tại). Mỗi cây đót 3 điểm — lỗi độ sâu tính theo
      điểm NẶNG NHẤT của cây đó; điểm trừ cộng trên cả ${KT_CAY} cây.</small
    >`
}

/**
 * Grades not listed here get the colour for good in result().
 */
const gradeColours: Record<string, string> = { Kém: 'var(--k-bad)', 'Trung bình': 'var(--k-warn)' }

function result({ total, grade, counts }: ReturnType<typeof ktCalc>) {
  const faults = byCount(counts).map(([code, count]) => `${shortLabel(code)} ×${count}`)
  return figureTiles([
    figureTile(
      points(total),
      `Tổng điểm trừ (${KT_CAY} cây)`,
      'var(--k-bad)',
      faults.join(' · ') || 'chưa ghi lỗi nào',
    ),
    figureTile(
      grade,
      'Xếp loại tay nghề',
      gradeColours[grade] ?? 'var(--k-ok)',
      `thang Phụ lục 01 — ${isFaceDown(sheet.mieng) ? 'miệng úp' : 'miệng ngửa'}`,
    ),
  ])
}

// ---- the form

type Text = 'phanCao' | 'lo' | 'ghiChu'
/**
 * Writes to the sheet without a redraw, since nothing else on the form is computed from these
 * texts.
 */
const text = (key: Text, id: string, label: string) =>
  html`<div class=${key === 'ghiChu' ? 'flex-fill' : ''}>
    <label class="form-label" for=${id}>${label}</label>
    <input
      class="form-control"
      id=${id}
      autocomplete="off"
      .value=${live(sheet[key])}
      @input=${({ target }: Event) => (sheet[key] = (target as HTMLInputElement).value)}
    />
  </div>`

type Setting = 'mieng' | 'tuoi' | 'nhip' | 'bang'
/**
 * Every change runs through ktKhoaTheoMieng(), which applies the rules of the cut type and
 * redraws. A non-empty `locked` both disables the select and explains why in its title.
 */
const setting = (key: Setting, id: string, label: string, options: [string, string][], locked = '') =>
  html`<div>
    <label class="form-label" for=${id}>${label}</label>
    <select
      class="form-select"
      id=${id}
      title=${locked || nothing}
      ?disabled=${!!locked}
      @change=${({ target }: Event) => {
        Object.assign(sheet, { [key]: (target as HTMLSelectElement).value })
        ktKhoaTheoMieng()
      }}
    >
      ${choices(
        options.map(([value, name]) => ({ value, label: name })),
        sheet[key],
      )}
    </select>
  </div>`

/** The trees of the sheet. */
export const ktRender = (scored = ktCalc()) => sheet.cay.map((row, at) => tree(row, at, scored.trees[at]!))

function inspection() {
  // Scored once per drawing and handed to both the rows and the totals, so the two agree.
  const scored = ktCalc()
  const down = isFaceDown(sheet.mieng)
  const bo2 = sheet.mieng === 'ngua_ns'
  // Events bubble up to here after the field's own handler has updated the sheet. Both kinds are
  // needed: text fields write on input, selects and checkboxes on change.
  return html`<section class="card mb-3" data-entry-form @input=${kept.changed} @change=${kept.changed}>
    <h2 class="card-header h5 m-0">Phiếu kiểm tra kỹ thuật cạo</h2>
    <div class="card-body" ?inert=${saving}>
      ${kept.note()}
      <div class="k-bar align-items-end mb-2">
        <div>
          <label class="form-label" for="ktNgay">Ngày</label>
          ${dateField({
            id: 'ktNgay',
            value: dates.ktNgay,
            max: today(),
            change: (day) => {
              dates.ktNgay = day
              redraw()
            },
          })}
        </div>
        ${units.select('team', { required: true })} ${units.select('point')}
        ${units.select('worker', { required: true })} ${text('phanCao', 'ktPhan', 'Phần cạo')}
        ${text('lo', 'ktLo', 'Lô')}
      </div>
      <div class="k-bar align-items-end mb-3">
        ${setting('mieng', 'ktMieng', 'Loại miệng', Object.entries(KT_MIENG_TEN))}
        ${setting(
          'tuoi',
          'ktTuoi',
          'Tuổi cạo',
          [
            ['12', 'Năm 1 – 2'],
            ['3', 'Từ năm 3'],
          ],
          down ? 'Miệng úp: tuổi cạo ≥ 3' : '',
        )}
        ${setting(
          'nhip',
          'ktNhip',
          'Nhịp cạo',
          RHYTHMS.map((rhythm) => [rhythm, rhythm]),
        )}
        ${setting(
          'bang',
          'ktBang',
          'Bảng cạo',
          PANELS.map((panel) => [String(panel), `Bảng ${panel}`]),
          down ? 'Miệng úp không áp dụng bảng cạo' : '',
        )}
        <label
          class="chk mb-0"
          id="ktBo2Nhan"
          style=${bo2 ? '' : 'opacity:.55'}
          title=${bo2 ? nothing : 'Cộng thêm 0,1 mm chỉ áp dụng cho miệng ngửa nguyên sinh'}
          ><input
            class="form-check-input"
            type="checkbox"
            id="ktBo2"
            ?disabled=${!bo2}
            .checked=${live(sheet.bo2)}
            @change=${({ target }: Event) => {
              sheet.bo2 = (target as HTMLInputElement).checked
              redraw()
            }}
          />Bảng BO-2 (+0,1 mm)</label
        >
      </div>
      <p id="ktChuan" class="alert alert-light border mb-3">${standard()}</p>
      <div id="ktRows">${ktRender(scored)}</div>
      <div id="ktTong" class="my-3">${result(scored)}</div>
      <div class="k-bar align-items-end">
        ${text('ghiChu', 'ktGhiChu', 'Ghi chú')} ${busyButton('💾 Lưu phiếu', ktSave)}
      </div>
    </div>
  </section>`
}

/**
 * Who may not write sees only the earlier inspections.
 */
export const view = () => html`${me.writes ? inspection() : nothing} ${inspections()}`
export async function open() {
  // What was kept is put back first, without waiting for the list.
  await kept.takeBack()
  await ktLoadList()
}
