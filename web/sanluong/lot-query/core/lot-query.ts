// Which lots meet a person's criteria, and the same lots counted by a field.
import { countedArea, type MergedLot } from '#sanluong/lots/core/merged-lots'
import { SchemaRender, type SchemaField, SL_SCHEMA } from '#sanluong/lots/lot-schema'
import { readNumber } from '#utils/numbers'

export interface Criterion {
  /** Field key, '' while none is chosen; operator; typed or chosen value. */
  f: string
  o: string
  v: string
}
export const NEW_CRITERION: Criterion = { f: '', o: 'chua', v: '' }

export const schemaField = (key: string) => SL_SCHEMA.field('lo', key)
export const isNumeric = (field?: SchemaField) => field?.t === 'num' || field?.t === 'year'

const always = [
  ['co', 'có dữ liệu'],
  ['trong', 'bỏ trống'],
] as const
const numeric = [['=', 'bằng'], ['>=', 'từ (≥)'], ['<=', 'đến (≤)'], ['!=', 'khác'], ...always] as const
const text = [['chua', 'chứa'], ['=', 'đúng bằng'], ['!=', 'khác'], ...always] as const
/** The first is the one that a new criterion has. */
export const operatorsOf = (field?: SchemaField): readonly (readonly [code: string, label: string])[] =>
  isNumeric(field) ? numeric : text

export const needsValue = (operator: string) => operator !== 'co' && operator !== 'trong'
/** An empty value means any. */
export const isInForce = ({ f, o, v }: Criterion) => !!f && (!needsValue(o) || !!v.trim())

const valueOf = (lot: MergedLot, key: string) => String((lot as unknown as Record<string, unknown>)[key] ?? '')

/** The criterion as a question to each lot: what does not depend on the lot is read once. */
function question({ f, o, v }: Criterion): (lot: MergedLot) => boolean {
  const field = schemaField(f)
  if (!field) return () => true
  if (!needsValue(o)) return (lot) => (o === 'co') === (valueOf(lot, f) !== '')
  if (isNumeric(field)) {
    const wanted = readNumber(v)
    if (wanted === null) return () => false
    return (lot) => {
      const own = readNumber(valueOf(lot, f))
      if (own === null) return false
      if (o === '>=') return own >= wanted
      if (o === '<=') return own <= wanted
      return (own === wanted) === (o === '=')
    }
  }
  const wanted = v.trim().toLowerCase()
  return (lot) => {
    const own = valueOf(lot, f).trim().toLowerCase()
    return own !== '' && (o === 'chua' ? own.includes(wanted) : (own === wanted) === (o === '='))
  }
}

export interface LotCriteria {
  team: string
  point: string
  criteria: readonly Criterion[]
  /** Keys of the lots in a drawn area. */
  area?: ReadonlySet<string>
}

const collator = new Intl.Collator('vi')

/** Ordering ten thousand codes takes longer than any query: each set of lots is ordered once. */
const ordered = new WeakMap<ReadonlyMap<string, MergedLot>, [string, MergedLot][]>()
function inOrder(lots: ReadonlyMap<string, MergedLot>) {
  let entries = ordered.get(lots)
  if (!entries) {
    entries = [...lots].sort(([, one], [, other]) => collator.compare(one._code, other._code))
    ordered.set(lots, entries)
  }
  return entries
}

export function matchingLots(
  lots: ReadonlyMap<string, MergedLot>,
  { team, point, criteria, area }: LotCriteria,
): MergedLot[] {
  const asked = criteria.filter(isInForce).map(question)
  return inOrder(lots)
    .filter(
      ([key, lot]) =>
        (!team || lot.idphongban === team) &&
        (!point || lot.idbophan === point) &&
        asked.every((meets) => meets(lot)) &&
        (!area || area.has(key)),
    )
    .map(([, lot]) => lot)
}

// ---- by the values of a field

export interface LotGroup {
  key: string
  label: string
  /** Lots and hectares. */
  n: number
  ha: number
}
/** Lots without a value. */
const NONE = '—'

/** Counted in the order of the lots, whole numbers in front. */
function counted(lots: Iterable<MergedLot>, field: SchemaField) {
  const groups = Object.create(null) as Record<string, LotGroup>
  for (const lot of lots) {
    const value = valueOf(lot, field.k)
    const key = value || NONE
    const label = value ? SchemaRender.fmt(field, value) || value : 'Không có dữ liệu'
    const group = (groups[key] ??= { key, label, n: 0, ha: 0 })
    group.n++
    group.ha += countedArea(lot)
  }
  return Object.values(groups)
}

/** The largest first, lots without a value last. */
export function groupLots(lots: Iterable<MergedLot>, key: string): LotGroup[] {
  const field = schemaField(key)
  if (!field) return []
  const isNone = (group: LotGroup) => Number(group.key === NONE)
  return counted(lots, field).sort((one, other) => isNone(one) - isNone(other) || other.n - one.n)
}

/** The values of a field among all lots. */
export const fieldValues = (lots: Iterable<MergedLot>, key: string) =>
  groupLots(lots, key).filter((group) => group.key !== NONE)

/** Groups say something only where lots share their values. */
export function isGroupable(lots: Iterable<MergedLot>, key: string) {
  const values = fieldValues(lots, key)
  return !!values.length && values.reduce((sum, { n }) => sum + n, 0) / values.length >= 2
}

/** By which field the lots are counted: a chosen one if it groups, else the first of the schema that does. */
export function groupingField(lots: ReadonlyMap<string, MergedLot>, criteria: readonly Criterion[]) {
  const wanted = [...criteria.map(({ f }) => f), ...SchemaRender.themes('lo').map(({ k }) => k)]
  const key = wanted.find((one) => one && isGroupable(lots.values(), one))
  return key ? schemaField(key) : undefined
}
