// The next steps of equipment records: badges in the dossiers, the band above the register, the panel.
import { html, nothing } from 'lit-html'
import { redraw, show } from '#components/screens'
import { showToast } from '#components/toast'
import { type DeviceRecord, EQUIPMENT_RECORDS, type LabDevice } from '#records/laboratory-devices'
import { comparedIntervals } from '#chatluong/equipment/core/control-intervals'
import type { Evaluation } from '#chatluong/next-steps/core/next-steps-rules'
import { forms } from '#chatluong/equipment/equipment'
import { equipment } from '#chatluong/frame/page'
import { collection, db, doc, getDoc } from '#utils/db'
import { showDay } from '#utils/dates'
import { onChanged } from '#utils/news'
import { readMany } from '#utils/lists/whole-collection'
import {
  deviceSteps,
  evaluateRecord,
  isUnfounded,
  isNewest,
  DEVICE_PROCEDURE_NAME,
  DEVICE_PROCEDURE,
} from './device-steps'
import { openPanel } from './next-steps-panel'
import { providerHint, loadProviders } from './next-steps-providers'
import { progressBadge, warningBand } from './next-steps-registry'
import { deviceLabel } from './next-steps-shared'

const steps = deviceSteps(({ donVi }) => providerHint(donVi))

/** By id; a dossier's own objects take the places of those that were read with all. */
let records = new Map<string, DeviceRecord>()
/**
 * Stays false until a full reading has succeeded; until then the band is empty.
 */
let read = false

const deviceOf = ({ equipId }: DeviceRecord): LabDevice => equipment.find(({ id }) => id === equipId) ?? { id: '' }
const evaluate = (record: DeviceRecord) => evaluateRecord(steps, record, deviceOf(record))

/** After the register was read. When the reading fails, what was there before stays. */
export async function readDeviceRecords() {
  try {
    const found = await readMany<DeviceRecord>(collection(db, EQUIPMENT_RECORDS))
    // The map is replaced only after the whole reading has succeeded. The document's id is put
    // last and wins over an `id` among its data.
    records = new Map(found.map(({ id, data }) => [id, { ...data, id }]))
    read = true
  } catch (error) {
    console.warn('[next steps]', error)
  }
  // Runs after a failure as well.
  redraw()
}
onChanged('devices', readDeviceRecords)

/**
 * Besides drawing the badge, this puts the dossier's object into `records`, so that badge, panel
 * and band work on the same one.
 */
export function recordBadge(record: DeviceRecord, ofDevice: readonly DeviceRecord[]): unknown {
  if (!read || records.has(record.id)) records.set(record.id, record) // else it was deleted, or is too new
  // Kinds without a procedure get no badge; past this check `evaluate` is taken to give a result.
  if (!steps[record.loai]) return nothing
  if (!isNewest(record, ofDevice))
    return html`<span class="small text-secondary">Đã có bản mới hơn — không theo dõi bước tiếp</span>`
  return progressBadge(evaluate(record)!, 'Bước tiếp theo', () => openRecordSteps(record.id))
}

const kinds: Partial<Record<DeviceRecord['loai'], string>> = {
  hieuchuan: 'giấy hiệu chuẩn',
  kiemdinh: 'giấy kiểm định',
  kiemtra: 'phiếu kiểm tra nội bộ',
  baotri: 'phiếu bảo trì',
}

/**
 * Takes a known record first and otherwise reads that one document. A failed reading ends like a
 * missing record, in undefined, and the caller shows the message.
 */
async function find(id: string) {
  if (!records.has(id)) {
    const found = await getDoc(doc(db, EQUIPMENT_RECORDS, id)).catch(() => undefined)
    if (found?.exists()) records.set(id, { ...found.data(), id } as DeviceRecord)
  }
  return records.get(id)
}

export async function openRecordSteps(id: string) {
  const found = await find(id)
  if (!found) return showToast('Không tìm thấy bản ghi', 'error')
  // Looked up anew at each call, because a reading or a dossier may have replaced the object while
  // the panel is open. If the record is gone from the map, the one found at the start serves on.
  const row = () => records.get(id) ?? found
  openPanel({
    bang: EQUIPMENT_RECORDS,
    row,
    title() {
      const { loai, soGiay, ngay } = row()
      return [kinds[loai] ?? 'hồ sơ', soGiay, ngay && `(${showDay(ngay)})`].filter(Boolean).join(' ')
    },
    head: () => html`<strong>${deviceLabel(row().equipId)}</strong>${row().donVi ? ` · ${row().donVi}` : ''}`,
    thuTuc: DEVICE_PROCEDURE,
    tenThuTuc: DEVICE_PROCEDURE_NAME,
    evaluate: () => evaluate(row()),
    // A name without an entry gives undefined, so there is no action for it.
    action: (name) =>
      ({
        thietbi: { label: '✏️ Mở thiết bị', run: () => forms.openEquipmentModal(row().equipId) },
        banghi: { label: '✏️ Sửa bản ghi', run: () => edit(row()) },
      })[name],
    example: 'số công văn, người được thông báo, ngày dán tem',
    changed: redraw,
  })
  // The panel is already open by now and does not wait for the providers.
  await loadProviders()
}

