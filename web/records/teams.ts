// The company's production teams by their lot-code prefix, as the garden map names them too. Their catalog is
// `cansanluong_doi`, where each says its prefix.
export const teams = {
  VA: 'Veloa',
  SV: 'Sarvel',
  UB: 'Ubrel',
  TR: 'Tirnu',
  JV: 'Jalvo',
  QB: 'Quenby',
} as const

export type TeamPrefix = keyof typeof teams
