// The step box: where the package stands and what is to be done next. The steps themselves come from `parts.cacBuoc`.
import { html, nothing } from 'lit-html'
import { keepInSight } from '#components/page/frame'
import { redraw } from '#components/screens'
import { type PackageDocument, vanBanCuaGoi } from '#hosomuasam/core/document-sets'
import { dayFirst } from '#hosomuasam/core/dates'
import { dauVanBan } from '#hosomuasam/core/fingerprint'
import { hasHandler, on } from '#hosomuasam/events'
import { page } from '#hosomuasam/page'
import type { ProcurementPackage } from '#records/procurement'
import { parts, type Step, type Target, type Task } from './parts'

/**
 * Both hooks on `parts` are optional: without them there are no steps and the current one is 1.
 * Steps count from 1, and a current number above `steps.length` is how veBuoc and vePill tell that
 * everything is done.
 */
function stepsOf(pack: ProcurementPackage) {
  const steps = parts.cacBuoc?.(pack) ?? []
  return { steps, current: parts.buocHienTai?.(steps) ?? 1 }
}

/** The number of the step that is shown: the chosen one, else the current one. */
export function shownStep(pack: ProcurementPackage) {
  const { steps, current } = stepsOf(pack)
  // The cap matters in two cases. With 4 steps all done, a current number of 5 still shows step 4,
  // and a choice of 6 made when there were more steps falls back to 4 as well. An empty list gives
  // 1, for which veBuoc then finds no step.
  return Math.min(page.chosenStep ?? current, steps.length || 1)
}

/** Leads to the field or the button where something is done: `goToButton({ tab: 'hd', path: 'ncc.mst' }, 'Sửa ngay →')` */
export const goToButton = (
  { tab, path = '', buttonId = '' }: Target,
  label: unknown,
  look = 'btn btn-link px-0 py-md-0',
) =>
  html`<button type="button" class=${look} data-den=${tab} data-den-k=${path} data-den-nut=${buttonId}>
    ${label}
  </button>`

/**
 * The task itself serves as the target, so its `tab`, `path` and `buttonId` decide where the
 * button leads. The remark that a task is optional appears only while it is open; once done, the
 * tick says enough.
 */
export const veViec = (task: Task) =>
  goToButton(
    task,
    html`<span aria-label=${task.isDone ? 'xong' : 'chưa xong'}>${task.isDone ? '✓' : '○'}</span> ${task.name}${
        task.isRequired || task.isDone ? nothing : html` <span class="fw-normal">(không bắt buộc)</span>`
      }`,
    task.isDone
      ? 'btn btn-link text-start text-wrap text-secondary px-1 py-md-1'
      : 'btn btn-link text-start text-wrap px-1 py-md-1',
  )

/** Has the document been downloaded, and has its data changed since? */
export function nhanDaTai(pack: ProcurementPackage, paper: PackageDocument) {
  const taken = pack.da_tai?.[paper.template]
  // No mark for a document that was never downloaded, nor for one with a `dayCode` that
  // `daKyHopLe` accepts. With `pack.tap` set that question is not asked and the mark stays; if the
  // hook is absent, its undefined answer keeps the mark too.
  if (!taken || (!pack.tap && paper.dayCode && parts.daKyHopLe?.(pack, paper))) return nothing
  const day = dayFirst(taken.luc)
  // The fingerprint kept at the download is compared with one computed now from the package as it
  // stands. Whatever alters the result of `dauVanBan`, even a new way of computing it, therefore
  // turns the marks of earlier downloads into the warning.
  return taken.h === dauVanBan(pack, paper, vanBanCuaGoi(pack))
    ? html`<span class="k-st ok" title="Đã tải ${day} — dữ liệu chưa đổi">đã tải ${day.slice(0, 5)}</span>`
    : html`<span
        class="k-st warn"
        title="Dữ liệu dùng trong văn bản này đã thay đổi sau khi tải ${day} — tải lại bản mới"
        >⚠ đổi sau khi tải — tải lại</span
      >`
}

/** The button that downloads a document. */
export const downloadButton = (paper: PackageDocument, label: string, look = 'btn btn-outline-secondary btn-sm') =>
  hasHandler('[data-tai]')
    ? html`<button type="button" class=${look} data-tai=${paper.template} title="Tải ${paper.name}">⬇ ${label}</button>`
    : nothing

function chip(step: Step, current: number, shown: number) {
  // Done goes before current, so a finished step stays green even if it is the current one. The
  // step being shown takes `active` instead of this look.
  const look = step.isDone ? 'text-success' : step.number === current ? 'fw-bold' : 'text-secondary'
  return html`<li class="nav-item">
    <button
      type="button"
      class="nav-link ${step.number === shown ? 'active' : look}"
      data-buoc=${step.number}
      title=${step.name}
      aria-current=${step.number === shown ? 'step' : nothing}
    >
      ${step.isDone ? '✓' : `${step.number}.`} ${step.name}
    </button>
  </li>`
}

