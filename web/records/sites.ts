// Where the company's sites lie: the head office in a document of its own, factories and departments in their catalogs.
import type { StoredDate } from './values'

/** The field `truSo` of a factory or department; a site without coordinates has none. */
export interface SitePlace {
  lat: number
  lng: number
  at?: StoredDate
  /** Account of the person who saved it, else the e-mail. */
  by?: string
}

/** `app_settings/truSoCongTy` */
export interface HeadOffice extends SitePlace {
  ten: string
}
export const HEAD_OFFICE = { collection: 'app_settings', id: 'truSoCongTy', name: 'Trụ sở Công ty' } as const
