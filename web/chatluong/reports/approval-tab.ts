// Who tests each indicator, who compiles quality reports, who approves them. For administrators.
import { html } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { askBeforeLeaving } from '#utils/page/leaving'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { unlessTyped } from '#components/fields/unless-typed'
import { canAct, cannotActNote } from '#records/personnel'
import type { ApprovalSettings } from '#records/quality-reports'
import { changeApproval, loadQualityApprovalConfig, qualityApprovalConfig } from './approval'
import { inPlace } from '#chatluong/catalogs/catalog-table'
import { definitionOf, indicatorsOf, type SheetKind } from '#chatluong/terms/core/indicators'
import { namesToChoose, presentPeople } from '#chatluong/frame/organisation'
import { loadMissingLists, personnelList } from '#chatluong/frame/page'
import { isDay } from '#utils/dates'
import { settings } from '#utils/settings'

/** Typed or ticked, and not saved yet. */
const draft: Partial<Pick<ApprovalSettings, 'strictIsolation' | 'signEndpoint' | 'autoFrom'>> = {}
askBeforeLeaving(() => Object.keys(draft).length > 0)
/** The person chosen in each picker. */
const picked = new Map<string, string>()

type Lists = Pick<ApprovalSettings, 'knvByIndicator' | 'tkklUids' | 'tpknUids'>

/** Also stores what stands in the fields. Answers whether it was saved. */
async function saveQualityApprovalConfig(edit: (lists: Lists) => void = () => {}) {
  const sent = { ...draft }
  const { strictIsolation, signEndpoint, autoFrom } = sent
  try {
    await changeApproval((stored) => {
      edit(stored)
      if (strictIsolation !== undefined) stored.strictIsolation = strictIsolation
      if (signEndpoint !== undefined) stored.signEndpoint = signEndpoint.trim() || settings.signingAddress
      if (isDay(autoFrom)) stored.autoFrom = autoFrom
    })
  } catch (error) {
    showToast(`Lưu lỗi: ${reasonOf(error)}`, 'error')
    return false
  }
  // What was typed while it was being stored stays, and stays unsaved.
  for (const key of Object.keys(sent) as (keyof typeof draft)[]) if (draft[key] === sent[key]) delete draft[key]
  showToast('Đã lưu cấu hình phân quyền ký số.', 'success')
  redraw()
  return true
}

/** A list of people: of an indicator, or one of the two roles. */
interface PeopleList {
  key: string
  of: (lists: Lists) => string[]
}
const testers = (indicator: string): PeopleList => ({
  key: indicator,
  of: ({ knvByIndicator }) => (knvByIndicator[indicator] ??= []),
})
const compilers: PeopleList = { key: 'tkkl', of: ({ tkklUids }) => tkklUids }
const approvers: PeopleList = { key: 'tpkn', of: ({ tpknUids }) => tpknUids }

async function add({ key, of }: PeopleList) {
  const uid = picked.get(key)
  if (!uid) return
  if (of(qualityApprovalConfig).includes(uid)) return showToast('User đã có trong danh sách', 'warning')
  const saved = await saveQualityApprovalConfig((lists) => {
    const list = of(lists)
    if (!list.includes(uid)) list.push(uid)
  })
  if (saved) picked.delete(key)
  redraw()
}

const remove = ({ of }: PeopleList, uid: string) =>
  saveQualityApprovalConfig((lists) => {
    const list = of(lists)
    list.splice(0, list.length, ...list.filter((one) => one !== uid))
  })

function peopleList(list: PeopleList, label: string) {
  const { key, of } = list
  const there = of(qualityApprovalConfig)
  const nameOf = namesToChoose()
  const people = presentPeople()
    .filter(canAct)
    .map(({ id }) => ({ value: id, label: nameOf(id) }))
  return html`<div class="d-flex flex-wrap align-items-center gap-2">
    ${there.length ? '' : html`<span class="text-secondary">Chưa có ai</span>`}
    ${repeat(
      there,
      (uid) => uid,
      (uid) =>
        html`<span class="k-st info"
          >${nameOf(uid)}${cannotActNote(personnelList.find(({ id }) => id === uid))}
          ${busyButton(html`<span aria-label="Bỏ ${nameOf(uid)} khỏi ${label}">✕</span>`, () => remove(list, uid), { look: 'btn btn-link p-0 text-danger', busy: ' ' })}
        </span>`,
    )}
    <span class="k-push d-flex gap-2">
      <select
        class="form-select"
        style="width:14rem"
        aria-label="Chọn người cho ${label}"
        @change=${({ target }: Event) => {
          picked.set(key, (target as HTMLSelectElement).value)
          redraw()
        }}
      >
        ${choices(people, picked.get(key) ?? '', '— Chọn người —')}
      </select>
      ${busyButton('Thêm', () => add(list), { look: 'btn btn-outline-secondary', disabled: !picked.get(key) })}
    </span>
  </div>`
}

