// The limits of the in-house standards, with what the factories have changed of them.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { showConfirm } from '#components/dialog'
import { numberField, readTyped, typedNumber } from '#components/fields/number-field'
import { failure, redraw } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { type StandardOverride, TCCS_OVERRIDES } from '#records/standard-overrides'
import { type Limit, type LimitTable, limitTables, type Overrides, type StandardCode } from '#sanxuat/core/limits'
import { parameterLabels } from '#sanxuat/core/parameters'
import { stageLabels } from '#sanxuat/core/stages'
import { TCCSSpecs } from '#sanxuat/standards'
import { answered, collection, db, deleteDoc, doc, getDocs, runTransaction, serverTimestamp } from '#utils/db'
import { me } from '#utils/me'
import { merge } from '#utils/together/merge'
import { notify } from '#utils/notify'
import { requireAdmin, tellFailed, mayAdminister, tellSaved } from './shared'

/**
 * Integer-like keys come first when an object is listed, so Object.entries offers 101, 102, 103
 * and 118 before 107HA and 107LA, whatever order they are written in here.
 */
const standards: Record<StandardCode, string> = {
  '101': 'TCCS 101 (SVR 3L, SVR 5, RSS)',
  '102': 'TCCS 102 (SVR 10, SVR 20)',
  '103': 'TCCS 103 (SVR CV40, CV50, CV60)',
  '107HA': 'TCCS 107 HA (Latex HA)',
  '107LA': 'TCCS 107 LA (Latex LA)',
  '118': 'TCCS 118 (SVR L)',
}
type Bound = 'min' | 'max'
/**
 * One row of the table. The limit is the built-in one; a changed bound is looked up apart from it,
 * by changedBound.
 */
interface Line {
  stage: string
  parameter: string
  limit: Limit
}

/**
 * Stage, then parameter, then bound. A bound that is absent here leaves the built-in one in force.
 */
type Specs = NonNullable<StandardOverride['specs']>

/**
 * The chosen standard; changedBound, fieldId and family read it, so their answers change with the
 * selection.
 */
let code = '101'
/**
 * Changed bounds by standard. The map is replaced as a whole and then handed on by apply; both
 * steps belong together.
 */
let overrides: Overrides = {}
/**
 * True after a failed load. Saving is disabled then, because the fields may not show what is
 * stored.
 */
let unread = false

/**
 * An unknown code, or an inherited name such as "constructor", gives an empty table and so no
 * lines.
 */
const defaultLimits = (standard: string): LimitTable =>
  Object.hasOwn(limitTables, standard) ? limitTables[standard as StandardCode] : {}

/** Limits of acids go by the kind of acid: they have no bounds of their own. */
const linesOf = (standard: string): Line[] =>
  Object.entries(defaultLimits(standard)).flatMap(([stage, limits]) =>
    Object.entries(limits ?? {}).flatMap(([parameter, limit]) =>
      limit && (limit.min !== undefined || limit.max !== undefined) ? { stage, parameter, limit } : [],
    ),
  )

const apply = () => TCCSSpecs.applyOverrides(overrides)

/**
 * The flag is cleared only once the new map has been applied. When the reading fails, the earlier
 * overrides stay in force, and the redraw shows the failure with a button that calls this again.
 */
export async function loadTCCSOverrides() {
  try {
    const { docs } = answered(await getDocs(collection(db, TCCS_OVERRIDES)))
    overrides = Object.fromEntries(docs.map((one) => [one.id, one.data() as StandardOverride]))
    apply()
    unread = false
  } catch (error) {
    console.warn('[TCCS]', error)
    unread = true
  }
  redraw()
}

export function selectTCCS(standard: string) {
  code = standard
  redraw()
}

/**
 * Undefined means that nobody changed this bound of the chosen standard; 0 is a real value and
 * must not be taken for that.
 */
const changedBound = ({ stage, parameter }: Line, bound: Bound) => overrides[code]?.specs?.[stage]?.[parameter]?.[bound]
/**
 * The save and the reset find the inputs by this id, so boundField has to use the same one. The
 * standard is part of it because stages and parameters may recur in several standards.
 */
