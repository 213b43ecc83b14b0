// Two weeks of the centrifuge: trucks, feed tanks, machines, transfers, storage lots and what was shipped of them. All
// figures follow from the trucks that the season sent there, so that every book tells the same.
import { dice } from '#backend/seed/dice'
import { receivedTrucks, WORKBOOK_DAYS as DAYS } from '#backend/eudr/seed/tanks'
import type { Backend } from '#backend/services'
import {
  EXPORT_SLIPS,
  type ExportSlip,
  FAC,
  type FeedBatch,
  type Indicators,
  type AmmoniaKind,
  STORAGE_LOTS,
  type StorageLot,
  type TransferRow,
  type TruckRow,
  WORKBOOK_DAYS,
  type WorkbookDay,
} from '#records/latex-workbook'
import { FINISHED_LOTS } from '#records/finished-lots'
import { COL } from '#records/garden'
import type { ReceptionPoint } from '#records/units'
import { transferMass, truckMass } from '#sanxuat/lytam/core/masses'
import { tonLo } from '#sanxuat/lytam/core/stock'
import { mirrorId, mirrorOf, originOf } from '#sanxuat/lytam/origin'
import { addDays, daysFrom, showMinutes, today } from '#utils/dates'
import { round } from '#utils/numbers'
import type { SampleRecords } from '#backend/seed/index'

const LOT_KG = 25_000 // kg, when a tank is closed
const FILLING_LITRES = 4_000 // litres of a transfer tank
const LEADER = 'Nguyễn Văn Bình (mẫu)'

/**
 * The sections are required here because the steps below write into them straight away; the stored
 * type lets them be absent.
 */
type Day = Required<Pick<WorkbookDay, 'xe' | 'ho' | 'may' | 'tc' | 'clNgay' | 'phuPham' | 'ptn'>> & WorkbookDay
type Lot = StorageLot & Required<Pick<StorageLot, 'nhap' | 'xuat' | 'kn' | 'xuLy'>>

/**
 * Trucks fill feed tanks on their day, the centrifuge works these off the next day, and its
 * transfers fill storage lots. Closed lots are then tested and shipped, and at the end each lot is
 * mirrored. Later steps change the same `days` and `lots` objects that earlier ones made.
 */
