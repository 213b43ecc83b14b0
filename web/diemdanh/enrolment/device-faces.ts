// Which faces this device recognises: those of its unit and the own one. Faces that were taken back leave it at its next
// contact with the server.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { choiceGroup } from '#components/choices'
import { redraw } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import { FACE_FIX_EVERY, FACE_SYNC_EVERY, TAKEN_BACK_EVERY } from '#diemdanh/constants'
import { knownFaces } from '#diemdanh/faces/device-list'
import { facesArriving, deleteFaceDescriptor, getAllRegisteredFaces, saveFaceDescriptor } from '#diemdanh/faces/store'
import { isAuditor, addCard, isDiemdanhAdmin, myRecord } from '#diemdanh/page'
import { whenOnline } from '#diemdanh/network'
import { FACES, type FaceEnrolment } from '#records/faces'
import { instantOf, showDay, timeOf } from '#utils/dates'
import { inBatches } from '#utils/documents/batches'
import { collection, db, doc, getDocFromServer } from '#utils/db'
import { deviceText, deviceValue, keepOnDevice } from '#utils/device-store'
import { callFunction } from '#utils/server/functions'
import { rightNow } from '#utils/server/server-clock'
import { readWhole } from '#utils/lists/whole-collection'
import { allowedUnits, catalogue, forgetUnitFaces, loadCat, unitFaces } from './catalogue'
import { type ListedUnit, myUnit, planSync, workerOf } from './core/roster'

/**
 * The panel's chosen unit, the last completed sync and the time of the last run of fixLegacy are
 * kept on the device under these keys. A renamed key reads as absent: the unit falls back to the
 * person's own, and sync and repair count as due.
 */
const UNIT_KEY = 'dd_don_vi_nhan_dien'
const SYNC_KEY = 'dd_dong_bo_mat'
const FIX_KEY = 'dd_bo_sung_don_vi'

/**
 * Written by syncFaces after all its saves and deletions, so a run that broke off leaves the
 * former entry and the next call does not take the work for done.
 */
interface LastSync {
  unit: string
  /** Whose own face came with it. */
  uid?: string
  /**
   * Read from rightNow(), the same clock that syncFaces later measures the age with.
   */
  at: number
  n: number
}
const lastSync = () => deviceValue<LastSync>(SYNC_KEY)

/** Chosen on this device, else the person's own, else the only one there is; empty: none. */
export function deviceUnit() {
  // Each candidate must be among the allowed units, so an old choice that the person may no longer
  // use is passed over. With 'A' stored, but 'B' and 'C' allowed and 'B' the own one, the result
  // is 'B'.
  const units = allowedUnits()
  const one = (id: string | null | undefined) => units.find((unit) => unit.id === id)?.id
  const own = catalogue && myUnit(catalogue, myRecord() ?? {})
  return one(deviceText(UNIT_KEY)) ?? one(own) ?? (units.length === 1 ? units[0]!.id : '')
}

/**
 * Taken back by an administrator or by the person, or enrolled anew because it was somebody else's: no device goes on
 * recognising the face. The new one comes at once.
 */
export async function dropTakenBack() {
  // Offline, or when the device's list cannot be read, there is nothing to ask about and the
  // stored faces stay as they are.
  const faces = navigator.onLine ? await getAllRegisteredFaces().catch(() => []) : []
  if (!faces.length) return
  const ids = faces.map(({ employeeId }) => employeeId)
  // The two lists belong together by position: marks[i] is the first number of the descriptor held
  // under ids[i]. Filtering or sorting one of them alone would pair a face with another's mark.
  const gone = await callFunction<string[]>('facesTakenBack', {
    ids,
    marks: faces.map(({ descriptor }) => descriptor[0]),
  })
  // Deleting comes before the sync: the other way round, a new face just saved under the same id
  // would be deleted again. The sync is forced because the last one may be too recent for an
  // ordinary call to run.
  for (const id of gone) await deleteFaceDescriptor(id)
  if (gone.length) await syncFaces(true)
}
/** At each contact with the server, and while the page stays open: for days on some telephones. */
export function watchTakenBack() {
  // The caught promise resolves, so in the interval below the sync still runs after dropTakenBack
  // has failed.
  const told = (work: Promise<unknown>) => work.catch((error) => console.warn('[faces]', error))
  const look = () => told(dropTakenBack())
  void look()
  whenOnline(5, look)
  setInterval(() => look().then(() => told(syncFaces())), TAKEN_BACK_EVERY)
}

