/*
 * Runs the container code against a backend seeded by withBackend and checks what is stored,
 * refused or asked about. Writes go through writeContainers, writeShipments and deleteContainer,
 * and are read back from the backend's documents. The questions put to people (failedPacked,
 * uncertified, doubtsOf, stillPacked) lean on books held in memory, so those tests seed the
 * records first, refresh the books next and ask last. Questions are compared by their Vietnamese
 * text or their number, so rewording a message can break a test.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { type Container, CONTAINERS } from '#records/containers'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { STORAGE_LOTS } from '#records/latex-workbook'
import { INSTRUCTIONS, ORDERS } from '#records/orders'
import { LOT_RESULTS } from '#records/quality-reports'
import { publish } from '#utils/modules'
import { LATEX_SAMPLES, SAMPLES } from '#records/laboratory'
import { SHIPPING_ORDERS } from '#records/quality-shipping'
import { stillPacked } from '#eudr/delivery/instruction-save'
import { instructionBook } from '#eudr/delivery/instruction-store'
import { lotBook, lots } from '#eudr/lots/lot-store'
import { orderBook as contractBook } from '#eudr/orders/contract-store'
import { suggestions } from './core/container-suggestions'
import { uncertified } from './certified-lots'
import { doubtsOf } from './container-doubts'
import { containerBook } from './container-store'
import { failedAmong, failedPacked, readFailedLots } from './failed-lots'
import { deleteContainer, type ContainerJob, writeContainers, writeShipments } from './container-write'

/**
 * Of 144 bales 4 have left by a shipment entered by hand, which leaves 140 for containers.
 */
const lot = { code: '7', totalBales: 144, baleWeight: 35, shipments: [{ bales: 4, weight: 140 }], factory: 'A1' }
const records = { [`${FINISHED_LOTS}/l`]: lot, [`${INSTRUCTIONS}/d`]: { diCode: 'CT' } }
/**
 * The code serves as document id too, so two jobs of one code aim at the same container. Without
 * `before` a job counts as new.
 */
const job = (code: string, bales: number): ContainerJob => ({
  id: code,
  data: {
    containerCode: code,
    lotEntries: [{ lotId: 'l', bales, weight: bales * 35 }],
    lotIds: ['l'],
    totalBales: bales,
    diId: 'd',
  },
})

test('twenty people who pack the same lot at once ship no bale twice', async () => {
  const backend = await withBackend(records)
  // allSettled waits for all twenty, as a plain Promise.all would reject at the first refusal.
  const done = await Promise.allSettled(Array.from({ length: 20 }, (_, at) => writeContainers([job(`C${at}`, 20)])))
  const refused = done.filter((one) => one.status === 'rejected')
  // writeContainers itself counts no stock, so the refusal comes from beneath it. The set folds
  // thirteen equal messages into one: each loser is told that 0 are left, since seven loads of 20
  // use up the 140 exactly.
  expect(new Set(refused.map(({ reason }) => (reason as Error).message))).toEqual(
    new Set(['Lô 7 chỉ còn 0 trong kho.']),
  )
  const packed = () => backend.documents.list<Container>(CONTAINERS)
  expect(packed()).toHaveLength(7) // 140 bales are left beside those shipped by hand
  await writeShipments(['l'])
  const stored = () => backend.documents.get(`${FINISHED_LOTS}/l`) as FinishedLot
  // The shipment by hand stays beside what the containers hold: 4 + 140 = 144.
  expect(stored()).toMatchObject({ shippedBales: 144, eudrShippedBales: 140 })

  const [first] = packed()
  // The answer names the lots because the container is gone afterwards, and writeShipments needs
  // to know which lots to count again. One container less gives 120 from containers and 124 in
  // all.
  expect(await deleteContainer(first!.id)).toEqual(['l'])
  await writeShipments(['l'])
  expect(stored()).toMatchObject({ shippedBales: 124, eudrShippedBales: 120 })
})

