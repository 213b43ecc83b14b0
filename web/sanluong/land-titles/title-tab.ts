// "Sổ đất (pháp lý)": the list of land titles, with the ways into their form.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { showAlert, showConfirm } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { empty, failure, redraw, skeleton } from '#components/screens'
import { filterSelect } from '#components/fields/select-field'
import { unroll } from '#components/tables/unroll'
import { lotKeyNow } from '#sanluong/lots/lot-codes'
import { guardEdit } from '#sanluong/rights'
import { whenPlotsRead } from '#sanluong/when-read'
import { showDay, today } from '#utils/dates'
import { publish } from '#utils/modules'
import { changed } from '#utils/news'
import { showNumber } from '#utils/numbers'
import { isExpired } from './core/title-rules'
import { lotsForTitles, SanluongSoDat, type StoredTitle } from './land-titles'
import { titleDraft } from './title-draft'
import { openTitleForm } from './title-form'
import { goiYLo, pickLot, pickAllFiltered } from './title-lots'
import { readWithAi } from './title-reading'

/**
 * Written by the search box and the kind filter, read by `listed` at every redraw. An empty string
 * means no restriction.
 */
const chosen = { search: '', kind: '' }
/** Why the list is missing after a change. */
let problem = ''

/**
 * Each lot code is searched both as the title stores it and as `lotKeyNow` gives it. A title
 * stored with VA12014 is therefore also found by VA12013 once the lot has that code. Case and
 * outer spaces of the search do not matter.
 */
function listed() {
  const wanted = chosen.search.trim().toLowerCase()
  return SanluongSoDat.all().filter(
    ({ loai, soHieu, coQuanCap, loCodes }) =>
      (!chosen.kind || loai === chosen.kind) &&
      (!wanted || [soHieu, coQuanCap, ...loCodes, ...loCodes.map(lotKeyNow)].join(' ').toLowerCase().includes(wanted)),
  )
}

/** After a change: the list as the server has it, and the map's parcels drawn anew. */
async function again() {
  // Announced before the reload, so listeners hear of the change even if reading the list again
  // fails.
  changed('landTitles')
  problem = ''
  // With the old problem cleared, this redraw turns a failure panel into the skeleton while a
  // retry is running.
  redraw()
  try {
    await SanluongSoDat.load(true)
  } catch (error) {
    // Kept instead of thrown, because the retry button does not wait for this function. `view`
    // shows the reason only while no list is loaded.
    problem = reasonOf(error)
  }
  redraw()
}

