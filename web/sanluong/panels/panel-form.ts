// The panel form: new panels of one lot, one for each chosen session, or the tapper and data of a panel that exists.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { ask, openDialog, showAlert, type Dialog } from '#components/dialog'
import { numberField } from '#components/fields/number-field'
import { redraw } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { bounds, passesDeclaration } from '#components/forms/stands'
import { showToast } from '#components/toast'
import { loadPc } from '#sanluong/catalogs'
import { panelKindOf, genMaPhanCao, isVacant, sessionOf } from '#sanluong/panels/core/panel-code'
import { DOIS, LOS, PCS, PHIEN_SET, TOS } from '#sanluong/page'
import { type Panel, PANEL_FIELDS } from '#records/panels'
import { me } from '#utils/me'
import { changePanel, createPanels, type PanelEntry, panelFormValues } from './panels'
import { mayEditPanel, editablePoints, guardEdit } from '#sanluong/rights'
import { showDay, today } from '#utils/dates'
import { faultOf } from '#utils/documents/declared'
import { publish } from '#utils/modules'
import { pointLabel } from '#utils/map/reception-points'
import { byText, unaccented } from '#utils/text'
import { tappersFor, workerPicker } from './worker-picker'
import { handOverFault, heldSince } from './core/hand-over-day'
import { refreshAssignNote } from './panel-ledger'

interface Form extends PanelEntry {
  /** The panel as it was when the form opened. */
  first?: Panel
  /** The panel that is changed, and its code. */
  id: string
  code: string
  lotSearch: string
  /** As typed. */
  number: string
  /** Since when whoever has the panel has it; '' for a new one. */
  since: string
  /** The day was chosen by hand. */
  dated?: true
}

export function openPanelForm(id = '') {
  const panel = PCS.find((one) => one.id === id)
  if (id && !panel) return showAlert('Phần cạo này không còn hiệu lực. Tải lại trang rồi thử lại.')
  if (panel ? !mayEditPanel(panel) : !guardEdit())
    return panel && showAlert('Bạn chỉ sửa được phần cạo thuộc điểm tiếp nhận/đội được giao.')
  const form: Form = {
    first: panel,
    id,
    code: panel?.idvc_phancao ?? '',
    team: panel?.idphongban ?? '',
    point: panel?.idbophan ?? '',
    lot: panel?.idvc_danhmuc_lo ?? '',
    lotSearch: '',
    worker: panel && !isVacant(panel) ? panel.idnhanvien! : '',
    kind: panel && panelKindOf(panel) === 'phu' ? 'phu' : 'chinh',
    ordinal: 1,
    number: '1',
    sessions: panel ? [sessionOf(panel)] : [],
    from: panel ? heldSince(panel) : today(),
    since: panel ? heldSince(panel) : '',
    hectares: panel?.dien_tich ?? null,
    trees: panel?.so_cay_cao ?? null,
  }
  openDialog({
    id: 'pcOv',
    title: panel ? `Sửa phần cạo ${form.code}` : 'Thêm phần cạo',
    size: 'lg',
    body: () => view(form),
    save: { label: '💾 Lưu', id: 'pcSaveBtn', run: (dialog) => save(form, dialog) },
  })
}

/** Somebody else gets the panel, or it goes to another point. */
const changesHands = ({ first, worker, team, point }: Form) => {
  const known = first && panelFormValues(first)
  return !!known && (worker !== known.worker || team !== known.team || point !== known.point)
}

/** A change holds from today, unless somebody says otherwise. */
function proposeDay(form: Form) {
  if (!form.first || form.dated) return
  form.from = changesHands(form) && today() > form.since ? today() : form.since
}

// ---- what the selects offer

const points = ({ team }: Form) => {
  const mine = editablePoints()
  return TOS.filter((point) => !!team && point.idphongban === team && (!mine || mine.includes(point.idbophan))).map(
    (point) => ({ value: point.idbophan, label: pointLabel(point.ten_to) || point.idbophan }),
  )
}

/** Lots of the point, else those of the team that no point has. */
function fillPcLos({ team, point, lotSearch }: Pick<Form, 'team' | 'point' | 'lotSearch'>) {
  if (!point) return []
  const ofPoint = LOS.filter((lot) => lot.idbophan === point)
  const lots = ofPoint.length ? ofPoint : LOS.filter((lot) => lot.idphongban === team && !lot.idbophan)
  const search = unaccented(lotSearch)
  return lots
    .map((lot) => ({ value: lot.idvc_danhmuc_lo || lot.id, name: lot.ten_lo ?? '' }))
    .filter(({ value, name }) => unaccented(value).includes(search) || unaccented(name).includes(search))
    .sort(byText(({ value }) => value))
    .map(({ value, name }) => ({ value, label: `${value} — ${name}` }))
}

