// People read the position notice and agree or not; each choice is a record of its own that stays as it is.
import { createHash, randomInt } from 'node:crypto'
import { deleteField } from '#backend/documents/plain'
import { senderOf } from '#backend/http'
import { noticeOf, recordsOf } from '#backend/diemdanh/rules/position-agreement'
import { Pace } from '#backend/pace'
import type { Backend } from '#backend/services'
import { GUARD_STATUS, LIVE_GUARDS, type LiveGuard } from '#records/guards'
import type { PositionChoice, PositionNotice, PositionRecord } from '#records/position-commitment'
import { today } from '#utils/dates'
import { anyAccount, callable, FunctionError, sentText } from '#backend/functions/registry'

const recordsFor = ({ documents }: Backend, uid: string) =>
  documents.list<PositionRecord>(recordsOf(uid), { orderBy: ['luc', 'desc'] }).map(({ data }) => data)

/** Who sends the same choice again this soon had no answer. ms */
const REPEATED_MS = 10 * 60_000
const choice = (record: PositionRecord | undefined, notice: PositionNotice): PositionChoice | null =>
  record
    ? {
        luaChon: record.luaChon,
        hopLe: record.phienBan === notice.phienBan,
        phienBan: record.phienBan,
        luc: record.luc,
        maBanGhi: record.ma,
        hash: record.hash,
      }
    : null

const PLACE = ['latitude', 'longitude', 'accuracy', 'lastGpsUpdateAt'] as const
/** His shift ends with it: what the application's service sends as its last word names a place, which comes too late. */
const endOf = ({ source, trackingState }: LiveGuard) =>
  source === 'native' && trackingState !== 'offduty' ? { trackingState: 'offduty', offDutyAt: Date.now() } : {}

/** Nobody sees any more where he was last. */
function forgetPlace({ documents, live }: Backend, uid: string) {
  const node = live.get(`${LIVE_GUARDS}/${uid}`)
  if (node && typeof node === 'object') {
    const nowhere = Object.fromEntries(PLACE.map((name) => [name, null]))
    live.set(`${LIVE_GUARDS}/${uid}`, { ...node, ...nowhere, ...endOf(node as LiveGuard) })
  }
  const path = `${GUARD_STATUS}/${uid}`
  const status = documents.get<LiveGuard>(path)
  if (status)
    documents.update(path, { ...Object.fromEntries(PLACE.map((name) => [name, deleteField()])), ...endOf(status) })
}

/** Drivers are no staff, and anybody can make an account: so many records at once, then one in ten minutes. */
const recorded = new Pace(20, 600_000)

callable('camKetViTri', anyAccount, async ({ data, caller, backend, request }) => {
  const notice = noticeOf((path) => backend.documents.get(path))
  switch (data.thaoTac) {
    case 'trangThai':
      return { hienTai: choice(recordsFor(backend, caller.uid)[0], notice), noiDung: notice }
    case 'banSao':
      return { banGhi: recordsFor(backend, caller.uid) }
    case 'ghiNhan':
      break
    default:
      throw new FunctionError('INVALID_ARGUMENT', 'Yêu cầu không hợp lệ.')
  }

  const { luaChon, matKhau } = data
  if (luaChon !== 'agree' && luaChon !== 'withdraw')
    throw new FunctionError('INVALID_ARGUMENT', 'Chọn đồng ý hoặc không đồng ý.')
  if (data.phienBan !== notice.phienBan)
    throw new FunctionError('FAILED_PRECONDITION', 'Thông báo vừa có nội dung mới. Mở lại để đọc rồi xác nhận.')
  if (typeof matKhau !== 'string' || !matKhau) throw new FunctionError('INVALID_ARGUMENT', 'Nhập mật khẩu để xác nhận.')
  const attempt = await backend.identity.tryPassword(caller.email ?? '', matKhau, senderOf(request))
  if (attempt.locked)
    throw new FunctionError('RESOURCE_EXHAUSTED', 'Nhập sai mật khẩu quá nhiều lần. Chờ 15 phút rồi thử lại.')
  if (!attempt.right) throw new FunctionError('PERMISSION_DENIED', 'Mật khẩu không đúng.')

  const device = (data.thietBi ?? {}) as Record<string, unknown>
  const [former] = recordsFor(backend, caller.uid)
  const isSame =
    former?.luaChon === luaChon &&
    former.phienBan === notice.phienBan &&
    (former.yKien ?? '') === sentText(data.yKien, 1000) &&
    former.thietBi?.id === sentText(device.id, 300)
  if (isSame && Date.now() - Date.parse(former.luc) < REPEATED_MS) return choice(former, notice)
  if (!recorded.take(caller.uid))
    throw new FunctionError('RESOURCE_EXHAUSTED', 'Đã xác nhận quá nhiều lần. Chờ ít phút rồi thử lại.')
  const record: Omit<PositionRecord, 'hash'> = {
    ma: `VT-${today().replaceAll('-', '')}-${String(randomInt(1_000_000)).padStart(6, '0')}`,
    luaChon,
    luc: new Date(Math.max(Date.now(), former ? Date.parse(former.luc) + 1 : 0)).toISOString(),
    phienBan: notice.phienBan,
    yKien: sentText(data.yKien, 1000) || undefined,
    app: sentText(data.app, 100) || undefined,
    thietBi: Object.fromEntries(
      ['id', 'ua', 'nenTang', 'phienBanApp'].map((name) => [name, sentText(device[name], 300)]),
    ),
  }
  const sealed = JSON.stringify([caller.uid, record, notice.vanBan, former?.hash ?? ''])
  const stored: PositionRecord = { ...record, hash: createHash('sha256').update(sealed).digest('hex') }
  backend.documents.commit([{ set: `${recordsOf(caller.uid)}/${record.ma}`, data: stored, version: null }])
  if (luaChon === 'withdraw') forgetPlace(backend, caller.uid)
  return choice(stored, notice)
})