export const SanluongSoDatTab = {
  /** A name that others call; nothing is left to set up. */
  init: () => SanluongSoDatTab,
  // Unlike `again`, this lets a failed load reach the caller and leaves `problem` empty.
  async open() {
    problem = ''
    await SanluongSoDat.load()
    redraw()
  },
  /** The lots of the map may have come meanwhile. */
  render() {
    // An open form holds its own set of lots, so it has to be handed the new ones before the
    // redraw.
    if (titleDraft) titleDraft.lots = lotsForTitles()
    redraw()
  },
  /** For the title with this id, or a new one, of this lot when one is given. */
  form(id?: string | null, lot?: string | null) {
    if (!guardEdit()) return
    const title = id ? SanluongSoDat.all().find((one) => one.id === id) : undefined
    // An id that is not in the list opens nothing, rather than an empty form that would pass for a
    // new title. `again` goes along so that the form can have the list reloaded after a change.
    if (!id || title) openTitleForm(title, lot ?? undefined, again)
  },
  // This and the other calls that work on `titleDraft` do nothing while no form is open.
  pick: (code: string) => titleDraft && pickLot(titleDraft, code),
  renderLoPicker: redraw,
  pickAllFiltered: () => titleDraft && pickAllFiltered(titleDraft),
  previewRanh: redraw,
  goiYLo: () => titleDraft && goiYLo(titleDraft),
  readWithAi: () => titleDraft && readWithAi(titleDraft),
  save: () => titleDraft?.dialog?.save(),
  async del(id: string) {
    const title = SanluongSoDat.all().find((one) => one.id === id)
    // The right to edit is asked before the question, so nobody confirms a deletion that is then
    // refused.
    if (!title || !guardEdit()) return
    const text = `Xoá sổ "${title.soHieu}"?\nSổ này đang gắn ${title.loCodes.length} lô. Bản scan trên máy chủ cũng bị xoá.`
    if (!(await showConfirm(text))) return
    try {
      await SanluongSoDat.remove(title)
    } catch (error) {
      // A failed deletion ends here: no news goes out and the list is not reloaded.
      return showAlert(`Không xoá được: ${reasonOf(error)}`)
    }
    await again()
  },
  async exportXlsx() {
    // Takes every loaded title, whatever the search and the kind filter show at the moment.
    const titles = SanluongSoDat.all()
    if (!titles.length) return showAlert('Chưa có sổ nào để xuất.')
    // The keys of these objects name the columns, so renaming one changes the exported sheet.
    const rows = titles.map((one) => ({
      'Số hiệu': one.soHieu,
      'Loại giấy tờ': SanluongSoDat.loaiOf(one.loai).n,
      'Ngày cấp': one.ngayCap,
      'Cơ quan cấp': one.coQuanCap,
      'Diện tích trên sổ (ha)': one.dienTich,
      'Thời hạn': one.thoiHan,
      'Số lô': one.loCodes.length,
      'Danh sách lô': one.loCodes.join(', '),
      'Ghi chú': one.ghiChu,
    }))
    // Loaded only when somebody exports, so opening the tab does not have to wait for the
    // spreadsheet code.
    const { saveSheet } = await import('#utils/papers/excel')
    await saveSheet(rows, 'SoDat', 'SoDat_PhapLy.xlsx')
  },
}

const more = unroll()
/**
 * The most codes named in one row. A title with 10 lots shows the count 10, its first 8 codes and
 * an ellipsis.
 */
const MAX_NAMED = 8
/** The kinds' colours as the theme has them for text. */
const COLOURS: Partial<Record<string, string>> = {
  gcn: 'var(--k-c1)',
  qdgiao: 'var(--k-c2)',
  hdthue: 'var(--k-c4)',
  banve: 'var(--k-c6)',
  gpkd: 'var(--k-warn)',
}

/**
 * `day` comes from `view`, so all rows of one drawing are judged against the same date. `nothing`
 * as a label removes the attribute, which keeps empty cells without a caption. An area of null
 * leaves the cell blank, while 0 is still shown as a number.
 */
function row(title: StoredTitle, day: string) {
  const { id, soHieu, loai, ngayCap, thoiHan, dienTich, loCodes, files } = title
  const kind = SanluongSoDat.loaiOf(loai)
  const named = soHieu || '(chưa số)'
  return html`<tr>
    <td class="text-end no-print">
      ${
        me.may('garden.edit')
          ? html`<button
                type="button"
                class="btn btn-link p-1"
                title="Sửa"
                aria-label="Sửa ${named}"
                @click=${() => SanluongSoDatTab.form(id)}
              >
                ✎
              </button>
              <button
                type="button"
                class="btn btn-link p-1"
                title="Xoá sổ"
                aria-label="Xoá sổ ${named}"
                @click=${() => SanluongSoDatTab.del(id)}
              >
                🗑
              </button>`
          : nothing
      }
    </td>
    <td class="k-called"><b>${named}</b></td>
    <td style="color:${COLOURS[kind.k] ?? 'inherit'}">${kind.i} ${kind.n}</td>
    <td data-label=${ngayCap ? 'Ngày cấp' : nothing}>${showDay(ngayCap)}</td>
    <td data-label=${thoiHan ? 'Thời hạn' : nothing}>
      ${isExpired(title, day) ? html`<b class="text-danger">${showDay(thoiHan)} ⛔</b>` : showDay(thoiHan)}
    </td>
    <td class="k-num k-lead" data-label=${dienTich === null ? nothing : 'ha'}>
      ${dienTich === null ? '' : showNumber(dienTich, 2)}
    </td>
    <td class="k-wrap">
      <b>${loCodes.length} lô</b> ${loCodes.slice(0, MAX_NAMED).join(', ')}${loCodes.length > MAX_NAMED ? '…' : ''}
      ${files.length ? html`<span title="Bản scan">📎${files.length}</span>` : nothing}
    </td>
  </tr>`
}

