// The pump station's figures, hour by hour: the summary and the days that pages show, and each fill charged to the wallet
// that holds its card. A fill is known by its pump and second: whatever runs again charges nothing twice.
import type { Operation } from '#backend/documents/admin'
import {
  chargeOf,
  holderOf,
  isBeyond,
  postMovements,
  returnOf,
  walletOf,
  walletSettings,
} from '#backend/nhienlieu/functions/fuel-ledger'
import { controllerStatus, type StationFigures, type StationFill, stationFigures } from '#backend/outside/fuel-station'
import type { Backend } from '#backend/services'
import {
  cardAsKnown,
  type DayTotals,
  fillKey,
  FUEL_CATALOGS,
  FUEL_DAYS,
  FUEL_LEDGER,
  FUEL_PENDING,
  FUEL_STATUS,
  FUEL_TYPES,
  FUEL_WALLETS,
  type FuelDay,
  type FuelWallet,
  holderFinder,
  type LedgerEntry,
  type PendingFill,
  type SourceSettings,
  type StationSummary,
  type StockVoucher,
  type Totals,
} from '#records/fuel'
import { PERSONNEL } from '#records/personnel'
import { addDays, dayOf, instantOf, today } from '#utils/dates'
import { round } from '#utils/numbers'
import { every, hourly, onWrite } from '#backend/jobs/index'

/** Days that each run reads again, today included. */
const DAYS_READ_AGAIN = 3
/** Days after the station's network came back: it may send its newest fills first. */
const CATCHING_UP = 7
/** Days of the first run. */
const FIRST_DAYS = 92
/** Days of the summary: two whole years, for the year in front and the one before it. */
const SUMMARY_DAYS = 800
const MAX_VOUCHERS = 400
const UNKNOWN = 'Chưa rõ loại'

type Fill = StationFill & { id: string; loaiId: number; loaiTen: string }

const shiftOf = (time: string) =>
  time >= '06:00' && time < '14:00' ? 'Sáng' : time >= '14:00' && time < '22:00' ? 'Chiều' : 'Đêm'

function add(map: Record<string, Totals>, key: string, { lit, tien }: Fill, more: object = {}) {
  const { lit: l = 0, tien: t = 0, luot = 0 } = map[key] ?? {}
  map[key] = { lit: round(l + lit, 3), tien: t + tien, luot: luot + 1, ...more }
}

/** Each fill with its fuel type, its card as wallets spell it, and the id that it keeps in every run. */
function named({ luot, dsLoai }: StationFigures, { voi = {} }: SourceSettings, cards: readonly string[]): Fill[] {
  const seen = new Map<string, number>()
  return [...luot]
    .sort((a, b) => (a.ngay + a.g < b.ngay + b.g ? -1 : 1))
    .map((fill) => {
      const loaiId = fill.loaiId ?? voi[fill.cot]?.loaiId ?? 0
      const key = fillKey(fill.ngay, fill.g, fill.cot)
      const time = (seen.get(key) ?? 0) + 1
      seen.set(key, time)
      const loaiTen = dsLoai.find(({ id }) => id === loaiId)?.ten ?? voi[fill.cot]?.ten ?? UNKNOWN
      return { ...fill, the: cardAsKnown(fill.the, cards), loaiId, loaiTen, id: time > 1 ? `${key}-${time}` : key }
    })
}

function dayRecord(date: string, fills: Fill[], names: Map<string, string>): FuelDay {
  const day: Record<'theoLoai' | 'theoCot' | 'theoCa' | 'theoDonVi', Record<string, Totals>> = {
    theoLoai: {},
    theoCot: {},
    theoCa: {},
    theoDonVi: {},
  }
  for (const fill of fills) {
    add(day.theoLoai, String(fill.loaiId), fill, { ten: fill.loaiTen })
    add(day.theoCot, fill.cot, fill, { loai: fill.loaiTen })
    add(day.theoCa, shiftOf(fill.g), fill)
    add(day.theoDonVi, fill.the, fill, { ten: names.get(fill.the) ?? fill.the })
  }
  const gd = fills.map(({ g, cot, loaiId, lit, the }) => ({ g, cot, loai: loaiId, lit, the }))
  return {
    date,
    tongLit: round(
      fills.reduce((sum, { lit }) => sum + lit, 0),
      3,
    ),
    soLuot: fills.length,
    ...day,
    gd,
  }
}

function stock(vouchers: StockVoucher[]): StationSummary['kho'] {
  const types = new Map<string, { ten: string; ton: number; nhap: number; xuat: number }>()
  for (const { ten = '', lit = 0, laNhap } of vouchers) {
    const row = types.get(ten) ?? { ten, ton: 0, nhap: 0, xuat: 0 }
    row[laNhap ? 'nhap' : 'xuat'] += lit
    row.ton = round(row.nhap - row.xuat, 3)
    types.set(ten, row)
  }
  return { tonTheoLoai: [...types.values()], ledger: vouchers.slice(0, MAX_VOUCHERS) }
}

