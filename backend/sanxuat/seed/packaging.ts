// Bale, wrapping and pallet types of the sample company, and where it keeps its rubber.
import { PRODUCTS } from '#records/laboratory'
import { BALE_TYPES, PALLET_TYPES, WRAP_TYPES } from '#records/packaging'
import { WAREHOUSES } from '#records/warehouses'
import type { SampleRecords } from '#backend/seed/index'

/**
 * Made once when the module is loaded, so the records share the same two dates. It is spread last
 * and would win over fields of the same name.
 */
const stamps = { status: 'active', createdAt: new Date(), updatedAt: new Date() }

const grades: [group: string, tccs: string, names: string[]][] = [
  ['SVR', 'TCCS112,TCVN3769', ['SVR L', 'SVR 3L', 'SVR 5', 'SVR CV50', 'SVR CV60', 'SVR 10', 'SVR 20']],
  ['Latex', '', ['Zudor AD', 'Latex LA']],
]
/**
 * Keyed by the group names of `grades`; a group without an entry here would leave its products
 * without indicators.
 */
const tests: Record<string, string[]> = {
  SVR: ['CB', 'TRO', 'BH', 'NI', 'P0'],
  Latex: ['TSC', 'DRC', 'NH3', 'MST', 'VFA', 'KOH', 'pH', 'Độ'],
}
const products = grades.flatMap(([group, tccs, names]) =>
  names.map((name) => {
    // 'SVR CV50' becomes code SVRCV50 and id svrcv50. The seeded lots name their product by this
    // code.
    const code = name.replaceAll(' ', '')
    return [
      `${PRODUCTS}/${code.toLowerCase()}`,
      { code, group, name, tccs, indicators: tests[group], note: '', ...stamps },
    ]
  }),
)

/**
 * The ids matter beyond this list: seeded lots and batches name b3333 as their bale type, some
 * lots b35, and 36 bales × 4 packages make the lot of 144 that warehouse.ts counts with. The codes
 * K1 and K2 return in each factory, so the warehouse id carries the factory too, as in A3-2.
 */
export const sample = (): SampleRecords => ({
  ...(Object.fromEntries(products) as SampleRecords),
  [`${BALE_TYPES}/b3333`]: {
    code: 'B33',
    name: 'Bành 33,33 kg',
    baleWeight: 33.33,
    balesPerPackage: 36,
    packagesPerLot: 4,
    ...stamps,
  },
  [`${BALE_TYPES}/b35`]: {
    code: 'B35',
    name: 'Bành 35 kg',
    baleWeight: 35,
    balesPerPackage: 36,
    packagesPerLot: 4,
    ...stamps,
  },
  [`${WRAP_TYPES}/pe03`]: { code: 'PE03', name: 'Màng PE 0,03 mm', ...stamps },
  [`${WRAP_TYPES}/pe05`]: { code: 'PE05', name: 'Màng PE 0,05 mm', ...stamps },
  [`${PALLET_TYPES}/go`]: { code: 'GO', name: 'Kệ gỗ', ...stamps },
  [`${PALLET_TYPES}/sat`]: { code: 'SAT', name: 'Kệ sắt', ...stamps },
  [`${WAREHOUSES}/nguyen-lieu`]: {
    code: 'NL',
    name: 'Kho vật tư, hóa chất',
    type: 'nguyen_lieu',
    note: 'Dùng chung',
    ...stamps,
  },
  [`${WAREHOUSES}/A1-cu`]: {
    code: 'K0',
    name: 'Kho tạm cũ',
    type: 'trung_gian',
    factory: 'A1',
    deletedAt: new Date(),
    deletedBy: 'admin',
    ...stamps,
  },
  ...Object.fromEntries(
    ['A1', 'A3', 'A4'].flatMap((factory) =>
      ['1', '2'].map((number) => [
        `${WAREHOUSES}/${factory}-${number}`,
        { code: `K${number}`, name: `Kho thành phẩm ${number}`, type: 'thanh_pham', factory, ...stamps },
      ]),
    ),
  ),
})
