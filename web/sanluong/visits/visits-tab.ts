// `SlGiamSat`: who went through the lot and what they found, and the form of a new visit.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { busyButton } from '#components/busy-button'
import { askOnce, showAlert, showConfirm } from '#components/dialog'
import { whenSent } from '#utils/network'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { lbOpen } from '#components/pictures/lightbox'
import { keptForm, takenBackNote } from '#components/forms/field-form'
import { redraw } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import { LOT_VISIT_FIELDS, type LotVisit } from '#records/lot-visits'
import { type DossierContext, type DossierRecord, SanluongDossier } from '#sanluong/dossier'
import { leaveOutPhoto, takenPhotos } from '#sanluong/evidence-form'
import { type Draft, draftField, isTyped } from '#sanluong/dossier/draft'
import { isWaiting, type Picture } from '#utils/offline/outbox'
import { hadLotUntil } from '#sanluong/lots/former-places'
import { SanluongMonitoring, storeVisit, type Visit } from './visits'
import { uploadOnce } from '#utils/offline/attachments'
import { showDay } from '#utils/dates'
import { faultOf } from '#utils/documents/declared'
import { safeUrl } from '#utils/html'
import { askBeforeLeaving } from '#utils/page/leaving'
import { publish } from '#utils/modules'

/**
 * What the tab holds for one lot. The handlers change this object in place and then call
 * `redraw()`; `open`, `forget` and a form that comes back put another object in its place, so take
 * it from `stateOf` anew instead of holding on to it between draws.
 */
interface State {
  mode: 'view' | 'new'
  draft: Draft
  /**
   * Keys `k` of `SanluongMonitoring.topics()`.
   */
  topics: Set<string>
  /** Addresses of what was uploaded, and photos that wait with the visit. */
  photos: string[]
  /**
   * A photo moves from here to `photos` once its upload gives an address, so it is in one of the
   * two lists, not in both.
   */
  unsent: Picture[]
  /**
   * While true, further files are not taken and the save button is disabled, so that no visit is
   * saved halfway through its photos.
   */
  uploading: boolean
  gps: LotVisit['gps']
  /** What the device says about its place. */
  place: unknown
  /** When it was begun, where it came back with the page. */
  since: string
}
/**
 * Builds new arrays and a new set at each call: they are changed in place, and a shared constant
 * would carry one lot's photos and topics over to the next.
 */
const fresh = (): State => ({
  mode: 'view',
  draft: {},
  topics: new Set(),
  photos: [],
  unsent: [],
  uploading: false,
  gps: null,
  place: '',
  since: '',
})
/** By lot key: a visit that somebody is writing is still there when they come back to the lot. */
const states = new Map<string, State>()
// Looks through the states of all lots, since a form left open at another lot is still in the map
// though it is not on the screen.
askBeforeLeaving(() => [...states.values()].some(({ mode, draft }) => mode !== 'view' && isTyped(draft)))
const stateOf = (key: string) => {
  if (!states.has(key)) states.set(key, fresh())
  return states.get(key)!
}
/** Something that would be lost. */
const isBegun = ({ mode, draft, topics, photos, unsent }: State) =>
  mode === 'new' && !!(draft.gs_noiDung || draft.gs_deXuat || topics.size || photos.length || unsent.length)

/**
 * What is worth keeping when the page is lost. `uploading` and `place` belong to the running page,
 * and `mode` is set again by `restore`.
 */
type Kept = Pick<State, 'draft' | 'topics' | 'photos' | 'unsent' | 'gps'>
/**
 * One per lot key for as long as the page lives, so that an earlier form is taken back once and
 * not at each opening of the lot.
 */
