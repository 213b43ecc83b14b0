/*
 * Checks the reports on feed tanks and stock, and the origin of a storage lot, against small books
 * written out by hand and keyed by day. The fixtures are packed tightly: a row often stands for
 * one branch of the code, so that changing a date, a kind or a mass moves it into another list.
 * The expected lists are compared in their order, which is therefore part of what is checked. In
 * the last test the results build on each other, as the origin found for a lot is handed on to its
 * mirror.
 */
import { expect, test } from 'vitest'
import type { ExportSlip, StorageLot, WorkbookDay } from '#records/latex-workbook'
import { daysOfOrigin, mirrorOf, originOf } from './origin'
import { feedTanks, stockMovement } from './reports'

/**
 * `data` is spread last and replaces whole fields: a test that gives `nhap` gives all of its days.
 * The cast allows a lot with just the fields that a test needs.
 */
const lot = (data: Partial<StorageLot>) =>
  ({
    id: 'L',
    factory: 'A2',
    bon: 3,
    loai: 'HA',
    nam: 2026,
    lan: 1,
    code: '3.1',
    status: 'day',
    ngayBatDau: '2026-03-10',
    ...data,
  }) as StorageLot

test('feed tanks: what waits, what runs, and what the books lack', () => {
  // Tank 2 shows up in neither list: it names no kind and so counts as HA, which was made on 9
  // March, before the chosen day.
  const days: Record<string, WorkbookDay> = {
    '2026-03-08': {
      xe: { x: { ho: '1', nhan: 1000, drc: 30 }, y: { ho: '1', nhan: 500 }, z: { ho: '8', xe: '61H-8' } },
      ho: {
        a: { hoSo: '1', ngayLT: '2026-03-09', loai: 'LA' }, // only HA was made on that day
        b: { hoSo: '2', ngayLT: '2026-03-09' },
        c: { hoSo: '3' },
      },
    },
    '2026-03-09': {
      tc: { t: { loai: 'HA', kg: 900 } },
      clNgay: { HA: { drc: 60 } },
      ho: { d: { hoSo: '4', ngayLT: '2026-03-10', kgMu: 50 } },
    },
    '2026-03-10': {
      tc: { t: { loai: 'HA', kg: 100 } },
      ho: {
        e: { hoSo: '5', ngayLT: '2026-03-11', tgLangGio: 6.5 },
        f: { hoSo: '6', ngayLT: '2026-03-12', tgLangGio: 6.5 },
        g: { hoSo: '7', ngayLT: '2026-03-10', loai: 'LA' },
      },
    },
  }
  const { cho, dang, viec } = feedTanks(days, '2026-03-10')
  expect(dang).toMatchObject([{ hoSo: '4', kg: 50, tt: 'Đang ly tâm hôm nay' }])
  expect(cho.map(({ hoSo, tt, loi }) => [hoSo, tt, loi])).toEqual([
    ['1', 'Quá ngày ly tâm 09/03/2026 — chưa có bồn trung chuyển Latex LA', true],
    ['3', 'Chưa ghi ngày ly tâm', true],
    ['5', 'Chờ ly tâm 11/03/2026', false],
    ['6', 'Chờ ly tâm 12/03/2026', false],
    ['7', 'Ly tâm hôm nay — chưa có bồn trung chuyển', false],
  ])
  // 1000 + 500 kg came from the two trucks of tank 1.
  expect(cho[0]).toMatchObject({ kg: 1500, qk: null }) // one truck has no DRC yet
  // Tasks follow the day whose book is being walked, not their own date, so the one for 9 March
  // stands between two of 8 March. Tank 6 has settled 6.5 hours like tank 5, but its turn is two
  // days off, so it gives no task yet.
  expect(viec.map(({ so, ngay, text }) => [so, ngay, text])).toEqual([
    ['xe', '2026-03-08', 'Xe 61H-8 đổ vào hồ 8, sổ hồ tiếp liệu ngày đó chưa có hồ 8'],
    ['tc', '2026-03-09', 'Hồ 1: ngày ly tâm 09/03/2026 nhưng sổ bồn trung chuyển ngày đó chưa có Latex LA'],
    ['ho', '2026-03-08', 'Hồ 3 (sổ 08/03/2026) chưa ghi "Ngày ly tâm"'],
    ['cl', '2026-03-10', 'Ngày 10/03/2026 chưa có DRC mẫu ngày của Zudor AD'],
    ['ho', '2026-03-10', 'Hồ 5 mới lắng 6,5 giờ (< 8) — chưa được ly tâm'],
  ])
})