const fieldId = ({ stage, parameter }: Line, bound: Bound) => `tccs-${code}-${stage}-${parameter}-${bound}`

export async function saveTCCSOverride() {
  if (!requireAdmin('Chỉ admin được sửa thông số TCCS')) return
  // Held from here on, as the selection can change while the transaction runs. The fields are all
  // read before the first await, while the code is still this one.
  const standard = code
  // Two entries for each line, min and then max. The check for crossed bounds relies on that
  // order.
  const typed = linesOf(standard).flatMap((line) =>
    (['min', 'max'] as const).map((bound) => {
      const input = document.getElementById(fieldId(line, bound)) as HTMLInputElement
      const text = input.value.trim()
      const shown = changedBound(line, bound)
      // A field whose text is still that of the stored number keeps the number itself instead of
      // reading the text back.
      const value = text === typedNumber(shown) ? (shown ?? null) : readTyped(text)
      // An empty field is not wrong: its null means that the built-in bound applies. Only text
      // that gives no number is refused.
      return { ...line, bound, input, value, wrong: !!text && value === null }
    }),
  )
  const bad = typed.find(({ wrong }) => wrong)
  if (bad) {
    bad.input.focus()
    return notify('Lỗi lưu TCCS: có ô không phải là số', 'error')
  }
  // Every value of the shifts would be marked as wrong.
  const crossed = typed.find(({ bound, value, limit }, at) => {
    // Each pair is judged once, at its max; the entry just before it is the min of the same line.
    if (bound === 'min') return false
    // An empty field counts with its built-in limit. With built-in limits 30 and 60, a typed min
    // of 70 and an empty max compare 70 with 60 and are refused. Equal bounds pass, and so does a
    // pair with one side open.
    const [least, most] = [typed[at - 1]!.value ?? limit.min, value ?? limit.max]
    return least !== undefined && most !== undefined && least > most
  })
  if (crossed) {
    crossed.input.focus()
    return notify(`Lỗi lưu TCCS: ${parameterName(crossed.parameter)}: Min lớn hơn Max`, 'error')
  }
  // Holds filled fields only. An emptied one is missing here but still present in what was shown,
  // and that difference is what tells the merge it was taken out.
  const mine: Specs = {}
  for (const { stage, parameter, bound, value } of typed)
    if (value !== null) ((mine[stage] ??= {})[parameter] ??= {})[bound] = value
  const shown = overrides[standard]?.specs ?? {}
  try {
    const place = doc(db, TCCS_OVERRIDES, standard)
    const specs = await runTransaction(db, async (transaction) => {
      // Read inside the transaction, so that what somebody else saved since the page was loaded
      // goes into the merge.
      const stored = (await transaction.get(place)).data() as StandardOverride | undefined
      const next: Specs = merge({ shown, mine, stored: stored?.specs ?? {} })
      const updatedBy = me.id || null
      // This replaces the whole document, so the merged specs must be complete. The function may
      // run again after a conflict; the state of the module is therefore changed only after it.
      transaction.set(place, { specs: next, updatedAt: serverTimestamp(), updatedBy })
      return next
    })
    // Takes the merged result, not what was typed, so changes of others show up here as well.
    overrides = { ...overrides, [standard]: { specs } }
    apply()
    notify(`Đã lưu thay đổi TCCS ${standard}`, 'success')
    redraw()
  } catch (error) {
    tellFailed('Lỗi lưu TCCS: ', error)
  }
}

export async function resetTCCSToDefault() {
  if (!requireAdmin('Chỉ admin được khôi phục TCCS')) return
  const standard = code
  // The standard named in the question is the one that is deleted, even if the selection changes
  // meanwhile.
  if (!(await showConfirm(`Khôi phục TCCS ${standard} về mặc định? Tất cả tùy chỉnh sẽ bị xóa.`))) return
  try {
    await tellSaved(deleteDoc(doc(db, TCCS_OVERRIDES, standard)), `Đã khôi phục mặc định TCCS ${standard}`)
    // Reached only after the deletion went through. The other standards keep their overrides.
    const { [standard]: _gone, ...others } = overrides
    overrides = others
    apply()
    for (const line of linesOf(standard))
      for (const bound of ['min', 'max'] as const) {
        const input = document.getElementById(fieldId(line, bound)) as HTMLInputElement | null
        if (input) input.value = ''
      }
    redraw()
  } catch (error) {
    tellFailed('Lỗi: ', error)
  }
}

