// "Định lượng & phân bổ": what the technical department decides for the year. Administrators edit a copy of it; the others read.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { me } from '#utils/me'
import { refusalOf } from '#components/fields/field-marks'
import { type NumberForm, settleNumber, typedNumber } from '#components/fields/number-field'
import { unlessTyped } from '#components/fields/unless-typed'
import type { AreaTransfer, DoseRow, GardenClass, YearConfig } from '#records/fertiliser'
import { chepNamTruoc, type ConfigCopy, editConfig, luuDL, workingCopy } from '#sanluong/fertiliser/config-copy'
import { scenarioCard } from '#sanluong/fertiliser/scenarios'
import { showNumber } from '#utils/numbers'
import { amountsByKind, fertiliserPrices, tyLeDuyet } from '#sanluong/fertiliser/calculations'
import { totalKg } from '#sanluong/fertiliser/config'
import { GARDEN_CLASSES, GARDEN_GROUP_NAMES, FERTILISER_LETTERS, USUAL_DOSES } from '#sanluong/fertiliser/constants'
import { SanluongBonPhan, teamCodes, teamName, programme } from '#sanluong/fertiliser/programme'

export const shared = { doi: false, to: false, search: false }

// ---- fields

/** `zero`: what an empty field shows for nothing. */
const number = (
  value: unknown,
  set: (value: number) => unknown,
  label: string,
  { zero = '', ...form }: NumberForm & { zero?: string } = {},
) =>
  html`<input
    class="form-control form-control-sm text-end"
    style="min-width:5rem"
    inputmode="decimal"
    aria-label=${label}
    ?disabled=${!me.may('garden.manage')}
    .value=${unlessTyped(Number(value) ? typedNumber(value, { amount: true, ...form }) : zero)}
    @change=${({ target }: Event) => {
      const input = target as HTMLInputElement
      const typed = settleNumber(input, { amount: true, ...form })
      if (refusalOf(input)) return
      if (!typed) input.value = zero
      editConfig(() => set(typed ?? 0))
    }}
  />`

const words = (value: string | undefined, set: (value: string) => unknown, label: string, width = '8rem') =>
  html`<input
    class="form-control form-control-sm"
    style="min-width:${width}"
    aria-label=${label}
    ?disabled=${!me.may('garden.manage')}
    .value=${unlessTyped(value ?? '')}
    @change=${({ target }: Event) => editConfig(() => set((target as HTMLInputElement).value.trim()))}
  />`

const select = (
  items: Parameters<typeof choices>[0],
  value: string,
  set: (value: string) => unknown,
  label: string,
  first?: string,
) =>
  html`<select
    class="form-select form-select-sm w-auto"
    aria-label=${label}
    ?disabled=${!me.may('garden.manage')}
    @change=${({ target }: Event) => editConfig(() => set((target as HTMLSelectElement).value))}
  >
    ${choices(items, value, first)}
  </select>`

/** Cells for the four kinds of a list; on a phone each names itself by `short`. */
const fourCells = (
  list: unknown,
  set: (list: number[]) => unknown,
  label: string,
  short: string,
  form: (kind: number) => NumberForm = () => ({}),
) =>
  FERTILISER_LETTERS.map((name, kind) => {
    const values = amountsByKind(list)
    return html`<td data-label=${`${short} ${name}`.trim()}>
      ${number(values[kind], (value) => set(values.map((old, at) => (at === kind ? value : old))), `${label} ${name}`, form(kind))}
    </td>`
  })

const text = (name: keyof ConfigCopy['texts'], label: string, rows = 4) =>
  html`<label class="form-label flex-fill"
    >${label}
    <textarea
      class="form-control"
      rows=${rows}
      ?disabled=${!me.may('garden.manage')}
      .value=${unlessTyped(workingCopy().texts[name])}
      @input=${({ target }: Event) => {
        const copy = workingCopy()
        copy.texts[name] = (target as HTMLTextAreaElement).value
        copy.touched = true
      }}
    ></textarea>
  </label>`

const bin = (press: () => unknown, label: string) =>
  me.may('garden.manage')
    ? html`<button type="button" class="btn btn-link text-danger" aria-label=${label} @click=${press}>🗑</button>`
    : nothing
const add = (press: () => unknown, label: string) =>
  me.may('garden.manage') ? button(label, press, { look: 'btn btn-sm btn-outline-secondary k-push' }) : nothing

const card = (title: string, tools: unknown, body: unknown) =>
  html`<section class="card">
    <div class="card-header k-bar align-items-center"><b>${title}</b>${tools}</div>
    ${body}
  </section>`
