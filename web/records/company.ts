// The company's own factories and teams. Stored records name them by their keys, which therefore stay. The sample company's
// records are those of the ones below.

export interface Factory {
  name: string
  shortName: string
  /** Reception area at the outside ERP. */
  area: 'A01' | 'A02'
  /** What it makes of what: block rubber of field latex, centrifuged latex, block rubber of coagulum. */
  line: 'field-latex' | 'centrifuge' | 'coagulum'
  /** Each of its lines has one. No two ovens of the company share an id: their days are stored by it. */
  ovens: readonly string[]
}

export const company = {
  /** The places of the factories, by reception area. */
  areas: { A01: 'Veloa', A02: 'Morith' },
  /** The one with the centrifuge is always A2. */
  factories: {
    A1: { name: 'Nhà máy Veloa', shortName: 'Veloa', area: 'A01', line: 'field-latex', ovens: ['LO1', 'LO2'] },
    A2: { name: 'Nhà máy Ly Tâm Veloa', shortName: 'Ly Tâm', area: 'A01', line: 'centrifuge', ovens: [] },
    A3: {
      name: 'Nhà máy Morith – mủ nước',
      shortName: 'Morith mủ nước',
      area: 'A02',
      line: 'field-latex',
      ovens: ['LO3', 'LO4'],
    },
    A4: { name: 'Nhà máy Morith – mủ tạp', shortName: 'Morith mủ tạp', area: 'A02', line: 'coagulum', ovens: ['LO5'] },
  },
  /** In the order of reports, by the letters that their lots begin with; the area is the one that takes their latex. */
  teams: {
    VA: { name: 'Veloa', area: 'A01' },
    QB: { name: 'Quenby', area: 'A02' },
    SV: { name: 'Sarvel', area: 'A02' },
    TR: { name: 'Tirnu', area: 'A02' },
    UB: { name: 'Ubrel', area: 'A01' },
    JV: { name: 'Jalvo', area: 'A01' },
  },
} as const satisfies {
  areas: { A01: string; A02?: string }
  factories: Record<string, Factory>
  teams: Record<string, { name: string; area: Factory['area'] }>
}
