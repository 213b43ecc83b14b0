// The company's sites on the map: head office, factories, production teams and other departments, with a copy on the
// device that maps draw before the network answers.
import { nameOfDepartment, type Department } from '#records/departments'
import { HEAD_OFFICE, type HeadOffice, type SitePlace } from '#records/sites'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { collection, doc, type Firestore, getDocFromServer, getDocsFromServer } from '#utils/db'
import { keepOnDevice } from '#utils/device-store'
import { inRegion, readCoordinates } from './geo'
import { listMay, SITES_COPY, type Site } from './known-sites'
import { unaccented } from '#utils/text'

export { KIEU, listMay } from './known-sites'
export type { Site } from './known-sites'

/** Also one without coordinates. */
export type SiteDraft = Omit<Site, 'lat' | 'lng'> & Partial<Pick<Site, 'lat' | 'lng'>>

/** Reads a typed or pasted place; null for an empty text. */
export function docToaDo(text: string): { lat: number; lng: number; loi?: undefined } | { loi: string } | null {
  const read = readCoordinates(text)
  if (!read.problem) return { lat: read.lat, lng: read.lng }
  if (read.problem === 'empty') return null
  if (read.problem === 'outside') return { loi: `Toạ độ ${read.lat}, ${read.lng} nằm ngoài vùng VN/Lào/Campuchia` }
  return {
    loi:
      read.problem === 'shortened'
        ? 'Link rút gọn không đọc được — mở link, bấm giữ lên điểm, chép dòng toạ độ rồi dán'
        : 'Không đọc được toạ độ',
  }
}

interface Unit extends Department {
  id: string
  deleted?: unknown
  truSo?: SitePlace
}

/** A department's name says that it is a production team: "Đội sản xuất Veloa", but not "Đội xe". */
const isTeam = (name: string) => /^(doi san xuat|doi sx|nong truong|nt) /.test(unaccented(name))

function placed(place: Omit<Site, 'lat' | 'lng'>, at: Partial<SitePlace> | undefined): SiteDraft {
  const point = { lat: Number(at?.lat ?? NaN), lng: Number(at?.lng ?? NaN) }
  return inRegion(point) ? { ...place, ...point } : place
}

const sources: Record<Site['col'], (db: Firestore) => Promise<SiteDraft[]>> = {
  async app_settings(db) {
    const { collection: col, id: docId, name } = HEAD_OFFICE
    const stored = (await getDocFromServer(doc(db, col, docId))).data() as Partial<HeadOffice> | undefined
    return [placed({ id: 'congty', col, docId, loai: 'congty', ten: stored?.ten || name }, stored)]
  },
  async categoryFactories(db) {
    const { docs } = await getDocsFromServer(collection(db, 'categoryFactories'))
    return docs
      .map((one) => ({ ...(one.data() as Omit<Unit, 'id'>), id: one.id }))
      .filter(({ deleted }) => !deleted)
      .map((unit) =>
        placed(
          {
            id: `nm:${unit.id}`,
            col: 'categoryFactories',
            docId: unit.id,
            loai: 'nhamay',
            ten: nameOfDepartment(unit) || unit.id,
          },
          unit.truSo,
        ),
      )
  },
  async categoryDepartments(db) {
    const units = await CatalogCache.list<Unit>(db, 'categoryDepartments')
    if (!units.length) throw new Error('Danh mục phòng ban trống') // offline on a device that never had it
    return units
      .filter(({ deleted }) => !deleted)
      .map((unit) => {
        const ten = nameOfDepartment(unit) || unit.id
        const loai = isTeam(ten) ? 'doi' : 'donvi'
        return placed({ id: `dv:${unit.id}`, col: 'categoryDepartments', docId: unit.id, loai, ten }, unit.truSo)
      })
  },
}
const order = Object.keys(sources) as Site['col'][]

/** All sites, also those without coordinates; fails when one of the catalogs cannot be read. */
export const allPlaces = async (db: Firestore) => (await Promise.all(order.map((col) => sources[col](db)))).flat()

/** The sites that have coordinates. What cannot be read now stays as this device last knew it, and `missed` hears it. */
export async function readSites(db: Firestore, missed?: (error: unknown) => void): Promise<Site[]> {
  const before = listMay()
  const read = await Promise.all(
    order.map((col) =>
      sources[col](db)
        .catch(() => sources[col](db)) // a weak network often answers the second time
        .catch((error: unknown) => {
          console.warn('[TruSo] đọc lỗi, dùng bản trong máy:', error)
          missed?.(error)
          return before.filter((site) => site.col === col)
        }),
    ),
  )
  const sites = read.flat().filter((place): place is Site => place.lat !== undefined)
  keepOnDevice(SITES_COPY, sites)
  return sites
}