const keptForms = new Map<string, ReturnType<typeof keptForm<Kept>>>()
/** Android drops the page while the camera is open. */
function keptOf(key: string) {
  const known = keptForms.get(key)
  if (known) return known
  const form = keptForm<Kept>({
    name: `dilo/${key}`,
    // Asks `stateOf` at each call, because the state's object may have been replaced since the
    // form was set up.
    read() {
      const { draft, topics, photos, unsent, gps } = stateOf(key)
      return { draft: { ...draft }, topics, photos, unsent, gps }
    },
    // Laid over `fresh()`, so that `uploading` is false and `place` empty again; mode "new" makes
    // the form show instead of the list.
    restore: (state) => states.set(key, { ...fresh(), ...state, mode: 'new' }),
  })
  keptForms.set(key, form)
  // Runs beside the first drawing of the tab: the list may be seen for a moment before the form
  // comes back. The test tells `takeBack` whether the person has begun something in the meantime.
  void form
    .takeBack(() => isBegun(stateOf(key)))
    .then((since) => {
      if (!since) return
      // Looked up again here, because `restore` has put a new object into the map.
      stateOf(key).since = since
      redraw()
    })
  return form
}
/**
 * The open lot with its state, or nothing when the dossier shows no lot. Handlers take it once,
 * before their first `await`, so that a late answer goes to the lot where it was asked for, even
 * if another one is open by then.
 */
const current = () => {
  const lot = SanluongDossier.record()
  return lot && { lot, state: stateOf(lot.key) }
}
/**
 * Both have to go: with the kept copy left behind, a visit already saved or cancelled would come
 * back as a form the next time the page is loaded.
 */
function forget(key: string) {
  states.delete(key)
  keptOf(key).drop()
}
/**
 * More than a `redraw()`: the visits are read in `render`, and the function it returns draws just
 * what was read then.
 */
const again = () => SanluongDossier.openTab('giamsat')
const failed = (what: string, error: unknown) => showAlert(what + reasonOf(error))

/**
 * Takes the photos one after the other: each is added to `unsent`, then sent, and on success moved
 * to `photos`. What stays in `unsent` is handed over by `save` together with the visit.
 */
async function upload(lot: DossierRecord, state: State, files: readonly File[]) {
  if (state.uploading) return
  state.uploading = true
  redraw()
  for (const file of files) {
    // Photos from the camera may be nowhere else: it is kept before it is sent, and waits with the visit if that fails.
    const photo = await SanluongMonitoring.waitingPhoto(lot.code, file)
    state.unsent.push(photo)
    // Shows the photo and also keeps the form, since drawing a begun form calls `keepSoon`.
    redraw()
    /** False: somebody has left it out meanwhile. */
    const isTaken = () => {
      // Searched for only now, as the list may have become shorter during the upload and an
      // earlier position would hit another photo.
      const at = state.unsent.indexOf(photo)
      if (at >= 0) state.unsent.splice(at, 1)
      return at >= 0
    }
    try {
      const address = await uploadOnce(photo.path, photo.picture)
      // For a photo left out during its upload the address is dropped, so it does not return to
      // the form.
      if (isTaken()) state.photos.push(address)
    } catch (error) {
      // A refusal for lack of rights would not change by waiting, so the photo is taken out and
      // the person told. After other errors it stays in `unsent` without a message. The code is
      // compared first because `isTaken()` removes the photo.
      if ((error as { code?: string }).code === 'storage/unauthorized' && isTaken())
        await failed('Không tải được ảnh: ', error)
    }
    redraw()
  }
  state.uploading = false
  redraw()
}

