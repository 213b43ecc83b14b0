// Processing partners: their records, the plots of the gardens that supply them, legal documents, and the screening.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { openDialog, showConfirm } from '#components/dialog'
import { empty, redraw, typed } from '#components/screens'
import { showToast } from '#components/toast'
import { unlessTyped } from '#components/fields/unless-typed'
import { EudrAccess } from '#eudr/access'
import { me } from '#utils/me'
import { plotsIn } from './core/partner-plots'
import { EudrToll, type Partner } from './toll'
import { openPlotEditor, replacePlots } from './partner-plot-editor'
import { trySave } from './toll-parts'
import type { MaterialSource } from '#records/material-sources'
import { type LegalDoc, TOLL_PARTNERS } from '#records/toll'
import { attachFile, chooseFiles } from '#utils/offline/attachments'
import { showDayTime } from '#utils/dates'
import { arrayRemove, arrayUnion, db, doc, serverTimestamp, updateDoc } from '#utils/db'
import { safeUrl } from '#utils/html'
import { modules } from '#utils/modules'
import { showNumber } from '#utils/numbers'

/**
 * Lists the processing partners as cards and handles their records, plot uploads, legal papers and
 * forest screening. open() has EudrToll read the partners and fills the sources kept here, and
 * view() draws from what was read. The buttons of a card write through EudrToll or straight to the
 * database, and the card follows after a reload or redraw. Plot work is open to whoever may write,
 * while correcting or deleting a record and changing its papers need keepsRecords. openModal
 * shares the sources and refers to them by their place in the list.
 */
let sources: readonly MaterialSource[] = []

/** Partners look after their plots; the rest of their record belongs to the company. */
const ofCompany = () => me.writes && !modules.eudrIsPartner
/**
 * Stricter than ofCompany: somebody of the company who may write but isn't entrusted can add a
 * partner, yet not correct or delete one.
 */
const keepsRecords = () => ofCompany() && EudrAccess.isEntrusted()

/**
 * Tells an empty list from one not read yet, so view() doesn't claim there are no partners while
 * open() is still loading.
 */
let isRead = false

export async function open() {
  // The two reads don't depend on each other and run together. Where eudrIsPartner is set, the
  // sources are not read and the list stays as it is.
  const [partners] = await Promise.all([
    EudrToll.load(),
    modules.eudrIsPartner ? [] : EudrToll._loadMatSources().then((found) => (sources = found)),
  ])
  // Set before the screening results are read, so an empty list needn't wait for them.
  isRead = true
  await Promise.all(partners.map(({ id }) => EudrToll.loadWhisp(id)))
}

function screening(id: string) {
  // A running check hides the last result. With red 2 and total 40 the card reads 2 lô ĐỎ/40; with
  // red 0 it reads 40 lô OK.
  const { running, summary } = EudrToll.screeningOf(id)
  if (running) return html`<b class="text-info">⏳ Đang kiểm Whisp… (~1–5 phút)</b>`
  if (!summary) return html`<span class="text-secondary">🛰️ chưa kiểm Whisp</span>`
  const { red, total, checkedAt } = summary
  return html`${
    red
      ? html`<b class="text-danger">🛰️ ${red} lô ĐỎ/${total}</b>`
      : html`<span class="text-success">🛰️ ${total} lô OK</span>`
  }
  ${checkedAt ? html`<span class="text-secondary">· đã kiểm ${showDayTime(checkedAt)}</span>` : nothing}`
}

/**
 * A label without letters, such as ✏️, tells a screen reader little, so the hint becomes its
 * aria-label. A label with letters, such as 📝 Lô, keeps its own text as its name.
 */
const button = (label: string, hint: string, run: () => unknown, disabled = false) =>
  html`<button
    type="button"
    class="btn btn-sm btn-outline-secondary"
    title=${hint}
    aria-label=${/^\P{L}+$/u.test(label) ? hint : nothing}
    ?disabled=${disabled}
    @click=${run}
  >
    ${label}
  </button>`

