// The pump station's own systems: the company's access to them, or a stand-in whose vehicles come and fill every day.
import { dice } from '#backend/seed/dice'
import type { Backend } from '#backend/services'
import type {
  ControllerStatus,
  FuelType,
  SourceSettings,
  StationCard,
  StationSummary,
  StockVoucher,
} from '#records/fuel'
import { addDays, daysFrom, isDay, showMinutes, timeNow, today } from '#utils/dates'
import { round } from '#utils/numbers'
import { onlyInSample } from './stand-ins'

export interface StationFill {
  ngay: string
  /** `HH:MM:SS` */
  g: string
  cot: string
  /** The pump controller does not know what runs through its nozzles. */
  loaiId?: number
  lit: number
  tien: number
  /** "0": no card was swiped. */
  the: string
}

export interface StationFigures {
  luot: StationFill[]
  dsLoai: FuelType[]
  dsThe: StationCard[]
  tonKho: NonNullable<StationSummary['tonKho']>
  /** Receipts and issues of the store, the newest first. */
  phieu: StockVoucher[]
}

/** `appConfig/tramBomThu`, for demonstrations and tests of the stand-in. */
interface Script {
  /** The reason why it does not answer. */
  fail?: string
}

async function ask<Answer>(path: string, question: Record<string, string>): Promise<Answer> {
  const { STATION_ADDRESS = '', STATION_KEY = '' } = process.env
  const address = `${STATION_ADDRESS}/${path}?${new URLSearchParams(question)}`
  const response = await fetch(address, {
    headers: { authorization: `Bearer ${STATION_KEY}` },
    signal: AbortSignal.timeout(120_000),
  })
  if (!response.ok) throw new Error(`Trạm bơm: HTTP ${response.status}`)
  return response.json() as Promise<Answer>
}

const word = (value: unknown) => String(value ?? '').trim()

/** The station writes null for what it lacks, and numbers for codes. A vehicle that still waits for its card has none. */
function listsOf({ dsLoai, dsThe, phieu }: StationFigures): Pick<StationFigures, 'dsLoai' | 'dsThe' | 'phieu'> {
  const rows = <Row>(list: Row[]) => list.filter((row) => row && typeof row === 'object')
  return {
    dsLoai: rows(dsLoai).map(({ id, ten }) => ({ id: Number(id), ten: word(ten) })),
    dsThe: rows(dsThe)
      .map(({ rfid, bienSo, taiXe, nhom, soNB }) => {
        return { rfid: word(rfid), bienSo: word(bienSo), taiXe: word(taiXe), nhom: word(nhom), soNB: word(soNB) }
      })
      .filter(({ rfid }) => rfid),
    phieu: rows(phieu).map(({ ngay, laNhap, lit, ten, ghiChu }) => {
      return { ngay: word(ngay), laNhap: !!laNhap, lit: Number(lit) || 0, ten: word(ten), ghiChu: word(ghiChu) }
    }),
  }
}

/**
 * After a broken network a fill may come twice: no pump gives one card the same litres twice within a second. A full minute may
 * be one of a station that knows no seconds, and people with one card do fill their five litres within a minute.
 */
function once(fills: StationFill[]) {
  const known = new Set<string>()
  return fills.filter(({ ngay, g, cot, the, lit }) => {
    const key = JSON.stringify([ngay, g, cot, the, lit])
    const isAgain = known.has(key) && !/^\d\d:\d\d(:00)?$/.test(g)
    known.add(key)
    return !isAgain
  })
}

/**
 * All fills of these days, with the station's lists. `STATION_ADDRESS` answers `/figures?from=…&to=…&source=smartgas`
 * (or `ips`) with `StationFigures` and `/status` with a `ControllerStatus`, for the bearer of `STATION_KEY`. Fails rather
 * than give a part: a fill that is missing in the answer is returned to its wallet.
 */
