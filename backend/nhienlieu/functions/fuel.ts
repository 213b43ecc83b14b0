// Fuel wallets: litres are allocated, adjusted and taken back; cards are attached. Only here and in the station's
// synchronisation do balances change.
import { newId } from '#backend/documents/admin'
import { isAdmin } from '#backend/rules/people'
import {
  type AllocationCall,
  CARD_CODE,
  cardAsKnown,
  FUEL_LEDGER,
  FUEL_PENDING,
  FUEL_STATUS,
  FUEL_WALLETS,
  type FuelWallet,
  hanMucVi,
  type LedgerEntry,
  NO_CARD,
  type PendingFill,
  type StationSummary,
  WALLET_HOLDS,
  type WalletCall,
} from '#records/fuel'
import { isEmployed } from '#records/personnel'
import { addDays, timeNow, today } from '#utils/dates'
import { faultOf } from '#utils/documents/declared'
import { round, showNumber } from '#utils/numbers'
import { chargePending, holderOf, roundLitres, postMovements, walletOf, withHistory } from './fuel-ledger'
import { askerOf, callable, type Call, FunctionError, only, sentText } from '#backend/functions/registry'

const managers = only((ask) => ask.may('fuel.manage'), 'Chỉ quản lý trạm nhiên liệu được làm việc này.')

const wrong = (message: string) => new FunctionError('INVALID_ARGUMENT', message)
const mustHold = (field: keyof typeof WALLET_HOLDS.holds, value: number) => {
  const fault = faultOf(WALLET_HOLDS, field, value)
  if (fault && !fault.unlikely) throw wrong(fault.text)
}

/** Litres for oneself, one's own cards and limit are another manager's to give. */
function notForOneself({ caller, backend }: Call, uid: string) {
  if (uid === caller.uid && !isAdmin(askerOf({ caller, backend })))
    throw new FunctionError(
      'PERMISSION_DENIED',
      'Không tự cấp hay sửa ví của chính mình: nhờ quản lý trạm khác hoặc quản trị viên.',
    )
}
const idOf = (value: unknown) => {
  const id = sentText(value, 200)
  return id.includes('/') ? '' : id
}
const makerOf = ({ caller, backend }: Call) => holderOf(backend.documents, caller.uid)?.hoTen ?? caller.uid

/** Somebody's wallet, or a new one for who works here. */
function walletFor({ backend }: Call, uid: string, boi: string) {
  const stored = uid ? walletOf(backend.documents, uid) : null
  if (stored) return { wallet: stored, isNew: false }
  const holder = uid ? holderOf(backend.documents, uid) : null
  if (!holder || !isEmployed(holder.person))
    throw new FunctionError('NOT_FOUND', 'Không tìm thấy người này trong danh sách nhân sự.')
  const { hoTen, maNV, phongTen } = holder
  const opened: FuelWallet = { hoTen, maNV, phongTen, the: [], soDu: {}, ky: {}, hanMucUng: null, khoa: false }
  return { wallet: withHistory(opened, boi, 'Mở ví'), isNew: true }
}

function typeName({ backend }: Call, typeId: string, wallet: FuelWallet | null) {
  const types = backend.documents.get<StationSummary>(`${FUEL_STATUS}/tomTat`)?.dsLoai ?? []
  const name = types.find(({ id }) => id > 0 && String(id) === typeId)?.ten
  if (name === undefined && !Object.hasOwn(wallet?.soDu ?? {}, typeId))
    throw wrong('Loại nhiên liệu này không có trong danh mục của trạm.')
  return name ?? `NL ${typeId}`
}

function cancel(call: Call) {
  const { documents } = call.backend
  const refId = idOf(call.data.refId)
  const ghiChu = sentText(call.data.ghiChu, 1000)
  if (!ghiChu) throw wrong('Cần ghi lý do huỷ.')
  const entry = refId ? documents.get<LedgerEntry>(`${FUEL_LEDGER}/${refId}`) : null
  if (entry?.kieu !== 'cap') throw new FunctionError('NOT_FOUND', 'Không tìm thấy phiếu cấp này.')
  if (entry.daHoan) throw new FunctionError('FAILED_PRECONDITION', 'Phiếu này đã huỷ trước đó.')
  const { uid, loaiId, loaiTen, lit } = entry
  const act = { kieu: 'huyCap', loaiId, loaiTen, lit: -lit, refId, ghiChu } as const
  const by = { ngay: today(), luc: new Date(), nguoiLap: makerOf(call), nguoiLapId: call.caller.uid }
  const { soDu } = postMovements(
    documents,
    uid,
    walletOf(documents, uid)!,
    [{ id: `huy-${refId}`, ...act, ...by }],
    [{ update: `${FUEL_LEDGER}/${refId}`, data: { daHoan: true } }],
  )
  return { soDuSau: soDu![loaiId]! }
}

