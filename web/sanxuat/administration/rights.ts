// Who may do what at the factories, person by person.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { showConfirm } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { withProgress } from '#components/page/progress'
import { failure, redraw, typed } from '#components/screens'
import { filterSelect } from '#components/fields/select-field'
import { tickMatrix } from '#components/fields/tick-matrix'
import { factories, isCentrifuge } from '#records/factories'
import type { FactoryRights, RightFlag } from '#records/factory-rights'
import { type Personnel, PERSONNEL, nameOfPerson } from '#records/personnel'
import { STAGES } from '#records/production-stages'
import { FACTORY_MANAGERS, FACTORY_SETTINGS } from '#records/shift-schedules'
import { bookLabels, presets, presetTabs, stageRights, tabKeys, tabLabels } from '#sanxuat/core/rights'
import { withoutEmptyRights, type RightsScope, withTick, withFactory } from '#sanxuat/core/rights-editing'
import { stageLabels } from '#sanxuat/core/stages'
import * as organisation from '#sanxuat/organisation'
import { SxPerm } from '#sanxuat/perm'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { thisMoment } from '#utils/dates'
import { db, doc, setDoc } from '#utils/db'
import { askBeforeLeaving } from '#utils/page/leaving'
import { notify } from '#utils/notify'
import { matchesQuery } from '#utils/text'
import { requireAdmin, isFactoryAdmin, tellFailed, mayAdminister } from './shared'

type Person = Personnel & { id: string }

const SEARCH = 'factoryPermSearch'
const MAX_SHOWN = 50

let users: Person[] = []
let state: 'loading' | 'ready' | 'failed' = 'loading'
let problem = ''
/** Rights that were changed and not saved yet, by account. */
const unsaved = new Map<string, FactoryRights>()
/** What these accounts had before the first change. */
const rightsBefore = new Map<string, FactoryRights>()
askBeforeLeaving(() => unsaved.size > 0)
const open = new Set<string>()

export async function renderFactoryPerm() {
  if (!isFactoryAdmin()) return redraw()
  state = 'loading'
  redraw()
  try {
    const [all] = await Promise.all([
      CatalogCache.list<Personnel>(db, PERSONNEL),
      SxPerm.load(true),
      organisation.loadFactoryManagers(true),
    ])
    users = all
    unsaved.clear()
    open.clear()
    state = 'ready'
  } catch (error) {
    problem = reasonOf(error)
    state = 'failed'
  }
  redraw()
}

// ---- changes

function copyOf(id: string): FactoryRights {
  const rights = unsaved.get(id) ?? SxPerm.getUser(id) ?? {}
  return { ...rights, stages: stageRights(rights) }
}
function change(id: string, rights: FactoryRights) {
  if (!unsaved.has(id)) rightsBefore.set(id, SxPerm.getUser(id) ?? {})
  unsaved.set(id, rights)
  redraw()
}

export function openPermEditor(id: string) {
  if (!open.delete(id)) open.add(id)
  redraw()
}

/** `scope`: "stage", else a tab. */
export const permToggle = (id: string, scope: string, key: string, action: RightFlag, on: boolean) =>
  change(id, withTick(copyOf(id), scope === 'stage' ? 'stages' : 'tabs', key, action, on))

export const permToggleFactory = (id: string, code: string, on: boolean) =>
  change(id, withFactory(copyOf(id), code, on))

const takePreset = (id: string, role: string) => {
  const tabs = presetTabs(role)
  if (tabs) change(id, { ...copyOf(id), role, tabs, stages: {} })
}

function settled(id: string, message: string) {
  notify(message, 'success')
  unsaved.delete(id)
  open.delete(id)
  redraw()
}

