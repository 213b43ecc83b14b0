// What happens at the gates of the sample factories: the field's notes of the latex it sent, gardens of other owners that
// sell theirs, with their receipts, and the factories' own tests. The season's trucks, the garden map and the batches are stored before.
import type { Backend } from '#backend/services'
import { DELIVERY_NOTES, type DeliveryNote, TAPPING_SESSIONS, type TappingSession } from '#records/delivery-notes'
import { FACTORY_RECEIPTS, type FactoryReceipt } from '#records/factory-receipts'
import { APP_SETTINGS, GARDEN_MAP, type GardenMapDocument } from '#records/garden-map'
import { HARVEST, type HarvestRecord } from '#records/harvest'
import { MATERIAL_RECEIPTS, type MaterialReceipt } from '#records/material-receipts'
import { PRODUCTION_BATCHES, type ProductionBatch } from '#records/production-batches'
import { QUALITY_TESTS, type QualityTest } from '#records/quality-tests'
import { SUPPLIER_GARDENS, type SupplierGarden } from '#records/supplier-gardens'
import { plotsOfMap } from '#sanxuat/gardens/core/garden-plots'
import { addDays, dayOf, instantOf, today } from '#utils/dates'
import { dryRubber } from '#utils/dry-rubber'
import { round } from '#utils/numbers'
import { settings } from '#utils/settings'
import { dice } from '#backend/seed/dice'
import type { SampleRecords } from '#backend/seed/index'

const DAYS = 14
const MAX_TRUCKS = 6 // notes of a day
const SESSIONS = ['A', 'B', 'C', 'D']

const owners = ['Nguyễn Văn Hòa', 'Trần Thị Bông', 'Điểu Krai', 'Lê Quang Phú', 'Phạm Thị Gái', 'Huỳnh Văn Tư']
const villages = ['Ấp 2, xã Lộc An', 'Ấp 5, xã Lộc Thịnh', 'Thôn Bù Xăng, xã Đắk Ơ']

/**
 * Builds everything in memory and returns it by path; nothing is written here. Harvest records,
 * the garden map and batches are read from the store and must already be in it, or the parts made
 * from them stay empty.
 */
