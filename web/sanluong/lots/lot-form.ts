// The form of a garden lot.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { choices, suggestions } from '#components/choices'
import { askOnce, type Dialog, openDialog, showAlert } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { numberField, readTyped, settleNumber } from '#components/fields/number-field'
import { saveForm } from '#components/forms/save-form'
import { redraw, typed } from '#components/screens'
import { bounds, passesDeclaration } from '#components/forms/stands'
import { unlessTyped } from '#components/fields/unless-typed'
import { EudrPlots } from '#eudr/plots/plots'
import { centroidOf } from '#sanluong/lots/core/lot-area'
import { plantingYear } from '#sanluong/lots/core/lot-entries'
import { loadPc, readNow } from '#sanluong/catalogs'
import { lotKeyOf, genMaLo, lotId } from '#sanluong/core/lot-key'
import { doiPrefix } from '#sanluong/core/names'
import { DOIS, LOS, TOS, type WithId } from '#sanluong/page'
import { movePanelsWithLots } from '#sanluong/panels/panel-life-cycle'
import { guardEdit } from '#sanluong/rights'
import { type Lot, LOT_FIELDS } from '#records/lots'
import { changedFields as changesOf } from '#utils/together/merged-members'
import { readNumber } from '#utils/numbers'
import { settings } from '#utils/settings'
import { pointLabel } from '#utils/map/reception-points'
import { byText, compareText, isDocumentId, plainCode } from '#utils/text'
import { livePanelCount, hasWeighings, lotDocument, reloadLots, changeStamp, storeLot } from './lot-store'

type Key = keyof Lot
interface Field {
  id: string
  key: Key
  label: string
  number?: boolean
  unit?: string
  wide?: boolean
}
const field = (id: string, key: Key, label: string, more: Partial<Field> = {}): Field => ({ id, key, label, ...more })
const number = { number: true }

const area = field('f_dientich', 'dienTich', 'Diện tích', { number: true, unit: 'ha' })
const year = field('f_namtrong', 'namTrong', 'Năm trồng', number)
const more: readonly Field[] = [
  field('f_giong', 'giong', 'Giống'),
  field('f_namthu', 'namThu', 'Năm thứ', number),
  field('f_namdkmocao', 'namDKMoCao', 'Năm dự kiến mở cạo', number),
  field('f_namcaott', 'namCaoThucTe', 'Năm mở cạo thực tế', number),
  field('f_namcaoup', 'namCaoUp', 'Năm bắt đầu cạo úp', number),
  field('f_namcaotantthu', 'namCaoTanThu', 'Năm bắt đầu cạo tận thu', number),
  field('f_ppt', 'phuongPhapTrong', 'Phương pháp trồng'),
  field('f_chedocao', 'cheDoCao', 'Chế độ cạo'),
  field('f_loaidat', 'loaiDat', 'Loại đất'),
  field('f_hangdat', 'hangDat', 'Hạng đất'),
  field('f_loaivuon', 'loaiVuon', 'Loại vườn'),
  field('f_nhomvuon', 'nhomVuon', 'Nhóm vườn'),
  field('f_loaihinh', 'loaiHinhCaoSu', 'Loại hình cao su'),
  field('f_kctrong', 'kcTrong', 'Khoảng cách trồng'),
  field('f_matdo', 'matDoHo', 'Mật độ', { number: true, unit: 'cây/ha' }),
  field('f_huongtrong', 'huongTrong', 'Hướng trồng'),
  field('f_mohinh', 'moHinh', 'Mô hình'),
  field('f_qhbc', 'qhbc', 'Quy hoạch (QHBC)'),
  field('f_qhbcchitiet', 'qhbcChiTiet', 'Chi tiết QHBC'),
  field('f_kinhdo', 'kinhDo', 'Kinh độ tâm lô', number),
  field('f_vido', 'viDo', 'Vĩ độ tâm lô', number),
  field('f_ghichu', 'ghiChu', 'Ghi chú', { wide: true }),
]
const plain = [area, year, ...more]

/** A stored value as the form holds it. */
function valueOf(lot: Lot | undefined, { key, number: isNumber }: Field) {
  const stored = lot && key === 'namTrong' ? plantingYear(lot) : lot?.[key]
  return isNumber ? readNumber(stored) : String(stored ?? '').trim()
}

