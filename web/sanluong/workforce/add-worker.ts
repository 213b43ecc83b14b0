// Adds a worker by hand, under a code that nobody has.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { choiceGroup, choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { type Dialog, openDialog, showAlert } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { bounds, passesDeclaration } from '#components/forms/stands'
import { type Worker, WORKER_DAYS_FIELDS } from '#records/workers'
import { refill, type WithId, unreadCatalogs, WORKERS } from '#sanluong/page'
import { thisMoment, today } from '#utils/dates'
import { publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { pointLabel } from '#utils/map/reception-points'
import { isDocumentId } from '#utils/text'
import { GROUP_KINDS, isWorkerKind, WORKER_KINDS } from './core/worker-codes'
import { mayEditWorkersOf, mayEditWorkers, isInHrScope, hasHrGrant } from './hr-access'
import { nextWorkerCode, freeWorkerCode, CodeTaken, createWorkers } from './new-codes'
import { unitChoices, fileSections, FILE_UNIT_PREFIX, pointChoices } from './register'

interface Form {
  kind: string
  code: string
  name: string
  unit: string
  point: string
  from: string
  until: string
  busy: string
}

/** The kind whose first day is one from which it holds, and which leaves on a day that is known. */
const isForATime = ({ kind }: Form) => kind === 'tm'

export const workerKindChoices = () =>
  Object.entries(WORKER_KINDS).map(([value, { name, prefix }]) => ({ value, label: `${name} (${prefix})` }))

/** Units within the person's scope, with the departments of the files. */
const units = () =>
  unitChoices(
    me.may('garden.edit') ? undefined : ({ idphongban }) => isInHrScope(idphongban),
    me.may('garden.edit') || hasHrGrant(),
  )

export const unitOptions = (groups: ReturnType<typeof units>, chosen: string, first: string) =>
  html`<option value="" .selected=${live(!chosen)}>${first}</option>
    ${groups.map(({ group, items }) => choiceGroup(group, items, chosen))}`

function pointsOf({ unit, point }: Form) {
  if (!unit.startsWith(FILE_UNIT_PREFIX))
    return choices(unit ? pointChoices(unit) : [], point, '— Chọn điểm tiếp nhận —')
  const sections = fileSections(unit.slice(FILE_UNIT_PREFIX.length))
  const options = sections.map((name) => ({ value: FILE_UNIT_PREFIX + name, label: pointLabel(name) }))
  return choices(options, point, '— Chọn phòng / bộ phận —')
}

/** At a unit, and a reception point of it; at a department of the files by the value of its option. */
export function openAddWorker(preset?: string, unit = '', point = '') {
  if (!mayEditWorkers()) return void showAlert('Bạn không có quyền thêm công nhân.')
  // The next code follows from them.
  if (unreadCatalogs.has('workers'))
    return void showAlert('Chưa tải được danh sách công nhân. Kiểm tra mạng rồi thêm sau.')
  const kind = isWorkerKind(preset) ? preset : 'ns'
  const isOffered = units().some(({ items }) => items.some(({ value }) => value === unit))
  const form: Form = {
    kind,
    code: nextWorkerCode(kind),
    name: '',
    unit: isOffered ? unit : '',
    point: isOffered ? point : '',
    from: today(),
    until: '',
    busy: '',
  }
  const take =
    (key: keyof Form) =>
    ({ target }: Event) => {
      form[key] = (target as HTMLInputElement).value
      if (key === 'kind') form.code = nextWorkerCode(form.kind)
      if (key === 'unit') form.point = ''
      redraw()
    }
  const field = (id: string, label: string, needed: boolean, input: unknown) =>
    html`<div class="col-12 col-md-6">
      <label class=${needed ? 'form-label k-req' : 'form-label'} for=${id}>${label}</label>${input}
    </div>`
  openDialog({
    id: 'addWkOv',
    title: '➕ Thêm công nhân',
    size: 'lg',
    body: () =>
      html`<div class="row g-3">
        ${field(
          'aw_loai',
          'Loại',
          true,
          html`<select class="form-select" id="aw_loai" @change=${take('kind')}>
              ${choices(workerKindChoices(), form.kind)}
            </select>
            ${
              GROUP_KINDS.has(form.kind)
                ? html`<div class="form-text">Tài khoản đại diện cho cả nhóm, không tính lương cho một người.</div>`
                : nothing
            }`,
        )}
        ${field(
          'aw_ma',
          'Mã NV',
          false,
          html`<input
              class="form-control"
              id="aw_ma"
              autocomplete="off"
              .value=${live(form.code)}
              @input=${take('code')}
            />
            <div class="form-text">Mã đã có người dùng được thay bằng mã trống tiếp theo.</div>`,
        )}
        ${field(
          'aw_ten',
          'Họ tên',
          true,
          html`<input
            class="form-control"
            id="aw_ten"
            autocomplete="off"
            autofocus
            .value=${live(form.name)}
            @input=${take('name')}
          />`,
        )}
        ${field(
          'aw_doi',
          'Đơn vị',
          true,
          html`<select class="form-select" id="aw_doi" @change=${take('unit')}>
            ${unitOptions(units(), form.unit, '— Chọn đơn vị —')}
          </select>`,
        )}
        ${field(
          'aw_to',
          form.unit.startsWith(FILE_UNIT_PREFIX) ? 'Phòng / bộ phận' : 'Điểm tiếp nhận',
          false,
          html`<select class="form-select" id="aw_to" @change=${take('point')}>
            ${pointsOf(form)}
          </select>`,
        )}
        ${field(
          'aw_vao',
          isForATime(form) ? 'Ngày hiệu lực' : 'Ngày vào làm',
          false,
          dateField({
            id: 'aw_vao',
            value: form.from,
            ...bounds(WORKER_DAYS_FIELDS, 'ngay_vao_lam'),
            change: (day) => (form.from = day),
          }),
        )}
        ${
          isForATime(form)
            ? field(
                'aw_nghi',
                'Ngày nghỉ việc',
                false,
                dateField({
                  id: 'aw_nghi',
                  value: form.until,
                  ...bounds(WORKER_DAYS_FIELDS, 'ngay_nghi_viec'),
                  change: (day) => (form.until = day),
                }),
              )
            : nothing
        }
      </div>`,
    save: {
      label: '💾 Lưu công nhân',
      get busy() {
        return form.busy
      },
      run: (dialog) => saveNewWorker(dialog, form),
    },
  })
}

async function saveNewWorker(dialog: Dialog, form: Form) {
  const refuse = (problem: string) => {
    dialog.problem = `✕ ${problem}`
    return false
  }
  if (!mayEditWorkers()) return refuse('Bạn không có quyền thêm công nhân.')
  const name = form.name.trim()
  if (!name) return refuse('Nhập họ tên')
  if (!form.unit) return refuse('Chọn đơn vị')
  const ofFile = form.unit.startsWith(FILE_UNIT_PREFIX)
  if (ofFile && !me.may('garden.edit') && !hasHrGrant()) return refuse('Chỉ admin/HR được thêm nhân sự vào phòng ban.')
  if (!ofFile && !mayEditWorkersOf(form.unit)) return refuse('Bạn chỉ được thêm công nhân vào đội được phân quyền HR.')
  const days = { ngay_vao_lam: form.from, ngay_nghi_viec: isForATime(form) ? form.until : '' }
  if (
    !(await passesDeclaration(dialog, WORKER_DAYS_FIELDS, days, (key) =>
      key === 'ngay_vao_lam' ? 'aw_vao' : 'aw_nghi',
    ))
  )
    return false
  const busy = (text: string) => {
    form.busy = text
    redraw()
  }
  const at = thisMoment().toISOString()
  const section = form.point.startsWith(FILE_UNIT_PREFIX) ? form.point.slice(FILE_UNIT_PREFIX.length) : ''
  const worker: Worker = {
    idnhanvien: form.code.trim().toUpperCase(),
    ten_nhanvien: name,
    idphongban: ofFile ? '' : form.unit,
    idbophan: ofFile ? '' : form.point,
    loai_cn: form.kind,
    la_daidien: GROUP_KINDS.has(form.kind),
    ...days,
    createdAt: at,
    createdBy: me.id,
    updatedAt: at,
    source: 'them-tay',
    ...(ofFile && { phongBanHS: form.unit.slice(FILE_UNIT_PREFIX.length) }),
    ...(section && { boPhanHS: section }),
  }
  if (worker.idnhanvien && !isDocumentId(worker.idnhanvien))
    return refuse(`Mã ${worker.idnhanvien} có ký tự không dùng được (ví dụ dấu “/”).`)
  for (let isStored = false; !isStored;) {
    busy('Đang kiểm tra mã…')
    const code = worker.idnhanvien
    try {
      const free = await freeWorkerCode(form.kind, code)
      if (!free) return refuse(`Mã ${code} đã tồn tại và không sinh được mã thay thế (lỗi mạng?). Thử lại.`)
      form.code = worker.idnhanvien = free
    } catch (error) {
      return refuse(`Chưa kiểm tra được mã ${code}: ${reasonOf(error)}`)
    }
    busy('Đang lưu…')
    try {
      await createWorkers([worker])
      isStored = true
    } catch (error) {
      // A colleague was quicker: the next code.
      if (!(error instanceof CodeTaken)) return refuse(`Lỗi lưu công nhân: ${reasonOf(error)}`)
    }
  }
  addToRegister([worker])
  const what = worker.la_daidien ? 'tài khoản đại diện' : 'công nhân'
  notify(`✅ Đã thêm ${what} ${worker.idnhanvien} — ${name}.\nĐồng bộ cân app tự kéo về.`, 'success')
  return true
}

/** New workers appear wherever the page lists them. */
export function addToRegister(workers: readonly Worker[]) {
  const fresh = workers.map((worker): WithId<Worker> => ({ ...worker, id: worker.idnhanvien }))
  refill(WORKERS, [...WORKERS, ...fresh])
  redraw()
}

export const addWorkerAt = (unit: string, point = '') => openAddWorker(undefined, unit, point)
export const addWorkerToDepartment = (department: string, section = '') =>
  openAddWorker(undefined, FILE_UNIT_PREFIX + department, section && FILE_UNIT_PREFIX + section)

publish({ openAddWorker })
