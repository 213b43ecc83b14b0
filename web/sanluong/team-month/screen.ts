// The monthly sheet on the screen: its rows with the fields among them, and the scores below.
import { html, nothing } from 'lit-html'
import { keyed } from 'lit-html/directives/keyed.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { settleNumber, typedNumber } from '#components/fields/number-field'
import { keptOverReload } from '#components/page/place'
import { drawNow, failure, redraw, skeleton } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { unlessTyped } from '#components/fields/unless-typed'
import type { ExtraRow, TeamEntries } from '#records/team-months'
import { whyReadOnly } from '#sanluong/minutes/host'
import { showDayTime } from '#utils/dates'
import { byText } from '#utils/text'
import { chiTiet, lockMonth, dienGoiY, changeMonth, printTeamMonth, saveMonth, NAMED_LINES, xuatExcel } from './actions'
import { APPENDICES, SIGNER, USUAL_MOST } from './constants'
import { amountText, newsSince, reportRows, type ReportRow } from './core/sheet'
import {
  figuresInForce,
  isMonthChanged,
  isMonthLocked,
  isOwnMonth,
  loadMonth,
  mayEditMonth,
  monthSheet,
  teamsThen,
} from './state'

// ---- fields

interface Field {
  id?: string
  label: string
  /** More is asked about. */
  most?: number
}

/** A text that is no number stays in the field, and is refused at saving. */
const number = (value: number | null, set: (value: number | null) => void, { id, label, most }: Field) =>
  html`<input
    class="form-control form-control-sm text-end"
    inputmode="decimal"
    autocomplete="off"
    id=${id ?? nothing}
    aria-label=${label}
    ?disabled=${!mayEditMonth()}
    .value=${unlessTyped(typedNumber(value, { amount: true }))}
    @change=${({ target }: Event) => {
      const field = target as HTMLInputElement
      const read = settleNumber(field, { amount: true, usual: most ? [0, most] : undefined })
      set(read === null && field.value.trim() ? NaN : read)
      redraw()
    }}
  />`

const text = (value: string, set: (value: string) => void, { id, label }: Field) =>
  html`<input
    class="form-control form-control-sm"
    autocomplete="off"
    id=${id ?? nothing}
    aria-label=${label}
    placeholder=${id ? nothing : label}
    ?disabled=${!mayEditMonth()}
    .value=${unlessTyped(value)}
    @change=${({ target }: Event) => {
      set((target as HTMLInputElement).value)
      redraw()
    }}
  />`

const area = (value: string, set: (value: string) => void, { id, label }: Field) =>
  html`<textarea
    class="form-control form-control-sm"
    rows="2"
    id=${id ?? nothing}
    aria-label=${label}
    ?disabled=${!mayEditMonth()}
    .value=${unlessTyped(value)}
    @change=${({ target }: Event) => {
      set((target as HTMLTextAreaElement).value)
      redraw()
    }}
  ></textarea>`

// ---- the rows

const looks = { nhom: 'table-active fw-bold', tong: 'fw-bold', dam: 'fw-bold', '': '' }

function extraRow(list: 'slRieng' | 'cvRieng', id: string, { stt }: ReportRow) {
  const own = monthSheet.entries[list].find((one) => one.id === id)!
  const put = (key: 'nd' | 'dvt' | 'gc') => (value: string) => (own[key] = value)
  return html`<tr data-row=${id}>
    <td class="text-center k-off">${stt}</td>
    <td class="w-100">${text(own.nd, put('nd'), { label: 'Nội dung dòng thêm' })}</td>
    <td>${text(own.dvt, put('dvt'), { label: 'ĐVT' })}</td>
    <td>${number(own.kl, (kl) => (own.kl = kl), { label: 'Khối lượng' })}</td>
    <td>
      <div class="d-flex">
        ${text(own.gc, put('gc'), { label: 'Ghi chú' })}
        <button
          type="button"
          class="btn btn-link text-danger"
          ?hidden=${!mayEditMonth()}
          aria-label="Bỏ dòng ${own.nd}"
          @click=${() => {
            monthSheet.entries[list] = monthSheet.entries[list].filter((one) => one.id !== id)
            redraw()
          }}
        >
          ✕
        </button>
      </div>
    </td>
  </tr>`
}