/** `four`: the kinds of fertiliser stand side by side on a phone. */
const table = (head: unknown, body: unknown, four = false) =>
  html`<div class="k-scroll">
    <table class="table k-table k-edit k-stack k-fields mb-0" style=${four ? '--k-field:4rem' : nothing}>
      <thead>
        ${head}
      </thead>
      <tbody>
        ${body}
      </tbody>
    </table>
  </div>`
const none = (columns: number, said: string) =>
  html`<tr>
    <td colspan=${columns} class="text-secondary">${said}</td>
  </tr>`
const kinds = FERTILISER_LETTERS.map((name) => html`<th class="k-num">${name}</th>`)

// ---- tables

const _dlThem = () =>
  editConfig(({ dinhLuong }) => dinhLuong.push({ vc: 'KD', cocau: '', namTrong: '', l1: [], l2: [] }))
const _dlXoa = (at: number) => editConfig(({ dinhLuong }) => dinhLuong.splice(at, 1))
const _dlSua = (at: number, change: Partial<DoseRow>) =>
  editConfig(({ dinhLuong }) => Object.assign(dinhLuong[at]!, change))
const _dcThem = () =>
  editConfig(({ dieuChuyenDT }) => dieuChuyenDT.push({ tu: '', den: '', nhom: 'KD', ha: 0, ghiChu: '' }))
const _dcXoa = (at: number) => editConfig(({ dieuChuyenDT }) => dieuChuyenDT.splice(at, 1))
const _dcSua = (at: number, change: Partial<AreaTransfer>) =>
  editConfig(({ dieuChuyenDT }) => Object.assign(dieuChuyenDT[at]!, change))

const wholeKilos = () => ({ decimals: 0 })
/** A digit too many doubles a team's need: it is asked about. */
const perHectare = (kind: number): NumberForm => ({ max: 3000, usual: [0, USUAL_DOSES[kind]!], unit: 'kg/ha' })

const doseTable = ({ dinhLuong }: YearConfig) =>
  card(
    'Định lượng (kg/ha)',
    add(_dlThem, '+ Thêm dòng'),
    table(
      html`<tr>
          <th rowspan="2">Vườn cây</th>
          <th rowspan="2">Năm trồng</th>
          <th rowspan="2">Cơ cấu</th>
          <th colspan="4" class="text-center">Lần 1</th>
          <th colspan="4" class="text-center">Lần 2</th>
          <th rowspan="2" class="k-num">Tổng</th>
          <th rowspan="2"></th>
        </tr>
        <tr>
          ${kinds}${kinds}
        </tr>`,
      dinhLuong.length
        ? dinhLuong.map(
            (row, at) =>
              html`<tr>
                <td>
                  ${select([...GARDEN_CLASSES], row.vc, (vc) => _dlSua(at, { vc: vc as GardenClass }), 'Vườn cây')}
                </td>
                <td class="k-two" data-label="Năm trồng">
                  ${words(row.namTrong, (namTrong) => _dlSua(at, { namTrong }), 'Năm trồng', '4.5rem')}
                </td>
                <td class="k-two" data-label="Cơ cấu">
                  ${words(row.cocau, (cocau) => _dlSua(at, { cocau }), 'Cơ cấu')}
                </td>
                ${fourCells(row.l1, (l1) => _dlSua(at, { l1 }), 'Lần 1', 'L1', perHectare)}
                ${fourCells(row.l2, (l2) => _dlSua(at, { l2 }), 'Lần 2', 'L2', perHectare)}
                <td class="k-num fw-bold" data-label="Tổng">${showNumber(totalKg(row))}</td>
                <td>${bin(() => _dlXoa(at), 'Xóa dòng định lượng')}</td>
              </tr>`,
          )
        : none(13, 'Chưa có dòng định lượng nào.'),
      true,
    ),
  )

function allocationTable(config: YearConfig) {
  const percent = (team: string, group: 'KD' | 'KTCB') =>
    number(
      tyLeDuyet(config, team, group),
      (value) => (config.duyet[team] = { ...config.duyet[team], [group]: value }),
      `% DT được bón ${GARDEN_GROUP_NAMES[group]} ${team}`,
      { zero: '0', unit: '%' },
    )
  const given = (team: string, key: 'thucong' | 'cogioi', label: string) =>
    fourCells(
      config.phanBo[team]?.[key],
      (list) => (config.phanBo[team] = { ...config.phanBo[team], [key]: list }),
      `${label} ${team}`,
      label,
      wholeKilos,
    )
  return card(
    'Phân bổ theo đội (kg)',
    nothing,
    table(
      html`<tr>
          <th rowspan="2">Đội</th>
          <th colspan="2" class="text-center">% DT được bón</th>
          <th colspan="4" class="text-center">Thủ công</th>
          <th colspan="4" class="text-center">Cơ giới</th>
          <th colspan="4" class="text-center">Khi công ty mua</th>
        </tr>
        <tr>
          <th class="k-num">KD</th>
          <th class="k-num">KTCB</th>
          ${kinds}${kinds}${kinds}
        </tr>`,
      teamCodes().map(
        (team) =>
          html`<tr>
            <td><b>${team}</b> ${teamName(team)}</td>
            <td data-label="% KD">${percent(team, 'KD')}</td>
            <td data-label="% KTCB">${percent(team, 'KTCB')}</td>
            ${given(team, 'thucong', 'Thủ công')} ${given(team, 'cogioi', 'Cơ giới')}
            ${fourCells(config.phanBoMua[team], (list) => (config.phanBoMua[team] = list), `Khi mua ${team}`, 'Khi mua', wholeKilos)}
          </tr>`,
      ),
    ),
  )
}

