// All wallets as a list: balances, limits and states; each leads to its statement and its editor.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { empty, typed } from '#components/screens'
import { filterSearch } from '#components/fields/search-field'
import { filterSelect } from '#components/fields/select-field'
import { tiles } from '#components/tables/tiles'
import { unroll } from '#components/tables/unroll'
import { showToast } from '#components/toast'
import { hanMucVi } from '#records/fuel'
import { showNumber } from '#utils/numbers'
import { unaccented } from '#utils/text'
import { fmtL } from '#nhienlieu/core/format'
import { isOverdrawn, loaiTrongVi, tongHopVi, totalOfType, walletState, isBeyondLimit } from '#nhienlieu/core/wallets'
import { page, tenLoaiTheoId, type Wallet } from '#nhienlieu/page'
import { areWalletsUnread, walletTrouble } from '#nhienlieu/wallets/load'
import { soDu } from '#nhienlieu/wallets/marks'
import { moXemVi } from '#nhienlieu/wallets/statement'
import { away, loadPeople } from '#nhienlieu/people'

/**
 * Keys are the option values of the select and also what `open` accepts. `chosen` looks a key up
 * with no fallback, so any new value needs an entry here first. The `= []` defaults let a wallet
 * with no `the` count as one with no cards.
 */
const filters: Record<string, [label: string, test: (wallet: Wallet) => boolean]> = {
  ung: ['Đang ứng trước', isOverdrawn],
  vuot: ['Vượt hạn mức', ({ vuotHanMuc }) => !!vuotHanMuc],
  chuaThe: ['Chưa gắn thẻ', ({ the = [] }) => !the.length],
  khoa: ['Đang khoá', ({ khoa }) => !!khoa],
  nghi: ['Nghỉ việc, còn thẻ', ({ id, the = [] }) => away.has(id) && the.length > 0],
}
/**
 * Module state, so the choice outlives a redraw and a later visit. The empty string means all
 * wallets.
 */
let filter = ''
const more = unroll()

/** `wanted`: a filter that the overview names. */
export function open(wanted?: string) {
  // Undefined keeps the filter of the last visit, while an empty string clears it.
  if (wanted !== undefined) filter = wanted
  // Not awaited: the list need not wait for the people, on whom only the marks and the filter for
  // those who left depend.
  void loadPeople()
}

/**
 * A type with no known name still gets a readable heading: id 7 becomes "NL 7".
 */
const nameOf = (typeId: string) => tenLoaiTheoId(typeId) || `NL ${typeId}`
/**
 * The editor module is loaded at the first use. Without an id it is opened for no particular
 * wallet, which is how the "+ Mở ví" button calls it.
 */
const edit = async (id?: string) => (await import('#nhienlieu/wallets/editor')).moSuaVi(id)

/**
 * Shares its name with the function in the export module but calls it through the imported module
 * object, so it does not call itself. Failures of the loading and of the export both end in the
 * toast, and the promise given to the busy button still resolves.
 */
async function xuatExcelVi() {
  try {
    await (await import('./export')).xuatExcelVi()
  } catch (error) {
    console.error('xuất ví', error)
    showToast(`Lỗi xuất Excel: ${reasonOf(error)}`, 'error')
  }
}

/**
 * A wallet must pass both the select and the search. The searched fields are joined with spaces
 * and compared without accents on both sides, so the typed words must follow each other as in that
 * text: "An 012" finds a name ending in "An" whose code starts with "012". Missing fields join as
 * empty text.
 */
function chosen() {
  const words = unaccented(typed('timTK'))
  return page.dsVi.filter(
    (wallet) =>
      (!filter || filters[filter]![1](wallet)) &&
      (!words ||
        unaccented([wallet.hoTen, wallet.maNV, wallet.phongTen, ...(wallet.the ?? [])].join(' ')).includes(words)),
  )
}

/**
 * The order of the exits matters: a list that was not read draws nothing, a list that is really
 * empty explains how wallets come about, and only then can a filter be named as the reason for no
 * rows.
 */