const codes = ({ lot, kind, number, sessions }: Form) =>
  sessions.map((session) => genMaPhanCao(lot, kind === 'phu', session, number.trim() || '1'))

// ---- the form

function view(form: Form) {
  const isNew = !form.id
  const mayMove = isNew || me.may('garden.edit')
  const set =
    (change: (value: string) => void) =>
    ({ target }: Event) => {
      change((target as HTMLInputElement).value)
      redraw()
    }
  return html`<div class="row g-3">
    ${selectField(
      'f_pc_doi',
      'Đội',
      choices(
        DOIS.map((team) => ({ value: team.idphongban, label: team.ten_doi || team.idphongban })),
        form.team,
        '— Chọn đội —',
      ),
      (team) => {
        Object.assign(form, { team, point: '', lotSearch: '' }, isNew && { lot: '' })
        proposeDay(form)
      },
      { look: 'col-md-6', required: true, disabled: !mayMove },
    )}
    ${selectField(
      'f_pc_to',
      'Điểm tiếp nhận',
      choices(points(form), form.point, '— Chọn điểm tiếp nhận —'),
      (point) => {
        form.point = point
        proposeDay(form)
        if (isNew && !fillPcLos({ ...form, lotSearch: '' }).some(({ value }) => value === form.lot)) form.lot = ''
      },
      { look: 'col-md-6', required: true, disabled: !mayMove },
    )}
    ${isNew ? place(form, set) : nothing}
    ${selectField(
      'f_pc_loai',
      'Nhóm phần cạo',
      choices(
        [
          { value: 'chinh', label: 'Phần chính' },
          { value: 'phu', label: 'Phần phụ' },
        ],
        form.kind,
      ),
      (kind) => (form.kind = kind as Form['kind']),
      { look: 'col-md-4' },
    )}
    ${isNew ? sessionBoxes(form, set) : oneSession(form)}
    ${isNew ? html`<div class="col-12" id="pcGenPreview" ?hidden=${!form.lot}>${preview(form)}</div>` : nothing}
    <div class="col-md-8">
      <label class="form-label" for="f_pc_cn_disp">Công nhân phụ trách</label>
      ${workerPicker(
        form.worker,
        () => tappersFor(form.team, form.point),
        (worker) => {
          form.worker = worker
          proposeDay(form)
        },
        !isNew,
      )}
    </div>
    <div class="col-md-4">
      <label class="form-label k-req" for="f_pc_ngay"
        >${isNew ? 'Hiệu lực từ ngày' : changesHands(form) ? 'Đổi từ ngày' : form.worker ? 'Người này cạo từ ngày' : 'Trống từ ngày'}</label
      >
      ${dateField({
        id: 'f_pc_ngay',
        value: form.from,
        judge: (day) => (changesHands(form) ? handOverFault(day) : faultOf(PANEL_FIELDS, 'ngay_hieuluc', day)),
        change: (day) => Object.assign(form, { from: day, dated: true }),
      })}
    </div>
    <div class="col-md-4">
      <label class="form-label" for="f_pc_dt">Diện tích</label>
      ${numberField({ id: 'f_pc_dt', value: form.hectares, unit: 'ha', ...bounds(PANEL_FIELDS, 'dien_tich'), change: (value) => (form.hectares = value) })}
    </div>
    <div class="col-md-4">
      <label class="form-label" for="f_pc_socay">Số cây cạo</label>
      ${numberField({
        id: 'f_pc_socay',
        value: form.trees,
        decimals: 0,
        unit: 'cây',
        ...bounds(PANEL_FIELDS, 'so_cay_cao'),
        change: (value) => (form.trees = value),
      })}
    </div>
    ${
      isNew
        ? nothing
        : html`<p class="col-12 form-text mb-0">
            Mã phần cạo và lô không đổi. Người cạo trước đó vẫn còn trong sổ phân công. Nhập nhầm ngày nhận thì sửa ngày
            ở đây, sổ phân công sửa theo.
          </p>`
    }
  </div>`
}

type Set = (change: (value: string) => void) => (event: Event) => void

const place = (form: Form, set: Set) =>
  html`<div class="col-md-4">
      <label class="form-label" for="f_pc_lo_q">Tìm lô</label>
      <input
        class="form-control"
        type="search"
        id="f_pc_lo_q"
        placeholder="🔍 Mã hoặc tên lô"
        autocomplete="off"
        ?disabled=${!form.point}
        .value=${form.lotSearch}
        @input=${set((text) => (form.lotSearch = text))}
      />
    </div>
    ${selectField(
      'f_pc_lo',
      'Lô',
      choices(fillPcLos(form), form.lot, form.point ? '— Chọn lô —' : '— Chọn điểm tiếp nhận trước —'),
      (lot) => (form.lot = lot),
      { look: 'col-md-5', required: true },
    )}
    <div class="col-md-3">
      <label class="form-label" for="f_pc_stt">Số thứ tự</label>
      <input
        class="form-control text-end"
        id="f_pc_stt"
        inputmode="numeric"
        autocomplete="off"
        .value=${form.number}
        @input=${set((text) => (form.number = text))}
      />
    </div>`