export function sample(backend: Backend): SampleRecords {
  const random = dice(21)
  const between = (from: number, to: number, decimals = 0) => round(from + random() * (to - from), decimals)
  const now = today()
  const received = receivedTrucks(backend)
  const points = new Map(backend.documents.list<ReceptionPoint>(COL.to).map(({ id, data }) => [id, data.ten_to]))
  const days = new Map<string, Day>()
  const lots: Lot[] = []

  const written = (day: string) => ({ suaLuc: `${day}T02:00:00.000Z`, suaBoi: LEADER })
  // Total solids follow from the dry content, 2 to 2.6 points above it. Callers that need other
  // values spread this first and then overwrite single fields.
  const latex = (drc: number, nh3: number): Indicators => ({
    drc,
    tsc: round(drc + between(2, 2.6, 2), 2),
    nh3,
    ph: between(9.8, 10.3, 2),
    vfa: between(0.018, 0.04, 3),
    mg: between(20, 62),
    koh: between(0.38, 0.48, 2),
  })

  function reception(day: string, book: Day) {
    const { trucksFor, lots: gardens } = received(day)
    const trucks = trucksFor(FAC)
    // One truck of today still waits to be taken over from the weighbridge.
    for (const [at, truck] of trucks.slice(0, day === now ? 1 : undefined).entries()) {
      const { _delivery: handover, _tripNo: trip = 1 } = truck
      // One truck fills one feed tank, and its place in the day numbers both. `dryOf` finds the
      // trucks of a tank again through this number.
      const tank = String(at + 1)
      // The name of the unit falls back to its id and then to null. Today's row has no tank yet.
      const row: TruckRow = {
        stt: at + 1,
        doi: truck.donVi,
        to: points.get(handover?.idbophan ?? '') ?? handover?.idbophan ?? null,
        xe: truck.soXe,
        kgGiao: truck.muNuoc,
        nhan: Math.round(truck.muNuoc),
        ...latex(truck.drc, between(0.18, 0.3, 3)),
        ho: day === now ? null : tank,
        wex: {
          id: truck.id,
          soXe: truck.soXe,
          ngay: truck.ngay,
          trip,
          dvcs: truck.wexDvcs,
          soCt: truck.soCt,
          thuMua: false,
        },
        plotCodes: gardens.get(truck.id) ?? [],
        ...written(day),
      }
      book.xe[`x${day}-${tank}`] = row
      // Today's trucks are booked in but have no feed tank, so nothing below applies to them.
      if (day === now) continue
      const before = latex(round(truck.drc - 0.1, 2), between(0.2, 0.3, 3))
      const diluted = truck.drc > 34 || before.vfa! > 0.05
      // The first tank of a day is HA; the others are LA when the day of the month divides by
      // three. Doses follow the received weight: 10 000 kg gets 28 of ammonia.
      const batch: FeedBatch = {
        hoSo: tank,
        loai: at && Number(day.slice(8)) % 3 === 0 ? 'LA' : 'HA',
        ngayLT: addDays(day, 1),
        kgMu: null,
        qkMu: null,
        tgKhuayPh: 30,
        tgLangPh: 15,
        tl: before,
        hc: {
          nuoc: diluted ? 500 : null,
          nh3: round(row.nhan! * 0.0028, 1),
          dahp: before.mg! > 50 ? 3.5 : null,
          tmtd: 1.2,
        },
        tgKhuayGio: 1,
        tgLangGio: between(8, 10),
        nl: { ...latex(before.drc!, between(0.45, 0.55, 3)), mg: between(12, 35) },
        ghiChu: null,
        calc: { drcMuc: null, nh3Muc: 0.5 },
        ...written(day),
      }
      book.ho[`h${day}-${tank}`] = batch
    }
  }

  // At most one lot of each kind is open, with status 'nap'. It is reused day after day until
  // `centrifuging` closes it; the next call then starts another.
  function lotFor(kind: AmmoniaKind, day: string): Lot {
    const open = lots.find(({ loai, status }) => loai === kind && status === 'nap')
    if (open) return open
    // Lots are never taken out of the list, so no number comes twice: the first is 3, with code
    // 3.1 and B03 in its id.
    const bon = 3 + lots.length
    const nam = Number(day.slice(0, 4))
    const lot: Lot = {
      id: `${FAC}_${nam}_B${String(bon).padStart(2, '0')}_1`,
      factory: FAC,
      bon,
      loai: kind,
      nam,
      lan: 1,
      code: `${bon}.1`,
      status: 'nap',
      ngayBatDau: day,
      ngayDay: null,
      nhap: {},
      xuat: {},
      kn: {},
      xuLy: {},
      ghiChu: null,
      taoLuc: new Date(`${day}T03:00:00Z`),
      taoBoi: LEADER,
    }
    lots.push(lot)
    return lot
  }

  function centrifuging(day: string, book: Day) {
    // The latex received yesterday is worked today, so the first day of the period has nothing to
    // centrifuge.
    const before = days.get(addDays(day, -1))
    if (!before) return
    // Goes from the feed tanks of a kind to the trucks poured into them and adds up their dry
    // rubber; an unknown mass counts as 0.
    const dryOf = (kind: AmmoniaKind) =>
      Object.values(before.ho)
        .filter(({ loai }) => loai === kind)
        .flatMap(({ hoSo }) => Object.values(before.xe).filter(({ ho }) => ho === hoSo))
        .reduce((total, truck) => total + (truckMass(truck).qk ?? 0), 0)
    // Minutes since midnight at which the next transfer tank is full. Both kinds share it, so LA
    // goes on where HA stopped: 09:20, 11:30, 13:40 and so on.
    let full = 9 * 60 + 20
    let fed = 0
    for (const kind of ['HA', 'LA'] as const) {
      const dry = dryOf(kind)
      if (!dry) continue
      fed += dry
      const drc = between(60.1, 60.6, 2)
      const nh3 = kind === 'HA' ? between(0.68, 0.72, 3) : between(0.26, 0.28, 3)
      const lot = lotFor(kind, day)
      // Nine tenths of the dry rubber end up in the concentrate. 6 000 kg dry at 60.5 % gives 5
      // 400 / 0.605 / 0.94 = 9 495 litres, filled as 4 000, 4 000 and 1 495.
      let litres = Math.round((dry * 0.9) / (drc / 100) / 0.94)
      const fill = { kg: 0, lit: 0, n: 0, drc, tsc: round(drc + between(1.2, 1.5, 2), 2) }
      // Today stops at 13:00, so at most the fills of 09:20 and 11:30 are booked, both kinds taken
      // together.
      while (litres > 0 && (day !== now || full < 13 * 60)) {
        const lit = Math.min(FILLING_LITRES, litres)
        litres -= lit
        // Counts on across both kinds, which keeps the keys of the day unique and lets the two
        // transfer tanks take turns.
        const number = Object.keys(book.tc).length + 1
        // Additives are reckoned from the kilograms in the tank. For 4 000 litres, 3 760 kg,
        // raising ammonia from 0.22 to 0.70 % takes 3 760 × 0.48 / 100 = 18 kg.
        const row: TransferRow = {
          stt: number,
          bonTC: String(((number - 1) % 2) + 1),
          loai: kind,
          gioDay: showMinutes(full),
          lit,
          tyTrong: 0.94,
          kgTay: null,
          tscNhanh: fill.tsc,
          nh3L1: between(0.2, 0.24, 3),
          nh3BoSung: round((lit * 0.94 * (nh3 - 0.22)) / 100, 1),
          laurat: round((lit * 0.94 * 0.03) / 10, 1),
          tmtd: round((lit * 0.94 * (kind === 'HA' ? 0.01 : 0.025)) / 25, 2),
          nh3L2: nh3,
          bonTT: String(lot.bon),
          loId: lot.id,
          caTruong: LEADER,
          ghiChu: null,
          ...written(day),
        }
        // The mass is worked out from the finished row, so it can only be set afterwards.
        row.kg = transferMass(row)
        book.tc[`t${day}-${number}`] = row
        fill.kg += row.kg
        fill.lit += lit
        fill.n++
        full += 130
      }
      if (!fill.n) continue
      if (day === now) Object.assign(fill, { drc: null, tsc: null }) // the day's sample is taken in the evening
      else
        book.clNgay[kind] = {
          ...latex(drc, nh3),
          tsc: fill.tsc,
          mg: between(12, 30),
          mst: between(320, 520),
          nguoiTest: 'Phòng KN (mẫu)',
          ghiChu: null,
          ...written(day),
        }
      lot.nhap[day] = fill
      // Checked once the day's fill is in the lot. A fill is not split between lots, so a lot may
      // end above the limit.
      if (tonLo(lot).ton >= LOT_KG) Object.assign(lot, { status: 'day', ngayDay: day })
    }
    if (!fed) return
    // Today the second run is still open and has no end. On other days machine 3 also runs at
    // night, from 22:00 past midnight to 01:30.
    for (const machine of [1, 2, 3])
      book.may[machine] = {
        cyc:
          day === now
            ? [
                { bd: '06:10', kt: '08:45' },
                { bd: '09:15', kt: null },
              ]
            : [
                { bd: '06:10', kt: showMinutes(8 * 60 + between(35, 50)) },
                { bd: '09:15', kt: showMinutes(11 * 60 + between(40, 55)) },
                ...(machine === 3 ? [{ bd: '22:00', kt: '01:30' }] : []),
              ],
        ghiChu: null,
        ...written(day),
      }
    if (day !== now) {
      // Dry rubber lost to the by-products, turned into wet kilograms below: of 10 000 kg fed, 650
      // kg of skim at 45 % weigh 1 444 kg and 120 kg of coagulum at 50 % weigh 240 kg.
      const [skim, coagulum] = [fed * 0.065, fed * 0.012]
      book.phuPham = {
        skim: { nKg: Math.round(skim / 0.45), nDrc: 45, xKg: null, xDrc: null, tKg: null, tQk: null, ...written(day) },
        dong: {
          nKg: Math.round(coagulum / 0.5),
          nDrc: 50,
          xKg: null,
          xDrc: null,
          tKg: null,
          tQk: null,
          ...written(day),
        },
      }
    }
  }

  // Oldest day first, because `centrifuging` looks up the book of the day before and lots fill up
  // over several days.
  for (const day of daysFrom(addDays(now, -DAYS), now)) {
    const book: Day = {
      factory: FAC,
      ngay: day,
      updatedAt: new Date(`${day}T02:00:00Z`),
      updatedBy: 'admin',
      xe: {},
      ho: {},
      may: {},
      tc: {},
      clNgay: {},
      phuPham: {},
      ptn: {},
    }
    days.set(day, book)
    reception(day, book)
    centrifuging(day, book)
  }

  const slips: ExportSlip[] = []
  // Picked before the loop changes any status, so `at` is the place in the order of opening.
  const closed = lots.filter(({ status }) => status === 'day')
  for (const [at, lot] of closed.entries()) {
    // A lot is tested the day after it was closed and can leave the day after that. What would lie
    // in the future is left out.
    const tested = addDays(lot.ngayDay!, 1)
    if (tested > now) continue
    lot.kn[`k${lot.id}`] = {
      ngay: tested,
      loaiMau: 'xuat',
      soCC: `${String(40 + at).padStart(3, '0')}/KN`,
      ...latex(60.3, lot.loai === 'HA' ? 0.7 : 0.27),
      tsc: 61.7,
      mg: 18,
      mst: between(690, 900),
      nhot: 85,
      nguoiTest: 'Phòng KN (mẫu)',
      ghiChu: null,
      mau: { v1: 500, v2: 500, v3: 500, nguoiLay: LEADER, giamSat: null },
      ...written(tested),
    }
    const leaves = addDays(tested, 1)
    if (at > 1 || leaves > now) continue
    // The first lot left whole and is finished, of the second one tank lorry was filled.
    const { ton } = tonLo(lot)
    // The second half is what the first leaves, so rounding loses nothing: 26 001 kg goes as 13
    // 001 and 13 000.
    const loads = at ? [12_000] : [Math.round(ton / 2), ton - Math.round(ton / 2)]
    const id = `d-mau-${at + 1}`
    // The first lot leaving in March 2025 would have XH2503-01.
    const so = `XH${leaves.slice(2, 7).replace('-', '')}-${String(at + 1).padStart(2, '0')}`
    const khachHang = 'Công ty Găng tay Lộc Thành'
    slips.push({
      id,
      factory: FAC,
      so,
      ngay: leaves,
      chiThi: `CTL-MAU${at + 1}`,
      khachHang,
      hanGio: '15:00',
      hanNgay: leaves,
      congNhan: 'Tổ xuất hàng',
      kyMaHieu: null,
      rows: loads.map((kg, nth) => ({
        id: `d${id}-${nth + 1}`,
        soXe: `61H-00${at}.1${nth}`,
        loId: lot.id,
        loai: lot.loai,
        code: lot.code,
        kg,
        baoBi: at ? 'iso' : 'flexi',
        moTa: null,
        mau: `M${lot.code}`,
      })),
      taoLuc: new Date(`${leaves}T02:00:00Z`),
      taoBoi: LEADER,
      ...written(leaves),
    })
    // The lot's own book repeats the kilograms of the slip under the slip's id; the two must stay
    // equal.
    lot.xuat[id] = { ngay: leaves, kg: loads.reduce((total, kg) => total + kg, 0), so, khach: khachHang }
    Object.assign(lot, at ? { status: 'xuat' } : { status: 'het', ngayKetThuc: leaves })
  }

  // Traceability has a copy of each lot.
  const mirrors: Record<string, object> = {}
  // Done after shipping, so that the copies are made of lots in their final state, and before the
  // lots are stored, because each gets a reference to its copy.
  for (const lot of lots) {
    const origin = originOf(lot, Object.fromEntries(days))
    const luc = `${now}T00:00:00.000Z`
    const id = mirrorId(lot.id)
    mirrors[`${FINISHED_LOTS}/${id}`] = mirrorOf(lot, origin, luc)
    lot.eudr = { id, luc, soLoVuon: origin.plotCodes.length, xeThieuLo: origin.xeThieuLo }
  }

  // The id moves from the data into the path.
  const stored = <Data extends { id: string }>(name: string, rows: readonly Data[]) =>
    Object.fromEntries(rows.map(({ id, ...data }) => [`${name}/${id}`, data]))
  return {
    ...Object.fromEntries([...days].map(([day, book]) => [`${WORKBOOK_DAYS}/${FAC}_${day}`, book])),
    ...mirrors,
    ...stored(STORAGE_LOTS, lots),
    ...stored(EXPORT_SLIPS, slips),
  }
}