function buttons(partner: Partner) {
  const { id, plotCount = 0, legalDocs = [] } = partner
  const checking = EudrToll.screeningOf(id).running
  // Each entry is a button or false, and the map at the end turns false into nothing, as lit-html
  // would write it out as text. Without plots there is nothing to edit or screen, so those two
  // buttons wait for a plotCount above 0.
  return [
    me.writes && button('📤 GeoJSON', 'Nạp lô vườn của đối tác từ tệp GeoJSON', () => uploadGeojson(id)),
    keepsRecords() && button('📎 Giấy tờ', 'Tải giấy tờ pháp lý (PDF/ảnh)', () => uploadLegalDoc(id)),
    me.writes && plotCount > 0 && button('📝 Lô', 'Sửa mã/tên/năm trồng lô', () => openPlotEditor(id)),
    me.writes &&
      plotCount > 0 &&
      button(
        checking ? '⏳ Đang kiểm…' : '🛰️ Whisp',
        'Kiểm vùng mất rừng (Whisp/FAO) — sàng lọc lô đỏ',
        () => EudrToll.runWhisp(id),
        checking,
      ),
    legalDocs.length > 0 && button('👁️', 'Xem giấy tờ', () => viewDocs(id)),
    keepsRecords() && button('✏️', 'Sửa', () => openModal(id)),
    keepsRecords() && button('🗑️', 'Xóa', () => remove(partner)),
  ].map((one) => one || nothing)
}

function card(partner: Partner) {
  const { id, name, code, country, eori, plotCount, defaultPlantYear, deforestationFree, legalDocs = [] } = partner
  return html`<div class="card">
    <div class="card-body k-bar align-items-center">
      <div style="flex:1 1 20rem">
        <div><b>${name}</b>${code ? ` · ${code}` : ''}</div>
        <div class="text-secondary">
          ${country}${eori ? ` · EORI ${eori}` : ''} · 🌳 <b>${showNumber(plotCount ?? 0)}</b> lô${
            defaultPlantYear ? ` · trồng ~${defaultPlantYear}` : ''
          }
        </div>
        <div>
          ${
            deforestationFree
              ? html`<span class="text-success">✅ Không phá rừng</span>`
              : html`<span class="text-danger">⚠ chưa cam kết phá rừng</span>`
          }
          ·
          ${
            legalDocs.length
              ? html`<span class="text-success">📎 ${legalDocs.length} giấy tờ</span>`
              : html`<span class="text-danger">⚠ chưa có giấy tờ pháp lý</span>`
          }
          · ${screening(id)}
        </div>
      </div>
      <div class="d-flex flex-wrap gap-1">${buttons(partner)}</div>
    </div>
  </div>`
}

export function view() {
  // Deleting a partner here only stamps deletedAt on the record, so such partners have to be left
  // out of the list.
  const partners = EudrToll.getPartners().filter(({ deletedAt }) => !deletedAt)
  return html`${
      ofCompany()
        ? html`<div class="k-bar">
            ${
              keepsRecords()
                ? nothing
                : html`<span class="text-secondary"
                    >Sửa, xóa hồ sơ đối tác, gắn nguồn nguyên liệu: nhờ quản trị viên hoặc người được giao quyền truy
                    xuất.</span
                  >`
            }
            <button type="button" class="btn btn-primary k-push" @click=${() => openModal()}>+ Thêm đối tác</button>
          </div>`
        : nothing
    }
    <div id="tollPartnerList" class="d-grid gap-2">
      ${
        partners.length
          ? repeat(partners, ({ id }) => id, card)
          : isRead
            ? empty('Chưa có đối tác gia công. Bấm "+ Thêm đối tác".', nothing, '🤝')
            : nothing
      }
    </div>`
}

// ---- the partner's record

const texts = [
  ['name', 'tollName', 'Tên đối tác'],
  ['code', 'tollCode', 'Mã hiển thị'],
  ['plotPrefix', 'tollPlotPrefix', 'Tiền tố mã lô'],
  ['eori', 'tollEori', 'Mã EORI'],
  ['address', 'tollAddress', 'Địa chỉ'],
  ['country', 'tollCountry', 'Nước'],
  ['defaultPlantYear', 'tollPlantYear', 'Năm trồng mặc định'],
  ['upstreamDds', 'tollUpstreamDds', 'Số DDS đầu nguồn'],
  ['note', 'tollNote', 'Ghi chú'],
] as const

const roles = [
  { value: 'dorvan', label: 'Công ty lập tờ khai' },
  { value: 'partner', label: 'Đối tác lập tờ khai' },
]

/** A linked source that is not in the list, or could not be read: the link stays. */
const LINKED = 'linked'

/** Its place in the list: two sources may share an id. */
function sourceOf({ materialSuffix, materialSourceId }: Partial<Partner>): string {
  // The suffix decides when there is one, and the id serves partners without it. A suffix found at
  // place 2 gives '2'; a link that finds nothing gives LINKED, and no link at all gives '', the
  // empty choice.
  const at = materialSuffix
    ? sources.findIndex(({ suffix = '' }) => suffix === materialSuffix)
    : materialSourceId
      ? sources.findIndex(({ id }) => id === materialSourceId)
      : -1
  if (at < 0) return materialSuffix || materialSourceId ? LINKED : ''
  return String(at)
}

