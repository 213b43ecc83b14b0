import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { FACTORY_RIGHTS, FACTORY_RIGHTS_ID } from '#records/factory-rights'
import { filledUp, takenBack } from '#sanxuat/lots/core/top-up'
import type { FinishedLot } from '#records/finished-lots'
import { presetTabs } from '#sanxuat/core/rights'
import { db, deleteField, doc, setDoc, updateDoc, writeBatch } from '#utils/db'

afterEach(() => vi.restoreAllMocks())

const outcome = (work: Promise<unknown>) =>
  work.then(
    () => 'ok',
    () => 'refused',
  )

test('whoever makes lots declares the gardens of their tanks, no other and none less', async () => {
  for (const way of ['info', 'error'] as const) vi.spyOn(console, way).mockReturnValue()
  const lot: Partial<FinishedLot> = {
    factory: 'A1',
    code: '7',
    totalBales: 9,
    blendingRefs: ['t'],
    declaredSource: { plotCodes: ['good', 'felled'] },
    coc: 'CS',
  }
  const { documents } = await withBackend(
    {
      [`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`]: {
        users: { lan: { tabs: presetTabs('truongca'), factories: ['A1'] } },
      },
      'eudrBlending/t': {
        factory: 'A1',
        plotCodes: ['good', 'felled'],
        coc: 'CS',
        totalWeight: 9000,
        inputDryKg: 5000,
      },
      'eudrBlending/u': { factory: 'A1', plotCodes: ['far'], coc: 'PEFC' },
      'eudrBlending/ngan': {
        factory: 'A1',
        plotCodes: ['old', 'new'],
        materialType: 'coagulum',
        fills: [
          { date: '2026-11-30', plotCodes: ['old'], dryKg: 500 },
          { date: '2026-12-02', plotCodes: ['new'], dryKg: 5000 },
        ],
      },
      'eudrBlending/toll': {
        factory: 'A1',
        plotCodes: ['HT-1'],
        tollPartnerId: 'p1',
        totalWeight: 9000,
        inputDryKg: 5000,
      },
      'eudrFinishedLots/l': lot,
      'eudrFinishedLots/binned': { ...lot, code: '8', deletedAt: new Date() },
      'eudrFinishedLots/older': { ...lot, code: '9', blendingRefs: [] },
    },
    { as: { uid: 'lan', role: 'user' } as never },
  )
  const change = (data: object) => outcome(updateDoc(doc(db, 'eudrFinishedLots/l'), data))
  const make = (id: string, data: object) => {
    const number = String(id.charCodeAt(0))
    const named = { factory: 'A1', batchNM: number, code: number }
    return outcome(setDoc(doc(db, `eudrFinishedLots/${id}`), { ...named, totalBales: 1, ...data }))
  }
  const of = (...plotCodes: string[]) => ({ declaredSource: { plotCodes } })

  expect(await change(of('good'))).toBe('refused')
  expect(await outcome(updateDoc(doc(db, 'eudrFinishedLots/binned'), of('good')))).toBe('refused') // it may come back
  expect(await outcome(updateDoc(doc(db, 'eudrFinishedLots/older'), of('good')))).toBe('refused')
  expect(await change(of('good', 'felled', 'far'))).toBe('refused')
  expect(await change({ coc: 'PEFC' })).toBe('refused')
  expect(await make('a', { blendingRefs: ['t'], ...of('good') })).toBe('refused')
  expect(await make('b', of('good'))).toBe('refused')
  expect(await make('b', { plotCodes: ['good'] })).toBe('refused') // where older lots have them
  expect(await make('c', { blendingRefs: ['t', 'u'], ...of('far', 'felled', 'good'), coc: 'CS' })).toBe('ok')
  // What came into the compartment after its first lots is not in them.
  const ofNgan = { blendingRefs: ['ngan'], productionDate: '2026-12-01' }
  expect(await make('d', { ...ofNgan, ...of('new') })).toBe('refused')
  expect(await make('d', { ...ofNgan, ...of('old') })).toBe('ok')
  // A partner's rubber is the partner's.
  const ofPartner = { blendingRefs: ['toll'], ...of('HT-1') }
  expect(await make('e', ofPartner)).toBe('refused')
  expect(await make('e', { ...ofPartner, tollPartnerId: 'p1', origin: 'company' })).toBe('refused')
  expect(await make('e', { ...ofPartner, tollPartnerId: 'p1', origin: 'toll' })).toBe('ok')
  expect(await outcome(updateDoc(doc(db, 'eudrFinishedLots/e'), { origin: deleteField() }))).toBe('refused')
  expect(await make('f', { blendingRefs: ['t'], ...of('good', 'felled'), tollPartnerId: 'p1' })).toBe('refused')
  const ofBoth = { blendingRefs: ['toll', 't'], ...of('HT-1', 'good', 'felled') }
  expect(await make('f', { ...ofBoth, tollPartnerId: 'p1' })).toBe('refused')
  expect(await outcome(updateDoc(doc(db, 'eudrFinishedLots/e'), ofBoth))).toBe('refused')
  expect(await make('f', ofBoth)).toBe('ok')
  expect(await make('n', {})).toBe('ok')
  expect(await outcome(updateDoc(doc(db, 'eudrFinishedLots/n'), { origin: 'toll' }))).toBe('refused')
  expect(await outcome(updateDoc(doc(db, 'eudrFinishedLots/n'), ofPartner))).toBe('refused') // nor afterwards
  // The server looks up the gardens of a tank once it is stored.
  const both = writeBatch(db)
    .set(doc(db, 'eudrBlending/made'), { factory: 'A1', plotCodes: ['good'], coc: 'PEFC' })
    .set(doc(db, 'eudrFinishedLots/g'), { factory: 'A1', blendingRefs: ['made'], ...of('good'), coc: 'PEFC' })
  expect(await outcome(both.commit())).toBe('refused')

  const added = { bales: 3, baleWeight: 0, day: '2026-12-01', by: 'lan', blendingRefs: ['u'], plotCodes: ['far'] }
  const full = filledUp(lot as FinishedLot, { ...added, coc: 'PEFC' })
  const forged = { ...full.topUps[0]!, prev: { ...full.topUps[0]!.prev, ...of('good') } }
  expect(await change({ ...full, topUps: [forged] })).toBe('refused')
  expect(await change(full)).toBe('ok')
  expect(await change(takenBack({ ...lot, ...full } as FinishedLot))).toBe('ok')
  expect(documents.get('eudrFinishedLots/l')).toMatchObject({ ...of('good', 'felled'), coc: 'CS' })
})

