// `SlHienTrang`: a lot's inventories, the form of one, and what changed between them.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { ask, askOnce, showAlert, showConfirm } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { empty, redraw } from '#components/screens'
import { showToast } from '#components/toast'
import type { LotCondition } from '#records/lot-conditions'
import { conditionValue as valueOf } from './condition-values'
import { type ConditionPeriod, PeriodExists, SanluongCondition } from './conditions'
import { treeDensityFault, type FieldChange, TREE_COUNTS } from '#sanluong/conditions/core/condition-rules'
import { type DossierContext, type DossierRecord, SanluongDossier } from '#sanluong/dossier'
import { type Draft, draftField, isTyped } from '#sanluong/dossier/draft'
import { showDay, today } from '#utils/dates'
import { askBeforeLeaving } from '#utils/page/leaving'
import { publish } from '#utils/modules'
import { readNumber, showNumber } from '#utils/numbers'

/**
 * Names of the figures the form reads and writes; in the draft each has the prefix `ht_`. save()
 * collects just these, so a field drawn in form() but absent here would not be stored.
 */
const FIELDS = [...TREE_COUNTS, 'dienTich', 'kcTrong', 'hangDat', 'namCao', 'ghiChu'] as const

interface State {
  mode: 'view' | 'edit' | 'diff'
  /** The day for which the form was opened, what it showed of a stored period, and where other figures came from. */
  asOf: string
  shown?: ConditionPeriod
  from: string
  draft: Draft
}
/**
 * Builds a new object on each call, since add() and setMode() change a state in place and lots
 * must not share one.
 */
const fresh = (): State => ({ mode: 'view', asOf: '', from: '', draft: {} })
/** By lot key: a form that somebody left is still there when they come back to the lot. */
const states = new Map<string, State>()
// Looks at the states of all lots, not just the open one, because a form left on another lot is
// still unsaved.
askBeforeLeaving(() => [...states.values()].some(({ mode, draft }) => mode !== 'view' && isTyped(draft)))
const stateOf = (key: string) => {
  if (!states.has(key)) states.set(key, fresh())
  return states.get(key)!
}
/**
 * Falsy while no lot is open; the handlers then have nothing to work on.
 */
const current = () => {
  const lot = SanluongDossier.record()
  return lot && { lot, state: stateOf(lot.key) }
}
/**
 * The function that render() returns holds the periods it loaded, so a mere redraw would go on
 * showing the old ones after a save or a deletion. Opening the tab again loads them anew.
 */
const again = () => SanluongDossier.openTab('hientrang')
const setMode = (mode: State['mode']) => () => {
  const now = current()
  if (now) now.state.mode = mode
  redraw()
}

/**
 * Drops the state before the tab opens, so the lot starts again in view mode without the old
 * draft.
 */
function stored(key: string) {
  states.delete(key)
  again()
}

/**
 * These four stay text as they are: namCao is a year, not an amount, and must not be formatted as
 * one.
 */
const textOf = (name: (typeof FIELDS)[number], value: unknown) =>
  /^(kcTrong|hangDat|ghiChu|namCao)$/.test(name) ? String(value ?? '') : showNumber(value)