export function veBuoc(pack: ProcurementPackage) {
  const { steps, current } = stepsOf(pack)
  const shown = steps[shownStep(pack) - 1]
  // Without steps the whole box is left out, chips included.
  if (!shown) return nothing
  const chips = html`<ol
    class="k-tabs nav nav-pills list-unstyled border-0 p-0 mb-0"
    aria-label="Các bước"
    ${keepInSight()}
  >
    ${steps.map((step) => chip(step, current, shown.number))}
  </ol>`
  // Folded, the chips still work: a click changes the step that is shown, but the tasks stay
  // hidden until `#btnMoBuoc` is pressed.
  if (page.isStepFolded)
    return html`<section class="card card-body py-2 mb-3">
      ${chips}
      <div class="text-end">
        <button type="button" class="btn btn-link btn-sm" id="btnMoBuoc">Hiện việc cần làm ▾</button>
      </div>
    </section>`
  // The number counts from 1 and the array from 0, so this is the step after the shown one: step 2
  // stands at index 1, and `steps[2]` is step 3. It relies on numbers running without gaps in list
  // order. After the last step it is undefined, and the button to go on is left out.
  const next = steps[shown.number]
  return html`<section class="card card-body py-2 mb-3">
    ${chips}
    ${
      current > steps.length
        ? html`<p class="my-2">🎉 Đã đi hết ${steps.length} bước — bộ hồ sơ hoàn tất.</p>`
        : nothing
    }
    <h3 class="h6 mt-2 mb-1 d-flex flex-wrap align-items-center gap-2">
      Bước ${shown.number} · ${shown.name}
      ${
        shown.isDone
          ? html`<span class="text-success">✓ Đã xong</span>`
          : shown.number === current
            ? html`<span class="k-st info">Đang làm</span>`
            : shown.number > current
              ? html`<span class="k-st">Chưa tới — làm xong bước trước</span>`
              : nothing
      }
      <button type="button" class="btn btn-link btn-sm ms-auto" id="btnAnBuoc" title="Thu gọn khung việc cần làm">
        Thu gọn ▴
      </button>
    </h3>
    <div class="row row-cols-1 row-cols-lg-2 g-0">
      ${shown.tasks.map((task) => html`<div class="col">${veViec(task)}</div>`)}
    </div>
    ${
      shown.documents.length
        ? html`<div class="mt-2">
            <b>Văn bản của bước:</b>
            ${shown.documents.map(
              (paper) =>
                html`<div class="k-bar align-items-center mt-1">
                  ${downloadButton(paper, paper.name)} ${hasHandler('[data-tai]') ? nothing : paper.name}
                  ${nhanDaTai(pack, paper)} ${paper.dayCode ? parts.oBanKy?.(paper) : nothing}
                </div>`,
            )}
          </div>`
        : nothing
    }
    ${
      shown.isDone && next
        ? html`<div class="mt-2">
            <button type="button" class="btn btn-primary" data-buoc=${next.number}>
              Sang bước ${next.number}: ${next.name} →
            </button>
          </div>`
        : nothing
    }
  </section>`
}

/**
 * Shared by vePill and vePopBuoc, and kept outside the drawing functions so that it survives each
 * redraw.
 */
let popOpen = false

export function vePill(pack: ProcurementPackage) {
  const { steps, current } = stepsOf(pack)
  if (!steps.length) return nothing
  // Only required tasks count: of five tasks, four required and one of those done, 3 are left.
  // Past the last step there is no entry, hence the 0, and the label then says that all steps are
  // complete.
  const left = steps[current - 1]?.tasks.filter(({ isRequired, isDone }) => isRequired && !isDone).length ?? 0
  return html`<button
    type="button"
    class="btn btn-outline-secondary btn-sm"
    id="pillBuoc"
    title="Việc còn lại của bước đang làm"
    aria-expanded=${popOpen ? 'true' : 'false'}
  >
    ${current > steps.length ? `✓ Đã đủ ${steps.length} bước` : `Bước ${current}/${steps.length} · còn ${left} việc ▾`}
  </button>`
}

/**
 * It follows the current step, not the one chosen in the step box, so it lists the same tasks that
 * the pill counts. Once all steps are done it draws nothing, even with `popOpen` still true.
 */
export function vePopBuoc(pack: ProcurementPackage) {
  const { steps, current } = stepsOf(pack)
  const step = steps[current - 1]
  return step && popOpen
    ? html`<section class="card card-body py-2 mb-2" id="popBuoc">
        <div class="d-flex justify-content-between align-items-center">
          <b>Bước ${current} · ${step.name}</b>
          <button type="button" class="btn btn-link" id="btnDongPop" title="Đóng" aria-label="Đóng">✕</button>
        </div>
        ${step.tasks.map((task) => html`<div>${veViec(task)}</div>`)}
      </section>`
    : nothing
}

/**
 * The change comes first because the drawing functions read these flags while they run; redrawn
 * earlier, the screen would show the old state.
 */
const turn = (change: () => void) => () => {
  change()
  redraw()
}
on('click', '#btnAnBuoc', turn(() => (page.isStepFolded = true))) // prettier-ignore
on('click', '#btnMoBuoc', turn(() => (page.isStepFolded = false))) // prettier-ignore
on('click', '#pillBuoc', turn(() => (popOpen = !popOpen))) // prettier-ignore
on('click', '#btnDongPop', turn(() => (popOpen = false))) // prettier-ignore
on('click', '[data-buoc]', ({ dataset }) => {
  // Chips and the button to the next step both arrive here. While a choice is set it outranks the
  // current step in shownStep, so finishing a task does not by itself move the box on.
  page.chosenStep = Number(dataset.buoc)
  redraw()
})
