// "Kiểm tra": what contradicts in the package, by subject, each with the way to the field where it is mended.
import { html, nothing } from 'lit-html'
import type { StepFinding } from '#hosomuasam/core/checks'
import { TAB_OF_GROUP, oCuaLoi, tachTomTat } from '#hosomuasam/core/findings'
import { TABS } from '#hosomuasam/editor/editor'
import { goToButton } from '#hosomuasam/editor/steps'

/**
 * The keys serve twice: joined into the pattern below and looked up for the title of the
 * abbreviation. They go into the pattern unescaped, so a new one must be free of characters that
 * mean something in a regular expression.
 */
const SHORT_FORMS: Record<string, string> = {
  QCMS: 'Quy chế mua sắm',
  KHLCNT: 'Kế hoạch lựa chọn nhà thầu',
  LCNT: 'Lựa chọn nhà thầu',
}
/**
 * The capturing group makes split keep the short forms as parts of their own: "Theo QCMS mới"
 * gives "Theo ", "QCMS", " mới". Without the group they would vanish from the text. The word
 * boundaries leave a short form alone inside a longer run of letters.
 */
const known = new RegExp(`\\b(${Object.keys(SHORT_FORMS).join('|')})\\b`)

/** Short forms say what they mean. */
const vietTat = (text: string) =>
  text.split(known).map((part) => (SHORT_FORMS[part] ? html`<abbr title=${SHORT_FORMS[part]}>${part}</abbr>` : part))

/**
 * Groups come in the order in which their subject first appears, and findings keep their order
 * within a group: Ngày, Tiền, Ngày gives Ngày with two findings, then Tiền with one.
 */
function byGroup(findings: StepFinding[]) {
  const groups = new Map<string, StepFinding[]>()
  for (const finding of findings) groups.set(finding.nhom, [...(groups.get(finding.nhom) ?? []), finding])
  return [...groups]
}

function item(finding: StepFinding) {
  const [summary, explanation] = tachTomTat(finding.noi)
  // Being later is tested first, so an error of a step not yet reached shows its step number
  // instead of "Lỗi".
  const tag = finding.isLater
    ? html`<span class="k-st">Bước ${finding.step}</span>`
    : finding.muc === 'loi'
      ? html`<span class="k-st bad">Lỗi</span>`
      : html`<span class="k-st warn">Lưu ý</span>`
  return html`<li class="mb-2">
    ${tag} <b>${vietTat(summary)}</b>${explanation ? html` — ${vietTat(explanation)}` : nothing}
    ${finding.isLater ? nothing : goToButton(oCuaLoi(finding), 'Sửa ngay →')}
  </li>`
}

function group([label, findings]: [string, StepFinding[]]) {
  // A subject without a tab of its own leads to "chung". Every tab named in TAB_OF_GROUP must also
  // be a key of TABS, since the lookup in the button below has no fallback and would throw while
  // drawing.
  const tab = TAB_OF_GROUP[label] ?? 'chung'
  return html`<section class="mb-3">
    <h3 class="h6 border-bottom pb-1 d-flex flex-wrap justify-content-between align-items-center gap-2">
      ${label}
      <button type="button" class="btn btn-link btn-sm px-0 py-md-0" data-tab=${tab}>
        → sửa ở thẻ ${TABS.find(([key]) => key === tab)![1]}
      </button>
    </h3>
    <ul class="list-unstyled mb-0">
      ${findings.map(item)}
    </ul>
  </section>`
}

/**
 * Expects the findings of later steps too, and separates them itself.
 */
export function veTabKiemTra(findings: StepFinding[]) {
  const current = findings.filter(({ isLater }) => !isLater)
  const later = findings.filter(({ isLater }) => isLater)
  // The all-clear depends on the current findings alone: with none of these and four later ones,
  // the tick appears above a folded list of four.
  return html`${
    current.length
      ? html`<p>
            <b class="text-danger">Lỗi</b> = văn bản in ra sẽ mâu thuẫn hoặc sai quy định — phải sửa.
            <b class="text-warning-emphasis">Lưu ý</b> = cần xem lại. Chỉ báo cho các bước đã tới.
          </p>
          ${byGroup(current).map(group)}`
      : html`<div class="k-state">
          <span class="k-icon" aria-hidden="true">✅</span>
          <strong>Không phát hiện sai sót ở các bước đã làm</strong>
          <span>Trình tự ngày, số tiền, đợt thanh toán, thông tin nhà thầu và số văn bản đều khớp.</span>
        </div>`
  }
  ${
    later.length
      ? html`<details class="text-secondary">
          <summary>${later.length} mục thuộc các bước sau — <b>chưa tới, chưa cần làm</b> (bấm để xem trước)</summary>
          <div class="mt-2">${byGroup(later).map(group)}</div>
        </details>`
      : nothing
  }`
}
