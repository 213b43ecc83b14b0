/*
 * Takes one line record through three rounds of opening, filling in and saving its packing stage,
 * and checks what lands in the stored document. The rounds build on each other: the first leaves
 * the proposed trolleys alone, the second chooses a bale type and a count, and the third changes
 * an unrelated field after a lot has been added. Form, record lists and module registry are shared
 * state, so they are put back at the end.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import type { LineRecord } from '#records/line-records'
import { bookRead } from '#sanxuat/lots/lot-book'
import { clearForm, leaveField, typeInField } from '#sanxuat/processing/form-state'
import { closeLineRecordModal } from '#sanxuat/lines/line-form'
import { batches, lineRecords, processing } from '#sanxuat/processing/processing-state'
import '#sanxuat/page'
import '#sanxuat/stages'
import { modules, publish } from '#utils/modules'
import { QCache } from '#sanxuat/qcache'

const day = '2026-03-06'
const before = { currentFactory: modules.currentFactory, currentUser: modules.currentUser }
const sheet = { factory: 'A1', productionLine: 'MN1', shift: 'SX-1', taodongDate: '2026-03-05', status: 'processing' }
const trolley = (trolleyNo: number, timeIn: string, timeOut: string) => ({
  trolleyNo,
  timeIn,
  timeOut,
  muongNos: [trolleyNo],
})

afterAll(() => {
  closeLineRecordModal()
  clearForm()
  lineRecords.length = batches.length = 0
  QCache.drop('sx:warehouses')
  Object.assign(processing, { date: '', workspace: '' })
  publish(before)
})

test('trolleys count as packed once somebody packs them, and lots that were planned stay as they are', async () => {
  publish({ currentFactory: 'A1', currentUser: { id: 'tester', role: 'admin' } })
  Object.assign(processing, { date: day, workspace: 'muNuoc' })
  // Each trolley holds the one channel of its own number, so trolleys 1, 2 and 9 weigh 300, 100
  // and 300 kg dry, and 14 bales split into 6, 2 and 6.
  const channels = [1, 2, 9].map((muong) => ({ muong, klKho: muong === 2 ? 100 : 300 }))
  const batch = {
    factory: 'A1',
    product: 'SVR3L',
    date: '2026-03-05',
    status: 'taodong_done',
    stageData: { taodong: { params: { channels } } },
  }
  const linkedBatches = [{ batchId: 'b', batchNo: 'H01', muongs: [1, 2, 9] }]
  const { documents } = await withBackend({
    'productionBatches/b': batch,
    'baleTypes/b35': { name: 'B35', baleWeight: 35, balesPerPackage: 6, packagesPerLot: 2 },
    'productionLineRecords/r': {
      ...sheet,
      date: day,
      currentStage: 'epbanh',
      linkedBatches,
      stageData: {
        // Number 9 was carried over in the oven, and left on the sheet of the night; number 8 leaves on that of the next day.
        say: {
          trolleyDrying: [
            trolley(1, '07:00', '10:30'),
            trolley(2, '07:20', '10:50'),
            trolley(9, '22:40', ''),
            trolley(8, '23:10', ''),
          ],
        },
      },
    },
    'productionLineRecords/next': {
      ...sheet,
      date: '2026-03-07',
      stageData: { say: { trolleyDrying: [{ ...trolley(8, '23:10', '01:20'), overnight: true }] } },
    },
    'productionLineRecords/night': {
      ...sheet,
      date: '2026-03-05',
      linkedBatches,
      stageData: { say: { trolleyDrying: [trolley(9, '22:40', '02:10')] } },
    },
  })
  batches.push({ ...batch, id: 'b' } as never)
  const stored = () => documents.get<LineRecord>('productionLineRecords/r')!.stageData!.baogoi
  const enter = async (fields: Record<string, string>) => {
    // Puts the stored record into the list again, so that each round opens what the last one
    // saved.
    lineRecords.splice(0, 1, { ...documents.get<LineRecord>('productionLineRecords/r')!, id: 'r' })
    await modules.editLineRecordAtStage!('r', 'epbanh')
    // Opening the form does not wait for the lot book, and a pack saved before the book is read
    // gets no cells.
    await vi.waitFor(() => expect(bookRead).toBe(true))
    for (const [id, value] of Object.entries(fields)) {
      typeInField(id, value)
      leaveField(id)
    }
    await modules.saveLineRecord!()
    closeLineRecordModal()
  }

  await enter({ paramNhietDoNguoi: '50' })
  expect(stored()?.cratePack).toBeUndefined()

  await enter({ crateBaleType: 'b35', paramSoLuongBanh: '14' })
  expect(stored()).toMatchObject({
    params: { paramKhoiLuongBanh: 35 },
    cratePack: { baleTypeId: 'b35', soBanh: 14, trolleys: ['1', '2', '9~0305'] },
  })
  const { crateAllocations } = stored()!
  // Six bales make a package and two packages a lot. Trolley 1 fills A, trolley 2 and four bales
  // of 9 fill B, and the last two bales begin A of the next lot.
  expect(crateAllocations?.cells).toMatchObject([
    { trolleyNo: '1', A: 6 },
    { trolleyNo: '2', B: 2 },
    { trolleyNo: '9~0305', B: 4, A: 2 },
  ])

  // Meanwhile one of the lots was made and is not full.
  documents.commit([
    {
      set: 'eudrFinishedLots/l',
      data: { factory: 'A1', batchNM: '2', baleTypeId: 'b35', product: 'SVR3L', totalBales: 2 },
    },
  ])
  await enter({ paramNhietDoNguoi: '51' })
  // The new lot holds 2 of its 12 bales. A fresh plan could fill it up first and move bales to
  // other packages than the stored cells say.
  expect(stored()?.crateAllocations).toEqual(crateAllocations)
})
