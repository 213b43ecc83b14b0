// `HoiAIBaoCao`: the garden's reports as Excel files, in the house's layout or in that of a workbook which a person or his
// department already uses. The server reads such a workbook once and fills it from then on.
import { html, nothing } from 'lit-html'
import { keyed } from 'lit-html/directives/keyed.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { busyButton } from '#components/busy-button'
import { ask, type Dialog, openDialog } from '#components/dialog'
import { dateField } from '#components/fields/date-field'
import { empty, failure, redraw } from '#components/screens'
import { filterSelect, selectField } from '#components/fields/select-field'
import { teams } from '#records/teams'
import {
  type FileResult,
  type Grouping,
  type ReadTemplate,
  type ReportTemplate,
  TEMPLATE_BYTES,
  type TemplateDefinition,
} from '#utils/assistant/protocol'
import { fileToBase64 } from '#utils/server/base64'
import { addDays, today } from '#utils/dates'
import { modules, publish } from '#utils/modules'
import { notify } from '#utils/notify'
import type { TemplateWish } from './actions'

/**
 * Draws one dialog with two halves, the list of report templates with a period to download, and
 * the form for adding a new Excel template. Everything on screen comes from the module's single
 * `state` object: handlers change it and call `redraw`. A new workbook becomes `state.draft`, goes
 * to the server to be read, returns as a column mapping to be checked, and is saved, after which
 * the list is loaded again. Server calls go through the assistant's `_noi`, which must be
 * published first. Work that waits for the server remembers the dialog or draft it began with and
 * compares it afterwards, so a late answer does not touch what has replaced it.
 */
const GROUPINGS: Record<Grouping, string> = {
  thu_mua: 'Theo đơn vị thu mua',
  doi: 'Theo đội (toàn công ty)',
  xe: 'Theo xe (1 đội, ≤ 31 ngày)',
  ngay: 'Theo ngày',
  cong_nhan: 'Theo công nhân (1 đội, ≤ 31 ngày)',
  lo: 'Theo lô (lũy kế cả năm)',
}
/**
 * An unknown key is shown as it stands. The own-property test keeps inherited names such as
 * "constructor" from being taken for a label.
 */
const nameOfGrouping = (key: string) => (Object.hasOwn(GROUPINGS, key) ? GROUPINGS[key as Grouping] : key)
/**
 * For these the empty choice in the team picker reads "choose a team" instead of "all teams".
 */
const NEED_TEAM: Grouping[] = ['xe', 'cong_nhan']
/**
 * Decides both whether the team picker is drawn and whether `download` sends the team, so the two
 * cannot disagree.
 */
const HAVE_TEAM: Grouping[] = [...NEED_TEAM, 'ngay', 'lo']
const TEAMS = Object.values(teams)

/**
 * The fields of `ReadTemplate` are partial because they arrive only with the server's answer.
 * `base64` stays here since reading another sheet and saving both send the workbook again.
 */
interface NewTemplate extends Partial<ReadTemplate> {
  tenTep: string
  base64: string
  /** The server reads it. */
  isReading: boolean
}

/**
 * There is one state for the module, so only one dialog can be in use at a time. `mo` sets the
 * period and list anew, while `chosenId` survives closing and is emptied when the person changes.
 */
const state = {
  dialog: undefined as Dialog | undefined,
  templates: [] as ReportTemplate[],
  period: { tu: '', den: '', doi: '' },
  /** The chosen template; at first the one that was saved last. */
  chosenId: '',
  draft: undefined as NewTemplate | undefined,
  /** The list could not be read. */
  problem: '',
  isRead: false,
  /** Counts up whenever the form shows another definition. */
  formNumber: 0,
}
/**
 * Looked up at every call and not at load. The `!` holds because this module publishes itself only
 * when `_noi` is there.
 */
const bridge = () => modules.HoiAI!._noi
const say = (error: unknown, otherwise: string) => notify((error as Error).message || otherwise, 'error')

/**
 * Failures end up in `state.problem` and not in a rejection, so callers may leave the promise
 * alone. A dialog opened or closed meanwhile is not redrawn from here.
 */
