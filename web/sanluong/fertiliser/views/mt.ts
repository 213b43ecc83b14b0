// "Bón cơ giới": the sheet that prepares the tender for work by machine.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { showAlert } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { type NumberForm, readTyped, settleNumber, typedNumber } from '#components/fields/number-field'
import { empty, redraw } from '#components/screens'
import { unlessTyped } from '#components/fields/unless-typed'
import { FERTILISER_CONFIG, type YearConfig } from '#records/fertiliser'
import {
  codeOfGroup,
  type MachineRow,
  type MachineSettings,
  machineSettings,
  moiThau,
  type PriceCode,
  renameCode,
} from '#sanluong/fertiliser/mechanised'
import { emptyConfig } from '#sanluong/fertiliser/config'
import {
  isWriteBlocked,
  addHistory,
  SanluongBonPhan,
  screenState,
  stamp,
  typingChecks,
  undisturbed,
  programme,
} from '#sanluong/fertiliser/programme'
import { showHectares, showKilos, showMillions } from '#sanluong/fertiliser/texts'
import { db, doc, runTransaction, type Transaction } from '#utils/db'
import { showNumber } from '#utils/numbers'
import { unaccented } from '#utils/text'
import { merge, isEqual } from '#utils/together/merge'

/**
 * The sheet follows the chosen team, but neither `to` nor the search text has a part in its rows.
 */
export const shared = { to: false, search: false }

/**
 * `from` is the configuration that the sheet was started from, and `settings` is the working copy
 * that the fields write into. Both are needed: their difference tells whether something was typed,
 * and `luuMT` uses `from` as the base when it merges with what is stored.
 */
interface Typed {
  from: YearConfig | null
  settings: MachineSettings
}
/** By year: what somebody has typed stays until it is saved. */
const sheets = new Map<number, Typed>()
/**
 * Compares by content with the settings worked out again from `from`, so a value that was changed
 * and then typed back no longer counts as typed.
 */
const isTyped = ({ from, settings }: Typed) => !isEqual(settings, machineSettings(from))
// Looks through the sheets of all years and not only the one on screen, since an unsaved sheet
// stays in the map when the year is changed.
typingChecks.push(() => [...sheets.values()].some(isTyped))
/**
 * Gives the working copy of the current year, and starts one if there is none. The fields change
 * the returned object in place, so repeated calls must give the same object for as long as the
 * sheet lives; a fresh copy at each call would lose what was typed.
 */
function settings() {
  const known = sheets.get(programme.nam)
  // A sheet lives on while the configuration is the very object it began with. If that object has
  // been replaced, only a sheet with typed changes is kept, still with its old `from`; an
  // untouched one is started again from the new configuration. A sheet begun without any
  // configuration is also started again as soon as one is there.
  if (known && (known.from === programme.cfg || (known.from && isTyped(known)))) return known.settings
  const now = machineSettings(programme.cfg)
  sheets.set(programme.nam, { from: programme.cfg, settings: now })
  return now
}

/** The sheet with the rows and passes as they are typed. */
function _ktTinh(): MachineRow[] {
  // Only the plans are narrowed to the chosen team; the diary goes to `moiThau` whole.
  const plans = programme.plans.filter(({ doi }) => !screenState.doi || doi === screenState.doi)
  // Puts the typed settings in place of the saved ones in a new object, so that the sheet can
  // reckon with them while `programme.cfg` stays as it was loaded. A year without configuration
  // reckons from an empty one.
  const config = { ...(programme.cfg ?? emptyConfig(programme.nam)), moiThau: { ...settings() } }
  return moiThau(config, plans, programme.diary)
}

/** Rows and passes that a machine makes on a hectare, at most; more is asked about. */
const MOST_PASSES = 10

/** `follow`: the sheet reckons with each keystroke, and not only when the field is left. */
const number = (
  value: number,
  set: (value: number) => unknown,
  label: string,
  { follow, ...form }: NumberForm & { follow?: boolean } = {},
) =>
  html`<input
    class="form-control form-control-sm text-end"
    style="min-width:5rem"
    type="text"
    inputmode="decimal"
    aria-label=${label}
    ?disabled=${!me.may('garden.manage')}
    .value=${unlessTyped(typedNumber(value, form))}
    @input=${({ target }: Event) => {
      if (!follow) return
      set(readTyped((target as HTMLInputElement).value, form) ?? 0)
      redraw()
    }}
    @change=${({ target }: Event) => {
      set(settleNumber(target as HTMLInputElement, form) ?? 0)
      redraw()
    }}
  />`

