// Two people of one name in one list: the staff number tells them apart.
import { unaccented } from '#utils/text'

/** What to call each of these: "Đinh Văn Khải", or "Đinh Văn Khải (NV0214)" where the list has another one. */
export function toldApart<One>(
  list: readonly One[],
  of: (one: One) => { name: string; code?: string | null },
): (one: One) => string {
  const codes = new Map<string, Set<string>>()
  for (const { name, code } of list.map(of)) {
    const key = unaccented(name)
    codes.set(key, (codes.get(key) ?? new Set()).add(code ?? ''))
  }
  return (one) => {
    const { name, code } = of(one)
    return code && (codes.get(unaccented(name))?.size ?? 0) > 1 ? `${name} (${code})` : name
  }
}
