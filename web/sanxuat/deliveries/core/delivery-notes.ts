// Notes of latex handed over in the field: the day's figures, and how good a load is by the company's standard.
import type { CoagulumKind, DeliveryNote } from '#records/delivery-notes'
import { dayOf } from '#utils/dates'
import { mean, readNumber, sum } from '#utils/numbers'

export function dayFigures(notes: readonly Partial<DeliveryNote>[], day: string) {
  const ofDay = notes.filter(({ createdAt }) => dayOf(createdAt) === day)
  const latex = ofDay.filter(({ materialType }) => materialType === 'latex')
  const coagulum = ofDay.filter(({ materialType }) => materialType === 'coagulum')
  const weight = (list: typeof latex) => sum(list.map(({ grossWeight }) => grossWeight ?? 0))
  const graded = (grade: string) => weight(latex.filter((note) => note.grade === grade))
  const kind = (...kinds: CoagulumKind[]) =>
    weight(coagulum.filter(({ coagType }) => kinds.includes(coagType || 'block')))
  /** Of the readings that were taken. */
  const above0 = (field: 'phValue' | 'nh3Percent' | 'drcPercent', list = latex) =>
    mean(list.map((note) => note[field] ?? 0).filter((value) => value > 0))
  return {
    count: ofDay.length,
    latex: weight(latex),
    coagulum: weight(coagulum),
    dry: sum(ofDay.map(({ dryWeight }) => readNumber(dryWeight) ?? 0)),
    latexDrc: above0('drcPercent'),
    coagulumDrc: above0('drcPercent', coagulum),
    grade1: graded('grade1'),
    grade2: graded('grade2'),
    ph: above0('phValue'),
    nh3: above0('nh3Percent'),
    block: kind('block'),
    cup: kind('cup'),
    scrap: kind('scrap'),
    misc: kind('misc', 'earth'),
  }
}

/** DRC and ammonia in percent, and the volatile fatty acid number. */
export interface LatexReadings {
  drc: number
  nh3: number
  vfa: number
  ph: number
}

/** Grade 2 allows less ammonia than grade 1. */
export function concentrateGrade({ drc, nh3, vfa, ph }: LatexReadings) {
  if (drc >= 23 && nh3 <= 0.3 && vfa < 0.04 && ph >= 9) return 'grade1'
  return drc >= 20 && nh3 <= 0.2 && vfa < 0.05 && ph >= 9 ? 'grade2' : 'grade3'
}

/** 2: meets the stricter limit, 1: only the looser one, 0: neither. */
export const concentrateMarks = ({ drc, nh3, vfa, ph }: LatexReadings) => ({
  drc: drc >= 23 ? 2 : drc >= 20 ? 1 : 0,
  nh3: nh3 <= 0.2 ? 2 : nh3 <= 0.3 ? 1 : 0,
  vfa: vfa < 0.04 ? 2 : vfa < 0.05 ? 1 : 0,
  ph: ph >= 9 ? 2 : 0,
})

export const coagulumKinds: Record<CoagulumKind, string> = {
  block: 'Mủ đông khối',
  cup: 'Mủ chén',
  scrap: 'Mủ dây',
  misc: 'Mủ tạp',
  earth: 'Mủ đất',
}

/** What makes grade 1 and grade 2 of each kind. The company's to confirm. */
export const COAG_QUALITY_111: Partial<Record<CoagulumKind, { grade1: string; grade2: string }>> = {
  block: {
    grade1: 'Khối đông đều, màu trắng sữa, không lẫn tạp chất, không quá 3 ngày.',
    grade2: 'Khối đông đều, màu ngả vàng, lẫn ít vỏ cây hoặc lá, không quá 7 ngày.',
  },
  cup: {
    grade1: 'Mủ chén sạch, không lẫn vỏ, đất, dây; không quá 7 ngày.',
    grade2: 'Mủ chén lẫn ít vỏ cây, không lẫn đất cát; không quá 15 ngày.',
  },
  scrap: {
    grade1: 'Mủ dây khô ráo, đã nhặt sạch vỏ cây.',
    grade2: 'Mủ dây còn lẫn ít vỏ cây, không lẫn đất cát.',
  },
  misc: {
    grade1: 'Mủ vụn, mủ váng đã rửa sạch, không lẫn vật lạ.',
    grade2: 'Mủ vụn, mủ váng còn lẫn ít tạp chất nhìn thấy được.',
  },
  earth: {
    grade1: 'Mủ đất đã rửa, còn dính ít đất.',
    grade2: 'Mủ đất chưa rửa, không lẫn đá, kim loại, nhựa.',
  },
}