/**
 * Changes one of the two numbers and keeps the other: typing 3 rows over 2 rows and 2 passes
 * stores 3 and 2. A group without an entry yet gets one, as spreading undefined adds nothing. The
 * entry is replaced under `row.khoa`, so all lots of the group share it. Rows done by hand have no
 * field, only a dash.
 */
const normField = (row: MachineRow, name: 'soHang' | 'soDuong', label: string) =>
  row.coGioi
    ? number(
        row[name],
        (value) => (settings().ktcb[row.khoa] = { ...settings().ktcb[row.khoa], [name]: value }),
        `${label} ${row.nhan} ${row.tk}`,
        { usual: [0, MOST_PASSES], follow: true },
      )
    : '-'

/**
 * The choice is kept in `map` as the name of the code under the group's key, not as its place in
 * the list. That is why a code's name cannot simply be overwritten and has to go through `rename`.
 */
function codeChoice(row: MachineRow) {
  const { ma, map } = settings()
  return row.coGioi
    ? html`<select
        class="form-select form-select-sm w-auto"
        aria-label="Mã đơn giá"
        ?disabled=${!me.may('garden.manage')}
        @change=${({ target }: Event) => {
          map[row.khoa] = (target as HTMLSelectElement).value
          redraw()
        }}
      >
        ${choices(
          ma.map(({ ten }) => ten),
          codeOfGroup(settings(), row.khoa)?.ten,
        )}
      </select>`
    : nothing
}

/**
 * Checks the new name, then has `renameCode` carry it out with the keys of the groups. A refused
 * name leaves the settings untouched.
 */
function rename(code: PriceCode, field: HTMLInputElement) {
  const name = field.value.trim()
  // The code itself is left out by identity, so changing only the accents of its own name is no
  // clash. Against the others, accents do not count: "Mã A" and "Ma A" are taken as the same name.
  const others = settings().ma.filter((one) => one !== code)
  // Groups know their code by its name: two of one name could not be told apart again.
  if (!name || others.some(({ ten }) => unaccented(ten) === unaccented(name))) {
    // The old name is written into the field directly, because nothing in the settings has changed
    // and this way out does not redraw.
    field.value = code.ten
    return void showAlert('Mỗi mã đơn giá cần một tên riêng.')
  }
  // The keys are taken from all plans of the year and not from the rows on screen, so that groups
  // of teams hidden by the filter reach `renameCode` too. They are collected before the name
  // changes.
  const groups = moiThau(programme.cfg, programme.plans).map(({ khoa }) => khoa)
  renameCode(settings(), code, name, groups)
  redraw()
}

/**
 * Coefficient and price are written straight into the code objects of the working copy. These
 * fields do not ask for `follow`, so the amounts in the table above move only when a field is
 * left, unlike with rows and passes.
 */
const priceCodes = () =>
  html`<section class="card">
    <h2 class="card-header h6 mb-0">Mã đơn giá bón cơ giới</h2>
    <div class="k-scroll">
      <table class="table k-table k-edit mb-0">
        <thead>
          <tr>
            <th>Mã</th>
            <th class="k-num">Hệ số</th>
            <th class="k-num">Đơn giá (đ/ha)</th>
          </tr>
        </thead>
        <tbody>
          ${settings().ma.map(
            (code: PriceCode) =>
              html`<tr>
                <td>
                  <input
                    class="form-control form-control-sm"
                    aria-label="Tên mã"
                    ?disabled=${!me.may('garden.manage')}
                    .value=${unlessTyped(code.ten)}
                    @change=${({ target }: Event) => {
                      rename(code, target as HTMLInputElement)
                    }}
                  />
                </td>
                <td>${number(code.heSo, (value) => (code.heSo = value), `Hệ số ${code.ten}`)}</td>
                <td>
                  ${number(code.donGia, (value) => (code.donGia = value), `Đơn giá ${code.ten}`, { decimals: 0, amount: true })}
                </td>
              </tr>`,
          )}
        </tbody>
      </table>
    </div>
  </section>`