/** Nothing where it did not run. */
export async function syncFaces(force = false) {
  // The flag is set before the first await, so two calls cannot both get past this check. The
  // second one returns undefined instead of waiting, even with `force`.
  if (facesArriving.now || !navigator.onLine) return undefined
  facesArriving.now = true
  try {
    // The catalogue has to be there before deviceUnit looks for the person's own unit in it.
    const rules = await loadCat()
    const unit = deviceUnit()
    const last = lastSync()
    const uid = me.id
    const same = last?.unit === unit && last.uid === uid
    // Somebody with no allowed unit goes on with an empty one, and then the own enrolment is the
    // sole record fetched.
    if (!unit && allowedUnits().length) return undefined // not chosen yet
    // Another unit or another account makes `same` false, so the faces are exchanged at once,
    // however recent the last sync.
    if (!force && same && rightNow() - last.at < FACE_SYNC_EVERY) return undefined
    redraw()
    // A copy, because the own record may be pushed below and must not end up in the list that
    // unitFaces returned.
    const records = unit ? [...(await unitFaces(unit, true))] : []
    // The own enrolment may lie outside this unit. If reading it fails it is left out, and
    // planSync then keeps a face already held under `uid`.
    if (uid && !records.some(({ id }) => id === uid)) {
      const own = await getDocFromServer(doc(db, FACES, uid)).catch(() => undefined)
      if (own?.exists()) records.push({ ...(own.data() as FaceEnrolment), id: uid })
    }
    const plan = planSync(rules, { unit, uid, records, faces: await getAllRegisteredFaces() })
    // Saving precedes deleting: a worker's face that moved to another id is there under the new
    // one before the old one goes. A failed save ends the run before any deletion.
    for (const { id, name = '', maNV, employeeCode = '', faceDescriptor } of plan.add)
      await saveFaceDescriptor(id, name, maNV || employeeCode, faceDescriptor!)
    for (const id of plan.remove) await deleteFaceDescriptor(id)
    keepOnDevice(SYNC_KEY, { unit, uid, at: rightNow(), n: plan.count } satisfies LastSync)
    return { add: plan.add.length, del: plan.remove.length, n: plan.count }
  } finally {
    // Runs after the early returns and after errors too; with the flag left set, no later sync on
    // this page could start.
    facesArriving.now = false
    redraw()
  }
}

/** Enrolments of earlier name no unit: they get their worker's. */
export async function fixLegacy() {
  // A device that has never done this has no stored time, which counts as 0 and therefore as due.
  const due = rightNow() - Number(deviceText(FIX_KEY) ?? 0) >= FACE_FIX_EVERY
  if (!due || !isDiemdanhAdmin() || isAuditor() || !navigator.onLine) return
  const rules = await loadCat()
  const select = { fields: ['doiId', 'maNV', 'employeeCode', 'name'].map((fieldPath) => ({ fieldPath })) }
  const found = await readWhole(collection(db, FACES), [['status', '==', 'active']], { select })
  // workerOf tries the codes, the account, the id and then the name. A record 'nv_cn1' without
  // codes is looked up as 'CN1'; one that matches nobody keeps `worker` undefined and is just
  // counted.
  const open = found.flatMap(({ id, data }) => {
    const record = data as FaceEnrolment
    return record.doiId ? [] : [{ id, worker: workerOf(rules, { ...record, id }) }]
  })
  const placed = open.flatMap(({ id, worker }) => (worker ? [{ id, worker }] : []))
  await inBatches(db, placed, (batch, { id, worker: { unit: doiId, point: toId, code: maNV } }) =>
    batch.update(doc(db, FACES, id), { doiId, toId, maNV }),
  )
  // Kept even when nothing could be placed, so unmatched records wait for the next interval. A
  // failed batch throws before this, and the next call tries again.
  keepOnDevice(FIX_KEY, rightNow())
  if (!placed.length) return
  forgetUnitFaces()
  console.info(`[face-roster] ${placed.length} updated, ${open.length - placed.length} unmatched`)
}

