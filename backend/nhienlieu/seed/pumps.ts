// The pump station of the sample company: weeks of fills, wallets with their allocations, and cards that nobody holds yet.
import { holderOf, type Movement, postMovements, walletOf, withHistory } from '#backend/nhienlieu/functions/fuel-ledger'
import { syncStation } from '#backend/nhienlieu/jobs/fuel'
import { sampleCards } from '#backend/outside/fuel-station'
import type { Backend } from '#backend/services'
import { type CatalogAdditions, FUEL_CATALOGS, FUEL_LEDGER, type FuelWallet, type WalletSettings } from '#records/fuel'
import { addDays, instantOf, today } from '#utils/dates'
import type { SampleRecords } from '#backend/seed/index'

/** Holder, places of the cards in the station's list, litres of each allocation: diesel, petrol. */
const holders: [uid: string, cards: number[], diesel: number, petrol: number][] = [
  ['doitruong', [9], 0, 45],
  ['nv0024', [10], 0, 45],
  ['vanphong', [4], 0, 400],
  ['nv0019', [0, 1], 2600, 0],
  ['nv0021', [6, 8], 2200, 0],
  ['nv0014', [5], 0, 400],
  ['sanxuat', [], 0, 10],
]

export async function sample(backend: Backend, small: boolean): Promise<SampleRecords> {
  const { documents } = backend
  const first = addDays(today(), small ? -4 : -44)
  const settings: WalletSettings = { quanLy: ['vanphong'], xem: [], ngayBatDau: first, hanMucUngMacDinh: 50 }
  documents.set(`${FUEL_CATALOGS}/vi`, { ...settings, capNhat: new Date(), nguoiSua: 'Lê Minh Quản' })
  const groups = [...new Set(sampleCards.map(({ nhom }) => nhom!))]
  const additions: CatalogAdditions = {
    nhom: [
      ...groups.map((ten, at) => ({ id: `nhom${at + 1}`, ten, kieuThe: 'Mỗi xe 1 thẻ', khop: [ten], lamSau: false })),
      { id: 'nhom9', ten: 'Máy phát điện', kieuThe: '1 thẻ dùng chung', khop: [], lamSau: true },
    ],
    xe: {},
  }
  documents.set(`${FUEL_CATALOGS}/boSung`, { ...additions, capNhat: new Date(), nguoiSua: 'Lê Minh Quản' })

  const by = { nguoiLap: 'Đỗ Thị Văn', nguoiLapId: 'vanphong' }
  function allocate(day: string) {
    const luc = instantOf(`${day} 07:30`)!
    for (const [uid, cards, ...amounts] of holders) {
      const holder = holderOf(documents, uid)
      if (!holder) continue
      const { hoTen, maNV, phongTen } = holder
      const the = cards.map((at) => sampleCards[at]!.rfid)
      const opened: FuelWallet = { hoTen, maNV, phongTen, the, hanMucUng: uid === 'nv0019' ? 300 : null, khoa: false }
      const wallet = walletOf(documents, uid) ?? withHistory(opened, by.nguoiLap, 'Mở ví')
      const types = [
        ['1', 'Dầu DO 0,05S'],
        ['2', 'Xăng RON 95'],
      ] as const
      const movements = types.flatMap(([loaiId, loaiTen], at): Movement[] => {
        const act = {
          kieu: 'cap',
          loaiId,
          loaiTen,
          lit: amounts[at]!,
          ngay: day,
          luc,
          canCu: 'Định mức tháng',
          ghiChu: '',
        }
        return act.lit ? [{ id: `mau-${day}-${uid}-${loaiId}`, ...act, kieu: 'cap', ...by }] : []
      })
      postMovements(documents, uid, wallet, movements)
    }
  }

  if (!small) await syncStation(backend, addDays(first, -45), addDays(first, -1))
  for (let day = first; day <= today(); day = addDays(day, 15)) {
    allocate(day)
    const next = addDays(day, 14)
    await syncStation(backend, day, next < today() ? next : today())
  }
  // One allocation too many, taken back.
  const refId = `mau-${first}-sanxuat-2`
  const ngay = addDays(first, 1)
  const luc = instantOf(`${ngay} 09:10`)!
  const back = {
    kieu: 'huyCap',
    loaiId: '2',
    loaiTen: 'Xăng RON 95',
    lit: -10,
    refId,
    ghiChu: 'Cấp nhầm người',
  } as const
  postMovements(
    documents,
    'sanxuat',
    walletOf(documents, 'sanxuat')!,
    [{ id: `huy-${refId}`, ...back, ngay, luc, ...by }],
    [{ update: `${FUEL_LEDGER}/${refId}`, data: { daHoan: true } }],
  )
  await backend.runJob('fuelPumps')
  return {}
}