async function reload() {
  const mine = state.dialog
  try {
    // `lamMoiMau` stores the new list before it runs the callback, so `dsMau` already gives the
    // fresh one. It skips the callback when the access changed during the call, and another
    // person's list is then not put in here.
    await bridge().lamMoiMau(() => (state.templates = bridge().dsMau()))
    Object.assign(state, { problem: '', isRead: true })
  } catch (error) {
    // Templates loaded earlier stay usable: `templateList` shows this text only when there is no
    // template to show.
    state.problem = (error as Error).message || 'Chưa tải được danh sách mẫu.'
  }
  if (mine === state.dialog) redraw()
}

// ---- the templates and the download

const chosen = () => state.templates.find(({ id }) => id === state.chosenId) ?? state.templates[0]

async function download() {
  const template = chosen()
  if (!template) return
  const { tu, den, doi } = state.period
  // The days are compared as text, which works because year, month and day stand in that order
  // with fixed widths. A period of a single day passes, since only `tu` after `den` is refused.
  if (!tu || !den || tu > den) return notify('Chọn khoảng ngày hợp lệ.')
  const { id, phamVi, nhomTheo } = template
  // A team picked for an earlier template stays in `state.period`. It is blanked for groupings
  // without a picker, or the report would be narrowed by a choice that nobody can see.
  const period = { tu, den, doi: HAVE_TEAM.includes(nhomTheo) ? doi : '' }
  try {
    // The server takes system templates under `mau` and saved ones under `mauId`.
    const which = phamVi === 'he_thong' ? { mau: id } : { mauId: id }
    // Both steps are awaited inside the `try`, so a failure while the file is handed over is
    // reported like a failed call.
    await bridge().taiTep(await bridge().callFn<FileResult>('hoiAI', { xuatBaoCao: { ...which, ...period } }))
  } catch (error) {
    say(error, 'Chưa tải được — thử lại.')
  }
}

async function remove({ id }: ReportTemplate) {
  const sure = await ask({
    title: 'Xoá mẫu này?',
    text: 'Người trong phòng / đội đang dùng chung sẽ quay về mẫu hệ thống.',
    yes: 'Xoá mẫu',
    no: 'Giữ lại',
    danger: true,
  })
  if (!sure) return
  try {
    await bridge().callFn('hoiAI', { mauBaoCao: { lenh: 'xoa', id } })
  } catch (error) {
    return say(error, 'Chưa xoá được.')
  }
  notify('Đã xoá mẫu.')
  // If the removed template was the chosen one, its id matches nothing in the new list and
  // `chosen` falls back to the first.
  await reload()
}

const scopeOf = ({ phamVi, tenPhamVi }: ReportTemplate) =>
  phamVi === 'he_thong' ? 'Mẫu hệ thống' : phamVi === 'rieng' ? 'Của riêng tôi' : `Dùng chung: ${tenPhamVi}`

const choose = (id: string) => {
  // The redraw is needed for more than the tick: the grouping of the chosen template decides
  // whether the team picker appears.
  state.chosenId = id
  redraw()
}

const row = (template: ReportTemplate) =>
  html`<div class="d-flex align-items-center gap-2 mb-1">
    <label class="k-tick flex-fill">
      <input
        class="form-check-input"
        type="radio"
        name="hoiai-mau"
        .checked=${template.id === chosen()?.id}
        @change=${() => choose(template.id)}
      />
      <span
        ><b>${template.ten}</b><br /><small>${scopeOf(template)} · ${nameOfGrouping(template.nhomTheo)}</small></span
      >
    </label>
    ${
      template.phamVi === 'he_thong'
        ? nothing
        : busyButton('Xoá', () => remove(template), { look: 'btn btn-sm btn-link text-danger', busy: '…' })
    }
  </div>`

