// Entry templates: the lines that each covers, how far they are filled in, and writing the quantities that came back.
import type { EntryTemplate } from '#records/carbon'
import { storedList } from '#nortanegreen/engine-input'
import { compareText } from '#utils/text'
import type { ListedLine, TemplateSummary, TemplateWriteReport } from './contract'

type Template = Pick<EntryTemplate, 'lop' | 'nhom'>

/** The lines of its layers, and of its groups if it names any. */
export function inScope<Line extends Pick<ListedLine, 'lop' | 'nhom'>>(template: Template, lines: readonly Line[]) {
  const [layers, groups] = [new Set(storedList(template.lop)), new Set(storedList(template.nhom))]
  return lines.filter((line) => layers.has(line.lop ?? '') && (!groups.size || groups.has(line.nhom ?? '')))
}

export const tomTatBieuMau = (templates: readonly EntryTemplate[], lines: readonly ListedLine[]): TemplateSummary[] =>
  templates.map((template) => {
    const own = inScope(template, lines)
    const entered = own.filter((line) => line.so_luong != null).length
    return {
      ...template,
      lop: storedList(template.lop),
      nhom: storedList(template.nhom),
      so_dong: own.length,
      so_dong_da_nhap: entered,
      so_dong_thieu_ef: own.filter((line) => !line.ef_code && line.loai_dong !== 'THAM_CHIEU').length,
      ty_le_hoan_thanh: own.length ? entered / own.length : 1,
    }
  })

export const sortedLines = (template: Template, lines: readonly ListedLine[]) =>
  inScope(template, lines).sort(
    (one, other) =>
      compareText(one.dia_diem_ten, other.dia_diem_ten) ||
      compareText(one.nhom, other.nhom) ||
      compareText(one.ten_vat_tu, other.ten_vat_tu),
  )

/** Checks everything before anything is written: what changes, and how many lines stay as they are. */
export function quantityChanges(
  template: EntryTemplate,
  lines: readonly ListedLine[],
  changes: readonly { id: number; so_luong?: number | string | null }[],
) {
  const own = new Map(inScope(template, lines).map((line) => [String(line.id), line]))
  const chi_tiet: TemplateWriteReport['chi_tiet'] = []
  let bo_qua = 0
  for (const { id, so_luong } of changes) {
    const line = own.get(String(id))
    if (!line) throw new Error(`Dòng ${id} không thuộc phạm vi biểu mẫu ${template.ma}`)
    const next = so_luong == null || so_luong === '' ? null : Number(so_luong)
    if (next !== null && !Number.isFinite(next)) throw new Error(`Giá trị không phải số ở dòng "${line.ten_vat_tu}"`)
    const cu = line.so_luong ?? null
    if (next === cu) bo_qua++
    else
      chi_tiet.push({
        id: line.id,
        ten_vat_tu: line.ten_vat_tu ?? null,
        dia_diem: line.dia_diem_ten,
        don_vi: line.don_vi ?? null,
        cu,
        moi: next,
      })
  }
  return { bo_qua, chi_tiet }
}

/** For each layer the groups that its lines name, by character code. */
export function nhomCoSan(lines: readonly Pick<ListedLine, 'lop' | 'nhom'>[]) {
  const found: Record<string, Set<string>> = {}
  for (const { lop, nhom } of lines) {
    if (!lop) continue
    const groups = (found[lop] ??= new Set())
    if (nhom) groups.add(nhom)
  }
  return Object.fromEntries(Object.entries(found).map(([layer, groups]) => [layer, [...groups].sort()]))
}