test('a container sent twice is stored once, and what others wrote into it meanwhile stays', async () => {
  const backend = await withBackend(records)
  await writeContainers([job('C', 20)])
  // The second sending finds the container under its id and becomes an update, where a create
  // would have made the retry fail or doubled it.
  await writeContainers([job('C', 20)])
  const stored = () => backend.documents.get<Container>(`${CONTAINERS}/C`)!
  // Taken before the seal is written below, so it stands for a form that was opened too early to
  // show it.
  const before = { ...stored(), id: 'C' }
  backend.documents.update(`${CONTAINERS}/C`, { sealCode: 'S1' })
  // The form sends an empty seal although `before` has none. That must not pass for a change, or
  // it would wipe the seal that somebody else wrote.
  const form = (fields: Partial<Container>): ContainerJob => {
    const { id, data } = job('C', 30)
    return { id, data: { ...data, sealCode: '', ...fields }, before }
  }
  // The lines go from 20 to 30 bales, which is let through because the stored lines still equal
  // those in `before`. Only changed fields are written, so S1 survives.
  await writeContainers([form({ destination: 'Hamburg' })])
  expect(stored()).toMatchObject({ sealCode: 'S1', destination: 'Hamburg', totalBales: 30 })
  // Here both sides change the same field: the form showed S1, this person enters S2, and S3 is
  // stored meanwhile. The later save wins, but the person is told what it replaced.
  const anew = { ...form({ sealCode: 'S2' }), before: { ...stored(), id: 'C' } }
  backend.documents.update(`${CONTAINERS}/C`, { sealCode: 'S3' })
  const showToast = vi.fn()
  publish({ showToast })
  await writeContainers([anew])
  // The message is not awaited by writeContainers, so it may come after the write has resolved.
  await vi.waitFor(() =>
    expect(showToast).toHaveBeenCalledWith(expect.stringContaining('“S3” (bạn nhập “S2”)'), 'warning'),
  )
  expect(stored()).toMatchObject({ sealCode: 'S2' })
  // `before` still holds 20 bales while 30 are stored. Repacking from such a stale view would undo
  // the other person's packing, so it is refused as a whole.
  await expect(writeContainers([{ ...job('C', 40), before }])).rejects.toThrow('vừa được sửa trên máy khác')
  // Whoever only corrects the bill packs nothing anew.
  const { id: _id, ...asItWas } = before
  // `before` is just as stale here, yet the lines in the data equal it, so they are not among the
  // changed fields. The bill is written alone and the 30 bales stay.
  await writeContainers([{ id: 'C', before, data: { ...asItWas, billNo: 'BL' } as ContainerJob['data'] }])
  expect(stored()).toMatchObject({ billNo: 'BL', sealCode: 'S2', totalBales: 30, lotEntries: [{ bales: 30 }] })
  expect(backend.documents.list(CONTAINERS)).toHaveLength(1)
})

/**
 * Keeps lotIds and lotEntries in step, as both tell which lots a container holds.
 */
const ofLots = (lotIds: string[]) => ({
  lotIds,
  lotEntries: lotIds.map((lotId) => ({ lotId, bales: 20, weight: 700 })),
})