test('stock movement: one unknown DRC leaves a dry weight open, a rest below half a kilo does not', () => {
  const day = '2026-03-10'
  // Lot b holds 0.3 kg without a DRC, and would leave the dry stock of HA open if it were counted.
  // Lot c has a DRC only from 12 March, two days after the day of the report.
  const lots = [
    lot({
      id: 'a',
      nhap: { [day]: { kg: 1000, lit: 1, n: 1, drc: 60 } },
      xuat: { s: { ngay: '2026-03-11', kg: 400 } },
    }),
    lot({ id: 'b', nhap: { [day]: { kg: 0.3, lit: 1, n: 1 } } }),
    lot({ id: 'c', loai: 'LA', nhap: { [day]: { kg: 10, lit: 1, n: 1 } }, kn: { k: { ngay: '2026-03-12', drc: 61 } } }),
  ]
  const slip = (ngay: string, loId: string, kg: number) =>
    ({ id: ngay + loId, ngay, factory: 'A2', rows: [{ id: 'd', loai: 'HA', loId, kg }] }) as ExportSlip
  const book: WorkbookDay = {
    tc: { t: { loai: 'HA', kg: 1000 } },
    clNgay: { LA: { drc: 60 } },
    phuPham: { skim: { nKg: 200, nDrc: 45 } },
  }
  const arrival = { xe: { x: { lit: 900, can1: 1500, can2: 500, drc: 30 }, y: { nhan: 500 } } }
  const found = stockMovement({ day, book, arrival, lots, slips: [slip(day, 'a', 50), slip('2026-03-11', 'a', 400)] })
  // The slip and the shipment of 11 March do not count yet, so 1000 kg are in stock, at 60% 600
  // dry. The 50 kg shipped take the DRC of their lot: 30 dry.
  expect(found.HA).toEqual({ nKg: 1000, nDrc: null, nQk: null, xKg: 50, xDrc: 60, xQk: 30, tKg: 1000, tQk: 600 })
  // Nothing shipped is a known zero, while its DRC stays open, as there is nothing to divide by.
  expect(found.LA).toMatchObject({ nKg: 0, nQk: 0, xKg: 0, xQk: 0, xDrc: null, tKg: 10, tQk: null })
  expect(found.skim).toMatchObject({ nQk: 90, xQk: null, tKg: null })
  // The first truck weighs 1500 - 500 = 1000 kg, the second brings 500. The DRC of 30 comes from
  // 300 / 1000, thus without the truck that has none.
  expect(found.nl).toEqual({ lit: 900, kg: 1500, qk: 300, n: 2, drc: 30, chuaDRC: 1 })
  // A slip that names a lot which is not in the list still counts with its mass, 50 + 5, but opens
  // the dry weight and the DRC.
  const open = stockMovement({ day, book, arrival, lots, slips: [slip(day, 'a', 50), slip(day, 'gone', 5)] })
  expect(open.HA).toMatchObject({ xKg: 55, xQk: null, xDrc: null })
})

test('the origin of a lot goes back over its feed tanks to trucks and gardens', () => {
  const own = lot({
    nhap: { '2026-03-11': { kg: 400, lit: 1, n: 1 }, '2026-03-10': { kg: 500, lit: 1, n: 2 } },
    xuLy: { l: { ngay: '2026-03-12', kgThayDoi: -15 } },
    xuat: { s: { ngay: '2026-03-13', kg: 600 } },
  })
  // The days reach back to two days before the first filling on 10 March, and are sorted although
  // `nhap` is not.
  expect(daysOfOrigin(own)).toEqual(['2026-03-08', '2026-03-09', '2026-03-10', '2026-03-11'])
  const wex = { id: 'w1', soXe: '61H', ngay: '2026-03-09', trip: 2, dvcs: '', soCt: '', thuMua: false }
  const days: Record<string, WorkbookDay> = {
    '2026-03-09': {
      xe: {
        x: { ho: '1', doi: 'Veloa', nhan: 700, plotCodes: ['B2', 'A1'], wex },
        y: { ho: '2', doi: 'Ubrel', nhan: 300, plotCodes: ['C3'] },
        z: { ho: '1', nhan: 100 },
      },
      ho: { a: { hoSo: '1', ngayLT: '2026-03-10' }, b: { hoSo: '2', ngayLT: '2026-03-10', loai: 'LA' } },
    },
    '2026-03-10': {
      tc: { t: { loId: 'L' }, u: { loId: 'other' } },
      may: { 2: { cyc: [{ bd: '22:00', kt: '01:00' }] }, 3: {} },
    },
  }
  const origin = originOf(own, days)
  // Truck y is left out because its tank 2 was centrifuged as LA, while the lot is HA. Truck z
  // counts with its 100 kg under '?', and as the one truck without plots. For 11 March there was a
  // filling but no tank.
  expect(origin).toMatchObject({
    doi: { Veloa: 700, '?': 100 },
    plotCodes: ['A1', 'B2'],
    vehicleRefs: [{ deliveryId: 'w1', soXe: '61H', ngay: '2026-03-09', tripNo: 2, kg: 700 }],
    xeThieuLo: 1,
    ngayThieuHo: ['2026-03-11'],
  })
  // The run from 22:00 to 01:00 passes midnight and gives 180 minutes; machine 3 has no runs and
  // is dropped.
  expect(origin.ngays[0]).toMatchObject({
    kgVaoLo: 500,
    may: [{ k: '2', hd: 180 }],
    ho: [{ hoSo: '1', _ngay: '2026-03-09' }],
  })
  expect(origin.ngays[0]!.tc).toHaveLength(1)
  const mirror = mirrorOf(own, origin, 'now')
  // 500 + 400 - 15 = 885: the treatment of 12 March changes the mass, but the 600 kg shipped are
  // not taken off. The fillings come out by day, so the one with `n: 2` is first.
  expect(mirror).toMatchObject({
    totalKg: 885,
    totalBales: 885,
    totalWeight: 885,
    kgDaXuatLyTam: 600,
    status: 'done',
    binYear: '2026',
    lastFillDate: '2026-03-11',
    declaredSource: { plotCodes: ['A1', 'B2'] },
    dailyFills: [{ feedingCode: 'Ly Tâm (2 lượt TC)' }, { kg: 400 }],
  })
  // Without any filling the production date falls back to the day on which the lot was begun.
  const empty = mirrorOf(lot({ status: 'nap' }), originOf(lot({}), {}), 'now')
  expect(empty).toMatchObject({ dailyFills: [], lastFillDate: '', productionDate: '2026-03-10', status: 'open' })
})