/**
 * Chooses the set of stage names: 107HA and 107LA give latex, 102 gives svr1020, the rest other.
 */
const family = () => (code.startsWith('107') ? 'latex' : code === '102' ? 'svr1020' : 'other')
const parameterName = (parameter: string) =>
  parameter === '_phSpec' ? 'pH mương (đầu / giữa / cuối)' : (parameterLabels[parameter] ?? parameter)

/** On a phone an empty field shows it by itself. */
const usual = (line: Line, bound: Bound) =>
  html`<td
    class=${changedBound(line, bound) === undefined ? 'k-num k-off' : 'k-num'}
    data-label="${bound === 'min' ? 'Min' : 'Max'} mặc định"
  >
    ${typedNumber(line.limit[bound])}
  </td>`

/**
 * The value is the changed bound alone and the placeholder the built-in one, so an emptied field
 * shows what will apply. Who may not write can still read it.
 */
const boundField = (line: Line, bound: Bound) =>
  html`<td data-label=${bound === 'min' ? 'Min' : 'Max'}>
    ${numberField({
      id: fieldId(line, bound),
      value: changedBound(line, bound),
      label: `${parameterName(line.parameter)}: ${bound === 'min' ? 'Min' : 'Max'} (tùy chỉnh)`,
      placeholder: typedNumber(line.limit[bound]),
      readonly: !mayAdminister(),
    })}
  </td>`

export function standardsView() {
  const lines = linesOf(code)
  return html`${
      unread
        ? failure('Không tải được thông số tùy chỉnh.', 'Kiểm tra mạng rồi thử lại.', () => void loadTCCSOverrides())
        : nothing
    }
    <div class="k-bar align-items-end mb-2">
      ${selectField(
        'tccsSelect',
        'Tiêu chuẩn',
        choices(
          Object.entries(standards).map(([value, label]) => ({ value, label })),
          code,
        ),
        selectTCCS,
      )}
      <span class="text-secondary">Thông số tùy chỉnh dùng chung cho mọi nhà máy.</span>
    </div>
    <div class="card">
      <div class="k-scroll">
        <table class="table k-table k-edit k-stack k-fields">
          <thead>
            <tr>
              <th>Giai đoạn</th>
              <th>Thông số</th>
              <th class="k-num">Min (mặc định)</th>
              <th class="k-num">Max (mặc định)</th>
              <th>Min (tùy chỉnh)</th>
              <th>Max (tùy chỉnh)</th>
            </tr>
          </thead>
          <tbody>
            ${body(code, lines)}
          </tbody>
        </table>
      </div>
    </div>
    <div class="k-bar mt-2" data-write>
      ${busyButton('💾 Lưu thay đổi', saveTCCSOverride, { disabled: unread })}
      ${busyButton('🔄 Khôi phục mặc định', resetTCCSToDefault, { look: 'btn btn-outline-secondary' })}
    </div>`
}

/**
 * The standard is part of the key, so choosing another one builds new rows instead of reusing
 * inputs that hold typed text.
 */
const body = (standard: string, lines: Line[]) =>
  repeat(
    lines,
    ({ stage, parameter }) => `${standard} ${stage} ${parameter}`,
    (line, at) => {
      const { stage, parameter } = line
      // linesOf goes stage by stage, so equal stages are neighbours. The first line of each
      // carries the heading cell, which spans all of them: three lines give a rowspan of 3, and
      // the next two leave the cell out.
      const first = lines[at - 1]?.stage !== stage
      const label = stageLabels[family()][stage] ?? stage
      return html`<tr>
        ${first ? html`<th class="k-whole" rowspan=${lines.filter((one) => one.stage === stage).length}>${label}</th>` : nothing}
        <td class="k-whole" style="padding-left:.6rem">${parameterName(parameter)}</td>
        ${usual(line, 'min')} ${usual(line, 'max')} ${boundField(line, 'min')} ${boundField(line, 'max')}
      </tr>`
    },
  )
