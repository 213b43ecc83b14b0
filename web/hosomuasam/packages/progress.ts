// How far a package is today, for lists and figures.
import { tienDoGoi } from '#hosomuasam/core/progress'
import { parts } from '#hosomuasam/editor/parts'
import type { ProcurementPackage } from '#records/procurement'
import { today } from '#utils/dates'

export const tienDo = (pack: ProcurementPackage) => tienDoGoi(pack, today(), parts.daKyHopLe)