const sourceLabel = (name = '', suffix = '') => (suffix ? `${name} (${suffix})` : name)

/** Without an id for a new partner. */
export async function openModal(id?: string) {
  // The list may still be empty when the form opens, and sourceOf needs it to find the place of
  // the link.
  if (!sources.length) sources = await EudrToll._loadMatSources()
  const partner: Partial<Partner> = (id && EudrToll.getById(id)) || {}
  const linked = sourceOf(partner)
  // What the form displays at opening, with the defaults that save() uses. It goes to savePartner
  // beside the new values, so a missing field and one left blank look alike.
  const shown: Record<string, unknown> = {
    ...Object.fromEntries(texts.map(([name]) => [name, String(partner[name] ?? '').trim()])),
    ddsRole: partner.ddsRole || 'dorvan',
    deforestationFree: !!partner.deforestationFree,
  }

  async function save() {
    const fields = Object.fromEntries(texts.map(([name, field]) => [name, typed(field)]))
    if (!fields.name) {
      showToast('Nhập tên đối tác', 'error')
      return false
    }
    const chosen = typed('tollMatSource')
    // Number('') is 0, which would pick the first source for the empty choice; || NaN makes it
    // find none. '0' is a non-empty string and still gives the first source. Without a source the
    // link below is three empty strings, which clears it.
    const source = sources[Number(chosen || NaN)]
    const link = {
      materialSuffix: source?.suffix ?? '',
      materialSourceId: source?.id ?? '',
      materialSourceName: source?.name ?? '',
    }
    const next = {
      ...fields,
      ddsRole: typed('tollDdsRole') || 'dorvan',
      deforestationFree: (document.getElementById('tollDefoFree') as HTMLInputElement).checked,
    }
    // Leads from a record field to the id of its input, name to tollName for example; a field
    // outside texts gives undefined.
    const idOf = (name: string) => texts.find(([field]) => field === name)?.[1]
    const form = { shown: { ...partner, ...shown }, idOf }
    // The link is written only if another choice was made. Spreading false adds nothing, so an
    // untouched link is left out of the save, also one whose source isn't in the list.
    await EudrToll.savePartner({ ...next, ...(chosen !== linked && link) }, id, form)
    showToast('Đã lưu đối tác gia công', 'success')
    return true
  }

  openDialog({
    id: 'tollModal',
    title: id ? 'Sửa Đối Tác Gia Công' : 'Thêm Đối Tác Gia Công',
    size: 'lg',
    // The extra LINKED entry shows the stored name of a source the list lacks; without it the
    // select would have no option for that link.
    body: () =>
      html`<div class="row g-3">
        ${texts.map(
          ([name, field, label]) =>
            html`<div class=${name === 'note' || name === 'address' ? 'col-12' : 'col-md-6'}>
              <label class=${name === 'name' ? 'form-label k-req' : 'form-label'} for=${field}>${label}</label>
              <input class="form-control" id=${field} autocomplete="off" .value=${unlessTyped(partner[name] ?? '')} />
            </div>`,
        )}
        <div class="col-md-6">
          <label class="form-label" for="tollDdsRole">Tờ khai DDS</label>
          <select class="form-select" id="tollDdsRole" .value=${unlessTyped(partner.ddsRole || 'dorvan')}>
            ${choices(roles)}
          </select>
        </div>
        <div class="col-md-6">
          <label class="form-label" for="tollMatSource">Nguồn nguyên liệu của phòng kiểm nghiệm</label>
          <select
            class="form-select"
            id="tollMatSource"
            .value=${unlessTyped(linked)}
            ?disabled=${!EudrAccess.isEntrusted()}
          >
            ${choices(
              [
                ...sources.map(({ name, suffix }, at) => ({ value: String(at), label: sourceLabel(name, suffix) })),
                ...(linked === LINKED
                  ? [{ value: LINKED, label: sourceLabel(partner.materialSourceName, partner.materialSuffix) }]
                  : []),
              ],
              undefined,
              '— Chọn nguồn —',
            )}
          </select>
        </div>
        <label class="form-check col-12 ms-2">
          <input
            class="form-check-input"
            type="checkbox"
            id="tollDefoFree"
            .checked=${unlessTyped(!!partner.deforestationFree)}
          />
          Đối tác cam kết nguồn mủ không phá rừng
        </label>
      </div>`,
    save: { label: 'Lưu đối tác', run: () => trySave(save) },
  })
}