function templateList() {
  // Without a template there are three cases, in this order: the list failed, it was read and is
  // empty, or it is still on its way.
  const template = chosen()
  if (!template) {
    if (state.problem) return failure('Chưa tải được danh sách mẫu.', state.problem, () => void reload())
    return state.isRead
      ? empty('Chưa có mẫu báo cáo nào cho anh/chị.', 'Báo cáo dành cho người xem được số liệu vườn cây.')
      : html`<p>Đang tải danh sách mẫu…</p>`
  }
  const { period } = state
  const { nhomTheo } = template
  // Rows are matched by id, so a template keeps its own elements when the list grows or shrinks.
  // The fields below write straight into `state.period` without a redraw.
  return html`${repeat(state.templates, ({ id }) => id, row)}
    <div class="k-bar mt-3">
      ${dateField({ id: 'hoiai-tu-ngay', label: 'Từ ngày', value: period.tu, change: (day) => (period.tu = day) })}
      ${dateField({ id: 'hoiai-den-ngay', label: 'Đến ngày', value: period.den, change: (day) => (period.den = day) })}
      ${
        HAVE_TEAM.includes(nhomTheo)
          ? filterSelect(
              '',
              'Đội',
              html`<option value="">${NEED_TEAM.includes(nhomTheo) ? '— chọn đội —' : 'Tất cả các đội'}</option>
                ${TEAMS.map((name) => html`<option ?selected=${name === period.doi}>${name}</option>`)}`,
              (value) => (period.doi = value),
            )
          : nothing
      }
      ${busyButton('⬇ Tải Excel', download, { id: 'hoiai-tai', busy: '⏳ Đang dựng tệp…' })}
    </div>`
}

// ---- a new template

async function analyse(sheet = '') {
  const { draft } = state
  if (!draft) return
  // While this is set, `newTemplate` shows a waiting line in place of the form, so nothing can be
  // typed that the answer would overwrite.
  draft.isReading = true
  redraw()
  const { base64, tenTep } = draft
  let read: ReadTemplate | undefined
  let problem: unknown
  try {
    // The first reading sends an empty sheet name; the button for reading another sheet sends the
    // name picked there.
    read = await bridge().callFn<ReadTemplate>('hoiAI', { mauBaoCao: { lenh: 'phanTich', base64, tenTep, sheet } })
  } catch (error) {
    problem = error
  }
  if (state.draft !== draft) return // it was closed, or another person sits here
  // The answer is merged into the same object, because `save` and this function recognise a draft
  // by identity. A failed reading drops the draft, even when another sheet had been read before,
  // and the file picker returns.
  if (read) Object.assign(draft, read, { isReading: false })
  else state.draft = undefined
  state.formNumber++
  redraw()
  if (!read) say(problem, 'AI chưa đọc được mẫu — thử lại.')
}

async function readFile(input: HTMLInputElement) {
  const [file] = input.files ?? []
  // Emptied after the file was taken out, so that choosing the same file again still fires a
  // change event.
  input.value = ''
  if (!file) return
  if (!/\.xlsx$/i.test(file.name)) return notify('Cần tệp .xlsx — tệp .xls cũ hãy mở bằng Excel rồi "Lưu thành" .xlsx.')
  // A file of exactly `TEMPLATE_BYTES` still passes. The check comes before the conversion, so a
  // large file is not encoded for nothing.
  if (file.size > TEMPLATE_BYTES) return notify('Tệp quá lớn (tối đa 600 KB) — xoá bớt trang / ảnh không cần.')
  state.draft = { tenTep: file.name, base64: await fileToBase64(file), isReading: true }
  await analyse()
}

const part = <Type extends Element = HTMLInputElement>(name: string) =>
  state.dialog?.element.querySelector<Type>(`[name="${name}"]`)

/** What stands in the form goes into the definition. */
export function layForm(definition: TemplateDefinition, typed: (name: string) => string): TemplateDefinition {
  // Empty text, zero and text that is no number all count as missing and keep the earlier row.
  // With first row 8 and last row 5 typed, the result is 8 and 8; with 8 and an empty last row it
  // is also 8 and 8. A blank name keeps the old one, but an empty column choice becomes null.
  const dataRow = Number(typed('hangDuLieu')) || definition.hangDuLieu
  return {
    ...definition,
    ten: typed('ten').trim() || definition.ten,
    hangDuLieu: dataRow,
    hangCuoiDuLieu: Math.max(dataRow, Number(typed('hangCuoi')) || dataRow),
    cot: definition.cot.map((column, at) => ({ ...column, truong: typed(`cot-${at}`) || null })),
  }
}
/**
 * Must run while the form is in the dialog. Missing fields read as empty text, which would keep
 * the name and rows but clear the field of each column.
 */
