// The form of a measuring device: what it is, what it measures and how well, how it is controlled, and which tests use it.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { choices, suggestions } from '#components/choices'
import { askOnce, type Dialog, openDialog } from '#components/dialog'
import { numberField } from '#components/fields/number-field'
import { redraw, valueOf } from '#components/screens'
import { bounds } from '#components/forms/stands'
import { showToast } from '#components/toast'
import { DEVICE_FIELDS, type DeviceStatus, type LabDevice } from '#records/laboratory-devices'
import { controlPlanOf, followingPlan, mainOf } from '#chatluong/equipment/core/control-plan'
import {
  deviceIndicators,
  deviceConformity,
  deviceStatuses,
  hangsBelow,
  hasBasis,
  indicatorsOfDevice,
  declaredFigure,
} from '#chatluong/equipment/core/devices'
import { me } from '#utils/me'
import { deviceById, devices, loadEquipment, nameOfDevice } from './equipment'
import { equipment } from '#chatluong/frame/page'
import { datedCode } from '#utils/codes'
import { today } from '#utils/dates'
import { isUnsentId } from '#utils/lists/device-list'
import { mergedChanges } from '#utils/together/merged-members'
import { byText, codeKey, normCode, plainCode } from '#utils/text'
import { isOffline } from '#utils/documents/when-saved'
import { changeDevice, deviceRecords } from './equipment-records'
import { mergedPlan, milestonesFrom, type PlanDraft, planDraft, planEditor, enteredPlan } from './plan-editor'
import { isEqual } from '#utils/together/merge'

/**
 * This list drives the TextField type, the defaults in draftOf and the trimming in recordOf. A
 * name added here is loaded as '' when the device lacks it and is compared on saving, but it still
 * needs its own field in body to be seen.
 */
const texts = [
  'code',
  'name',
  'brand',
  'model',
  'serial',
  'country',
  'range',
  'resolution',
  'unit',
  'location',
  'shc',
  'thongSoVanHanh',
  'calibOrg',
  'maintNo',
  'note',
] as const
/**
 * Unlike the texts, a figure that is absent is null and not an empty string or 0, so "not
 * declared" stays apart from a real zero.
 */
const numbers = ['year', 'yearInUse', 'uValue', 'reqValue'] as const
type TextField = (typeof texts)[number]
type NumberName = (typeof numbers)[number]

/**
 * The editable state of one open form. The inputs write into it directly and then call redraw, and
 * nothing reaches the stored device before save runs.
 */
type Draft = Record<TextField, string> &
  Record<NumberName, number | null> & {
    /**
     * With 'auto' the figures or the latest failed result decide. PH and KPH are a person's own
     * verdict and take precedence over both.
     */
    conclusion: 'auto' | 'PH' | 'KPH'
    status: DeviceStatus
    parentId: string
    /**
     * Only ticked indicators have a key. Unticking deletes the key instead of storing false, so a
     * tick that is taken back leaves the object as it was.
     */
    indicators: Record<string, boolean>
    /**
     * Recorded apart from the other fields: recordOf leaves the plan out, and changesOf or the
     * branch for a new device adds it.
     */
    plan: PlanDraft
    /** By its latest certificate, not typed. */
    khongDat?: boolean
  }

/**
 * Gives each field a definite value, so that a missing field and an empty one look the same to the
 * form. changesOf sends the stored device through here as well; otherwise an absent text and the
 * '' shown for it would count as a difference.
 */
function draftOf(device: Partial<LabDevice>): Draft {
  const { conclusion, status = 'active', parentId = '' } = device
  // Builds an object from a list of names. The values are typed as unknown, which is why both
  // callers cast the result.
  const all = <Name extends string>(names: readonly Name[], value: (name: Name) => unknown) =>
    Object.fromEntries(names.map((name) => [name, value(name)]))
  return {
    ...(all(texts, (name) => device[name] ?? '') as Record<TextField, string>),
    ...(all(numbers, (name) => device[name] ?? null) as Record<NumberName, number | null>),
    conclusion: conclusion === 'PH' || conclusion === 'KPH' ? conclusion : 'auto',
    status,
    parentId,
    indicators: Object.fromEntries(indicatorsOfDevice(device as LabDevice).map(({ ma }) => [ma, true])),
    plan: planDraft(controlPlanOf(device)),
    khongDat: device.khongDat,
  }
}

