// Where the laboratory's samples and the factory's material come from: the company itself, purchases, processing partners.

/** A collection with the one document `default`; pages keep a copy of its `sources` on the device under the same name. */
export const MATERIAL_SOURCES = 'materialSourceSettings'

export interface MaterialSource {
  id: string
  name: string
  /** At the end of this source's lot codes; empty for the company's own material. */
  suffix?: string
  /** The processing partner whose material it is; empty: none. */
  partnerId?: string
  /** The sampling plan of this source begins with fewer samples. */
  straightReduced?: boolean
}

/** What the company buys. */
export const isBought = ({ name }: Pick<MaterialSource, 'name'>) => /thu ?mua/i.test(name)
/** What it taps, whose lots bear no suffix, or buys. */
export const isCompanys = (source: Pick<MaterialSource, 'name' | 'suffix'>) => !source.suffix || isBought(source)
