// A corrected workbook that is imported again replaces its earlier lines: what people changed of these by hand goes on.
import type { CarbonLogEntry, InventoryLine } from '#records/carbon'
import { groupsBy } from '#utils/lists/groups'
import { same, storedJson } from './entries'

type Fields = Record<string, unknown>
interface Kept {
  /** Of the new line. */
  id: number
  truoc: Fields
  sau: Fields
}

const OF_THE_IMPORT = new Set(['id', 'tao_luc', 'sua_luc', 'nguon_import'])
/** One says nothing without the other: both are the workbook's as soon as it corrects one of them. */
const AMOUNT = ['so_luong', 'don_vi']

const keyOf = ({ lop, dia_diem_id, ten_vat_tu }: Partial<InventoryLine>) =>
  JSON.stringify([lop, dia_diem_id, ten_vat_tu])
/** Of a product whose code has changed, the workbook names one that nobody knows. */
const ofOneProduct = (one: InventoryLine, other: InventoryLine) =>
  !one.san_pham_id || !other.san_pham_id || one.san_pham_id === other.san_pham_id

function groupedBy<One>(all: readonly One[], key: (one: One) => string) {
  const { groups, add } = groupsBy(key)
  all.forEach(add)
  return groups
}

const nothingOf = (line: object): Fields => Object.fromEntries(Object.keys(line).map((name) => [name, null]))

/** `entries`: the log of the period's lines, the oldest first. A field stays as edited where the workbook says of it what it said before. */
export function keptEdits(
  added: readonly InventoryLine[],
  old: readonly InventoryLine[],
  entries: readonly CarbonLogEntry[],
): Kept[] {
  /** What the workbook had said, where somebody changed it. */
  const imported = new Map<string, Fields>()
  for (const { ban_ghi_id, hanh_dong, truoc } of [...entries].reverse())
    if (hanh_dong === 'SUA' && ban_ghi_id && truoc)
      imported.set(ban_ghi_id, { ...imported.get(ban_ghi_id), ...storedJson(truoc) })

  // Lines of a year that was copied come without their log: all that the workbook does not say of them is people's.
  const logged = new Set(entries.filter(({ hanh_dong }) => hanh_dong === 'THEM').map(({ ban_ghi_id }) => ban_ghi_id))
  const saidOf = (line: InventoryLine) =>
    logged.has(String(line.id))
      ? imported.get(String(line.id))
      : { ...nothingOf(line), ...imported.get(String(line.id)) }
  const asImported = (line: InventoryLine): InventoryLine => ({ ...line, ...imported.get(String(line.id)) })
  const earlier = groupedBy(old, (line) => keyOf(asImported(line)))
  return [...groupedBy(added, keyOf)].flatMap(([key, lines]) => {
    const rest = new Set(earlier.get(key))
    const fitting = (line: InventoryLine) => [...rest].filter((one) => ofOneProduct(asImported(one), line))
    // One of several deliveries is known by its amount; the others by their place, where none came or went.
    const found = lines.map((line) => {
      const equal = fitting(line).filter((one) => same(asImported(one).so_luong, line.so_luong))
      if (equal.length !== 1) return undefined
      rest.delete(equal[0]!)
      return equal[0]
    })
    const isWhole = rest.size === found.filter((one) => !one).length
    return lines.flatMap((line, at) => {
      const was = found[at] ?? (isWhole ? fitting(line)[0] : undefined)
      if (was) rest.delete(was)
      const said = was && saidOf(was)
      if (!said) return []
      const [now, then] = [line as unknown as Fields, was as unknown as Fields]
      const before = asImported(was) as unknown as Fields
      const isSameAmount = AMOUNT.every((name) => same(now[name], before[name]))
      const isAsBefore = (name: string) => (AMOUNT.includes(name) ? isSameAmount : same(now[name], said[name]))
      const names = Object.keys(said).filter(
        (name) => !OF_THE_IMPORT.has(name) && isAsBefore(name) && !same(now[name], then[name]),
      )
      const of = (fields: Fields) => Object.fromEntries(names.map((name) => [name, fields[name] ?? null]))
      return names.length ? [{ id: line.id, truoc: of(now), sau: of(then) }] : []
    })
  })
}