/**
 * The plots are not waited for; the returned promise covers only the titles. When the plots are
 * read, `render` passes the lots to an open form and redraws, which also runs the search again
 * with the codes known by then.
 */
export function open() {
  whenPlotsRead(() => SanluongSoDatTab.render())
  return SanluongSoDatTab.open()
}

/**
 * Until a list is loaded there is either a failure with a retry or the skeleton. A loaded list is
 * drawn even if `problem` is set.
 */
export function view() {
  if (!SanluongSoDat.isLoaded())
    return problem
      ? failure('Không tải lại được danh sách sổ đất.', problem, () => void again())
      : html`<div class="card">${skeleton()}</div>`
  const rows = listed()
  const day = today()
  // Coverage is counted over the filtered rows, but the expiry warning below takes no rows and so
  // does not follow the filter.
  const covered = SanluongSoDat.covered(rows)
  const ending = SanluongSoDat.expiring(90).length
  return html`<div class="k-bar mb-2">
      <input
        class="form-control w-auto"
        size="28"
        type="search"
        id="soDatTim"
        placeholder="🔍 Số hiệu, cơ quan cấp, mã lô…"
        aria-label="Tìm sổ đất"
        @input=${({ target }: Event) => {
          chosen.search = (target as HTMLInputElement).value
          redraw()
        }}
      />
      ${filterSelect(
        'soDatLoai',
        'Loại giấy tờ',
        choices(
          SanluongSoDat.loaiList().map(({ k, i, n }) => ({ value: k, label: `${i} ${n}` })),
          chosen.kind,
          'Mọi loại giấy tờ',
        ),
        (value) => (chosen.kind = value),
      )}
      <span id="soDatCount" role="status"
        ><b>${rows.length}</b> sổ · phủ ${covered}
        lô${ending ? html` · <b class="text-danger">${ending} sổ hết hạn / sắp hết hạn</b>` : nothing}</span
      >
      <span class="k-push d-flex gap-2">
        ${busyButton('📥 Xuất Excel', () => SanluongSoDatTab.exportXlsx(), { look: 'btn btn-outline-secondary' })}
        ${
          me.may('garden.edit')
            ? button('＋ Thêm sổ', () => SanluongSoDatTab.form(), { look: 'btn btn-primary' })
            : nothing
        }
      </span>
    </div>
    <div class="card">
      <div class="k-scroll">
        <table class="table table-hover k-table k-stack k-led k-named">
          <thead>
            <tr>
              <th class="no-print"></th>
              <th>Số hiệu</th>
              <th>Loại giấy tờ</th>
              <th>Ngày cấp</th>
              <th>Thời hạn</th>
              <th class="k-num">Diện tích (ha)</th>
              <th>Lô thuộc sổ</th>
            </tr>
          </thead>
          <tbody id="soDatRows">
            ${
              rows.length
                ? more(rows, 7, (title) => row(title, day), 'sổ')
                : html`<tr>
                    <td colspan="7">
                      ${empty(
                        'Chưa có sổ nào. Bấm "＋ Thêm sổ" để nhập Giấy chứng nhận QSDĐ và chọn các lô thuộc sổ đó.',
                        nothing,
                        '📕',
                      )}
                    </td>
                  </tr>`
            }
          </tbody>
        </table>
      </div>
    </div>`
}

publish({ SanluongSoDatTab })
/**
 * Merges into the interface of the news module, so that `changed('landTitles')` passes the type
 * check. `void` means that the news carries no data.
 */
declare module '#utils/news' {
  interface News {
    /** Somebody stored or deleted a land title. */
    landTitles: void
  }
}