export async function savePerm(id: string) {
  if (!requireAdmin('Chỉ admin được cấp quyền')) return
  try {
    // What is ticked meanwhile would go with the copy that is saved.
    await withProgress('Đang lưu…', () => SxPerm.saveUser(id, withoutEmptyRights(copyOf(id)), rightsBefore.get(id)))
    const hasFactory = SxPerm.getUser(id)?.factories?.length || organisation.managers[id]?.length
    settled(id, 'Đã lưu phân quyền.')
    if (!hasFactory) notify('Người này chưa được tích nhà máy nào. Bấm ⚙ Cấu hình để tích.', 'warning')
  } catch (error) {
    tellFailed('Lỗi lưu phân quyền: ', error)
  }
}

export async function removePerm(id: string) {
  if (!requireAdmin('Chỉ admin được gỡ quyền')) return
  const question = 'Gỡ toàn bộ phân quyền của người dùng này? Họ sẽ trở về mặc định (theo nhà máy được gán).'
  if (!(await showConfirm(question))) return
  try {
    await withProgress('Đang gỡ…', () => SxPerm.saveUser(id, null))
    settled(id, 'Đã gỡ phân quyền.')
  } catch (error) {
    tellFailed('Lỗi gỡ quyền: ', error)
  }
}

/** One factory for an account that has no rights of its own. */
export async function toggleFactoryPerm(id: string, code: string, on: boolean) {
  if (!requireAdmin('Chỉ admin được cấp quyền nhà máy')) return
  const own = (organisation.managers[id] ?? []).filter((one) => one !== code)
  const map = { [id]: on ? [...own, code] : own }
  Object.assign(organisation.managers, map)
  const entry = { map, updatedAt: thisMoment().toISOString(), updatedBy: me.id }
  try {
    await setDoc(doc(db, FACTORY_SETTINGS, FACTORY_MANAGERS), entry, { merge: true })
  } catch (error) {
    tellFailed('Lỗi lưu phân quyền: ', error)
  }
}

// ---- the list

export const rightsBadge = (person: Person) => {
  if (SxPerm.isSuperAdminUser(person)) return html`<span class="k-st ok">★ Admin toàn quyền</span>`
  const rights = SxPerm.getUser(person.id)
  if (!rights) return html`<span class="k-st">Chưa cấu hình (mặc định theo NM)</span>`
  const seen = Object.values(rights.tabs ?? {}).filter((flags) => flags?.v).length
  return html`<span class="k-st info">NM: ${rights.factories?.join(', ') || '—'} · ${seen} tab</span>`
}

function found(): Person[] {
  const search = typed(SEARCH)
  if (search)
    return users.filter((one) => matchesQuery(search, nameOfPerson(one), one.email, one.id)).slice(0, MAX_SHOWN)
  return users.filter(
    (one) => SxPerm.getUser(one.id) || organisation.managers[one.id]?.length || SxPerm.isSuperAdminUser(one),
  )
}

const actions = SxPerm.ACT.map(([id, label]) => ({ id, label }))

const matrix = (id: string, scope: RightsScope, corner: string, keys: readonly (readonly [string, string])[]) =>
  tickMatrix({
    corner,
    columns: actions,
    rows: keys.map(([key, label]) => ({ id: key, label })),
    disabled: !mayAdminister(),
    has: (key, flag) => !!copyOf(id)[scope]?.[key]?.[flag as RightFlag],
    tick: (key, flag, on) => permToggle(id, scope === 'stages' ? 'stage' : 'tab', key, flag as RightFlag, on),
  })

const tabRows = tabKeys.map((key) => [key, tabLabels[key]] as const)
const stageRows = STAGES.map((stage) => [stage, stageLabels.other[stage] ?? stage] as const)
const bookRows = Object.entries(bookLabels)

