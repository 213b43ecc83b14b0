// A package as the assistant wrote it down from a conversation: texts of any kind and length, taken with care.
import type { GoodsLine, ProcurementPackage } from '#records/procurement'
import { readAmount } from '#utils/numbers'

const text = (value: unknown, longest: number) =>
  String(value ?? '')
    .trim()
    .slice(0, longest)

/** The members that a new package takes; those that are missing keep the package's defaults. */
export function readAssistantDraft(draft: unknown): Partial<ProcurementPackage> & { ten_goi: string } {
  const given = Object(draft) as Record<string, unknown>
  const taken: Partial<ProcurementPackage> & { ten_goi: string } = { ten_goi: text(given.ten_goi, 300) }
  const description = text(given.mo_ta, 2000)
  if (description) taken.mo_ta = description
  for (const field of ['du_an', 'nguon_von', 'dia_diem'] as const) {
    const value = text(given[field], 300)
    if (value) taken[field] = value
  }
  const items = (Array.isArray(given.items) ? given.items : [])
    .slice(0, 100)
    .map((entry): GoodsLine => {
      const { ten, dvt, sl } = Object(entry) as Record<string, unknown>
      const count = readAmount(sl)
      return {
        ten: text(ten, 500),
        dvt: text(dvt, 30),
        sl: count || '',
        g: ['', '', ''],
        dg: '',
        yc: '',
      }
    })
    .filter(({ ten }) => ten)
  if (items.length) taken.items = items
  return taken
}