export const SlHienTrang = {
  /** Opens the form for a closing day: the period of that day, else a new one that begins with what is known. */
  async add(day?: string) {
    // Lot and state are taken before the first await, so the form lands in the state of the lot
    // where it was asked for, even if another is opened while the periods load.
    const now = current()
    if (!now) return
    const { lot, state } = now
    const asOf = (day || today()).slice(0, 10)
    const periods = await SanluongCondition.load(lot.code)
    // Three sources in order: the period of that very day, else the latest one before it, else the
    // map. The map is read only when the first two give nothing.
    const shown = SanluongCondition.ofDate(periods, asOf)
    const before = shown ? undefined : SanluongCondition.previous(periods, asOf)
    const map = shown || before ? null : await SanluongCondition.fromMap(lot.code)
    // Stays empty when the day's own period is shown, and form() then leaves out the line about
    // prefilled figures. A lot in 3 map pieces gives "bản đồ — cộng 3 mảnh".
    let from = before ? `kỳ ${showDay(before.asOf)}` : ''
    if (map) from = `bản đồ${map._manh > 1 ? ` — cộng ${map._manh} mảnh` : ''}`
    const known = (shown ?? before ?? map ?? {}) as Partial<LotCondition>
    const draft: Draft = { ht_asOf: asOf }
    // The map figures have no dienTich, so a form that begins with the map leaves the area empty.
    for (const name of FIELDS) {
      // The map has zeros where nothing was counted; the note of another period is not this one's.
      const value = map ? known[name] || '' : name === 'ghiChu' && !shown ? '' : known[name]
      draft[`ht_${name}`] = textOf(name, value)
    }
    // Fills the same object that `states` holds. `shown` is assigned even when undefined,
    // otherwise a period from an earlier opening would remain and save() would compare with it.
    Object.assign(state, { mode: 'edit', asOf, shown, from, draft } satisfies State)
    redraw()
  },
  edit: (day: string) => SlHienTrang.add(day),
  // Throws the whole state away without asking; the next stateOf() makes a fresh one in view mode.
  cancel() {
    const now = current()
    if (now) states.delete(now.lot.key)
    redraw()
  },
  diff: setMode('diff'),
  back: setMode('view'),
  /** The box with the sum of the groups follows the typing. */
  sum: redraw,

  // Writes in up to two attempts: the first refuses to touch a period this form has not shown, the
  // second runs only after the user agrees to overwrite. Each failure returns before stored(), so
  // the draft survives.
  async save() {
    const now = current()
    if (!now) return
    const { lot, state } = now
    const typed = Object.fromEntries(FIELDS.map((name) => [name, (state.draft[`ht_${name}`] ?? '').trim()]))
    const asOf = state.draft.ht_asOf || state.asOf
    const entries = { ...typed, loCode: lot.code, asOf }
    // The day can be altered in the form. Opened for 2024-01-01 and saved as 2024-06-30, the shown
    // period no longer applies: comparing with it would write only the differences and leave the
    // new period without its unchanged figures.
    const shown = asOf === state.shown?.asOf ? state.shown : undefined
    if (!(await askOnce(doubtsOf(typed, lot), state))) return
    try {
      await SanluongCondition.save(entries, { shown, onlyNew: !shown })
    } catch (error) {
      // Only PeriodExists leads to the question; after any other error `replace` is false and the
      // message is shown below.
      const replace =
        error instanceof PeriodExists &&
        (await ask({
          title: 'Đã có kỳ kiểm kê này',
          text: error.message,
          yes: 'Ghi đè số liệu',
          no: 'Giữ lại',
          danger: true,
        }))
      // Whoever chooses to keep the stored period gets no error message and returns to the form as
      // typed.
      if (!replace) return error instanceof PeriodExists ? undefined : failed('Không lưu được:\n\n', error)
      try {
        // Without `shown` and `onlyNew` all the form's fields are written over the stored period,
        // and a number left empty removes the stored one.
        await SanluongCondition.save(entries)
      } catch (problem) {
        return failed('Không lưu được:\n\n', problem)
      }
    }
    showToast('Đã lưu kỳ kiểm kê', 'success')
    stored(lot.key)
  },
  async del(day: string) {
    const lot = SanluongDossier.record()
    // Nothing is deleted unless a lot is open and the question is answered with yes.
    if (!lot || !(await showConfirm(`Xoá kỳ kiểm kê ngày ${showDay(day)} của lô ${lot.code}?`))) return
    try {
      await SanluongCondition.remove(lot.code, day)
    } catch (error) {
      return failed('Không xoá được: ', error)
    }
    stored(lot.key)
  },
}

/** An area that is not the lot's is mostly a slip, and so are more trees than stand on it. */
function doubtsOf(typed: Record<string, string>, { lo }: DossierRecord) {
  // An unknown lot area becomes 0, which switches off both doubts. With 10 ha on record, 11 ha
  // typed passes, since the difference must exceed 1 ha, while 11,5 ha is questioned.
  const [area, known] = [readNumber(typed.dienTich), Number(lo?.dienTich) || 0]
  const isOther = area && known && Math.abs(area - known) > known * 0.1
  // Density is measured on the recorded area, not the typed one: on 10 ha, more than 10.000 trees
  // raise a doubt. The inner array lets flatMap drop the undefined of a density without fault.
  return [
    ...(isOther ? [`Diện tích ${showNumber(area, 2)} ha, danh mục lô ghi ${showNumber(known, 2)} ha`] : []),
    ...[treeDensityFault(typed, known)].flatMap((fault) => fault?.text ?? []),
  ]
}

const failed = (what: string, error: unknown) => showAlert(what + reasonOf(error))

// ---- the tab

