// The assurance of test results: the page-wide object through which other modules reach it, and its screen.
import { html } from 'lit-html'
import { redraw, show } from '#components/screens'
import { openTab } from '#components/page/tab-files'
import { assuredIndicator, INDICATORS } from '#chatluong/assurance/core/assured'
import { companyCode } from '#chatluong/catalogs/company-codes'
import { whenCalled } from '#chatluong/frame/when-called'
import { publish } from '#utils/modules'
import {
  corrections,
  evaluations,
  loadAll,
  olderTests,
  assurancePlans,
  proficiencyRounds,
  validations,
} from './assurance-books'
import {
  addCorrection,
  nextCorrectionNumber,
  changeCorrection,
  raiseFromEvaluation,
  askToRaiseFromEvaluation,
} from './corrections'

/**
 * Each key is used for the button's id, the section's id and the argument of `showTab`, so
 * renaming one changes all three. The buttons stand in the order written here.
 */
const tabs = {
  plan: { label: '📅 Kế Hoạch Năm', file: () => import('./tabs/plan') },
  eval: { label: '🎯 Phiên Đánh Giá', file: () => import('./tabs/eval') },
  pt: { label: '🏆 Thử Nghiệm Thành Thạo', file: () => import('./tabs/pt') },
  mv: { label: '📑 Xác Nhận GTSD PP (MV)', file: () => import('./tabs/mv') },
}
type Tab = keyof typeof tabs
/**
 * `Object.keys` is typed as plain strings; the cast lets `tabs[key]` and `showTab(key)` be
 * checked.
 */
const keys = Object.keys(tabs) as Tab[]

const pane = 'adminSubTab9'
/**
 * Kept for as long as the page lives: coming back to the screen shows the same tab, a reload
 * begins with `plan` again.
 */
let chosen: Tab = 'plan'

/**
 * All four sections are drawn and the ones not chosen are hidden, not left out. This template puts
 * nothing inside them, so what a tab has drawn in its section stays there while another is shown.
 */
const view = () =>
  html`<div class="k-bar align-items-baseline mb-2">
      <h2 class="h5 m-0">🛡️ ĐẢM BẢO KẾT QUẢ THỬ NGHIỆM</h2>
      <small class="text-secondary"
        >(${[companyCode('assuranceProc'), 'ISO 17025 §7.7 / ARL 05 §7.7'].filter(Boolean).join(' / ')})</small
      >
    </div>
    <div class="btn-group flex-wrap mb-3" id="qaTabNav" role="tablist">
      ${keys.map(
        (key) =>
          html`<button
            type="button"
            role="tab"
            id="qaTab_${key}"
            aria-selected=${key === chosen}
            class=${key === chosen ? 'btn btn-primary' : 'btn btn-outline-secondary'}
            @click=${() => showTab(key)}
          >
            ${tabs[key].label}
          </button>`,
      )}
    </div>
    ${keys.map((key) => html`<section id="qaPane_${key}" ?hidden=${key !== chosen}></section>`)}`

/**
 * The order matters: `view` reads `chosen`, so it is set before anything is drawn, and `openTab`
 * is given the id of a section that `view` draws, so it comes last.
 */
async function showTab(key: Tab) {
  chosen = key
  show(pane, view)
  redraw()
  await openTab(tabs[key].file, `qaPane_${key}`)
}

/** The screen, with the tab that was shown last. */
const init = () => showTab(chosen)

const operations = {
  INDICATORS,
  _getIndicator: assuredIndicator,
  loadAll,
  init,
  showTab,
  /** For the steps that follow a record. */
  dsDanhGia: () => evaluations.rows,
  // Reads `rows` at each call, so the caller gets what the book holds at that moment.
  dsDotPT: () => proficiencyRounds.rows,
  _state: {
    plans: assurancePlans.rows,
    evaluations: evaluations.rows,
    pts: olderTests.rows,
    rounds: proficiencyRounds.rows,
    validations: validations.rows,
    cars: corrections.rows,
  },
  _cars: corrections.rows,
  _carSoMoi: nextCorrectionNumber,
  _carAdd: addCorrection,
  _carUpdate: changeCorrection,
  _createCARFromEval: raiseFromEvaluation,
  _evalTaoHDKP: askToRaiseFromEvaluation,
  _veLaiEval: redraw,
  _veLaiPT: redraw,
  _veLaiMV: redraw,
}

/**
 * Operations that other modules call by the page-wide name. A file that has more adds them:
 * `offerAssurance({ openEval })`, with `declare module './assurance-module' { interface Assurance { openEval: … } }`.
 */
type Operations = typeof operations
/**
 * Empty, yet it must be an interface: other files can add members to an interface by declaring it
 * again, which a type alias does not allow.
 */
export interface Assurance extends Operations {}
/**
 * The cast promises more than the object holds at first: members declared in other files are there
 * once they have been offered.
 */
export const QlclAssurance = operations as Assurance
/**
 * Changes the one object in place, so whoever already holds it sees the additions. A name that is
 * offered again replaces the earlier one.
 */
export const offerAssurance = (more: Partial<Assurance>) => void Object.assign(QlclAssurance, more)

/**
 * Gives operations from files not loaded yet an entry on the object, under the names listed.
 * `keyof Assurance` lets the type check refuse a name that nobody has declared.
 */
const later = (...part: [load: () => Promise<unknown>, ...names: (keyof Assurance)[]]) =>
  offerAssurance(whenCalled(() => QlclAssurance, ...part))
// The path stands as a literal in each `import()`, so that the bundler can find the file and split
// it off.
later(() => import('./tabs/plan'), 'openPlanItem', '_setPlanYear', 'printPL1')
later(() => import('./tabs/eval'), 'openEval', 'printPL4')
later(() => import('./tabs/pt'), 'openRound')
later(() => import('./tabs/mv'), 'openCreateMV', 'showMVHistory', 'printMV')
later(() => import('./audits'), 'renderAuditTab', 'openAudit')
later(() => import('./correction-form'), 'openCAR', 'openFix', 'printCAR', 'printFix')
later(() => import('./correction-list'), 'renderCARTab', 'printSoCar')

// Comes after the `later` calls, so that their names are already on the object when it is
// published.
publish({ QlclAssurance })