const takeForm = (draft: NewTemplate) =>
  (draft.dinhNghia = layForm(draft.dinhNghia!, (name) => part(name)?.value ?? ''))

/** Columns whose field the other kind of report does not have become empty. */
export const regrouped = (
  definition: TemplateDefinition,
  nhomTheo: Grouping,
  truong: ReadTemplate['truong'],
): TemplateDefinition => ({
  ...definition,
  nhomTheo,
  cot: definition.cot.map((column) =>
    column.truong && Object.hasOwn(truong[nhomTheo], column.truong) ? column : { ...column, truong: null },
  ),
})

function regroup(draft: NewTemplate, grouping: Grouping) {
  // The form is taken first, so that a typed name, typed rows and column choices which also exist
  // in the new grouping survive the rebuilding.
  draft.dinhNghia = regrouped(takeForm(draft), grouping, draft.truong!)
  state.formNumber++
  redraw()
}

async function save(draft: NewTemplate) {
  const dinhNghia = takeForm(draft)
  // Read before the request starts, since the form may be gone when the answer comes. The scope is
  // not part of the definition and travels beside it.
  const phamVi = state.dialog?.element.querySelector<HTMLInputElement>('[name=phamVi]:checked')?.value ?? 'nguoi'
  if (!dinhNghia.cot.some(({ truong }) => truong)) return notify('Chọn dữ liệu cho ít nhất một cột.')
  const { base64, tenTep, nhomCuaToi } = draft
  let id: string
  try {
    const request = { mauBaoCao: { lenh: 'luu', base64, tenTep, dinhNghia, phamVi } }
    ;({ id } = await bridge().callFn<{ id: string }>('hoiAI', request))
  } catch (error) {
    // The draft is left in place, so the form stays open and saving can be tried again.
    return say(error, 'Chưa lưu được.')
  }
  notify(phamVi === 'nhom' ? `Đã lưu — cả ${nhomCuaToi || 'phòng / đội'} sẽ dùng mẫu này.` : 'Đã lưu mẫu riêng.')
  notify('Bấm ⬇ Tải Excel để lấy báo cáo đã điền số theo mẫu (kiểm lại ngày / đội trước).')
  // The template is saved in any case and the notices are true, but a form that was cancelled or
  // replaced meanwhile must not change the choice or the list.
  if (state.draft !== draft) return
  state.draft = undefined
  // Set before the reload, so that the new template is the ticked one as soon as the list contains
  // it.
  state.chosenId = id
  await reload()
  // The button is looked up in the next frame, after the redraw was asked for. It may be absent,
  // for instance when the dialog was closed, and then nothing happens.
  requestAnimationFrame(() => {
    const button = document.getElementById('hoiai-tai')
    button?.scrollIntoView({ block: 'center' })
    button?.focus()
  })
}

const special = { tong: 'tổng', thu_mua: 'thu mua', tong_cong: 'tổng cộng' }

function summary({ dongDacBiet, oSo, oChu }: TemplateDefinition, fields: Record<string, string>) {
  // A row 20 of kind `tong` gives "hàng 20 (tổng)". Figures use the label of their field and fall
  // back to its key when this grouping has no such field.
  const rows = dongDacBiet.map(({ hang, loai }) => `hàng ${hang} (${special[loai]})`).join(', ')
  const figures = oSo.map(({ o, truong }) => `${o} = ${fields[truong] ?? truong}`).join('; ')
  return [
    rows ? `Dòng tổng: ${rows}. ` : 'Không có dòng tổng. ',
    figures && `Ô số tóm tắt: ${figures}. `,
    oChu.length ? `Ô chữ tự điền: ${oChu.map(({ o }) => o).join(', ')}.` : '',
  ].join('')
}