/** What the open form holds beside its plain fields. */
const form = { lot: undefined as WithId<Lot> | undefined, team: '', point: '', code: '', touched: false, hint: '' }

export function openLoForm(id?: string) {
  if (!guardEdit()) return
  const lot = id ? LOS.find((one) => one.id === id) : undefined
  if (id && !lot) return showAlert('Không tìm thấy lô này trong danh mục. Tải lại trang rồi thử lại.')
  Object.assign(form, {
    lot,
    team: lot?.idphongban ?? (DOIS.length === 1 ? DOIS[0]!.idphongban : ''),
    point: lot?.idbophan ?? '',
    code: lot?.idvc_danhmuc_lo ?? '',
    touched: !!lot,
    hint: '',
  })
  const open = more.some((one) => valueOf(lot, one) !== '' && valueOf(lot, one) !== null)
  const known = new Map(more.filter((one) => !one.number && !one.wide).map(({ key }) => [key, knownValues(key)]))
  openDialog({
    id: 'loOv',
    size: 'lg',
    title: html`<span id="loFormTitle">${lot ? 'Sửa lô' : 'Thêm lô'}</span>`,
    body: () => body(open, known),
    save: { id: 'loSaveBtn', label: '💾 Lưu', run: saveLo },
  })
}

/** What other lots have in this field, to be chosen instead of written in yet another way. */
const knownValues = (key: Key) =>
  [...new Set(LOS.map((lot) => String(lot[key] ?? '').trim()).filter(Boolean))].sort(compareText).slice(0, 60)

// ---- its parts

function body(open: boolean, known: Map<Key, string[]>) {
  const { lot, team, point, code, touched } = form
  const points = TOS.filter((one) => one.idphongban === team).sort(byText(({ ten_to }) => ten_to))
  const certificate = lot?.chung_chi || settings.gardenCertificate
  const certificates = [...new Set([settings.gardenCertificate, 'PEFC', 'CS', certificate])]
  return html`<div class="row g-3">
      ${column(
        'f_doi',
        'Đội',
        html`<select class="form-select" id="f_doi" required @change=${onLoDeptChange}>
          ${choices(
            DOIS.map((unit) => ({ value: unit.idphongban, label: unit.ten_doi || unit.idphongban })),
            team,
            '— Chọn đội —',
          )}
        </select>`,
        true,
      )}
      ${column(
        'f_to',
        'Điểm tiếp nhận',
        html`<select
          class="form-select"
          id="f_to"
          @change=${({ target }: Event) => (form.point = (target as HTMLSelectElement).value)}
        >
          ${choices(
            points.map((one) => ({ value: one.idbophan, label: pointLabel(one.ten_to) || one.idbophan })),
            point,
            '— Chọn điểm tiếp nhận —',
          )}
        </select>`,
      )}
      ${column(
        'f_tenlo',
        'Tên lô',
        html`<input
          class="form-control"
          id="f_tenlo"
          autocomplete="off"
          .value=${unlessTyped(lot?.ten_lo)}
          @input=${suggestMaLo}
        />`,
        true,
      )}
      <div class="col-12 col-md-6" @input=${suggestMaLo}>${labelled(year)}</div>
      <div class="col-12 col-md-6">
        <label class="form-label k-req" for="f_malo">Mã lô</label>
        <span class="badge text-bg-secondary ms-2" id="maLoGenBadge" ?hidden=${touched || !code}>tự sinh</span>
        <input
          class="form-control"
          id="f_malo"
          autocomplete="off"
          aria-describedby="f_malo_hint"
          .value=${live(code)}
          @input=${typeCode}
        />
        <div class="form-text" id="f_malo_hint">${codeHint()}</div>
      </div>
      ${column(
        'f_chungchi',
        'Chứng chỉ',
        html`<select class="form-select" id="f_chungchi" .value=${unlessTyped(certificate)}>
          ${choices(certificates.map((value) => ({ value, label: value || '—' })))}
        </select>`,
      )}
      <div class="col-12 col-md-6">${labelled(area)}</div>
    </div>
    <details class="mt-4" id="loSetMore" ?open=${open}>
      <summary class="h6">Thông tin vườn cây, vị trí, quy hoạch</summary>
      <div class="row g-3">
        ${more.map(
          (one) =>
            html`<div class=${one.wide ? 'col-12' : 'col-12 col-md-6'}>${labelled(one, known.get(one.key))}</div>
              ${one.id === 'f_vido' ? centre() : nothing}`,
        )}
      </div>
    </details>`
}