/**
 * The fields as they are written to the register. The plan is handled separately, and khongDat is
 * left out because the form only shows it: writing it back could overwrite what a newer
 * certificate has set.
 */
function recordOf(draft: Draft) {
  const { conclusion, status, parentId, indicators } = draft
  // The order of the spreads matters: `code` comes after the texts and so replaces the merely
  // trimmed code with the result of plainCode.
  return {
    ...(Object.fromEntries(texts.map((name) => [name, draft[name].trim()])) as Record<TextField, string>),
    code: plainCode(draft.code),
    ...(Object.fromEntries(numbers.map((name) => [name, draft[name]])) as Record<NumberName, number | null>),
    conclusion,
    status,
    parentId,
    indicators,
  }
}

/**
 * What the form has changed. The rest stays as it is stored: other people, the dossier and its certificates write on the
 * same device, and a due date that a certificate names is not reckoned anew.
 */
function changesOf(stored: LabDevice, before: Draft, draft: Draft): Partial<LabDevice> {
  // The plan is merged against the stored one of this moment and not against the one the form was
  // opened with, so a milestone that a certificate has moved meanwhile is taken into account.
  const now = controlPlanOf(stored)
  const plan = mergedPlan(before.plan, draft.plan, now)
  // Due dates are reckoned again only if the main work of the plan differs after the merge, or if
  // no due date is stored at all. Changing just the maintenance cycle therefore leaves a date such
  // as 2027-05-19, named by a certificate, where it is.
  const reckon = !isEqual(mainOf(now), mainOf(plan)) || !stored.nextCalibDate
  // Both sides go through the same recordOf, so a blank at the end of a stored name is trimmed in
  // both and does not pass for an edit.
  const [shown, mine] = [before, draft].map(recordOf)
  return {
    // The status shown may be the page's own mark for what is due.
    ...mergedChanges({
      shown: shown!,
      mine: mine!,
      stored: { ...recordOf(draftOf(stored)), status: before.status },
    }),
    ...(!isEqual(now, plan) && { plan }),
    ...(reckon && followingPlan(plan)),
  }
}

/** By what is stored at that moment; without a network by what this device knows. */
async function change(device: LabDevice, before: Draft, draft: Draft) {
  const said = 'Cập nhật thiết bị thành công!'
  // An id that is still unsent goes straight to the list's own save below, as does any change made
  // while the browser reports no network.
  if (navigator.onLine && !isUnsentId(device.id))
    try {
      // The callback works out the changes from the record handed to it, not from the copy this
      // page holds. What it returns is put into the list, so the page shows the result without
      // waiting for the next load.
      devices.put(device.id, await changeDevice(device.id, (stored) => changesOf(stored, before, draft)))
      return showToast(said, 'success')
    } catch (error) {
      // The browser may report a network that does not answer. Only that failure falls through to
      // the save below; any other, such as a refusal, goes on to the caller and is not turned into
      // a local save.
      if (!isOffline(error)) throw error
    }
  const updatedBy = me.id || null
  // Here the changes are measured against the device as the page knows it, the best that can be
  // had without the server. The success message is passed along, since the toast above was not
  // reached.
  await devices.save({ ...changesOf(device, before, draft), updatedBy }, device.id, said)
}

/**
 * Resolves to false when the person has to correct or confirm something, and to true once the
 * device is saved. `before` is the form as it was opened and is needed to tell the person's edits
 * from those of others.
 */