test('who ships a container reads which of its lots have failed in the laboratory', async () => {
  const made = { factory: 'A1', product: 'SVR3L', totalBales: 144, baleWeight: 35 }
  const packed = (status: string) => ({ containerCode: status, status, lotIds: ['bad', 'good', 'lower', 'late'] })
  await withBackend({
    [`${FINISHED_LOTS}/bad`]: { ...made, code: '7' },
    [`${FINISHED_LOTS}/good`]: { ...made, code: '8' },
    [`${FINISHED_LOTS}/lower`]: { ...made, code: '9', product: 'SVR10' }, // sold as what it is by now
    [`${FINISHED_LOTS}/late`]: { ...made, code: '10', batchNM: '10', productionDate: '2026-03-01' },
    [`${CONTAINERS}/here`]: { ...packed('sealed'), diId: 'd' },
    [`${INSTRUCTIONS}/d`]: { diCode: 'CT-1' },
    // Found after its certificate was issued, and not published yet.
    [`${SHIPPING_ORDERS}/o`]: { orderNo: 'ct-1', failedLots: ['2026/90'] },
    [`${SHIPPING_ORDERS}/x`]: { orderNo: 'CT-1', productType: 'Latex', failedLots: ['LTX1', 'LTX2'] },
    [`${LATEX_SAMPLES}/x`]: { batchPKN: 'LTX1', batchNM: '6.1', sampleDate: '2026-03-01' },
    [`${FINISHED_LOTS}/tank`]: { latexStorage: true, code: '6.1', binYear: '2026', product: 'LatexHA' },
    // Tested after New Year, by a sample that the laboratory wrote itself.
    [`${LATEX_SAMPLES}/y`]: { batchPKN: 'LTX2', batchNM: '5.1', sampleDate: '2026-01-02' },
    [`${FINISHED_LOTS}/older`]: { latexStorage: true, code: '5.1', binYear: '2025', product: 'LatexHA' },
    [`${SAMPLES}/s`]: { batchPKN: '90', batchNM: '10', factory: 'A1', grade: 'SVR 3L', sampleDate: '2026-03-01' },
    [`${LOT_RESULTS}/1`]: { lotId: 'bad', grade: 'SVR 3L', status: 'RH' },
    [`${LOT_RESULTS}/2`]: { lotId: 'good', grade: 'SVR 3L', status: 'A' },
    [`${LOT_RESULTS}/3`]: { lotId: 'lower', grade: 'SVR 3L', status: 'RH' },
  })
  await Promise.all([lotBook.refresh(), containerBook.refresh(), instructionBook.refresh()])
  // failedAmong answers without waiting, so this read has to end first.
  await readFailedLots()
  // Lot 7 fails by its own result. Lot 10 is reached from the shipping order: 2026/90 leads to
  // sample 90, whose batchNM is 10. LTX1 and LTX2 lead through their latex samples to 6.1 and 5.1,
  // the latter of 2025 though sampled in January 2026. Lot 9 failed as SVR 3L but is SVR10 now, so
  // it stays out. The order is that of strings.
  expect(failedAmong(lots).sort()).toEqual(['10', '5.1', '6.1', '7'])

  // Lots that lay in no container when the list was opened.
  const { id, data } = job('C', 20)
  // The container held `bad` from the start, so packing asks only about lots that come in
  // addition.
  const ask = (lotIds: string[], more: Partial<Container> = {}) =>
    failedPacked([
      { id, before: { id, containerCode: 'C', lotIds: ['bad'] }, data: { ...data, ...ofLots(lotIds), ...more } },
    ])
  // Adding a good lot to a known bad one asks nothing, but shipping asks about the bad one again.
  expect([await ask(['bad', 'good']), await ask(['bad'], { status: 'shipped' })]).toEqual([
    [],
    [expect.stringMatching('C .* 7')],
  ])
  // This lot is new to the container, so it is asked about while still packing.
  expect(await ask(['late'])).toEqual([expect.stringMatching('C .* 10')])
})

test('who ships a container that was begun before its latex failed reads so', async () => {
  const test = { soCC: '1', loaiMau: 'xuat', drc: 60.3, tsc: 61.7 }
  const kn = { a: { ...test, ngay: '2026-12-20', mst: 800 }, b: { ...test, ngay: '2026-12-28', mst: 300 } }
  await withBackend({
    [`${FINISHED_LOTS}/LT_5`]: {
      latexStorage: true,
      lyTamLoId: '5',
      code: '5.1',
      product: 'LatexHA',
      totalBales: 20000,
    },
    [`${STORAGE_LOTS}/5`]: { code: '5.1', loai: 'HA', nhap: {}, kn },
  })
  await Promise.all([lotBook.refresh(), containerBook.refresh(), instructionBook.refresh()])
  const { id, data } = job('C', 20)
  // The lot's document is LT_5, while its tests lie in the storage lot 5, found by lyTamLoId.
  const packed = { ...data, lotIds: ['LT_5'], lotEntries: [{ lotId: 'LT_5', bales: 20000, weight: 20000 }] }
  // Same lots before and after: the status alone makes the question due.
  const leaves = { id, before: { ...packed, id }, data: { ...packed, status: 'shipped' as const } }
  expect(await failedPacked([leaves])).toEqual([expect.stringMatching('C .* 5.1')])
})