const column = (id: string, label: string, input: unknown, required = false) =>
  html`<div class="col-12 col-md-6">
    <label class=${required ? 'form-label k-req' : 'form-label'} for=${id}>${label}</label>${input}
  </div>`

function labelled(one: Field, known: readonly string[] = []) {
  const { id, label, unit } = one
  const value = valueOf(form.lot, one)
  return html`<label class="form-label" for=${id}>${label}</label> ${
      one.number
        ? numberField({ id, value, unit, ...bounds(LOT_FIELDS, one.key) })
        : html`<input
              class="form-control"
              id=${id}
              autocomplete="off"
              list=${known.length ? `${id}_known` : nothing}
              .value=${unlessTyped(value)}
            />${known.length ? html`<datalist id="${id}_known">${suggestions(known)}</datalist>` : nothing}`
    }`
}

const centre = () =>
  html`<div class="col-12 k-bar align-items-center">
    <button type="button" class="btn btn-outline-secondary" @click=${fillLoCenterFromMap}>📍 Lấy tâm từ bản đồ</button>
    <span id="f_toadoHint" role="status">${form.hint}</span>
  </div>`

function codeHint() {
  const { lot, team, code, touched } = form
  if (lot && code !== lot.idvc_danhmuc_lo) return 'Phần cạo và phiếu cân đã ghi vẫn giữ mã cũ.'
  if (!touched && team && !doiPrefix(team)) return 'Đội này chưa có tiền tố mã lô: nhập mã bằng tay.'
  return 'Tiền tố của đội + tên lô + năm trồng.'
}

// ---- what its fields do

function onLoDeptChange({ target }: Event) {
  form.team = (target as HTMLSelectElement).value
  form.point = ''
  suggestMaLo()
}

function suggestMaLo() {
  if (!form.touched) form.code = genMaLo(doiPrefix(form.team), typed('f_tenlo'), typed('f_namtrong'))
  redraw()
}

function typeCode({ target }: Event) {
  form.code = (target as HTMLInputElement).value
  form.touched = true
  redraw()
}

async function fillLoCenterFromMap() {
  const code = form.code.trim()
  form.hint = code ? await centreOf(code) : 'Nhập mã lô trước đã.'
  redraw()
}

async function centreOf(code: string) {
  try {
    await EudrPlots.ensureLoaded()
  } catch (error) {
    return `Chưa nạp được bản đồ: ${reasonOf(error)}`
  }
  const ofLot = (key: string) =>
    EudrPlots.getPlots().filter((plot) => plot.geometry && lotKeyOf(plot.loCode || plot.code) === key)
  const named = ofLot(lotKeyOf(code))
  // The map knows a code that is just being corrected only after it has been saved.
  const pieces = named.length || !form.lot ? named : ofLot(lotKeyOf(form.lot.idvc_danhmuc_lo))
  if (!pieces.length) return `Lô "${code}" chưa có ranh trên bản đồ — phải nhập tay.`
  const point = centroidOf(pieces)
  if (!point) return 'Không tính được tâm lô.'
  const fill = (id: string, value: number) => {
    const input = document.getElementById(id) as HTMLInputElement
    input.value = String(value)
    settleNumber(input)
  }
  fill('f_kinhdo', point.lng)
  fill('f_vido', point.lat)
  return `Đã lấy tâm lô từ ${pieces.length} mảnh bản đồ.`
}