function line(row: ReportRow) {
  const { stt, nd, dvt, kl, gc, look, ct, o = '' } = row
  const [list, id = ''] = o.split('.') as [string, string?]
  if (list === 'slRieng' || list === 'cvRieng') return extraRow(list, id, row)
  const { cong, iii, iiiGc } = monthSheet.entries
  const amount = () => {
    if (list === 'doMu' || list === 'tsc')
      return number(cong[list], (value) => (cong[list] = value), {
        label: nd,
        id: `kl_${list}`,
        most: USUAL_MOST.count,
      })
    const most = dvt === 'm' ? USUAL_MOST.metres : USUAL_MOST.count
    if (list === 'iii')
      return number(iii[id] ?? null, (value) => (iii[id] = value), { label: nd, id: `kl_${id}`, most })
    return amountText(kl)
  }
  const { soChuyen = 0 } = figuresInForce() ?? {}
  return html`<tr class=${looks[look]}>
    <td class="text-center k-off">${stt}</td>
    <td class="k-wrap w-100">
      ${ct ? html`<button type="button" class="btn btn-link text-start text-wrap" title="Xem chi tiết" @click=${() => chiTiet(ct)}>${nd}</button>` : nd}
    </td>
    <td>${dvt}</td>
    <td class="k-num">${amount()}</td>
    <td class="k-wrap text-secondary">
      ${
        list === 'iii'
          ? text(iiiGc[id] ?? '', (value) => (iiiGc[id] = value), { label: `Ghi chú ${nd}`, id: `klgc_${id}` })
          : list === 'doMu' && soChuyen
            ? `${soChuyen} chuyến xe trong tháng`
            : gc
      }
    </td>
  </tr>`
}

const add = (list: 'slRieng' | 'cvRieng', label: string) =>
  html`<button
    type="button"
    class="btn btn-outline-secondary btn-sm"
    @click=${() => {
      const id = Math.random().toString(36).slice(2, 10)
      const row: ExtraRow = { id, nd: '', dvt: list === 'slRieng' ? 'Kg' : '', kl: null, gc: '' }
      monthSheet.entries[list] = [...monthSheet.entries[list], row]
      drawNow()
      document.querySelector<HTMLElement>(`[data-row="${id}"] input`)?.focus() // far above the button
    }}
  >
    ${label}
  </button>`

function rows() {
  const all = reportRows(figuresInForce()!, monthSheet.entries, monthSheet.month)
  return html`<section class="card mb-3">
    <div class="k-scroll">
      <table class="table table-hover k-table k-stack">
        <thead>
          <tr>
            <th class="text-center k-off">STT</th>
            <th>NỘI DUNG</th>
            <th>ĐVT</th>
            <th class="k-num" style="min-width:9rem">Khối lượng</th>
            <th style="min-width:26rem">Ghi chú</th>
          </tr>
        </thead>
        <tbody>
          ${repeat(all, ({ o, nd, dvt }, at) => o ?? `${nd}|${dvt}|${at}`, line)}
        </tbody>
      </table>
    </div>
    ${
      mayEditMonth()
        ? html`<div class="card-body k-bar">
            ${add('slRieng', '＋ Thêm dòng sản lượng')} ${add('cvRieng', '＋ Thêm dòng công việc')}
          </div>`
        : nothing
    }
  </section>`
}

// ---- the scores