function veBangTK() {
  const { dsVi, cfgVi } = page
  if (areWalletsUnread()) return nothing
  if (!dsVi.length)
    return empty(
      'Chưa có ví nào.',
      me.may('fuel.manage')
        ? html`<span
            >Bấm <b>+ Mở ví</b> để mở ví và gắn thẻ cho từng người, hoặc cấp nhiên liệu lần đầu ở tab Cấp nhiên liệu (ví
            tự mở).</span
          >`
        : 'Quản lý trạm sẽ mở ví và gắn thẻ cho từng người.',
      '👥',
    )
  const rows = chosen()
  if (!rows.length) return empty('Không có ví nào khớp bộ lọc.', nothing, '🔎')
  // Taken from all wallets and not from the filtered rows, so the columns stay put while somebody
  // filters or searches.
  const types = loaiTrongVi(dsVi)
  // A balance that is undefined shows a dash, which keeps "never had this fuel" apart from a real
  // balance of 0.
  const row = (wallet: Wallet) => {
    // The wallet's own `soDu` is left out here on purpose of scope: as a local name it would hide
    // the imported `soDu` that formats the balance below.
    const { id, hoTen, maNV, phongTen, the = [], hanMucUng } = wallet
    const { text, look } = walletState(wallet)
    // The name is a button without a handler of its own: its click bubbles to the row, which makes
    // the statement reachable by keyboard. The edit button must stop its click from bubbling, or
    // the statement would open along with the editor.
    return html`<tr style="cursor:pointer" @click=${() => moXemVi(id)}>
      <td>
        <button type="button" class="btn btn-link p-0 text-start text-wrap fw-bold">${hoTen}</button>
        <small class="d-block text-secondary">${maNV}</small>
      </td>
      <td>${phongTen}</td>
      <td>
        ${
          the.length
            ? the.map((code) => html`<span class="border rounded bg-light px-1 me-1">${code}</span>`)
            : html`<span class="text-secondary">chưa gắn</span>`
        }
      </td>
      ${types.map((typeId) => {
        const balance = wallet.soDu?.[typeId]
        return html`<td class="k-num" data-label=${nameOf(typeId)}>
          ${
            balance === undefined
              ? html`<span class="text-secondary">–</span>`
              : html`<b>${soDu(balance, isBeyondLimit(balance, wallet, cfgVi))}</b>`
          }
        </td>`
      })}
      <td class="k-num" data-label="Hạn mức ứng">
        ${fmtL(hanMucVi(wallet, cfgVi))}
        ${typeof hanMucUng === 'number' ? nothing : html`<small class="text-secondary">mặc định</small>`}
      </td>
      <td>
        <span class=${look}>${text}</span>
        ${away.has(id) ? html`<span class="k-st bad">${the.length ? 'Nghỉ việc, còn thẻ' : 'Nghỉ việc'}</span>` : nothing}
      </td>
      ${
        me.may('fuel.manage')
          ? html`<td>
              <button
                type="button"
                class="btn btn-link"
                aria-label="Sửa ví của ${hoTen}"
                @click=${(event: Event) => {
                  event.stopPropagation()
                  void edit(id)
                }}
              >
                Sửa
              </button>
            </td>`
          : nothing
      }
    </tr>`
  }
  // The 6 stands for three columns before the fuel types, two after them and the one for editing:
  // two types give 8. The count below the table is that of all matching wallets, however many rows
  // `more` draws.
  return html`<div class="k-scroll">
      <table class="table table-hover k-table k-stack m-0">
        <thead>
          <tr>
            <th>Người dùng</th>
            <th>Phòng / đơn vị</th>
            <th>Thẻ</th>
            ${types.map((typeId) => html`<th class="k-num">${nameOf(typeId)} (L)</th>`)}
            <th class="k-num">Hạn mức ứng</th>
            <th>Trạng thái</th>
            ${me.may('fuel.manage') ? html`<th aria-label="Sửa"></th>` : nothing}
          </tr>
        </thead>
        <tbody>
          ${more(rows, types.length + 6, row, 'ví')}
        </tbody>
      </table>
    </div>
    <p class="card-body text-secondary m-0">${rows.length} ví · bấm một dòng để xem sao kê</p>`
}

/**
 * The tiles count all wallets, whatever the filter or search says; only the table follows those.
 */
export function view() {
  const { dsVi, cfgVi } = page
  const { tong, ung, nUng, nVuot, coThe } = tongHopVi(dsVi)
  // With 40 wallets of which 33 have cards this is 7, and the note gets its second half; at 0 that
  // half is dropped.
  const without = dsVi.length - coThe
  const byType = loaiTrongVi(dsVi).map((typeId) => `${nameOf(typeId)}: ${showNumber(totalOfType(dsVi, typeId), 0)}`)
  const litres = { decimals: 0, unit: 'lít' }
  // `-ung` turns the sign, so 120 litres advanced read as -120. The default limit comes from
  // `hanMucVi` without a wallet. The arrow around `edit()` keeps a click argument from being taken
  // for a wallet id.
  return html`${walletTrouble('dsVi')}
    ${tiles(
      [
        {
          label: 'Số ví',
          value: dsVi.length,
          unit: 'người',
          note: `${coThe} đã gắn thẻ${without ? ` · ${without} chưa gắn` : ''}`,
        },
        { label: 'Tổng số dư', value: tong, ...litres, note: byType.join(' · ') || '—' },
        {
          label: 'Đang ứng trước',
          value: -ung,
          ...litres,
          note: `${nUng} người`,
          colour: nUng ? 'var(--k-warn)' : undefined,
        },
        {
          label: 'Vượt hạn mức ứng trước',
          value: nVuot,
          unit: 'người',
          note: `Hạn mức mặc định ${fmtL(hanMucVi(null, cfgVi))} L`,
          colour: nVuot ? 'var(--k-bad)' : undefined,
        },
      ],
      'Ví nhiên liệu',
      { read: !areWalletsUnread() },
    )}
    <section class="card">
      <div class="card-header k-bar align-items-center">
        ${filterSelect(
          'locTK',
          'Lọc ví',
          choices(
            Object.entries(filters).map(([value, [label]]) => ({ value, label })),
            filter,
            'Tất cả ví',
          ),
          (value) => (filter = value),
        )}
        ${filterSearch('timTK', 'Tìm ví', 'Tên, mã NV, phòng, thẻ…')}
        <span class="k-push d-flex gap-2">
          ${busyButton('📥 Xuất Excel', xuatExcelVi, {
            id: 'btXuatVi',
            look: 'btn btn-outline-secondary',
            busy: 'Đang xuất…',
          })}
          ${
            me.may('fuel.manage') ? button('+ Mở ví', () => edit(), { look: 'btn btn-primary', id: 'btMoVi' }) : nothing
          }
        </span>
      </div>
      ${veBangTK()}
    </section>`
}
