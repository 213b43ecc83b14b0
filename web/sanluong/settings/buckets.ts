// The buckets in which latex is weighed, with their tare weight.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { repeat } from 'lit-html/directives/repeat.js'
import { busyButton } from '#components/busy-button'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { numberField } from '#components/fields/number-field'
import { withProgress } from '#components/page/progress'
import { redraw } from '#components/screens'
import { unlessTyped } from '#components/fields/unless-typed'
import { type Bucket, type Buckets, DEFAULT_BUCKETS } from '#records/coefficients'
import { COL } from '#records/garden'
import { thisMoment } from '#utils/dates'
import { db, doc, getDocFromServer, runTransaction, type Transaction } from '#utils/db'
import { askBeforeLeaving } from '#utils/page/leaving'
import { mergedRows } from '#utils/together/merged-members'
import { publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { readNumber } from '#utils/numbers'

/**
 * The weight is null while its field is empty, as in a row just added; bucketProblem keeps such a
 * row from being stored.
 */
type Row = Omit<Bucket, 'khoiluong'> & { khoiluong: number | null }
/**
 * The fields write into rows directly, while shown keeps the list as it was last read or saved, to
 * tell one's own edits from other people's when saving. A false stored means that the usual
 * buckets are on display and none are saved.
 */
const list = { rows: [] as Row[], stored: true, changed: false, shown: [] as readonly Row[] }
askBeforeLeaving(() => list.changed)
const ref = () => doc(db, COL.config, 'thung')

/**
 * Text that is no JSON list gives an empty one, for which the callers put the usual buckets. Codes
 * are brought to upper case here as in the field, so that they compare equal.
 */
function parse(items: string | undefined): Row[] {
  try {
    const stored = JSON.parse(items || '[]') as Bucket[]
    return stored.map(({ code, name, khoiluong }) => ({
      code: String(code ?? '').toUpperCase(),
      name: String(name ?? ''),
      khoiluong: readNumber(khoiluong),
    }))
  } catch (error) {
    console.warn('[loadThung]', error)
    return []
  }
}

/**
 * Each row is copied, not just the list: the fields change rows in place and would otherwise alter
 * shown, or the usual buckets themselves.
 */
const copyOf = (rows: readonly Row[]) => rows.map((row) => ({ ...row }))
const orUsual = (rows: readonly Row[]) => copyOf(rows.length ? rows : DEFAULT_BUCKETS)

/**
 * Reads from the server and lets a failure reject, so that an unreadable list does not pass for an
 * empty one and bring up the usual buckets.
 */
export async function loadThung() {
  const { items } = ((await getDocFromServer(ref())).data() ?? {}) as Buckets
  if (list.changed) return // typed meanwhile, and not saved
  const rows = parse(items)
  // Two separate copies: rows is edited, shown has to stay as read.
  Object.assign(list, { stored: rows.length > 0, rows: orUsual(rows), shown: orUsual(rows) })
  redraw()
}

/** What is wrong with the list; '' for a good one. */
function bucketProblem(rows: readonly Row[]) {
  if (!rows.length) return 'Phải có ít nhất 1 thùng.'
  const codes = new Set<string>()
  for (const { code, name, khoiluong } of rows) {
    // Checked before the double codes, so that two blank rows are reported as unfinished and not
    // as twins.
    if (!code || !name) return 'Mỗi thùng phải có mã và tên.'
    if (codes.has(code)) return `Trùng mã thùng ${code}`
    codes.add(code)
    // An empty weight and 0 fail alike, and 100 is already too much: 0.3 and 99.9 pass.
    if (!khoiluong || khoiluong <= 0 || khoiluong >= 100) return `Khối lượng bì của ${name} không hợp lệ (0–100 kg).`
  }
  return ''
}

/**
 * Checks the typed list, merges it in a transaction with what is stored by now, and shows the
 * merged result. After a failure the typed rows and their unsaved mark stay, so that saving can be
 * tried again.
 */
async function saveThung() {
  if (!me.may('garden.manage')) return notify('Chỉ admin được sửa danh mục thùng.', 'warning')
  const problem = bucketProblem(list.rows)
  if (problem) return notify(problem, 'warning')
  const stamps = { updatedAt: thisMoment().toISOString(), updatedBy: me.id }
  const { rows: mine, shown } = list
  let rows = mine
  try {
    const store = async (transaction: Transaction) => {
      const { items } = ((await transaction.get(ref())).data() ?? {}) as Buckets
      // Merged by code from what was shown, what was typed and what is stored. The stored side
      // gets the usual buckets too when it is empty, since shown was filled the same way;
      // otherwise a full list would be compared with an empty one. A repeated attempt of the
      // transaction merges afresh.
      rows = mergedRows(shown, mine, orUsual(parse(items)), ({ code }) => code)
      transaction.set(ref(), { items: JSON.stringify(rows), ...stamps } satisfies Buckets)
    }
    // What is stored takes the place of the list: nobody types into it meanwhile.
    await withProgress('Đang lưu…', () => runTransaction(db, store))
  } catch (error) {
    return notify(`Lỗi lưu danh mục thùng: ${reasonOf(error)}`, 'error')
  }
  // The merged rows become the list on the page, and a copy of them is what the next save compares
  // with.
  Object.assign(list, { stored: true, changed: false, rows, shown: copyOf(rows) })
  redraw()
  notify(`✅ Đã lưu ${list.rows.length} loại thùng. Zid Oze (máy tính + điện thoại) tự tải về khi có mạng.`, 'success')
}

/**
 * Edits of rows go through here, so that none misses the unsaved mark, on which both loadThung and
 * the question before leaving depend.
 */
function change(work: () => void) {
  work()
  list.changed = true
  redraw()
}

/**
 * The inputs write on the change event, so text is trimmed and raised to upper case when the field
 * is left, not while someone types. Removing a bucket compares the row objects, because codes can
 * be blank or double at that point.
 */
function bucketRow(row: Row, may: boolean) {
  const field = (key: 'code' | 'name', label: string) =>
    html`<input
      class=${key === 'code' ? 'form-control text-uppercase' : 'form-control'}
      aria-label=${label}
      autocomplete="off"
      ?disabled=${!may}
      .value=${unlessTyped(row[key])}
      @change=${({ target }: Event) =>
        change(() => {
          const text = (target as HTMLInputElement).value.trim()
          row[key] = key === 'code' ? text.toUpperCase() : text
        })}
    />`
  return html`<tr>
    <td>${field('code', 'Mã thùng')}</td>
    <td>${field('name', 'Tên thùng')}</td>
    <td>
      ${numberField({
        value: row.khoiluong,
        label: 'Khối lượng bì (kg)',
        unit: 'kg',
        max: 100,
        usual: [0.3, 30],
        disabled: !may,
        change: (value) => change(() => (row.khoiluong = value)),
      })}
    </td>
    <td>
      ${
        may
          ? html`<button
              type="button"
              class="btn btn-link text-danger"
              title="Bỏ thùng này"
              aria-label="Bỏ thùng ${row.name}"
              @click=${() => change(() => (list.rows = list.rows.filter((one) => one !== row)))}
            >
              ✕
            </button>`
          : nothing
      }
    </td>
  </tr>`
}

/**
 * The row objects serve as keys for repeat: a code can be empty, or the same in two rows, while it
 * is being typed, and would then mix up the inputs. A new row begins blank and counts as an
 * unsaved change at once.
 */
export const bucketCard = (may: boolean) =>
  html`<section class="card">
    <h2 class="card-header h5 m-0">Thùng đựng mủ và khối lượng bì</h2>
    <p class="alert alert-warning py-2 m-2" id="thgWarn" ?hidden=${list.stored}>
      Chưa lưu danh mục nào: đang dùng danh sách mặc định.
    </p>
    <div class="k-scroll">
      <table class="table k-table k-edit m-0">
        <thead>
          <tr>
            <th>Mã</th>
            <th>Tên thùng</th>
            <th class="k-num">Bì (kg)</th>
            <th></th>
          </tr>
        </thead>
        <tbody id="thgRows">
          ${
            list.rows.length
              ? repeat(
                  list.rows,
                  (row) => row,
                  (row) => bucketRow(row, may),
                )
              : html`<tr>
                  <td colspan="4">Chưa có thùng nào</td>
                </tr>`
          }
        </tbody>
      </table>
    </div>
    <div class="card-footer bg-white k-bar" ?hidden=${!may}>
      ${button('➕ Thêm thùng', () =>
        change(() => (list.rows = [...list.rows, { code: '', name: '', khoiluong: null }])),
      )}
      ${busyButton('💾 Lưu danh mục thùng', saveThung)}
    </div>
  </section>`

publish({ loadThung, renderThung: redraw, saveThung })
