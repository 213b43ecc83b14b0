// The four factories of the company; what is stored names them by their code.
export interface Factory {
  name: string
  shortName: string
  /** Reception area at the outside ERP. */
  area: 'A01' | 'A02'
  /** What it makes of what: block rubber of field latex, centrifuged latex, block rubber of coagulum. */
  line: 'field-latex' | 'centrifuge' | 'coagulum'
}

export const factories = {
  A1: { name: 'Nhà máy Veloa', shortName: 'Veloa', area: 'A01', line: 'field-latex' },
  A2: { name: 'Nhà máy Ly Tâm Veloa', shortName: 'Ly Tâm', area: 'A01', line: 'centrifuge' },
  A3: { name: 'Nhà máy Morith – mủ nước', shortName: 'Morith mủ nước', area: 'A02', line: 'field-latex' },
  A4: { name: 'Nhà máy Morith – mủ tạp', shortName: 'Morith mủ tạp', area: 'A02', line: 'coagulum' },
} as const satisfies Record<string, Factory>

export type FactoryCode = keyof typeof factories
