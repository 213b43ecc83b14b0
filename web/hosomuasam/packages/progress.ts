// How far a package is today, for lists and figures.
import { tienDoGoi } from '#hosomuasam/core/progress'
import { parts } from '#hosomuasam/editor/parts'
import type { Goi } from '#records/procurement'
import { today } from '#utils/dates'

export const tienDo = (pack: Goi) => tienDoGoi(pack, today(), parts.daKyHopLe)
