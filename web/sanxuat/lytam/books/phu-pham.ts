// Skim latex and coagulum of a day: made, shipped and in stock.
import { bounds } from '#components/forms/stands'
import type { ByProduct } from '#records/latex-workbook'
import { BY_PRODUCT_FIELDS } from '#records/latex-workbook-fields'
import { showDay } from '#utils/dates'
import { amountIn, numberIn, formCell, moModal, formHeading } from '#sanxuat/lytam/cells'
import { saySaved } from '#sanxuat/lytam/parts'
import { saveRows } from '#sanxuat/lytam/rows'
import { addToWorkbook, mayOrRefuse, TabLyTam } from '#sanxuat/lytam/workbook'

type Kind = 'skim' | 'dong'
const kinds: readonly (readonly [Kind, string])[] = [
  ['skim', 'MỦ SKIM'],
  ['dong', 'MỦ ĐÔNG'],
]
const fields: readonly (readonly [keyof ByProduct, string])[] = [
  ['nKg', 'Nhập KL tươi (kg)'],
  ['nDrc', 'Nhập DRC %'],
  ['xKg', 'Xuất KL tươi (kg)'],
  ['xDrc', 'Xuất DRC %'],
  ['tKg', 'Tồn KL tươi (kg)'],
  ['tQk', 'Tồn quy khô (kg)'],
]
/**
 * The id ties the form to the saving: moPP gives it to each cell and saveByProducts finds the
 * typed value by it, as in pp_skim_nKg.
 */
const cell = (kind: Kind, field: string) => `pp_${kind}_${field}`

export function moPP() {
  if (!mayOrRefuse('edit')) return
  // Day and values are held from the opening of the form, so the save goes to that day even if
  // another one is open by then.
  const day = TabLyTam._ngay
  // What the person saw, later handed to saveRows as the state before the change. Spreading a
  // missing phuPham gives an empty object.
  const shown = { ...TabLyTam._doc.phuPham }
  const body = () =>
    kinds.map(([kind, name]) => [
      formHeading(name),
      fields.map(([field, label]) =>
        formCell(cell(kind, field), label, shown[kind]?.[field], {
          type: field.endsWith('Drc') ? 'num' : 'kg',
          ...bounds(BY_PRODUCT_FIELDS, field),
        }),
      ),
    ])
  moModal(`Mủ skim / mủ đông — ngày ly tâm ${showDay(day)}`, body, {
    save: () => saveByProducts(shown, day),
    failed: 'Lỗi: ',
    kept: `phuPham/${day}`,
  })
}

/** Both in one batch, and of each only what was changed. */
async function saveByProducts(shown: Partial<Record<Kind, ByProduct>>, day: string) {
  // Reads all twelve cells, six for each kind, whether they were touched or not; the comparison
  // with `before` is what tells a change.
  const rows = kinds.map(([kind]) => {
    const row = Object.fromEntries(
      fields.map(([field]) => [field, (field.endsWith('Drc') ? numberIn : amountIn)(cell(kind, field))]),
    )
    return [kind, row]
  })
  // A kind without a stored row gets an empty one, so there is a row to compare with for both
  // kinds.
  const before = { skim: {}, dong: {}, ...shown }
  saySaved(await saveRows('phuPham', Object.fromEntries(rows), day, before), 'Đã lưu')
  return true
}

addToWorkbook({ moPP, _luuPP: saveByProducts })
