/*
 * Three tests write lots and containers as a client would and look at what the backend makes of
 * them. Each one seeds a backend through `withBackend`, mostly signed in as the ordinary user
 * `lan`, writes through `db`, and then reads the stored record back or notes that the write was
 * refused. The first follows gardens, certificate and owner from the tanks to the lot; the second,
 * a lot that names no tank; the third, what a container may show its buyers. Steps within a test
 * build on each other: later writes need the records that earlier ones left.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { FACTORY_RIGHTS, FACTORY_RIGHTS_ID } from '#records/factory-rights'
import { filledUp, takenBack } from '#sanxuat/lots/core/top-up'
import type { FinishedLot } from '#records/finished-lots'
import { presetTabs } from '#sanxuat/core/rights'
import { db, deleteField, doc, setDoc, updateDoc } from '#utils/db'

// The tests silence the console with spies; without this the silence would last into the next
// test.
afterEach(() => vi.restoreAllMocks())

/**
 * A refusal becomes a word that can be compared like any other value. Any rejection reads as
 * 'refused', whatever its reason.
 */
const outcome = (work: Promise<unknown>) =>
  work.then(
    () => 'ok',
    () => 'refused',
  )

test('whoever writes a lot, it declares the gardens of its tanks and is theirs to whom their rubber belongs', async () => {
  for (const way of ['info', 'error'] as const) vi.spyOn(console, way).mockReturnValue()
  // The lots below are produced on 2026-12-01, between these two fills. That is why a lot drawn
  // from `ngan` is expected to declare 'old' alone, though the compartment lists both gardens.
  const fills = [
    { date: '2026-11-30', plotCodes: ['old'] },
    { date: '2026-12-02', plotCodes: ['new'] },
  ]
  const { documents } = await withBackend(
    {
      [`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`]: {
        users: { lan: { tabs: presetTabs('truongca'), factories: ['A1', 'A2'] } },
      },
      'eudrBlending/t': { factory: 'A1', plotCodes: ['good', 'felled'], coc: 'CS' },
      'eudrBlending/u': { factory: 'A1', plotCodes: ['far'], coc: 'PEFC' },
      'eudrBlending/ngan': { factory: 'A1', plotCodes: ['old', 'new'], materialType: 'coagulum', fills },
      'eudrBlending/toll': { factory: 'A1', plotCodes: ['HT-1'], tollPartnerId: 'p1' },
    },
    { as: { uid: 'lan', role: 'user' } as never },
  )
  // Serves both as what a lot sends and as what it is expected to hold.
  const of = (...plotCodes: string[]) => ({ declaredSource: { plotCodes } })
  let number = 1
  // Each case has its name, the fields sent, the whole list of gardens expected, and other fields
  // that must be found. The second sends garden 'x' and PEFC with tank `t`: 'x' has to go, and the
  // certificate becomes the tank's CS.
  const cases: [what: string, sent: object, gardens: string[], more?: object][] = [
    ['one left out', { blendingRefs: ['t'], ...of('good') }, ['good', 'felled']],
    [
      'one of no tank',
      { blendingRefs: ['t'], ...of('good', 'felled', 'x'), coc: 'PEFC' },
      ['good', 'felled'],
      { coc: 'CS' },
    ],
    ['where older lots have them', { blendingRefs: ['u'], plotCodes: ['x'] }, ['far'], { plotCodes: ['far'] }],
    ['what came into a compartment later', { blendingRefs: ['ngan'], ...of('old') }, ['old']],
    [
      'a partner’s rubber',
      { blendingRefs: ['toll'], ...of('HT-1') },
      ['HT-1'],
      { tollPartnerId: 'p1', origin: 'toll' },
    ],
    [
      'the company’s as a partner’s',
      { blendingRefs: ['u'], tollPartnerId: 'p1', origin: 'toll' },
      ['far'],
      { tollPartnerId: '', origin: 'company' },
    ],
    ['of both', { blendingRefs: ['toll', 'u'] }, ['HT-1', 'far']],
    ['bought, with a tank that somebody ticked', { origin: 'external', blendingRefs: ['t'] }, []],
  ]
  // All cases run in one backend under running numbers, so the first leaves `l1`, with which the
  // top-up below goes on.
  for (const [what, sent, gardens, more = {}] of cases) {
    const lot = { factory: 'A1', batchNM: `${number}`, code: `${number}`, totalBales: 1, productionDate: '2026-12-01' }
    const path = `eudrFinishedLots/l${number++}`
    await setDoc(doc(db, path), { ...lot, ...sent })
    // Gardens are taken out of the record to be compared as a full list, where one too many fails
    // as well; of the remaining fields only those in `more` are looked at. A lot that declares
    // nothing counts as an empty list.
    const { declaredSource, ...is } = documents.get<FinishedLot>(path)!
    expect([declaredSource?.plotCodes ?? [], is], what).toMatchObject([gardens, more])
  }

  // `l1` sent only 'good' but is read back with both gardens of tank `t`, so the top-up starts
  // from the corrected record.
  const lot = documents.get<FinishedLot>('eudrFinishedLots/l1')!
  const added = { bales: 3, baleWeight: 0, day: '2026-12-01', by: 'lan', blendingRefs: ['u'], plotCodes: ['far'] }
  const full = filledUp(lot, { ...added, coc: 'PEFC' })
  await updateDoc(doc(db, 'eudrFinishedLots/l1'), full)
  expect(documents.get('eudrFinishedLots/l1')).toMatchObject(of('good', 'felled', 'far'))
  // `lot` was read before the top-up. Laying `full` over it gives the lot as filled up, with the
  // memory that `takenBack` restores from.
  await updateDoc(doc(db, 'eudrFinishedLots/l1'), takenBack({ ...lot, ...full } as FinishedLot))
  expect(documents.get('eudrFinishedLots/l1')).toMatchObject(of('good', 'felled'))
})