async function save(dialog: Dialog, draft: Draft, opened: LabDevice | undefined, before: Draft) {
  // Shows the reason both in the dialog and as a toast, and returns false so that a caller can
  // stop and report in one statement.
  const stop = (message: string) => {
    dialog.problem = `✕ ${message}`
    showToast(message, 'error')
    return false
  }
  if (!draft.code.trim() || !draft.name.trim()) return stop('Vui lòng nhập mã và tên thiết bị')
  // The comparison for duplicates runs only if the code has changed in its normalised form. A
  // device that already shares its code with another can thus still be edited in its other fields.
  // For a new device `before.code` is '', so its code is compared.
  const code = normCode(draft.code)
  const others =
    code === normCode(before.code)
      ? []
      : equipment.filter((one) => one.id !== opened?.id && normCode(one.code) === code)
  // Two degrees of likeness: `others` agree after normCode, and those among them that also agree
  // in codeKey are refused outright. The remaining ones are merely similar and lead to a question.
  const taken = others.find((one) => codeKey(one.code) === codeKey(draft.code))
  if (taken) return stop(`Mã ${plainCode(draft.code)} đã có thiết bị khác: ${nameOfDevice(taken)}.`)
  // "CB-1" beside "CB1" may be meant.
  const twin = others[0]
  // Declining the question ends the save without an error message, and the draft stays as typed.
  if (twin && !(await askOnce([`Đã có thiết bị ${nameOfDevice(twin)}. Vẫn lưu thêm mã ${draft.code.trim()}?`], dialog)))
    return false
  const updatedBy = me.id || null
  // Its id changes when it arrives at the server: the list may know it by the other one, and so does its `save`.
  if (opened) await change(deviceById(opened.id) ?? opened, before, draft)
  else {
    // A new device has no stored plan to merge with, so the plan is taken as entered and its dates
    // are always reckoned from it.
    const plan = enteredPlan(draft.plan)
    const record = { ...recordOf(draft), plan, ...followingPlan(plan), updatedBy, createdBy: updatedBy }
    await devices.save(record, undefined, 'Thêm thiết bị thành công!')
  }
  // Not awaited: the device is saved by now, and the dialog need not wait for the list to load
  // again.
  void loadEquipment()
  return true
}

// ---- the fields

const commonUnits = [
  'mg',
  'g',
  'kg',
  '°C',
  '%',
  'mL',
  'µL',
  'mm',
  'µm',
  'pH',
  'mV',
  'MU',
  's',
  'phút',
  'rpm',
  'kPa',
  'cP',
]
/**
 * Units already used in the register come first, then the common ones. The Set drops repeats, so
 * "mg" on five devices is offered once, and blank units are filtered out.
 */
const units = () => [...new Set([...equipment.map(({ unit = '' }) => unit.trim()).filter(Boolean), ...commonUnits])]

/**
 * Builds the field makers for one draft. Each handler changes that same object and then redraws,
 * because other parts of the form, such as the conformity line, depend on the value.
 */
function fieldsOf(draft: Draft) {
  // The label points to its input by `id`, so the field passed in has to carry the same one.
  const column = (id: string, label: string, width: string, field: unknown, required = false) =>
    html`<div class=${width}>
      <label class=${required ? 'form-label k-req' : 'form-label'} for=${id}>${label}</label>
      ${field}
    </div>`
  const third = 'col-6 col-md-4 col-lg-3'
  return {
    column,
    // `live` compares with what the input really holds and not with what was last rendered, so the
    // box is put right whenever the two differ. Only the unit field is tied to the list of
    // suggested units.
    text: (name: TextField, label: string, width = third, required = false) => {
      const id = `equip-${name}`
      return column(
        id,
        label,
        width,
        html`<input
          class="form-control"
          id=${id}
          autocomplete="off"
          list=${name === 'unit' ? 'equipUnits' : nothing}
          .value=${live(draft[name])}
          @input=${(event: Event) => {
            draft[name] = valueOf(event)
            redraw()
          }}
        />`,
        required,
      )
    },
    number: (name: NumberName, label: string, width = third) => {
      const id = `equip-${name}`
      // Writes to the draft only. It hides the module's `change`, which stores the device, within
      // this function.
      const change = (value: number | null) => {
        draft[name] = value
        redraw()
      }
      return column(id, label, width, numberField({ id, value: draft[name], change, ...bounds(DEVICE_FIELDS, name) }))
    },
    // The cast in the handler holds only as long as `items` offers nothing but values allowed for
    // that field; they are not checked again here.
    select: <Name extends 'status' | 'parentId' | 'conclusion'>(
      name: Name,
      label: string,
      items: Parameters<typeof choices>[0],
      width = third,
      disabled = false,
    ) => {
      const id = `equip-${name}`
      return column(
        id,
        label,
        width,
        html`<select
          class="form-select"
          id=${id}
          ?disabled=${disabled}
          @change=${(event: Event) => {
            draft[name] = valueOf(event) as Draft[Name]
            redraw()
          }}
        >
          ${choices(items, draft[name])}
        </select>`,
      )
    },
  }
}

/**
 * Explains the verdict in the order in which it is decided: a person's own conclusion, then a
 * failed latest result, then the figures. Moving one of these branches would make the text
 * contradict the verdict that is stored.
 */