/**
 * Works the rows out anew at each draw, so a change in the settings shows in every column that
 * depends on it. With no rows the price codes are left out too, and only the message stands.
 */
export function view() {
  const rows = _ktTinh()
  if (!rows.length) return empty('Chưa có lô nào được bón trong kế hoạch')
  // Adds up the row values themselves and not the rounded figures in the cells, so a total can
  // differ slightly from the sum of what is shown.
  const sum = (name: 'soLo' | 'dt' | 'cong' | 'dtDaBon' | 'congDaLam' | 'tien') =>
    rows.reduce((total, row) => total + row[name], 0)
  return html`${
      me.may('garden.manage')
        ? html`<div class="k-bar">${busyButton('💾 Lưu mã đơn giá / định mức', luuMT)}</div>`
        : nothing
    }
    <section class="card">
      <div class="k-scroll">
        <table class="table k-table k-tight k-edit k-stack k-fields mb-0">
          <thead>
            <tr>
              <th>Vườn cây</th>
              <th>Thiết kế hàng</th>
              <th>Cơ cấu</th>
              <th>Cách bón</th>
              <th>Chi tiết</th>
              <th class="k-num">Số lô</th>
              <th class="k-num">DT (ha)</th>
              <th class="k-num">Số hàng</th>
              <th class="k-num">Số đường</th>
              <th class="k-num">Định mức</th>
              <th class="k-num">Dự kiến công</th>
              <th class="k-num">DT đã bón</th>
              <th class="k-num">Công đã làm</th>
              <th>Mã đơn giá</th>
              <th class="k-num">Thành tiền (tr.đ)</th>
            </tr>
          </thead>
          <tbody>
            ${rows.map(
              (row) =>
                html`<tr class=${row.coGioi ? '' : 'text-secondary'}>
                  <td><b>${row.nhan}</b></td>
                  <td>${row.tk || '—'}</td>
                  <td>${row.cocau}</td>
                  <td>${row.coGioi ? 'Cơ giới' : 'Thủ công'}</td>
                  <td class="k-wrap k-whole">${row.chiTiet}</td>
                  <td class="k-num" data-label="Số lô">${showKilos(row.soLo)}</td>
                  <td class="k-num k-lead" data-label="ha">${showHectares(row.dt)}</td>
                  <td class=${row.coGioi ? 'k-num' : 'k-num k-off'} data-label="Số hàng">
                    ${normField(row, 'soHang', 'Số hàng')}
                  </td>
                  <td class=${row.coGioi ? 'k-num' : 'k-num k-off'} data-label="Số đường">
                    ${normField(row, 'soDuong', 'Số đường')}
                  </td>
                  <td class="k-num" data-label="Định mức">${showNumber(row.dinhMuc, 2)}</td>
                  <td class="k-num" data-label="Dự kiến công">${showNumber(row.cong, 3)}</td>
                  <td class="k-num" data-label="Đã bón (ha)">${showHectares(row.dtDaBon)}</td>
                  <td class="k-num" data-label="Công đã làm">${showNumber(row.congDaLam, 3)}</td>
                  <td class=${row.coGioi ? nothing : 'k-off'} data-label="Mã đơn giá">${codeChoice(row)}</td>
                  <td class=${row.tien ? 'k-num' : 'k-num k-off'} data-label="Thành tiền (tr.đ)">
                    ${row.tien ? showMillions(row.tien) : ''}
                  </td>
                </tr>`,
            )}
            <tr class="table-light fw-bold">
              <td colspan="5">Cộng</td>
              <td class="k-num" data-label="Số lô">${showKilos(sum('soLo'))}</td>
              <td class="k-num k-lead" data-label="ha">${showHectares(sum('dt'))}</td>
              <td colspan="3"></td>
              <td class="k-num" data-label="Dự kiến công">${showNumber(sum('cong'), 3)}</td>
              <td class="k-num" data-label="Đã bón (ha)">${showHectares(sum('dtDaBon'))}</td>
              <td class="k-num" data-label="Công đã làm">${showNumber(sum('congDaLam'), 3)}</td>
              <td></td>
              <td class="k-num" data-label="Thành tiền (tr.đ)">${showMillions(sum('tien'))}</td>
            </tr>
          </tbody>
        </table>
      </div>
    </section>
    ${priceCodes()}`
}