const role = (list: PeopleList, title: string, text: string) =>
  html`<section class="card card-body">
    <h2 class="h6 mb-1">${title}</h2>
    <p class="text-secondary">${text}</p>
    ${peopleList(list, title)}
  </section>`

const tests = (kind: SheetKind, title: string) =>
  html`<table class="table k-table k-stack">
    <thead>
      <tr>
        <th style="width:14rem">${title}</th>
        <th>Kiểm nghiệm viên (KNV)</th>
      </tr>
    </thead>
    <tbody>
      ${indicatorsOf(kind).map((key) => {
        const label = definitionOf(kind, key)!.label
        return html`<tr>
          <td><b>${label}</b></td>
          <td class="k-wrap">${peopleList(testers(key), label)}</td>
        </tr>`
      })}
    </tbody>
  </table>`

function general() {
  const { strictIsolation, signEndpoint, autoFrom } = { ...qualityApprovalConfig, ...draft }
  return html`<section class="card card-body">
    <h2 class="h6">Cài đặt</h2>
    <div class="form-check mb-2">
      <input
        class="form-check-input"
        type="checkbox"
        id="approvalStrict"
        .checked=${strictIsolation}
        @change=${({ target }: Event) => {
          draft.strictIsolation = (target as HTMLInputElement).checked
          redraw()
        }}
      />
      <label class="form-check-label" for="approvalStrict"
        >Kiểm nghiệm viên chỉ thấy và nhập chỉ tiêu được giao cho mình</label
      >
      <div class="form-text">
        Ô này chỉ áp dụng cho người có tên trong các bảng trên mà chưa được phân công. Ai đã được phân công thì luôn
        theo phân công của mình: muốn người đó làm thêm chỉ tiêu khác, sửa ở Hồ sơ kỹ thuật → Nhân sự &amp; năng lực →
        Phân Công.
      </div>
    </div>
    <div class="k-bar">
      <div>
        <label class="form-label" for="approvalAutoFrom">Tự lập báo cáo ngày từ ngày sản xuất</label>
        ${dateField({
          id: 'approvalAutoFrom',
          value: autoFrom,
          change(value) {
            draft.autoFrom = value
            redraw()
          },
        })}
      </div>
      <div class="flex-fill">
        <label class="form-label" for="approvalEndpoint">Địa chỉ dịch vụ ký số</label>
        <input
          class="form-control"
          type="url"
          id="approvalEndpoint"
          placeholder=${settings.signingAddress}
          .value=${unlessTyped(signEndpoint)}
          @input=${({ target }: Event) => {
            draft.signEndpoint = (target as HTMLInputElement).value
            redraw()
          }}
        />
      </div>
      ${busyButton('💾 Lưu cài đặt', () => saveQualityApprovalConfig(), { disabled: !Object.keys(draft).length })}
    </div>
  </section>`
}

export const open = () => Promise.all([loadQualityApprovalConfig(), loadMissingLists()])
export const view = () =>
  inPlace(
    html`<div class="d-grid gap-2">
      ${role(compilers, 'Người lập báo cáo (TKKL)', 'Lập báo cáo chất lượng từ các lô đủ kết quả và ký lần 1.')}
      ${role(approvers, 'Người duyệt báo cáo (TPKN)', 'Duyệt và ký lần 2, hoặc trả lại báo cáo; thu hồi lô đã công bố.')}
      <section class="card k-scroll">${tests('SVR', 'Chỉ tiêu SVR')} ${tests('LATEX', 'Chỉ tiêu latex')}</section>
      ${general()}
    </div>`,
  )