callable('nhienLieuViCap', managers, (call) => {
  const { data, caller, backend } = call
  const { documents } = backend
  const type = data.kieu as AllocationCall['kieu']
  if (type === 'huyCap') return cancel(call)
  if (type !== 'cap' && type !== 'dieuChinh') throw wrong('Không rõ loại phiếu.')
  const uid = idOf(data.uid)
  notForOneself(call, uid)
  const nguoiLap = makerOf(call)
  const { wallet, isNew } = walletFor(call, uid, nguoiLap)
  if (isNew && type === 'dieuChinh')
    throw new FunctionError('FAILED_PRECONDITION', 'Người này chưa có ví nên chưa điều chỉnh được.')
  const typeId = sentText(String(data.loaiId ?? ''), 40)
  const loaiTen = typeName(call, typeId, wallet)
  const lit = typeof data.lit === 'number' && Number.isFinite(data.lit) ? roundLitres(data.lit) : 0
  if (type === 'cap' ? lit <= 0 : !lit) throw wrong('Nhập số lít lớn hơn 0.')
  mustHold('lit', Math.abs(lit))
  const person = holderOf(documents, uid)?.person
  if (lit > 0 && !(person && isEmployed(person)) && (wallet.soDu?.[typeId] ?? 0) + lit > 0)
    throw new FunctionError('FAILED_PRECONDITION', 'Người này đã nghỉ việc: chỉ bù được phần đã đổ vượt.')
  const canCu = sentText(data.canCu, 1000)
  const ghiChu = sentText(data.ghiChu, 1000)
  if (type === 'dieuChinh' && !ghiChu) throw wrong('Điều chỉnh cần ghi lý do.')

  // Sent again, because its answer got lost, it is the same slip.
  const id = `phieu-${idOf(data.id) || newId()}`
  if (documents.get(`${FUEL_LEDGER}/${id}`)) return { soDuSau: wallet.soDu?.[typeId] ?? 0 }
  const now = new Date()
  const act = {
    kieu: type,
    loaiId: typeId,
    loaiTen,
    lit,
    ngay: today(now),
    luc: now,
    nguoiLap,
    nguoiLapId: caller.uid,
    canCu,
    ghiChu,
  }
  return { soDuSau: postMovements(documents, uid, wallet, [{ id, ...act }]).soDu![typeId]! }
})

// ---- cards, limit, lock

type Form = Required<WalletCall>['truoc']

function formOf(sent: Partial<Form> | undefined): Form {
  const { the, hanMucUng, khoa, ghiChu } = sent ?? {}
  if (!Array.isArray(the)) throw wrong('Thiếu danh sách thẻ.')
  const cards = [...new Set(the.map((code) => sentText(code, 100)))]
  const limit = hanMucUng ?? null
  if (limit !== null && !(typeof limit === 'number' && limit >= 0 && Number.isFinite(limit)))
    throw wrong('Hạn mức ứng trước phải ≥ 0.')
  return {
    the: cards,
    hanMucUng: limit === null ? null : round(limit, 1),
    khoa: khoa === true,
    ghiChu: sentText(ghiChu, 2000),
  }
}

/** What the form changed, on top of what is stored now. */
function merged(now: Form, sent: Form, before: Form | undefined): Form {
  if (!before) return sent
  const pick = <Name extends 'hanMucUng' | 'khoa' | 'ghiChu'>(name: Name) =>
    sent[name] === before[name] ? now[name] : sent[name]
  const kept = now.the.filter((code) => sent.the.includes(code) || !before.the.includes(code))
  const added = sent.the.filter((code) => !before.the.includes(code))
  return {
    the: [...new Set([...kept, ...added])],
    hanMucUng: pick('hanMucUng'),
    khoa: pick('khoa'),
    ghiChu: pick('ghiChu'),
  }
}

/** What somebody else has entered since the form was opened, and this save replaces. */
function replaced(now: Form, sent: Form, before: Form) {
  const both = (['hanMucUng', 'ghiChu'] as const).filter(
    (name) => now[name] !== before[name] && sent[name] !== before[name] && now[name] !== sent[name],
  )
  const said = { ghiChu: `Ghi chú “${now.ghiChu}”`, hanMucUng: limitOf(now) }
  return both.map((name) => said[name])
}
const limitOf = ({ hanMucUng }: Form) =>
  hanMucUng === null ? 'Hạn mức ứng theo mặc định' : `Hạn mức ứng ${showNumber(hanMucUng)} L`