async function remove({ id, name }: Partner) {
  const question = `Xóa đối tác "${name}"? Đối tác không còn trong danh sách; phiếu nhập và truy xuất cũ vẫn giữ nguyên.`
  if (!(await showConfirm(question))) return
  await trySave(async () => {
    // The record is marked, not deleted, and the time is set by the server when the write arrives.
    await EudrToll.savePartner({ deletedAt: serverTimestamp() as never }, id)
    showToast('Đã xóa đối tác', 'success')
    redraw()
  }, 'Lỗi xóa')
}

// ---- plots and documents

async function uploadGeojson(id: string) {
  const [file] = await chooseFiles('.geojson,.json,application/geo+json')
  if (!file) return
  showToast('Đang đọc GeoJSON...', 'info')
  await trySave(async () => {
    const parsed = JSON.parse(await file.text()) as { type?: string; features?: never[] } | null
    // A collection gives its features, a lone Feature is wrapped in a list, and JSON of another
    // shape, such as a bare Polygon or null, gives an empty list and so ends in the error below.
    const { plots, others } = plotsIn(parsed?.features ?? (parsed?.type === 'Feature' ? [parsed as never] : []))
    // Stays empty when no shape was passed over. Otherwise it explains why no plot was found, or
    // closes the success message with what was skipped.
    const left = others ? `${others} hình không phải vùng khép kín (điểm, đường…)` : ''
    if (!plots.length) throw new Error(left ? `File chỉ có ${left}` : 'File không có features GeoJSON')
    // A refused question ends the upload here, without a message and before anything is stored.
    if (!(await replacePlots(id, plots))) return
    showToast(`Đã nạp ${plots.length} lô cho đối tác${left && `, bỏ ${left}`}`, left ? 'warning' : 'success')
    redraw()
  }, 'Lỗi GeoJSON')
}

async function uploadLegalDoc(id: string) {
  const [file] = await chooseFiles()
  if (!file) return
  showToast('Đang tải giấy tờ lên...', 'info')
  await trySave(async () => {
    // The file goes up first: if that fails, the record gets no entry for it.
    const { ten: name, url } = await attachFile(`eudrTollDocs/${id}`, file)
    // arrayUnion adds to the stored list, not to the copy read earlier, so papers added by others
    // meanwhile are kept. An entry equal in name and url isn't added twice.
    await updateDoc(doc(db, TOLL_PARTNERS, id), { legalDocs: arrayUnion({ name, url } satisfies LegalDoc) })
    await EudrToll.load()
    showToast(`Đã tải giấy tờ: ${name}`, 'success')
    redraw()
  }, 'Lỗi tải giấy tờ')
}

function viewDocs(id: string) {
  openDialog({
    id: 'tollDocsPopup',
    title: `📎 Giấy tờ pháp lý — ${EudrToll.nameOf(id)}`,
    leaveOutside: true,
    // The papers are looked up at each drawing, so the list follows a reload. The dialog closes
    // only when removeDoc yields a true value.
    body: (dialog) =>
      html`<ul class="list-group">
        ${(EudrToll.getById(id)?.legalDocs ?? []).map(
          (legal, at) =>
            html`<li class="list-group-item d-flex align-items-center">
              <a class="flex-fill text-break" href=${safeUrl(legal.url)} target="_blank" rel="noopener">
                📄 ${legal.name || `Giấy tờ ${at + 1}`}
              </a>
              ${
                keepsRecords()
                  ? html`<button
                      type="button"
                      class="btn btn-link"
                      aria-label="Xóa giấy tờ"
                      @click=${async () => {
                        if (await removeDoc(id, legal)) dialog.close()
                      }}
                    >
                      🗑️
                    </button>`
                  : nothing
              }
            </li>`,
        )}
      </ul>`,
  })
}

/** The entry itself goes, not its place in a list that others may have changed. The file stays in the store. */
const removeDoc = (id: string, legal: LegalDoc) =>
  trySave(async () => {
    // arrayRemove takes out entries equal in each field, so legal must be passed as it was read;
    // with a changed name or url it would match nothing.
    await updateDoc(doc(db, TOLL_PARTNERS, id), { legalDocs: arrayRemove(legal) })
    // The papers on the cards come from EudrToll, so it has to load again before the redraw.
    await EudrToll.load()
    showToast('Đã xóa giấy tờ', 'success')
    redraw()
    return true
  }, 'Lỗi')