test('the store of former years comes in with its gardens, for which the administrator answers', async () => {
  vi.spyOn(console, 'info').mockReturnValue()
  // No tank is named here, so nothing can be derived and the rule has to judge the declaration
  // itself.
  const lot = { factory: 'A1', batchNM: '7', code: '7', productionDate: '2025-12-01', totalBales: 9 }
  // A function, because the same write is tried under two backends, first as `lan` and then
  // without naming a caller.
  const make = () =>
    outcome(setDoc(doc(db, 'eudrFinishedLots/old'), { ...lot, declaredSource: { plotCodes: ['good'] } }))
  const users = { lan: { tabs: presetTabs('quandoc'), factories: ['A1'] } }
  await withBackend(
    { [`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`]: { users } },
    { as: { uid: 'lan', role: 'user' } as never },
  )
  // There is no stored lot yet that could have declared 'good', and `lan` is no administrator.
  expect(await make()).toBe('refused')
  await withBackend({})
  expect(await make()).toBe('ok')

  // Who packs fills it up, and takes that back: it declares what it did.
  const { documents } = await withBackend(
    {
      [`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`]: { users },
      'eudrBlending/u': { factory: 'A1', plotCodes: ['far'] },
      'eudrFinishedLots/old': { ...lot, declaredSource: { plotCodes: ['good'] }, coc: 'PEFC' },
    },
    { as: { uid: 'lan', role: 'user' } as never },
  )
  // Read anew at each call, since every accepted change alters what the next one starts from.
  const stored = () => documents.get<FinishedLot>('eudrFinishedLots/old')!
  const change = (data: object) => outcome(updateDoc(doc(db, 'eudrFinishedLots/old'), data))
  const added = { bales: 3, baleWeight: 0, day: '2026-12-01', by: 'lan', blendingRefs: ['u'], plotCodes: ['far'] }
  // This top-up would remember 'best' as the gardens from before, while the stored lot declares
  // 'good'. Taking it back would then bring in a garden that nobody answered for.
  const others = { ...stored(), declaredSource: { plotCodes: ['best'] } }
  expect(await change(filledUp(others, added)), 'to be taken back to what it never declared').toBe('refused')
  expect(await change(filledUp(stored(), added))).toBe('ok')
  // The lot was PEFC and the rubber added has no certificate, so the mixture has none.
  expect(stored()).toMatchObject({ declaredSource: { plotCodes: ['good', 'far'] }, coc: null })
  // 'far' alone is neither what the lot declares now, 'good' and 'far', nor what it remembers,
  // 'good'. The next line sends what it remembers and passes.
  expect(await change({ ...takenBack(stored()), declaredSource: { plotCodes: ['far'] } })).toBe('refused')
  expect(await change(takenBack(stored()))).toBe('ok')
  expect(stored()).toMatchObject({ declaredSource: { plotCodes: ['good'] }, coc: 'PEFC', totalBales: 9 })
})

test('what buyers read of a container is what lies in it, shown as its channel has it', async () => {
  for (const way of ['info', 'error'] as const) vi.spyOn(console, way).mockReturnValue()
  // The entry agrees with the lot seeded below: 9 bales of 33.33 kg are 299.97 kg, about the 300
  // written here.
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
  // Order `o` is of channel eudr, so hiding the gardens is refused even when the container calls
  // itself standard in the same write. `wrong` stands on both sides so that a failure shows which
  // input it was.
  for (const wrong of [
    { publicTraceGeo: false },
    { publicTraceGeo: false, channel: 'standard' },
    { tollPartnerId: 'p1' }, // buyers would read the partner's name
  ])
    expect([wrong, await change(wrong)]).toEqual([wrong, 'refused'])
  expect(await change({ sealCode: 'VN1', status: 'shipped' })).toBe('ok')

  // What has arrived is shown as it was sold, and to whom; a colleague's slip in its papers is corrected.
  for (const wrong of [{ publicTraceGeo: deleteField() }, { orderId: 'o' }])
    expect([wrong, await change(wrong, 'secret')]).toEqual([wrong, 'refused'])
  // Order `s` has the container's own channel, standard, so naming it changes nothing for buyers,
  // whereas `o` was refused. The seal may be corrected although the goods have arrived and
  // somebody else made the record.
  expect(await change({ orderId: 's', billNo: 'BL', sealCode: 'VN8' }, 'secret')).toBe('ok')
})