/**
 * Each form builds on the one before it, so the order matters: the device's dossier, then the kind
 * of record, then the record itself.
 */
async function edit({ id, equipId, loai }: DeviceRecord) {
  await forms.moHoSoThietBi(equipId)
  await forms.tbChonLoai(loai)
  await forms.tbSuaBanGhi(id)
}

// ---- above the register

/** Of a device that was deleted nobody can finish the steps: its records are silent until it is restored. */
function unfinished() {
  const known = new Set(equipment.map(({ id }) => id))
  // The first pass finds the latest day for each device and kind, the second evaluates only
  // records of that day. Days compare as text: of 2026-03-01 and 2026-09-01 only the September
  // record is followed. Two records of the same latest day are both followed.
  const latest = new Map<string, string>()
  const place = ({ equipId, loai }: DeviceRecord) => `${equipId}|${loai}`
  for (const record of records.values())
    if (record.ngay >= (latest.get(place(record)) ?? '')) latest.set(place(record), record.ngay)
  const open: { record: DeviceRecord; state: Evaluation }[] = []
  for (const record of records.values()) {
    const followed = known.has(record.equipId) && record.ngay === latest.get(place(record))
    // Stays falsy for a superseded record, which is then not evaluated at all; the check below
    // also passes over kinds for which there is no evaluation.
    const state = followed && evaluate(record)
    if (state && !state.isComplete) open.push({ record, state })
  }
  return open
}

function bands() {
  if (!read) return nothing
  const open = unfinished()
  const devices = equipment.filter((device) => !(device as { deleted?: boolean }).deleted)
  const unfounded = devices.filter(isUnfounded)
  // Broken devices are left out, and so are those for which no comparison comes back; the
  // `compared!` in the band relies on this filter.
  const tooLong = devices
    .filter(({ status }) => status !== 'broken')
    .map((device) => ({ device, compared: comparedIntervals(device) }))
    .filter(({ compared }) => compared?.problems.length)
  // An empty list makes its entry the number 0, which lit would print as text; the last step turns
  // it into `nothing`.
  return [
    open.length &&
      warningBand(
        'warning',
        html`<strong>${open.length} hồ sơ thiết bị chưa làm xong các bước theo ${DEVICE_PROCEDURE}</strong> (sau khi
          nhận giấy hiệu chuẩn / kiểm định, kiểm tra nội bộ, bảo trì).`,
        open.map(({ record, state: { done, total } }) => [
          deviceLabel(record.equipId),
          () => openRecordSteps(record.id),
          html` · ${record.soGiay || record.loai} · <strong>${done}/${total}</strong> bước`,
        ]),
      ),
    unfounded.length &&
      warningBand(
        'danger',
        html`<strong
            >${unfounded.length} thiết bị đang ghi kết luận PH/KPH "tự đánh giá" nhưng chưa khai U và yêu cầu sử
            dụng</strong
          >
          — kết luận chưa có căn cứ theo ${DEVICE_PROCEDURE} A.III.4 (so ĐKĐBĐ và số hiệu chính với yêu cầu sử dụng). Mở
          từng thiết bị khai U, đơn vị, yêu cầu sử dụng.`,
        unfounded.map(({ id }) => [deviceLabel(id), () => forms.openEquipmentModal(id), nothing]),
      ),
    tooLong.length &&
      warningBand(
        'warning',
        html`<strong>${tooLong.length} thiết bị khai chu kỳ không đạt chu kỳ tối đa của ARL 05 v5.25 Phần 3</strong>
          (dài hơn tối đa, hoặc chưa khai kiểm tra định kỳ mà bảng có yêu cầu).`,
        tooLong.map(({ device, compared }) => [
          deviceLabel(device.id),
          () => forms.openEquipmentModal(device.id),
          ` (${compared!.interval.equipment}): ${compared!.problems.join('; ')}`,
        ]),
      ),
  ].map((one) => one || nothing)
}
// The band is drawn from the module's own state, so whoever changes `records` or `read` has to
// call `redraw`.
show('qlclBuocTomTat', bands)
