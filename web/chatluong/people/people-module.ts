// The people of the laboratory: the page-wide object through which other modules reach their records, and its screen.
import { html } from 'lit-html'
import { tabBar } from '#components/page/frame'
import { partInAddress } from '#components/page/place'
import { redraw, show } from '#components/screens'
import { openTab } from '#components/page/tab-files'
import { checkAccuracyTestCompliance, getSupervisionStatus } from '#chatluong/people/core/people'
import { whenCalled } from '#chatluong/frame/when-called'
import { later, publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import {
  assessments,
  computeProfileStatus,
  loadAll,
  loadCompetenceRequirements,
  profiles,
  requirements,
  trainings,
} from './people-books'

/** The table of assignments draws itself into `staffPane`. */
const tabs = {
  list: { label: '📋 Danh sách & Hồ sơ', file: () => import('./tabs/list') },
  assignment: { label: '👥 Phân Công', file: undefined },
  training: { label: '🎓 Đào Tạo', file: () => import('./tabs/training') },
  assessment: { label: '⭐ Đánh Giá Năng Lực', file: () => import('./tabs/assessment') },
  competence: { label: '📑 Yêu Cầu Năng Lực (PL4)', file: () => import('./tabs/competence') },
  supervision: { label: '🔍 Giám Sát NV Mới', file: () => import('./tabs/supervision') },
}
type PeopleTab = keyof typeof tabs
const keys = Object.keys(tabs) as PeopleTab[]

const host = 'adminSubTab1'
/** Asked at each drawing: where it stands, the browser would have to lay the page out for. */
const isInFront = (element: HTMLElement | null) => !!element && !element.closest('[hidden]')
let chosen: PeopleTab =
  partInAddress({
    of: 'kythuat',
    name: 'ns',
    keys,
    read: () => (isInFront(document.getElementById(host)) ? chosen : undefined), // one of the tab's parts
    open: showTab,
  }) ?? 'list'

const view = () =>
  html`<div id="qlclHrNav" class="mb-3">
      ${tabBar(
        keys.map((key) => ({ key, label: tabs[key].label })),
        chosen,
        (key) => void showTab(key as PeopleTab),
        'Nhân sự & năng lực',
      )}
    </div>
    ${keys.map((key) =>
      tabs[key].file
        ? html`<section id="qlclHr_${key}" ?hidden=${key !== chosen}></section>`
        : html`<section ?hidden=${key !== chosen}><div id="staffPane"></div></section>`,
    )}`

async function showTab(key: PeopleTab) {
  chosen = key
  show(host, view)
  redraw()
  const { file } = tabs[key]
  if (file) await openTab(file, `qlclHr_${key}`)
}

/** The screen, with the tab that was shown last. */
function init() {
  if (document.getElementById(host)) return showTab(chosen)
}

/** The person whose profile is open, for other modules of the page. */
export const openProfileIs = (userId: string | null) => publish({ _qlclCurProfileId: userId })

const operations = {
  init,
  loadAll,
  showTab,
  loadCompetenceRequirements,
  computeProfileStatus,
  getSupervisionStatus,
  checkAccuracyTestCompliance,
  openProfile: async (userId: string) => (await import('./people-profile')).openProfile(userId),
  /** The live lists. */
  _state: () => ({
    profiles: profiles.rows,
    competenceReqs: requirements.rows,
    trainingRecords: trainings.rows,
    assessments: assessments.rows,
  }),
}

/** Forms on paper and as workbooks; who asks for one is told when there is no record yet. */
interface Forms {
  printPL1: (userId: string) => unknown
  printAllProfile: (userId: string) => unknown
  printPL4: () => unknown
  printPL5: (userId: string, year: number | string) => unknown
  exportPL1Excel: (userId: string) => Promise<void>
  exportPL4Excel: () => Promise<void>
  exportPL5Excel: (userId: string, year: number | string) => Promise<void>
}
const forms = {
  ...later(() => import('./people-print'), 'printPL1', 'printAllProfile', 'printPL4', 'printPL5'),
  ...later(() => import('./people-workbooks'), 'exportPL1Excel', 'exportPL4Excel', 'exportPL5Excel'),
}

/** A tab that has more operations adds them: `offerPeople({ openTraining })`, declared in the interface `People`. */
type Operations = typeof operations
export interface People extends Operations, Forms {}
export const QlclHR = { ...operations, ...forms } as People
export const offerPeople = (more: Partial<People>) => void Object.assign(QlclHR, more)

const screen = (...part: [load: () => Promise<unknown>, ...names: (keyof People)[]]) =>
  offerPeople(whenCalled(() => QlclHR, ...part))
screen(() => import('./tabs/training'), 'openTraining', 'deleteTraining')
screen(() => import('./tabs/assessment'), 'openAssessment')
screen(() => import('./tabs/competence'), 'openCompetenceReq')

onChanged('profiles', loadAll)

publish({ QlclHR })
openProfileIs(null)