const sessionBoxes = (form: Form, set: Set) =>
  html`<fieldset class="col-md-8">
    <legend class="form-label fs-6 k-req">Phiên cạo</legend>
    <div class="d-flex flex-wrap gap-3 pt-1" id="f_pc_phien">
      ${PHIEN_SET.map(
        (session) =>
          html`<label class="form-check">
            <input
              class="form-check-input"
              type="checkbox"
              value=${session}
              .checked=${form.sessions.includes(session)}
              @change=${set(() => {
                const chosen = new Set(form.sessions)
                if (!chosen.delete(session)) chosen.add(session)
                form.sessions = PHIEN_SET.filter((one) => chosen.has(one))
              })}
            />
            <span class="form-check-label">Phiên ${session}</span>
          </label>`,
      )}
    </div>
  </fieldset>`

const oneSession = (form: Form) =>
  selectField(
    'f_pc_phien_single',
    'Phiên cạo',
    choices(
      [...new Set([...PHIEN_SET, ...form.sessions])].filter(Boolean),
      form.sessions[0],
      form.sessions[0] ? undefined : '—',
    ),
    (session) => (form.sessions = [session]),
    { look: 'col-md-4' },
  )

function preview(form: Form) {
  if (!form.sessions.length) return html`Chọn ít nhất 1 <b>phiên</b> để sinh mã.`
  return html`Mã sẽ tạo: ${codes(form).map((code, place) => html`${place ? ' • ' : nothing}<b>${code}</b>`)}`
}

// ---- saving

function missing(form: Form): [field: string, text: string] | undefined {
  const ordinal = form.number.trim() || '1'
  if (!form.team) return ['f_pc_doi', 'Chọn đội.']
  if (!form.point) return ['f_pc_to', 'Chọn điểm tiếp nhận.']
  if (!form.id && !form.lot) return ['f_pc_lo', 'Chọn lô.']
  if (!form.id && !/^[1-9]\d{0,2}$/.test(ordinal)) return ['f_pc_stt', 'Số thứ tự là số từ 1 đến 999.']
  if (!form.id && !form.sessions.length) return ['f_pc_phien', 'Chọn ít nhất 1 phiên.']
  if (!form.from) return ['f_pc_ngay', 'Chọn ngày.']
  return undefined
}

async function save(form: Form, dialog: Dialog) {
  const [field, text] = missing(form) ?? []
  if (field) {
    dialog.problem = `✕ ${text}`
    const place = document.getElementById(field)
    ;(place?.querySelector('input') ?? place)?.focus()
    return false
  }
  const { first, hectares: dien_tich, trees: so_cay_cao, from: ngay_hieuluc } = form
  const typed = {
    ...(dien_tich !== (first?.dien_tich ?? null) && { dien_tich }),
    ...(so_cay_cao !== (first?.so_cay_cao ?? null) && { so_cay_cao }),
    ...(ngay_hieuluc !== form.since && { ngay_hieuluc }),
  }
  const places = { dien_tich: 'f_pc_dt', so_cay_cao: 'f_pc_socay', ngay_hieuluc: 'f_pc_ngay' }
  if (!(await passesDeclaration(dialog, PANEL_FIELDS, typed, (name) => places[name as keyof typeof places])))
    return false
  if (form.id) {
    const { team, point, kind, worker, from, hectares, trees, sessions } = form
    const isOtherDay = from !== form.since && !changesHands(form)
    const change = { team, point, kind, worker, from, isOtherDay, hectares, trees, session: sessions[0] ?? '' }
    const title = `Sửa ngày nhận phần cạo: ${showDay(form.since)} → ${showDay(from)}?`
    const text = 'Chỉ khi ngày cũ là nhập nhầm. Đổi người thì chọn công nhân mới trước.'
    if (isOtherDay && !(await ask({ title, text, yes: 'Sửa ngày', no: 'Xem lại' }))) return false
    await changePanel(form.id, change, form.first)
    showToast(`Đã lưu phần cạo "${form.code}".`, 'success')
  } else {
    const made = await createPanels({ ...form, ordinal: Number(form.number.trim() || '1') })
    showToast(`Đã tạo phần cạo ${made.join(', ')}.`, 'success')
  }
  await loadPc()
  void refreshAssignNote()
}

publish({ openPcForm: openPanelForm })