function conformity(draft: Draft) {
  const { conclusion, uValue, reqValue, unit } = draft
  if (conclusion !== 'auto')
    return html`<span class="text-secondary"
      >Kết luận <b>${conclusion}</b> do bạn tự đánh giá — app không tính đè lên.</span
    >`
  // A failed result outweighs good figures, so a device with U = 0.2 against a requirement of 0.3
  // is still shown as KPH.
  if (draft.khongDat)
    return html`Lần hiệu chuẩn, kiểm tra mới nhất ghi <b>Không đạt</b> → <b class="text-danger">KPH — không phù hợp</b>`
  if (!hasBasis(draft))
    return html`<span class="text-secondary"
      >Khai <b>đơn vị</b>, <b>U</b> và <b>yêu cầu sử dụng</b> thì app tự kết luận PH/KPH. Chưa đủ số liệu thì để trống —
      app không đoán.</span
    >`
  // Reached only with 'auto', no failed result and enough figures. U = 0.2 against 0.3 gives PH
  // and the sign ≤, while U = 0.4 gives KPH and >.
  const fit = deviceConformity(draft) === 'PH'
  return html`U = <b>${declaredFigure(uValue)} ${unit}</b> ${fit ? '≤' : '>'} yêu cầu
    <b>${declaredFigure(reqValue)} ${unit}</b> →
    <b class=${fit ? 'text-success' : 'text-danger'}>${fit ? 'PH — phù hợp' : 'KPH — không phù hợp'}</b><br />
    <span class="text-secondary">Phù hợp khi độ không đảm bảo đo <b>nhỏ hơn hoặc bằng</b> dung sai phép thử cần.</span>`
}

function indicators(draft: Draft) {
  return deviceIndicators.map(
    ({ ma, ten, nhom }) =>
      html`<label class="form-check">
        <input
          type="checkbox"
          class="form-check-input"
          .checked=${live(!!draft.indicators[ma])}
          @change=${({ target }: Event) => {
            if ((target as HTMLInputElement).checked) draft.indicators[ma] = true
            else delete draft.indicators[ma]
            redraw()
          }}
        />
        <span class="form-check-label"><span class="small text-secondary">${nhom}</span> ${ten}</span>
      </label>`,
  )
}

/** A device that gets a later due date is not waiting for its calibration any more. */
function dueAgain(draft: Draft) {
  // Called after the plan has been edited or its milestones have moved. The dates are compared as
  // `YYYY-MM-DD` text, which sorts by time.
  const { nextCalibDate } = followingPlan(enteredPlan(draft.plan))
  // A due date of today is not later and leaves the status alone, as does an empty one. Only
  // 'calibration-due' is lifted, so a device marked broken stays so.
  if (draft.status === 'calibration-due' && nextCalibDate > today()) draft.status = 'active'
}

/**
 * Runs again at each redraw, so the choices and the conformity text always follow the present
 * draft. `id` is absent for a new device.
 */