export async function render(lot: DossierRecord, { canEditLo }: Partial<DossierContext>) {
  // Loaded once per opening of the tab; the returned function draws synchronously from these
  // periods and looks up the state afresh on each redraw.
  const periods = await SanluongCondition.load(lot.code)
  // Without a canEditLo in the context, editing is allowed.
  const mayEdit = canEditLo?.(lot) ?? true
  return () => {
    const state = stateOf(lot.key)
    // A state left in edit mode falls through to the list when the user may not edit this lot.
    if (state.mode === 'edit' && mayEdit) return form(state)
    return state.mode === 'diff' ? changes(periods) : list(periods, mayEdit)
  }
}

const quiet = 'btn btn-outline-secondary'

function list(periods: readonly ConditionPeriod[], mayEdit: boolean) {
  // The arrow calls add() without an argument, so the form opens for today.
  const add = mayEdit ? busyButton('＋ Nhập kỳ kiểm kê', () => SlHienTrang.add(), { busy: 'Đang mở…' }) : nothing
  if (!periods.length) return empty('Lô này chưa có kỳ kiểm kê nào.', add, '🌿')
  return html`<div class="k-bar mb-3">
      ${add}
      <button type="button" class=${quiet} @click=${() => SlHienTrang.diff()}>🔀 Thay đổi 5 năm</button>
    </div>
    <div class="d-grid gap-3">${periods.map((period) => card(period, mayEdit))}</div>`
}

function card(period: ConditionPeriod, mayEdit: boolean) {
  const { asOf, nguon, ghiChu, updatedByName } = period
  // Leaves out figures that are not known but keeps 0, which is a count. The note is not in WATCH
  // and is drawn separately below.
  const shown = SanluongCondition.WATCH.filter(
    ({ k }) => period[k] !== undefined && period[k] !== null && period[k] !== '',
  )
  return html`<section class="card">
    <div class="card-header k-bar align-items-center">
      <h3 class="h6 m-0">📋 Kỳ ${showDay(asOf)}</h3>
      <small class="text-secondary"
        >${nguon === 'kkvc' ? 'từ file kiểm kê' : 'nhập trên ứng dụng'}${updatedByName ? ` · ${updatedByName}` : ''}</small
      >
      ${
        mayEdit
          ? html`<span class="k-push"
              ><button type="button" class="btn btn-link" @click=${() => SlHienTrang.edit(asOf)}>Sửa</button
              ><button type="button" class="btn btn-link text-danger" @click=${() => SlHienTrang.del(asOf)}>
                Xoá
              </button></span
            >`
          : nothing
      }
    </div>
    <div class="card-body">
      <dl class="k-facts sld-two">
        ${shown.map(
          ({ k, n, unit, dec }) =>
            html`<div>
              <dt>${n}</dt>
              <dd>${valueOf(k, period[k], dec)} ${unit}</dd>
            </div>`,
        )}
      </dl>
      ${SanluongCondition.hasCount(period) ? nothing : html`<p class="text-secondary m-0">Kỳ này chưa đếm cây.</p>`}
      ${ghiChu ? html`<p class="k-lines mt-2 mb-0">${ghiChu}</p>` : nothing}
    </div>
  </section>`
}

