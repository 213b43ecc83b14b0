/**
 * Collections that pages keep on the device through `CatalogCache`. The server notes every change of these,
 * so a collection that is not in this list would stay old on the devices for half a day.
 */
export const catalogNames = [
  'categoryPersonnel',
  'categoryDepartments',
  'categoryPositions',
  'categoryFactories',
  'categoryTeams',
  'categoryVehicles',
  'cansanluong_doi',
  'cansanluong_to',
  'cansanluong_workers',
  'cansanluong_phiencao',
  'cansanluong_lo',
  'cansanluong_phancao',
  'cansanluong_heso_drc',
  'cansanluong_phancong',
  'cansanluong_luanchuyen',
  'sanluong_quyhoach',
  'sanluong_quyhoach_lo',
] as const

export type CatalogName = (typeof catalogNames)[number]
export const isCatalog = (name: string): name is CatalogName => (catalogNames as readonly string[]).includes(name)

/** One field per catalog: the time of its last change, as ISO text. Written by the server. */
export const versionsPath = 'catalogs/_versions'

/**
 * Stands in a log in place of an id when the whole is to be read again: an older state was put back, or a document has
 * changed that not everybody may know of.
 */
export const EVERYTHING = ''

/** Where the server notes a catalog's changes, one `CatalogChange` for each changed document. */
export const changeLogPath = (name: string) => `catalogChangeLog/${name}/catalogEntries`

export interface CatalogChange<Time> {
  /** The document that was added, changed or deleted, or `EVERYTHING`. */
  id: string
  at: Time
}