export function sample({ documents }: Backend): SampleRecords {
  const records: SampleRecords = {}
  // Both helpers below draw from this one roll, so a draw added or removed in the middle shifts
  // the values of whatever is drawn after it.
  const roll = dice(811)
  // Spreads a roll evenly over the range, then rounds: a roll of 0.5 between 7 and 8 gives 7.5.
  const between = (from: number, to: number, decimals = 1) => round(from + roll() * (to - from), decimals)
  const pick = <Item>(list: readonly Item[]) => list[Math.floor(roll() * list.length)]!

  // Without a stored map the text is empty and parsing is skipped, since JSON.parse would throw on
  // it. There are then no plots, no squads and no tapping sessions.
  const { data = '' } = documents.get<GardenMapDocument>(`${APP_SETTINGS}/${GARDEN_MAP}`) ?? {}
  const plots = data ? plotsOfMap(JSON.parse(data)).filter(({ status }) => status === 'KD') : []
  const squads = [...new Set(plots.map(({ squad }) => squad))]
  // Deals a squad's plots out to the four sessions in turn: its 1st, 5th and 9th go to A, its 2nd
  // and 6th to B. The second filter counts within the squad because the first has already narrowed
  // the list.
  const plotsOf = (squad: string, session: string) =>
    plots.filter((plot) => plot.squad === squad).filter((_, at) => SESSIONS[at % SESSIONS.length] === session)
  for (const squad of squads)
    for (const name of SESSIONS)
      records[`${TAPPING_SESSIONS}/${squad}-${name}`] = {
        gardenId: squad,
        name,
        isActive: true,
        plotIds: plotsOf(squad, name).map(({ id }) => id),
      } satisfies TappingSession

  // Counts down from 14 to 0, so it covers fifteen days, oldest first, with today as the last.
  for (let ago = DAYS; ago >= 0; ago--) {
    const day = addDays(today(), -ago)
    // Today's trucks are on their way: their notes look like yesterday's.
    const weighed = addDays(today(), -Math.max(ago, 1))
    // For both today and yesterday this asks for yesterday's trucks. A truck with no weight or no
    // rubber content is left out, as a missing value counts as 0.
    const trucks = documents
      .list<HarvestRecord>(HARVEST, { where: [['importDate', '==', weighed]] })
      .map((found) => found.data)
      .filter(({ source, muNuoc = 0, drc = 0 }) => source === 'WEX' && muNuoc > 0 && drc > 0)
    for (const [at, { soXe = '', donVi = '', muNuoc = 0, drc = 0 }] of trucks.slice(0, MAX_TRUCKS).entries()) {
      // The squad is found by the ending of the unit's name. If none fits, the whole name is used,
      // and the note then lists no plots.
      const squad = squads.find((name) => donVi.endsWith(name)) ?? donVi
      // Sessions take turns by day: 14 days ago is A, 13 days ago B, 10 days ago A again, and
      // today C, from 14 % 4 = 2.
      const session = SESSIONS[(DAYS - ago) % SESSIONS.length]!
      // One to four neighbouring plots, starting one further along for each truck. Near the end of
      // the session's list the slice comes out shorter, or empty.
      const tapped = plotsOf(squad, session).slice(at, at + 1 + Math.floor(roll() * 4))
      // The field's own reading differs a little from the weighed one: 30 becomes something from
      // 28.4 to 32.3. The dry weight below follows from this reading, so the note agrees with
      // itself.
      const [grossWeight, drcPercent] = [Math.round(muNuoc), round(drc + between(-1.6, 2.3), 1)]
      // Of today's trucks the first and fourth are still pending and the others in transit; on
      // earlier days all are received.
      const waits = !ago && at % 3 === 0
      // Numbered by day and place in the list: the first note of 2025-03-07 is GN25030701. Tapping
      // and entry hours both move with at % 3, so a note is entered 1 hour 40 minutes after
      // tapping, such as 05:30 and 07:10.
      records[`${DELIVERY_NOTES}/${day}-${at + 1}`] = {
        deliveryNo: `GN${day.slice(2).replaceAll('-', '')}${String(at + 1).padStart(2, '0')}`,
        tappingTime: instantOf(`${day} 0${5 + (at % 3)}:30`),
        gardenCode: squad,
        team: donVi,
        tappingSession: session,
        plotIds: tapped.map(({ id }) => id),
        plotNames: tapped.map(({ name }) => name),
        eudrCompliant: true,
        materialType: 'latex',
        grossWeight,
        drcPercent,
        dryWeight: dryRubber(grossWeight, drcPercent),
        status: ago ? 'received' : waits ? 'pending' : 'in_transit',
        vehicleNo: soXe,
        deliveryPerson: pick(owners),
        notes: '',
        productType: 'svr',
        grade: at % 4 ? 'grade1' : 'grade2',
        phValue: between(7, 8),
        nh3Percent: between(0.01, 0.03, 3),
        sealStatus: 'sealed',
        createdAt: instantOf(`${day} 0${7 + (at % 3)}:10`),
        createdBy: 'sanxuat',
      } satisfies DeliveryNote
    }
  }

  // Each owner gets one garden and one receipt, tied together by the same vuon- id and VC code.
  for (const [at, ownerName] of owners.entries()) {
    const createdAt = instantOf(addDays(today(), -200 + at * 25))
    // The third and sixth gardens are pending and have no certificate date; the fifth has no
    // location. Certificates never predate the garden's entry: the first was entered 200 days ago
    // and certified 180 days ago, while for the fifth both fall 100 days ago.
    records[`${SUPPLIER_GARDENS}/vuon-${at + 1}`] = {
      code: `VC${String(at + 1).padStart(3, '0')}`,
      area: between(1.5, 12),
      ownerName,
      ownerPhone: `0000 000 ${200 + at}`,
      address: villages[at % villages.length]!,
      location:
        at === 4
          ? null
          : { lat: round(settings.centre.lat + at / 90, 5), lng: round(settings.centre.lng - at / 70, 5) },
      eudrStatus: at % 3 === 2 ? 'pending' : 'compliant',
      eudrCertDate: at % 3 === 2 ? null : addDays(today(), -180 + at * 20),
      createdAt,
      createdBy: 'admin',
      updatedAt: createdAt,
    } satisfies SupplierGarden
    const day = addDays(today(), -at)
    // Net weight is chosen first and the gross made from it, so gross less tare always gives net:
    // 1240 + 2650 = 3890 for the first owner.
    const [netWeight, drcPercent] = [1240 + at * 185, round(27.5 + at * 0.6, 1)]
    // The day alone is the key. That holds as each owner delivers on a different day, from today
    // back to five days ago.
    records[`${MATERIAL_RECEIPTS}/${day}`] = {
      receiptNo: `PN${day.slice(2).replaceAll('-', '')}MAU${at + 1}`,
      date: new Date(day),
      gardenId: `vuon-${at + 1}`,
      gardenCode: `VC${String(at + 1).padStart(3, '0')}`,
      vehicleNo: `93C-11${at}.4${at}`,
      grossWeight: netWeight + 2650,
      tareWeight: 2650,
      netWeight,
      drcPercent,
      dryWeight: dryRubber(netWeight, drcPercent),
      createdAt: instantOf(`${day} 02:10`),
      createdBy: 'sanxuat',
    } satisfies MaterialReceipt
  }

  const yesterday = addDays(today(), -1)
  // These figures are written by hand and belong together: 4860 - 2710 = 2150, and 28.4% of that
  // is 610.6. Change one and the others must follow.
  for (const factory of ['A1', 'A3'])
    records[`${FACTORY_RECEIPTS}/${yesterday}-${factory}`] = {
      receiptNo: `PC${yesterday.slice(2).replaceAll('-', '')}TAY1`,
      date: yesterday,
      vehicleNo: factory === 'A1' ? '93C-015.22' : '93C-107.48',
      plantation: `Vườn ${owners[0]}`,
      factory,
      materialType: 'latex',
      miscSubType: '',
      grossWeight: 4860,
      tareWeight: 2710,
      netWeight: 2150,
      drcPercent: 28.4,
      dryWeight: 610.6,
      source: 'MANUAL',
      status: 'weighed',
      assignedTo: '',
      createdAt: instantOf(`${yesterday} 14:20`),
      createdBy: 'sanxuat',
    } satisfies FactoryReceipt

  const batches = documents.list<ProductionBatch>(PRODUCTION_BATCHES).filter((found) => !found.data.deletedAt)
  for (const [at, { id, data: batch }] of batches.entries()) {
    // Every second batch is left untested. The number keeps the batch's place in the list, so
    // tests run 001, 003, 005.
    if (at % 2) continue
    // A batch whose date yields no day is tested as of yesterday.
    const day = dayOf(batch.date) || yesterday
    // Drawn once and kept, because the result, the verdict and the note must agree. The limit is
    // 0.05 and the range ends at 0.053, so just the top of it fails: 0.051 does, 0.05 passes.
    const dirt = between(0.01, 0.053, 3)
    // Keyed by the batch's id, so a batch has at most one test here. Kinds alternate among those
    // tested: place 0 is finished, 2 semi, 4 finished.
    records[`${QUALITY_TESTS}/${id}`] = {
      testNo: `KQ${day.slice(2).replaceAll('-', '')}${String(at + 1).padStart(3, '0')}`,
      date: new Date(day),
      batchId: id,
      batchNo: batch.batchNo ?? '',
      sampleType: at % 4 ? 'semi' : 'finished',
      testResults: {
        drc: between(99.1, 99.6, 2),
        ash: between(0.2, 0.45, 2),
        dirt,
        pri: Math.round(between(62, 88)),
        volatile: between(0.2, 0.6, 2),
        nitrogen: between(0.25, 0.5, 2),
      },
      passed: dirt <= 0.05,
      notes: dirt <= 0.05 ? '' : 'Tạp chất cao, kiểm tra lại lưới lọc.',
      testedBy: 'Võ Thị Nghiệm',
      factory: batch.factory ?? '',
      createdAt: instantOf(`${day} 15:00`),
      createdBy: 'kiemnghiem',
    } satisfies QualityTest
  }
  return records
}