/**
 * Saves by merging three versions of the settings: what the sheet started from, what is typed now,
 * and what is stored at this moment. This way a change that somebody else saved in the meantime is
 * taken into account. Only after the transaction has gone through are the local configuration and
 * the sheet brought up to date; if it fails, the typed values stay and can be saved again.
 */
export async function luuMT() {
  if (isWriteBlocked() || !me.may('garden.manage')) return
  const missing = `Năm ${programme.nam} chưa có định lượng — khai ở ⚙ Định lượng & phân bổ (hoặc nạp file) trước, rồi mới lưu mã đơn giá.`
  // The settings are written as one field of the year's existing document, so a year without its
  // amounts is turned away here, before any request is made. The transaction checks again that the
  // document exists.
  if (!programme.cfg?.dinhLuong) return showAlert(missing)
  const { ma, map, ktcb } = settings()
  // The call to `settings()` just above has made sure that there is a sheet for this year, which
  // is what the `!` relies on.
  const first = machineSettings(sheets.get(programme.nam)!.from)
  const place = doc(db, FERTILISER_CONFIG, String(programme.nam))
  // Kept outside the transaction because it is needed after it. The function may be run more than
  // once if the document changes meanwhile; each run sets this anew, so the last attempt counts.
  let saved: MachineSettings = settings()
  try {
    const store = async (transaction: Transaction) => {
      // The read has to come before the writes, as a Firestore transaction demands.
      const found = await transaction.get(place)
      if (!found.exists()) throw new Error(missing)
      const stored = machineSettings(found.data() as YearConfig)
      // Starts from the stored norms, so groups that this sheet does not know are kept. The typed
      // groups are then merged one by one, with an empty object for a side that has no entry.
      const norms = { ...stored.ktcb }
      for (const [key, norm] of Object.entries(ktcb))
        norms[key] = merge({ shown: first.ktcb[key] ?? {}, mine: norm, stored: norms[key] ?? {} })
      // Codes are neither added nor taken away here: they are known by their place.
      const codes = ma.map((code, at) =>
        merge({ shown: first.ma[at] ?? code, mine: code, stored: stored.ma[at] ?? code }),
      )
      // The choices of code are merged as one object across all groups, after the codes
      // themselves.
      saved = { ma: codes, map: merge({ shown: first.map, mine: map, stored: stored.map }), ktcb: norms }
      // `update` leaves the other fields of the document alone but replaces `moiThau` as a whole,
      // so `saved` must hold all three parts. The history entry is written in the same
      // transaction: either both are stored or neither is. It lists every code with its new
      // values, not only the changed ones.
      transaction.update(place, { moiThau: saved, ...stamp() })
      addHistory(transaction, {
        loai: 'cfg',
        hanhDong: 'Lưu mã đơn giá / định mức bón cơ giới',
        thayDoi: saved.ma.map(({ ten, heSo, donGia }) => ({
          k: ten,
          tu: '',
          den: `hệ số ${showNumber(heSo)} · ${showNumber(donGia, 0)} đ/ha`,
        })),
      })
    }
    await undisturbed(() => runTransaction(db, store))
    // A new object, not a change in place: `settings` compares configurations by identity.
    programme.cfg = { ...programme.cfg, moiThau: saved as unknown as Record<string, unknown> }
    // Without this the old sheet would differ from its `from` and go on counting as unsaved. The
    // next draw starts a new one from what was just saved.
    sheets.delete(programme.nam)
    redraw()
    await showAlert(`✅ Đã lưu cấu hình bón cơ giới năm ${programme.nam}.`)
  } catch (error) {
    await showAlert(`Lỗi lưu: ${reasonOf(error)}`)
  }
}

// Runs when the module is loaded, so these functions are on the shared objects only once it has
// been imported.
Object.assign(SanluongBonPhan, { _ktTinh, luuMT })
Object.assign(SanluongBonPhan._calc, { moiThau })