function body(draft: Draft, id?: string) {
  const { text, number, select } = fieldsOf(draft)
  // Only devices that are not parts themselves are offered as a parent. The present parent is kept
  // in any case, or the select could not show the stored choice. `filter` makes a new array, so
  // sorting it does not disturb the register.
  const parents = equipment
    .filter((one) => (!one.parentId && !(id && hangsBelow(equipment, one.id, id))) || one.id === draft.parentId)
    .sort(byText(({ code }) => code))
    .map((one) => ({ value: one.id, label: nameOfDevice(one) }))
  // Judged by the stored device and not by the draft; otherwise typing better figures would unlock
  // the conclusion.
  const stored = deviceById(id)
  // As the access rule: a device that failed is found fit by who approves, or by its next certificate.
  const staysUnfit = !!stored && deviceConformity(stored) === 'KPH' && !me.may('laboratory.canApprove')
  // Reckoned as if nobody had judged the device, so the first option shows what 'auto' would give
  // even while PH or KPH is chosen.
  const basis = deviceConformity({ ...draft, conclusion: 'auto' })
  const judged = [
    { value: 'auto', label: `theo phép so ở trên ${basis ? `→ ${basis}` : '(chưa đủ số liệu)'}` },
    { value: 'PH', label: 'PH — phù hợp' },
    { value: 'KPH', label: 'KPH — không phù hợp' },
  ]
  const statuses = Object.entries(deviceStatuses).map(([value, { label }]) => ({ value, label }))
  return html`<datalist id="equipUnits">${suggestions(units())}</datalist>
    <div class="row g-2">
      ${text('code', 'Mã TB', 'col-6 col-md-4 col-lg-3', true)}
      ${text('name', 'Tên thiết bị', 'col-12 col-md-8 col-lg-6', true)} ${select('status', 'Trạng thái', statuses)}
      ${text('brand', 'Hãng SX')} ${text('model', 'Model')} ${text('serial', 'Số sê-ri')}
      ${text('country', 'Nước sản xuất')} ${number('year', 'Năm sản xuất')} ${number('yearInUse', 'Năm sử dụng')}
      ${text('location', 'Nơi sử dụng')} ${text('maintNo', 'Số bảo trì')}
      ${select(
        'parentId',
        'Là bộ phận của máy',
        [{ value: '', label: '— máy độc lập —' }, ...parents],
        'col-12 col-lg-6',
      )}
      ${text('note', 'Ghi chú', 'col-12 col-lg-6')}
    </div>
    <fieldset class="mt-4">
      <legend class="h6">PHÉP ĐO</legend>
      <div class="row g-2">
        ${text('range', 'Phạm vi đo')} ${text('resolution', 'Độ chia / độ phân giải')}
        ${text('shc', 'Số hiệu chính (SHC)')} ${text('thongSoVanHanh', 'Thông số vận hành')} ${text('unit', 'Đơn vị')}
        ${number('uValue', 'Độ không đảm bảo đo U')} ${number('reqValue', 'Yêu cầu sử dụng')}
        ${select('conclusion', 'Kết luận', judged, undefined, staysUnfit)}
      </div>
      <p class="mt-2 mb-0" id="equipConformity">
        ${conformity(draft)} ${staysUnfit ? 'Người có quyền phê duyệt mới đổi được kết luận này.' : nothing}
      </p>
    </fieldset>
    <fieldset class="mt-4">
      <legend class="h6">KIỂM SOÁT</legend>
      ${planEditor(draft.plan, () => dueAgain(draft))}
      <div class="row g-2 mt-1">${text('calibOrg', 'Đơn vị hiệu chuẩn / kiểm định', 'col-12 col-lg-6')}</div>
    </fieldset>
    <fieldset class="mt-4">
      <legend class="h6">CHỈ TIÊU SỬ DỤNG THIẾT BỊ</legend>
      <div class="d-grid" style="grid-template-columns:repeat(auto-fill,minmax(13rem,1fr))">${indicators(draft)}</div>
    </fieldset>`
}

/**
 * Opens the form at once and fetches the dossier afterwards. An id that is not in the list ends in
 * a message, while no id at all means a new device.
 */
export async function openEquipmentModal(id?: string) {
  const device = deviceById(id)
  if (id && !device) return showToast('Không tìm thấy thiết bị', 'error')
  // For a new device the proposed code is put into `draft` but not into `before`, so save sees a
  // changed code and looks for duplicates.
  const draft = draftOf(device ?? { code: datedCode('TB') })
  // Made by a second call and not copied from `draft`, because the nested plan and indicators are
  // edited in place and must not be shared between the two.
  const before = draftOf(device ?? {})
  openDialog({
    id: 'equipmentModal',
    title: device ? 'Chỉnh Sửa Thiết Bị' : 'Thêm Thiết Bị Đo',
    size: 'xl',
    body: () => body(draft, device?.id),
    save: { label: '💾 Lưu thiết bị', run: (dialog) => save(dialog, draft, device, before) },
  })
  // A new device has no dossier whose records could move its milestones.
  if (!device) return
  try {
    // Taken before milestonesFrom changes the draft in place. The status is touched only if the
    // main work has really moved, so merely opening the form does not lift 'calibration-due'.
    // `before` keeps the old milestones, and a moved one therefore counts as a change on saving.
    const declared = mainOf(enteredPlan(draft.plan))
    milestonesFrom(draft.plan, await deviceRecords(device.id))
    if (!isEqual(declared, mainOf(enteredPlan(draft.plan)))) dueAgain(draft)
    redraw()
  } catch (error) {
    console.warn('[equipment]', error) // the milestones stay as they are stored
  }
}
export const editEquipment = (id: string) => openEquipmentModal(id)