/** Charges what is new, returns what the station took back or corrected, and keeps the rest waiting for a holder. */
function charge({ documents }: Backend, fills: Fill[], from: string, to: string) {
  const { ngayBatDau } = walletSettings(documents)
  if (!ngayBatDau) return
  const first = ngayBatDau > from ? ngayBatDau : from
  const where: [string, '>=' | '<=', string][] = [
    ['ngay', '>=', first],
    ['ngay', '<=', to],
  ]
  const paid = documents.list<LedgerEntry>(FUEL_LEDGER, { where }).filter(({ data }) => data.kieu === 'do')
  const charged = new Map(paid.filter(({ data }) => !data.daHoan).map((entry) => [entry.data.luot!, entry]))
  /** Who has paid a fill with a card pays its correction, too, whoever holds the card by now. */
  const payers = new Map(paid.map(({ data: { luot, the, uid } }) => [`${luot} ${the}`, uid]))
  const waiting = new Map(documents.list<PendingFill>(FUEL_PENDING, { where }).map((one) => [one.id, one.data]))
  const wallets = new Map(documents.list<FuelWallet>(FUEL_WALLETS).map(({ id, data }) => [id, data]))
  const holderThen = holderFinder([...wallets].map(([id, wallet]) => ({ ...wallet, id })))
  const postTo = (uid: string, ...rest: [Parameters<typeof postMovements>[3], Operation[]]) =>
    wallets.set(uid, postMovements(documents, uid, wallets.get(uid)!, ...rest))

  const wanted = new Map(fills.filter(({ ngay }) => ngay >= first).map((fill) => [fill.id, fill]))
  for (const [fillId, { id, data }] of charged) {
    const fill = wanted.get(fillId)
    if (fill && -data.lit === round(fill.lit, 3) && data.loaiId === String(fill.loaiId) && data.the === fill.the) {
      wanted.delete(fillId)
      continue
    }
    const ghiChu = fill ? 'Trạm bơm sửa lượt đổ' : 'Trạm bơm bỏ lượt đổ'
    postTo(data.uid, [{ ...returnOf(id, data), ghiChu }], [{ update: `${FUEL_LEDGER}/${id}`, data: { daHoan: true } }])
  }
  for (const id of waiting.keys()) if (!wanted.has(id)) documents.delete(`${FUEL_PENDING}/${id}`)
  for (const { id, the, lit, ngay, g, cot, loaiId, loaiTen } of wanted.values()) {
    const fill: PendingFill = { the, lit: round(lit, 3), ngay, g, cot, loai: String(loaiId), loaiTen }
    const path = `${FUEL_PENDING}/${id}`
    const uid = payers.get(`${id} ${the}`) ?? holderThen(the, `${ngay} ${g}`)?.id
    if (uid) postTo(uid, [chargeOf(documents, id, fill)], waiting.has(id) ? [{ delete: path }] : [])
    else documents.set(path, fill)
  }
}

/** Where a run begins; `earlier`: where it would, if the station still knows so old days. */
function firstDays(
  before: StationSummary | null,
  { capNhat, doiNguonLuc }: SourceSettings,
  ngayBatDau: string,
  to: string,
) {
  const last = dayOf(before?.capNhat)
  const ever = addDays(to, 1 - FIRST_DAYS)
  if (!before || !last) return { first: ever, earlier: ever }
  // The last days of the run before, also after days without one.
  const again = addDays(last < to ? last : to, 1 - DAYS_READ_AGAIN)
  // Since a new first day for the wallets, or since a stop kept fills from being charged.
  const { daTru: charged, chuaRo, chuoi = [] } = before
  const uncharged = charged && ngayBatDau && (charged.tu === ngayBatDau ? charged.den : ngayBatDau)
  // Fills whose fuel nobody knew get it once the nozzles are mapped, or the figures come from where it is known.
  const isMapped = [capNhat, doiNguonLuc].some((time) => (instantOf(time) ?? 0) > (instantOf(before.capNhat) ?? 0))
  // Pumps go on while the station's network is down: what they gave since the last fill that it told of may come days later.
  const told = chuoi.map(({ d }) => d)
  const isBack = (day: string, at: number) =>
    day >= addDays(to, -CATCHING_UP) && addDays(told[at - 1] ?? day, DAYS_READ_AGAIN) < day
  const silentSince = told[told.findIndex(isBack) - 1] ?? told.at(-1)
  return {
    first: [again, uncharged || again].sort()[0]!,
    earlier: [again, (isMapped && chuaRo) || again, silentSince || again].sort()[0]!,
  }
}