export const SlGiamSat = {
  // Begins an empty form in place of whatever state the lot had. `below` passes the last allowed
  // day for someone who had the lot before; otherwise it is today.
  open(day = SanluongMonitoring.today()) {
    const now = current()
    if (!now) return
    const draft = { gs_ngay: day, gs_ketLuan: 'dat' }
    states.set(now.lot.key, { ...fresh(), mode: 'new', draft })
    redraw()
  },
  // Drops what was typed and the kept copy without a question, and the list shows again.
  cancel() {
    const now = current()
    if (now) forget(now.lot.key)
    redraw()
  },
  pick(topic: string) {
    const topics = current()?.state.topics
    // `delete` returns false when the topic was not in the set, and then it is added: the first
    // press on "sauben" marks it, the second takes it out.
    if (topics && !topics.delete(topic)) topics.add(topic)
    redraw()
  },
  // Answers within about nine seconds: `currentGps` gives null when the device refuses or stays
  // silent for that long.
  async gps() {
    const now = current()
    if (!now) return
    const { state } = now
    state.place = 'đang định vị…'
    redraw()
    const found = await SanluongMonitoring.currentGps(9000)
    // A failed second try keeps the coordinates found before; just the message changes.
    state.gps = found ?? state.gps
    state.place = found
      ? `📍 ${found.lat}, ${found.lng} (±${found.acc}m)`
      : html`<span class="text-warning-emphasis">không lấy được toạ độ — kiểm tra quyền vị trí của trình duyệt</span>`
    redraw()
  },
  async photo(field: HTMLInputElement) {
    const now = current()
    // Copied into an array first, because emptying the field takes its files away.
    const files = [...(field.files ?? [])]
    field.value = '' // the same file can be chosen again
    if (now && files.length) await upload(now.lot, now.state, files)
  },
  // An unlikely day is asked about here and may be confirmed; a day that is plainly wrong, or an
  // empty finding, makes `storeVisit` throw. The form is forgotten only after storing has
  // succeeded.
  async save() {
    const now = current()
    if (!now) return
    const { lot, state } = now
    const { draft, topics, photos, gps } = state
    const doubt = faultOf(LOT_VISIT_FIELDS, 'ngay', draft.gs_ngay)
    if (doubt?.unlikely && !(await askOnce([doubt.text], state))) return
    let sent
    try {
      const entries = {
        ngay: draft.gs_ngay,
        ketLuan: draft.gs_ketLuan,
        noiDung: draft.gs_noiDung,
        deXuat: draft.gs_deXuat,
      }
      ;({ sent } = await storeVisit({ ...entries, loCode: lot.code, topics: [...topics], photos, gps }, state.unsent))
    } catch (error) {
      // Leaves the state untouched, so the person can correct the entry and save again.
      return failed('Không lưu được:\n\n', error)
    }
    // Also when the visit is still waiting: from here on the outbox holds it with its photos, and
    // a form left open would invite a second one.
    forget(lot.key)
    if (sent) showToast('Đã ghi biên bản đi lô', 'success')
    else showToast(`Chưa gửi được: biên bản được lưu trên máy và sẽ tự gửi ${whenSent()}.`, 'warning')
    again()
  },
  async del(id: string) {
    const lot = SanluongDossier.record()
    if (!lot || !(await showConfirm('Xoá biên bản đi lô này?'))) return
    try {
      // With the code, `remove` also forgets the visits kept for this lot; otherwise `again()`
      // could still show the deleted one.
      await SanluongMonitoring.remove(id, lot.code)
    } catch (error) {
      return failed('Không xoá được: ', error)
    }
    again()
  },
}

// ---- the tab

export async function render(lot: DossierRecord, { canEditLo, isAdmin }: Partial<DossierContext>) {
  // In a garden without a network a visit is written all the same.
  const visits = await SanluongMonitoring.load(lot.code).catch((error: unknown) => {
    console.warn('[giamsat]', error)
    return undefined
  })
  // `load` already joins the waiting visits to those of the server, so they are read separately
  // only when it has failed and `visits` is undefined. An empty list means something else: no
  // visit yet.
  const waiting = visits ? [] : await SanluongMonitoring.waiting(lot.code)
  const isOwn = canEditLo?.(lot) ?? true
  // Whoever had the lot before still writes down what he saw then.
  const until =
    !isOwn && me.writes
      ? await hadLotUntil({ idvc_danhmuc_lo: lot.code, ...lot.lo }, ({ idphongban: doiId, idbophan: toId }) =>
          canEditLo!({ doiId, toId }),
        )
      : ''
  const mayWrite = isOwn || !!until
  const kept = keptOf(lot.key)
  // Called at each redraw. Visits and rights stay as they were at opening, while the state is
  // looked up each time because it may have been replaced.
  return () => {
    const state = stateOf(lot.key)
    // Topics and photos are kept by this line alone, as their handlers do nothing but redraw.
    if (isBegun(state)) kept.keepSoon()
    return state.mode === 'new' && mayWrite
      ? form(lot, state, until)
      : [visits ? earlier(visits, !!isAdmin?.()) : [unread, cards(waiting)], below(mayWrite, until)]
  }
}