function mappingForm(draft: NewTemplate, definition: TemplateDefinition) {
  const { cacTrang = [], truong, nhomCuaToi } = draft
  // The choices depend on the grouping, which is why a change of it goes through `regroup` and
  // builds the form anew.
  const fields = truong![definition.nhomTheo]
  const cancel = () => {
    // Dropping the draft is enough to cancel: a reading or saving still under way finds another
    // value in `state.draft` and stops there.
    state.draft = undefined
    redraw()
  }
  // The name given here is the one `layForm` asks for, so the two must be changed together.
  const number = (name: string, label: string, value: number) =>
    html`<div>
      <label class="form-label" for="hoiai-${name}">${label}</label>
      <input class="form-control" type="number" min="1" id="hoiai-${name}" name=${name} .value=${String(value)} />
    </div>`
  return html`${
      cacTrang.length > 1
        ? html`<label class="form-label" for="hoiai-trang">Trang tính dùng làm mẫu</label>
            <div class="k-bar mb-2">
              <select class="form-select w-auto" id="hoiai-trang" name="trang">
                ${cacTrang.map((name) => html`<option ?selected=${name === definition.sheet}>${name}</option>`)}
              </select>
              <button type="button" class="btn btn-outline-secondary" @click=${() => analyse(part('trang')?.value)}>
                Đọc lại trang này
              </button>
            </div>`
        : nothing
    }
    <label class="form-label" for="hoiai-ten">Tên mẫu</label>
    <input class="form-control mb-2" id="hoiai-ten" name="ten" maxlength="80" .value=${definition.ten} />
    ${selectField(
      'hoiai-nhom',
      'Mỗi dòng là',
      Object.keys(truong!).map(
        (key) => html`<option value=${key} ?selected=${key === definition.nhomTheo}>${nameOfGrouping(key)}</option>`,
      ),
      (value) => regroup(draft, value as Grouping),
      { look: 'mb-2' },
    )}
    <div class="k-bar mb-2">
      ${number('hangDuLieu', 'Hàng dữ liệu đầu', definition.hangDuLieu)}
      ${number('hangCuoi', 'Hàng dữ liệu cuối trong mẫu', definition.hangCuoiDuLieu)}
    </div>
    ${definition.ghiChu ? html`<p>AI lưu ý: ${definition.ghiChu}</p>` : nothing}
    <div class="k-scroll">
      <table class="table k-table k-edit">
        <thead>
          <tr>
            <th>Cột</th>
            <th class="text-wrap">Tiêu đề trong mẫu</th>
            <th style="min-width:11.5rem">Điền dữ liệu</th>
          </tr>
        </thead>
        <tbody>
          ${definition.cot.map(
            (column, at) =>
              html`<tr>
                <td><b>${column.cot}</b></td>
                <td class="text-wrap">${column.tieuDe}</td>
                <td>
                  <select class="form-select form-select-sm" name="cot-${at}" aria-label="Cột ${column.cot}">
                    <option value="">— để trống —</option>
                    ${Object.entries(fields).map(
                      ([key, label]) => html`<option value=${key} ?selected=${key === column.truong}>${label}</option>`,
                    )}
                  </select>
                </td>
              </tr>`,
          )}
        </tbody>
      </table>
    </div>
    <p class="mt-2">${summary(definition, fields)}</p>
    <label class="k-tick">
      <input class="form-check-input" type="radio" name="phamVi" value="nguoi" checked /><span>Chỉ tôi dùng</span>
    </label>
    ${
      nhomCuaToi
        ? html`<label class="k-tick">
            <input class="form-check-input" type="radio" name="phamVi" value="nhom" />
            <span>Dùng chung cho cả <b>${nhomCuaToi}</b></span>
          </label>`
        : nothing
    }
    <div class="k-bar mt-2">
      ${busyButton('💾 Lưu mẫu', () => save(draft), { busy: 'Đang lưu…' })}
      <button type="button" class="btn btn-outline-secondary" @click=${cancel}>Huỷ</button>
    </div>`
}