test('the store of former years comes in with its gardens, for which the administrator answers', async () => {
  vi.spyOn(console, 'info').mockReturnValue()
  const lot = { factory: 'A1', batchNM: '7', code: '7', productionDate: '2025-12-01', totalBales: 9 }
  const declaredSource = { plotCodes: ['good'] }
  await withBackend({ 'eudrBlending/t': { factory: 'A1', plotCodes: ['far'] } })
  const make = (more: object) => outcome(setDoc(doc(db, 'eudrFinishedLots/old'), { ...lot, declaredSource, ...more }))
  expect([await make({ blendingRefs: ['t'] }), await make({ coc: 'PEFC' })]).toEqual(['refused', 'ok'])
})

test('so does who stores centrifuged latex', async () => {
  for (const way of ['info', 'error'] as const) vi.spyOn(console, way).mockReturnValue()
  await withBackend({
    'eudrBlending/feeder': { factory: 'A2', totalWeight: 9, plotCodes: ['good', 'felled'] },
  })
  const make = (id: string, plotCodes: string[], more = {}) =>
    outcome(setDoc(doc(db, `eudrFinishedLots/${id}`), { latexStorage: true, declaredSource: { plotCodes }, ...more }))
  const dailyFills = [{ date: '2026-12-02', kg: 5, feedingId: 'feeder' }]
  expect(await make('own', ['good', 'far'], { dailyFills })).toBe('refused')
  const partners = { origin: 'toll', tollPartnerId: 'p1' }
  expect(await make('theirs', ['good', 'felled'], { dailyFills, ...partners }), 'the company’s latex').toBe('refused')
  expect(await make('own', ['good', 'felled'], { dailyFills })).toBe('ok')
  expect(await make('own', ['good'], { dailyFills })).toBe('refused')
  expect(await make('another', ['good'], { dailyFills })).toBe('refused')
  expect(await make('LT_lot', ['good', 'felled'], { dailyFills })).toBe('refused') // the server makes those of the workbook
})

test('what buyers read of a container is what lies in it, shown as its channel has it', async () => {
  for (const way of ['info', 'error'] as const) vi.spyOn(console, way).mockReturnValue()
  const container = {
    containerCode: 'C',
    orderId: 'o',
    lotIds: ['l'],
    lotEntries: [{ lotId: 'l', bales: 9, weight: 300 }],
    totalBales: 9,
    totalWeight: 300,
    publicTraceGeo: true,
    status: 'sealed',
  }
  await withBackend(
    {
      'eudrOrders/o': { orderCode: 'HD', channel: 'eudr' },
      'eudrFinishedLots/l': { code: '7', totalBales: 9, baleWeight: 33.33 },
      'eudrContainers/c': container,
      'eudrContainers/secret': {
        containerCode: 'S',
        channel: 'standard',
        publicTraceGeo: false,
        status: 'delivered',
        sealCode: 'VN9',
        createdBy: 'minh@x',
      },
      'eudrOrders/s': { orderCode: 'HD2', channel: 'standard' },
    },
    { as: { uid: 'lan', role: 'user' } as never },
  )
  const change = (data: object, id = 'c') => outcome(updateDoc(doc(db, `eudrContainers/${id}`), data))
  for (const wrong of [
    { publicTraceGeo: false },
    { publicTraceGeo: false, channel: 'standard' },
    { tollPartnerId: 'p1' }, // buyers would read the partner's name
  ])
    expect([wrong, await change(wrong)]).toEqual([wrong, 'refused'])
  expect(await change({ sealCode: 'VN1', status: 'shipped' })).toBe('ok')

  // What has arrived is shown as it was sold, to whom and with which seal.
  for (const wrong of [{ publicTraceGeo: deleteField() }, { orderId: 'o' }, { sealCode: 'VN8' }])
    expect([wrong, await change(wrong, 'secret')]).toEqual([wrong, 'refused'])
  expect(await change({ orderId: 's', billNo: 'BL' }, 'secret')).toBe('ok')
  // A colleague's slip
  expect(await change({ status: 'shipped' }, 'secret')).toBe('ok')
  expect(await change({ sealCode: 'VN8' }, 'secret')).toBe('ok')
})
