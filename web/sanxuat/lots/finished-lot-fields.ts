// Choices that the dialogs of the lot book share.
import type { DeclaredDay } from '#records/declaration'
import { FINISHED_LOT_FIELDS, FINISHED_LOTS } from '#records/finished-lots'
import type { Choice } from '#components/choices'
import { catalogs } from './lot-book'
import type { BaleType, PackingType } from '#records/packaging'
import { capacityOf } from '#sanxuat/lots/core/finished-lots'

/** In January people type the old year, and the lot would take a number of its series. */
export const PACKING_DAY = {
  name: FINISHED_LOTS,
  holds: { day: { ...(FINISHED_LOT_FIELDS.holds.packDate as DeclaredDay), usualPast: 60 } },
}

const first = (label: string): Choice => ({ value: '', label })
/** One that is no longer used stays with the lot that has it. */
const used = <Type extends PackingType>(types: readonly Type[], chosen?: string) =>
  types.filter(({ id, status }) => status !== 'inactive' || id === chosen)

function baleTypeText(type: BaleType) {
  const { perPackage, packages, lot } = capacityOf(type)
  return `${type.code ?? ''} · ${type.name ?? ''} (${perPackage} bành/kiện × ${packages} kiện${lot ? ` = ${lot} bành/lô` : ''})`
}

export const baleTypeChoices = (chosen?: string): Choice[] => [
  first('— Chọn loại bành —'),
  ...used(catalogs.baleTypes, chosen).map((type) => ({ value: type.id, label: baleTypeText(type) })),
]

const packing = (label: string, types: readonly PackingType[], chosen?: string): Choice[] => [
  first(label),
  ...used(types, chosen).map(({ id, code, name }) => ({ value: id, label: name || code || id })),
]
export const wrapChoices = (chosen?: string) => packing('— Bọc —', catalogs.wrapTypes, chosen)
export const palletChoices = (chosen?: string) => packing('— Palet —', catalogs.palletTypes, chosen)

export const sourceChoices = (): Choice[] =>
  catalogs.sources.map(({ id, name, suffix }) => ({ value: id, label: `${name || id}${suffix ? ` (${suffix})` : ''}` }))

export const nameOfType = (types: readonly PackingType[], id: string) =>
  types.find((type) => type.id === id)?.name ?? ''