const unread = html`<p class="alert alert-warning">
  ⚠ Chưa tải được các lần đi lô trước.
  <button type="button" class="btn btn-link px-0 py-md-0" data-again data-act="tab" data-tab="giamsat">
    ↻ Thử lại
  </button>
</p>`

const cards = (visits: readonly Visit[], isAdmin = false) =>
  html`<div class="d-grid gap-2 mb-3">${visits.map((visit) => card(visit, isAdmin))}</div>`

/**
 * Relies on the order from `load`, newest first, for the latest day. With five visits, one of them
 * "nhacnho", it shows 5 and one reminder, and leaves out violations because their count is 0.
 */
function earlier(visits: readonly Visit[], isAdmin: boolean) {
  const count = (result: string) => visits.filter(({ ketLuan }) => ketLuan === result).length
  const [reminders, violations] = [count('nhacnho'), count('viham')]
  return html`${
    visits.length
      ? html`<p>
          Số lần đi lô <b>${visits.length}</b> · Gần nhất <b>${showDay(visits[0]!.ngay)}</b>${
            reminders ? html` · <span class="text-warning-emphasis">Nhắc nhở <b>${reminders}</b></span>` : nothing
          }${violations ? html` · <span class="text-danger">Vi phạm <b>${violations}</b></span>` : nothing}
        </p>`
      : html`<p>Lô này <b>chưa có lần giám sát nào được ghi nhận</b>.</p>`
  }
  ${cards(visits, isAdmin)}`
}

function below(mayWrite: boolean, until: string) {
  // An empty `until` becomes undefined so that the default of `open` applies; an empty string
  // would be taken as the day.
  if (mayWrite)
    return html`${
      until
        ? html`<p class="text-secondary">
            Lô đã giao cho đội/điểm tiếp nhận khác ngày ${showDay(until)}: bạn còn ghi được những lần đi lô đến ngày đó.
          </p>`
        : nothing
    }${button('＋ Ghi biên bản đi lô', () => SlGiamSat.open(until || undefined), { look: 'btn btn-primary' })}`
  return me.writes
    ? html`<p class="text-secondary">🔒 Bạn không được giao đội/điểm tiếp nhận của lô này nên chỉ xem được.</p>`
    : nothing
}

const thumbnails = (photos: readonly string[]) =>
  photos.map(
    (url, at) =>
      html`<button type="button" class="btn p-0" aria-label="Xem ảnh ${at + 1}" @click=${() => lbOpen(safeUrl(url))}>
        <img class="sld-photo" src=${safeUrl(url)} alt="" loading="lazy" />
      </button>`,
  )

function card(visit: Visit, isAdmin: boolean) {
  const { ngay, topics, noiDung, ketLuan, deXuat, gps, photos, createdByName } = visit
  const result = SanluongMonitoring.resultOf(ketLuan)
  // A waiting visit has no delete button, since `remove` deletes the document on the server and
  // this one is not there yet. Otherwise its creator or an administrator may delete it.
  const mayDelete = me.writes && !isWaiting(visit.id) && SanluongMonitoring.canModify(visit, isAdmin)
  return html`<article class="sld-card" style="border-left-color:${result.c}">
    <div class="k-bar align-items-center">
      <b style="color:${result.c}">${result.i} ${result.n}</b><span>📅 ${showDay(ngay)}</span>
      ${topics.map((key) => {
        const { i, n } = SanluongMonitoring.topicOf(key)
        return html`<span class="badge text-bg-light">${i} ${n}</span>`
      })}
    </div>
    <div class="k-lines">${noiDung}</div>
    ${deXuat ? html`<div class="k-lines text-warning-emphasis">→ ${deXuat}</div>` : nothing}
    ${photos.length ? html`<div class="d-flex flex-wrap gap-2">${thumbnails(photos)}</div>` : nothing}
    <div class="k-bar align-items-center">
      <small class="text-secondary">👤 ${createdByName}${gps ? ` · 📍 ${gps.lat}, ${gps.lng}` : ''}</small>
      ${isWaiting(visit.id) ? html`<span class="k-st warn">Chờ gửi</span>` : nothing}
      ${
        mayDelete
          ? button('🗑 Xoá', () => SlGiamSat.del(visit.id), { look: 'btn btn-link text-danger px-0 py-md-0 k-push' })
          : nothing
      }
    </div>
  </article>`
}