function transferTable({ dieuChuyenDT }: YearConfig) {
  const teams = teamCodes().map((code) => ({ value: code, label: `${code} · ${teamName(code)}` }))
  return card(
    'Điều chuyển hạn mức diện tích giữa các đội',
    add(_dcThem, '+ Thêm điều chuyển'),
    table(
      html`<tr>
        <th>Đội giao</th>
        <th>Đội nhận</th>
        <th>Nhóm vườn</th>
        <th class="k-num">Ha</th>
        <th>Ghi chú</th>
        <th></th>
      </tr>`,
      dieuChuyenDT.length
        ? dieuChuyenDT.map(
            (row, at) =>
              html`<tr>
                <td data-label="Đội giao">${select(teams, row.tu, (tu) => _dcSua(at, { tu }), 'Đội giao', '—')}</td>
                <td class="k-whole" data-label="Đội nhận">
                  ${select(teams, row.den, (den) => _dcSua(at, { den }), 'Đội nhận', '—')}
                </td>
                <td data-label="Nhóm vườn">
                  ${select(['KD', 'KTCB'], row.nhom, (group) => _dcSua(at, { nhom: group as 'KD' }), 'Nhóm vườn', '—')}
                </td>
                <td data-label="Ha">${number(row.ha, (ha) => _dcSua(at, { ha }), 'Hecta', { decimals: 2 })}</td>
                <td class="k-whole" data-label="Ghi chú">
                  ${words(row.ghiChu, (ghiChu) => _dcSua(at, { ghiChu }), 'Ghi chú', '12rem')}
                </td>
                <td>${bin(() => _dcXoa(at), 'Xóa điều chuyển')}</td>
              </tr>`,
          )
        : none(6, 'Chưa có điều chuyển nào.'),
    ),
  )
}

const settings = (config: YearConfig) =>
  card(
    'Đơn giá, dự toán và văn bản',
    nothing,
    html`<div class="card-body d-flex flex-wrap gap-3">
      <table class="table k-table k-edit k-stack k-fields w-auto mb-0">
        <thead>
          <tr>
            <th></th>
            ${kinds}
          </tr>
        </thead>
        <tbody>
          <tr>
            <td>Đơn giá (đ/kg)</td>
            ${fourCells(fertiliserPrices(config), (list) => (config.donGia = list), 'Đơn giá', '')}
          </tr>
        </tbody>
      </table>
      ${text('estimates', 'Dự toán KTCB (đ/ha), mỗi dòng: năm trồng = số tiền')}
      ${text('canCu', 'Căn cứ, mỗi dòng một mục')} ${text('noiNhan', 'Nơi nhận, mỗi dòng một mục')}
      ${text('ky', 'Khối chữ ký, giữ cả dòng trống')} ${text('methods', 'Phương pháp bón, cách nhau bằng ";"', 2)}
    </div>`,
  )

export function view() {
  const { config, _chuaLuu } = workingCopy()
  return html`${
    me.may('garden.manage')
      ? html`<div class="k-bar align-items-center">
          ${busyButton('💾 Lưu', luuDL)}
          ${
            programme.cfg
              ? nothing
              : busyButton(`📄 Chép từ năm ${programme.nam - 1}`, chepNamTruoc, {
                  look: 'btn btn-outline-secondary',
                  busy: 'Đang đọc…',
                })
          }
          ${_chuaLuu ? html`<span class="k-st warn">Chép từ năm trước, chưa lưu</span>` : nothing}
        </div>`
      : nothing
  }
  ${doseTable(config)} ${allocationTable(config)} ${transferTable(config)} ${scenarioCard(config, editConfig)}
  ${settings(config)}`
}

Object.assign(SanluongBonPhan, { _dlThem, _dlXoa, _dlSua, _dcThem, _dcXoa, _dcSua })