export async function stationFigures(
  backend: Backend,
  from: string,
  to: string,
  source: NonNullable<SourceSettings['nguon']>,
): Promise<StationFigures> {
  const figures = process.env.STATION_ADDRESS
    ? await ask<StationFigures>('figures', { from, to, source })
    : sampleFigures(backend, from, to, source)
  for (const name of ['luot', 'dsLoai', 'dsThe', 'tonKho', 'phieu'] as const)
    if (!Array.isArray(figures[name])) throw new Error(`Trạm bơm: thiếu ${name}`)
  const luot = figures.luot.map((sent): StationFill => {
    const { ngay, lit } = sent
    const [g = '', cot = '', the = ''] = [sent.g, sent.cot, sent.the].map(word)
    if (!isDay(ngay) || ngay < from || ngay > to || !/^\d\d:\d\d(:\d\d)?$/.test(g) || !cot || !(lit >= 0))
      throw new Error(`Trạm bơm: lượt không rõ ${JSON.stringify(sent).slice(0, 200)}`)
    return { ...sent, g, cot, the: the || '0', lit: Number(lit), tien: Number(sent.tien) || 0 }
  })
  return { ...figures, ...listsOf(figures), luot: once(luot) }
}

/** What the pump controller says of its nozzles right now. */
export async function controllerStatus(backend: Backend): Promise<ControllerStatus> {
  if (process.env.STATION_ADDRESS) return ask('status', {})
  onlyInSample('Trạm bơm')
  const { fail } = backend.documents.get<Script>('appConfig/tramBomThu') ?? {}
  if (fail) throw new Error(fail)
  const { voi } = history(today())
  const states = ['idle', 'idle', 'filling', 'idle']
  return {
    voi: Object.fromEntries(
      columns.map(({ cot }, at) => [cot, { tram: at < 2 ? 'IPS-01' : 'IPS-02', tt: states[at], tichLuy: voi[cot] }]),
    ),
    dsTram: Object.fromEntries(['IPS-01', 'IPS-02'].map((id) => [id, { stationId: id, lanCuoiTT: new Date() }])),
  }
}

// ---- the stand-in: the same fills each time, whenever they are asked for

const types: (FuelType & { gia: number })[] = [
  { id: 1, ten: 'Dầu DO 0,05S', gia: 18_900 },
  { id: 2, ten: 'Xăng RON 95', gia: 20_800 },
  { id: 3, ten: 'Nhớt 2T', gia: 62_000 },
]
const columns = [
  { cot: '1', loaiId: 1 },
  { cot: '2', loaiId: 1 },
  { cot: '3', loaiId: 2 },
  { cot: '4', loaiId: 1 },
]

const customers: [nhom: string, vehicles: [bienSo: string, taiXe: string, most: number][]][] = [
  [
    'Đội xe vận chuyển mủ',
    [
      ['61C-204.15', 'Trần Văn Hùng', 120],
      ['61C-241.26', 'Lê Văn Tám', 120],
      ['61C-278.37', 'Nguyễn Văn Lực', 110],
      ['61C-315.48', 'Phan Văn Dũng', 130],
    ],
  ],
  [
    'Xe công tác',
    [
      ['61A-118.02', 'Hồ Văn Quý', 45],
      ['61A-118.09', 'Võ Minh Tân', 45],
    ],
  ],
  [
    'Máy kéo, xe cuốc',
    [
      ['MK-01', 'Điểu Long', 80],
      ['MK-02', 'Điểu Sanh', 80],
      ['XC-01', 'Lâm Văn Bình', 150],
    ],
  ],
  [
    'Đội sản xuất',
    [
      ['61B1-552.10', 'Phạm Văn Đội', 5],
      ['61B1-552.17', 'Thái Văn Bảo', 5],
      ['61B1-552.24', 'Điểu Krứt', 5],
    ],
  ],
]
/** Card codes rise in the order of the list. */
export const sampleCards: (StationCard & { rfid: string })[] = customers
  .flatMap(([nhom, vehicles]) => vehicles.map(([bienSo, taiXe]) => ({ nhom, bienSo, taiXe })))
  .map((card, at) => ({ rfid: `A0${2140 + at * 7}`, soNB: String(at + 1).padStart(2, '0'), ...card }))