function form(state: State) {
  const { draft, from, shown } = state
  const trees = Object.fromEntries(TREE_COUNTS.map((name) => [name, draft[`ht_${name}`]]))
  // Works on the raw draft text at each redraw. Groups of 700, 200, 50 and 50 against a total of
  // 990 give `tong` 1000 and `lech` -10, shown as 10 trees "dư"; a positive `lech` is "thiếu".
  const { ok, tong, lech } = SanluongCondition.check(trees)
  // With all five boxes empty 0 equals 0, so `ok` is true and a period without a count can be
  // saved; the sum then shows a dash instead of a tick.
  const counted = TREE_COUNTS.some((name) => trees[name]?.trim())
  // Each keystroke in a tree box must cause a redraw, since the sum and the disabled state of the
  // save button are worked out only while drawing.
  const tree = (id: string, label: string) =>
    draftField(draft, { id: `ht_${id}`, label, type: 'count', changed: () => SlHienTrang.sum() })
  const why = 'Tổng 4 nhóm phải bằng cây kiểm kê mới lưu được'
  return html`<h3 class="h5">📋 Kỳ kiểm kê ${shown ? showDay(shown.asOf) : 'mới'}</h3>
    ${from ? html`<p>Điền sẵn theo <b>${from}</b> — sửa lại phần đã thay đổi.</p>` : nothing}
    <div class="row g-3">
      ${draftField(draft, { id: 'ht_asOf', label: 'Ngày chốt kiểm kê', type: 'date' })}
      ${draftField(draft, { id: 'ht_dienTich', label: 'Diện tích (ha)', type: 'decimal' })}
      ${tree('caykk', 'Cây kiểm kê (tổng)')}
      <div class="col-12">
        Tổng 4 nhóm
        <output id="ht_tong"
          >${
            !counted
              ? '—'
              : ok
                ? html`<b class="text-success">${showNumber(tong, 0)}</b> = cây kiểm kê ✓`
                : html`<b class="text-danger">${showNumber(tong, 0)}</b> · lệch ${lech > 0 ? 'thiếu' : 'dư'}
                    ${showNumber(Math.abs(lech), 0)} cây`
          }</output
        >
      </div>
      ${tree('slcc', 'Số lượng cây cạo')} ${tree('slchuac', 'Số lượng cây chưa cạo')} ${tree('slk1', 'Vườn cây nhóm 1')}
      ${tree('slk2', 'Vườn cây nhóm 2')}
      ${draftField(draft, { id: 'ht_kcTrong', label: 'Khoảng cách trồng', hint: 'vd 6,5x3' })}
      ${draftField(draft, { id: 'ht_hangDat', label: 'Hạng đất', hint: 'vd TC-II.1' })}
      ${draftField(draft, { id: 'ht_namCao', label: 'Năm cạo' })}
      ${draftField(draft, { id: 'ht_ghiChu', label: 'Ghi chú', rows: 2 })}
    </div>
    <p class="text-secondary mt-3">
      Nhóm 1 và nhóm 2 <b>khác đơn giá</b> nên tổng 4 nhóm phải bằng cây kiểm kê mới lưu được. Mỗi ngày chốt là một kỳ
      riêng — lưu kỳ mới <b>không xoá</b> kỳ cũ.
    </p>
    <div class="k-bar">
      ${busyButton('💾 Lưu', () => SlHienTrang.save(), { id: 'ht_save', disabled: !ok, title: ok ? undefined : why })}
      <button type="button" class=${quiet} @click=${() => SlHienTrang.cancel()}>Hủy</button>
      ${ok ? nothing : html`<span class="text-danger">${why}</span>`}
    </div>`
}

function changes(periods: readonly ConditionPeriod[]) {
  // Relies on the default of 5 years in changes(); the texts below name the same span and must
  // follow if it changes.
  const found = SanluongCondition.changes(periods)
  return html`<button type="button" class=${quiet} @click=${() => SlHienTrang.back()}>← Về danh sách kỳ</button>
    ${
      found.length
        ? html`<p class="mt-3">Số lần thay đổi <b>${found.length}</b> · Trong <b>5 năm gần nhất</b></p>`
        : html`<p class="mt-3">Lô này <b>không có thay đổi nào</b> giữa các kỳ kiểm kê trong 5 năm gần nhất.</p>`
    }
    ${found.map(
      ({ tu, den, thayDoi }) =>
        html`<h3 class="h6 mt-3">🔀 ${showDay(tu)} → ${showDay(den)} (${thayDoi.length} thay đổi)</h3>
          <ul class="list-unstyled d-grid gap-1">
            ${thayDoi.map(change)}
          </ul>`,
    )}
    <p class="text-secondary">
      Chỉ liệt kê trường thực sự đổi giá trị giữa hai kỳ liên tiếp. Kỳ nào chưa đếm cây thì các dòng cây không được so.
    </p>`
}

/**
 * The badge needs a delta that is neither null nor 0, so texts such as hangDat show only old and
 * new. From 10 to 12 trees reads "▲ +2 cây", from 12 to 10 "▼ 2 cây": the arrow stands for the
 * minus sign.
 */
const change = ({ k, n, cu, moi, delta, dec, unit }: FieldChange) =>
  html`<li>
    ${n}: <s class="text-secondary">${valueOf(k, cu, dec)}</s> → <b>${valueOf(k, moi, dec)}</b>
    ${
      delta
        ? html`<span class="badge text-bg-light border"
            >${delta > 0 ? '▲ +' : '▼ '}${showNumber(Math.abs(delta), dec)}${unit ? ` ${unit}` : ''}</span
          >`
        : nothing
    }
  </li>`

publish({ SlHienTrang })