function appendix(key: 'p3' | 'p4') {
  const { ten, muc } = APPENDICES[key]
  return html`<h3 class="h6 mt-3">${ten}</h3>
    ${muc.map(({ n, max }, at) => {
      const score = monthSheet.entries.cd[key][at]!
      return html`<div class="row g-2 mb-2 align-items-center">
        <div class="col-8 col-lg-3">${at + 1}. ${n} <span class="text-secondary">(tối đa ${max})</span></div>
        <div class="col-4 col-lg-1">
          ${number(score.diem, (points) => (score.diem = points), { label: `Điểm ${n}`, id: `kl_${key}_${at}` })}
        </div>
        <div class="col-12 col-lg-8">
          ${area(score.nx, (nx) => (score.nx = nx), { label: `Nhận xét ${n}`, id: `klnx_${key}_${at}` })}
        </div>
      </div>`
    })}`
}

type CdText = 'tgs' | 'daiDien' | 'canCu' | 'danhGia' | 'tonTai' | 'kienNghi'
function scoring() {
  const { cd } = monthSheet.entries
  const labelled = (label: string, id: string, field: unknown, look = 'col-12 col-sm-6 col-lg-3') =>
    html`<div class=${look}><label class="form-label" for=${id}>${label}</label>${field}</div>`
  const words = (key: CdText, label: string, long = false) => {
    const id = `klcd_${key}`
    const set = (value: string) => (cd[key] = value)
    const field = (long ? area : text)(cd[key], set, { id, label })
    return labelled(label, id, field, long ? 'col-12 col-lg-4' : undefined)
  }
  const signer = (key: 'kyCd' | 'kyTen', label: string) => {
    const set = (value: string) =>
      void Object.assign(monthSheet.entries, { [key]: value } satisfies Partial<TeamEntries>)
    return labelled(label, `kl_${key}`, text(monthSheet.entries[key], set, { id: `kl_${key}`, label }))
  }
  return html`<section class="card">
    <div class="card-header k-bar align-items-center">
      <h2 class="h5 m-0">Chấm điểm và nhận xét</h2>
      ${
        mayEditMonth()
          ? button('💡 Điền gợi ý nhận xét', dienGoiY, { look: 'btn btn-outline-secondary k-push' })
          : nothing
      }
    </div>
    <div class="card-body">
      <div class="row g-2">
        ${labelled(
          'Ngày chấm',
          'klcd_ngay',
          dateField({
            id: 'klcd_ngay',
            value: cd.ngay,
            min: `${monthSheet.month}-01`,
            past: true,
            disabled: !mayEditMonth(),
            change(day) {
              cd.ngay = day
              redraw()
            },
          }),
        )}
        ${labelled(
          'Kế hoạch năm (tấn)',
          'klcd_khNam',
          number(cd.khNam, (value) => (cd.khNam = value), {
            id: 'klcd_khNam',
            label: 'Kế hoạch năm',
            most: USUAL_MOST.year,
          }),
        )}
        ${words('tgs', 'Tổ giám sát')} ${words('daiDien', 'Đại diện đội')} ${words('canCu', 'Căn cứ')}
      </div>
      ${appendix('p3')} ${appendix('p4')}
      <div class="row g-2 mt-2">
        ${words('danhGia', 'Đánh giá', true)} ${words('tonTai', 'Tồn tại', true)}
        ${words('kienNghi', 'Kiến nghị', true)} ${signer('kyCd', `Chức danh người ký (trống: ${SIGNER})`)}
        ${signer('kyTen', 'Họ tên người ký')}
      </div>
    </div>
  </section>`
}

// ---- the frame