function differences(was: Form, is: Form) {
  const added = is.the.filter((code) => !was.the.includes(code))
  const removed = was.the.filter((code) => !is.the.includes(code))
  return [
    added.length && `Gắn thẻ ${added.join(', ')}`,
    removed.length && `Gỡ thẻ ${removed.join(', ')}`,
    was.hanMucUng !== is.hanMucUng && limitOf(is),
    was.khoa !== is.khoa && (is.khoa ? 'Khoá ví' : 'Mở khoá ví'),
    was.ghiChu !== is.ghiChu && 'Sửa ghi chú',
  ].filter(Boolean)
}

/** Days for which fills may still arrive or be corrected, and a year's are shown by who held their card. */
const LATE_DAYS = 400
/** Since when a wallet holds its cards, and until when it held those that are taken off now. */
function held({ giuThe = [] }: FuelWallet, was: readonly string[], is: readonly string[]): FuelWallet['giuThe'] {
  const now = `${today()} ${timeNow()}`
  const gone = was.filter((code) => !is.includes(code))
  const known = giuThe.filter(({ den }) => !den || den >= addDays(today(), -LATE_DAYS))
  const older = gone.filter((code) => !known.some(({ the, den }) => the === code && !den))
  return [
    ...known.map((one) => (!one.den && gone.includes(one.the) ? { ...one, den: now } : one)),
    ...older.map((the) => ({ the, tu: '', den: now })),
    ...is.filter((code) => !was.includes(code)).map((the) => ({ the, tu: now })),
  ]
}

callable('nhienLieuViLuu', managers, (call) => {
  const { documents } = call.backend
  const uid = idOf(call.data.uid)
  notForOneself(call, uid)
  const boi = makerOf(call)
  const { wallet, isNew } = walletFor(call, uid, boi)
  const now: Form = {
    the: wallet.the ?? [],
    hanMucUng: wallet.hanMucUng === null || wallet.hanMucUng === undefined ? null : hanMucVi(wallet, {}),
    khoa: wallet.khoa === true,
    ghiChu: wallet.ghiChu ?? '',
  }
  const before = call.data.truoc && !isNew ? formOf(call.data.truoc as Form) : undefined
  const wallets = documents.list<FuelWallet>(FUEL_WALLETS)
  const cards = [
    ...(documents.get<StationSummary>(`${FUEL_STATUS}/tomTat`)?.dsThe ?? []).map(({ rfid }) => rfid),
    ...wallets.flatMap(({ data }) => data.the ?? []),
    ...documents.list<PendingFill>(FUEL_PENDING).map(({ data }) => data.the),
  ]
  const sent = formOf(call.data)
  const the = [...new Set(sent.the.map((code) => (now.the.includes(code) ? code : cardAsKnown(code, cards))))]
  const next = merged(now, { ...sent, the }, before)
  // Only what is new: older wallets hold cards and limits that nobody could enter today.
  const added = next.the.filter((code) => !now.the.includes(code))
  if (added.some((code) => !CARD_CODE.test(code) || code === NO_CARD)) throw wrong('Mã thẻ chỉ gồm chữ, số, gạch.')
  if (next.hanMucUng !== now.hanMucUng) mustHold('hanMucUng', next.hanMucUng ?? 0)
  const person = holderOf(documents, uid)?.person
  if (added.length && !(person && isEmployed(person)) && !isAdmin(askerOf(call)))
    throw new FunctionError(
      'FAILED_PRECONDITION',
      'Người này đã nghỉ việc: nhờ quản trị viên gắn thẻ, nếu còn lượt đổ cũ phải trừ.',
    )
  for (const code of added) {
    const holder = wallets.find(({ id, data }) => id !== uid && data.the?.includes(code))
    if (holder)
      throw new FunctionError('ALREADY_EXISTS', `Thẻ ${code} đang gắn cho ${holder.data.hoTen} — gỡ ở ví đó trước.`)
  }
  const said = differences(now, next).join('; ')
  const { hoTen, maNV, phongTen } = holderOf(documents, uid) ?? wallet
  const changed: FuelWallet = { ...wallet, hoTen, maNV, phongTen, ...next, giuThe: held(wallet, now.the, next.the) }
  return {
    daTruChoGan: chargePending(documents, uid, said ? withHistory(changed, boi, said) : changed, added),
    khac: before ? replaced(now, sent, before) : [],
  }
})