/**
 * The fields write straight into `draft`, and the photo list gets the state's own arrays, so
 * leaving a photo out changes what `save` reads.
 */
function form(lot: DossierRecord, state: State, until: string) {
  const { draft, topics, photos, unsent, uploading, place } = state
  const quiet = 'btn btn-outline-secondary'
  // Choosing a conclusion does not redraw, so the fields have to ask for keeping themselves.
  const changed = () => keptOf(lot.key).keepSoon()
  return html`<h3 class="h5">📝 Biên bản đi lô</h3>
    ${takenBackNote(state.since)}
    <div class="row g-3">
      ${draftField(draft, { id: 'gs_ngay', label: 'Ngày kiểm tra', type: 'date', max: until || undefined, changed })}
      ${selectField(
        'gs_ketLuan',
        'Kết luận',
        Object.entries(SanluongMonitoring.results()).map(
          ([key, { i, n }]) => html`<option value=${key} ?selected=${key === draft.gs_ketLuan}>${i} ${n}</option>`,
        ),
        (value) => {
          draft.gs_ketLuan = value
          changed()
        },
        { look: 'col-6 col-md-4' },
      )}
      <div class="col-12" role="group" aria-label="Nội dung đã kiểm tra">
        <span class="form-label d-block">Nội dung đã kiểm tra</span>
        <div class="d-flex flex-wrap gap-2">
          ${SanluongMonitoring.topics().map(
            ({ k, i, n }) =>
              html`<button
                type="button"
                class=${topics.has(k) ? 'btn btn-outline-secondary active' : quiet}
                aria-pressed=${topics.has(k)}
                @click=${() => SlGiamSat.pick(k)}
              >
                ${i} ${n}
              </button>`,
          )}
        </div>
      </div>
      ${draftField(draft, { id: 'gs_noiDung', label: 'Ghi nhận tại vườn (*)', rows: 3, hint: 'Mô tả những gì thấy tại lô…', changed })}
      ${draftField(draft, { id: 'gs_deXuat', label: 'Đề xuất xử lý', rows: 2, changed })}
      <div class="col-12">
        <span class="form-label d-block">Ảnh hiện trường</span>
        <div class="k-bar align-items-center">
          ${button('📷 Thêm ảnh', () => document.getElementById('gs_file')?.click(), {
            look: quiet,
            disabled: uploading,
          })}
          <input
            type="file"
            id="gs_file"
            accept="image/*"
            capture="environment"
            multiple
            hidden
            aria-label="Ảnh hiện trường"
            @change=${({ target }: Event) => SlGiamSat.photo(target as HTMLInputElement)}
          />
          <button type="button" class=${quiet} @click=${() => SlGiamSat.gps()}>📍 Lấy toạ độ</button>
          <span id="gs_gps" role="status">${place}</span>
        </div>
        <div class="d-flex flex-wrap align-items-center gap-2 mt-2" id="gs_thumbs">
          ${takenPhotos(photos, unsent, (at) => leaveOutPhoto({ photos, pictures: unsent }, at))}
          ${uploading ? 'đang tải ảnh…' : nothing}
          ${
            unsent.length && !uploading
              ? html`<span class="k-st warn">${unsent.length} ảnh gửi cùng biên bản ${whenSent()}</span>`
              : nothing
          }
        </div>
      </div>
    </div>
    <div class="k-bar mt-3">
      ${busyButton('💾 Lưu biên bản', () => SlGiamSat.save(), { id: 'gs_save', disabled: uploading })}
      <button type="button" class=${quiet} @click=${() => SlGiamSat.cancel()}>Hủy</button>
    </div>`
}

publish({ SlGiamSat })