const tanks = customers.flatMap(([, vehicles]) => vehicles.map(([, , most]) => most))

const FIRST_DAY = '2025-01-01'
const LOW_LITRES = 2500
const DELIVERY_LITRES = 12_000

function fillsOf(day: string): (StationFill & { loaiId: number })[] {
  const next = dice(Number(day.replaceAll('-', '')))
  const sunday = new Date(day).getUTCDay() === 0
  const count = (sunday ? 2 : 9) + Math.floor(next() * (sunday ? 3 : 8))
  const fills = Array.from({ length: count }, () => {
    const at = Math.floor(next() * sampleCards.length)
    const most = tanks[at]!
    const small = most < 50
    const { cot, loaiId } = small ? columns[2]! : columns[[0, 1, 3][Math.floor(next() * 3)]!]!
    const lit = round(most * (0.35 + next() * 0.6), 2)
    const minute = next() < 0.1 ? 1320 + next() * 119 : 330 + next() * 900
    const seconds = String(Math.floor(next() * 60)).padStart(2, '0')
    const the = next() < 0.05 ? '0' : sampleCards[at]!.rfid
    const g = `${showMinutes(Math.floor(minute))}:${seconds}`
    return { ngay: day, g, cot, loaiId, lit, tien: Math.round(lit * types[loaiId - 1]!.gia), the }
  })
  return fills.sort((a, b) => (a.g < b.g ? -1 : 1))
}

/** Stock, deliveries and totalisers since the station opened; the day itself counts whole. */
function history(until: string) {
  const stock: Record<number, number> = { 1: 9000, 2: 4000, 3: 85 }
  const voi: Record<string, number> = {}
  const vouchers: StockVoucher[] = []
  for (const day of daysFrom(FIRST_DAY, until)) {
    for (const { cot, loaiId, lit } of fillsOf(day)) {
      stock[loaiId]! -= lit
      voi[cot] = round((voi[cot] ?? 0) + lit, 2)
    }
    for (const { id, ten } of types.slice(0, 2))
      if (stock[id]! < LOW_LITRES) {
        const lit = id === 1 ? DELIVERY_LITRES : DELIVERY_LITRES / 3
        stock[id]! += lit
        vouchers.unshift({ ngay: day, laNhap: true, lit, ten, ghiChu: 'Xe bồn giao tại trạm' })
      }
    if (day.endsWith('-05'))
      vouchers.unshift({ ngay: day, laNhap: false, lit: 20, ten: types[2]!.ten, ghiChu: 'Cấp cho tổ máy cắt cỏ' })
  }
  return { stock, voi, phieu: vouchers }
}

function sampleFigures({ documents }: Backend, from: string, to: string, source: string): StationFigures {
  onlyInSample('Trạm bơm')
  const { fail } = documents.get<Script>('appConfig/tramBomThu') ?? {}
  if (fail) throw new Error(fail)
  const [day, now] = [today(), timeNow()]
  const past = daysFrom(from, to < day ? to : day).flatMap(fillsOf)
  const fills = past.filter(({ ngay, g }) => ngay < day || g < now)
  const { stock, phieu } = history(addDays(day, -1))
  return {
    luot: source === 'ips' ? fills.map((fill) => ({ ...fill, loaiId: undefined })) : fills,
    dsLoai: types.map(({ id, ten }) => ({ id, ten })),
    dsThe: sampleCards,
    tonKho: types.map(({ id }) => ({ NhienLieu: id, TonKho: Math.round(stock[id]! * 1000) })),
    phieu,
  }
}
