import type { Lot } from '#records/lots'
import { codeKey, documentId } from '#utils/text'

/** The same few thousand codes are asked for again with every drawing and total. */
const keys = new Map<string, string>()
const MAX_KEPT = 50_000

/** Two lot codes name the same lot exactly when their keys are equal: "va-10_1-2022" → "VA10.12022". */
export function lotKeyOf(code: unknown): string {
  const text = String(code ?? '')
  let key = keys.get(text)
  if (key === undefined) {
    key = codeKey(text).replaceAll('-', '').replaceAll('_', '.')
    if (keys.size >= MAX_KEPT) keys.clear()
    keys.set(text, key)
  }
  return key
}

/**
 * Lots by the keys of their codes, and of those that they had before a correction: panels, weighings, the garden map and older
 * records go on naming these, unless another lot bears such a code since.
 */
export function lotsByKey<Lot extends { id?: unknown; idvc_danhmuc_lo?: unknown; maCu?: unknown }>(
  lots: readonly Lot[],
) {
  const former = lots.flatMap((lot) =>
    Array.isArray(lot.maCu) ? lot.maCu.map((code): [string, Lot] => [lotKeyOf(code), lot]) : [],
  )
  return new Map([...former, ...lots.map((lot): [string, Lot] => [lotKeyOf(lot.idvc_danhmuc_lo || lot.id), lot])])
}

/** The planting year that a lot code ends with, else ''. */
export const plantingYearOf = (code: unknown) => /(?:19|20)\d{2}$/.exec(lotKeyOf(code))?.[0] ?? ''

/**
 * The lot that somebody means who types it as the garden says it ("1.1", "VA 1.1", "1.1 2014"): the only one of these
 * codes that may be called so. Else his own text, as a code is written.
 */
export function lotMeant(typed: string, codes: readonly string[]): string {
  const key = lotKeyOf(typed)
  const text = typed.trim().toUpperCase()
  if (!key || codes.some((code) => lotKeyOf(code) === key)) return text
  const meant = codes.filter((code) => {
    const whole = lotKeyOf(code)
    const name = whole.slice(0, whole.length - plantingYearOf(code).length)
    return [name, name.replace(/^[A-Z]+/, ''), whole.replace(/^[A-Z]+/, '')].includes(key)
  })
  return meant.length === 1 ? meant[0]! : text
}

/** The standard code of a lot: "VA", "10_1", 2022 → "VA10.12022"; '' while a part is missing. */
export const genMaLo = (prefix: string, name: string, year: string) =>
  prefix && name.trim() && /^\d{4}$/.test(year.trim()) ? lotKeyOf(prefix + name + year) : ''

/** Id of the document that holds the lot of this code. */
export const lotId = (code: unknown) => documentId(code, '_')

/** Id of the document that holds a lot's condition at a closing day, whoever writes it. */
export const conditionId = (code: unknown, asOf: string) => documentId(`${lotKeyOf(code)}_${asOf}`, '_')

/** What a lot keeps of its former codes when it gets this one; nothing where it has none. */
export function withFormerCodes(
  { id, idvc_danhmuc_lo, maCu }: Partial<Lot> & { id: string },
  code: string,
): Pick<Lot, 'maCu'> {
  const former = [...(maCu ?? []), idvc_danhmuc_lo || id].filter((one) => lotKeyOf(one) !== lotKeyOf(code))
  return former.length || maCu ? { maCu: [...new Set(former)] } : {}
}