function newTemplate() {
  const { draft } = state
  if (!draft)
    return html`<p>
        Tệp Excel <b>.xlsx</b> (tối đa 600 KB) mẫu báo cáo sản lượng phòng / đội đang dùng. AI đọc mẫu MỘT lần (vài chục
        đồng), anh/chị kiểm tra cột rồi lưu; các lần xuất sau chương trình tự điền số, không tốn tiền.
      </p>
      <label class="form-label" for="hoiai-tep-mau">Chọn tệp</label>
      <input
        class="form-control"
        type="file"
        id="hoiai-tep-mau"
        accept=".xlsx"
        @change=${({ target }: Event) => readFile(target as HTMLInputElement)}
      />`
  if (draft.isReading || !draft.dinhNghia) return html`<p>⏳ AI đang đọc mẫu <b>${draft.tenTep}</b>…</p>`
  // A new number makes lit-html discard the old form and build another. Otherwise inputs and
  // selects could keep what was typed for the previous definition.
  return keyed(state.formNumber, mappingForm(draft, draft.dinhNghia))
}

// ---- the dialog

export const HoiAIBaoCao = {
  mo({ tu, den, doi, tep }: TemplateWish = {}) {
    HoiAIBaoCao.dong()
    const yesterday = addDays(today(), -1)
    // The default runs from the first of yesterday's month to yesterday. On the first day of a
    // month this is the whole month before, not an empty period.
    state.period = { tu: tu || `${yesterday.slice(0, 7)}-01`, den: den || yesterday, doi: doi || '' }
    // The list the assistant already holds is shown at once; `reload` below replaces it.
    state.templates = bridge().dsMau()
    const dialog = openDialog({
      title: 'Mẫu báo cáo',
      size: 'lg',
      cancel: '✕ Đóng',
      guard: () => !!state.draft, // all else is a choice
      body: () =>
        html`${templateList()}
          <section class="border-top mt-4 pt-3" id="hoiai-mau-moi">
            <h3 class="h6">Tải mẫu Excel mới lên</h3>
            ${newTemplate()}
          </section>`,
      closed() {
        // Closing an earlier dialog may be reported after a newer one has opened, and must not
        // clear the newer one's draft.
        if (state.dialog !== dialog) return
        state.dialog = undefined
        state.draft = undefined
      },
    })
    // Has to stand before `reload`, which remembers this dialog to decide whether to redraw.
    state.dialog = dialog
    // The page's own keys are not meant while somebody types here.
    for (const type of ['keydown', 'keyup', 'keypress'] as const)
      dialog.element.addEventListener(type, (event) => event.key !== 'Escape' && event.stopPropagation())
    void reload()
    if (!tep?.base64) return
    // A workbook handed over by the caller is already base64, so it skips `readFile` and enters at
    // the reading step.
    state.draft = { tenTep: tep.tenTep || 'mau.xlsx', base64: tep.base64, isReading: true }
    // Behind the list, which comes meanwhile, and again when the columns are there to be checked.
    const show = () =>
      setTimeout(() => document.getElementById('hoiai-mau-moi')?.scrollIntoView({ block: 'start' }), 50)
    show()
    // `analyse` catches a failed call itself, so the section is scrolled into view after a failure
    // too.
    void analyse().then(show)
  },
  dong() {
    state.dialog?.close()
  },
}

document.addEventListener('hoiai:doinguoi', () => {
  // `start.ts` sends this event when the signed-in person changes. Dropping the draft also makes
  // answers still on their way for the previous person go unused. `formNumber` is left out because
  // it only has to differ from the last one.
  HoiAIBaoCao.dong()
  Object.assign(state, { templates: [], chosenId: '', draft: undefined, problem: '', isRead: false })
})

// Without the assistant on the page there is no way to the server, so the dialog is not offered.
// The assistant must therefore be published before this module runs.
if (modules.HoiAI?._noi) publish({ HoiAIBaoCao })
declare module '#utils/modules' {
  interface Modules {
    HoiAIBaoCao: typeof HoiAIBaoCao
  }
}