function editor(id: string) {
  const rights = copyOf(id)
  const chosen = rights.factories ?? []
  const latex = chosen.some(isCentrifuge)
  const blocks = !chosen.every(isCentrifuge)
  return html`<div class="d-grid gap-3 py-2">
    <fieldset class="k-bar align-items-center" ?disabled=${!mayAdminister()}>
      <b>Nhà máy:</b>
      ${Object.entries(factories).map(
        ([code, { shortName }]) =>
          html`<label class="form-check m-0">
            <input
              class="form-check-input"
              type="checkbox"
              .checked=${live(chosen.includes(code))}
              @change=${({ target }: Event) => permToggleFactory(id, code, (target as HTMLInputElement).checked)}
            />
            <span class="form-check-label">${code} - ${shortName}</span>
          </label>`,
      )}
      ${filterSelect(
        '',
        'Mẫu quyền',
        choices(
          Object.entries(presets).map(([value, { label }]) => ({ value, label })),
          rights.role && rights.role in presets ? rights.role : '',
          '— Theo mẫu —',
        ),
        (value) => takePreset(id, value),
      )}
    </fieldset>
    <div class="row g-3">
      <div class="col-12 col-lg-6">${matrix(id, 'tabs', 'Mục', tabRows)}</div>
      ${blocks ? html`<div class="col-12 col-lg-6">${matrix(id, 'stages', 'Công đoạn chế biến', stageRows)}</div>` : nothing}
      ${latex ? html`<div class="col-12 col-lg-6">${matrix(id, 'stages', 'Sổ ly tâm', bookRows)}</div>` : nothing}
    </div>
    <p class="form-text m-0">
      Công đoạn hoặc sổ không tích ô nào thì theo quyền của mục. Ly Tâm Latex và Vật tư chưa từng cấu hình thì theo Chế
      biến.
    </p>
    <div class="k-bar" data-write>
      ${busyButton('💾 Lưu phân quyền', () => savePerm(id))}
      ${
        SxPerm.getUser(id)
          ? busyButton('Gỡ phân quyền', () => removePerm(id), { look: 'btn btn-outline-danger', busy: 'Đang gỡ…' })
          : nothing
      }
      ${unsaved.has(id) ? html`<span class="k-st warn">Chưa lưu</span>` : nothing}
    </div>
  </div>`
}

const line = (person: Person) => {
  const { id, email } = person
  return html`<li class="list-group-item" data-user=${id}>
    <div class="k-bar align-items-center">
      <span
        ><b>${nameOfPerson(person)}</b>${email ? html` <span class="text-secondary">(${email})</span>` : nothing}</span
      >
      ${rightsBadge(person)}
      ${
        SxPerm.isSuperAdminUser(person)
          ? nothing
          : html`<button
              type="button"
              class="btn btn-outline-secondary k-push"
              aria-expanded=${open.has(id)}
              @click=${() => openPermEditor(id)}
            >
              ⚙ Cấu hình
            </button>`
      }
    </div>
    <div id="permEd_${id}">${open.has(id) ? editor(id) : nothing}</div>
  </li>`
}

function body() {
  if (state === 'loading') return html`<div class="k-state" role="status">Đang tải người dùng…</div>`
  if (state === 'failed')
    return html`<div class="card-body">
      ${failure(`Lỗi tải người dùng: ${problem}`, '', () => void renderFactoryPerm())}
    </div>`
  const shown = found()
  if (!shown.length)
    return html`<div class="k-state">
      ${
        typed(SEARCH)
          ? 'Không tìm thấy người dùng.'
          : 'Chưa cấp quyền cho ai. Gõ tên/email để tìm người dùng và cấu hình.'
      }
    </div>`
  return html`<ul class="list-group list-group-flush">
    ${repeat(shown, ({ id }) => id, line)}
  </ul>`
}

export function rightsView() {
  if (!isFactoryAdmin())
    return html`<div class="card" id="factoryPermBody">
      <div class="k-state">🔒 Chỉ admin được xem & cấp phân quyền.</div>
    </div>`
  return html`<div class="k-bar mb-2">
      <div style="flex:1 1 16rem;max-width:28rem">
        <input
          class="form-control"
          type="search"
          id=${SEARCH}
          placeholder="Tìm theo tên, email, tài khoản…"
          aria-label="Tìm người dùng"
          @input=${redraw}
        />
      </div>
    </div>
    <div class="card" id="factoryPermBody">${body()}</div>`
}