test('goods beyond the delivery, and numbers of another container, are asked about', async () => {
  const there = { containerCode: 'C1', diId: 'd', totalBales: 600, sealCode: 'S1', containerNo: 'CSQU3054383' }
  const truck = { containerCode: 'C3', diId: 'd', containerNo: '61C-123.45' }
  await withBackend({ [`${CONTAINERS}/c`]: there, [`${CONTAINERS}/t`]: truck })
  await containerBook.refresh()
  // Answers how many doubts arise, not which, so each case below changes one thing at a time.
  const ask = (bales: number, more: Partial<Container>) => {
    const { id, data } = job('C2', bales)
    const jobs = [{ id, data: { ...data, ...more } }]
    return doubtsOf(jobs, { packed: jobs, instruction: { id: 'd', bales: 700 }, most: 600, unit: 'bành' }).length
  }
  // With the 600 of C1 this makes 720 against 700, which is still let pass.
  expect(ask(120, { sealCode: 'S2', containerNo: 'MSCU6639870' })).toBe(0)
  // A plate does not begin with four letters, so it is not held to be the number of one container.
  expect(ask(120, { containerNo: truck.containerNo }), 'a truck comes twice').toBe(0)
  // One doubt each: 1200 bales against 700, the seal of C1, and the container number of C1.
  expect([ask(600, {}), ask(120, { sealCode: 'S1' }), ask(120, { containerNo: 'CSQU3054383' })]).toEqual([1, 1, 1])
})

test('who sells a packed container to somebody else is told what the former buyer holds of it', async () => {
  const order = (buyerName: string) => ({ orderCode: buyerName, buyerName })
  await withBackend({
    [`${ORDERS}/a`]: order('Anna'),
    [`${ORDERS}/a2`]: order('Anna'),
    [`${ORDERS}/gone`]: { ...order('Gone'), status: 'cancelled' },
    [`${ORDERS}/b`]: order('Bruno'),
  })
  await contractBook.refresh()
  const { id, data } = job('C', 20)
  const before: Container = { ...data, id, orderId: 'a', billNo: 'BL-7' }
  // A declared delivery is imitated by leaving `packed` empty while the jobs stay the same.
  const ask = (more: Partial<Container>, isDeclared = false) => {
    const jobs = [{ id, before, data: { ...data, billNo: 'BL-7', ...more } }]
    const packed = isDeclared ? [] : jobs
    return doubtsOf(jobs, { packed, instruction: { id: 'd' }, most: 600, unit: 'bành' }).join()
  }
  expect(ask({ orderId: 'b' })).toMatch(/Anna.*mã C, vận đơn BL-7.*Bruno/)
  // Nothing is asked if the other contract has the same buyer, or if neither the code nor the bill
  // that Anna knows is kept.
  expect([ask({ orderId: 'a2' }), ask({ orderId: 'b', containerCode: 'D', billNo: '' })]).toEqual(['', ''])
  expect(ask({ orderId: 'deleted', status: 'shipped' })).toContain('đã bị xóa')
  // A cancelled contract is reported at shipping whether or not the container counts as packed.
  for (const isDeclared of [false, true])
    expect(ask({ orderId: 'gone', status: 'shipped' }, isDeclared)).toContain('Hợp đồng Gone đã hủy')
})

