// Who took fuel in the period: by card, by customer group, and fill by fill.
import { type CustomerGroup, type FuelDay, NO_CARD, type StationCard } from '#records/fuel'
import { readNumber } from '#utils/numbers'
import { gomChieu } from './period'

/** A card of the station with what the company knows of its vehicle. */
export interface FullCard extends Required<Pick<StationCard, 'rfid' | 'bienSo' | 'taiXe' | 'soNB'>> {
  to: string
  soCho: string
  ghiChu: string
  nhomId: string
  nhomTen: string
}

export const WITHOUT_CARD = { nhomId: '_khongthe', nhomTen: 'Không quẹt thẻ' }
export const KHAC = { nhomId: '_khac', nhomTen: 'Thẻ không còn trong danh mục' }
const KHONG_QUET = '(không quẹt thẻ)'

interface Sums {
  lit: number
  tien: number
  luot: number
}
export type CardRow = FullCard & Sums

export function gomTheoThe(days: readonly FuelDay[], cards: readonly FullCard[]): CardRow[] {
  const totals = new Map(gomChieu(days, 'theoDonVi').map((row) => [row.k, row]))
  const of = (code: string): Sums => {
    const { lit = 0, tien = 0, luot = 0 } = totals.get(code) ?? {}
    return { lit, tien, luot }
  }
  const known = new Set(cards.map(({ rfid }) => rfid))
  const others = [...totals.values()].filter(({ k }) => !known.has(k))
  const blank = { taiXe: '', soNB: '', to: '', soCho: '', ghiChu: '' }
  return [
    ...cards.map((card) => ({ ...card, ...of(card.rfid) })),
    ...others.map(({ k, ten }) => {
      const isNone = k === NO_CARD
      return { rfid: k, bienSo: isNone ? KHONG_QUET : ten, ...blank, ...(isNone ? WITHOUT_CARD : KHAC), ...of(k) }
    }),
  ]
}

export interface GroupRow extends Sums {
  id: string
  ten: string
  kieuThe: string
  lamSau: boolean
  /** One of the company's own groups. */
  coCauHinh: boolean
  soThe: number
}

/** The company's groups in their order, then others as they are met; lost cards and fills without a card last. */
export function groupByCustomer(rows: readonly CardRow[], configured: readonly CustomerGroup[]): GroupRow[] {
  const zero = { soThe: 0, lit: 0, tien: 0, luot: 0 }
  const groups = new Map(
    configured.map(({ id, ten, kieuThe = '', lamSau = false }): [string, GroupRow] => [
      id,
      { id, ten, kieuThe, lamSau, coCauHinh: true, ...zero },
    ]),
  )
  for (const { nhomId, nhomTen, rfid, lit, tien, luot } of rows) {
    const group = groups.get(nhomId) ?? {
      id: nhomId,
      ten: nhomTen,
      kieuThe: '',
      lamSau: false,
      coCauHinh: false,
      ...zero,
    }
    if (rfid !== NO_CARD) group.soThe++
    group.lit += lit
    group.tien += tien
    group.luot += luot
    groups.set(nhomId, group)
  }
  const place = ({ id }: GroupRow) => [KHAC.nhomId, WITHOUT_CARD.nhomId].indexOf(id)
  return [...groups.values()]
    .filter(({ coCauHinh, lit, soThe }) => coCauHinh || lit || soThe)
    .sort((a, b) => place(a) - place(b))
}

/** Teams by their letters, as the paper lists have them: "Tổ 10" before "Tổ 2". */
const teams = new Intl.Collator('vi')
const NO_TEAM = '~'

export interface TeamSum extends Sums {
  to: string
  xe: number
}

/** The rows in their order; within a group that has teams a subtotal follows each team. */
export function orderCards(rows: readonly CardRow[], inGroup: boolean): (CardRow | TeamSum)[] {
  const byTeam = inGroup && rows.some(({ to }) => to)
  const key = ({ to }: CardRow) => to || NO_TEAM
  const sorted = [...rows].sort(
    (a, b) => (byTeam ? teams.compare(key(a), key(b)) : 0) || b.lit - a.lit || teams.compare(a.bienSo, b.bienSo),
  )
  if (!byTeam) return sorted
  return sorted.flatMap((row, at) => {
    if (sorted[at + 1] && key(sorted[at + 1]!) === key(row)) return [row]
    const team = sorted.filter((one) => key(one) === key(row))
    const total = (field: keyof Sums) => team.reduce((sum, one) => sum + one[field], 0)
    const sums = { lit: total('lit'), tien: total('tien'), luot: total('luot') }
    return [row, { to: row.to || '(chưa xếp tổ)', xe: team.length, ...sums }]
  })
}

export interface FillRow {
  ngay: string
  gio: string
  cot: string
  loai: string
  lit: number
  the: string
  /** The holder of the wallet that pays the card. */
  nguoi: string
  bienSo: string
  soNB: string
  taiXe: string
  nhomId: string
  nhomTen: string
}

interface Known {
  cards: readonly FullCard[]
  /** Who held a card at a time, `YYYY-MM-DD HH:MM`. */
  holderThen: (card: string, time: string) => { hoTen?: string } | undefined
  typeName: (id: unknown) => string
  /** Fuel type by pump column. */
  columns: ReadonlyMap<string, string>
}

/** Every fill of these days, the newest first. */
export function gomLuot(days: readonly FuelDay[], { cards, holderThen, typeName, columns }: Known): FillRow[] {
  const known = new Map(cards.map((card) => [card.rfid, card]))
  const rows = days.flatMap(({ date, gd = [] }) =>
    gd.map(({ g, cot, loai, lit, the }): FillRow => {
      const card = known.get(the)
      const isNone = the === NO_CARD
      const { nhomId, nhomTen } = isNone ? WITHOUT_CARD : (card ?? KHAC)
      return {
        ngay: date,
        gio: g || '',
        cot,
        loai: typeName(loai) || columns.get(cot) || '',
        lit: readNumber(lit) ?? 0,
        the,
        nguoi: holderThen(the, `${date} ${g}`)?.hoTen ?? '',
        bienSo: isNone ? KHONG_QUET : card ? card.bienSo : `Thẻ ${the}`,
        soNB: card?.soNB ?? '',
        taiXe: card?.taiXe ?? '',
        nhomId,
        nhomTen,
      }
    }),
  )
  return rows.sort((a, b) => (`${a.ngay} ${a.gio}` < `${b.ngay} ${b.gio}` ? 1 : -1))
}

/** Days from before fills were kept one by one. */
export const daysWithoutFills = (days: readonly FuelDay[]) =>
  days.filter(({ soLuot = 0, gd }) => soLuot > 0 && !gd).length

/** A unit that has reported within ten minutes is live. */
export const isLive = (last: Date | undefined, now: Date) => !!last && now.getTime() - last.getTime() < 600_000