/** What would belong to somebody else, or to nobody, once this is stored. */
async function doubtsOf(lot: WithId<Lot> | undefined, code: string, year: number, point: string) {
  const doubts: string[] = []
  const isSame = (one: string) => lotKeyOf(one) === lotKeyOf(code)
  const heir = LOS.find((one) => one.id !== lot?.id && one.maCu?.some(isSame))
  if (heir && !(lot && isSame(lot.idvc_danhmuc_lo)))
    doubts.push(
      `${code} là mã cũ của lô ${heir.idvc_danhmuc_lo}: phần cạo, phiếu cân, ranh bản đồ và hồ sơ đã ghi theo mã này chuyển sang lô đang nhập.`,
    )
  if (!lot) return doubts
  // Trees give no latex before they are planted: new ones would take over the yield and panels of the old.
  if (year > Number(plantingYear(lot)) && (await hasWeighings(lot, `${year}-12-31`)))
    doubts.push(
      `Lô ${lot.idvc_danhmuc_lo} có phiếu cân từ năm ${year} trở về trước. Vườn trồng lại là lô mới: bấm “Thêm lô” và nhập năm trồng ${year}, lô cũ giữ sản lượng, phần cạo và kiểm kê của mình. Lưu ở đây thì chúng thành của cây mới.`,
    )
  // Another team has other points: the old one is gone from the form, and nobody would notice.
  if (lot.idbophan && !point) {
    await readNow(loadPc)
    const panels = livePanelCount(lot.idvc_danhmuc_lo || lot.id)
    if (panels)
      doubts.push(
        `Lô chưa có điểm tiếp nhận: ${panels} phần cạo của lô vẫn thuộc đội và điểm tiếp nhận cũ cho tới khi chọn điểm mới.`,
      )
  }
  return doubts
}

/** False, with the reason beside the buttons, when the form cannot be saved as it is. */
async function saveLo(dialog: Dialog) {
  const { lot, team, point } = form
  const [name, code] = [typed('f_tenlo'), plainCode(form.code).replaceAll(' ', '')]
  const refuse = (id: string, problem: string) => {
    dialog.problem = problem
    document.getElementById(id)?.focus()
    return false
  }
  if (!team) return refuse('f_doi', 'Chọn Đội')
  if (!name) return refuse('f_tenlo', 'Nhập Tên lô')
  if (!code) return refuse('f_malo', 'Mã lô trống — nhập tên lô + năm trồng để tự sinh, hoặc nhập tay')
  // "jv1.12022" and "JV-1.1-2022" are JV1.12022 everywhere else.
  const isSame = (one: string) => lotKeyOf(one) === lotKeyOf(code)
  const twin = LOS.find((one) => one.id !== lot?.id && isSame(one.idvc_danhmuc_lo))
  if (twin && !(lot && isSame(lot.idvc_danhmuc_lo)))
    return refuse('f_malo', `Mã lô "${twin.idvc_danhmuc_lo}" đã tồn tại`)
  if (!isDocumentId(code)) return refuse('f_malo', 'Mã lô không được chứa dấu "/"')

  const values: Record<string, unknown> = {
    idphongban: team,
    idbophan: point,
    ten_lo: name,
    chung_chi: typed('f_chungchi'),
  }
  for (const one of plain) {
    const input = document.getElementById(one.id) as HTMLInputElement
    const value = one.number ? readTyped(input.value) : input.value.trim()
    if (value === null && input.value.trim()) return refuse(one.id, `${one.label}: không đọc được số này`)
    values[one.key] = value
  }
  if (!guardEdit()) return false
  if (!(await askOnce(await doubtsOf(lot, code, Number(values.namTrong), point), dialog))) return false

  // Only what was changed here: somebody else may have the same lot open.
  const before = (key: string) => {
    const known = plain.find((one) => one.key === key)
    return known ? valueOf(lot, known) : lot?.[key as Key]
  }
  const shown = lot && Object.fromEntries(Object.keys(values).map((key) => [key, before(key)]))
  const idOf = (key: string) => plain.find((one) => one.key === key)?.id
  const stamps = { ...changeStamp(), source: 'app-sanluong' }
  try {
    if (lot && lot.id === lotId(code)) {
      const mine = { ...values, idvc_danhmuc_lo: code }
      const was = { ...shown, idvc_danhmuc_lo: lot.idvc_danhmuc_lo }
      const save = { dialog, holds: LOT_FIELDS, at: lotDocument(lot.id), shown: was, mine, idOf, stamps, waits: true }
      if (!(await saveForm(save))) return false
    } else {
      const changes = shown ? changesOf(values, shown) : values
      if (!(await passesDeclaration(dialog, LOT_FIELDS, changes, idOf))) return false
      const created = !lot && { createdAt: stamps.updatedAt, createdBy: stamps.updatedBy }
      await storeLot({ ...changes, idvc_danhmuc_lo: code, ...stamps, ...created }, lot)
    }
  } catch (error) {
    dialog.problem = `Lỗi lưu: ${reasonOf(error)}`
    return false
  }
  await reloadLots()
  if (lot && point && point !== lot.idbophan) void movePanelsWithLots([code])
}
