/*
 * Checks how a lot is cut into lettered packages, and how those packages and their trolley shares
 * change as the lot grows, shrinks, is hidden and shown again. The first test needs only
 * `splitLot`; the second runs against a test backend. Its steps build on each other, each starting
 * from the packages the one before left behind, so their order matters.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { type Package, PACKAGES } from '#records/packages'
import { EudrBales } from './bales'
import { splitLot } from './core/packages'

// Without `isRange`, 150 bales in four packages of 36 stop at 144; with it, 200 run on to F with
// the last 20. 'K91' is the letter K9 followed by one bale.
test.each([
  [{ totalBales: 144, balesPerPackage: 36, packagesPerLot: 4 }, 'A36 B36 C36 D36'],
  [{ totalBales: 100, balesPerPackage: 36 }, 'A36 B36 C28'],
  [{ totalBales: 150, balesPerPackage: 36, packagesPerLot: 4 }, 'A36 B36 C36 D36'],
  [{ totalBales: 200, balesPerPackage: 36, packagesPerLot: 4, isRange: true }, 'A36 B36 C36 D36 E36 F20'],
  [{ totalBales: 30 }, 'A30'],
  [{ totalBales: 9, balesPerPackage: 1, packagesPerLot: 9 }, 'A1 B1 C1 D1 E1 F1 G1 H1 K91'],
  [{ totalBales: 0, balesPerPackage: 36 }, ''],
])('%o falls into %s', (lot, packages) => {
  expect(
    splitLot(lot)
      .map(({ letter, bales }) => letter + bales)
      .join(' '),
  ).toBe(packages)
})

test('packages follow their lot', async () => {
  const backend = await withBackend()
  const lot = { id: 'lot', code: '7K', totalBales: 100, balesPerPackage: 36, packagesPerLot: 4, totalWeight: 3333 }
  const stored = () =>
    backend.documents
      .list<Package>(PACKAGES)
      .sort((one, other) => one.data.seq - other.data.seq)
      .map(({ data }) => data)
  // One bale weighs 3333 / 100 = 33.33 kg, so A weighs 36 × 33.33 = 1199.88. The count for C is
  // text on purpose: it is parsed to 8.
  await EudrBales.generateForLot(lot, { crateAllocations: [{ trolleyNo: 3, A: 36, C: '8', recordId: 'r' }] })
  expect(stored()[0]).toMatchObject({
    package: 'A',
    weight: 1199.88,
    trolleyAllocations: [{ trolleyNo: 3, soBanh: 36 }],
  })
  expect(stored()[1]).not.toHaveProperty('trolleyAllocations')

  await EudrBales.generateForLot(lot) // the same split: what is known of the trolleys stays
  expect(stored()[2]!.trolleyAllocations).toMatchObject([{ soBanh: 8 }])
  const trolleys = () =>
    stored().map(({ bales, trolleyAllocations: own = [] }) => [bales, ...own.map((one) => one.soBanh)])
  // C grows from 28 to 36 and keeps its old 8 beside the new 8; D is filled wholly by trolley 5.
  await EudrBales.generateForLot({ ...lot, totalBales: 144 }, { added: [{ trolleyNo: 5, C: 8, D: 36 }] })
  const [a, b, c, d] = [[36, 36], [36], [36, 8, 8], [36, 36]]
  expect(trolleys()).toEqual([a, b, c, d])
  // 78 bales leave 6 in C, so the first share is cut from 8 to 6 and the second finds no room.
  await EudrBales.generateForLot({ ...lot, totalBales: 78 }, { added: [] }) // taken back: what came last goes first
  expect(trolleys()).toEqual([a, b, [6, 6]])
  // C keeps the 6 it still knew, and the new D has no share.
  await EudrBales.generateForLot({ ...lot, totalBales: 144 })
  expect(trolleys()).toEqual([a, b, [36, 6], [36]])

  // Nobody knows the trolleys of the first bales: those of the undone top-up are not theirs.
  const opening = { ...lot, id: 'opening' }
  await EudrBales.generateForLot(opening)
  await EudrBales.generateForLot(
    { ...opening, totalBales: 144 },
    {
      added: [
        { trolleyNo: 1, C: 6 },
        { trolleyNo: '2~0213', C: 2, D: 36 },
      ],
    },
  )
  // C still holds 28 bales, so its 8 from the top-up would fit; only `gone` removes them. '2' also
  // matches '2~0213', as the part after the tilde is ignored.
  await EudrBales.generateForLot(opening, { added: [], gone: ['1', '2'] })
  expect((await EudrBales.getByLot('opening')).flatMap(({ trolleyAllocations = [] }) => trolleyAllocations)).toEqual([])

  // Four, because the last run for this lot had 144 bales.
  expect(await EudrBales.setDeletedByLot('lot', true)).toBe(4)
  expect(await EudrBales.getByLot('lot')).toEqual([])
  await EudrBales.setDeletedByLot('lot', false)
  expect(await EudrBales.getByLot('lot')).toHaveLength(4)
})