test('lots exchanged while loading are held against the certificate that was issued before', async () => {
  const made = { factory: 'A1', product: 'SVR3L', totalBales: 144, baleWeight: 35, productionDate: '2026-12-01' }
  const lotOf = (code: string) => ({ ...made, code, batchNM: code })
  const sampled = { factory: 'A1', grade: 'SVR 3L', sampleDate: '2026-12-01' }
  await withBackend({
    [`${FINISHED_LOTS}/a`]: lotOf('7'),
    [`${FINISHED_LOTS}/b`]: lotOf('8'),
    [`${SAMPLES}/a`]: { ...sampled, batchPKN: '90', batchNM: '7' },
    [`${SAMPLES}/b`]: { ...sampled, batchPKN: '91', batchNM: '8' },
    [`${SHIPPING_ORDERS}/o`]: { orderNo: 'ct-1', productType: 'SVR', certNo: '001', certifiedLots: ['2026/90'] },
  })
  await lotBook.refresh()
  const { id, data } = job('C', 20)
  // Certificate 001 names 2026/90, which is the sample of lot 7; lot 8 has sample 91 and is not on
  // it. The container held lot 8 before.
  const ask = (lotIds: string[], more: Partial<Container> = {}) =>
    uncertified([{ id, before: { id, containerCode: 'C', lotIds: ['b'] }, data: { ...data, lotIds, ...more } }], 'CT-1')
  expect([await ask(['a']), await ask(['a', 'b'])], 'b was asked about').toEqual([[], []])
  // Shipping looks at all lots again, so the known lot 8 is now reported.
  expect(await ask(['b'], { status: 'shipped' })).toEqual([expect.stringMatching(/001 .* không ghi lô 8:/)])
})

test('an instruction is suggested for good reasons only', () => {
  const instruction = {
    id: 'd',
    product: 'SVR 3L',
    orderId: 'o',
    bales: 1200,
    baleWeight: 35,
    deliveryDate: '2026-03-20',
  }
  const container: Container = { id: 'c', containerCode: 'C', totalBales: 571, date: '2026-03-12' }
  // No other containers are passed, so no points can come from a neighbour's packing date.
  const ask = (grades: string[], more: Partial<Container> = {}, isDeclared = false) =>
    suggestions({ ...container, ...more }, [instruction], [], {
      factory: 'A1',
      factoryOf: () => 'A1',
      channel: 'eudr',
      channelOf: () => 'eudr',
      isDeclared: () => isDeclared,
      grades,
      unit: 'bành',
    }).map(({ points, reasons }) => [points, reasons.length])
  // 20 for the grade, 10 for 571 bales as in a full container, 5 for a delivery 8 days after
  // packing.
  expect(ask(['SVR3L'])).toEqual([[35, 3]])
  // The same contract would give 100 points, but a wrong grade rules the instruction out before
  // points are counted.
  expect(ask(['SVR10'], { orderId: 'o' })).toEqual([])
  // Only the 5 points for the date remain, too few to be shown.
  expect(ask([], { totalBales: 5 })).toEqual([])
  expect(ask(['SVR3L'], {}, true)).toEqual([])
})

test('who deletes or calls off a delivery reads which containers hold goods for it', async () => {
  await withBackend({
    [`${CONTAINERS}/here`]: { containerCode: 'CONT-1', diId: 'd', status: 'packing', lotIds: ['a'] },
    [`${CONTAINERS}/empty`]: { containerCode: 'CONT-2', diId: 'd', status: 'packing', lotIds: [] },
    [`${CONTAINERS}/other`]: { containerCode: 'CONT-3', diId: 'e', status: 'packing', lotIds: ['a'] },
  })
  await containerBook.refresh()
  // CONT-2 has the same delivery but holds no lot, and CONT-3 belongs to another delivery.
  expect(stillPacked('d')).toEqual([expect.stringMatching(/^CONT-1 còn giữ hàng/)])
})