/** Reads these days from the station and writes all that follows from them. */
export async function syncStation(backend: Backend, from?: string, to = today()) {
  const { documents } = backend
  const place = `${FUEL_STATUS}/tomTat`
  const before = documents.get<StationSummary>(place)
  const ngayBatDau = walletSettings(documents).ngayBatDau ?? ''
  const source = () => documents.get<SourceSettings>(`${FUEL_CATALOGS}/ips`) ?? {}
  const nguon = source().nguon === 'ips' ? 'ips' : 'smartgas'
  let { first, earlier } = from ? { first: from, earlier: from } : firstDays(before, source(), ngayBatDau, to)
  let figures: StationFigures
  try {
    const older = earlier < first && (await stationFigures(backend, earlier, to, nguon).catch(() => null))
    // A station that has forgotten those days neither takes them back nor keeps today's from coming.
    const isKnown = older && older.luot.some(({ ngay }) => ngay === earlier)
    if (isKnown) first = earlier
    figures = isKnown ? older : await stationFigures(backend, first, to, nguon)
    const known = documents.count(FUEL_DAYS, {
      where: [
        ['date', '>=', first],
        ['date', '<=', to],
      ],
    })
    if (!figures.luot.length && known) throw new Error('Trạm bơm không trả lượt đổ nào của những ngày đã có số.')
  } catch (error) {
    const loi = error instanceof Error ? error.message : String(error)
    documents.set(place, { ketNoi: { ok: false, luc: new Date(), nguon, loi } }, { merge: true })
    throw error
  }

  // From here on nothing waits: no allocation comes between what is read and what is written.
  const held = documents.list<FuelWallet>(FUEL_WALLETS).flatMap(({ data }) => data.the?.filter(Boolean) ?? [])
  const fills = named(figures, source(), [...held, ...figures.dsThe.map(({ rfid }) => rfid)])
  const names = new Map(figures.dsThe.map(({ rfid, bienSo, taiXe }) => [rfid, bienSo || taiXe || rfid]))
  names.set('0', '(không quẹt thẻ)')
  const byDay = new Map<string, Fill[]>()
  for (const fill of fills) byDay.set(fill.ngay, [...(byDay.get(fill.ngay) ?? []), fill])
  const days = [...byDay].map(([date, all]) => dayRecord(date, all, names))
  const gone = documents
    .list(FUEL_DAYS, {
      where: [
        ['date', '>=', first],
        ['date', '<=', to],
      ],
    })
    .filter(({ id }) => !byDay.has(id))
  const series = (before?.chuoi ?? []).filter(({ d }) => d < first || d > to)
  for (const { date, tongLit = 0, soLuot = 0, theoCa = {} } of days) {
    const tien = Object.values(theoCa).reduce((sum, one) => sum + (one.tien ?? 0), 0)
    series.push({ d: date, lit: tongLit, tien, luot: soLuot } satisfies DayTotals)
  }
  const cotBom = { ...before?.cotBom }
  for (const { cot, loaiTen, loaiId, the, ngay, g, lit } of fills) {
    const luc = `${ngay} ${g}`
    if (luc >= (cotBom[cot]?.luc ?? '')) cotBom[cot] = { loai: loaiTen, loaiId, the, luc, lit }
  }
  const chuaRo = (before?.chuaRo ?? first) < first ? before!.chuaRo : fills.find(({ loaiId }) => !loaiId)?.ngay
  const summary: StationSummary = {
    capNhat: new Date(),
    ketNoi: { ok: true, luc: new Date(), nguon, loi: '' },
    chuoi: series.sort((a, b) => (a.d < b.d ? -1 : 1)).slice(-SUMMARY_DAYS),
    dsLoai: figures.dsLoai,
    dsThe: figures.dsThe,
    cotBom,
    tonKho: figures.tonKho,
    kho: stock(figures.phieu),
    ...(before?.daTru && { daTru: before.daTru }),
    ...(chuaRo && { chuaRo }),
  }
  documents.commit([
    ...days.map((day) => ({ set: `${FUEL_DAYS}/${day.date}`, data: day })),
    ...gone.map(({ path }) => ({ delete: path })),
    { set: place, data: summary },
    { set: `${FUEL_STATUS}/${FUEL_TYPES}`, data: { dsLoai: figures.dsLoai } },
  ])
  charge(backend, fills, first, to)
  documents.update(place, { daTru: { tu: ngayBatDau, den: to } })
}

hourly('fuelStation', 5, 22, (backend) => syncStation(backend))

every('fuelPumps', 5, async (backend) => {
  const status = await controllerStatus(backend)
  backend.documents.set(`${FUEL_STATUS}/ipsTrangThai`, status)
})

// Wallets without a limit of their own follow the settings.
onWrite(FUEL_CATALOGS, ({ backend: { documents }, id, before, after }) => {
  if (id !== 'vi' || before?.hanMucUngMacDinh === after?.hanMucUngMacDinh) return
  const settings = after ?? {}
  for (const { path, data } of documents.list<FuelWallet>(FUEL_WALLETS)) {
    const vuotHanMuc = isBeyond(data, settings)
    if (vuotHanMuc !== !!data.vuotHanMuc) documents.update(path, { vuotHanMuc })
  }
})

// Its holder is listed and found by the name, number and department that he has today.
onWrite(PERSONNEL, ({ backend: { documents }, id }) => {
  const [wallet, holder] = [walletOf(documents, id), holderOf(documents, id)]
  if (!wallet || !holder) return
  const names = (['hoTen', 'maNV', 'phongTen'] as const).filter((name) => holder[name] && holder[name] !== wallet[name])
  if (names.length)
    documents.update(`${FUEL_WALLETS}/${id}`, Object.fromEntries(names.map((name) => [name, holder[name]])))
})