// ---- the panel

/** In two groups; `blank` stands in front while nothing is chosen. */
export function unitOptions(units: readonly ListedUnit[], chosen: string, blank?: string) {
  const group = (label: string, production: boolean) => {
    const own = units.filter((unit) => unit.production === production)
    return own.length
      ? choiceGroup(
          label,
          own.map(({ id: value, name }) => ({ value, label: name })),
          chosen,
        )
      : nothing
  }
  return html`${blank ? html`<option value="" ?selected=${!chosen}>${blank}</option>` : nothing}
  ${group('— Đội sản xuất —', true)} ${group('— Phòng ban —', false)}`
}

/**
 * Without a result no sync ran, and no success is reported.
 */
async function press(done: (result: NonNullable<Awaited<ReturnType<typeof syncFaces>>>) => string) {
  try {
    const result = await syncFaces(true)
    if (result) showToast(done(result), 'success')
  } catch (error) {
    showToast(`Lỗi đồng bộ: ${reasonOf(error)}`, 'error')
  }
}

/**
 * Stored first, since syncFaces learns the unit through deviceUnit, which reads it from there.
 */
function chooseUnit(value: string) {
  keepOnDevice(UNIT_KEY, value)
  redraw()
  return press(({ n }) => `Đã đồng bộ ${n} khuôn mặt của đơn vị`)
}

/**
 * A sync of another unit says nothing about this one, so it counts as not synced.
 */
function lastText(unit: string) {
  const last = lastSync()
  const at = instantOf(last?.at)
  if (!unit) return ''
  return last?.unit === unit && at ? ` · đồng bộ ${timeOf(at)} ${showDay(at).slice(0, 5)}` : ' · chưa đồng bộ'
}

const panel = () => {
  if (!catalogue) return html`<p class="mb-0">Đang tải…</p>`
  const units = allowedUnits()
  const unit = deviceUnit()
  if (!units.length)
    return html`<p class="mb-0">
      Máy có <b>${knownFaces.count}</b> khuôn mặt. Bạn không thuộc đội hoặc phòng ban nào trong danh mục: máy chỉ tải
      khuôn mặt của chính bạn.
    </p>`
  return html`${selectField(
      'deviceUnit',
      'Đơn vị nhận diện',
      unitOptions(units, unit, unit ? undefined : '— Chọn đơn vị —'),
      chooseUnit,
      { look: 'mb-2', disabled: units.length < 2 || facesArriving.now },
    )}
    <div class="d-flex flex-wrap align-items-center gap-2">
      <span class="flex-fill">Máy có <b>${knownFaces.count}</b> khuôn mặt${lastText(unit)}</span>
      ${button(
        facesArriving.now ? '⏳ Đang đồng bộ…' : '🔄 Đồng bộ',
        () => press(({ n, add, del }) => `Đồng bộ xong: ${n} khuôn mặt (+${add}, -${del})`),
        { disabled: facesArriving.now || !unit },
      )}
    </div>
    <small class="text-secondary"
      >Máy chỉ tải khuôn mặt của đơn vị này (nhận diện nhanh và ít nhầm hơn), tự cập nhật khi mở app.</small
    >`
}
addCard(
  'enrollment',
  50,
  'faceDevicePlace',
  () => html`<div class="card mb-3"><div class="card-body">${panel()}</div></div>`,
)