function bar() {
  const teams = teamsThen()
    .map(({ idphongban = '', ten_doi = '' }) => ({ value: idphongban, label: ten_doi || idphongban }))
    .sort(byText(({ label }) => label))
  const quiet = { look: 'btn btn-outline-secondary' }
  const ready = !!monthSheet.team && !!figuresInForce()
  return html`<div class="k-bar align-items-end mb-3">
    <div>
      <label class="form-label" for="klThang">Tháng</label>
      ${keyed(
        monthSheet.month,
        dateField(
          keptOverReload({
            id: 'klThang',
            month: true,
            value: monthSheet.month,
            change: (month) => void changeMonth(month, undefined),
          }),
        ),
      )}
    </div>
    ${selectField('klDoi', 'Đội sản xuất', choices(teams, monthSheet.team, '— Chọn đội —'), (value) =>
      changeMonth(undefined, value),
    )}
    ${
      ready
        ? html`<div>
              <label class="form-label" for="kl_khThang">Kế hoạch tháng (tấn)</label>
              ${number(monthSheet.entries.kh.thang, (value) => (monthSheet.entries.kh.thang = value), { id: 'kl_khThang', label: 'Kế hoạch tháng', most: USUAL_MOST.month })}
            </div>
            <span class="k-push d-flex flex-wrap gap-2">
              ${busyButton('↻', () => loadMonth(true), { ...quiet, busy: '', title: 'Tải lại số tự lấy' })}
              ${busyButton('🖨 In', printTeamMonth, { ...quiet, busy: 'Đang lập…' })}
              ${busyButton('📥 Xuất Excel', xuatExcel, { ...quiet, busy: 'Đang xuất…' })}
              ${
                mayEditMonth()
                  ? html`${
                      isMonthLocked()
                        ? busyButton('🔓 Mở chốt', () => lockMonth(false), quiet)
                        : busyButton('🔒 Chốt số liệu', () => lockMonth(true), {
                            ...quiet,
                            busy: 'Đang tải số mới nhất…',
                          })
                    }
                    ${busyButton('💾 Lưu', () => saveMonth())}`
                  : nothing
              }
            </span>`
        : nothing
    }
  </div>`
}

function state() {
  const { stored, problems, figures, entries, month } = monthSheet
  const late =
    isMonthLocked() && stored?.soLieu && figures && !problems.length
      ? newsSince(stored.soLieu, figures, entries, month)
      : []
  return html`${
    problems.length
      ? failure(
          `Không tải được: ${problems.join('; ')}.`,
          'Số liệu bên dưới có thể thiếu; chưa chốt được.',
          () => void loadMonth(true),
        )
      : nothing
  }
  ${
    isOwnMonth()
      ? html`<p class="text-secondary">Khối lượng của đội bạn do tổ giám sát nghiệm thu: bạn xem và in được.</p>`
      : nothing
  }
  ${isOwnMonth() ? nothing : whyReadOnly()}
  ${
    isMonthLocked()
      ? html`<div class="alert alert-light border" role="status">
          🔒 Đã chốt ${showDayTime(stored?.chotAt)} · ${stored?.chotByName}. Số tự lấy giữ như lúc chốt; chỉ admin sửa
          được.
        </div>`
      : nothing
  }
  ${
    late.length
      ? html`<div class="alert alert-warning" role="status">
          ⚠ Sau khi chốt có số liệu đến thêm hoặc được sửa, KHÔNG có trong báo cáo này. Muốn tính vào thì admin mở chốt,
          rồi chốt lại.
          <ul class="m-0">
            ${late.slice(0, NAMED_LINES).map((line) => html`<li>${line}</li>`)}
            ${late.length > NAMED_LINES ? html`<li>… và ${late.length - NAMED_LINES} dòng khác</li>` : nothing}
          </ul>
        </div>`
      : nothing
  }
  ${isMonthChanged() ? html`<p class="text-warning-emphasis" role="status">▲ Có thay đổi chưa lưu.</p>` : nothing}`
}

export function view() {
  if (!monthSheet.team)
    return html`${bar()}
      <p>Chọn đội sản xuất để lập báo cáo khối lượng nghiệm thu của tháng.</p>`
  if (!figuresInForce()) return html`${bar()}${monthSheet.loading ? skeleton('Đang tải số liệu của tháng…') : nothing}`
  return html`${bar()} ${state()} ${keyed(`${monthSheet.month}|${monthSheet.team}`, html`${rows()} ${scoring()}`)}`
}
